import { basename, join } from 'node:path'
import { CANVAS_FILE_DAMAGED } from '#shared/bridge/workflow-payload.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { fileError } from '#main/platform/files/failures.ts'
import type { FileIdentity } from '#main/platform/files/owned-paths.ts'
import { strictReadWorkflowFile, type StrictWorkflowFile } from '../../projects/canvases/canvas-file.ts'

export interface CanvasHead {
  readonly workflowFileName: string
  readonly canvasId: string
  readonly primaryDigest: string
  readonly identity: FileIdentity
}

/** The user may not even know of the canvas that holds the others back. */
export function readNamedCanvas(filePath: string, expectedDigest = ''): StrictWorkflowFile {
  try {
    return strictReadWorkflowFile(filePath, expectedDigest)
  } catch (error) {
    if (errorCode(error) !== CANVAS_FILE_DAMAGED) throw error
    const sentence = `画布文件“${basename(filePath)}”无法读取，请修复或移走这个文件后重试。`
    throw fileError(CANVAS_FILE_DAMAGED, sentence)
  }
}

/** One canvas that cannot be read strictly fails them all: it might be the one that is looked for. */
export const readCanvasHeads = (rootPath: string, workflowFileNames: readonly string[]): readonly CanvasHead[] =>
  workflowFileNames.map((workflowFileName) => {
    const { digest, payload, identity } = readNamedCanvas(join(rootPath, workflowFileName))
    return { workflowFileName, canvasId: payload.workflow.id, primaryDigest: digest, identity }
  })

import { join } from 'node:path'
import type { FileIdentity } from '#main/platform/files/owned-paths.ts'
import { strictReadWorkflowFile } from '../../projects/canvases/canvas-file.ts'

export interface CanvasHead {
  readonly workflowFileName: string
  readonly canvasId: string
  readonly primaryDigest: string
  readonly identity: FileIdentity
}

/** One canvas that cannot be read strictly fails them all: it might be the one that is looked for. */
export const readCanvasHeads = (rootPath: string, workflowFileNames: readonly string[]): readonly CanvasHead[] =>
  workflowFileNames.map((workflowFileName) => {
    const { digest, payload, identity } = strictReadWorkflowFile(join(rootPath, workflowFileName))
    return { workflowFileName, canvasId: payload.workflow.id, primaryDigest: digest, identity }
  })

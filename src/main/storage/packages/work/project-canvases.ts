import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { strictReadWorkflowFile } from '../../projects/canvases/canvas-file.ts'

export interface FoundCanvas {
  readonly workflowFileName: string
  readonly primaryDigest: string
}

/** The one canvas file of a project with this id. */
export function findProjectCanvas(rootPath: string, canvasId: string): FoundCanvas {
  const [found, another] = readdirSync(rootPath, { withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name.endsWith(WORKFLOW_FILE_SUFFIX))
    .flatMap(({ name: workflowFileName }) => {
      const { digest, payload } = strictReadWorkflowFile(join(rootPath, workflowFileName))
      return payload.workflow.id === canvasId ? [{ workflowFileName, primaryDigest: digest }] : []
    })
  if (!found) throw fileError('PORTABLE_COPY_SOURCE_NOT_FOUND')
  if (another) throw fileError('PORTABLE_COPY_SOURCE_AMBIGUOUS')
  return found
}

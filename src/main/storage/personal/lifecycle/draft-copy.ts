import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { assertOrdinaryAbsolutePath } from '#main/platform/files/owned-paths.ts'
import { copyClosureFiles } from '../../references/closure-files.ts'
import { collectCarriedFiles } from '../../references/carried-files.ts'
import { refusal } from '../answers.ts'
import { isPresent } from '../journal/durable-json.ts'
import { expectedDeleteRoot, type PersonalStore } from '../store.ts'
import { type CreateAnswer, createCanvas } from './create.ts'

/**
 * A new canvas of what a page holds, with the files of the canvas that it came from. That one is only read, and may be
 * damaged or gone. Null stands for a project's canvas, whose files stay named where they are.
 */
export function copyDraft(store: PersonalStore, sourceCanvasId: string | null, payload: WorkflowPayload): CreateAnswer {
  const sourceRoot = sourceCanvasId !== null && expectedDeleteRoot(store, sourceCanvasId)
  if (sourceRoot === null) return refusal('blocked', '画布不存在。')
  const identity = { transactionId: randomUUID(), canvasId: randomUUID(), workflowId: randomUUID() }
  const ownerRoot =
    sourceRoot &&
    isPresent(sourceRoot) &&
    assertOrdinaryAbsolutePath(sourceRoot, { expectDirectory: true }).canonicalPath
  const { clone, items } = ownerRoot
    ? collectCarriedFiles({
        rawPayload: payload,
        ownerRoot,
        destinationRoot: join(store.personalParentPath, identity.canvasId),
      })
    : { clone: payload, items: [] }
  return createCanvas(store, {
    title: payload.workflow.title,
    draft: clone.draft,
    managedIdentity: identity,
    prepareStaging({ stagingRoot }) {
      if (ownerRoot) copyClosureFiles({ destinationRoot: stagingRoot, sourceRoot: ownerRoot, items })
    },
  })
}

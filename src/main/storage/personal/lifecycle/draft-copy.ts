import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { assertOrdinaryAbsolutePath } from '#main/platform/files/owned-paths.ts'
import { assertFreeSpace, copyClosureFiles } from '../../references/closure-files.ts'
import { collectCarriedFiles } from '../../references/carried-files.ts'
import { isPresent } from '../journal/durable-json.ts'
import type { PersonalStore } from '../store.ts'
import { type CreateAnswer, createCanvas } from './create.ts'

const SPARE_BYTES = 16_777_216

function hasRoom(folder: string, byteLength: number): boolean {
  try {
    assertFreeSpace(folder, byteLength)
    return true
  } catch (error) {
    // The first personal canvas makes the folder.
    return errorCode(error) !== 'PORTABLE_COPY_SPACE_INSUFFICIENT'
  }
}

/**
 * A new canvas of what a page holds, with the files of the canvas that it came from. That one's root is only read, and
 * may be damaged or gone. Without room for the files they stay named where they are: the user's work comes first.
 */
export function copyDraft(store: PersonalStore, sourceRoot: string | null, payload: WorkflowPayload): CreateAnswer {
  const identity = { transactionId: randomUUID(), canvasId: randomUUID(), workflowId: randomUUID() }
  const ownerRoot =
    sourceRoot !== null &&
    isPresent(sourceRoot) &&
    assertOrdinaryAbsolutePath(sourceRoot, { expectDirectory: true }).canonicalPath
  const { clone, items } = ownerRoot
    ? collectCarriedFiles({
        rawPayload: payload,
        ownerRoot,
        destinationRoot: join(store.personalParentPath, identity.canvasId),
      })
    : { clone: payload, items: [] }
  const neededBytes = items.reduce((sum, { byteLength }) => sum + byteLength, SPARE_BYTES)
  const takesFiles = items.length > 0 && hasRoom(store.personalParentPath, neededBytes)
  return createCanvas(store, {
    title: payload.workflow.title,
    draft: takesFiles ? clone.draft : payload.draft,
    managedIdentity: identity,
    prepareStaging({ stagingRoot }) {
      if (ownerRoot && takesFiles) copyClosureFiles({ destinationRoot: stagingRoot, sourceRoot: ownerRoot, items })
    },
  })
}

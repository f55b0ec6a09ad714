import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { assertOrdinaryAbsolutePath } from '#main/platform/files/owned-paths.ts'
import { assertFreeSpace, copyClosureFiles, type CopyClosureRequest } from '../../references/closure-files.ts'
import {
  type CarriedCanvas,
  type CarriedFile,
  type CarryRequest,
  collectCarriedFiles,
} from '../../references/carried-files.ts'
import type { Later } from '../../projects/canvases/steps.ts'
import { isPresent } from '../journal/durable-json.ts'
import type { PersonalStore } from '../store.ts'
import { type CreateAnswer, createCanvasWaiting } from './create.ts'

const SPARE_BYTES = 16_777_216

/** Reads and copies the files of a canvas. Films take their time, so this is not for the main thread. */
export interface FileCarrier {
  readonly collect: (request: CarryRequest) => Later<CarriedCanvas>
  readonly copy: (request: CopyClosureRequest<CarriedFile>) => Later<unknown>
}

export const CARRY_AT_ONCE: FileCarrier = { collect: collectCarriedFiles, copy: copyClosureFiles }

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
export async function copyDraft(
  store: PersonalStore,
  carrier: FileCarrier,
  sourceRoot: string | null,
  payload: WorkflowPayload,
): Promise<CreateAnswer> {
  const identity = { transactionId: randomUUID(), canvasId: randomUUID(), workflowId: randomUUID() }
  const ownerRoot =
    sourceRoot !== null &&
    isPresent(sourceRoot) &&
    assertOrdinaryAbsolutePath(sourceRoot, { expectDirectory: true }).canonicalPath
  const { clone, items } = ownerRoot
    ? await carrier.collect({
        rawPayload: payload,
        ownerRoot,
        destinationRoot: join(store.personalParentPath, identity.canvasId),
      })
    : { clone: payload, items: [] }
  const neededBytes = items.reduce((sum, { byteLength }) => sum + byteLength, SPARE_BYTES)
  const takesFiles = items.length > 0 && hasRoom(store.personalParentPath, neededBytes)
  return createCanvasWaiting(store, {
    title: payload.workflow.title,
    draft: takesFiles ? clone.draft : payload.draft,
    managedIdentity: identity,
    async prepareStaging({ stagingRoot }) {
      if (ownerRoot && takesFiles) await carrier.copy({ destinationRoot: stagingRoot, sourceRoot: ownerRoot, items })
    },
  })
}

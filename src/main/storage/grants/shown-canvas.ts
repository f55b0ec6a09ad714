import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { samePath } from '#main/platform/files/paths.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { getWorkflowFilePath, strictReadWorkflowFile } from '../projects/canvases/canvas-file.ts'
import { projectRelocatedPayload } from '../projects/roots/relocated-payload.ts'
import type { SafePathGuard } from '../projects/roots/safe-path-guard.ts'
import { storageIdentityOf } from './identity/snapshot.ts'
import type { CanvasStorageRuntime } from './runtime.ts'
import type { OwnedRequest } from './sources/references.ts'
import type { CanvasStorageContext, StorageGrantContext, StorageKind } from './types.ts'
import type { StorageFailure } from './work/storage-rejection.ts'

export interface ShownCanvasNeeds {
  readonly storage: Pick<
    CanvasStorageRuntime,
    | 'resolveGrantedCanvasContext'
    | 'currentCanvasScope'
    | 'prepareGrantedExecutionRoot'
    | 'assertGenerationPreparationContext'
  >
  readonly guard: Pick<SafePathGuard, 'projectRootAliases'>
}

/** "switched": the page shows another canvas by now. "moved": its grant changed in the middle of the work. */
export type CanvasRefusal = 'foreign-frame' | 'not-ready' | 'switched' | 'moved' | 'waits'

export interface ShownCanvasIdentity {
  readonly storageIdentity: string
  readonly storageKind: StorageKind
  readonly canvasId: string
  readonly workflowFileName: string
}

export interface HeldCanvas {
  readonly request: OwnedRequest
  /** Throws once the page has left the canvas; called before every write. */
  readonly guard: () => true
  /** The saved canvas as the page was given it: after a rename of the folder, the file names the old place. */
  readonly read: () => WorkflowPayload
}

export interface HoldOptions {
  /** Read into memory before the step begins. */
  readonly referenceAssets?: readonly UnknownRecord[]
  /** How large each may be, where it is not to be sent anywhere. */
  readonly maxReferenceBytes?: number
}

export type HeldOutcome<Value> =
  | { readonly ok: true; readonly value: Value }
  /** `thrown` is what the step itself failed with; the storage has only a sentence of its own for it. */
  | { readonly ok: false; readonly code: StorageFailure['code']; readonly thrown?: unknown }

export const isFromMainFrame = ({ sender, frame }: PageEvent) => frame === sender.mainFrame()

function identityOf(context: StorageGrantContext | CanvasStorageContext): ShownCanvasIdentity {
  const { rootIdentity, storageKind, canvasId, workflowFileName } = context
  return Object.freeze({ storageIdentity: storageIdentityOf(rootIdentity), storageKind, canvasId, workflowFileName })
}

/** Binds file work to the canvas that the page shows under this grant. */
export function bindShownCanvas(
  { storage, guard: roots }: ShownCanvasNeeds,
  event: PageEvent,
  rootGrantId: string,
  refuse: (reason: CanvasRefusal) => never,
) {
  if (!isFromMainFrame(event)) refuse('foreign-frame')
  const granted = storage.resolveGrantedCanvasContext({ rootGrantId }, event)
  if (!storage.currentCanvasScope(event)) refuse('not-ready')
  const { rootPath } = granted
  const identity = identityOf(granted)
  const earlierRoots = identity.storageKind === 'project' ? roots.projectRootAliases(rootPath) : []

  function read(): WorkflowPayload {
    const { payload } = strictReadWorkflowFile(getWorkflowFilePath(rootPath, identity.workflowFileName))
    return projectRelocatedPayload(payload, rootPath, earlierRoots)
  }

  function held(request: OwnedRequest, prepared: CanvasStorageContext): HeldCanvas {
    const isSame = JSON.stringify(identityOf(prepared)) === JSON.stringify(identity)
    if (!isSame || !samePath(prepared.rootPath, rootPath)) refuse('switched')
    function guard(): true {
      storage.assertGenerationPreparationContext(prepared)
      const now = storage.resolveGrantedCanvasContext({ rootGrantId }, event, { holdsGate: true })
      return (now.epoch === prepared.epoch && now.locatorKey === prepared.locatorKey) || refuse('moved')
    }
    return { request, guard, read }
  }

  /** Runs one synchronous step while the canvas root is held. */
  async function hold<Value>(
    step: (canvas: HeldCanvas) => Value,
    { referenceAssets, maxReferenceBytes }: HoldOptions = {},
  ): Promise<HeldOutcome<Value>> {
    let thrown: unknown
    const root = await storage.prepareGrantedExecutionRoot(
      event,
      { rootGrantId, referenceAssets },
      (...prepared) => {
        try {
          const value = step(held(...prepared))
          return value instanceof Promise ? refuse('waits') : value
        } catch (failure) {
          thrown = failure
          throw failure
        }
      },
      { maxReferenceBytes },
    )
    return 'prepared' in root ? { ok: true, value: root.prepared } : { ok: false, code: root.code, thrown }
  }

  return Object.freeze({ identity, rootPath, earlierRoots, hold })
}

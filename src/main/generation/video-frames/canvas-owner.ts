import type { LocalFrameTarget } from '#shared/bridge/video-frames.ts'
import { type OriginalVideoSelection, selectOriginalVideo } from '#shared/canvas/derived/media-source.ts'
import { onlyWithId } from '#shared/canvas/derived/proofs.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { asList, asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { storageIdentityOf } from '#main/storage/grants/identity/snapshot.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { OwnedRequest } from '#main/storage/grants/sources/references.ts'
import type { CanvasStorageContext, StorageGrantContext } from '#main/storage/grants/types.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { findCanvas, recordsOf } from '../delivery/results/saved-canvas.ts'
import { getWorkflowFilePath, strictReadWorkflowFile } from '#main/storage/projects/canvases/canvas-file.ts'
import { projectRelocatedPayload } from '#main/storage/projects/roots/relocated-payload.ts'
import type { SafePathGuard } from '#main/storage/projects/roots/safe-path-guard.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { fail } from '../records/video-frames/failures.ts'
import { createFrameStore, type LocalFrameStore } from './frame-store.ts'
import { cleanTarget, isSameValue } from '../records/video-frames/operation-record.ts'

type FrameStorage = Pick<
  CanvasStorageRuntime,
  | 'resolveGrantedCanvasContext'
  | 'currentCanvasScope'
  | 'prepareGrantedExecutionRoot'
  | 'assertGenerationPreparationContext'
>

export interface FrameOwnerNeeds {
  readonly storage: FrameStorage
  readonly guard: Pick<SafePathGuard, 'projectRootAliases'>
}

export interface FrameSource {
  readonly node: UnknownRecord
  readonly selection: OriginalVideoSelection
  readonly payload: WorkflowPayload
}

export interface FrameRootContext {
  readonly request: OwnedRequest
  readonly target: LocalFrameTarget
  readonly rootPath: string
  readonly earlierRoots: readonly string[]
  /** Throws once the page has left the canvas; called before every write. */
  readonly guard: () => true
  /** Absent when the step names no operation. */
  readonly store?: LocalFrameStore
  readonly read: () => WorkflowPayload
  readonly readSource: (nodeId: string) => FrameSource
}

export interface FrameCanvasOwner {
  readonly target: LocalFrameTarget
  /** Runs one synchronous step while the canvas root is held. */
  readonly withRoot: <Value>(
    operationId: string,
    step: (context: FrameRootContext) => Value,
    referenceAssets?: readonly UnknownRecord[],
  ) => Promise<Value>
}

export const isFromMainFrame = ({ sender, frame }: PageEvent) => frame === sender.mainFrame()

function targetOf({
  rootIdentity,
  storageKind,
  canvasId,
  workflowFileName,
}: StorageGrantContext | CanvasStorageContext) {
  return cleanTarget({ storageIdentity: storageIdentityOf(rootIdentity), storageKind, canvasId, workflowFileName })
}

function findSource(payload: WorkflowPayload, nodeId: string): FrameSource {
  const { nodes, groups } = findCanvas(payload)
  const node = onlyWithId(nodes, nodeId) ?? fail('SOURCE_UNAVAILABLE')
  const isInLockedGroup = recordsOf(groups).some(({ locked, nodeIds }) => locked && asList(nodeIds).includes(nodeId))
  if (asRecord(node.data).locked || isInLockedGroup) fail('SOURCE_LOCKED')
  return { node, selection: selectOriginalVideo(node), payload }
}

/** Binds frame work to the canvas that the page shows under this grant. */
export function createFrameCanvasOwner(
  needs: FrameOwnerNeeds,
  event: PageEvent,
  rootGrantId: string,
): FrameCanvasOwner {
  const { storage } = needs
  if (!isFromMainFrame(event)) fail('SENDER')
  const granted = storage.resolveGrantedCanvasContext({ rootGrantId }, event)
  if (!storage.currentCanvasScope(event)) fail('SCOPE')
  const { rootPath } = granted
  const target = targetOf(granted)
  const earlierRoots = target.storageKind === 'project' ? needs.guard.projectRootAliases(rootPath) : []

  /** As the page was given it: after a rename of the folder, the file names the old place until its next save. */
  function read(): WorkflowPayload {
    const { payload } = strictReadWorkflowFile(getWorkflowFilePath(rootPath, target.workflowFileName))
    return projectRelocatedPayload(payload, rootPath, earlierRoots)
  }

  function contextOf(operationId: string, request: OwnedRequest, prepared: CanvasStorageContext): FrameRootContext {
    if (!isSameValue(targetOf(prepared), target) || !samePath(prepared.rootPath, rootPath)) fail('SCOPE')
    function guard(): true {
      storage.assertGenerationPreparationContext(prepared)
      const now = storage.resolveGrantedCanvasContext({ rootGrantId }, event, { holdsGate: true })
      return (now.epoch === prepared.epoch && now.locatorKey === prepared.locatorKey) || fail('SCOPE')
    }
    const access = { request, target, guard, earlierRoots }
    const store = operationId ? createFrameStore({ ...access, operationId }) : undefined
    return { ...access, rootPath, store, read, readSource: (nodeId) => findSource(read(), nodeId) }
  }

  return Object.freeze<FrameCanvasOwner>({
    target,
    async withRoot(operationId, step, referenceAssets) {
      // The storage turns whatever a step throws into a sentence of its own.
      let stepFailure: unknown
      const root = await storage.prepareGrantedExecutionRoot(event, { rootGrantId, referenceAssets }, (...prepared) => {
        try {
          const value = step(contextOf(operationId, ...prepared))
          return value instanceof Promise ? fail('ASYNC_ROOT_OPERATION') : value
        } catch (failure) {
          stepFailure = failure
          throw failure
        }
      })
      if ('prepared' in root) return root.prepared
      if (errorCode(stepFailure)?.startsWith('LOCAL_FRAME_')) throw stepFailure
      return fail('STORAGE_REJECTED')
    },
  })
}

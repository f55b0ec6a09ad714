/*
 * Gives frame work access to one canvas, and only while its root is held. createFrameCanvasOwner
 * binds the shown canvas and fixes its target once; each withRoot call then builds a new context
 * for a single step, with readers that go to the held canvas and a store if an operation is named.
 * Whatever goes wrong in the hold leaves withRoot as a LOCAL_FRAME_ error or as STORAGE_REJECTED.
 */
import type { LocalFrameTarget } from '#shared/bridge/video-frames.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { type OriginalVideoSelection, selectOriginalVideo } from '#shared/canvas/derived/media-source.ts'
import { isLocked, onlyWithId } from '#shared/canvas/derived/proofs.ts'
import { errorCode } from '#shared/kit/errors.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import {
  bindShownCanvas,
  type CanvasRefusal,
  type HeldCanvas,
  type ShownCanvasNeeds,
} from '#main/storage/grants/shown-canvas.ts'
import type { OwnedRequest } from '#main/storage/grants/sources/references.ts'
import { findCanvas } from '../delivery/results/saved-canvas.ts'
import { fail } from '../records/video-frames/failures.ts'
import { cleanTarget } from '../records/video-frames/operation-record.ts'
import { createFrameStore, type LocalFrameStore } from './frame-store.ts'

export type FrameOwnerNeeds = ShownCanvasNeeds

/**
 * The Record type makes the compiler demand an entry for each new refusal. Three reasons share
 * SCOPE, so callers cannot tell an unready canvas from a switched or moved one.
 */
const REFUSALS: Readonly<Record<CanvasRefusal, string>> = {
  'foreign-frame': 'SENDER',
  'not-ready': 'SCOPE',
  switched: 'SCOPE',
  moved: 'SCOPE',
  waits: 'ASYNC_ROOT_OPERATION',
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

function findSource(payload: WorkflowPayload, nodeId: string): FrameSource {
  const canvas = findCanvas(payload)
  const node = onlyWithId(canvas.nodes, nodeId) ?? fail('SOURCE_UNAVAILABLE')
  // Checked before the selection, so a locked node fails with SOURCE_LOCKED whatever video it
  // holds.
  if (isLocked(canvas, node)) fail('SOURCE_LOCKED')
  return { node, selection: selectOriginalVideo(node), payload }
}

/** Binds frame work to the canvas that the page shows under this grant. */
export function createFrameCanvasOwner(
  needs: FrameOwnerNeeds,
  event: PageEvent,
  rootGrantId: string,
): FrameCanvasOwner {
  const canvas = bindShownCanvas(needs, event, rootGrantId, (reason) => fail(REFUSALS[reason]))
  const { rootPath, earlierRoots } = canvas
  const target = cleanTarget(canvas.identity)

  function contextOf(operationId: string, { request, guard, read }: HeldCanvas): FrameRootContext {
    // Shared by the step and its store, so both work under the same request, target and guard.
    const access = { request, target, guard, earlierRoots }
    const store = operationId ? createFrameStore({ ...access, operationId }) : undefined
    // readSource reads anew on each call. Its node and payload come from that one read and belong
    // together, so do not mix them with those of another call.
    return { ...access, rootPath, store, read, readSource: (nodeId) => findSource(read(), nodeId) }
  }

  return Object.freeze<FrameCanvasOwner>({
    target,
    async withRoot(operationId, step, referenceAssets) {
      // The context is built inside the callback, so creating the store also falls within the
      // hold.
      const outcome = await canvas.hold((held) => step(contextOf(operationId, held)), { referenceAssets })
      if (outcome.ok) return outcome.value
      // Frame errors pass through unchanged to keep their precise code. Anything else, such as an
      // error without a code, is replaced and its details do not reach the caller.
      if (errorCode(outcome.thrown)?.startsWith('LOCAL_FRAME_')) throw outcome.thrown
      return fail('STORAGE_REJECTED')
    },
  })
}

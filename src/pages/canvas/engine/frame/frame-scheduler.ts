/*
 * Collects marks and callbacks between refreshes and hands the marks to `onFrame` as one record.
 * At most one browser frame is requested at a time, and none while nothing waits. When it arrives,
 * the callbacks run first, then the pending marks are drawn, and a further frame is requested if
 * work is left. An owner has one scheduler until that is disposed.
 */
import { codedError } from '#shared/kit/errors.ts'

export const DIRTY_KINDS = ['viewport', 'drag', 'selection', 'surface', 'edge', 'interaction', 'animation'] as const
export type DirtyKind = (typeof DIRTY_KINDS)[number]

export interface DirtyMark {
  readonly kind: DirtyKind
  readonly revision: number
  readonly changedIds?: Iterable<string>
}

export interface FrameReceipt {
  readonly frameId: number
  readonly timestamp: number
  readonly dirtyKinds: readonly DirtyKind[]
  readonly changedIds: readonly string[]
  /** Added by the runtime before the record reaches the world renderer. */
  readonly sceneRevision?: number
}

export type BeforeFrameCallback = (timestamp: number) => void

export interface FrameSchedulerNeeds {
  readonly owner: object
  readonly requestFrame: (deliver: (timestamp: number) => void) => number
  readonly cancelFrame: (handle: number) => void
  readonly now: () => number
  readonly onFrame: (frame: FrameReceipt) => void
}

export interface FrameScheduler {
  /** False for a mark whose revision is not above the last one of its kind: it is dropped with its ids. */
  readonly markDirty: (mark: DirtyMark) => boolean
  /** Runs ahead of the next frame, whose drawing includes what the callback marks. Answers its cancel function. */
  readonly scheduleBeforeFrame: (callback: BeforeFrameCallback) => () => void
  readonly dispose: () => void
}

/**
 * The keys are weak, so this map does not keep an owner alive that was dropped without `dispose`.
 */
const schedulersByOwner = new WeakMap<object, FrameScheduler>()

export function createFrameScheduler(needs: FrameSchedulerNeeds): FrameScheduler {
  const { owner, requestFrame, cancelFrame, now, onFrame } = needs
  // True for null and every primitive, none of which would identify an owner by reference.
  if (Object(owner) !== owner) throw new TypeError('SCHEDULER_OWNER_REQUIRED: owner must be an object')
  if ([requestFrame, cancelFrame, now, onFrame].some((need) => typeof need !== 'function')) {
    throw new TypeError('SCHEDULER_DRIVER_INVALID: frame driver and onFrame are required')
  }
  // For an owner with a live scheduler the new driver and `onFrame` are checked but not used: the
  // first ones stay in force.
  const scheduler = schedulersByOwner.get(owner) ?? startScheduler(needs)
  schedulersByOwner.set(owner, scheduler)
  return scheduler
}

interface WaitingCallback {
  readonly run: BeforeFrameCallback
  active: boolean
}

function startScheduler({ owner, requestFrame, cancelFrame, now, onFrame }: FrameSchedulerNeeds): FrameScheduler {
  const lastRevisions = new Map<DirtyKind, number>()
  const pendingKinds = new Set<DirtyKind>()
  const pendingIds = new Set<string>()
  const callbacks = new Set<WaitingCallback>()
  let handle: number | null = null
  let inBeforePhase = false
  let nextFrameId = 1
  let disposed = false

  const hasWork = () => pendingKinds.size > 0 || callbacks.size > 0

  function assertLive(): void {
    if (disposed) throw codedError('SCHEDULER_DISPOSED', 'this frame scheduler has been released')
  }

  function requestIfNeeded(): void {
    // While callbacks run nothing is requested, because the current frame still draws their marks
    // and `deliver` asks again at its end.
    if (!disposed && !inBeforePhase && handle === null && hasWork()) handle = requestFrame(deliver)
  }

  function cancelRequest(): void {
    if (handle !== null) cancelFrame(handle)
    handle = null
  }

  function runCallbacks(timestamp: number): unknown[] {
    const errors: unknown[] = []
    // Copied and cleared before the run, so a callback that schedules itself again waits for the
    // next frame instead of keeping this loop going for ever.
    const due = [...callbacks]
    callbacks.clear()
    inBeforePhase = true
    for (const callback of due) {
      // Checked for each callback, since an earlier one may have cancelled it or disposed the
      // scheduler.
      if (disposed || !callback.active) continue
      callback.active = false
      try {
        callback.run(timestamp)
      } catch (error) {
        errors.push(error)
      }
    }
    inBeforePhase = false
    return errors
  }

  function takeFrame(timestamp: number): FrameReceipt {
    const frame = { frameId: nextFrameId, timestamp, dirtyKinds: [...pendingKinds], changedIds: [...pendingIds] }
    nextFrameId += 1
    // Emptied before `onFrame` is called, so marks made while drawing belong to the next frame and
    // are not lost.
    pendingKinds.clear()
    pendingIds.clear()
    return Object.freeze(frame)
  }

  function deliver(driverTime: number): void {
    if (disposed) return
    // This request is used up. With the old handle left in place, `requestIfNeeded` would take it
    // for an open one and never ask again.
    handle = null
    const timestamp = Number.isFinite(driverTime) ? driverTime : now()
    const errors = runCallbacks(timestamp)
    // A callback that disposes the scheduler has emptied the marks, so nothing is drawn after it.
    if (pendingKinds.size > 0) onFrame(takeFrame(timestamp))
    requestIfNeeded()
    // Thrown last, so that a failing callback stops neither the drawing nor the next request. Of
    // several errors only the first gets out.
    if (errors.length > 0) throw errors[0]
  }

  function markDirty({ kind, revision, changedIds = [] }: DirtyMark): boolean {
    assertLive()
    if (!DIRTY_KINDS.includes(kind)) throw new TypeError(`DIRTY_KIND_INVALID: ${kind}`)
    if (!Number.isSafeInteger(revision) || revision < 0) throw new TypeError(`DIRTY_REVISION_INVALID: ${revision}`)
    // The start at -1 lets revision 0 through. After 3, both 2 and 3 are refused and 4 is taken.
    if (revision <= (lastRevisions.get(kind) ?? -1)) return false
    lastRevisions.set(kind, revision)
    pendingKinds.add(kind)
    for (const id of changedIds) pendingIds.add(id)
    requestIfNeeded()
    return true
  }

  function scheduleBeforeFrame(run: BeforeFrameCallback): () => void {
    assertLive()
    if (typeof run !== 'function') throw new TypeError('SCHEDULER_BEFORE_FRAME_CALLBACK_INVALID: callback is required')
    // A new record for each call, so a function scheduled twice runs twice and each run is
    // cancelled separately.
    const callback = { run, active: true }
    callbacks.add(callback)
    requestIfNeeded()
    return () => {
      if (!callback.active) return
      callback.active = false
      callbacks.delete(callback)
      // The request is withdrawn only when no mark or other callback needs it. During the
      // callbacks there is none to withdraw.
      if (!inBeforePhase && !hasWork()) cancelRequest()
    }
  }

  function dispose(): void {
    if (disposed) return
    disposed = true
    cancelRequest()
    pendingKinds.clear()
    pendingIds.clear()
    callbacks.clear()
    // The owner can be given a fresh scheduler from here on, while this one throws on further
    // marks.
    schedulersByOwner.delete(owner)
  }

  return Object.freeze({ markDirty, scheduleBeforeFrame, dispose })
}

/** Asks for a frame of one kind; the runtime numbers the marks from one shared counter, so none is ever stale. */
export type MarkDirty = (kind: DirtyKind, changedIds?: Iterable<string>) => void

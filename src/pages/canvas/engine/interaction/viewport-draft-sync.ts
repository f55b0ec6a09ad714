/*
 * Decides when a committed scene change is written to the draft. Persistent changes are written at
 * once; viewport changes wait in one `pending` slot until no gesture, pressed pointer, space key
 * or wheel event is active and the idle time has passed. Both the input listeners and the gesture
 * calls go through `after`, which alone starts the timer.
 */
import type { SceneSnapshot, TransactionReceipt } from '#shared/canvas/scene/types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { finiteOr } from '#shared/kit/values.ts'
import { listen, releaseAll } from '#pages/ui/listeners.ts'
import { createTimer, type TimerNeeds } from '../frame/timer.ts'

const DEFAULT_IDLE_MS = 240

export type DraftSync = (receipt: TransactionReceipt, snapshot: SceneSnapshot) => unknown

export interface ViewportDraftSyncNeeds extends TimerNeeds {
  readonly syncDraft: DraftSync
  /**
   * Falls back to `syncDraft` when absent.
   */
  readonly syncViewportDraft?: DraftSync
  readonly idleMs?: number
  readonly onProjection?: (label: string) => void
}

/** Pans and zooms come in bursts: they reach the draft once, after input has been quiet. All else goes at once. */
export interface ViewportDraftSyncOwner {
  readonly beginGesture: () => void
  readonly endGesture: () => void
  readonly bindInputBoundaries: (root: EventTarget, windowTarget: EventTarget) => void
  readonly deferViewportSync: (receipt: TransactionReceipt, snapshot: SceneSnapshot) => void
  readonly syncPersistentNow: (receipt: TransactionReceipt, snapshot: SceneSnapshot) => void
  readonly dispose: () => void
}

export function createViewportDraftSyncOwner(needs: ViewportDraftSyncNeeds): ViewportDraftSyncOwner {
  const { syncDraft, syncViewportDraft = syncDraft, onProjection } = needs
  // A missing or non-finite setting gives 240 ms and a negative one gives 0.
  const idleMs = Math.max(0, finiteOr(needs.idleMs, DEFAULT_IDLE_MS))
  const timer = createTimer(needs)
  // A set, so that several fingers are tracked separately and a repeated press of one pointer
  // needs a single release.
  const pressedPointers = new Set<number>()
  // A count and not a flag, because a new gesture may begin before the end of the previous one is
  // reported.
  let openGestures = 0
  let pendingWheels = 0
  let spaceHeld = false
  let pending: Parameters<DraftSync> | null = null
  let unbind: Release | null = null
  let disposed = false

  /** Every change of state passes here: a busy owner stops its timer, a quiet one with work starts it. */
  function after(change: () => unknown): void {
    change()
    const busy = openGestures > 0 || pressedPointers.size > 0 || spaceHeld || pendingWheels > 0
    if (disposed || busy || !pending) timer.stop()
    else if (!timer.isRunning()) timer.start(flush, idleMs)
  }

  function flush(): void {
    // The slot is emptied before writing, so a change deferred during the write stays pending.
    const due = pending
    pending = null
    try {
      onProjection?.('idle-viewport-draft-projection')
      if (due) syncViewportDraft(...due)
    } catch {
      // Nobody waits for this write, and the next full sync carries the viewport too.
    }
  }

  // Counts as busy until the microtask, which stops the timer and then starts it afresh. With 240
  // ms idle time, wheel events at 0 and 100 ms put the write at about 340 ms.
  function onWheel(): void {
    after(() => (pendingWheels += 1))
    queueMicrotask(() => after(() => (pendingWheels = Math.max(0, pendingWheels - 1))))
  }

  // Once the window has lost focus, releases may not arrive, and a key or pointer held in memory
  // would block the write for good. Open gestures stay counted, as their own end is reported
  // separately.
  function forgetInput(): void {
    pressedPointers.clear()
    spaceHeld = false
    pendingWheels = 0
  }

  function bindInputBoundaries(root: EventTarget, windowTarget: EventTarget): void {
    // Binding again replaces the former listeners, so events are not counted twice.
    unbind?.()
    if (disposed) return
    const pointerdown = ({ pointerId }: PointerEvent) => after(() => pressedPointers.add(pointerId))
    const release = ({ pointerId }: PointerEvent) => after(() => pressedPointers.delete(pointerId))
    const keydown = ({ code, repeat }: KeyboardEvent) => code === 'Space' && !repeat && after(() => (spaceHeld = true))
    const keyup = ({ code }: KeyboardEvent) => code === 'Space' && after(() => (spaceHeld = false))
    // Capturing lets the owner see input even when a handler further down stops it. Releases are
    // heard on the window, since a pointer pressed on the root may be let go outside it.
    unbind = releaseAll(
      listen(root, { pointerdown, wheel: onWheel }, { capture: true, passive: true }),
      listen(windowTarget, { pointerup: release, pointercancel: release, keydown, keyup }, { capture: true }),
      listen(windowTarget, { blur: () => after(forgetInput) }),
    )
  }

  return Object.freeze<ViewportDraftSyncOwner>({
    beginGesture: () => after(() => (openGestures += 1)),
    endGesture: () => after(() => (openGestures = Math.max(0, openGestures - 1))),
    bindInputBoundaries,
    deferViewportSync(receipt, snapshot) {
      // Stopped first so that `after` starts a full idle period; otherwise a running timer would
      // be kept and could fire in the middle of a burst.
      timer.stop()
      after(() => (pending = [receipt, snapshot]))
    },
    syncPersistentNow(receipt, snapshot) {
      if (disposed) return
      // Drops the waiting viewport write, whose older snapshot would otherwise land after this
      // newer one.
      after(() => (pending = null))
      onProjection?.('synchronous-persistent-draft-projection')
      syncDraft(receipt, snapshot)
    },
    dispose() {
      // Going through `after` also stops the timer, and later calls cannot start it again.
      after(() => (disposed = true))
      unbind?.()
    },
  })
}

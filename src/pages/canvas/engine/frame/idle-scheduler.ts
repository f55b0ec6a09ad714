/*
 * Holds back work for the latest requested target until input has been quiet for the delay. Input
 * events suspend the timer or let it start again, and `arm` starts it only if there is work and no
 * interaction is active. A run that answers false suspends as well, so that the next boundary
 * brings a new try.
 */
import type { Release } from '#shared/kit/disposal.ts'
import { listen, releaseAll } from '#pages/ui/listeners.ts'
import { createTimer, type TimerNeeds } from './timer.ts'

export interface IdleSchedulerNeeds extends TimerNeeds {
  readonly isInteractionActive: () => boolean
  readonly delayMs: number
  /** False means "not yet": the work is tried again after the next input boundary. */
  readonly onIdle: () => boolean | void
  readonly queuePostDispatch?: (callback: () => void) => void
}

/** Runs work once input has been quiet for a delay, and never twice for the same target. */
export interface IdleScheduler {
  readonly bindInputBoundaries: (surface: EventTarget, windowTarget: EventTarget) => void
  readonly request: (target: unknown) => void
  readonly suspend: () => void
  readonly syncInteraction: () => void
  readonly dispose: () => void
}

/**
 * A symbol of its own, so that any value, undefined included, can be a target.
 */
const NO_TARGET = Symbol('no target')

export function createIdleScheduler(needs: IdleSchedulerNeeds): IdleScheduler {
  const { isInteractionActive, delayMs, onIdle, queuePostDispatch = (callback) => queueMicrotask(callback) } = needs
  const timer = createTimer(needs)
  let requested: unknown = NO_TARGET
  let completed: unknown = NO_TARGET
  let suspended = isInteractionActive()
  let unbind: Release | null = null
  let disposed = false

  // Targets are compared by identity, and only the last completed one is remembered: after A and
  // then B, A counts as work again.
  const hasWork = () => !disposed && requested !== NO_TARGET && requested !== completed

  function arm(): void {
    timer.stop()
    if (hasWork() && !suspended && !isInteractionActive()) timer.start(run, delayMs)
  }

  function run(): void {
    if (!hasWork()) return
    // Kept because `onIdle` may request another target meanwhile. Only the one that ran is marked
    // as completed, and `arm` then starts the delay for the new one.
    const target = requested
    if (isInteractionActive() || onIdle() === false) return suspend()
    completed = target
    arm()
  }

  function suspend(): void {
    suspended = true
    timer.stop()
  }

  function syncInteraction(): void {
    if (isInteractionActive()) return suspend()
    // A timer that is already running is left alone, so a boundary without a suspension before it
    // does not prolong the delay.
    if (!suspended) return
    suspended = false
    arm()
  }

  function request(target: unknown): void {
    requested = target
    suspended = isInteractionActive()
    arm()
  }

  function bindInputBoundaries(surface: EventTarget, windowTarget: EventTarget): void {
    unbind?.()
    unbind = null
    if (disposed) return
    // The comparison drops a resumption that was queued before the scheduler was bound elsewhere
    // or disposed.
    const resumeAfterDispatch = () => queuePostDispatch(() => unbind === binding && syncInteraction())
    const binding: Release = releaseAll(
      listen(
        surface,
        {
          pointerdown: suspend,
          // A wheel has no closing event, so each one both stops the timer and queues its restart
          // with the full delay.
          wheel() {
            suspend()
            resumeAfterDispatch()
          },
        },
        { capture: true, passive: true },
      ),
      listen(
        windowTarget,
        {
          pointerup: syncInteraction,
          pointercancel: syncInteraction,
          // Key repeats are ignored, as the first keydown has suspended the work until Space is
          // released.
          keydown: (event) => event.code === 'Space' && !event.repeat && suspend(),
          keyup: (event) => event.code === 'Space' && resumeAfterDispatch(),
        },
        { capture: true },
      ),
      listen(windowTarget, { blur: syncInteraction }),
    )
    unbind = binding
  }

  function dispose(): void {
    disposed = true
    unbind?.()
    unbind = null
    timer.stop()
    requested = NO_TARGET
  }

  return Object.freeze({ bindInputBoundaries, request, suspend, syncInteraction, dispose })
}

import type { Release } from '#shared/kit/disposal.ts'

/** Counts changes of presented frames and tells listeners once for all changes of one frame, after that frame. */
export function createPresentedFrameNews() {
  const listeners = new Set<() => void>()
  let revision = 0
  let telling = false

  function tell(): void {
    telling = false
    for (const listener of listeners) listener()
  }

  return Object.freeze({
    /** What happens out of view only counts: whoever needs it looks when the view or the scene changes. */
    noteChange: (isInView = true): void => {
      revision += 1
      if (!isInView || telling || listeners.size === 0) return
      telling = true
      queueMicrotask(tell)
    },
    getRevision: () => revision,
    subscribe: (listener: () => void): Release => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    dispose: () => listeners.clear(),
  })
}

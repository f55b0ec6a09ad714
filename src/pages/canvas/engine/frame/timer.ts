/**
 * Runs one delayed callback at a time, on the window's timers unless others are passed in.
 * Starting first stops what was pending, and each stop raises a generation number that a late
 * callback compares with its own.
 */
export interface TimerNeeds {
  readonly setTimer?: (callback: () => void, delayMs: number) => number
  readonly clearTimer?: (handle: number) => void
}

/** At most one pending callback; a stopped or replaced one never runs. */
export interface Timer {
  readonly start: (callback: () => void, delayMs: number) => void
  readonly stop: () => void
  readonly isRunning: () => boolean
}

export function createTimer({
  setTimer = (callback, delayMs) => window.setTimeout(callback, delayMs),
  clearTimer = (handle) => window.clearTimeout(handle),
}: TimerNeeds = {}): Timer {
  let handle: number | null = null
  let generation = 0

  function stop(): void {
    generation += 1
    if (handle !== null) clearTimer(handle)
    handle = null
  }

  function start(callback: () => void, delayMs: number): void {
    stop()
    const started = generation
    handle = setTimer(() => {
      // Holds even if the clearing function fails to prevent the call: a callback started under
      // generation 1 finds 2 after a stop and leaves.
      if (started !== generation) return
      // Reset before the callback, which may start the timer again; resetting afterwards would
      // lose the new handle.
      handle = null
      callback()
    }, delayMs)
  }

  return Object.freeze({ start, stop, isRunning: () => handle !== null })
}

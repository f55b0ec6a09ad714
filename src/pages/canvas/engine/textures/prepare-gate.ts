/** Lets a limited number of loads run; the others wait in the order of their arrival. */
export interface PrepareGate {
  /** False when the signal aborts first; such a waiter takes no place. */
  readonly acquire: (signal: AbortSignal) => Promise<boolean>
  readonly release: () => void
  readonly getSnapshot: () => { readonly activePrepares: number; readonly queuedPrepares: number }
}

export function createPrepareGate(limit: number): PrepareGate {
  const waiters = new Set<() => void>()
  let active = 0

  function wait(signal: AbortSignal): Promise<boolean> {
    return new Promise((resolve) => {
      function leave(): void {
        waiters.delete(leave)
        signal.removeEventListener('abort', leave)
        resolve(!signal.aborted)
      }
      waiters.add(leave)
      signal.addEventListener('abort', leave)
    })
  }

  return Object.freeze<PrepareGate>({
    acquire(signal) {
      if (signal.aborted) return Promise.resolve(false)
      if (active >= limit) return wait(signal)
      active += 1
      return Promise.resolve(true)
    },
    release() {
      const [next] = waiters
      if (next) next()
      else active = Math.max(0, active - 1)
    },
    getSnapshot: () => ({ activePrepares: active, queuedPrepares: waiters.size }),
  })
}

import { defer, type Deferred } from '#shared/kit/waiting.ts'

interface PendingWrite {
  readonly write: () => unknown
  readonly done: Deferred<unknown>
}

export interface WriteTurns {
  /** The write must not wait for anything. */
  readonly run: <Value>(write: () => Value) => Promise<Value>
  /** Holds the writes back until what it answers is called. Whoever also takes a folder's gate takes that first. */
  readonly suspend: () => () => void
  readonly flush: () => void
  readonly size: () => number
}

const PAUSE_MS = 16

/** Small diagnostic writes, one in a turn of the event loop, so that they never hold up other work together. */
export function createGenerationDiagnosticTurns({ limit = 128 }: { readonly limit?: number } = {}): WriteTurns {
  const pending: PendingWrite[] = []
  let timer: NodeJS.Timeout | undefined
  let isPerforming = false
  let isFlushing = false
  let suspensions = 0

  function perform({ write, done }: PendingWrite): void {
    isPerforming = true
    try {
      const value = write()
      if (value instanceof Promise) done.reject(new Error('GENERATION_DIAGNOSTIC_ASYNC_WRITE'))
      else done.resolve(value)
    } catch (failure) {
      done.reject(failure)
    } finally {
      isPerforming = false
    }
  }

  function schedule(): void {
    if (timer !== undefined || isPerforming || suspensions > 0 || pending.length === 0) return
    timer = setTimeout(() => {
      timer = undefined
      const next = pending.shift()
      if (next) perform(next)
      schedule()
    }, PAUSE_MS)
  }

  function stopTimer(): void {
    clearTimeout(timer)
    timer = undefined
  }

  return Object.freeze<WriteTurns>({
    run<Value>(write: () => Value): Promise<Value> {
      if (typeof write !== 'function' || isFlushing || pending.length >= limit) {
        return Promise.reject(new Error('GENERATION_DIAGNOSTIC_QUEUE_UNAVAILABLE'))
      }
      const done = defer<unknown>()
      pending.push({ write, done })
      schedule()
      return done.promise as Promise<Value>
    },
    suspend() {
      suspensions += 1
      stopTimer()
      let isHeld = true
      return () => {
        if (!isHeld) return
        isHeld = false
        suspensions -= 1
        schedule()
      }
    },
    flush() {
      stopTimer()
      isFlushing = true
      for (let next = pending.shift(); next; next = pending.shift()) perform(next)
      isFlushing = false
    },
    size: () => pending.length,
  })
}

import { safeInteger } from '#shared/kit/records.ts'
import { startTimeLimit, type TimeLimit, untilAborted } from '#shared/kit/waiting.ts'

export interface ProgressWatchOptions {
  /** The caller's own. */
  readonly signal?: AbortSignal
  readonly check: (signal: AbortSignal) => Promise<{ readonly phase: string }>
  readonly quietMs?: number
  readonly checkMs?: number
  readonly maxChecks?: number
}

export interface ProgressWatch {
  /** For the stream: it ends when a look at the turn says that waiting is of no use. */
  readonly signal: AbortSignal
  /** Something arrived. */
  readonly touch: () => void
  /** The turn was seen ended. */
  readonly terminal: boolean
  readonly error: unknown
  readonly close: () => Promise<void>
}

const checkLimit = (value: number): number =>
  safeInteger(value, { min: 1 }, () => {
    throw new Error('MODEL_PROGRESS_WATCH_LIMIT')
  })

/** Looks at a turn whose stream has gone quiet, a few times at most, and leaves the stream open meanwhile. */
export function createModelProgressWatch(options: ProgressWatchOptions): ProgressWatch {
  const { signal: caller, check } = options
  const quietMs = checkLimit(options.quietMs ?? 45_000)
  const checkMs = checkLimit(options.checkMs ?? 5_000)
  const maxChecks = checkLimit(options.maxChecks ?? 7)
  const stream = new AbortController()
  let timer: NodeJS.Timeout | undefined
  let looking: { readonly limit: TimeLimit; readonly settled: Promise<void> } | undefined
  let checks = 0
  let isClosed = false
  let terminal = false
  let error: unknown

  function schedule(): void {
    clearTimeout(timer)
    if (!isClosed && !stream.signal.aborted && !looking && checks < maxChecks) timer = setTimeout(look, quietMs)
  }

  function look(): void {
    checks += 1
    const limit = startTimeLimit(checkMs)
    const isMoot = () => isClosed || caller?.aborted === true
    // A check that ignores its signal must not keep the watch waiting.
    const answer = untilAborted(
      limit.signal,
      Promise.resolve().then(() => check(limit.signal)),
      () => limit.signal.reason,
    )
    const settled = answer
      .then(
        ({ phase }) => {
          if (!isMoot() && phase === 'terminal') {
            terminal = true
            stream.abort()
          }
        },
        (failure: unknown) => {
          if (isMoot()) return
          error = failure
          stream.abort()
        },
      )
      .finally(() => {
        limit.lift()
        looking = undefined
        schedule()
      })
    looking = { limit, settled }
  }

  function stop(): void {
    clearTimeout(timer)
    stream.abort()
    looking?.limit.abort()
  }

  if (caller?.aborted) stop()
  else caller?.addEventListener('abort', stop, { once: true })
  schedule()

  return Object.freeze<ProgressWatch>({
    signal: stream.signal,
    touch: schedule,
    get terminal() {
      return terminal
    },
    get error() {
      return error
    },
    async close() {
      isClosed = true
      clearTimeout(timer)
      looking?.limit.abort()
      await looking?.settled
      caller?.removeEventListener('abort', stop)
    },
  })
}

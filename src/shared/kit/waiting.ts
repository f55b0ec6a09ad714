// Turns, time limits, aborts and retries: whatever waits is made of these.

export interface Deferred<Value> {
  readonly promise: Promise<Value>
  readonly resolve: (value: Value) => void
  readonly reject: (error: unknown) => void
}

/** Its rejection is never reported as unhandled: nobody has to wait for it. */
export function defer<Value = void>(): Deferred<Value> {
  let settlers!: Omit<Deferred<Value>, 'promise'>
  const promise = new Promise<Value>((resolve, reject) => (settlers = { resolve, reject }))
  promise.catch(() => {})
  return { promise, ...settlers }
}

export type KeyedLock = <Result>(key: string, operation: () => Result | Promise<Result>) => Promise<Result>

/** Runs the operations of one key one at a time, in the order they asked. Not re-entrant; idle keys are forgotten. */
export function createKeyedLock(): KeyedLock {
  const lastLinks = new Map<string, Promise<void>>()
  return (key, operation) => {
    const outcome = (lastLinks.get(key) ?? Promise.resolve()).then(operation)
    const link = outcome.then(forget, forget)
    function forget(): void {
      if (lastLinks.get(key) === link) lastLinks.delete(key)
    }
    lastLinks.set(key, link)
    return outcome
  }
}

/** At most `limit` items at once, with the results in the order of the items. */
export async function mapBounded<Item, Result>(
  items: readonly Item[],
  limit: number,
  map: (item: Item) => Promise<Result>,
): Promise<readonly Result[]> {
  const results: Result[] = []
  const remaining = items.entries()
  async function work(): Promise<void> {
    for (const [index, item] of remaining) results[index] = await map(item)
  }
  await Promise.all(Array.from({ length: limit }, work))
  return results
}

export type Queue = <Result>(operation: () => Result | Promise<Result>) => Promise<Result>

/** Runs each operation after the one before it has ended, however that ended. */
export function createQueue(): Queue {
  const inTurn = createKeyedLock()
  return (operation) => inTurn('', operation)
}

/** Lets a limited number of operations run; the others wait in the order of their asking. */
export interface Slots {
  /** False when the signal fires first; such a waiter takes no slot. Every slot taken is released once. */
  readonly acquire: (signal: AbortSignal) => Promise<boolean>
  readonly release: () => void
  readonly taken: () => number
  readonly waiting: () => number
}

export function createSlots(limit: number): Slots {
  const waiters = new Set<() => void>()
  let taken = 0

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

  return Object.freeze<Slots>({
    acquire(signal) {
      if (signal.aborted) return Promise.resolve(false)
      if (taken >= limit) return wait(signal)
      taken += 1
      return Promise.resolve(true)
    },
    release() {
      // The slot goes straight to the next in line.
      const [next] = waiters
      if (next) next()
      else taken = Math.max(0, taken - 1)
    },
    taken: () => taken,
    waiting: () => waiters.size,
  })
}

/** The work's outcome, or `failure` as soon as the signal fires. Only the waiting ends, not the work. */
export function untilAborted<Value>(
  signal: AbortSignal | undefined,
  work: Promise<Value>,
  failure: () => unknown,
): Promise<Value> {
  if (!signal) return work
  return new Promise((resolve, reject) => {
    const stop = () => reject(failure())
    if (signal.aborted) stop()
    signal.addEventListener('abort', stop, { once: true })
    void work.then(resolve, reject).finally(() => signal.removeEventListener('abort', stop))
  })
}

/** Rejects with the signal's reason when that fires first. */
export async function pause(milliseconds: number, signal?: AbortSignal): Promise<void> {
  const elapsed = defer()
  const timer = setTimeout(elapsed.resolve, milliseconds)
  try {
    await untilAborted(signal, elapsed.promise, () => signal?.reason)
  } finally {
    clearTimeout(timer)
  }
}

/** The work's outcome, or undefined when the time is up first. */
export async function within<Value>(limitMs: number, work: Promise<Value>): Promise<Value | undefined> {
  const timeUp = defer<undefined>()
  const timer = setTimeout(() => timeUp.resolve(undefined), limitMs)
  try {
    return await Promise.race([work, timeUp.promise])
  } finally {
    clearTimeout(timer)
  }
}

export interface TimeLimit {
  /** Fires when the time is up, and with the caller's own signal. */
  readonly signal: AbortSignal
  readonly isTimeUp: () => boolean
  /** The time no longer runs; what the signal was given to may go on. */
  readonly lift: () => void
  readonly abort: () => void
}

/** Without `milliseconds` only the caller's signal counts. */
export function startTimeLimit(milliseconds: number | undefined, signal?: AbortSignal): TimeLimit {
  const limit = new AbortController()
  let isTimeUp = false
  function end(): void {
    isTimeUp = true
    limit.abort()
  }
  const timer = milliseconds === undefined ? undefined : setTimeout(end, milliseconds)
  return Object.freeze<TimeLimit>({
    signal: signal ? AbortSignal.any([signal, limit.signal]) : limit.signal,
    isTimeUp: () => isTimeUp,
    lift: () => clearTimeout(timer),
    abort: () => limit.abort(),
  })
}

/** What had ended when bounded work failed; both may have. */
export interface BoundedEnd {
  readonly isTimeUp: boolean
  readonly isStopped: boolean
}

/** Runs `work` under the caller's signal joined with a time limit. `explain` turns its failure into the one to throw. */
export async function withTimeLimit<Value>(
  milliseconds: number | undefined,
  signal: AbortSignal | undefined,
  work: (bounded: AbortSignal) => Promise<Value>,
  explain: (failure: unknown, end: BoundedEnd) => unknown = (failure) => failure,
): Promise<Value> {
  const limit = startTimeLimit(milliseconds, signal)
  try {
    return await work(limit.signal)
  } catch (failure) {
    throw explain(failure, { isTimeUp: limit.isTimeUp(), isStopped: signal?.aborted === true })
  } finally {
    limit.lift()
    // A request that `work` started and then gave up on has no other end.
    limit.abort()
  }
}

export interface Retries<Value> {
  /** Counted from 1. */
  readonly attempt: (count: number) => Promise<Value>
  /** The pause before the next attempt; undefined makes this outcome the last. */
  readonly pauseAfter: (outcome: PromiseSettledResult<Value>, count: number) => number | undefined
  readonly wait?: (milliseconds: number) => Promise<unknown>
}

export async function withRetries<Value>({ attempt, pauseAfter, wait = pause }: Retries<Value>): Promise<Value> {
  for (let count = 1; ; count += 1) {
    const [outcome] = await Promise.allSettled([attempt(count)])
    const pauseMs = pauseAfter(outcome, count)
    if (pauseMs !== undefined) await wait(pauseMs)
    else if (outcome.status === 'fulfilled') return outcome.value
    else throw outcome.reason
  }
}

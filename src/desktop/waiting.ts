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

/** Runs each piece of work after the one before it has ended, however that ended. */
export function createQueue(): <Value>(work: () => Value | Promise<Value>) => Promise<Value> {
  let last: Promise<unknown> = Promise.resolve()
  return (work) => {
    const outcome = last.then(work)
    last = outcome.catch(() => {})
    return outcome
  }
}

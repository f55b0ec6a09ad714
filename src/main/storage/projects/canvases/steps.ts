import { setTimeout as sleep } from 'node:timers/promises'

// A sequence written once and run two ways: at once by blocking callers, or step by step beside the event loop.

/** Yields nothing for a pause, and a promise to wait for its value. */
export type Steps<Result> = Generator<Promise<unknown> | undefined, Result, unknown>
export type Later<Value> = Value | Promise<Value>

export function* outcomeOf<Value>(work: Later<Value>): Steps<Value> {
  return work instanceof Promise ? ((yield work) as Value) : work
}

/** For steps whose operations all block. */
export function runAtOnce<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
  }
}

/** `assertCurrent` runs after every wait, in the same turn as the step that follows it, and learns if it was a pause. */
export async function runResponsively<Result>(
  steps: Steps<Result>,
  assertCurrent: (afterPause: boolean) => void,
): Promise<Result> {
  let awaited: Promise<unknown> | undefined
  for (;;) {
    // A timer, not an immediate: it lets the messages that pages have queued come in.
    const outcome = await (awaited ?? sleep(1))
    assertCurrent(awaited === undefined)
    const step = steps.next(outcome)
    if (step.done) return step.value
    awaited = step.value
  }
}

/** For steps that wait only for their own work, for as long as it takes. What fails there fails at its step. */
export async function runWaiting<Result>(steps: Steps<Result>): Promise<Result> {
  let step = steps.next()
  while (!step.done) {
    const waited = await Promise.allSettled([step.value])
    const [outcome] = waited
    step = outcome.status === 'fulfilled' ? steps.next(outcome.value) : steps.throw(outcome.reason)
  }
  return step.value
}

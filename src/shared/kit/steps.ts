import { startSlices } from './slices.ts'

// Work on a large canvas takes long. It is written in steps, so that others can get their turn between them; whoever holds
// a lock that nobody may wait for has it done at once.

export type Steps<Result> = Generator<undefined, Result, undefined>

export function atOnce<Result>(steps: Steps<Result>): Result {
  let step = steps.next()
  while (!step.done) step = steps.next()
  return step.value
}

/** Null when the work fails. */
export function* orNullInSteps<Result>(steps: Steps<Result>): Steps<Result | null> {
  try {
    return yield* steps
  } catch {
    return null
  }
}

/** Whoever waits gets a turn whenever the work has taken a while, which is not after every step. */
export async function givingWay<Result>(steps: Steps<Result>): Promise<Result> {
  const slices = startSlices()
  let step = steps.next()
  while (!step.done) {
    if (slices.isOver()) await slices.next()
    step = steps.next()
  }
  return step.value
}

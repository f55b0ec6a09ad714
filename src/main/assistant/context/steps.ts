import { setImmediate as nextTurn } from 'node:timers/promises'

// A large canvas takes long to check. Where there is time, others get their turn between the parts of the work; whoever
// reads a run's journal has to have it done at once.

export type Steps<Result> = Generator<undefined, Result, undefined>

export function atOnce<Result>(steps: Steps<Result>): Result {
  let step = steps.next()
  while (!step.done) step = steps.next()
  return step.value
}

export async function givingWay<Result>(steps: Steps<Result>): Promise<Result> {
  let step = steps.next()
  while (!step.done) {
    await nextTurn()
    step = steps.next()
  }
  return step.value
}

import { startSlices } from '#shared/kit/slices.ts'

/** Runs steps to their end, with everything else in between. */
export async function inTurns<Result>(steps: Generator<void, Result>, signal?: AbortSignal): Promise<Result> {
  const slices = startSlices()
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
    if (slices.isOver()) await slices.next()
    signal?.throwIfAborted()
  }
}

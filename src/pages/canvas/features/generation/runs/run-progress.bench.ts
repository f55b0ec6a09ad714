/*
 * Measures one progress step on twenty running nodes against a 16 ms frame, and counts the saves
 * that the steps cause, with a limit of zero.
 */
import { medianTime, type Benchmark } from '#shared/kit/benchmark.ts'
import { pause } from '#shared/kit/waiting.ts'
import { QUIET_MS } from '#pages/app/stage/autosave.ts'
import { startGenerating } from './testing.ts'

const ROUNDS = 50

const benchmark: Benchmark = async () => {
  const { report, shownProgress, savesSinceStart } = await startGenerating(20)
  // The last of the 50 rounds reports 50 / 50 = 1, the value checked below.
  const round = await medianTime(ROUNDS, (done) => report({ stage: 'processing', progress: (done + 1) / ROUNDS }))
  // Gives a save that is still waiting for quiet the time to happen before the count is read.
  await pause(2 * QUIET_MS)
  if (shownProgress().some((progress) => progress !== 1)) throw new Error('The progress did not reach the nodes')
  return [
    { name: 'saves from the progress of 20 nodes', value: savesSinceStart(), baseline: 1, limit: 0, unit: 'saves' },
    { name: 'one step of progress on 20 nodes against one frame', value: round, baseline: 16, limit: 1 },
  ]
}
export default benchmark

/*
 * Drives twenty running nodes through several progress steps under fake time, and checks that the
 * last value reaches each node while the autosave stays idle.
 */
import { expect, it, vi } from 'vitest'
import { LONGEST_UNSAVED_MS } from '#pages/app/stage/autosave.ts'
import { startGenerating } from './testing.ts'

it('shows the progress of twenty runs without saving the canvas', async () => {
  // Must come before the canvas is made, so that its autosave timers are fake too.
  vi.useFakeTimers()
  const { report, shownProgress, savesSinceStart } = await startGenerating(20)
  for (const step of [
    { stage: 'processing', progress: 0.1 },
    { stage: 'processing', progress: undefined },
    { stage: 'processing', progress: 0.6 },
    { stage: 'materializing', progress: 0.9 },
  ] as const) {
    report(step)
    // Waits out the longest unsaved span after each step, so a save that the step had caused would
    // be counted.
    await vi.advanceTimersByTimeAsync(LONGEST_UNSAVED_MS)
  }
  expect(shownProgress()).toEqual(Array(20).fill(0.9))
  expect(savesSinceStart()).toBe(0)
})

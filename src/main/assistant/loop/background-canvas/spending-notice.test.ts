/*
 * Runs the spending notice on fake time against one shown and one hidden canvas.
 */
import { expect, it, vi } from 'vitest'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import { SCOPE } from '../run-methods/testing.ts'
import { createSpendingNotice } from './spending-notice.ts'

it('tells of steps on a hidden canvas a few times, the last one included, and of none on the shown one', () => {
  vi.useFakeTimers()
  const shown = canvasScopeOf(SCOPE)
  const hidden = { ...shown, canvasId: 'hidden' }
  const tell = vi.fn()
  const { noteStep } = createSpendingNotice(({ canvasId }) => canvasId === shown.canvasId, tell)
  for (let second = 0; second < 25; second += 1) {
    noteStep(shown)
    if (second >= 10) noteStep(hidden)
    vi.advanceTimersByTime(1000)
  }
  vi.runAllTimers()
  // The timer fires at 10 s with only the shown canvas noted, then at 20 s and 30 s with the
  // hidden one: two calls.
  expect(tell).toHaveBeenCalledTimes(2)
})

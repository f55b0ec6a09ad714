/*
 * Checks withoutWindow against a fake canvas app. A write goes straight through when no task is at
 * work and under a handoff when one is; a refused handoff gives the busy answer, while an error of
 * the write itself reaches the caller.
 */
import { expect, it, vi } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import { SCOPE } from '../run-methods/testing.ts'
import { type CanvasManagerNeeds, createBackgroundCanvasManager } from './canvas-manager.ts'

const CANVAS = canvasScopeOf(SCOPE)

/** A canvas that nobody looks at, with tasks at work on it. */
function startManager(taskCount: number, withHandoff = vi.fn(async (_canvases, work: () => unknown) => work())) {
  // Only the number of runs matters here, so empty objects will do. No window is opened, which is
  // why surfaces and storage can be absent.
  const manager = createBackgroundCanvasManager({
    canvasApp: { bindBackgroundAcquirer() {}, readBackgroundRuns: async () => Array(taskCount).fill({}), withHandoff },
    visibleEvent: () => null,
  } as unknown as CanvasManagerNeeds)
  return { manager, withHandoff }
}

it.each([
  [0, 0],
  [1, 1],
])('with %i tasks at work a file is written under %i handoffs', async (taskCount, handoffCount) => {
  const { manager, withHandoff } = startManager(taskCount)
  expect(
    await manager.withoutWindow(
      CANVAS,
      () => 'written',
      () => 'busy',
    ),
  ).toBe('written')
  expect(withHandoff).toHaveBeenCalledTimes(handoffCount)
})

it('calls a canvas busy whose work does not pause, and hides no failure of the write', async () => {
  const refused = vi.fn(() => Promise.reject(codedError('CANVAS_COMMAND_LEASE_TIMEOUT')))
  const write = vi.fn(() => Promise.reject(new Error('disk full')))
  const busy = () => Promise.resolve('busy')
  expect(await startManager(1, refused).manager.withoutWindow(CANVAS, write, busy)).toBe('busy')
  expect(write).not.toHaveBeenCalled()
  // This handoff does start the work, so the error is the write's own and must not be turned into
  // 'busy'.
  await expect(startManager(1).manager.withoutWindow(CANVAS, write, busy)).rejects.toThrow('disk full')
})

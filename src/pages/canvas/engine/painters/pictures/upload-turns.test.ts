import { expect, it, vi } from 'vitest'
import { createUploadTurns } from './upload-turns.ts'

it('lets no more pictures through than one frame can take, and none wait for a hidden page', async () => {
  vi.useFakeTimers()
  const frames: (() => void)[] = []
  const markDirty = vi.fn()
  const awaitTurn = createUploadTurns({
    markDirty,
    scheduleBeforeFrame: (callback) => {
      frames.push(() => callback(0))
      return () => {}
    },
  })
  const passed: number[] = []
  for (const [index, width] of [100, 500, 500, 500].entries())
    void awaitTurn({ width, height: 900 }).then(() => passed.push(index))
  await vi.advanceTimersByTimeAsync(0)
  expect(passed).toEqual([0, 1])
  frames[0]!()
  await vi.advanceTimersByTimeAsync(0)
  expect([passed, markDirty.mock.calls]).toEqual([[0, 1, 2], [['surface']]])
  await vi.advanceTimersByTimeAsync(250)
  expect(passed).toEqual([0, 1, 2, 3])
})

/*
 * Moves a fake clock by hand to check when the autosave writes and which state it shows. The
 * writers are mocks that count calls or small functions that copy a variable into `file`, so a
 * test can compare what was stored with the status at an exact moment.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createAutosave, GESTURE_GRACE_MS, LONGEST_UNSAVED_MS, QUIET_MS } from './autosave.ts'

beforeEach(() => void vi.useFakeTimers())

it('saves after a quiet second, and every ten seconds while changes never stop', async () => {
  const write = vi.fn(async () => {})
  const autosave = createAutosave(write)
  // Changes come every 500 ms, so the quiet timer of 1000 ms keeps starting over. Only the
  // deadline fires, at 10,000 ms; the last change, at 11,500 ms, is written by the quiet timer at
  // 12,500 ms.
  for (let elapsed = 0; elapsed < LONGEST_UNSAVED_MS + 2000; elapsed += 500) {
    autosave.markChanged()
    await vi.advanceTimersByTimeAsync(500)
  }
  expect(write).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(QUIET_MS)
  expect(write).toHaveBeenCalledTimes(2)
  await autosave.save()
  await vi.advanceTimersByTimeAsync(LONGEST_UNSAVED_MS)
  expect(write).toHaveBeenCalledTimes(2)
})

it.each([
  ['ends', 500, 600],
  ['goes on', Infinity, GESTURE_GRACE_MS],
])('gives a gesture a moment at the deadline, whether it %s', async (_, gestureMs, savedAfter) => {
  const write = vi.fn(async () => {})
  const start = Date.now()
  // Counts from the deadline, so it is negative before it. A gesture active up to 500 is still
  // seen by the check at 500 and found ended at 600; an endless one uses up its 2000 ms.
  const elapsed = () => Date.now() - start - LONGEST_UNSAVED_MS
  const autosave = createAutosave(write, undefined, () => elapsed() <= gestureMs)
  while (write.mock.calls.length === 0 && elapsed() < 2 * GESTURE_GRACE_MS) {
    autosave.markChanged()
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(elapsed()).toBe(savedAfter)
})

it('does not count a change made during a write as saved by it', async () => {
  let content = 'first'
  let file = ''
  const autosave = createAutosave(async () => {
    const sent = content
    await new Promise((resolve) => setTimeout(resolve, 100))
    file = sent
  })
  autosave.markChanged()
  void autosave.save()
  await vi.advanceTimersByTimeAsync(50)
  content = 'second'
  autosave.markChanged()
  await vi.advanceTimersByTimeAsync(50)
  // The write took 'first' along, so the change at 50 ms stays open although that write succeeded.
  expect([file, autosave.getSnapshot().status]).toEqual(['first', 'unsaved'])
  await vi.advanceTimersByTimeAsync(QUIET_MS + 100)
  expect([file, autosave.getSnapshot().status]).toEqual(['second', 'saved'])
})

it('counts typed text as unsaved until a save has taken it over from its editor', async () => {
  let [composing, scene, file] = [true, '', '']
  const autosave = createAutosave(
    async () => void (file = scene),
    () => {
      if (composing || scene === '第一场') return !composing
      scene = '第一场'
      autosave.markChanged()
      return true
    },
  )
  // While composing, `takeTyped` answers false and no change is counted, so the save writes
  // nothing and the status stays unsaved.
  autosave.markTyped()
  await vi.advanceTimersByTimeAsync(LONGEST_UNSAVED_MS)
  expect([file, autosave.getSnapshot().status]).toEqual(['', 'unsaved'])
  composing = false
  autosave.markTyped()
  await vi.advanceTimersByTimeAsync(QUIET_MS)
  expect([file, autosave.getSnapshot().status]).toEqual(['第一场', 'saved'])
})

it('shows a failure until a later try has really saved', async () => {
  const write = vi.fn(async () => {}).mockRejectedValueOnce(new Error('ENOSPC'))
  const autosave = createAutosave(write)
  autosave.markChanged()
  expect(await autosave.save()).toBe(false)
  expect(autosave.getSnapshot()).toEqual({ status: 'failed', error: '画布未保存，请重试。' })
  // No new change is needed: the failed write set the deadline again, and the retry comes 10,000
  // ms later.
  await vi.advanceTimersByTimeAsync(LONGEST_UNSAVED_MS)
  expect(autosave.getSnapshot()).toEqual({ status: 'saved' })
})

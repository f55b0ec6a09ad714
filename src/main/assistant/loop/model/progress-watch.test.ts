/*
 * Drives the progress watch with fake timers, so quiet spells and unanswered checks pass without
 * real waiting. The tests share their terms: a check after 100 ms of quiet, 10 ms for its answer,
 * and two checks at most.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createModelProgressWatch } from './progress-watch.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const terms = { quietMs: 100, checkMs: 10, maxChecks: 2 }

it('looks at a quiet turn a few times, and ends the stream of one that has ended', async () => {
  const phases = ['running', 'terminal']
  const check = vi.fn(async () => ({ phase: phases.shift()! }))
  const watch = createModelProgressWatch({ ...terms, check })
  // The touch at 90 ms restarts the quiet time, which moves the first check from 100 ms to 190 ms;
  // at 180 ms there has been none.
  await vi.advanceTimersByTimeAsync(90)
  watch.touch()
  await vi.advanceTimersByTimeAsync(90)
  expect(check).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(10)
  expect([watch.terminal, watch.signal.aborted]).toEqual([false, false])
  // The second check falls at 290 ms, takes the phase 'terminal' and aborts the stream.
  await vi.advanceTimersByTimeAsync(100)
  expect([watch.terminal, watch.signal.aborted]).toEqual([true, true])
})

it('stops looking after its last check, however often something arrives', async () => {
  const check = vi.fn(async () => ({ phase: 'running' }))
  const watch = createModelProgressWatch({ ...terms, check })
  // Both checks are used up at 100 and 200 ms, so the later touch sets no new timer.
  await vi.advanceTimersByTimeAsync(1_000)
  watch.touch()
  await vi.advanceTimersByTimeAsync(1_000)
  expect(check).toHaveBeenCalledTimes(2)
  expect(watch.signal.aborted).toBe(false)
})

it('ends the stream when nobody answers a look, and keeps the failure', async () => {
  const watch = createModelProgressWatch({ ...terms, check: () => new Promise(() => {}) })
  // 100 ms of quiet and 10 ms for the answer: the limit runs out exactly here.
  await vi.advanceTimersByTimeAsync(110)
  expect(watch.signal.aborted).toBe(true)
  expect(watch.error).toBeDefined()
})

it('waits for a check at work when it is closed, and ignores its late answer', async () => {
  let answer = (_: { phase: string }) => {}
  const watch = createModelProgressWatch({ ...terms, check: () => new Promise((resolve) => (answer = resolve)) })
  await vi.advanceTimersByTimeAsync(100)
  const closed = watch.close()
  // The watch is already marked closed, so neither this phase nor the abort of the check's limit
  // is recorded.
  answer({ phase: 'terminal' })
  await closed
  expect([watch.terminal, watch.error]).toEqual([false, undefined])
})

it('ends with its caller', () => {
  const caller = new AbortController()
  const watch = createModelProgressWatch({ ...terms, signal: caller.signal, check: async () => ({ phase: 'running' }) })
  caller.abort()
  expect(watch.signal.aborted).toBe(true)
  expect(() => createModelProgressWatch({ ...terms, quietMs: 0, check: async () => ({ phase: '' }) })).toThrow(
    'MODEL_PROGRESS_WATCH_LIMIT',
  )
})

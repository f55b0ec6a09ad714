/*
 * Holds the waiting helpers to their order, their endings and their cleanup. Instead of sleeping,
 * the tests steer each wait by hand through a deferred promise, an abort or a recorded pause; the
 * 5 ms limit is the one real timer that runs out. Fake timers are global, so the test that
 * installs them also puts the real ones back.
 */
import { expect, it, vi } from 'vitest'
import {
  createKeyedLock,
  createSlots,
  defer,
  pause,
  untilAborted,
  within,
  withRetries,
  withTimeLimit,
} from './waiting.ts'

it('runs the operations of one key in turn, past a failure, and other keys beside them', async () => {
  const inTurn = createKeyedLock()
  const steps: string[] = []
  const first = defer()
  const failing = inTurn('a', async () => {
    steps.push('a1')
    await first.promise
  })
  const next = inTurn('a', () => steps.push('a2'))
  await inTurn('b', () => steps.push('b'))
  // Key b has ended while a1 is still held, so keys do not block one another; a2 is absent because
  // its turn comes after a1.
  expect(steps).toEqual(['a1', 'b'])
  first.reject(new Error('lost'))
  await expect(failing).rejects.toThrow('lost')
  await next
  expect(steps).toEqual(['a1', 'b', 'a2'])
})

it('ends a wait with its signal, and leaves no timer', async () => {
  vi.useFakeTimers()
  const stop = new AbortController()
  const paused = pause(60_000, stop.signal)
  const waiting = untilAborted(stop.signal, new Promise(() => {}), () => new Error('stopped'))
  stop.abort(new Error('closed'))
  await expect(paused).rejects.toThrow('closed')
  await expect(waiting).rejects.toThrow('stopped')
  // The signal fired earlier and sends no second event, so the check on entry has to end this
  // wait.
  await expect(untilAborted(stop.signal, new Promise(() => {}), () => new Error('late'))).rejects.toThrow('late')
  expect(await within(60_000, Promise.resolve('done'))).toBe('done')
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

it.each([
  ['its time', 5, undefined, { isTimeUp: true, isStopped: false }],
  ['its caller', undefined, AbortSignal.abort(), { isTimeUp: false, isStopped: true }],
])('tells when %s ended the work, and aborts what the work left open', async (_name, limitMs, signal, end) => {
  const work = (bounded: AbortSignal) => untilAborted(bounded, new Promise(() => {}), () => 'aborted')
  const explained = withTimeLimit(limitMs, signal, work, (failure, found) => ({ failure, found }))
  await expect(explained).rejects.toEqual({ failure: 'aborted', found: end })
  let left: AbortSignal | undefined
  await withTimeLimit(60_000, undefined, async (bounded) => void (left = bounded))
  expect(left?.aborted).toBe(true)
})

it('tries again after each pause until an outcome is the last', async () => {
  const pauses: number[] = []
  const attempt = async (count: number) => (count === 1 ? Promise.reject(new Error('busy')) : count)
  const wait = async (milliseconds: number) => pauses.push(milliseconds)
  // With 3, the rejection is followed by a pause of 10 and the fulfilled second attempt still by
  // one of 20, because pauseAfter alone decides; with 1, the first rejection is final and thrown.
  const upTo = (last: number) =>
    withRetries({ attempt, wait, pauseAfter: (_outcome, count) => (count < last ? 10 * count : undefined) })
  expect(await upTo(3)).toBe(3)
  expect(pauses).toEqual([10, 20])
  await expect(upTo(1)).rejects.toThrow('busy')
})

it('hands a free slot to the next in line, and none to a waiter that has left', async () => {
  const slots = createSlots(1)
  const [stays, leaves] = [new AbortController(), new AbortController()]
  const asked = [stays, leaves, stays].map(({ signal }) => slots.acquire(signal))
  leaves.abort()
  expect([await asked[0], await asked[1], slots.taken(), slots.waiting()]).toEqual([true, false, 1, 1])
  // The count stays at 1 because the slot passes straight to the third asker.
  slots.release()
  expect([await asked[2], slots.taken(), slots.waiting()]).toEqual([true, 1, 0])
  slots.release()
  expect([slots.taken(), await slots.acquire(leaves.signal)]).toEqual([0, false])
})

/*
 * Checks when the batcher writes, in what order, and what it does after a failed write. The
 * observer in `start` notes each reason right behind the text of its batch and then throws, so the
 * first test also shows that a failing observer stops nothing.
 */
import { describe, expect, it, vi } from 'vitest'
import { createAssistantRuntimeDeltaBatcherV1, type DeltaBatcherOptions } from './delta-batcher.ts'

describe('the batches of a stream', () => {
  function start(options: Partial<DeltaBatcherOptions<string>> = {}) {
    const batches: string[] = []
    const batcher = createAssistantRuntimeDeltaBatcherV1<string>({
      flush: (batch) => void batches.push(batch.join('')),
      observeBatch: ({ reason }) => {
        batches.push(reason)
        throw new Error('nobody listens')
      },
      ...options,
    })
    return { ...batcher, batches }
  }

  // Key "a" is new, so 1 leaves alone; the new key "b" pushes the waiting 2 out before 3. Then 700
  // + 600 = 1300 characters pass the limit of 1200, and 4 and 5 leave together.
  it('leave at once for a new stream, at an end, and at a limit', async () => {
    const { push, drain, batches } = start()
    const limits = { maximumCharacters: 1_200, key: 'a' }
    void push('1', { key: 'a' })
    void push('2', { key: 'a' })
    void push('3', { key: 'b' })
    void push('4', { ...limits, characters: 700 })
    void push('5', { ...limits, characters: 600 })
    void push('6', { key: 'a' })
    void push('7', { key: 'a', semanticBoundary: true })
    void push('8', { key: 'b' })
    await drain()
    expect(batches.join(' ')).toBe(
      '1 first-frame 2 stream-boundary 3 first-frame 45 character-limit 67 semantic-boundary 8 drain',
    )
  })

  // The default window is 24 ms, hence the advance by 24. The calls to `flush` are for 1, 2 and
  // the failing 3; 4 is never handed over, and `drain` repeats the earlier error.
  it('leave after the window, and never again after a failure', async () => {
    vi.useFakeTimers()
    const flush = vi.fn(async (_batch: readonly string[]) => {})
    const { push, drain } = start({ flush })
    await push('1')
    void push('2')
    await vi.advanceTimersByTimeAsync(24)
    expect(flush).toHaveBeenLastCalledWith(['2'])
    flush.mockRejectedValueOnce(new Error('full'))
    await expect(push('3', { semanticBoundary: true })).rejects.toThrow('full')
    void push('4')
    await expect(drain()).rejects.toThrow('full')
    expect(flush).toHaveBeenCalledTimes(3)
  })

  // The window must lie between 1 and 100, so 0 and 101 fall just outside it.
  it.each([{ windowMs: 0 }, { windowMs: 101 }, { flush: 1 as never }])('refuse %j', (options) => {
    expect(() => start(options)).toThrow('ASSISTANT_RUNTIME_DELTA_BATCHER_INVALID')
  })
})

/*
 * These tests drive the write queue with fake timers, so each turn of 16 ms passes only when a
 * test advances the clock. They cover the order of writes, holding back, flushing and the limit on
 * waiting writes. The last one checks which fields a ring of notes keeps, and that it keeps the
 * newest.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { createGenerationDiagnostics } from './code-ring.ts'
import { createGenerationDiagnosticTurns } from './write-turns.ts'

describe('diagnostic writes', () => {
  beforeEach(() => {
    vi.useFakeTimers()
    return () => void vi.useRealTimers()
  })

  it('take turns, whatever becomes of one', async () => {
    const { run, size } = createGenerationDiagnosticTurns()
    const written: number[] = []
    const outcomes = Promise.allSettled([
      run(() => written.push(1)),
      run(() => {
        throw new Error('full disk')
      }),
      run(async () => written.push(2)),
      run(() => written.push(3)),
    ])
    vi.advanceTimersByTime(16)
    expect([written, size()]).toEqual([[1], 3])
    // Three more turns of 16 ms. The throwing write uses up one, and the async one has pushed its
    // 2 before its promise gets it rejected.
    vi.advanceTimersByTime(48)
    expect(written).toEqual([1, 2, 3])
    expect((await outcomes).map((outcome) => (outcome.status === 'rejected' ? outcome.reason.message : 'ok'))).toEqual([
      'ok',
      'full disk',
      'GENERATION_DIAGNOSTIC_ASYNC_WRITE',
      'ok',
    ])
  })

  it('wait while they are held back, and are all made at the end', async () => {
    const { run, suspend, flush } = createGenerationDiagnosticTurns()
    const written: string[] = []
    const resumes = [suspend(), suspend()]
    void run(() => written.push('a'))
    resumes[0]!()
    // The second call of the same resume must not count, or both suspensions would be gone and 'a'
    // would be written below.
    resumes[0]!()
    vi.advanceTimersByTime(100)
    expect(written).toEqual([])
    resumes[1]!()
    vi.advanceTimersByTime(16)
    expect(written).toEqual(['a'])
    suspend()
    // The inner run is refused because it is called during the flush. The outer write returns a
    // promise, so it is rejected as well.
    const late = run(() => run(() => written.push('never')).catch((failure: Error) => written.push(failure.message)))
    late.catch(() => {})
    void run(() => written.push('b'))
    flush()
    await Promise.resolve()
    expect(written).toEqual(['a', 'b', 'GENERATION_DIAGNOSTIC_QUEUE_UNAVAILABLE'])
  })

  it('are refused when too many wait', async () => {
    const { run } = createGenerationDiagnosticTurns({ limit: 1 })
    // The clock stands still, so this one keeps the only place.
    void run(() => {})
    await expect(run(() => {})).rejects.toThrow('GENERATION_DIAGNOSTIC_QUEUE_UNAVAILABLE')
  })
})

it('keeps only anonymous notes, the newest', () => {
  const ring = createGenerationDiagnostics({ limit: 2 })
  ring.record({ code: 'dropped' })
  ring.record({ code: 500, stage: 'safe-event', digestPrefix: 'a'.repeat(12), prompt: 'secret' })
  ring.record({ code: 'disk-committed', stage: 'Commit', digestPrefix: 'A'.repeat(12) })
  expect(ring.read()).toEqual([
    { at: expect.any(Number), code: '500', stage: 'safe-event', digestPrefix: 'a'.repeat(12) },
    { at: expect.any(Number), code: 'CLIENT_UNKNOWN', stage: 'unknown', digestPrefix: '' },
  ])
})

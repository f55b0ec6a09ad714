/*
 * Drives the scheduler with frames stepped by hand, so that no real refresh is awaited. The cases
 * cover what one frame collects, what is dropped, and when no frame is requested.
 */
import { describe, expect, it, vi } from 'vitest'
import { manualFrames } from '../testing.ts'
import type { FrameReceipt } from './frame-scheduler.ts'

function setUp() {
  const frames: FrameReceipt[] = []
  return { frames, ...manualFrames((frame) => frames.push(frame)) }
}

describe('frame scheduler', () => {
  it('merges the marks of one refresh, drops stale ones with their ids, and then rests', () => {
    const { scheduler, frames, step, isRequested } = setUp()
    scheduler.markDirty({ kind: 'surface', revision: 3, changedIds: ['a'] })
    expect(scheduler.markDirty({ kind: 'surface', revision: 2, changedIds: ['stale'] })).toBe(false)
    // Revision 0 passes although the surface is at 3, because every kind has its own sequence.
    scheduler.markDirty({ kind: 'drag', revision: 0, changedIds: ['a', 'b'] })
    step(16)
    expect(frames).toEqual([{ frameId: 1, timestamp: 16, dirtyKinds: ['surface', 'drag'], changedIds: ['a', 'b'] }])
    // An equal revision stays stale even after its frame was drawn.
    expect(scheduler.markDirty({ kind: 'surface', revision: 3 })).toBe(false)
    expect(isRequested()).toBe(false)
  })

  it('draws what a before-frame callback marks in the same frame, even when another one throws', () => {
    const { scheduler, markDirty, frames, step, isRequested } = setUp()
    const later = vi.fn<() => void>()
    scheduler.scheduleBeforeFrame(() => {
      throw new Error('first')
    })
    scheduler.scheduleBeforeFrame(() => {
      markDirty('drag')
      // Scheduled while callbacks run, so it waits for the second step. That step draws nothing,
      // which leaves the frame count at one.
      scheduler.scheduleBeforeFrame(later)
    })
    expect(() => step()).toThrow('first')
    expect([frames.length, later.mock.calls.length]).toEqual([1, 0])
    step()
    expect([frames.length, later.mock.calls.length]).toEqual([1, 1])
    // Cancelling the only waiting callback withdraws the request too.
    scheduler.scheduleBeforeFrame(later)()
    expect(isRequested()).toBe(false)
    scheduler.dispose()
    expect(() => markDirty('drag')).toThrow('SCHEDULER_DISPOSED')
  })
})

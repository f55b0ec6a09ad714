/*
 * Checks on a faked clock how a wait for a page's report ends: overdue, answered, or stopped by a
 * signal. The cases open deadlines over a read function, start waits whose endings are gathered in
 * arrays, and then move the timers by exact steps. An empty array therefore means still waiting,
 * and its one element is the result or the error.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { RUN } from '../../records/runs/testing.ts'
import type { ProviderCanvasOwnerResponse } from './bridge-types.ts'
import { createAssistantProviderToolReportDeadlineV1, type ReportWait } from './report-deadline.ts'

beforeEach(() => void vi.useFakeTimers({ now: 100_000 }))

const identity = { scope: RUN, actionRef: 'action', executionKey: 'key', intentDigest: 'a'.repeat(64) }
const answer = (status: string) => ({ status, reference: {} }) as ProviderCanvasOwnerResponse
const reported = answer('reported')

function open(recover: () => Promise<ProviderCanvasOwnerResponse> = async () => answer('reconcile-only')) {
  const reads = vi.fn(recover)
  const deadline = createAssistantProviderToolReportDeadlineV1({ recover: reads })
  /** How the wait has ended, if it has. */
  function wait(given: Partial<ReportWait>) {
    // Both outcomes go into the same array, so a rejection is handled and can be compared like an
    // answer.
    const ended: unknown[] = []
    const note = (end: unknown) => void ended.push(end)
    const cancelBeforeClaim = async () => answer('reconcile-only')
    deadline.wait({ identity, immediate: 'reconcile-only', cancelBeforeClaim, ...given }).then(note, note)
    return ended
  }
  return { deadline, reads, wait }
}

it('a claimed action has 30 seconds from its claim, whoever waits and however often it is claimed', async () => {
  const { deadline, reads, wait } = open()
  const first = wait({ claimedAt: 90_000 })
  // The claim at 90,000 ends at 120,000; this later one would end at 125,000 and changes nothing.
  // From 100,000 the wait has 20,000 ms left, so the closing reads start after 19,750 ms, and the
  // one read counted below is the look that the wait itself makes.
  deadline.arm(identity, 95_000)
  await vi.advanceTimersByTimeAsync(19_700)
  expect(reads).toHaveBeenCalledTimes(1)
  const second = wait({ claimedAt: 90_000 })
  await vi.advanceTimersByTimeAsync(299)
  // It is read back in the last moments, in case nobody was told.
  expect(reads.mock.calls.length).toBeGreaterThan(9)
  expect([first, second]).toEqual([[], []])
  await vi.advanceTimersByTimeAsync(1)
  const overdue = { code: expect.stringMatching(/REPORT_DEADLINE_EXCEEDED$/), toolExecutionRecoveryRequired: true }
  expect([first, second]).toEqual([[expect.objectContaining(overdue)], [expect.objectContaining(overdue)]])
})

it('a report in time answers all who wait; one that only the journal knows is found', async () => {
  const told = open()
  const waits = [told.wait({}), told.wait({})]
  await vi.advanceTimersByTimeAsync(10)
  told.deadline.notify('action', reported)
  await vi.advanceTimersByTimeAsync(0)
  expect(waits).toEqual([[reported], [reported]])

  let isReported = false
  const untold = open(async () => (isReported ? reported : answer('reconcile-only')))
  const ended = untold.wait({})
  await vi.advanceTimersByTimeAsync(10)
  isReported = true
  // This window opened at 100,010, since the first half had moved the clock by 10 ms, and ends at
  // 130,010. The step reaches 129,820, which is past 129,760, where the closing reads begin.
  await vi.advanceTimersByTimeAsync(29_800)
  expect(ended).toEqual([reported])
})

it.each<[string, Partial<ReportWait>, unknown]>([
  [
    'that no page has claimed is cancelled',
    { immediate: 'reproject', cancelBeforeClaim: async () => reported },
    reported,
  ],
  [
    'that a page has claimed is uncertain',
    {},
    expect.objectContaining({ code: expect.stringMatching(/WAIT_ABORTED$/), toolExecutionRecoveryRequired: true }),
  ],
])('a stop while an action waits %s', async (_name, given, end) => {
  const { wait } = open(async () => answer('reproject'))
  const stop = new AbortController()
  const ended = wait({ ...given, signal: stop.signal })
  // While the user decides, there is no deadline.
  if (given.immediate) await vi.advanceTimersByTimeAsync(600_000)
  expect(ended).toEqual([])
  stop.abort()
  await vi.advanceTimersByTimeAsync(0)
  expect(ended).toEqual([end])
})

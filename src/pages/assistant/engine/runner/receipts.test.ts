/*
 * Checks how a receipt changes its status and how far a block spreads to the plan around it. The
 * tests share one ledger with a single verified receipt, whose plan has one active step; each case
 * spreads a small change over it, so the shared objects stay untouched.
 */
import { expect, it } from 'vitest'
import type { AssistantTaskLedger, ExecutionReceipt, ReceiptStatus } from '#shared/canvas/assistant/types.ts'
import { blockExecutionReceipt, reobserveTaskLedger, updateReceiptStatus } from './receipts.ts'
import { testDraft } from '#shared/canvas/testing.ts'

/**
 * Eight in total, of which the receipt holds seven: the reason added by a block then takes the
 * last of the eight places.
 */
const WARNINGS = Array.from({ length: 8 }, (_, index) => `w${index}`)
const receipt = {
  executionKey: 'key',
  proposalId: 'plan',
  stepId: 'one',
  status: 'verified',
  expectedActionTypes: ['v2_move_node'],
  executedActionTypes: ['v2_move_node'],
  summaries: ['已移动。'],
  verifiedAt: 5,
  verification: { status: 'verified', changedTargets: ['gone'], warnings: WARNINGS.slice(0, 7) },
} as unknown as ExecutionReceipt
const steps = [{ id: 'one', title: '一', status: 'active', requiresConfirmation: true, risk: 'low' }]
const plan = {
  version: 1,
  id: 'plan',
  title: '一步',
  status: 'running',
  currentStepId: 'one',
  steps,
  createdAt: 1,
  updatedAt: 1,
}
const ledger = {
  version: 1,
  updatedAt: 9,
  status: 'waiting',
  executionReceipts: [receipt],
  workflowPlan: plan,
} as unknown as AssistantTaskLedger

it.each<[ReceiptStatus, object]>([
  ['verified', { verification: { status: 'verified' } }],
  ['blocked', { verification: { status: 'not-verified', warnings: [...WARNINGS.slice(0, 7), '原因'] } }],
])('a receipt becomes %s', (status, expected) => {
  const updated = updateReceiptStatus(ledger, receipt, status, '原因', 7)
  // The ledger keeps its time of 9 because the update at 7 is earlier. The time of verification
  // stays at 5, and is gone once the receipt is blocked.
  expect([updated.updatedAt, updated.executionReceipts![0]!.verifiedAt]).toEqual([
    9,
    status === 'verified' ? 5 : undefined,
  ])
  expect(updated.executionReceipts![0]).toMatchObject({ status, summaries: ['原因'], updatedAt: 7, ...expected })
})

it('a blocked receipt blocks the step that it belongs to, and no other', () => {
  // With a pending entry, that entry alone decides whether the receipt belongs to the active step.
  // One with another id and key therefore leaves the plan running.
  const planAfter = (pending?: object) =>
    blockExecutionReceipt({ ...ledger, ...(pending && { pending: pending as never }) }, receipt, '原因', 20)
      .workflowPlan!.status
  expect([planAfter(), planAfter({ id: 'other', executionKey: 'other' })]).toEqual(['blocked', 'running'])
})

// The first row is the plain receipt, which fails the new look at the canvas. Each other row
// changes one field that exempts it from being blocked.
it.each<[string, Partial<ExecutionReceipt>, ReceiptStatus]>([
  ['a result that is gone', {}, 'blocked'],
  ['one with an undo record', { mutationUndo: {} }, 'verified'],
  ['one whose step still runs', { executionKey: 'running' }, 'verified'],
  ['a started generation', { executedActionTypes: ['v2_run_node'] }, 'verified'],
])('looked up again: %s', (_name, change, status) => {
  const seen = reobserveTaskLedger({
    draft: testDraft(),
    ledger: { ...ledger, executionReceipts: [{ ...receipt, ...change }] },
    // Only the row that renames its key to "running" counts as still in progress.
    isExecutionActive: (key) => key === 'running',
  })
  expect(seen!.executionReceipts![0]!.status).toBe(status)
})

/*
 * Changes the status of execution receipts inside a task ledger and checks whether verified ones
 * still match the canvas. reobserveTaskLedger picks the receipts worth checking, recheckReceipt
 * judges each, and blockExecutionReceipt carries a failure on to the pending entry and the
 * workflow plan. updateReceiptStatus changes the receipt and the ledger's time, but neither of
 * those two. Every change yields a new ledger; the one passed in is not modified.
 */
import { type ReceiptCheck, verifyReceiptCurrent } from '#shared/canvas/assistant/receipt-check.ts'
import { shortText, shortTexts } from '#shared/canvas/assistant/readers.ts'
import type {
  AssistantTaskLedger,
  ExecutionReceipt,
  ExecutionVerification,
  ReceiptStatus,
} from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { unique, withoutAbsent } from '#shared/kit/values.ts'
import { applyWorkflowPlanOutcome } from '../ledger/plan-progression.ts'
import { OUTSIDE_TYPES } from './batch-runner.ts'

// A verified receipt whose result is no longer on the canvas proves nothing: it is blocked, and its step with it.

const MAX_SUMMARY_LENGTH = 320

function doubted(verification: ExecutionVerification, summary: string): ExecutionVerification {
  // The limit of eight is applied after duplicates are removed, so that repeated warnings take up
  // no places. The summary comes last: with seven other distinct warnings it is the eighth, with
  // eight it is left out.
  const warnings = unique(shortTexts([...verification.warnings, summary], 240, Infinity)).slice(0, 8)
  return { ...verification, status: 'not-verified', warnings }
}

function replaceReceipts(
  ledger: AssistantTaskLedger,
  { executionKey }: ExecutionReceipt,
  change: (receipt: ExecutionReceipt) => ExecutionReceipt,
): readonly ExecutionReceipt[] {
  // Receipts are matched by execution key alone; the others stay the same objects.
  return (ledger.executionReceipts ?? []).map((receipt) =>
    receipt.executionKey === executionKey ? change(receipt) : receipt,
  )
}

const onlySummary = (summary: string) => shortTexts([summary], MAX_SUMMARY_LENGTH, 1)

export function updateReceiptStatus(
  ledger: AssistantTaskLedger,
  receipt: ExecutionReceipt,
  status: ReceiptStatus,
  summary: string,
  now: number,
): AssistantTaskLedger {
  const executionReceipts = replaceReceipts(ledger, receipt, (each) =>
    withoutAbsent<ExecutionReceipt>({
      ...each,
      status,
      summaries: onlySummary(summary),
      updatedAt: now,
      verifiedAt: status === 'verified' ? (each.verifiedAt ?? now) : undefined,
      verification: each.verification && status === 'blocked' ? doubted(each.verification, summary) : each.verification,
    }),
  )
  // The ledger's time does not move back: with 9 stored and 7 given it stays 9.
  return { ...ledger, executionReceipts, updatedAt: Math.max(ledger.updatedAt, now) }
}

const isOfPending = ({ pending }: AssistantTaskLedger, { executionKey, proposalId }: ExecutionReceipt) =>
  pending?.executionKey === executionKey || pending?.id === proposalId

/**
 * A pending entry settles the question by itself, and the plan is not asked. Without one, the plan
 * must be running, carry the receipt's proposal id and have the step active.
 */
export function receiptBelongsToActiveStep(ledger: AssistantTaskLedger, receipt: ExecutionReceipt): boolean {
  const { pending, workflowPlan: plan } = ledger
  if (pending) return isOfPending(ledger, receipt)
  if (plan?.status !== 'running' || plan.id !== receipt.proposalId) return false
  const stepWith = (id: string | undefined) => plan.steps.find((step) => step.id === id)
  // The current step stands in for a receipt that names no step. A receipt naming a step the plan
  // lacks also lands here, but the comparison below then turns it down.
  const step = stepWith(receipt.stepId) ?? stepWith(plan.currentStepId)
  return step?.status === 'active' && (!receipt.stepId || receipt.stepId === step.id)
}

export function blockExecutionReceipt(
  ledger: AssistantTaskLedger,
  receipt: ExecutionReceipt,
  summary: string,
  now: number,
): AssistantTaskLedger {
  const executionReceipts = replaceReceipts(ledger, receipt, (each) => ({
    ...each,
    status: 'blocked',
    summaries: onlySummary(summary),
    updatedAt: now,
    ...(each.verification && { verification: doubted(each.verification, summary) }),
  }))
  const { pending } = ledger
  // The pending entry is blocked only if it shares the key or the proposal id with the receipt.
  const blocked: AssistantTaskLedger = {
    ...ledger,
    executionReceipts,
    updatedAt: now,
    ...(pending && isOfPending(ledger, receipt) && { pending: { ...pending, status: 'blocked' } }),
  }
  if (!receiptBelongsToActiveStep(ledger, receipt)) return blocked
  const reason = shortText(summary, MAX_SUMMARY_LENGTH) ?? ''
  // If the plan yields no new ledger, the one with the blocked receipt is still returned.
  return applyWorkflowPlanOutcome({ current: blocked, outcome: 'blocked', summary: reason, now }) ?? blocked
}

/**
 * Whether a verified result still stands. A started generation goes on to change its own node, and a favourite is no part
 * of the canvas: what happened once needs no trace there, and must not seem to be worth a second run.
 */
export function recheckReceipt(
  draft: CanvasDraft,
  receipt: ExecutionReceipt,
): Pick<ReceiptCheck, 'current' | 'summary'> {
  const { executedActionTypes: types, summaries } = receipt
  // The length is checked because "every" holds for an empty list: a receipt without executed
  // types would otherwise pass without a look at the canvas. One type from elsewhere in a mixed
  // list is enough to require that look.
  const isOutside = types.length > 0 && types.every((type) => OUTSIDE_TYPES.includes(type))
  return isOutside
    ? { current: true, summary: summaries[0] ?? '这一步已经完成。' }
    : verifyReceiptCurrent(draft, receipt)
}

/** Looks up every verified result on the canvas again. The caller stores the ledger that comes back. */
export function reobserveTaskLedger({
  draft,
  isExecutionActive = () => false,
  ledger = draft.assistantTaskLedger,
  now = Date.now(),
}: {
  readonly draft: CanvasDraft
  /**
   * Left out, it is taken from the draft; an explicit null stays null and gives null back.
   */
  readonly ledger?: AssistantTaskLedger | null
  readonly now?: number
  readonly isExecutionActive?: (executionKey: string) => boolean
}): AssistantTaskLedger | null {
  if (!ledger) return null
  // Passed over are receipts with an undo record and those whose execution is still active, since
  // their result may rightly differ from the canvas.
  const verified = (ledger.executionReceipts ?? []).filter(
    (receipt) => receipt.status === 'verified' && !receipt.mutationUndo && !isExecutionActive(receipt.executionKey),
  )
  // Each block builds on the ledger of the one before, so several failures add up. If every result
  // stands, the very same ledger object comes back.
  return verified.reduce((current, receipt) => {
    const check = recheckReceipt(draft, receipt)
    return check.current ? current : blockExecutionReceipt(current, receipt, check.summary, now)
  }, ledger)
}

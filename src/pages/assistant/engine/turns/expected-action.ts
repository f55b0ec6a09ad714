/*
 * Ties a confirmed step to the proposal it was confirmed for. expectedActionOf records the
 * proposal at confirmation; before the turn acts, checkExpectedActionCurrent resolves the active
 * proposal again from the ledger and compares the two. It returns a finished turn when the
 * proposal differs, can no longer be executed or has failing sources, and undefined when the turn
 * may go on. Only failing sources are written to the ledger, because only then is the proposal
 * known to be the confirmed one and still open.
 */
import { findExecutionReceipt } from '#shared/canvas/assistant/execution-receipt.ts'
import { type AssistantProposal, resolveActiveProposal } from '#shared/canvas/assistant/proposals.ts'
import { upsertExecutionReceipt } from '#shared/canvas/assistant/receipt-writer.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import { goalText } from '../ledger/ledger-records.ts'
import { checkPendingSources, checkPlanSourceBindings, type SourceCheck } from '../ledger/source-reads.ts'
import { buildObservation } from '../runner/observations.ts'
import type { AssistantActionInput, AssistantTurnResult, ExpectedCanvasAction, LedgerWrites } from '../types.ts'
import { buildUnfinishedActivity } from '../words/turn-outcome.ts'

// A reply may arrive long after the user's word that it acts on.

/** What a turn may do once the user has confirmed a proposal. */
export const expectedActionOf = (proposal: AssistantProposal, reason?: string): ExpectedCanvasAction =>
  withoutAbsent({
    allowedActionTypes: proposal.allowedActionTypes,
    canonicalGoal: proposal.canonicalGoal,
    executionKey: proposal.executionKey,
    hostRoleId: proposal.hostRoleId,
    proposalId: proposal.proposalId,
    requiredActionTypes: proposal.requiredActionTypes,
    sourceRoleId: proposal.sourceRoleId,
    stepId: proposal.stepId,
    reason,
  })

/**
 * Order and repeats do not count: [a, a, b] equals [b, a]. The sizes must agree as well, since the
 * loop alone would accept a mere subset.
 */
function nameSameTypes(a: readonly string[], b: readonly string[]): boolean {
  const [some, others] = [new Set(a), new Set(b)]
  return some.size === others.size && [...some].every((type) => others.has(type))
}

/**
 * The three identifying keys must be present and strictly equal, so two missing keys do not match.
 * The descriptive fields are compared through goalText and may be absent on both sides, except the
 * canonical goal, which must yield text. Without required types of its own, the expected action is
 * held to its allowed types.
 */
export function matchesExpectedAction(expected: ExpectedCanvasAction, proposal: AssistantProposal): boolean {
  const named = ['executionKey', 'proposalId', 'hostRoleId'] as const
  const described = ['stepId', 'sourceRoleId', 'canonicalGoal'] as const
  const { allowedActionTypes, requiredActionTypes = allowedActionTypes } = expected
  return (
    named.every((key) => expected[key] && expected[key] === proposal[key]) &&
    goalText(expected.canonicalGoal) !== undefined &&
    described.every((key) => goalText(expected[key]) === goalText(proposal[key])) &&
    nameSameTypes(allowedActionTypes, proposal.allowedActionTypes) &&
    nameSameTypes(requiredActionTypes, proposal.requiredActionTypes)
  )
}

const PLAN_CHANGED = '当前计划已经变化或失效，这次返回的旧动作没有修改画布。请按现在的计划重新确认。'
const STEP_CLOSED = '当前步骤已经不再处于可执行状态，本次没有修改画布。请重新发起这一步。'

/**
 * A pending action may still be waiting here, because handlePendingConfirmation passes it on
 * without changing its status first. For other kinds waiting is not enough.
 */
const isExecutable = ({ kind, status }: AssistantProposal) =>
  isOneOf(status, ['authorized', 'executing', 'verified']) ||
  (kind === 'pending-action' && status === 'waiting-confirmation')

function checkSources(draft: CanvasDraft, { kind }: AssistantProposal): SourceCheck {
  if (kind === 'pending-action') return checkPendingSources(draft)
  const plan = draft.assistantTaskLedger?.workflowPlan
  return checkPlanSourceBindings({ draft, bindings: plan?.sourceBindings, sourceNodeIds: plan?.sourceNodeIds })
}

/** Ends the turn when the confirmed step that it carries out is no longer the current one. */
export function checkExpectedActionCurrent({
  actionInput,
  commitLedger,
  draft,
  withWorkflowPlanOutcome,
}: Pick<LedgerWrites, 'commitLedger' | 'withWorkflowPlanOutcome'> & {
  readonly actionInput: AssistantActionInput
  readonly draft: CanvasDraft
}): AssistantTurnResult | undefined {
  const { expectedCanvasAction: expected, reportObservation } = actionInput
  // A turn that is bound to no confirmation has nothing to compare and passes.
  if (!expected) return undefined
  const refuse = (summary: string, receipt: AssistantTurnResult['receipt'] = null): AssistantTurnResult => {
    reportObservation?.(buildObservation({ status: 'blocked', summary, title: '当前计划已变化' }))
    return { activity: buildUnfinishedActivity(summary), feedback: summary, receipt, visibleBody: summary }
  }

  const now = Date.now()
  const proposal = resolveActiveProposal(draft.assistantTaskLedger, now, expected.hostRoleId)
  // Identity comes before status and sources, so that a different proposal is never judged, or
  // marked as blocked, in place of the confirmed one.
  if (!proposal || !matchesExpectedAction(expected, proposal)) return refuse(PLAN_CHANGED)
  if (!isExecutable(proposal)) return refuse(STEP_CLOSED)
  const { ok, summary } = checkSources(draft, proposal)
  if (ok) return undefined

  // The receipt goes in first, and the plan outcome is applied on top of it. The result then reads
  // the receipt back from the ledger just committed, so the user sees what was stored.
  const blocked = upsertExecutionReceipt(draft.assistantTaskLedger, {
    now,
    proposal,
    status: 'blocked',
    summaries: [summary],
  })
  const ledger = withWorkflowPlanOutcome(blocked, 'blocked', summary)
  commitLedger(draft, ledger)
  return refuse(summary, findExecutionReceipt(ledger, proposal.executionKey))
}

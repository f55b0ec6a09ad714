/*
 * Writes protocol failures into the task ledger and builds the turn result that goes with them.
 * Each builder records the outcome first and only then reads the receipt from the new ledger, so
 * that ledger and result agree. A repair waits with an empty body and a request for the next
 * reply; a block shows a sentence and also closes the confirmed step, if there is one.
 * recordProtocolRecovery notes that a repaired reply worked and yields a ledger alone.
 */
import { findExecutionReceipt } from '#shared/canvas/assistant/execution-receipt.ts'
import { recordProtocolFailure } from '#shared/canvas/assistant/protocol-failures.ts'
import { upsertExecutionReceipt } from '#shared/canvas/assistant/receipt-writer.ts'
import type { AssistantTaskLedger, ProtocolFailure, QuickAction } from '#shared/canvas/assistant/types.ts'
import { firstText, withoutAbsent } from '#shared/kit/values.ts'
import type { MaybeLedger } from '../ledger/ledger-records.ts'
import { applyWorkflowPlanOutcome } from '../ledger/plan-progression.ts'
import type { AssistantActionInput, AssistantTurnResult, ProtocolRepair } from '../types.ts'
import {
  buildUnfinishedActivity,
  composeOutcomeBody,
  failureTextForKind,
  finalizeTurnResult,
} from '../words/turn-outcome.ts'
import type { FailureCategory } from './action-block.ts'
import type { ProtocolFailureDecision } from './protocol-outcome.ts'

export interface ProtocolResult {
  readonly ledger: AssistantTaskLedger
  readonly result: AssistantTurnResult
}

const correctionsOf = ({ protocolRepairAttempt }: AssistantActionInput) => (protocolRepairAttempt === 1 ? 1 : 0)
/**
 * An empty required list is kept as it is; the allowed types step in only when required ones are
 * not set.
 */
const expectedTypesOf = ({ expectedCanvasAction: step }: AssistantActionInput) =>
  step?.requiredActionTypes ?? step?.allowedActionTypes ?? []

/**
 * In an ordinary turn all three values are undefined.
 */
function stepRefOf({ expectedCanvasAction: step }: AssistantActionInput) {
  return { executionKey: step?.executionKey, proposalId: step?.proposalId, stepId: step?.stepId }
}

export function recordProtocolFailureOutcome(
  ledger: MaybeLedger,
  input: AssistantActionInput,
  { category, observedActionTypes, rejectedActionType }: ProtocolFailureDecision,
  outcome: 'repair-requested' | 'blocked',
): AssistantTaskLedger {
  const isProposal = category === 'unbound-proposal'
  // An unbound proposal takes its own route even when a step is expected.
  const routeKind = isProposal ? 'proposal-binding' : input.expectedCanvasAction ? 'confirm-workflow-plan' : 'ordinary'
  return recordProtocolFailure(ledger, {
    category,
    correctionCount: correctionsOf(input),
    ...stepRefOf(input),
    expectedActionTypes: expectedTypesOf(input),
    observedActionTypes,
    rejectedActionType,
    outcome,
    routeKind,
  })
}

/** The reply that was asked for once more is usable. */
export function recordProtocolRecovery(
  ledger: MaybeLedger,
  input: AssistantActionInput,
  category: FailureCategory,
  observedActionTypes: readonly string[],
): AssistantTaskLedger {
  // Other recoveries are routed as protocol-repair, whether or not a step is expected.
  const routeKind: ProtocolFailure['routeKind'] =
    category === 'unbound-proposal' ? 'proposal-binding' : 'protocol-repair'
  return recordProtocolFailure(ledger, {
    category,
    correctionCount: 1,
    ...stepRefOf(input),
    expectedActionTypes: expectedTypesOf(input),
    observedActionTypes,
    outcome: 'recovered',
    routeKind,
  })
}

function repairRequest(input: AssistantActionInput, { category }: ProtocolFailureDecision): ProtocolRepair {
  const { expectedCanvasAction: step, proposalBindingAllowedActionTypes = [], userMessage } = input
  // A proposal repair gets the types allowed for binding and no required ones; an action repair
  // gets those of the step.
  const bindsProposal = category === 'unbound-proposal'
  return withoutAbsent<ProtocolRepair>({
    kind: bindsProposal ? 'bind-proposal' : 'repair-action',
    category,
    allowedActionTypes: bindsProposal ? proposalBindingAllowedActionTypes : (step?.allowedActionTypes ?? []),
    requiredActionTypes: bindsProposal ? undefined : expectedTypesOf(input),
    canonicalGoal: firstText(input.canonicalGoal, step?.canonicalGoal, userMessage),
    ...stepRefOf(input),
    targetIds: step?.targetIds?.length ? step.targetIds : undefined,
  })
}

/**
 * Null in an ordinary turn, and also when the step has no receipt yet.
 */
const receiptOf = (ledger: AssistantTaskLedger, { expectedCanvasAction: step }: AssistantActionInput) =>
  (step && findExecutionReceipt(ledger, step.executionKey)) ?? null

/** The user sees nothing of the reply that failed. */
export function buildProtocolRepairResult(
  input: AssistantActionInput,
  decision: ProtocolFailureDecision,
  current: MaybeLedger,
): ProtocolResult {
  const ledger = recordProtocolFailureOutcome(current, input, decision, 'repair-requested')
  const result = finalizeTurnResult({
    mutationCount: 0,
    outcome: 'waiting',
    protocolRepair: repairRequest(input, decision),
    receipt: receiptOf(ledger, input),
    visibleBody: '',
  })
  return { ledger, result }
}

/** A confirmed step ends here, with its plan. */
function blockStep(ledger: AssistantTaskLedger, input: AssistantActionInput, summary: string): AssistantTaskLedger {
  // An ordinary turn has no step to close, so the ledger passes through.
  const step = input.expectedCanvasAction
  if (!step) return ledger
  const current = upsertExecutionReceipt(ledger, {
    status: 'blocked',
    correctionCount: correctionsOf(input),
    executedActionTypes: [],
    expectedActionTypes: expectedTypesOf(input),
    ...stepRefOf(input),
    hostRoleId: step.hostRoleId,
    sourceRoleId: step.sourceRoleId,
    summaries: [summary],
  })
  // The plan is moved on from the ledger returned with the receipt; passing the earlier ledger
  // could drop that receipt.
  return applyWorkflowPlanOutcome({ current, outcome: 'blocked', summary })
}

/**
 * These share the general blocked wording; other categories are passed on by name.
 */
const BLOCKED_CATEGORIES: readonly FailureCategory[] = ['unbound-proposal', 'protected-contract-overflow']

export function buildProtocolBlockResult(
  input: AssistantActionInput,
  decision: ProtocolFailureDecision,
  current: MaybeLedger,
  quickActions: readonly QuickAction[] = [],
): ProtocolResult {
  const { category } = decision
  // An empty fallbackBody gives way to the malformed text as well, whatever the category.
  const text = composeOutcomeBody({
    outcome: BLOCKED_CATEGORIES.includes(category) ? 'blocked' : category,
    fallbackBody: input.expectedCanvasAction?.fallbackBody || failureTextForKind('malformed'),
  })
  // The failure is recorded first, then the receipt and the plan outcome on top of it. The same
  // text goes into the receipt, the activity, the feedback and the visible body.
  const ledger = blockStep(recordProtocolFailureOutcome(current, input, decision, 'blocked'), input, text)
  // With no quick actions the key is left out altogether, not set to an empty list.
  const result = finalizeTurnResult({
    activity: buildUnfinishedActivity(text),
    feedback: text,
    mutationCount: 0,
    outcome: 'blocked',
    ...(quickActions.length > 0 && { quickActions }),
    receipt: receiptOf(ledger, input),
    visibleBody: text,
  })
  return { ledger, result }
}

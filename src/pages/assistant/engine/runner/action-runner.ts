/*
 * A turn's batch passes through a chain of checks on one snapshot of the draft, and the first
 * check that has an answer ends the turn: a repeated step, a permission not yet given, an unclear
 * target. A batch that passes them is applied to a copy, has to be verified there, and is then
 * committed as one canvas transaction. Effects outside the draft come after that commit. For a
 * batch that leaves the canvas as it was, they come between a trial of its receipt and the writing
 * of it.
 */
import { findExecutionReceipt } from '#shared/canvas/assistant/execution-receipt.ts'
import { resolveActiveProposal } from '#shared/canvas/assistant/proposals.ts'
import type { CanvasTransactionRef, ExecutionReceipt, QuickAction } from '#shared/canvas/assistant/types.ts'
import { orNull } from '#shared/kit/records.ts'
import { unique, withoutAbsent } from '#shared/kit/values.ts'
import { syncDraftSelection } from '../targets/action-context.ts'
import { targetClarificationText, targetQuickActions } from '../targets/clarification.ts'
import { findUnresolvedActionTarget } from '../targets/node-target.ts'
import type { AssistantTurnResult } from '../types.ts'
import { buildActionConfirmationText } from '../words/confirmation-text.ts'
import { composeResultSummary } from '../words/result-summary.ts'
import { checkActionBatchPolicy } from './action-gate.ts'
import { isBatchFullyVerified } from './batch-runner.ts'
import { applyToCandidate, type BatchCandidate } from './candidate.ts'
import { commitActionBatch, isProvenIn, withVerifiedReceipt } from './commit-batch.ts'
import { buildBatchObservation, buildDoneActivity, buildRunningActivity } from './observations.ts'
import { blockExecutionReceipt, recheckReceipt } from './receipts.ts'
import { deriveTransitionIdentity, ledgerId } from './transition-identity.ts'
import { deriveVerificationOutcome } from './verification-outcome.ts'
import { type ActionBatch, type ActionRunnerNeeds, askUser, blockTurn, commitOf, NOT_DONE, type Turn } from './turn.ts'

/** Runs the actions of one turn: all of them, as one step of the user's undo, or none. */
export type ActionRunner = (batch: ActionBatch) => AssistantTurnResult

const CONFIRM = '确认执行'
const CONFIRM_OR_CANCEL: readonly QuickAction[] = [
  { id: 'confirm-actions', kind: 'confirm', label: CONFIRM, message: CONFIRM },
  { id: 'cancel-actions', kind: 'cancel', label: '取消', message: '取消' },
]

/** A confirmed step that was carried out before, also before a reload, is looked up and never repeated. */
function answerRepeated(turn: Turn): AssistantTurnResult | undefined {
  // Only a verified receipt under the step's own key counts as a repeat. With no key, no ledger or
  // a receipt of another status the answer is undefined, and the turn goes on to the permission
  // check.
  const { batch, before, needs } = turn
  const ledger = before.assistantTaskLedger
  const key = ledgerId(batch.expectedCanvasAction?.executionKey)
  const receipt = key ? findExecutionReceipt(ledger, key) : undefined
  if (!ledger || receipt?.status !== 'verified') return undefined
  const { current, summary } = recheckReceipt(before, receipt)
  // The receipt is checked against the draft of now. When its result no longer holds, the receipt
  // is blocked in the ledger and the turn ends; the step is not run again within this turn.
  if (!current) {
    needs.ledger.commitLedger(before, blockExecutionReceipt(ledger, receipt, summary, Date.now()))
    return blockTurn(turn, summary)
  }
  const activity = buildDoneActivity(batch.actions, [summary], { confirmed: batch.confirmationGranted ?? false })
  return { activity, mutationCount: 0, outcome: 'verified', receipt, visibleBody: summary }
}

/** Ends the turn when the batch may not run, or not yet. */
function checkPermission(turn: Turn): AssistantTurnResult | undefined {
  const { actions, assistantModeId, confirmationGranted, expectedCanvasAction: expected, userMessage } = turn.batch
  const active = expected && resolveActiveProposal(turn.before.assistantTaskLedger, Date.now(), expected.hostRoleId)
  // An active proposal with another key belongs to another step, so its risk and its kind must not
  // count for this batch. Without an expected action both keys are undefined, and so is the
  // proposal.
  const proposal = active?.executionKey === expected?.executionKey ? active : undefined
  const gate = checkActionBatchPolicy(
    actions,
    withoutAbsent({
      requiredActionTypes: expected?.requiredActionTypes,
      userMessage,
      confirmedProposalRisk: proposal?.risk,
      // A pending action was shown with all that it does; the step of a plan only names kinds of actions.
      exactPayloadConfirmed: proposal?.kind === 'pending-action',
      assistantModeId,
      confirmationGranted,
      skipIntentCheck: expected !== undefined,
    }),
  )
  if (gate.ok) return undefined
  if (!gate.requiresConfirmation) return blockTurn(turn, gate.visibleBody)
  // The option carries the actions and the message that asked for them, because the confirming
  // reply itself is nothing but the word in CONFIRM.
  return askUser(turn, {
    title: '等待确认',
    text: buildActionConfirmationText(actions, { userMessage }) || gate.visibleBody,
    quickActions: CONFIRM_OR_CANCEL,
    selector: CONFIRM,
    options: [{ label: CONFIRM, message: CONFIRM, actions, sourceUserMessage: userMessage }],
  })
}

function checkTargets(turn: Turn): AssistantTurnResult | undefined {
  const { batch, before, needs } = turn
  const { nodes } = syncDraftSelection(before, undefined, needs.host.getCurrentCanvasTargetIds)
  const target = findUnresolvedActionTarget(batch.actions, nodes, undefined, before.assistantActionLog)
  if (!target) return undefined
  const text = targetClarificationText(nodes, target)
  const quickActions = targetQuickActions(nodes, target)
  // Without a node to offer there is nothing to choose from, so the same text ends the turn as
  // blocked instead of as a question.
  return quickActions.length > 0
    ? askUser(turn, { title: '确认目标', text, quickActions, selector: target.named })
    : blockTurn(turn, text)
}

/** For a batch after which the canvas is as before: it reached something else, or all was as it should be. */
function finishOutside(turn: Turn, candidate: BatchCandidate): ExecutionReceipt | undefined {
  const { host, ledger } = turn.needs
  // A function, because the draft has to be read anew for the second record, after the effects
  // have run. The identity is derived once, so that the trial and the final record share one key.
  const seen = () => commitOf(turn, { ...candidate, draft: host.getDraft() })
  const identity = deriveTransitionIdentity(seen(), crypto.randomUUID())
  const proven = () => withVerifiedReceipt(host.getDraft().assistantTaskLedger, seen(), identity)
  // Nothing is started that could not be recorded: it would be started, and paid for, once more.
  if (!isProvenIn(proven(), identity) || orNull(candidate.performEffects) !== true) return undefined
  // The trial record is dropped and built again on the ledger the host holds now; writing the
  // first one would undo ledger changes made while the effects ran.
  const record = proven()
  ledger.commitLedger(host.getDraft(), record)
  return findExecutionReceipt(record, identity.executionKey)
}

function selectCreated({ needs }: Turn, { performEffects, result }: BatchCandidate): void {
  // Exactly one new node is selected; with two or more, no choice is made for the user. This goes
  // first, so that a selection noted by an action itself is carried out later and wins.
  const [node, ...others] = result.createdNodes
  // A following request speaks of a new node as the selected one.
  if (node && others.length === 0) needs.effects?.selectNode?.(node.id, false)
  performEffects()
}

function report(
  { batch }: Turn,
  { result }: BatchCandidate,
  receipt: ExecutionReceipt | undefined,
  canvasTransaction?: CanvasTransactionRef,
): AssistantTurnResult {
  const { actions, confirmationGranted: confirmed = false } = batch
  const { summaries, verifications } = result
  const observation = buildBatchObservation({ actions, summaries, verifications })
  if (observation) batch.reportObservation?.(observation)
  // Several actions may reach the same node, which is then named once.
  const targets = unique(verifications.flatMap((each) => each.targets))
  return {
    activity: buildDoneActivity(actions, summaries, { confirmed, targets }),
    mutationCount: receipt?.verification?.mutationCount ?? 0,
    outcome: 'verified',
    receipt: receipt ?? null,
    verification: receipt?.verification ?? null,
    visibleBody: composeResultSummary(actions, summaries),
    ...(canvasTransaction && { canvasTransaction }),
  }
}

function execute(turn: Turn): AssistantTurnResult {
  const { batch, before, needs } = turn
  const { actions, userMessage } = batch
  batch.reportActivity?.(buildRunningActivity(actions))
  const candidate = applyToCandidate(needs, before, actions, userMessage)
  const { clarification, needsClarification, summaries, updated } = candidate.result
  const text = summaries.join('\n') || NOT_DONE
  // A clarification without quick actions falls through to the next check, which fails for any
  // result that needs clarification, and so the turn is blocked with the same text.
  if (needsClarification && clarification?.quickActions.length) {
    return askUser(turn, { title: '确认目标', text, ...clarification })
  }
  if (!isBatchFullyVerified(actions, candidate.result)) return blockTurn(turn, text)
  // A second check, on top of the verified entries: it also weighs the action types the confirmed
  // step allows and the ledger as it was before the batch.
  const { unverified } = deriveVerificationOutcome({
    allowedActionTypes: batch.expectedCanvasAction?.allowedActionTypes,
    ledger: before.assistantTaskLedger,
    needsClarification: false,
    verifications: candidate.result.verifications,
  })
  if (unverified) return blockTurn(turn, NOT_DONE)

  const { compatibilityCommitRequired, terminalResult, transaction } = commitActionBatch(commitOf(turn, candidate))
  if (terminalResult) return terminalResult
  if (transaction) {
    orNull(() => selectCreated(turn, candidate))
    // The commit has put the receipt into the host's ledger, so the snapshot in before does not
    // hold it. The key is taken from the transaction, since the commit may have replaced the first
    // one.
    const { assistantTaskLedger } = needs.host.getDraft()
    return report(turn, candidate, findExecutionReceipt(assistantTaskLedger, transaction.executionKey), transaction)
  }
  // The commit also asks for this path when a changed draft could not be sent as a transaction.
  // Such a batch is blocked here, as its change has not reached the canvas; only a batch without
  // changes may be finished by effects and a receipt.
  const receipt = compatibilityCommitRequired && !updated ? finishOutside(turn, candidate) : undefined
  return receipt ? report(turn, candidate, receipt) : blockTurn(turn, NOT_DONE)
}

export function createActionRunner(needs: ActionRunnerNeeds): ActionRunner {
  return (batch) => {
    // Without actions the turn is a plain answer: no check, no ledger entry and no outcome.
    if (batch.actions.length === 0) return { visibleBody: batch.visibleBody, mutationCount: 0 }
    const turn: Turn = { needs, batch, before: needs.host.getDraft() }
    // The order matters: a step that is already done must not ask for permission again, and
    // nothing is applied, not even to the copy, before permission and targets are settled. The
    // last function gives a result in every case.
    return answerRepeated(turn) ?? checkPermission(turn) ?? checkTargets(turn) ?? execute(turn)
  }
}

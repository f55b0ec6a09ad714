/*
 * A tried batch is turned into one canvas transaction together with the ledger entry that proves
 * it, or into a blocked turn whose reason is written to the ledger. The confirmed targets are
 * checked first, then an identity is derived, a verified receipt is built under it, and draft and
 * receipt are sent in a single call. The answer of the gateway decides between a transaction, an
 * already finished step, a blocked turn and a return to the caller for work outside the canvas.
 * Record builders here only return a ledger; writing it is left to blockBatch, the gateway or the
 * caller.
 */
import { diffMutationObjects } from '#shared/assistant/plans/object-changes.ts'
import { findExecutionReceipt } from '#shared/canvas/assistant/execution-receipt.ts'
import { recordProtocolFailure } from '#shared/canvas/assistant/protocol-failures.ts'
import { upsertExecutionReceipt } from '#shared/canvas/assistant/receipt-writer.ts'
import { normalizeTaskLedger } from '#shared/canvas/assistant/task-ledger.ts'
import type {
  AssistantTaskLedger,
  CanvasActionType,
  CanvasTransactionRef,
  ExecutionVerification,
} from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import type { AssistantCanvasHost, TransitionResult } from '../../gateway/types.ts'
import { recordExecutedTurn } from '../ledger/executed-turn.ts'
import type { ActionVerification, AssistantTurnResult, LedgerWrites } from '../types.ts'
import { composeResultSummary } from '../words/result-summary.ts'
import { buildUnfinishedActivity } from '../words/turn-outcome.ts'
import { commitFailureMessage } from './failure-texts.ts'
import { buildDoneActivity } from './observations.ts'
import {
  deriveTransitionIdentity,
  type IdentifiedBatch,
  ledgerId,
  type TransitionIdentity,
} from './transition-identity.ts'

export interface BatchCommit
  extends
    IdentifiedBatch,
    Pick<LedgerWrites, 'commitLedger' | 'withWorkflowPlanOutcome'>,
    Pick<AssistantCanvasHost, 'commitAuthorizedSceneDraft'> {
  readonly candidateDraft: CanvasDraft
  /** The candidate differs from the draft before. */
  readonly updated: boolean
  /**
   * Read when a turn is blocked, because the canvas may by then differ from the draft the batch
   * started from.
   */
  readonly getCurrentDraft: () => CanvasDraft
  readonly reportBlocked: (summary: string) => void
  readonly requiredActionTypes: readonly string[]
  readonly confirmationGranted: boolean
  readonly protocolRepairAttempt?: number | undefined
  readonly executionVerification: ExecutionVerification
  readonly verifications: readonly ActionVerification[]
  readonly summaries: readonly string[]
  readonly modelVisibleBody: string
}

/**
 * Callers look at terminalResult first, then at transaction; with neither,
 * compatibilityCommitRequired is true.
 */
export interface CommitAnswer {
  /** Nothing was sent to the canvas: only the ledger is left to write. */
  readonly compatibilityCommitRequired: boolean
  readonly transaction?: CanvasTransactionRef
  /** Ends the turn. */
  readonly terminalResult?: AssistantTurnResult
}

/** What changes a node that the user has named. */
const TARGET_BOUND_TYPES: readonly CanvasActionType[] = [
  'v2_move_node',
  'v2_run_node',
  'v2_select_node',
  'v2_update_node',
  'v2_update_table_rows',
]
const OTHER_TARGETS = '这次没有执行：模型返回的动作目标与已确认节点不一致。请重新发起当前步骤。'
const ALREADY_DONE = '这一步已经完成，没有重复修改画布。'

/** "" when the batch works on the nodes that the user has confirmed. */
export function checkConfirmedTargets({
  actions,
  expectedCanvasAction,
  verifications,
}: Pick<BatchCommit, 'actions' | 'expectedCanvasAction' | 'verifications'>): string {
  const confirmed = (expectedCanvasAction?.targetIds ?? []).map(trimmedText).filter(Boolean)
  const isBound = (type: CanvasActionType) => TARGET_BOUND_TYPES.includes(type)
  // Without confirmed nodes there is nothing to compare with, and a batch that only creates nodes,
  // for example, is not bound to them.
  if (confirmed.length === 0 || !actions.some(({ type }) => isBound(type))) return ''
  const reached = verifications.flatMap(({ actionType, status, targetIds = [] }) =>
    status === 'verified' && isBound(actionType) ? targetIds : [],
  )
  // The batch may reach fewer nodes than were confirmed, but no others. With a and b confirmed,
  // reaching a passes and reaching a and c fails. Reaching none fails too, since a bound action
  // without a verified target proves nothing about where it worked.
  return reached.length > 0 && reached.every((id) => confirmed.includes(id)) ? '' : OTHER_TARGETS
}

/** As it will be read back from the file: what would be lost there must not count here either. */
export const asStoredLedger = (ledger: AssistantTaskLedger): AssistantTaskLedger =>
  normalizeTaskLedger(ledger) ?? ledger

/** The ledger of the canvas with the record of a batch that was not carried out. */
export function recordBlockedExecution({
  actions,
  currentDraft,
  expectedCanvasAction: expected,
  protocolRepairAttempt = 0,
  requiredActionTypes,
  summary,
  userMessage,
  withWorkflowPlanOutcome,
}: Pick<
  BatchCommit,
  | 'actions'
  | 'expectedCanvasAction'
  | 'protocolRepairAttempt'
  | 'requiredActionTypes'
  | 'userMessage'
  | 'withWorkflowPlanOutcome'
> & { readonly currentDraft: CanvasDraft; readonly summary: string }): AssistantTaskLedger {
  const actionTypes = actions.map(({ type }) => type)
  // Each action gets its own blocked entry with the shared reason, and no targets, as nothing was
  // reached.
  const verifications = actionTypes.map((actionType) => ({
    actionType,
    status: 'blocked' as const,
    summary,
    targets: [],
  }))
  const recorded = recordExecutedTurn({
    current: currentDraft.assistantTaskLedger,
    actions,
    verifications,
    summaries: [summary],
    modelVisibleBody: '',
    userMessage,
  })
  // The failure is noted in addition to the turn. Where no types were required, the batch's own
  // types stand in, so the expected list is not left empty.
  const failed = recordProtocolFailure(recorded, {
    category: 'execution-block',
    outcome: 'blocked',
    routeKind: expected ? 'confirm-workflow-plan' : 'ordinary',
    correctionCount: protocolRepairAttempt,
    expectedActionTypes: requiredActionTypes.length > 0 ? requiredActionTypes : actionTypes,
    observedActionTypes: actionTypes,
    ...(expected && { executionKey: ledgerId(expected.executionKey), proposalId: ledgerId(expected.proposalId) }),
    ...(expected?.stepId && { stepId: expected.stepId }),
  })
  // An ordinary batch ends here: the blocked receipt and the plan's outcome belong to a confirmed
  // step.
  if (!expected) return asStoredLedger(failed)
  // The receipt is stored under the confirmed step's key with the status blocked and no executed
  // types, so it does not count as proof that the step was done.
  const settled = upsertExecutionReceipt(
    failed,
    withoutAbsent({
      status: 'blocked' as const,
      correctionCount: protocolRepairAttempt,
      executedActionTypes: [],
      expectedActionTypes: requiredActionTypes,
      executionKey: ledgerId(expected.executionKey),
      proposalId: ledgerId(expected.proposalId),
      stepId: expected.stepId,
      hostRoleId: expected.hostRoleId,
      sourceRoleId: expected.sourceRoleId,
      summaries: [summary],
    }),
  )
  return asStoredLedger(withWorkflowPlanOutcome(settled, 'blocked', summary))
}

/** Ends the turn: says why, in the ledger too. */
export function blockBatch(
  batch: BatchCommit,
  text: string,
  committed?: CanvasTransactionRef,
): AssistantTurnResult & { readonly outcome: 'blocked' } {
  const { commitLedger, expectedCanvasAction, getCurrentDraft, reportBlocked } = batch
  const currentDraft = getCurrentDraft()
  // The record is built on the current draft and written back to that same draft. Building it on
  // beforeDraft would lose what was added since, above all when the transaction itself went
  // through.
  const ledger = recordBlockedExecution({ ...batch, currentDraft, summary: text })
  commitLedger(currentDraft, ledger)
  reportBlocked(text)
  // A blocked turn can still have changed the canvas: with a committed transaction the count is 1,
  // and the transaction is passed on in the result.
  const mutationCount = committed ? 1 : 0
  return {
    activity: buildUnfinishedActivity(text),
    feedback: text,
    visibleBody: text,
    mutationCount,
    outcome: 'blocked',
    receipt: findExecutionReceipt(ledger, ledgerId(expectedCanvasAction?.executionKey)) ?? null,
    verification: { ...batch.executionVerification, mutationCount, status: 'not-verified', warnings: [text] },
    ...(committed && { canvasTransaction: committed }),
  }
}

/** The ledger with the verified receipt of the batch, which the gateway binds to its transaction. */
export function withVerifiedReceipt(
  ledger: AssistantTaskLedger | null | undefined,
  batch: BatchCommit,
  { executionKey, proposalId }: TransitionIdentity,
): AssistantTaskLedger {
  const { executionVerification: verification, expectedCanvasAction: expected, summaries } = batch
  const recorded = recordExecutedTurn({
    current: ledger,
    actions: batch.actions,
    verifications: batch.verifications,
    summaries,
    modelVisibleBody: batch.modelVisibleBody,
    userMessage: batch.userMessage,
  })
  const actionTypes = batch.actions.map(({ type }) => type)
  // The receipt takes its time from the verification, so both tell of the same moment. It is added
  // after the turn was recorded, on the ledger that this gave back.
  const proven = upsertExecutionReceipt(
    recorded,
    withoutAbsent({
      status: 'verified' as const,
      now: verification.verifiedAt,
      executionKey,
      proposalId,
      stepId: expected?.stepId,
      hostRoleId: expected?.hostRoleId,
      sourceRoleId: expected?.sourceRoleId,
      correctionCount: batch.protocolRepairAttempt,
      expectedActionTypes: batch.requiredActionTypes.length > 0 ? batch.requiredActionTypes : actionTypes,
      executedActionTypes: actionTypes,
      summaries,
      targets: verification.changedTargets,
      verification,
    }),
  )
  // The plan's outcome is set only for a confirmed step, with the first summary as its text. The
  // stored form is made last, so that a check with isProvenIn sees what will remain after reading
  // the file.
  return asStoredLedger(expected ? batch.withWorkflowPlanOutcome(proven, 'verified', summaries[0] ?? '') : proven)
}

export const isProvenIn = (
  ledger: AssistantTaskLedger | null | undefined,
  { executionKey, proposalId }: TransitionIdentity,
): boolean => {
  // The key alone is not enough: a receipt with the same key but another proposal does not prove
  // this batch.
  const receipt = findExecutionReceipt(ledger, executionKey)
  return receipt?.status === 'verified' && receipt.proposalId === proposalId
}

/** Whether the canvas already holds all that the batch would change. */
function isAlreadyThere({ beforeDraft, candidateDraft }: BatchCommit, current: CanvasDraft): boolean {
  const keysOf = (before: CanvasDraft, after: CanvasDraft) =>
    diffMutationObjects(before, after).map(({ id, kind }) => `${kind}:${id}`)
  // Only objects the batch itself changes are of interest. Say it changes node a: if the canvas
  // differs from the candidate in node b alone, the work is there; if it differs in node a, it is
  // not. Edits made elsewhere since then do not count against it.
  const missing = new Set(keysOf(current, candidateDraft))
  return keysOf(beforeDraft, candidateDraft).every((key) => !missing.has(key))
}

/**
 * Nothing was changed in this turn, hence a count of 0, yet the outcome is verified because the
 * work is in place. The receipt comes from the draft the gateway returned, and a fixed sentence is
 * shown when all summaries are blank.
 */
function answerDuplicate(batch: BatchCommit, draft: CanvasDraft, { executionKey }: TransitionIdentity): CommitAnswer {
  const { actions, confirmationGranted, executionVerification, summaries, verifications } = batch
  const targets = verifications.flatMap(({ status, targets: names }) => (status === 'verified' ? names : []))
  return {
    compatibilityCommitRequired: false,
    terminalResult: {
      activity: buildDoneActivity(actions, summaries, { confirmed: confirmationGranted, targets }),
      mutationCount: 0,
      outcome: 'verified',
      receipt: findExecutionReceipt(draft.assistantTaskLedger, executionKey) ?? null,
      verification: executionVerification,
      visibleBody: summaries.some(trimmedText) ? composeResultSummary(actions, summaries) : ALREADY_DONE,
    },
  }
}

/** Work that is asked for again after an undo is new work, though it looks the same. */
const newAttempt = () => `|${crypto.randomUUID()}`

function commitAs(batch: BatchCommit, identity: TransitionIdentity): TransitionResult | null {
  const { actions, beforeDraft, candidateDraft, confirmationGranted, requiredActionTypes } = batch
  // The receipt travels inside afterDraft, so that the change and its proof are committed
  // together.
  const assistantTaskLedger = withVerifiedReceipt(candidateDraft.assistantTaskLedger, batch, identity)
  // Without it the change would be made and nothing could prove it.
  if (!isProvenIn(assistantTaskLedger, identity)) return null
  const actionTypes = actions.map(({ type }) => type)
  // The only caller has already returned when the host offers no such function, which is what the
  // non-null mark relies on.
  return batch.commitAuthorizedSceneDraft!({
    actionTypes,
    expectedActionTypes: actionTypes,
    requiredActionTypes: requiredActionTypes.length > 0 ? requiredActionTypes : actionTypes,
    beforeDraft,
    afterDraft: { ...candidateDraft, assistantTaskLedger },
    authorizationStatus: 'authorized',
    preflightStatus: 'passed',
    confirmationGranted,
    requiresConfirmation: confirmationGranted,
    ...identity,
  })
}

/** Turns a batch into one transaction of the canvas, or ends the turn and says why in the ledger. */
export function commitActionBatch(batch: BatchCommit): CommitAnswer {
  const { beforeDraft, expectedCanvasAction } = batch
  const end = (text: string, committed?: CanvasTransactionRef): CommitAnswer =>
    Object.freeze({ compatibilityCommitRequired: false, terminalResult: blockBatch(batch, text, committed) })

  // This comes before the identity and the commit: a batch aimed at other nodes must not reach the
  // gateway at all.
  const otherTargets = checkConfirmedTargets(batch)
  if (otherTargets) return end(otherTargets)
  // Either nothing in the draft has changed or the host cannot take a transaction. The caller
  // tells these apart by the updated flag of its result.
  if (!batch.updated || !batch.commitAuthorizedSceneDraft) return Object.freeze({ compatibilityCommitRequired: true })

  let identity = deriveTransitionIdentity(batch)
  const earlier = findExecutionReceipt(beforeDraft.assistantTaskLedger, identity.executionKey)
  // Replaces the shared identity and also returns it, so the duplicate answer below looks up its
  // receipt under the key that was used last.
  const renew = () => (identity = deriveTransitionIdentity(batch, newAttempt()))
  // An ordinary request that was blocked before may be tried again under a new key. A confirmed
  // step keeps its key, because repeats of it are recognized by that key.
  if (!expectedCanvasAction && earlier?.status === 'blocked') renew()
  let result = commitAs(batch, identity)
  // The gateway knows the key, but the canvas no longer holds the result, for example after an
  // undo. The batch is then sent once more under a new key, and the second answer is final. For a
  // confirmed step a duplicate is taken at its word.
  if (result?.status === 'duplicate' && !expectedCanvasAction && !isAlreadyThere(batch, result.draft)) {
    result = commitAs(batch, renew())
  }

  switch (result?.status) {
    case 'committed': {
      const { baseRevision, executionKey, nextRevision, transactionId } = result
      const transaction = { baseRevision, executionKey, nextRevision, transactionId }
      return Object.freeze({ compatibilityCommitRequired: false, transaction })
    }
    // Handled like a batch without a transaction; the caller blocks it if the draft was changed.
    case 'unsupported':
      return Object.freeze({ compatibilityCommitRequired: true })
    case 'duplicate':
      return Object.freeze(answerDuplicate(batch, result.draft, identity))
    // The change was made though the step after it failed, so the turn ends as blocked but hands
    // on the transaction, which makes the mutation count 1 instead of 0.
    case 'committed-sync-failed': {
      const { baseRevision, executionKey, nextRevision, transactionId } = result
      return end(commitFailureMessage(result.status), { baseRevision, executionKey, nextRevision, transactionId })
    }
    // Also reached when commitAs gave null because the receipt could not be proven; that is
    // reported as a rejection, and nothing was sent in that attempt.
    default:
      return end(commitFailureMessage(result?.status ?? 'rejected'))
  }
}

/*
 * Leads a batch of actions to one of its ends: a record to commit, a blocked result, or a question
 * to the user. `commitOf` joins the canvas from before, the candidate and the ledger functions
 * into one record, and `blockTurn` sends such a record, with the canvas unchanged, to
 * `blockBatch`. `askUser` stores the actions in the ledger as pending and returns a waiting
 * result, but falls back to `blockTurn` when the ledger has taken up no new question. A turn keeps
 * the draft it began with, whereas `askUser` reads the present one from the host.
 */
import { buildPostStateEvidence } from '#shared/canvas/assistant/post-state.ts'
import type {
  AssistantCanvasAction,
  ExecutionVerification,
  PendingActionOption,
  QuickAction,
} from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { unique, withoutAbsent } from '#shared/kit/values.ts'
import { recordPendingAction } from '../ledger/pending-action.ts'
import { syncDraftSelection } from '../targets/action-context.ts'
import { withNodeIds } from '../targets/node-target.ts'
import type { AssistantActionInput, AssistantTurnResult, LedgerWrites } from '../types.ts'
import type { ActionNeeds, BatchCandidate } from './candidate.ts'
import { asStoredLedger, type BatchCommit, blockBatch } from './commit-batch.ts'
import { buildObservation, buildWaitingActivity } from './observations.ts'

export interface ActionRunnerNeeds extends ActionNeeds {
  readonly ledger: LedgerWrites
}

export interface ActionBatch extends Pick<
  AssistantActionInput,
  | 'assistantModeId'
  | 'expectedCanvasAction'
  | 'hostRoleId'
  | 'protocolRepairAttempt'
  | 'reportActivity'
  | 'reportObservation'
  | 'sourceRoleId'
  | 'userMessage'
> {
  readonly actions: readonly AssistantCanvasAction[]
  /** What the model said beside its actions. */
  readonly visibleBody: string
  readonly confirmationGranted?: boolean
}

/** One batch on its way, and the canvas as it was before. */
export interface Turn {
  readonly needs: ActionRunnerNeeds
  readonly batch: ActionBatch
  /**
   * Evidence is measured against this draft, and a blocked turn uses it as its candidate too.
   */
  readonly before: CanvasDraft
}

export const NOT_DONE = '这一步没有完成，本次没有修改画布。'

function verificationOf({ batch, before }: Turn, { draft, result }: BatchCandidate): ExecutionVerification {
  const actionTypes = batch.actions.map(({ type }) => type)
  // Several verifications may be about one node, so a node that was moved and then selected is
  // named once.
  const targetIds = unique(result.verifications.flatMap((each) => each.targetIds ?? []))
  const { evidence, stableTargetIds } = buildPostStateEvidence({ actionTypes, before, after: draft, targetIds })
  // `mutationCount` goes by the whole batch: three actions of which one changed the canvas count
  // as 3, and a batch with `updated` false counts as 0. Where the verifications name no ids, the
  // targets found by comparing the two drafts take their place.
  return withoutAbsent({
    status: 'verified' as const,
    verifiedAt: Date.now(),
    mutationCount: result.updated ? actionTypes.length : 0,
    actionTypes,
    changedTargets: targetIds.length > 0 ? targetIds : stableTargetIds,
    createdTargets: result.createdNodes.map(({ id }) => id),
    evidence: evidence && { ...evidence },
    warnings: [],
  })
}

export function commitOf(turn: Turn, candidate: BatchCandidate): BatchCommit {
  const { batch, before, needs } = turn
  const { actions, confirmationGranted = false, expectedCanvasAction, protocolRepairAttempt, userMessage } = batch
  // Taken off the host and passed on as plain functions, so they must not rely on `this` being the
  // host.
  const { commitAuthorizedSceneDraft, getDraft } = needs.host
  const { summaries, updated, verifications } = candidate.result
  return {
    actions,
    confirmationGranted,
    expectedCanvasAction,
    protocolRepairAttempt,
    userMessage,
    commitAuthorizedSceneDraft,
    summaries,
    updated,
    verifications,
    beforeDraft: before,
    candidateDraft: candidate.draft,
    commitLedger: needs.ledger.commitLedger,
    executionVerification: verificationOf(turn, candidate),
    getCurrentDraft: getDraft,
    modelVisibleBody: batch.visibleBody,
    // Names the types of the whole batch, not just of the action that was stopped. Without a
    // listener nothing is reported.
    reportBlocked: (summary) =>
      batch.reportObservation?.(
        buildObservation({ status: 'blocked', summary, actionTypes: actions.map(({ type }) => type) }),
      ),
    requiredActionTypes: expectedCanvasAction?.requiredActionTypes ?? [],
    withWorkflowPlanOutcome: needs.ledger.withWorkflowPlanOutcome,
  }
}

/** Ends a turn that has changed nothing. */
export function blockTurn(turn: Turn, text: string): AssistantTurnResult {
  const { before: draft } = turn
  // Spreading the draft hands its nodes, edges and groups back as the result. With `updated` false
  // the count of mutations comes to 0.
  const result = { ...draft, createdNodes: [], handled: true, summaries: [text], updated: false, verifications: [] }
  return blockBatch(commitOf(turn, { draft, performEffects: () => true, result }), text)
}

export interface TurnQuestion {
  readonly title: string
  readonly text: string
  readonly quickActions: readonly QuickAction[]
  readonly selector: string
  /** The choices, when each has actions of its own. Otherwise the answer takes the place of the selector. */
  readonly options?: readonly PendingActionOption[]
}

/** Keeps the actions in the ledger until the user has answered. */
export function askUser(turn: Turn, question: TurnQuestion): AssistantTurnResult {
  const { batch, needs } = turn
  const { host, ledger } = needs
  const { actions, expectedCanvasAction: expected, userMessage } = batch
  const { quickActions, selector, text, title } = question
  // Read anew, since the ledger that is extended and committed below must be the present one and
  // not that of `before`.
  const draft = host.getDraft()
  // With no ids given, the targets of a run that has not ended come first, and otherwise those of
  // the page. The marked nodes serve to resolve names; the commit below takes `draft` itself.
  const { nodes } = syncDraftSelection(draft, undefined, host.getCurrentCanvasTargetIds)
  const pinned = (given: readonly AssistantCanvasAction[]) => withNodeIds(given, nodes, draft.assistantActionLog)
  // With options, each one carries its own pinned actions and those of the batch are not stored.
  // Without them the batch is stored, to be completed by the answer.
  const options = question.options?.map((option) => ({ ...option, actions: pinned(option.actions) }))
  // Whether a question was recorded is told by identity: if `pending` is still the object that the
  // draft held, the turn is blocked before anything is committed.
  const asked = recordPendingAction(
    withoutAbsent({
      current: draft.assistantTaskLedger,
      kind: options ? ('plan' as const) : ('target' as const),
      actions: options ? undefined : pinned(actions),
      options,
      selector,
      summary: text,
      quickActions,
      userMessage,
      canonicalGoal: expected?.canonicalGoal,
      parentWorkflowStepId: expected?.stepId,
      hostRoleId: expected?.hostRoleId ?? batch.hostRoleId,
      sourceRoleId: expected?.sourceRoleId ?? batch.sourceRoleId,
    }),
  )
  // A question to which no answer could lead anywhere is none.
  if (asked.pending === draft.assistantTaskLedger?.pending) return blockTurn(turn, NOT_DONE)
  // For an expected step the outcome 'waiting' is put into the same ledger first, so that one
  // commit stores both the question and the state of the plan.
  ledger.commitLedger(draft, asStoredLedger(expected ? ledger.withWorkflowPlanOutcome(asked, 'waiting', text) : asked))
  // What the page still holds is an older question.
  host.pendingTargetClarificationRef.current = null
  const optionLabels = quickActions.map(({ label }) => label)
  // Nothing on the canvas has changed, so the count is 0 even though the ledger was written.
  return {
    activity: buildWaitingActivity({ actions, detail: text, optionLabels, title }),
    mutationCount: 0,
    outcome: 'waiting',
    quickActions,
    visibleBody: text,
  }
}

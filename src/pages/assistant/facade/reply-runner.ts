/*
 * Turns the text of one model reply into a finished turn result. Four steps are tried in order: an
 * outdated expected action, a ban on canvas actions, a waiting confirmation, and then carrying out
 * the reply itself. The last one takes any plan out of the text, lets decideProtocolOutcome judge
 * the rest, and stores, repairs, blocks, answers or runs actions accordingly. The steps share the
 * ledger in the host's draft and the host's holder of the pending question, and whichever result
 * emerges passes through finalizeTurnResult.
 */
import { recordProtocolFailure } from '#shared/canvas/assistant/protocol-failures.ts'
import type { AssistantCanvasAction, AssistantTaskLedger } from '#shared/canvas/assistant/types.ts'
import { firstText, withoutAbsent } from '#shared/kit/values.ts'
import { completeCreateActions } from '../engine/intents/local-intent.ts'
import { stripPlanBlock } from '../engine/replies/plan-block.ts'
import { decideProtocolOutcome } from '../engine/replies/protocol-outcome.ts'
import {
  buildProtocolBlockResult,
  buildProtocolRepairResult,
  type ProtocolResult,
  recordProtocolRecovery,
} from '../engine/replies/protocol-results.ts'
import { parseReplyActions } from '../engine/replies/reply-actions.ts'
import { createActionRunner } from '../engine/runner/action-runner.ts'
import type { ActionNeeds } from '../engine/runner/candidate.ts'
import { syncDraftSelection } from '../engine/targets/action-context.ts'
import { checkExpectedActionCurrent } from '../engine/turns/expected-action.ts'
import { handlePendingConfirmation, visibleReplyText } from '../engine/turns/pending-confirmation.ts'
import { storeProposedPlan, type StoredProposal } from '../engine/turns/proposed-plan.ts'
import type { AssistantActionInput, AssistantTurnResult, PendingConfirmationHolder } from '../engine/types.ts'
import { applyReusablePrompt, findEarlierPrompt } from '../engine/words/reusable-prompt.ts'
import { claimsCanvasChange, finalizeTurnResult } from '../engine/words/turn-outcome.ts'
import type { AssistantLedgerOperations } from './ledger-operations.ts'
import { checkPermission } from './permission-check.ts'

export interface ReplyRunnerNeeds extends ActionNeeds {
  readonly ledger: AssistantLedgerOperations
}

/**
 * Shown when a plan was stored and the reply has no visible text besides it, so the user doesn't
 * get an empty message.
 */
const PLAN_STORED = '我已整理成可确认的步骤，请看上方计划。'

/** Takes one reply of the model from its text to what becomes of it. The first step that has an answer ends the turn. */
export function createReplyRunner(needs: ReplyRunnerNeeds): (input: AssistantActionInput) => AssistantTurnResult {
  const { getResources, host, ledger } = needs
  const { commitLedger, recordWorkflowPlanOutcome, withWorkflowPlanOutcome } = ledger
  const { getDraft } = host
  const runActions = createActionRunner(needs)
  // This is the host's own holder, not a copy, so a question set or cleared here is seen by the
  // host as well.
  const pendingRef = host.pendingTargetClarificationRef as PendingConfirmationHolder

  // Fetches the draft right before each write. One turn can commit several times, and a draft kept
  // from an earlier step would undo what was written in between.
  function writeLedger(change: (current: AssistantTaskLedger | null) => AssistantTaskLedger): void {
    const draft = getDraft()
    commitLedger(draft, change(draft.assistantTaskLedger ?? null))
  }

  function writeResult(build: (current: AssistantTaskLedger | null) => ProtocolResult): AssistantTurnResult {
    const draft = getDraft()
    const built = build(draft.assistantTaskLedger ?? null)
    commitLedger(draft, built.ledger)
    return built.result
  }

  function forbid(input: AssistantActionInput): AssistantTurnResult | undefined {
    const permission = checkPermission(input)
    // Undefined means the turn isn't forbidden and the next step gets its chance. A reply that
    // didn't try to act ends the turn with its words, and no failure is recorded.
    if (!permission?.blocked) return permission?.result
    const { expectedCanvasAction: step, forbidCanvasActions: forbidden } = input
    // The attempt is recorded with what was expected and what the reply tried. Without an expected
    // step, the expected types are an empty list and the route is ordinary.
    writeLedger((current) =>
      recordProtocolFailure(
        current,
        withoutAbsent({
          category: 'permission-block' as const,
          correctionCount: input.protocolRepairAttempt,
          executionKey: step?.executionKey,
          proposalId: step?.proposalId,
          stepId: step?.stepId,
          expectedActionTypes: step?.requiredActionTypes ?? step?.allowedActionTypes ?? [],
          observedActionTypes: parseReplyActions(stripPlanBlock(input.responseBody)).actions.map(({ type }) => type),
          outcome: 'blocked' as const,
          routeKind: step ? ('confirm-workflow-plan' as const) : ('ordinary' as const),
        }),
      ),
    )
    // This comes after the failure is written and reads the draft again, so the plan's outcome is
    // added to that ledger instead of replacing it.
    if (forbidden?.blockWorkflowPlan) {
      recordWorkflowPlanOutcome({ outcome: 'blocked', summary: forbidden.fallbackBody })
    }
    return permission.result
  }

  function answerPending(input: AssistantActionInput): AssistantTurnResult | undefined {
    const { assistantModeId, hostRoleId, reportActivity, reportObservation, sourceRoleId } = input
    // A question may wait in the host's holder or in the stored ledger, and either one counts.
    // Only then is the host asked to prepare its draft; an ordinary turn reads the draft as it is.
    const isWaiting = pendingRef.current !== null || getDraft().assistantTaskLedger?.pending !== undefined
    const answer = handlePendingConfirmation({
      actionInput: input,
      commitLedger,
      draft: (isWaiting && host.prepareDraft?.()) || getDraft(),
      pendingRef,
      // What runs are the actions handed over by the confirmation, with the user message that
      // belongs to them, not whatever the current reply contains. Modes, roles and reporters still
      // come from the current turn.
      executeConfirmed: ({ actions, expectedCanvasAction, sourceUserMessage }) =>
        runActions(
          withoutAbsent({
            actions,
            assistantModeId,
            confirmationGranted: true,
            expectedCanvasAction,
            hostRoleId,
            reportActivity,
            reportObservation,
            sourceRoleId,
            userMessage: sourceUserMessage,
            visibleBody: '',
          }),
        ),
    })
    return answer.handled ? answer.result : undefined
  }

  /** The reply to a repair of an unbound proposal may not bring a plan that acts: then it would never end. */
  function takePlan(input: AssistantActionInput): StoredProposal {
    const { attachments = [], hostRoleId, proposalBindingAllowedActionTypes, responseBody, sourceRoleId } = input
    // While a step of a plan is being executed, a new plan in the reply is cut out and not stored.
    // No proposal id comes back, so the decision later sees no stored plan.
    if (input.expectedCanvasAction) return { responseBodyWithoutPlan: stripPlanBlock(responseBody) }
    const goal = firstText(input.canonicalGoal, input.userMessage)
    // An explicit list of allowed types wins over the empty list used for a repair; otherwise no
    // limit is passed. Source nodes come from "v2" attachments with an id: v2 with "a", v2 without
    // an id and another source with "b" give just ["a"].
    return storeProposedPlan({
      allowedActionTypes: proposalBindingAllowedActionTypes ?? (repairsProposal(input) ? [] : undefined),
      canonicalGoal: goal,
      context: { commitLedger, getDraft },
      hostRoleId,
      responseBody,
      sourceNodeIds: attachments.flatMap(({ nodeId, source }) => (source === 'v2' && nodeId ? [nodeId] : [])),
      sourceRoleId,
      userMessage: goal,
    })
  }

  /** The user's own words, and the prompt that was worked out before, fill in what the model left out. */
  function complete(
    actions: readonly AssistantCanvasAction[],
    { recentMessages, userMessage }: AssistantActionInput,
    modelReply: string,
  ) {
    // The current targets are brought into the draft first, because the completion below works
    // from this draft and not from the host.
    const draft = syncDraftSelection(getDraft(), undefined, host.getCurrentCanvasTargetIds)
    const resourceItems = getResources?.()
    const completed = completeCreateActions(
      actions,
      withoutAbsent({ draft, recentMessages, resourceItems, userMessage }),
    ).actions
    const lastReusablePrompt = findEarlierPrompt(recentMessages ?? [], draft.assistantTaskLedger?.lastReusablePrompt)
    return applyReusablePrompt(completed, { lastReusablePrompt, modelReply, userMessage })
  }

  function carryOut(input: AssistantActionInput): AssistantTurnResult {
    // Taking the plan comes first because it may already commit to the ledger, and because
    // everything after it must judge the reply without the plan text.
    const { proposalId, quickActions, responseBodyWithoutPlan: reply } = takePlan(input)
    const visibleBody = visibleReplyText(reply)
    const answer = withoutAbsent({ quickActions, visibleBody })
    const decision = decideProtocolOutcome(input, proposalId !== undefined, reply, visibleBody)
    switch (decision.kind) {
      case 'stored-plan':
        // A plan stored on the repair attempt also settles the earlier failure, so the recovery is
        // recorded, with no action types since none were run.
        if (repairsProposal(input)) {
          writeLedger((current) => recordProtocolRecovery(current, input, 'unbound-proposal', []))
        }
        return { ...answer, outcome: 'waiting', visibleBody: visibleBody || PLAN_STORED }
      case 'repair':
        return writeResult((current) => buildProtocolRepairResult(input, decision, current))
      case 'block': {
        const blocked = writeResult((current) => buildProtocolBlockResult(input, decision, current, quickActions))
        // The model's own words are joined to the notice just when the reply held no action block
        // and no step was expected. With an expected step, the missing action is a failure of that
        // step and the notice stands alone.
        const isAnswer = decision.category === 'absent' && !input.expectedCanvasAction
        return isAnswer ? withAnswer(blocked, visibleBody) : blocked
      }
      case 'ordinary-absent':
        return answer
      case 'actions': {
        const { actions, observedActionTypes, recoveredCategory } = decision
        // Written before the actions run, so the runner starts from a ledger that already holds
        // the recovery.
        if (recoveredCategory) {
          writeLedger((current) => recordProtocolRecovery(current, input, recoveredCategory, observedActionTypes))
        }
        // Must come before complete, which reads the draft again to fill in the actions.
        host.prepareDraft?.()
        return runActions({
          ...input,
          actions: complete(actions, input, visibleBody),
          confirmationGranted: input.expectedCanvasAction !== undefined,
          visibleBody: parseReplyActions(reply).visibleBody,
        })
      }
    }
  }

  return (input) => {
    // Checked before the other steps, so a reply to a step that no longer holds can't reach the
    // plan, the waiting question or the canvas.
    const outdated = checkExpectedActionCurrent({
      actionInput: input,
      commitLedger,
      draft: getDraft(),
      withWorkflowPlanOutcome,
    })
    // Each step runs only if those before it gave no result, and several of them write, so the
    // order matters. The ban precedes the waiting question, so a forbidden turn can't confirm it;
    // the waiting question precedes the reply's own actions.
    return finalizeTurnResult(outdated ?? forbid(input) ?? answerPending(input) ?? carryOut(input))
  }
}

/** What sounds like a request for a change may have been a question: its answer is shown, as long as it claims nothing. */
const withAnswer = (result: AssistantTurnResult, answer: string): AssistantTurnResult =>
  answer && !claimsCanvasChange(answer) ? { ...result, visibleBody: `${answer}\n\n${result.visibleBody}` } : result

/**
 * True for the first repair attempt alone: attempt 2, or attempt 1 after another category, gives
 * false, and takePlan then doesn't impose its empty list.
 */
const repairsProposal = ({ protocolRepairAttempt, protocolRepairSourceCategory }: AssistantActionInput): boolean =>
  protocolRepairAttempt === 1 && protocolRepairSourceCategory === 'unbound-proposal'

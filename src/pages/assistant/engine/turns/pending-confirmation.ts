/*
 * Answers a user message while canvas actions wait for confirmation. The ledger is the source of
 * truth; the page's holder is rebuilt from it at the start of each call. handlePendingConfirmation
 * then tries in turn a cancellation, a matching confirmation, the state of the sources and the
 * active proposal, and only after all of these calls executeConfirmed. An answer with handled
 * false leaves the message to the caller, while handled true carries the final result of the turn.
 * A message that neither cancels nor confirms gets a spoken reply, and the actions stay pending.
 */
import { resolveActiveProposal } from '#shared/canvas/assistant/proposals.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { firstText, isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import { matchPendingConfirmationReply } from '../intents/pending-reply.ts'
import { blockPendingOnSourceChange, clearPendingAction, hasPendingExpired } from '../ledger/pending-action.ts'
import { checkPendingSources } from '../ledger/source-reads.ts'
import { stripPlanBlock } from '../replies/plan-block.ts'
import { parseReplyActions } from '../replies/reply-actions.ts'
import { buildObservation } from '../runner/observations.ts'
import type {
  AssistantActionInput,
  AssistantTurnResult,
  LedgerWrites,
  PendingConfirmationHolder,
  PendingConfirmationRef,
} from '../types.ts'
import { classifyUserMessageIntent } from '../words/message-intent.ts'
import { cleanReplyText } from '../words/reply-text.ts'
import { isCanvasChangeRequest } from '../words/request-intents.ts'
import { buildUnfinishedActivity } from '../words/turn-outcome.ts'
import { expectedActionOf } from './expected-action.ts'

/** What the page holds of the actions that wait for the user's word, as the ledger has them. */
export function buildPendingConfirmationRef(draft: CanvasDraft, now = Date.now()): PendingConfirmationRef | null {
  const ledger = draft.assistantTaskLedger
  const pending = ledger?.pending
  // A settled action gives null, as does an expired one below; any other status leaves it open.
  const isClosed = !pending || isOneOf(pending.status, ['blocked', 'cancelled', 'verified'])
  if (isClosed || hasPendingExpired(pending, now)) return null
  const { actions = [], id, kind, options = [] } = pending
  const goal = firstText(pending.canonicalGoal, pending.sourceUserMessage, ledger.goal)
  const sourceUserMessage = goal || firstText(ledger.lastUserMessage)
  // Options without actions are dropped, since choosing one would carry out nothing. An option
  // without a message of its own takes the shared one.
  const choices = options
    .filter((option) => option.actions.length > 0)
    .map((option) => ({ ...option, sourceUserMessage: option.sourceUserMessage || sourceUserMessage }))
  // A plan is judged by its usable options, any other kind by its actions. Two options that are
  // both empty therefore count as nothing waiting, and handlePendingConfirmation clears the entry.
  if ((kind === 'plan' ? choices : actions).length === 0) return null
  return withoutAbsent<PendingConfirmationRef>({
    kind,
    ...(kind === 'plan' ? { options: choices } : { actions }),
    createdAt: pending.createdAt,
    expiresAt: pending.expiresAt,
    quickActions: pending.quickActions,
    selector: pending.selector,
    sourceUserMessage,
    canonicalGoal: pending.canonicalGoal,
    executionKey: pending.executionKey,
    hostRoleId: pending.hostRoleId,
    parentWorkflowStepId: pending.parentWorkflowStepId,
    proposalId: id,
    sourceRoleId: pending.sourceRoleId,
  })
}

/** What the user reads of a reply, whatever becomes of its blocks. */
export const visibleReplyText = (replyWithoutPlan: string): string =>
  cleanReplyText(parseReplyActions(replyWithoutPlan).visibleBody)

/**
 * States outright that nothing was changed: no mutations, no receipt, no verification. Reporting
 * an observation is left to the caller.
 */
function refuse(summary: string): AssistantTurnResult {
  return {
    activity: buildUnfinishedActivity(summary),
    feedback: summary,
    mutationCount: 0,
    outcome: 'blocked',
    receipt: null,
    verification: null,
    visibleBody: summary,
  }
}

const CANCELLED = '已取消上一轮等待确认的操作。'
const CHANGED = '等待确认的动作已经变化，本次没有修改画布。请重新发起当前步骤。'
const STILL_WAITING = '上一轮操作仍在等待确认；你可以继续追问，确认时再执行。'

/**
 * The expected action is mandatory here, because checkExpectedActionCurrent lets a turn without
 * one pass unchecked.
 */
export type ConfirmedActions = Required<Pick<AssistantActionInput, 'expectedCanvasAction'>> & {
  readonly actions: NonNullable<PendingConfirmationRef['actions']>
  readonly sourceUserMessage: string
}

export type PendingAnswer =
  | { readonly handled: false }
  | { readonly handled: true; readonly result: AssistantTurnResult }

/** While actions wait for the user's word, nothing else is carried out. */
export function handlePendingConfirmation({
  actionInput,
  commitLedger,
  draft,
  executeConfirmed,
  pendingRef,
}: Pick<LedgerWrites, 'commitLedger'> & {
  readonly actionInput: AssistantActionInput
  readonly draft: CanvasDraft
  readonly pendingRef: PendingConfirmationHolder
  readonly executeConfirmed: (confirmed: ConfirmedActions) => AssistantTurnResult
}): PendingAnswer {
  const { hostRoleId, reportObservation, responseBody, userMessage } = actionInput
  const ledger = draft.assistantTaskLedger
  const pending = ledger?.pending
  const now = Date.now()
  const answer = (result: AssistantTurnResult): PendingAnswer => ({ handled: true, result })

  // The ledger decides: what the page still holds may have been settled or have lapsed since.
  pendingRef.current = buildPendingConfirmationRef(draft, now)
  if (!ledger || !pending) return { handled: false }
  // The ledger has an entry, but it is settled, expired or empty. It is removed so that it cannot
  // catch later messages, and this message goes on as an ordinary one.
  if (!pendingRef.current) {
    commitLedger(draft, clearPendingAction(ledger, now))
    return { handled: false }
  }

  // Comes before the matching, so a cancellation is never tried as a confirmation. Holder and
  // ledger are both cleared; otherwise the page would go on offering actions that are gone.
  if (classifyUserMessageIntent(userMessage).kind === 'cancel') {
    pendingRef.current = null
    commitLedger(draft, clearPendingAction(ledger, now))
    reportObservation?.(buildObservation({ status: 'cancelled', summary: CANCELLED, title: '已取消等待确认' }))
    const activity = { status: 'cancelled', title: '已取消', summary: CANCELLED, steps: [] } as const
    return answer({ activity, visibleBody: CANCELLED })
  }

  const match = matchPendingConfirmationReply(userMessage, pendingRef, now)
  // The model's reply is shown as text only. Actions in it are not carried out, and the quick
  // actions are returned again so the user can still confirm.
  if (!match) {
    const reply = stripPlanBlock(responseBody)
    const spoken = visibleReplyText(reply)
    // "好的。" must not pass for a change that was asked for and not made.
    const isHeldBack = parseReplyActions(reply).actions.length > 0 && isCanvasChangeRequest(userMessage)
    // The reminder is added when there is no text to show or when a requested change was held
    // back; a false entry is filtered out before joining.
    const visibleBody = [spoken, (!spoken || isHeldBack) && STILL_WAITING].filter(Boolean).join('\n\n')
    return answer({ quickActions: pending.quickActions, visibleBody })
  }
  // Sources may have changed since the question was put. The check runs before the proposal is
  // resolved, so the ledger records the block and nothing is executed.
  const { ok, summary } = checkPendingSources(draft, pending)
  if (!ok) {
    commitLedger(draft, blockPendingOnSourceChange(ledger, summary, now))
    reportObservation?.(buildObservation({ status: 'blocked', summary, title: '来源已更新' }))
    return answer(refuse(summary))
  }
  // The role named by the match wins over that of the pending entry, and that over the role of the
  // turn. If the active proposal is then a plan step, or there is none, the user's yes does not
  // apply to it.
  const proposal = resolveActiveProposal(ledger, now, firstText(match.hostRoleId, pending.hostRoleId, hostRoleId))
  if (proposal?.kind !== 'pending-action') return answer(refuse(CHANGED))
  // Runs from the request tied to the chosen actions to the present message, which is often a bare
  // yes and says little about what was asked.
  const messages = [
    match.sourceUserMessage,
    pending.sourceUserMessage,
    ledger.lastUserMessage,
    ledger.goal,
    userMessage,
  ]
  return answer(
    executeConfirmed({
      actions: match.actions,
      expectedCanvasAction: expectedActionOf(proposal, '用户确认了上一轮待处理的画布动作'),
      sourceUserMessage: firstText(...messages),
    }),
  )
}

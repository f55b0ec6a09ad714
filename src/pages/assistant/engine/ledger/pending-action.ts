/*
 * Records an action that waits for the user's answer in the task ledger, and later clears it or
 * marks it blocked. A request passes through goal and source resolution into a normalized pending
 * action, then gets its execution key by being projected as a proposal, and the ledger is
 * rewritten in a waiting state. An open workflow plan fills in the step, roles and sources that
 * the request leaves out; an ended plan is ignored. Clearing and blocking hand back the ledger
 * they were given when nothing is pending.
 */
import { normalizePendingAction } from '#shared/canvas/assistant/pending-action.ts'
import { uniqueStrings } from '#shared/canvas/assistant/post-state.ts'
import { derivedPendingId } from '#shared/canvas/assistant/proposal-identity.ts'
import { projectPendingActionProposal } from '#shared/canvas/assistant/proposals.ts'
import { emptyLedger } from '#shared/canvas/assistant/protocol-failures.ts'
import { MAX_SOURCES } from '#shared/canvas/assistant/quick-actions.ts'
import { shortText } from '#shared/canvas/assistant/readers.ts'
import type {
  AssistantCanvasAction,
  AssistantTaskLedger,
  PendingAction,
  PendingActionOption,
  QuickAction,
  SourceBinding,
  WorkflowPlan,
} from '#shared/canvas/assistant/types.ts'
import { currentStepOf } from '#shared/canvas/assistant/workflow-plan.ts'
import { firstText, withoutAbsent } from '#shared/kit/values.ts'
import { buildPreflightPlan, preflightTitles } from './action-texts.ts'
import {
  carryLedgerRecords,
  changedWorkState,
  goalText,
  type MaybeLedger,
  resolveLedgerGoal,
  writtenLedger,
} from './ledger-records.ts'
import { isPlanOpen } from './plan-states.ts'
import { bindSourceReadReceipts, sourceIdsOfWork } from './source-reads.ts'

// Actions that wait for the user's word.

export const PENDING_LIFETIME_MS = 30 * 60 * 1000

/**
 * A record without its own expiry lives thirty minutes from its creation. The comparison is
 * strict: one created at 0 still holds at 1,800,000 ms and has expired at 1,800,001.
 */
export const hasPendingExpired = (
  { createdAt, expiresAt = createdAt + PENDING_LIFETIME_MS }: Pick<PendingAction, 'createdAt' | 'expiresAt'>,
  now: number,
): boolean => expiresAt < now

export interface ActionToConfirm {
  readonly current: MaybeLedger
  readonly kind: PendingAction['kind']
  readonly actions?: readonly AssistantCanvasAction[]
  /** A menu of alternatives. */
  readonly options?: readonly PendingActionOption[]
  /**
   * Enters the derived id together with the time and the id of the pending action being replaced.
   */
  readonly selector: string
  readonly summary: string
  readonly quickActions: readonly QuickAction[]
  readonly userMessage: string
  readonly canonicalGoal?: string
  readonly parentWorkflowStepId?: string
  readonly hostRoleId?: string
  readonly sourceRoleId?: string
  readonly sourceNodeIds?: readonly string[]
  readonly sourceBindings?: readonly SourceBinding[]
  readonly now?: number
}

/** What an ended plan was about says nothing of a new request. */
function openPlanOf(ledger: MaybeLedger): WorkflowPlan | undefined {
  const plan = ledger?.workflowPlan
  return plan && isPlanOpen(plan) ? plan : undefined
}

/**
 * With a pending action or an open plan, the message may be a mere answer, so an empty text takes
 * its place in the order of choice. The goal then comes from resolveLedgerGoal unless the request
 * names one.
 */
function goalOf({ canonicalGoal, current, userMessage }: ActionToConfirm): string | undefined {
  const isUnderWay = current?.pending !== undefined || openPlanOf(current) !== undefined
  return goalText(firstText(canonicalGoal, isUnderWay ? '' : userMessage, resolveLedgerGoal(current, userMessage)))
}

function sourcesOf({ current, sourceBindings, sourceNodeIds }: ActionToConfirm) {
  const plan = openPlanOf(current)
  const planned = plan?.sourceNodeIds ?? plan?.sourceBindings?.map(({ sourceId }) => sourceId)
  // An empty list from the request counts as an answer and keeps the plan's sources out, because
  // ?? passes over only null and undefined. Duplicates go before the cut, so they use up none of
  // the MAX_SOURCES places.
  const ids = uniqueStrings(sourceNodeIds ?? planned ?? sourceIdsOfWork(current)).slice(0, MAX_SOURCES)
  // Here an empty list is passed over, unlike with the ids. When neither the request nor the plan
  // has bindings, they are made from the newest reads that are not stale.
  const given = [sourceBindings, plan?.sourceBindings].find((bindings) => bindings?.length)
  return { sourceNodeIds: ids, sourceBindings: given ?? bindSourceReadReceipts(current, ids) }
}

function buildPending(request: ActionToConfirm, goal: string | undefined, now: number): PendingAction | undefined {
  const { actions, current, kind, options, quickActions, selector, summary } = request
  const plan = openPlanOf(current)
  const sourceRoleId = firstText(request.sourceRoleId, plan?.sourceRoleId)
  // Normalization can refuse the record. The undefined result then travels up to
  // recordPendingAction, which stores nothing.
  const pending = normalizePendingAction({
    id: derivedPendingId(now, `${selector}:${current?.pending?.id ?? ''}`),
    kind,
    actions,
    options,
    selector,
    summary,
    quickActions,
    canonicalGoal: goal,
    sourceUserMessage: goal,
    parentWorkflowStepId: request.parentWorkflowStepId ?? (plan && currentStepOf(plan)?.id),
    hostRoleId: firstText(request.hostRoleId, plan?.hostRoleId, sourceRoleId),
    sourceRoleId,
    ...sourcesOf(request),
    status: 'waiting-confirmation',
    createdAt: now,
    expiresAt: now + PENDING_LIFETIME_MS,
  })
  if (!pending) return undefined
  // The key under which the proposal will be looked for.
  const proposal = projectPendingActionProposal({ ...(current ?? emptyLedger(now)), pending }, now)
  // Without a matching proposal, the key that normalization left on the record stays.
  return { ...pending, executionKey: proposal?.executionKey ?? pending.executionKey }
}

/** Leaves the ledger as it is when nothing of the request could be confirmed later. */
export function recordPendingAction(request: ActionToConfirm): AssistantTaskLedger {
  const { current, now = Date.now(), userMessage } = request
  const goal = goalOf(request)
  const pending = buildPending(request, goal, now)
  if (!pending) return current ?? emptyLedger(now)
  // A menu has no actions of its own, so the preflight covers those of every option: two options
  // with two actions and one action give three to check.
  const actions = request.actions ?? (request.options ?? []).flatMap((option) => option.actions)
  const preflightPlan = buildPreflightPlan(actions)
  const titles = preflightTitles(preflightPlan)
  const state = current?.currentWorkState ?? { objective: goal }
  // The old ledger is not spread here. A ledger field outlives a new pending action only if
  // carryLedgerRecords brings it or it is named below, so a newly added field needs a place in one
  // of the two.
  return writtenLedger(
    {
      ...carryLedgerRecords(current),
      currentWorkState: changedWorkState(
        state,
        {
          needsUserInput: true,
          nextAction: shortText(request.summary, 260) ?? '等待用户确认后继续。',
          phase: 'waiting-confirmation',
        },
        now,
      ),
      goal: goal ?? current?.goal,
      lastActionResult: current?.lastActionResult,
      lastModelReply: current?.lastModelReply,
      lastReusablePrompt: current?.lastReusablePrompt,
      lastUserMessage: goalText(userMessage) ?? current?.lastUserMessage,
      pending,
      plan: titles.length > 0 ? titles : current?.plan,
      preflightPlan,
      status: 'waiting',
      workflowPlan: current?.workflowPlan,
    },
    now,
  )
}

/**
 * Drops the pending action and goes back to the status of the last action result, or to 'idle'
 * without one. After a 'done' result the ledger status is 'done' while the phase is 'idle'; only
 * 'blocked' sets both alike.
 */
export function clearPendingAction<Ledger extends MaybeLedger>(
  ledger: Ledger,
  now = Date.now(),
): Ledger | AssistantTaskLedger {
  if (!ledger?.pending) return ledger
  const status = ledger.lastActionResult?.status ?? 'idle'
  const isBlocked = status === 'blocked'
  const change = {
    needsUserInput: false,
    nextAction: isBlocked ? '调整目标后再继续。' : '等待下一步指令。',
    phase: isBlocked ? 'blocked' : 'idle',
  } as const
  const state = ledger.currentWorkState
  const currentWorkState = state && changedWorkState(state, change, now)
  return writtenLedger({ ...ledger, currentWorkState, pending: undefined, status }, now)
}

const CHANGED_SOURCES = '等待确认的资料已经变化，请重新读取资料后再发起这一步。'

/**
 * Keeps the pending action in the ledger, marked 'blocked', instead of removing it. The same
 * reason serves as next action and as stale reason; when the text yields nothing, the standard
 * sentence is used.
 */
export function blockPendingOnSourceChange<Ledger extends MaybeLedger>(
  ledger: Ledger,
  text: string,
  now = Date.now(),
): Ledger | AssistantTaskLedger {
  if (!ledger?.pending) return ledger
  const reason = shortText(text, 320) ?? CHANGED_SOURCES
  const change = { needsUserInput: true, nextAction: reason, phase: 'blocked', staleReason: reason } as const
  const state = ledger.currentWorkState
  return writtenLedger(
    {
      ...ledger,
      currentWorkState: state && changedWorkState(state, change, now),
      pending: withoutAbsent<PendingAction>({ ...ledger.pending, status: 'blocked' }),
      status: 'blocked',
    },
    now,
  )
}

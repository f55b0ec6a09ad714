/*
 * Adjusts the ledger at the start of a turn, when the user's message may replace, postpone or
 * cancel the current work. A control route changes the plan, drops the pending action and blocks
 * execution receipts that have not ended, so late results find no permission to run. Any other
 * route only lets expired plans and pending actions lapse. The plan is settled first, because the
 * new work state is then derived from it.
 */
import type {
  AssistantTaskLedger,
  CurrentWorkState,
  ExecutionReceipt,
  LedgerStatus,
  WorkflowPlan,
} from '#shared/canvas/assistant/types.ts'
import { filled } from '#shared/canvas/draft/fields.ts'
import { currentStepOf } from '#shared/canvas/assistant/workflow-plan.ts'
import { firstText } from '#shared/kit/values.ts'
import { changedWorkState, goalText, type MaybeLedger, type WorkStateChange, writtenLedger } from './ledger-records.ts'
import { hasPendingExpired } from './pending-action.ts'
import { planObjective, waitFor } from './plan-progression.ts'
import { cancelPlan, deferPlan, expirePlan, hasPlanExpired, isPlanOpen } from './plan-states.ts'

// The user's message may turn the work elsewhere. What was allowed for the old course must not run any more.

const NEW_GOAL = '已有任务已被新的目标取代，迟到结果不会执行。'
const DEFERRED = '当前任务已暂缓，原执行授权已经失效；再次继续时会建立新的执行授权。'
const CANCELLED = '当前任务已取消，迟到结果不会执行。'

/**
 * The keys also define which routes count as control routes, for the type and for the test at run
 * time. A route added here starts to drop pending actions and block receipts, and planAfter
 * cancels an open plan for it unless told otherwise.
 */
const LATE_RESULT_REASONS = {
  'new-goal': NEW_GOAL,
  'defer-workflow-plan': DEFERRED,
  'cancel-pending-action': CANCELLED,
  'cancel-workflow-plan': CANCELLED,
} as const

type ControlRoute = keyof typeof LATE_RESULT_REASONS

/**
 * An own-key test keeps inherited names such as "toString" from passing as a route.
 */
const isControlRoute = (kind: string): kind is ControlRoute => Object.hasOwn(LATE_RESULT_REASONS, kind)

function planAfter(plan: WorkflowPlan | undefined, route: ControlRoute | undefined, now: number) {
  if (!plan || route === 'new-goal') return undefined
  // Expiry comes first. An expired plan is no longer open, so a defer or cancel in the same turn
  // leaves it 'expired' instead of reviving or cancelling it.
  const current = hasPlanExpired(plan, now) ? expirePlan(plan, now) : plan
  if (!route || !isPlanOpen(current)) return current
  // Cancelling a pending action lands here as well and cancels the open plan along with it.
  return route === 'defer-workflow-plan' ? deferPlan(current, now) : cancelPlan(current, now)
}

/** Takes back what was allowed to run and has not come to an end. */
export const blockLateReceipts = (
  receipts: readonly ExecutionReceipt[] = [],
  route: ControlRoute,
  now: number,
): readonly ExecutionReceipt[] =>
  receipts.map((receipt) =>
    receipt.status === 'authorized' || receipt.status === 'executing'
      ? { ...receipt, status: 'blocked', summaries: [LATE_RESULT_REASONS[route]], updatedAt: now }
      : receipt,
  )

interface Work {
  readonly status: LedgerStatus
  /** What the new state keeps of the old one. */
  readonly keeps: Partial<CurrentWorkState> | undefined
  readonly change: WorkStateChange
}

/**
 * Describes the work from a plan that is still open. The ledger is 'waiting' even while the plan
 * runs; the phase tells running and waiting apart.
 */
function workOnPlan(ledger: AssistantTaskLedger, plan: WorkflowPlan): Work {
  const step = currentStepOf(plan)
  const [isBlocked, isWaiting] = [plan.status === 'blocked', plan.status === 'waiting-confirmation']
  const nextAction = isBlocked
    ? '调整当前步骤后再继续。'
    : isWaiting
      ? (waitFor(step) ?? '等待用户继续计划。')
      : step
        ? `继续执行：${step.title}`
        : ledger.currentWorkState?.nextAction
  return {
    status: isBlocked ? 'blocked' : 'waiting',
    keeps: ledger.currentWorkState,
    change: {
      currentStepId: step?.id,
      needsUserInput: isBlocked || isWaiting,
      nextAction,
      objective: planObjective(plan, ledger),
      phase: isBlocked ? 'blocked' : isWaiting ? 'waiting-confirmation' : 'executing',
    },
  }
}

/**
 * The branch order matters: a new goal and a cancellation start from an empty work state, and only
 * then may an open plan decide. A deferred plan is still open, so its texts come from workOnPlan.
 */
function workAfter(
  ledger: AssistantTaskLedger,
  route: ControlRoute | undefined,
  plan: WorkflowPlan | undefined,
  goal: string | undefined,
): Work {
  const { currentWorkState: state, lastActionResult } = ledger
  if (route === 'new-goal') {
    // An empty message falls back to the former objective, then to the ledger's goal.
    const objective = firstText(goal, state?.objective, ledger.goal)
    const change = { needsUserInput: false, nextAction: '处理新的目标。', objective, phase: 'planning' } as const
    return { status: 'idle', keeps: undefined, change }
  }
  if (route === 'cancel-pending-action' || route === 'cancel-workflow-plan') {
    const change = { needsUserInput: false, nextAction: '等待下一步指令。', phase: 'idle' } as const
    return { status: 'idle', keeps: undefined, change }
  }
  if (plan && isPlanOpen(plan)) return workOnPlan(ledger, plan)

  // The last action result decides when there is one. Otherwise 'waiting' turns into 'idle', and a
  // status such as 'blocked' or 'done' stays.
  const status = lastActionResult?.status ?? (ledger.status === 'waiting' ? 'idle' : ledger.status)
  const isBlocked = status === 'blocked'
  // The rest of the old state is kept, but without its step and stale reason, which would point to
  // work that is no longer open.
  return {
    status,
    keeps: state && { ...state, currentStepId: undefined, staleReason: undefined },
    change: {
      needsUserInput: isBlocked,
      nextAction: isBlocked ? '调整目标后再继续。' : '等待下一步指令。',
      phase: isBlocked ? 'blocked' : status === 'done' ? 'done' : 'idle',
    },
  }
}

export interface TurnRoute<Ledger extends MaybeLedger> {
  readonly current: Ledger
  /** One of the four that change the course, or any other. */
  readonly routeKind: string
  readonly userMessage: string
  readonly now?: number
}

/** The ledger at the start of a turn; the very same when nothing applies. */
export function applyTurnRoute<Ledger extends MaybeLedger>({
  current,
  now = Date.now(),
  routeKind,
  userMessage,
}: TurnRoute<Ledger>): Ledger | AssistantTaskLedger {
  if (!current) return current
  const route = isControlRoute(routeKind) ? routeKind : undefined
  const { executionReceipts = [], pending, workflowPlan } = current
  // A control route drops the pending action whatever its age; on other routes it goes only once
  // it has expired.
  const keptPending = route || (pending && hasPendingExpired(pending, now)) ? undefined : pending
  const plan = planAfter(workflowPlan, route, now)
  // Comparing by identity works because planAfter returns the stored plan itself when it neither
  // expires nor changes course.
  if (!route && keptPending === pending && plan === workflowPlan) return current

  const message = goalText(userMessage)
  // Expiry alone leaves the receipts untouched; only a control route blocks them.
  const receipts = route ? blockLateReceipts(executionReceipts, route, now) : executionReceipts
  const { change, keeps, status } = workAfter(current, route, plan, message)
  // The goal is replaced only for a new goal with usable text. On the other routes the message is
  // recorded as the last one, and the goal stays.
  return writtenLedger(
    {
      ...current,
      currentWorkState: changedWorkState(keeps, change, now),
      executionReceipts: filled(receipts),
      goal: (route === 'new-goal' ? message : undefined) ?? current.goal,
      lastUserMessage: message ?? current.lastUserMessage,
      pending: keptPending,
      status,
      workflowPlan: plan,
    },
    now,
  )
}

/*
 * Carries a workflow plan through its turns: it stores the plan, reads the user's reply to it, and
 * applies the outcome of the current step. Confirming sets the plan to running, and a step can be
 * finished only while the plan is running, so the confirmed plan must be stored before its outcome
 * is applied. Reading a reply writes nothing; it returns the changed plan for the caller to store.
 * Plans and ledgers are replaced rather than altered, and an outcome that moves nothing gives back
 * the same object, which is how the lack of change is detected.
 */
import { buildWorkflowStepIdentity } from '#shared/canvas/assistant/proposal-identity.ts'
import { emptyLedger } from '#shared/canvas/assistant/protocol-failures.ts'
import { shortText } from '#shared/canvas/assistant/readers.ts'
import type {
  AssistantTaskLedger,
  CurrentWorkState,
  LedgerStatus,
  WorkflowPlan,
  WorkflowPlanStep,
} from '#shared/canvas/assistant/types.ts'
import { currentStepOf } from '#shared/canvas/assistant/workflow-plan.ts'
import { firstText, isOneOf } from '#shared/kit/values.ts'
import { carryLedgerRecords, changedWorkState, goalText, type MaybeLedger, writtenLedger } from './ledger-records.ts'
import { buildPlanConfirmationInstruction, buildPlanConfirmationMessage } from './plan-messages.ts'
import {
  cancelPlan,
  changedPlan,
  confirmPlan,
  deferPlan,
  expirePlan,
  finishPlan,
  hasPlanExpired,
  nextOpenStep,
  planQuickActions,
  planReplyIntent,
  withStepStatus,
} from './plan-states.ts'

// A plan moves one step for each confirmed turn, and asks again before the next one.

const goOnWith = ({ title }: WorkflowPlanStep) => `继续执行：${title}`
/**
 * Yields undefined without a step, so that callers can put their own text after ??.
 */
export const waitFor = (step: WorkflowPlanStep | undefined): string | undefined => step && `等待继续：${step.title}`

/** What the work is about, as the user is told. */
export const planObjective = (plan: WorkflowPlan, ledger: MaybeLedger, goal?: string): string =>
  firstText(
    plan.canonicalGoal,
    plan.sourceUserMessage,
    goal ?? ledger?.goal,
    ledger?.currentWorkState?.objective,
    plan.title,
  )

type WorkPhase = CurrentWorkState['phase']

/**
 * A status without an entry, such as 'draft', leaves the phase of the current work state, or
 * 'planning' when there is none.
 */
const PHASES: Partial<Record<WorkflowPlan['status'], WorkPhase>> = {
  running: 'executing',
  'waiting-confirmation': 'waiting-confirmation',
  blocked: 'blocked',
  completed: 'done',
  cancelled: 'idle',
  expired: 'idle',
}

export function workStateFromPlan({
  current,
  goal,
  now = Date.now(),
  plan,
}: {
  readonly plan: WorkflowPlan
  readonly current: CurrentWorkState | null | undefined
  readonly goal?: string
  readonly now?: number
}): CurrentWorkState | undefined {
  const step = currentStepOf(plan)
  const phase = PHASES[plan.status] ?? current?.phase ?? 'planning'
  // An ended plan can still have a current step, which must not be announced as the next thing to
  // do.
  const hasEnded = plan.status === 'cancelled' || plan.status === 'expired'
  return changedWorkState(
    current ?? undefined,
    {
      phase,
      needsUserInput: phase === 'waiting-confirmation',
      nextAction: hasEnded ? '等待下一步指令。' : step ? goOnWith(step) : current?.nextAction,
      objective: firstText(plan.canonicalGoal, plan.sourceUserMessage, goal, current?.objective, plan.title),
      currentStepId: step?.id,
    },
    now,
  )
}

export interface PlanToStore {
  readonly current: MaybeLedger
  readonly plan: WorkflowPlan
  readonly goal?: string
  readonly userMessage?: string
  /**
   * Wins over the status that would follow from the plan.
   */
  readonly status?: LedgerStatus
  readonly now?: number
}

/**
 * Stores a plan beside whatever action is pending, which stays as it is. The resolved goal is
 * written into both the plan and the ledger, so later turns read the same one from either.
 */
export function storeWorkflowPlan(request: PlanToStore): AssistantTaskLedger {
  const { current, now = Date.now(), plan, userMessage } = request
  const goal = goalText(
    firstText(
      request.goal,
      plan.canonicalGoal,
      plan.sourceUserMessage,
      current?.goal,
      current?.currentWorkState?.objective,
      plan.title,
    ),
  )
  // The host role falls back to the source role even when it is an empty text, because of ||. If
  // normalization refuses the plan, the existing ledger is returned, or an empty one where there
  // was none.
  const stored = finishPlan({ ...plan, canonicalGoal: goal, hostRoleId: plan.hostRoleId || plan.sourceRoleId })
  if (!stored) return current ?? emptyLedger(now)
  // Without a requested status, a plan that waits for confirmation makes the ledger 'waiting'. Any
  // other plan leaves the ledger's status alone, with 'idle' for a new ledger.
  const waits = stored.status === 'waiting-confirmation'
  return writtenLedger(
    {
      ...carryLedgerRecords(current),
      currentWorkState: workStateFromPlan({ plan: stored, current: current?.currentWorkState, goal, now }),
      goal: goal ?? current?.goal,
      lastActionResult: current?.lastActionResult,
      lastModelReply: current?.lastModelReply,
      lastReusablePrompt: current?.lastReusablePrompt,
      lastUserMessage: goalText(userMessage) ?? current?.lastUserMessage,
      pending: current?.pending,
      plan: stored.steps.map(({ title }) => title),
      preflightPlan: current?.preflightPlan,
      status: request.status ?? (waits ? 'waiting' : (current?.status ?? 'idle')),
      workflowPlan: stored,
    },
    now,
  )
}

/**
 * A 'none' result carries a plan only when the stored one has just expired; the caller needs it to
 * store that ending.
 */
export type PlanContinuation =
  | { readonly kind: 'none'; readonly plan?: WorkflowPlan }
  | { readonly kind: 'cancel' | 'defer'; readonly plan: WorkflowPlan; readonly visibleBody: string }
  | {
      readonly kind: 'confirm'
      readonly plan: WorkflowPlan
      readonly proposalId: string
      readonly stepId: string
      readonly executionKey: string
      readonly canonicalGoal: string
      readonly hostRoleId: string
      readonly sourceRoleId: string
      readonly modelInstruction: string
      /** Sent to the model in place of the user's short answer. */
      readonly userMessage: string
    }

/** Reads the user's message as an answer to the stored plan. */
export function continueWorkflowPlan({
  ledger,
  now = Date.now(),
  userMessage,
}: {
  readonly ledger: MaybeLedger
  readonly userMessage: string
  readonly now?: number
}): PlanContinuation {
  const stored = ledger?.workflowPlan
  if (!stored) return { kind: 'none' }
  // Expiry is tested before the reply is read, so a late "yes" cannot start an old plan.
  if (hasPlanExpired(stored, now)) return { kind: 'none', plan: expirePlan(stored, now) }
  const reply = planReplyIntent(userMessage, stored)
  if (reply === 'none') return { kind: 'none' }
  if (reply === 'cancel') {
    return { kind: 'cancel', plan: cancelPlan(stored, now), visibleBody: '好的，这个计划先不继续。' }
  }
  if (reply === 'defer') {
    const visibleBody = '好，这个计划先放着，等你要继续时再说“继续”或“按这个来”。'
    return { kind: 'defer', plan: deferPlan(stored, now), visibleBody }
  }

  // Confirming comes before the key is read. For a blocked step it removes the old keys and raises
  // the revision, and the identity below must be built from that revised plan.
  const plan = confirmPlan(stored, now)
  const step = currentStepOf(plan)
  if (!step) return { kind: 'none' }
  const canonicalGoal = planObjective(plan, ledger)
  // Each role stands in for the other, and 'general' for both, so a confirmation has two filled
  // roles even when the plan names none.
  const sourceRoleId = firstText(plan.sourceRoleId, plan.hostRoleId, 'general')
  return {
    kind: 'confirm',
    plan,
    proposalId: plan.id,
    stepId: step.id,
    executionKey: step.executionKey ?? buildWorkflowStepIdentity(plan, step, canonicalGoal).executionKey,
    canonicalGoal,
    hostRoleId: firstText(plan.hostRoleId, sourceRoleId),
    sourceRoleId,
    modelInstruction: buildPlanConfirmationInstruction(plan, userMessage),
    userMessage: buildPlanConfirmationMessage(plan, userMessage),
  }
}

/** "waiting", "blocked", or anything else for a step that is done. */
export interface PlanOutcome {
  /**
   * Free text: a value other than 'waiting' and 'blocked' finishes the step, so a misspelt one
   * would too.
   */
  readonly outcome: string
  readonly summary?: string
  readonly now?: number
}

/**
 * Applies one outcome to the current step. Finishing it does not start the next one: the plan goes
 * back to waiting for confirmation, or becomes completed when no step is open.
 */
export function advancePlanStep({
  now = Date.now(),
  outcome,
  plan,
  summary,
}: PlanOutcome & { readonly plan: WorkflowPlan }): WorkflowPlan {
  const canBlock = isOneOf(plan.status, ['blocked', 'draft', 'running', 'waiting-confirmation'])
  const step = currentStepOf(plan)
  // A block is accepted from every open status, while waiting or finishing needs a running plan. A
  // repeated 'done' therefore cannot skip a step, because the first one has already left the plan
  // waiting or completed.
  if (!step || (outcome === 'blocked' ? !canBlock : plan.status !== 'running')) return plan
  // Steps are matched by identity, so the step must be the object held in plan.steps and not a
  // copy.
  const markStep = (status: WorkflowPlanStep['status']) =>
    plan.steps.map((each) => (each === step ? { ...each, status } : each))

  if (outcome === 'waiting') {
    if (step.status === 'waiting-confirmation') return plan
    // Only the step waits; the plan stays 'running'. That lets a later outcome pass the check
    // above and finish the step.
    return changedPlan(plan, { currentStepId: step.id, steps: markStep('waiting-confirmation') }, now)
  }
  if (outcome === 'blocked') {
    if (plan.status === 'blocked' && step.status === 'blocked') return plan
    return changedPlan(plan, { status: 'blocked', currentStepId: step.id, steps: markStep('blocked') }, now)
  }

  const done = { ...plan, steps: markStep('done') }
  // The search needs the old plan, since its steps still hold this very object. In the done plan
  // it is a copy, indexOf would give -1 and the search would start at the top: with A passed over,
  // B finished and C open, it would choose A instead of C.
  const next = nextOpenStep(plan, step)
  if (!next) return changedPlan(done, { status: 'completed', currentStepId: step.id }, now)
  // Cutting the result to 140 first keeps room for what comes next: with the five joining
  // characters, 75 of the 220 remain for the next title.
  const result = shortText(summary, 140)
  const confirmationSummary = result
    ? shortText(`${result}；下一步：${next.title}`, 220)
    : `当前步骤已完成，下一步继续：${next.title}`
  return changedPlan(
    done,
    {
      status: 'waiting-confirmation',
      currentStepId: next.id,
      steps: withStepStatus(done, next.id, 'waiting-confirmation'),
      confirmationSummary,
      quickActions: planQuickActions(confirmationSummary),
    },
    now,
  )
}

/**
 * Chooses the ledger texts for a plan that has moved. The summary leads when the plan is blocked
 * or completed, but while it waits the title of the step to confirm comes first.
 */
function workAfter(plan: WorkflowPlan, outcome: string, summary: string | undefined) {
  const step = currentStepOf(plan)
  if (plan.status === 'blocked') {
    return { phase: 'blocked', status: 'blocked', nextAction: summary ?? '调整当前步骤后再继续。' } as const
  }
  if (plan.status === 'completed') {
    return { phase: 'done', status: 'done', nextAction: summary ?? '计划已完成。' } as const
  }
  // The outcome is tested as well, because a waiting step leaves its plan in 'running'.
  if (plan.status === 'waiting-confirmation' || outcome === 'waiting') {
    const nextAction = waitFor(step) ?? summary ?? '等待用户继续计划。'
    return { phase: 'waiting-confirmation', status: 'waiting', nextAction } as const
  }
  const nextAction = step ? goOnWith(step) : (summary ?? '等待下一步指令。')
  return { phase: 'executing', status: 'waiting', nextAction } as const
}

/** The very same ledger when its plan does not move. */
export function applyWorkflowPlanOutcome<Ledger extends MaybeLedger>({
  current,
  now = Date.now(),
  outcome,
  summary,
}: PlanOutcome & { readonly current: Ledger }): Ledger | AssistantTaskLedger {
  const stored = current?.workflowPlan
  if (!current || !stored) return current
  const plan = advancePlanStep({ plan: stored, outcome, summary, now })
  // advancePlanStep returns its argument when nothing moves, so identity is enough here and the
  // ledger keeps its old update time.
  if (plan === stored) return current
  const { nextAction, phase, status } = workAfter(plan, outcome, shortText(summary, 320))
  // A pending action survives only the 'waiting' outcome; finishing or blocking the step removes
  // it. The moved plan is stored even if normalization refuses it, so the step's progress is not
  // lost.
  return writtenLedger(
    {
      ...current,
      currentWorkState: changedWorkState(
        current.currentWorkState,
        {
          currentStepId: currentStepOf(plan)?.id,
          needsUserInput: phase === 'blocked' || phase === 'waiting-confirmation',
          nextAction,
          objective: planObjective(plan, current),
          phase,
        },
        now,
      ),
      pending: outcome === 'waiting' ? current.pending : undefined,
      status,
      workflowPlan: finishPlan(plan) ?? plan,
    },
    now,
  )
}

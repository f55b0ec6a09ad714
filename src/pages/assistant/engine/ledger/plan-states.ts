import { currentStepOf, normalizeWorkflowPlan } from '#shared/canvas/assistant/workflow-plan.ts'
import type { QuickAction, WorkflowPlan, WorkflowPlanStep } from '#shared/canvas/assistant/types.ts'
import { isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import { classifyUserMessageIntent } from '../words/message-intent.ts'

// How a stored plan begins, pauses and ends.

export const PLAN_LIFETIME_MS = 24 * 60 * 60 * 1000

/** Open: the user can still go on with it. */
export const isPlanOpen = ({ status }: WorkflowPlan): boolean =>
  isOneOf(status, ['draft', 'waiting-confirmation', 'running', 'blocked'])

export const hasPlanExpired = (plan: WorkflowPlan, now: number): boolean =>
  isPlanOpen(plan) && plan.expiresAt !== undefined && plan.expiresAt < now

/** What "确认" and its alternatives send. */
export const planQuickActions = (summary: string | undefined): readonly QuickAction[] => [
  withoutAbsent<QuickAction>({ id: 'plan-confirm', label: '按这个来', message: '按这个来', kind: 'confirm', summary }),
  { id: 'plan-defer', label: '先放着', message: '先放着', kind: 'command' },
  { id: 'plan-cancel', label: '取消计划', message: '取消这个计划', kind: 'cancel' },
]

type StepStatus = WorkflowPlanStep['status']

/** Finished steps stay finished; any other waits, but for the named one. */
export const withStepStatus = (
  { steps }: WorkflowPlan,
  stepId: string | undefined,
  status: StepStatus,
): readonly WorkflowPlanStep[] =>
  steps.map((step) => {
    if (step.id === stepId) return { ...step, status }
    return step.status === 'done' || step.status === 'pending' ? step : { ...step, status: 'pending' }
  })

export const changedPlan = (plan: WorkflowPlan, change: Partial<WorkflowPlan>, now: number): WorkflowPlan =>
  withoutAbsent<WorkflowPlan>({ ...plan, quickActions: undefined, ...change, updatedAt: now })

const endPlan = (plan: WorkflowPlan, status: 'expired' | 'cancelled', now: number): WorkflowPlan =>
  changedPlan(plan, { status, steps: withStepStatus(plan, undefined, 'pending') }, now)

export const expirePlan = (plan: WorkflowPlan, now: number): WorkflowPlan => endPlan(plan, 'expired', now)
export const cancelPlan = (plan: WorkflowPlan, now: number): WorkflowPlan => endPlan(plan, 'cancelled', now)

/** Gives every step a new execution key. What was allowed under the old ones can no longer run. */
function withNewRevision(plan: WorkflowPlan, now: number): WorkflowPlan {
  const { createdAt, executionRevisionAt = createdAt } = plan
  const steps = plan.steps.map((step) => withoutAbsent({ ...step, executionKey: undefined }))
  return { ...plan, steps, executionRevisionAt: Math.max(now, executionRevisionAt + 1) }
}

export function deferPlan(plan: WorkflowPlan, now: number): WorkflowPlan {
  const later = withNewRevision(plan, now)
  const step = currentStepOf(plan)
  return changedPlan(
    later,
    {
      status: 'waiting-confirmation',
      currentStepId: step?.id,
      steps: withStepStatus(later, step?.id, 'waiting-confirmation'),
      quickActions: planQuickActions(plan.confirmationSummary),
      expiresAt: now + PLAN_LIFETIME_MS,
    },
    now,
  )
}

/** A blocked step keeps its receipt for good, so that going on needs a new key. */
export function confirmPlan(plan: WorkflowPlan, now: number): WorkflowPlan {
  const step = currentStepOf(plan)
  const isRetry = plan.status === 'blocked' || step?.status === 'blocked'
  const current = isRetry ? withNewRevision(plan, now) : plan
  const steps = withStepStatus(current, step?.id, 'active')
  return changedPlan(current, { status: 'running', currentStepId: step?.id, steps }, now)
}

/** The next one that is not done, else one that was passed over. */
export function nextOpenStep({ steps }: WorkflowPlan, step: WorkflowPlanStep): WorkflowPlanStep | undefined {
  const isOpen = (each: WorkflowPlanStep) => each !== step && each.status !== 'done'
  return steps.slice(steps.indexOf(step) + 1).find(isOpen) ?? steps.find(isOpen)
}

export type PlanReply = 'none' | 'cancel' | 'defer' | 'confirm'

export function planReplyIntent(userMessage: string, plan: WorkflowPlan | null | undefined): PlanReply {
  if (!plan || !isPlanOpen(plan)) return 'none'
  const { executionDirective, kind } = classifyUserMessageIntent(userMessage)
  if (kind === 'confirm') return executionDirective ? 'confirm' : 'none'
  return kind === 'cancel' || kind === 'defer' ? kind : 'none'
}

/** As it is stored: complete, bounded and unchanged when it is read again. */
export const finishPlan = (plan: WorkflowPlan): WorkflowPlan | undefined => normalizeWorkflowPlan(plan)

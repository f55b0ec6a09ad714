/*
 * Reads the first tessary-plan block of a reply into a workflow plan that waits for confirmation,
 * and returns the reply without its plan text. parsePlanBlock parses the payload, readPlan checks
 * the steps as a set and fills in the plan, and parsePlanStep handles one step. A missing title
 * gets a default, but unusable action types void the whole plan. The stripped body is returned
 * even when the plan is null.
 */
import { hashText } from '#shared/canvas/assistant/post-state.ts'
import { speaksOfCanvasWork } from '#shared/canvas/assistant/proposals.ts'
import { shortText } from '#shared/canvas/assistant/readers.ts'
import type { SourceBinding, WorkflowPlan, WorkflowPlanStep } from '#shared/canvas/assistant/types.ts'
import { readStepActionTypes, settleStepRisk } from '#shared/canvas/assistant/workflow-plan.ts'
import { cutText, filled } from '#shared/canvas/draft/fields.ts'
import { asList, isOneOf, isRecord, trimmedText, type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import { finishPlan, PLAN_LIFETIME_MS, planQuickActions } from '../ledger/plan-states.ts'
import { findTagBlocks, withoutTagBlocks } from '../words/reply-blocks.ts'
import { parsePayload } from './payload.ts'

// A plan that a reply proposes. Whatever the model says of it, the user has confirmed nothing yet.

const MAX_STEPS = 8
const MAX_SOURCES = 8

export const stripPlanBlock = (reply: string): string => withoutTagBlocks(reply, 'tessary-plan').trim()

export interface PlanBlockOptions {
  readonly now?: number
  readonly canonicalGoal?: string
  readonly sourceUserMessage?: string
  readonly hostRoleId?: string
  readonly sourceRoleId?: string
  readonly sourceMessageId?: string
  readonly sourceBindings?: readonly SourceBinding[]
}

/** Null when one names no action, or when more is required than is allowed. */
function actionTypesOf(step: UnknownRecord) {
  const allowed = readStepActionTypes(step.actionTypes)
  // An empty required list passes this check, and parsePlanStep then lets the allowed types stand
  // in for it.
  const required = readStepActionTypes(step.requiredActionTypes)
  return allowed && required?.every((type) => allowed.includes(type)) ? { allowed, required } : null
}

const stepIdAt = (index: number) => `workflow-step-${index + 1}`

/**
 * The index is the position in the written list. It supplies the id and title when the step has
 * none, so index 1 gives workflow-step-2 and 步骤 2.
 */
export function parsePlanStep(value: unknown, index: number): WorkflowPlanStep | null {
  const types = isRecord(value) ? actionTypesOf(value) : null
  if (!isRecord(value) || !types) return null
  const { allowed, required } = types
  // Without a status, the first step is the current one. A written active becomes
  // waiting-confirmation and any other value, such as completed, becomes pending, so the model
  // cannot mark work as begun.
  const isCurrent = value.status === undefined ? index === 0 : isOneOf(value.status, ['active', 'waiting-confirmation'])
  return withoutAbsent<WorkflowPlanStep>({
    id: cutText(trimmedText(value.id), 48).replace(/[^\w-]/g, '-') || stepIdAt(index),
    title: shortText(value.title, 42) ?? `步骤 ${index + 1}`,
    summary: shortText(value.summary, 160),
    actionTypes: filled(allowed),
    requiredActionTypes: filled(required.length > 0 ? required : allowed),
    requiresConfirmation: value.requiresConfirmation === true,
    risk: settleStepRisk(value.risk, allowed),
    status: isCurrent ? 'waiting-confirmation' : 'pending',
  })
}

/** "第一步" and "第二步" both come out as "---": a plan finds its steps by their ids. */
function withDistinctIds(steps: readonly WorkflowPlanStep[]): WorkflowPlanStep[] {
  // One clash renumbers all steps, because a new workflow-step-2 could otherwise meet the same id
  // kept by another step.
  const areDistinct = new Set(steps.map(({ id }) => id)).size === steps.length
  return steps.map((step, index) => (areDistinct ? step : { ...step, id: stepIdAt(index) }))
}

function readPlan(payload: unknown, options: PlanBlockOptions, now: number): WorkflowPlan | undefined {
  if (!isRecord(payload)) return undefined
  const written = asList(payload.steps)
  // A record with bad action types voids the plan, even beyond the eighth step; an entry that is
  // no record is merely dropped below.
  if (written.some((step) => isRecord(step) && !actionTypesOf(step))) return undefined
  const read = written.map(parsePlanStep).filter((step) => step !== null)
  const steps = withDistinctIds(read.slice(0, MAX_STEPS))
  const [first] = steps
  // A step may go without actions unless its words speak of canvas work.
  if (!first || steps.some((step) => !step.actionTypes && speaksOfCanvasWork(step))) return undefined

  const confirmationSummary = shortText(payload.confirmationSummary, 220) ?? '确认后按这个计划推进。'
  const { canonicalGoal, hostRoleId, sourceBindings = [], sourceMessageId, sourceRoleId, sourceUserMessage } = options
  const title = shortText(payload.title, 48) ?? '工作计划'
  // The id joins the time in base 36 with a hash of the titles, so the same titles read at the
  // same time give the same id.
  return finishPlan({
    version: 1,
    id: `assistant-workflow-plan-${now.toString(36)}-${hashText(`${title}|${steps.map((step) => step.title).join('|')}`)}`,
    title,
    steps,
    currentStepId: (steps.find(({ status }) => status === 'waiting-confirmation') ?? first).id,
    status: 'waiting-confirmation',
    confirmationSummary,
    quickActions: planQuickActions(confirmationSummary),
    canonicalGoal: canonicalGoal || sourceUserMessage,
    sourceUserMessage,
    hostRoleId,
    sourceRoleId,
    sourceMessageId,
    sourceBindings: sourceBindings.slice(0, MAX_SOURCES),
    createdAt: now,
    updatedAt: now,
    expiresAt: now + PLAN_LIFETIME_MS,
  })
}

export function parsePlanBlock(
  reply: string,
  options: PlanBlockOptions = {},
): { readonly plan: WorkflowPlan | null; readonly visibleBody: string } {
  const [block] = findTagBlocks(reply, 'tessary-plan')
  const plan = block && readPlan(parsePayload(block.content), options, options.now ?? Date.now())
  return { plan: plan ?? null, visibleBody: stripPlanBlock(reply) }
}

/*
 * Reads a workflow plan out of a value of unknown shape and picks the step it stands at. Each
 * listed step is read by itself, with its action types and risk settled, before the plan is judged
 * as a whole. Two kinds of bad step are kept apart: one without a title is skipped, while one with
 * an unknown action type, or a required type outside its own list, rejects the plan.
 */
import { asList, asRecord, choiceOr, withoutAbsent } from '#shared/kit/values.ts'
import { choice, filled, positive } from '../draft/fields.ts'
import { proposalRiskOf, riskOfActionType } from './action-risk.ts'
import { normalizeSourceBindings, readQuickActions, readSourceNodeIds } from './quick-actions.ts'
import { identifier, isCanvasActionType, shortText, shortTexts } from './readers.ts'
import type { CanvasActionType, ProposalRisk, WorkflowPlan, WorkflowPlanStep } from './types.ts'

const MAX_STEPS = 8
const MAX_STEP_ACTION_TYPES = 8
/**
 * Ordered from least to most severe, because positions in this list are compared as ranks.
 */
const RISKS: readonly ProposalRisk[] = ['low', 'confirm', 'high']
const PLAN_STATUSES = [
  'draft',
  'waiting-confirmation',
  'running',
  'blocked',
  'completed',
  'cancelled',
  'expired',
] as const
const STEP_STATUSES = ['pending', 'active', 'waiting-confirmation', 'done', 'blocked'] as const

/** Null as soon as one entry names no action. */
export function readStepActionTypes(value: unknown): readonly CanvasActionType[] | null {
  // Read without a count limit, so that a bad ninth entry still gives null; the cut to eight comes
  // after the check.
  const types = shortTexts(value, 80, Infinity)
  return types.every(isCanvasActionType) ? types.slice(0, MAX_STEP_ACTION_TYPES) : null
}

/** A step is at least as risky as its actions are. */
export function settleStepRisk(stored: unknown, actionTypes: readonly CanvasActionType[]): ProposalRisk {
  const given = choice(stored, RISKS)
  // The stored risk can raise the result but not lower it: 'low' stored with actions rated 'high'
  // compares 0 with 2 and gives 'high'. With neither known, Math.max of nothing is -Infinity,
  // which finds no entry, and 'confirm' is used.
  const least = actionTypes.length > 0 ? proposalRiskOf(actionTypes.map(riskOfActionType)) : undefined
  const known = [given, least].filter((risk) => risk !== undefined)
  return RISKS[Math.max(...known.map((risk) => RISKS.indexOf(risk)))] ?? 'confirm'
}

/** Undefined for a step to leave out, null for one that makes the whole plan unusable. */
function readStep(value: unknown, index: number): WorkflowPlanStep | undefined | null {
  const step = asRecord(value)
  const title = shortText(step.title, 120)
  if (!title) return undefined
  const actionTypes = readStepActionTypes(step.actionTypes)
  const required = readStepActionTypes(step.requiredActionTypes)
  if (!actionTypes || !required?.every((type) => actionTypes.includes(type))) return null
  // The fallback id counts skipped entries too: if the first has no title, the second becomes
  // workflow-step-2. An empty required list makes the step's whole action list required.
  return withoutAbsent<WorkflowPlanStep>({
    id: identifier(step.id, 80) ?? `workflow-step-${index + 1}`,
    title,
    summary: shortText(step.summary, 260),
    actionTypes: filled(actionTypes),
    requiredActionTypes: filled(required.length > 0 ? required : actionTypes),
    requiresConfirmation: step.requiresConfirmation === true,
    risk: settleStepRisk(step.risk, actionTypes),
    status: choiceOr(step.status, STEP_STATUSES, 'pending'),
  })
}

export function normalizeWorkflowPlan(value: unknown): WorkflowPlan | undefined {
  const plan = asRecord(value)
  const [id, title] = [shortText(plan.id, 120), shortText(plan.title, 120)]
  const [createdAt, updatedAt] = [positive(plan.createdAt), positive(plan.updatedAt)]
  const steps = asList(plan.steps)
    .map(readStep)
    .filter((step) => step !== undefined)
  // Checked before the cut to eight steps, so an unusable ninth step still rejects the plan.
  if (!id || !title || !createdAt || !updatedAt || steps.length === 0 || steps.includes(null)) return undefined

  // Drops a time that lies before its bound: with createdAt 1000, an expiresAt of 1000 is left off
  // and 1001 is kept.
  const later = (time: number | undefined, earliest: number) => (time && time >= earliest ? time : undefined)
  const sourceUserMessage = shortText(plan.sourceUserMessage, 360)
  return withoutAbsent<WorkflowPlan>({
    version: 1,
    id,
    title,
    steps: steps.filter((step) => step !== null).slice(0, MAX_STEPS),
    currentStepId: identifier(plan.currentStepId, 80),
    status: choiceOr(plan.status, PLAN_STATUSES, 'draft'),
    canonicalGoal: shortText(plan.canonicalGoal, 360) ?? sourceUserMessage,
    confirmationSummary: shortText(plan.confirmationSummary, 360),
    sourceUserMessage,
    sourceMessageId: shortText(plan.sourceMessageId, 120),
    quickActions: filled(readQuickActions(plan.quickActions)),
    sourceBindings: filled(normalizeSourceBindings(plan.sourceBindings)),
    sourceNodeIds: filled(readSourceNodeIds(plan.sourceNodeIds)),
    hostRoleId: identifier(plan.hostRoleId, 80),
    sourceRoleId: shortText(plan.sourceRoleId, 80),
    createdAt,
    updatedAt,
    executionRevisionAt: later(positive(plan.executionRevisionAt), createdAt),
    expiresAt: later(positive(plan.expiresAt), createdAt + 1),
  })
}

/** The step that the plan names, else the first that is not done. */
export function currentStepOf({ currentStepId, steps }: WorkflowPlan): WorkflowPlanStep | undefined {
  // An id that matches no step falls through to the status search; when every step is done, the
  // last one is returned.
  return steps.find(({ id }) => id === currentStepId) ?? steps.find(({ status }) => status !== 'done') ?? steps.at(-1)
}

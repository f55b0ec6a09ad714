/*
 * Derives the identifiers that tie a confirmation and its receipt to one exact proposal. Goal,
 * action sets, plan and step are hashed separately and then combined into an instance id and an
 * execution key. The same input gives the same key on every call, so the key can be recomputed
 * instead of being trusted from storage.
 */
import { unique } from '#shared/kit/values.ts'
import { hashText } from './post-state.ts'
import type { WorkflowPlan, WorkflowPlanStep } from './types.ts'

// A receipt is stored under the key of the step that it proves. Any change of goal, step, allowed actions or plan gives
// another key, so that an old confirmation never fits a new proposal.

export interface ProposalIdentity {
  readonly proposalRevision: string
  readonly canonicalGoalIdentity: string
  readonly expectedActionSetIdentity: string
  readonly instanceId: string
  readonly executionKey: string
}

export interface ProposalIdentityInput {
  readonly kind: 'pending-action' | 'workflow-plan'
  readonly createdAt: number
  readonly canonicalGoal: string
  readonly expectedActionTypes: readonly string[]
  /** The expected ones unless given. */
  readonly allowedActionTypes?: readonly string[]
  readonly sourceMessageId?: string
  readonly planSignature?: string
  readonly stepId?: string
  readonly stepSignature?: string
}

/**
 * Order and repetition do not matter: b, a, b and a, b give the same identity.
 */
const actionSetIdentity = (types: readonly string[]) => `actions-${hashText(unique(types).sort().join(','))}`

export function buildProposalIdentity(input: ProposalIdentityInput): ProposalIdentity {
  const { kind, expectedActionTypes, allowedActionTypes = expectedActionTypes } = input
  const { sourceMessageId = '', planSignature = '', stepId = '', stepSignature = '' } = input
  // Base 36 merely shortens the timestamp: 1000 becomes rs. The revision is part of the instance
  // id, so an otherwise equal proposal made at another time gets another key.
  const revision = input.createdAt.toString(36)
  const goal = `goal-${hashText(input.canonicalGoal)}`
  const expected = actionSetIdentity(expectedActionTypes)
  const allowed = actionSetIdentity(allowedActionTypes)
  // The order of these parts is fixed by the keys already stored. Reordering or adding a part
  // changes every key, and existing receipts would no longer be found under it.
  const instanceSeed = [kind, revision, goal, allowed, expected, sourceMessageId, planSignature].join('|')
  const instanceId = `proposal-${revision}-${hashText(instanceSeed)}`
  const step = `step-${hashText([stepId, stepSignature, allowed, expected].join('|'))}`
  return {
    proposalRevision: revision,
    canonicalGoalIdentity: goal,
    expectedActionSetIdentity: expected,
    instanceId,
    executionKey: `assistant-execution:v2:${instanceId}:${step}:${goal}:${expected}`,
  }
}

/**
 * Sorts a copy, since sort works in place and would otherwise reorder the plan's own list.
 */
const typeList = (types: readonly string[] | undefined) => [...(types ?? [])].sort().join(',')

/**
 * The goal enters the key, so whoever writes a receipt and whoever looks it up must pass the same
 * goal. The default suits callers that know nothing but the plan.
 */
export function buildWorkflowStepIdentity(
  plan: WorkflowPlan,
  step: WorkflowPlanStep,
  canonicalGoal = plan.canonicalGoal ?? plan.sourceUserMessage ?? plan.title,
): ProposalIdentity {
  const allowedActionTypes = step.actionTypes ?? []
  // The titles and action types of all steps go into the signature, so editing one step changes
  // the keys of the others too. Summaries count only for the step being identified.
  const stepParts = plan.steps.map(
    ({ title, actionTypes, requiredActionTypes }) =>
      `|${title}:${typeList(actionTypes)}:${typeList(requiredActionTypes ?? actionTypes)}`,
  )
  return buildProposalIdentity({
    kind: 'workflow-plan',
    createdAt: plan.executionRevisionAt ?? plan.createdAt,
    canonicalGoal,
    expectedActionTypes: step.requiredActionTypes ?? allowedActionTypes,
    allowedActionTypes,
    sourceMessageId: plan.sourceMessageId,
    planSignature: plan.title + stepParts.join(''),
    stepId: step.id,
    stepSignature: `${step.title}|${step.summary ?? ''}`,
  })
}

/**
 * Depends on creation time and selector alone, so normalizing a record and projecting it as a
 * proposal arrive at the same id.
 */
export const derivedPendingId = (createdAt: number, selector: string): string =>
  `assistant-pending-${createdAt.toString(36)}-${hashText(selector)}`

/** For a proposal that was stored without a key. */
export const fallbackExecutionKey = (proposalId: string, stepId = ''): string =>
  `assistant-execution:v2:unsigned-${hashText(`${proposalId}|${stepId}`)}`

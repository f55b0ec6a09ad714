/*
 * Works out from the task ledger which proposal, if any, the user may confirm now. The pending
 * action and the current workflow step are each projected into the same proposal shape, with a
 * freshly computed identity that is used to look up a receipt. The resolver then picks one of the
 * two, or none when they conflict or have lapsed. Nothing here writes to the ledger, and time
 * enters as a parameter, so the same input gives the same answer.
 */
import { unique, withoutAbsent } from '#shared/kit/values.ts'
import { classifyActionRisk, proposalRiskOf } from './action-risk.ts'
import { findExecutionReceipt } from './execution-receipt.ts'
import {
  buildProposalIdentity,
  buildWorkflowStepIdentity,
  derivedPendingId,
  type ProposalIdentity,
} from './proposal-identity.ts'
import type {
  AssistantTaskLedger,
  CanvasActionType,
  ExecutionReceipt,
  ProposalRisk,
  ReceiptStatus,
  WorkflowPlan,
  WorkflowPlanStep,
} from './types.ts'
import { currentStepOf } from './workflow-plan.ts'

export type ProposalStatus = 'waiting-confirmation' | 'cancelled' | 'expired' | ReceiptStatus

/** What the user is being asked to confirm right now. Never stored: it is worked out anew on every read. */
export interface AssistantProposal extends ProposalIdentity {
  readonly kind: 'pending-action' | 'workflow-plan'
  readonly proposalId: string
  readonly stepId?: string
  readonly canonicalGoal: string
  readonly allowedActionTypes: readonly CanvasActionType[]
  readonly expectedActionTypes: readonly CanvasActionType[]
  readonly requiredActionTypes: readonly CanvasActionType[]
  readonly requiresConfirmation: boolean
  readonly risk: ProposalRisk
  readonly hostRoleId: string
  readonly sourceRoleId: string
  readonly status: ProposalStatus
  readonly createdAt: number
  readonly updatedAt: number
  readonly expiresAt?: number
}

const GENERAL_ROLE = 'general'
/**
 * Matches parts of words in either language and ignores case, so "nodes" and "recreate" count as
 * well.
 */
const SPEAKS_OF_CANVAS_WORK =
  /画布|节点|编组|连线|连接|创建|新建|生成|写入|修改|更新|删除|移动|整理|导入|canvas|node|create|delete/i

/** Work on the canvas needs action types: words alone could not be held to anything. */
export const speaksOfCanvasWork = ({ summary = '', title }: Pick<WorkflowPlanStep, 'title' | 'summary'>): boolean =>
  SPEAKS_OF_CANVAS_WORK.test(`${title}\n${summary}`)

/**
 * Unlike a chain of ??, this also skips empty strings, so a blank goal or role falls through to
 * the next source.
 */
const firstText = (...texts: (string | undefined)[]): string => texts.find(Boolean) ?? ''
/**
 * The limit itself is still valid: an expiry of 1000 is not past at 1000 but is at 1001. Without
 * an expiry nothing lapses.
 */
const isPast = (expiresAt: number | undefined, now: number) => expiresAt !== undefined && expiresAt < now
/**
 * Both the receipt and the verification inside it must say verified; a receipt status alone is not
 * enough.
 */
const isProven = (receipt: ExecutionReceipt | undefined) =>
  receipt?.status === 'verified' && receipt.verification?.status === 'verified'

export function projectPendingActionProposal(
  ledger: AssistantTaskLedger,
  now: number,
  hostRoleId?: string,
): AssistantProposal | undefined {
  const { pending, workflowPlan } = ledger
  if (!pending) return undefined
  // The actions of all options count, because the user has not chosen yet. Types, risk and
  // identity therefore describe the whole menu and not a single choice.
  const actions = [...(pending.actions ?? []), ...(pending.options ?? []).flatMap((option) => option.actions)]
  const actionTypes = unique(actions.map(({ type }) => type))
  if (actionTypes.length === 0) return undefined

  const { createdAt, expiresAt, selector, summary, parentWorkflowStepId: stepId } = pending
  const canonicalGoal = firstText(
    pending.canonicalGoal,
    pending.sourceUserMessage,
    workflowPlan?.canonicalGoal,
    workflowPlan?.sourceUserMessage,
    ledger.goal,
    ledger.currentWorkState?.objective,
    summary,
    selector,
  )
  // The key is computed from the current content, and the one stored in the pending action is not
  // read here. An altered goal, selector or action set thus leads to a different key.
  const identity = buildProposalIdentity({
    kind: 'pending-action',
    createdAt,
    canonicalGoal,
    expectedActionTypes: actionTypes,
    planSignature: `${pending.kind}|${selector}|${summary ?? ''}`,
    stepId,
    stepSignature: selector,
  })
  const proposalId = pending.id || derivedPendingId(createdAt, selector)
  const receipt = findExecutionReceipt(ledger, identity.executionKey, { proposalId, stepId })
  // A stored status of verified is not believed without a proven receipt; the proposal is withheld
  // instead.
  if (pending.status === 'verified' && !isProven(receipt)) return undefined
  // The fallback role at the end guarantees a source role, which in turn backs up the host role
  // below.
  const sourceRoleId = firstText(pending.sourceRoleId, workflowPlan?.sourceRoleId, hostRoleId, GENERAL_ROLE)
  // Expiry outranks the receipt in the status, and the receipt outranks what the pending action
  // says of itself.
  return withoutAbsent<AssistantProposal>({
    ...identity,
    kind: 'pending-action',
    proposalId,
    stepId,
    canonicalGoal,
    allowedActionTypes: actionTypes,
    expectedActionTypes: actionTypes,
    requiredActionTypes: actionTypes,
    requiresConfirmation: true,
    risk: proposalRiskOf(actions.map(classifyActionRisk)),
    hostRoleId: firstText(pending.hostRoleId, hostRoleId, workflowPlan?.hostRoleId, sourceRoleId),
    sourceRoleId,
    status: isPast(expiresAt, now) ? 'expired' : (receipt?.status ?? pending.status),
    createdAt,
    updatedAt: receipt?.updatedAt ?? createdAt,
    expiresAt,
  })
}

/**
 * The order of the checks is the rule: expiry first, then the receipt, then the plan and its step.
 * A cancelled plan whose step has a verified receipt thus reports verified, while the same plan
 * past its expiry reports expired.
 */
export function workflowStepProposalStatus(
  plan: WorkflowPlan,
  step: WorkflowPlanStep,
  receipt: ExecutionReceipt | undefined,
  now: number,
): ProposalStatus {
  if (isPast(plan.expiresAt, now)) return 'expired'
  if (receipt) return receipt.status
  if (plan.status === 'cancelled' || plan.status === 'expired') return plan.status
  // Reached without a receipt. The plan projection below lets a finished step come this far only
  // when it has no action types, since there is nothing on the canvas to prove.
  if (plan.status === 'completed' || step.status === 'done') return 'verified'
  if (plan.status === 'blocked' || step.status === 'blocked') return 'blocked'
  return plan.status === 'running' || step.status === 'active' ? 'authorized' : 'waiting-confirmation'
}

export function projectWorkflowPlanProposal(
  ledger: AssistantTaskLedger,
  now: number,
  hostRoleId?: string,
): AssistantProposal | undefined {
  const plan = ledger.workflowPlan
  const step = plan && currentStepOf(plan)
  if (!step) return undefined
  const actionTypes = step.actionTypes ?? []
  // A step that merely talks may go on without action types, but one that mentions canvas work
  // must name them.
  if (actionTypes.length === 0 && speaksOfCanvasWork(step)) return undefined

  const canonicalGoal = firstText(
    plan.canonicalGoal,
    plan.sourceUserMessage,
    ledger.goal,
    ledger.currentWorkState?.objective,
    plan.title,
  )
  // Uses the goal resolved above, with its fallbacks from the ledger, and not the default goal of
  // the identity builder.
  const identity = buildWorkflowStepIdentity(plan, step, canonicalGoal)
  const receipt = findExecutionReceipt(ledger, identity.executionKey, { proposalId: plan.id, stepId: step.id })
  const isOver = plan.status === 'completed' || step.status === 'done'
  // A finished step with actions but no receipt is an unproven claim, so no proposal is made from
  // it.
  if (actionTypes.length > 0 && isOver && !receipt) return undefined
  const requiredActionTypes = step.requiredActionTypes ?? actionTypes
  const sourceRoleId = firstText(plan.sourceRoleId, hostRoleId, GENERAL_ROLE)
  return withoutAbsent<AssistantProposal>({
    ...identity,
    kind: 'workflow-plan',
    proposalId: plan.id,
    stepId: step.id,
    canonicalGoal,
    allowedActionTypes: actionTypes,
    expectedActionTypes: actionTypes,
    requiredActionTypes,
    requiresConfirmation: step.requiresConfirmation || step.risk !== 'low',
    risk: step.risk,
    hostRoleId: firstText(plan.hostRoleId, hostRoleId, sourceRoleId),
    sourceRoleId,
    status: workflowStepProposalStatus(plan, step, receipt, now),
    createdAt: plan.createdAt,
    updatedAt: receipt?.updatedAt ?? plan.updatedAt,
    expiresAt: plan.expiresAt,
  })
}

const isOpen = ({ status }: AssistantProposal) =>
  status === 'waiting-confirmation' || status === 'authorized' || status === 'executing'
/**
 * Lapsed proposals are never returned as active, yet they still take part in choosing between the
 * two.
 */
const hasLapsed = ({ status }: AssistantProposal) => status === 'cancelled' || status === 'expired'

/** Nothing while two open proposals speak of different steps: then nothing may be confirmed. */
export function resolveActiveProposal(
  ledger: AssistantTaskLedger | null | undefined,
  now = Date.now(),
  hostRoleId?: string,
): AssistantProposal | undefined {
  if (!ledger) return undefined
  const pending = projectPendingActionProposal(ledger, now, hostRoleId)
  const planned = projectWorkflowPlanProposal(ledger, now, hostRoleId)
  // Two undefined step ids do not count as shared, so a pending action without a parent step
  // conflicts with any open plan step.
  const sharesStep = pending?.stepId !== undefined && pending.stepId === planned?.stepId
  if (pending && planned && isOpen(pending) && isOpen(planned) && !sharesStep) return undefined

  // A settled plan step no longer competes, so a pending action that is itself blocked or verified
  // may still be shown beside it.
  const planIsSettled = planned?.status === 'verified' || planned?.status === 'blocked'
  const pendingCounts =
    pending && !hasLapsed(pending) && (isOpen(pending) || !planned || !pending.stepId || sharesStep || planIsSettled)
  // The plan takes over when the pending action has lapsed, or when it is closed and belongs to
  // another step than a plan step still in progress. For example, a pending action verified for
  // step s1 gives way to step s2 that waits for confirmation.
  const active = pendingCounts ? pending : (planned ?? pending)
  return active && !hasLapsed(active) ? active : undefined
}

/*
 * Takes a priced generation into the state and records the answer to it. An offer must match its
 * tool call, its plan, the confirmation shown and the spending policy before it is stored, either
 * awaiting the user or approved at once by the task's mode. A decision is accepted only from the
 * user, once, and for the confirmation that is still held. The state is written after the checks,
 * so a refusal leaves the operations as they were.
 */
import { clean as cleanConfirmation } from '#shared/assistant/formats/generation-confirmation.ts'
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import {
  assertGenerationAllowance,
  generationCharge,
  planAuthorization,
  policyFromDerived,
} from '../policy/execution-policy.ts'
import type { ExecutionPolicy, ExecutionPolicyV1 } from '../policy/types.ts'
import { confirmationSchema, generationReview } from './confirmation-review.ts'
import { assertEditApplied } from './edits.ts'
import { assertMediaOffer } from './media/intent.ts'
import { unquotedPlan } from './plan-identity.ts'
import { cleanMainGenerationPlan } from './plan-record.ts'
import { assertAllowed, enabled as hasLimits } from './spending/ledger.ts'
import { verifySource } from './submission/call-evidence.ts'
import { assertMainGenerationV2Offer } from './submission/submission-events.ts'
import type { GenerationEvent, GenerationOperation, GenerationReduction, MainGenerationState } from './types.ts'

// A generation with a price is offered once: to the user, or to the mode that he chose for the task.

type Event<Type extends GenerationEvent['type']> = Extract<GenerationEvent, { readonly type: Type }>
/**
 * Compares content through canonical JSON, so the order of keys does not matter.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/** An offer whose price has lapsed before anything began may be made again; what the user declined may not. */
export const mayReplace = ({ decision, stage, confirmation }: GenerationOperation, now: number): boolean =>
  !stage && (decision === null || (decision.decision === 'approve' && now >= confirmation.expiresAt))

function decisionOf(
  policy: ExecutionPolicy | null,
  charge: string,
  authorization: Event<'offered'>['authorization'],
  now: number,
  refuse: () => never,
): GenerationOperation['decision'] {
  // Without an authorization the offer waits for the user. One that is given but does not hold
  // refuses the whole offer; it is not turned into a question.
  if (authorization === undefined) return null
  const { source, policyDigest } = snapshotExact(authorization, ['source', 'policyDigest'])
  // The claim is worked out again from the present policy and this charge, and the digest ties it
  // to that very policy, so an approval made under earlier settings does not carry over.
  const isGiven =
    policy !== null &&
    source === 'task-mode' &&
    policy.policyDigest === policyDigest &&
    planAuthorization(policy, 'generation', charge) === 'task-mode'
  return isGiven ? { decision: 'approve', source: 'task-mode', policyDigest: policy.policyDigest, at: now } : refuse()
}

export function applyOffer(context: GenerationReduction<Event<'offered'>>, refuse: () => never): void {
  const { state, event, derived, kernel, now, live } = context
  live()
  // The exact check allows no other keys, so this one is listed only when the event has it.
  const optional = Object.hasOwn(event, 'authorization') ? ['authorization'] : []
  const fields = snapshotExact(event, [
    'type',
    'callId',
    'plan',
    'confirmation',
    ...optional,
  ]) as unknown as typeof event
  const { callId } = fields
  const plan = cleanMainGenerationPlan(fields.plan)
  const confirmation = cleanConfirmation(fields.confirmation)
  const { confirmationSummary: summary, source } = plan
  const { nodeTitle, modelTitle, specLabel, cost } = summary
  // What the user reads must be what the plan says, and for the same revision of the goal.
  const expected = { nodeTitle, modelTitle, specLabel, goalRevision: source.goalRevision }
  const shown = { nodeTitle: confirmation.nodeTitle, modelTitle: confirmation.modelTitle }
  const isShown = same(expected, {
    ...shown,
    specLabel: confirmation.specLabel,
    goalRevision: confirmation.goalRevision,
  })
  // The call must not have started, and the price must be known and equal on both sides. A
  // confirmation from 1000 to 2000 is good at 1000 and at 1999, but not at 2000.
  const isOwn =
    source.toolCallId === callId &&
    !kernel.toolCalls[callId]?.started &&
    cost.quoteKind !== 'unavailable' &&
    cost.costPoints === confirmation.costPoints &&
    confirmation.schema === confirmationSchema(plan) &&
    confirmation.createdAt <= now &&
    now < confirmation.expiresAt
  const hasReview = confirmation.review === undefined || same(confirmation.review, generationReview(plan))
  if (!isOwn || !isShown || !hasReview) refuse()
  // A call id holds one offer at a time. Another may take its place only under the conditions of
  // mayReplace.
  const earlier = state.operations[callId]
  if (earlier && !mayReplace(earlier, now)) refuse()
  if (plan.generationRun?.schema === 'main-generation-run-binding-v2') {
    assertMainGenerationV2Offer(state, plan, derived, now)
  } else if (plan.generationRun) assertMediaOffer(state, plan, derived, now)
  // The evidence is checked against the plan without its model binding, run and price, a form that
  // stays the same through every quote.
  verifySource({ derived, kernel, callId, plan: unquotedPlan(plan) })
  assertEditApplied(state as MainGenerationState, plan)
  const policy = policyFromDerived(derived)
  const charge = generationCharge(plan)
  // The offer being replaced is left out, or its charge would count beside the new one. If 30
  // points are offered again at 30, the allowance is asked for 30 and not 60.
  const { [callId]: _earlier, ...others } = state.operations
  if (hasLimits(policy)) assertAllowed(policy, state as MainGenerationState, plan)
  else assertGenerationAllowance(policy as ExecutionPolicyV1 | null, others, charge)
  const decision = decisionOf(policy, charge, fields.authorization, now, refuse)
  state.operations = { ...state.operations, [callId]: { plan, confirmation, decision } }
  // A replaced offer is kept at the end of this call's history, so the earlier price and decision
  // remain on record.
  if (!earlier) return
  const history = state.preparationHistory ?? {}
  const retired = [...(history[callId] ?? []), { operation: earlier }]
  state.preparationHistory = { ...history, [callId]: retired }
}

/**
 * Unlike an approval by the task's mode, a user's decision is stored without a source or policy
 * digest.
 */
export function applyDecision(context: GenerationReduction<Event<'decided'>>, refuse: () => never): void {
  const { state, event, derived, kernel, now, live } = context
  live()
  const keys = ['type', 'callId', 'confirmationId', 'decision', 'source'] as const
  const { callId, confirmationId, decision, source } = snapshotExact(event, keys) as unknown as typeof event
  const operation = state.operations[callId]
  if (!operation) return refuse()
  const { confirmation, plan, stage, decision: held } = operation
  // A decision cannot be changed, nor made once a stage exists, the goal has moved on or an
  // amendment names this confirmation. Only approval depends on the expiry: at 2000, an offer that
  // ends at 2000 can still be rejected.
  const isOpen =
    source === 'user' &&
    (decision === 'approve' || decision === 'reject') &&
    held === null &&
    !stage &&
    !kernel.toolCalls[callId]?.started &&
    confirmation.confirmationId === confirmationId &&
    plan.source.goalRevision === derived.record.goal.revision &&
    !state.amendments?.some((amendment) => amendment.confirmationId === confirmationId) &&
    (decision === 'reject' || now < confirmation.expiresAt)
  if (!isOpen) return refuse()
  state.operations = { ...state.operations, [callId]: { ...operation, decision: { decision, at: now } } }
}

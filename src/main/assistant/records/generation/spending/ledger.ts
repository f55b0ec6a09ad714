/*
 * Adds up what the approved and sent generations of one kind cost, and decides whether one more
 * fits. evaluate takes the kind's limit from the policy, with the user's amendments laid over it,
 * and the totals from ledger; assertAllowed turns its answer into a throw. Nothing here changes
 * the state, so pauses can be worked out again from the same facts.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import { points } from '#shared/assistant/model/v1/task-budget.ts'
import { codedError } from '#shared/kit/errors.ts'
import { type MicroPoints, pointsText } from '#shared/kit/points.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { KINDS, type MaterialLimits } from '#shared/settings/task-spending.ts'
import type { MaterialLimitPause } from '#shared/assistant/formats/material-limit-pause.ts'
import type { ExecutionPolicy, ExecutionPolicyV2 } from '../../policy/types.ts'
import type { MainGenerationPlan } from '../plan.ts'
import type { AnySubmissionState } from '../run-v2.ts'
import type { MaterialLedger } from '../spending.ts'
import type { MainGenerationState } from '../types.ts'

// What the generations of a task have cost, hold and may still cost, held against the limit of each kind.

type SpendingState = Pick<MainGenerationState, 'operations' | 'submissions' | 'spendingAmendments'>

function fail(reason: 'KIND_INVALID' | 'LEDGER_IDENTITY' | 'LIMIT_PAUSED'): never {
  throw codedError(`HARNESS_MATERIAL_${reason}`)
}

export const enabled = (policy: ExecutionPolicy | null): policy is ExecutionPolicyV2 =>
  policy?.schema === 'assistant-main-execution-policy-v2'

export function limits(
  { generationBudget }: ExecutionPolicyV2,
  { spendingAmendments = [] }: SpendingState,
): MaterialLimits {
  // For a repeated kind Object.fromEntries keeps the last pair, so the newest limit wins: image at
  // 500 and later at 900 gives 900. Other kinds keep the policy's limit.
  const changes = spendingAmendments.map(({ kind, limitPoints }) => [kind, limitPoints])
  return { ...generationBudget.limits, ...(Object.fromEntries(changes) as Partial<MaterialLimits>) }
}

/** What a task that may be at work can still cost; nothing for one that never began. */
function costOf({ status, quote }: AnySubmissionState): Readonly<Record<'spent' | 'held' | 'unresolved', MicroPoints>> {
  const billing = status?.billing
  // Without a billing report the outcome is unknown, so the whole charge limit of the quote
  // counts. Counting nothing would let further generations use points that this one may still
  // take.
  if (!billing) return { spent: 0n, held: 0n, unresolved: points(quote!.quote.userChargeLimitPoints) }
  const { chargedPoints, heldPoints, state } = billing
  const held = points(heldPoints)
  const isUnderReview = state === 'review_required'
  return {
    spent: chargedPoints === null ? 0n : points(chargedPoints),
    held: isUnderReview ? 0n : held,
    unresolved: isUnderReview ? held : 0n,
  }
}

/**
 * A refused create, or a stop acknowledged with no task, leaves nothing to pay for and is not
 * counted as a request either.
 */
const isSent = ({ dispatched, createRejection, stop }: AnySubmissionState): boolean =>
  dispatched && !createRejection && stop?.ack?.stopState !== 'no_task'

export function ledger(
  { operations, submissions }: SpendingState,
  kind: MediaKind,
  exceptCall?: string,
): MaterialLedger {
  if (!isOneOf(kind, KINDS)) fail('KIND_INVALID')
  const counted = new Map<string, string>()
  const sums = { spent: 0n, held: 0n, unresolved: 0n }
  for (const [callId, { plan, decision, mediaTransport }] of Object.entries(operations)) {
    const transport = (submissions?.[callId]?.submission ?? mediaTransport) as AnySubmissionState | undefined
    const isOfKind = callId !== exceptCall && plan.kind === kind && decision?.decision === 'approve'
    if (!isOfKind || !transport || !isSent(transport)) continue
    const { ack, prepared } = transport
    // Until a task is acknowledged, the client run id is its key. Operations that share a key are
    // one task and count once; a different request digest under the same key throws.
    const key = ack?.taskId ?? prepared.body.clientRunId
    const known = counted.get(key)
    if (known !== undefined) {
      if (known !== prepared.requestDigest) fail('LEDGER_IDENTITY')
      continue
    }
    counted.set(key, prepared.requestDigest)
    const cost = costOf(transport)
    for (const part of ['spent', 'held', 'unresolved'] as const) sums[part] += cost[part]
  }
  return {
    spentPoints: pointsText(sums.spent),
    heldPoints: pointsText(sums.held),
    unresolvedPoints: pointsText(sums.unresolved),
    requests: counted.size,
  }
}

export type Evaluation = Omit<
  MaterialLimitPause,
  'schema' | 'confirmationId' | 'goalRevision' | 'createdAt' | 'summary'
>

/** Why the next generation must wait; null when it fits. */
export function evaluate(
  policy: ExecutionPolicy | null,
  state: SpendingState,
  { kind, source, generationRun }: MainGenerationPlan,
): Evaluation | null {
  if (!enabled(policy) || !generationRun) return null
  const { toolCallId } = source
  // The plan's own call is left out, so a generation checked again is not counted both as
  // committed and as next.
  const { requests: _requests, ...money } = ledger(state, kind, toolCallId)
  const limitPoints = limits(policy, state)[kind]
  const nextChargePoints = generationRun.quote.quote.userChargeLimitPoints
  // Money is held against one kind, but the request count runs over all kinds.
  const requests = KINDS.reduce((sum, each) => sum + ledger(state, each, toolCallId).requests, 0)
  const requestLimit = policy.generationBudget.maxRequests
  const facts = { kind, limitPoints, ...money, requests, requestLimit, nextChargePoints }
  // Comes before the money check, so a limit lifted with "0" still leaves the request count in
  // force.
  if (requests >= requestLimit) return { ...facts, reason: 'request-limit' }
  const [limit, spent, next] = [limitPoints, money.spentPoints, nextChargePoints].map(points) as [
    bigint,
    bigint,
    bigint,
  ]
  // With a limit of 1000, 600 spent, 200 held and 100 unresolved, 900 is committed: a next charge
  // of 100 fits exactly, 101 does not. The reason is then next-exceeds-remaining, since the 600
  // spent is below the limit.
  const committed = spent + points(money.heldPoints) + points(money.unresolvedPoints)
  if (limitPoints === '0' || committed + next <= limit) return null
  return { ...facts, reason: spent >= limit ? 'limit-reached' : 'next-exceeds-remaining' }
}

export function assertAllowed(policy: ExecutionPolicy | null, state: SpendingState, plan: MainGenerationPlan): void {
  if (evaluate(policy, state, plan)) fail('LIMIT_PAUSED')
}

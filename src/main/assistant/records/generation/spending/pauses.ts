/*
 * Builds the pause for a generation over its limit, and folds two events into the draft state: one
 * records the pause, the other the user's new limit. applyPause accepts a stored pause only if
 * makePause gives the same one from the current state, so the event must be folded over the same
 * facts that it was made from. applyAmendment then fills the row's empty amendment, appends to the
 * list that the ledger reads, and marks the quote for renewal.
 */
import {
  clean as cleanPause,
  type MaterialLimitPause,
  SCHEMA,
  summary,
} from '#shared/assistant/formats/material-limit-pause.ts'
import { canonicalJson, digest, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { parseAmount } from '#shared/settings/task-spending.ts'
import { policyFromDerived } from '../../policy/execution-policy.ts'
import type { ExecutionPolicy } from '../../policy/types.ts'
import type { MainGenerationPlan } from '../plan.ts'
import { cleanMainGenerationPlan } from '../plan-record.ts'
import { verifySource } from '../submission/call-evidence.ts'
import * as quoteState from '../submission/quote-state.ts'
import { assertMainGenerationV2Offer } from '../submission/submission-events.ts'
import type { GenerationDraftState, GenerationEvent, GenerationReduction, MainGenerationState } from '../types.ts'
import { enabled, evaluate } from './ledger.ts'

// A generation that would pass a limit waits for the user, who can raise the limit or end the task.

function fail(): never {
  throw codedError('HARNESS_MATERIAL_PAUSE_INVALID')
}
const demand = (holds: unknown): void => (holds ? undefined : fail())

/** The same facts give the same pause; null when the generation fits. */
export function makePause(
  policy: ExecutionPolicy | null,
  state: Pick<MainGenerationState, 'operations' | 'submissions' | 'spendingAmendments'>,
  plan: MainGenerationPlan,
  createdAt: number,
): MaterialLimitPause | null {
  const money = evaluate(policy, state, plan)
  if (!money || !policy) return null
  const { policyDigest } = policy
  const revision = state.spendingAmendments?.length ?? 0
  // The time is left out of the key, so making the pause again later gives the same id. The number
  // of amendments is in it, so a pause made after an amendment gets a new id even when the money
  // is unchanged.
  const key = digest(SCHEMA, { policyDigest, planDigest: plan.planDigest, money, revision }).slice(0, 48)
  const pause = {
    schema: SCHEMA,
    confirmationId: `material-pause-${key}`,
    goalRevision: plan.source.goalRevision,
    ...money,
    createdAt,
  } as const
  return cleanPause({ ...pause, summary: summary(pause) })
}

type Event<Type extends GenerationEvent['type']> = Extract<GenerationEvent, { readonly type: Type }>
/**
 * Once a call has started or its operation has a stage, a pause or a new limit comes too late.
 */
const isFree = (
  { operations }: GenerationDraftState,
  { toolCalls }: GenerationReduction['kernel'],
  callId: string,
): boolean => !toolCalls[callId]?.started && !operations[callId]?.stage

export function applyPause({
  state,
  event,
  derived,
  kernel,
  now,
  live,
}: GenerationReduction<Event<'spending-paused'>>): void {
  live()
  const {
    callId,
    plan: given,
    pause: stored,
  } = snapshotExact(event, ['type', 'callId', 'plan', 'pause']) as typeof event
  const policy = policyFromDerived(derived)
  const plan = cleanMainGenerationPlan(given)
  demand(enabled(policy) && plan.source.toolCallId === callId && isFree(state, kernel, callId))
  assertMainGenerationV2Offer(state, plan, derived, now)
  verifySource({ derived, kernel, callId, plan: state.submissions![callId]!.intent.plan })
  const pause = cleanPause(stored)
  // The time cannot be worked out again, so it is taken from the stored pause and only bounded by
  // now below. Every other field of the pause must match.
  const expected = makePause(policy, state as MainGenerationState, plan, pause.createdAt)
  const isNew = !state.spendingPauses?.[pause.confirmationId]
  demand(pause.createdAt <= now && isNew && canonicalJson(expected) === canonicalJson(pause))
  const row = { callId, planDigest: plan.planDigest, pause, amendment: null }
  state.spendingPauses = { ...state.spendingPauses, [pause.confirmationId]: row }
}

export function applyAmendment({
  state,
  event,
  derived,
  kernel,
  now,
  live,
}: GenerationReduction<Event<'spending-amended'>>): void {
  live()
  const keys = ['type', 'pauseId', 'limitPoints', 'source'] as const
  const { pauseId, limitPoints, source } = snapshotExact(event, keys) as typeof event
  const row = state.spendingPauses?.[pauseId]
  if (!row) return fail()
  const { callId, pause, amendment: earlier } = row
  // A new limit changes points only, so it cannot answer a pause for the request count. The amount
  // must already be in the form that parseAmount returns; text that it refuses by throwing becomes
  // null and does not match.
  const isOpen =
    source === 'user' &&
    !earlier &&
    pause.reason !== 'request-limit' &&
    isFree(state, kernel, callId) &&
    pause.goalRevision === derived.record.goal.revision &&
    orNull(() => parseAmount(limitPoints)) === limitPoints
  demand(isOpen)
  const amendment = { pauseId, kind: pause.kind, limitPoints, source, at: now }
  state.spendingAmendments = [...(state.spendingAmendments ?? []), amendment]
  state.spendingPauses = { ...state.spendingPauses, [pauseId]: { ...row, amendment } }
  // The call goes on from the submission it already has, moved on to need a fresh quote.
  const submission = state.submissions?.[callId] ?? fail()
  const refresh = { type: 'quote-refresh-required' }
  const renewed = quoteState.advance(submission.submission, refresh, { now, guard: () => true })
  state.submissions = { ...state.submissions, [callId]: { ...submission, submission: renewed } }
}

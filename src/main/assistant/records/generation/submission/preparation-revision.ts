/*
 * Lets a refused request be replaced by a new one under the same call, in two journalled steps.
 * The first records the refusal; the second takes a renewed intent, once a stop has been answered
 * with proof that the old request made no task. The row is replaced as a whole, and the old intent
 * and submission move into its history.
 */
import { exact, fail } from '#shared/models/protocols/run-v2/core.ts'
import { cleanCreateRejection, type ErrorReply } from '#shared/models/protocols/run-v2/error-replies.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { type PreparedRequest, sameJson } from '#main/generation/records/run-v2/request.ts'
import type { SubmissionRow } from '../run-v2.ts'
import type { ReductionFacts } from '../types.ts'
import { MAX_REVISION } from './binding.ts'
import { cleanIntent } from './intent.ts'
import { assertNewIntent } from './intent-evidence.ts'
import { initial } from './quote-state.ts'

// A request that the service refused may be made again with new terms, once it has promised that the refused one can
// never become a task.

export const REPEATABLE = ['GENERATION_CAPABILITY_STALE', 'GENERATION_CHARGE_LIMIT_EXCEEDED'] as const

/**
 * The rejection must be valid for this very request, and its code must be one of the two that new
 * terms can cure.
 */
export function cleanRefusal(value: unknown, prepared: PreparedRequest): ErrorReply {
  const error = cleanCreateRejection(value, prepared)
  return isOneOf(error.code, REPEATABLE) ? error : fail('PREPARATION_REVISION')
}

/**
 * True just when a refusal is on record, nothing was dispatched or acknowledged, and the stop's
 * answer both bars creation and names no task. A stop still without an answer gives false.
 */
export function fenced({ reprepare, submission }: SubmissionRow): boolean {
  const { dispatched, ack, stop } = submission
  const answer = stop?.ack
  const isBarred = answer?.creationFenced === true && answer.taskId === null && answer.stopState === 'no_task'
  return !!reprepare && !dispatched && !ack && isBarred
}

export function applyRevision(context: ReductionFacts, callId: string, event: unknown): void {
  const { state, kernel, now, live } = context
  live()
  const previous = state.submissions?.[callId]
  const isOpen =
    previous &&
    !state.operations[callId] &&
    !previous.submission.dispatched &&
    !previous.submission.ack &&
    !kernel.toolCalls[callId]?.started
  if (!isOpen) return fail('PREPARATION_REVISION')
  const { intent, submission, reprepare, history = [] } = previous
  // A first intent has no revision and counts as 0, so its replacement must carry 1 and the next
  // one 2. At MAX_REVISION no further refusal can be recorded.
  const revision = intent.preparationRevision ?? 0
  const { type } = event as { readonly type: string }
  if (type === 'reprepare-requested') {
    const { error } = exact(event, ['type', 'error'])
    if (reprepare || revision >= MAX_REVISION) fail('PREPARATION_REVISION')
    const requested = { error: cleanRefusal(error, submission.prepared), requestedAt: now }
    state.submissions = { ...state.submissions, [callId]: { ...previous, reprepare: requested } }
    return
  }
  const next = exact(event, ['type', 'intent']).intent
  if (type !== 'reprepared' || !fenced(previous)) fail('PREPARATION_FENCE_UNCONFIRMED')
  const renewed = cleanIntent(next)
  const isSame =
    renewed.preparationRevision === revision + 1 &&
    (['plan', 'modelBinding', 'accountDigest'] as const).every((key) => sameJson(renewed[key], intent[key]))
  if (!isSame) fail('INTENT_CHANGED')
  assertNewIntent(context, callId, renewed)
  const retired = { intent, submission, ...(reprepare && { reprepare }), retiredAt: now }
  // The new row has no reprepare, so a later refusal of the renewed request can be recorded in its
  // turn.
  const row: SubmissionRow = { intent: renewed, submission: initial(renewed), history: [...history, retired] }
  state.submissions = { ...state.submissions, [callId]: row }
}

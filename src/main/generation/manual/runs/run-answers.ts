/*
 * Holds the failure answers that a manual run gives its page when there is no result to deliver.
 * Attempts with nothing left to follow get a frozen constant, while answers about a known or
 * possible task are built around its id. The disposition separates the two outcomes for the page:
 * an attempt that has ended, or one that it can still take up again.
 */
import type { NodeExecutionFailure } from '#shared/generation/requests/answers.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import type { UnresolvedOutcome } from '../../records/run-v2/outcomes.ts'
import { OUTCOME_UNKNOWN } from '../../delivery/runs/public-failures.ts'

// A page forgets an attempt only for "terminal" or, before any recovery, for `upstreamCalled` false.

export const NOT_SUBMITTED: NodeExecutionFailure = Object.freeze({
  ok: false,
  errorCode: 'CLIENT_GENERATION_NOT_SUBMITTED',
  error: '本次生成没有提交，未扣除点数。请重新生成。',
  taskDisposition: 'terminal',
})

export const ATTEMPT_NOT_FOUND: NodeExecutionFailure = Object.freeze({
  ok: false,
  errorCode: 'MANUAL_GENERATION_TARGET_CHANGED',
  error: '这张画布中找不到原任务的记录，请核对账单后重新生成。',
  taskDisposition: 'terminal',
})

export function taskLost(taskId: string | undefined): NodeExecutionFailure {
  const error = '云端已找不到原任务，请核对账单后重新生成。'
  return withoutAbsent({
    ok: false,
    errorCode: 'CLIENT_GENERATION_TERMINAL',
    error,
    taskId,
    taskDisposition: 'terminal',
  })
}

export function unresolvedAnswer(outcome: UnresolvedOutcome): NodeExecutionFailure {
  const { taskId, failureMessage } = outcome
  if (outcome.status === 'terminal') {
    // A run that succeeded still answers with a failure here, because its result can no longer be
    // handed over; the separate code tells that apart from a run that ended without one.
    const errorCode =
      outcome.state === 'succeeded' ? 'CLIENT_GENERATION_RESULT_UNAVAILABLE' : 'CLIENT_GENERATION_TERMINAL'
    const error = failureMessage ?? '原生成任务已结束，没有可用结果。'
    return { ok: false, errorCode, error, taskId, taskDisposition: 'terminal' }
  }
  // Whatever is not terminal stays recoverable. For example, status "unconfirmed" without a
  // message gives OUTCOME_UNKNOWN and the default text.
  return withoutAbsent({
    ok: false,
    errorCode: outcome.status === 'result-pending' ? 'CLIENT_GENERATION_RESULT_PENDING' : OUTCOME_UNKNOWN,
    error: failureMessage ?? '原结果尚未确认，请接回本次任务。',
    taskId,
    taskDisposition: 'recoverable',
  })
}

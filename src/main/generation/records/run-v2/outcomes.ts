import { generationFailureMessage, knownGenerationFailureCopy } from '#shared/models/failure-copy.ts'
import type { RunState } from '#shared/models/protocols/run-v2/core.ts'
import type { ExecutionObservation } from '#shared/models/protocols/run-v2/replies.ts'
import type { SubmissionState } from './submission-state.ts'

// What a submission state says about its run.

export type UnresolvedOutcome =
  | { readonly status: 'terminal'; readonly state: RunState; readonly taskId: string; readonly failureMessage?: string }
  | {
      readonly status: 'result-pending'
      readonly state: 'succeeded'
      readonly taskId: string
      readonly failureMessage: string
    }
  | { readonly status: 'unconfirmed'; readonly taskId?: string; readonly failureMessage?: string }

export type RunOutcome<Value> =
  | UnresolvedOutcome
  | { readonly status: 'not-submitted'; readonly failureMessage?: string }
  | { readonly status: 'materialized'; readonly taskId: string; readonly value: Value }

/** There is no task, and there never will be one. */
export function isClosedWithoutTask({ dispatched, createRejection, stop }: SubmissionState): boolean {
  return !dispatched || createRejection !== null || stop?.ack?.stopState === 'no_task'
}

export const rejectionMessage = ({ createRejection }: SubmissionState): string | undefined =>
  knownGenerationFailureCopy(createRejection?.code)?.message

function isResultGone({ status, resultReadFailure }: SubmissionState): boolean {
  return status?.state === 'succeeded' && (!status.resultReady || resultReadFailure !== undefined)
}

/** The service has said its last word on the task, and there is no result to fetch. */
export const hasEndedWithoutResult = ({ taskLost, status }: SubmissionState): boolean =>
  taskLost === true || status?.state === 'failed' || status?.state === 'canceled'

/** It never grants spending: a new attempt is a new run, with its own quote and approval. */
export function canStartNewAttempt(
  state: SubmissionState,
  executionObservation?: ExecutionObservation | null,
): boolean {
  return (
    hasEndedWithoutResult(state) || executionObservation?.execution.canStartNewAttempt === true || isResultGone(state)
  )
}

/** The answer for a run that was not materialized now. */
export function unresolvedOutcome(state: SubmissionState): UnresolvedOutcome {
  const { ack, status, resultReadFailure } = state
  if (status?.state !== 'succeeded') return { status: 'unconfirmed', ...(ack && { taskId: ack.taskId }) }
  const task = { state: status.state, taskId: status.taskId }
  if (!isResultGone(state)) {
    return {
      status: 'result-pending',
      ...task,
      failureMessage: generationFailureMessage('LOCAL_GENERATION_RESULT_FAILED'),
    }
  }
  const code =
    resultReadFailure === 'GENERATION_RUN_NOT_FOUND' ? 'GENERATION_RESULT_UNAVAILABLE' : 'GENERATION_RESULT_EXPIRED'
  return { status: 'terminal', ...task, failureMessage: generationFailureMessage(code) }
}

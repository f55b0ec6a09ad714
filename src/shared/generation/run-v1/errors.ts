/*
 * Checks an error reply of the run service before its content is relied on. `cleanError` goes from
 * the shape and HTTP status to the identity of the run and task, and last to whether the code
 * agrees with the state and retry fields. `cleanCreateRejection` builds on it with stricter
 * demands. A check that does not hold ends in `fail`.
 */
import { asRecord, isOneOf } from '../../values.ts'
import { type ErrorReply, type ExpectedReply, RETRY_DELAYS } from '../run-v2/error-replies.ts'
import { clone, exact, fail, id, oneOf, PROTOCOL } from './core.ts'
import type { MediaRunPrepared } from './request.ts'

export const ERROR_KEYS = [
  'ok',
  'protocol',
  'clientRunId',
  'code',
  'requestState',
  'taskId',
  'retryable',
  'retryAfterMs',
] as const
export const REQUEST_STATES = ['not_created', 'existing', 'unknown'] as const

/** Each code of the service with the one status with which it may arrive. */
export const ERROR_HTTP = Object.freeze({
  GENERATION_RUN_INPUT_INVALID: 400,
  AUTH_REQUIRED: 401,
  ACCESS_DENIED: 403,
  GENERATION_CHARGE_LIMIT_EXCEEDED: 403,
  GENERATION_RUN_NOT_FOUND: 404,
  MODEL_TASK_NOT_FOUND: 404,
  GENERATION_RUN_CONFLICT: 409,
  GENERATION_RUN_ALREADY_CREATED: 409,
  GENERATION_RUN_CLOSED: 409,
  GENERATION_QUOTE_STALE: 409,
  GENERATION_CAPABILITY_STALE: 409,
  GENERATION_QUOTE_UNAVAILABLE: 409,
  MODEL_TASK_CLOSED: 409,
  MODEL_TASK_FUNDING_REVIEW_REQUIRED: 409,
  GENERATION_RUN_EXPIRED: 410,
  GENERATION_RESULT_EXPIRED: 410,
  GENERATION_RESULT_NOT_READY: 202,
  RATE_LIMITED: 429,
  GENERATION_RUN_UNAVAILABLE: 503,
})

type MediaRunErrorCode = keyof typeof ERROR_HTTP

/**
 * Codes left out here, such as GENERATION_RUN_UNAVAILABLE or RATE_LIMITED, cannot serve as proof
 * that no task was made, even when the reply is otherwise valid.
 */
const CREATE_REJECTIONS: readonly MediaRunErrorCode[] = [
  'GENERATION_RUN_INPUT_INVALID',
  'GENERATION_CHARGE_LIMIT_EXCEEDED',
  'GENERATION_RUN_CLOSED',
  'GENERATION_QUOTE_STALE',
  'GENERATION_CAPABILITY_STALE',
  'GENERATION_QUOTE_UNAVAILABLE',
  'MODEL_TASK_NOT_FOUND',
  'MODEL_TASK_CLOSED',
  'MODEL_TASK_FUNDING_REVIEW_REQUIRED',
]

export interface MediaRunError extends Omit<ErrorReply, 'protocol' | 'code'> {
  readonly protocol: typeof PROTOCOL
  readonly code: MediaRunErrorCode
}

/**
 * 'RATE_LIMITED' passes with 429 and fails with 503. Only own keys count, so a text such as
 * 'constructor' is never looked up on the prototype.
 */
export function arrivesWith(statuses: Readonly<Record<string, number>>, code: unknown, httpStatus: number): boolean {
  return typeof code === 'string' && Object.hasOwn(statuses, code) && statuses[code] === httpStatus
}

function fitsItsCode(
  { code, clientRunId, requestState, retryable, retryAfterMs }: MediaRunError,
  expected: ExpectedReply,
): boolean {
  // The retry fields carry no freedom: `retryable` is true exactly for the codes with a delay in
  // the table, and the delay must equal that entry, or null without one.
  if (retryable !== code in RETRY_DELAYS || retryAfterMs !== (RETRY_DELAYS[code] ?? null)) return false
  // These replies must not name the run or claim a state. A run that is not found belongs here
  // only when a task id was expected.
  const tellsNothing =
    isOneOf(code, ['AUTH_REQUIRED', 'ACCESS_DENIED']) || (code === 'GENERATION_RUN_NOT_FOUND' && !!expected.taskId)
  if (tellsNothing) return clientRunId === null && requestState === 'unknown'
  // Both of these codes presuppose a task, so any state other than 'existing' contradicts them.
  return (
    requestState === 'existing' || !isOneOf(code, ['GENERATION_RUN_ALREADY_CREATED', 'GENERATION_RESULT_NOT_READY'])
  )
}

export function cleanError(value: unknown, expected: ExpectedReply): MediaRunError {
  const reply = exact(clone(value), ERROR_KEYS)
  const hasItsStatus = arrivesWith(ERROR_HTTP, reply.code, expected.httpStatus)
  if (reply.ok !== false || reply.protocol !== PROTOCOL || !hasItsStatus) fail('ERROR_RESPONSE')
  const exists = oneOf(reply.requestState, REQUEST_STATES) === 'existing'
  // Null is accepted here, since some codes must arrive without a run id; `fitsItsCode` settles
  // which ones must.
  if (!isOneOf(reply.clientRunId, [null, expected.clientRunId])) fail('IDENTITY')
  // An existing request must carry the expected task id or, if none was expected, one that passes
  // `id`. In the other two states it must be null.
  if (reply.taskId !== (exists ? (expected.taskId ?? id(reply.taskId)) : null)) fail('IDENTITY')
  const error = reply as MediaRunError
  return fitsItsCode(error, expected) ? error : fail('ERROR_RESPONSE')
}

/** Only a reply that passes proves that the create made no task. It needs no response, so a stored one can be checked. */
export function cleanCreateRejection(value: unknown, { body: { clientRunId } }: MediaRunPrepared): MediaRunError {
  const { code } = asRecord(value)
  // The code is checked first because it selects the status for the next step. That status comes
  // from the table, so the status check holds by construction.
  if (!isOneOf(code, CREATE_REJECTIONS)) return fail('CREATE_REJECTION')
  const error = cleanError(value, { httpStatus: ERROR_HTTP[code], clientRunId })
  // `cleanError` lets a null run id through, but a rejection must name this very run.
  return error.clientRunId === clientRunId && error.requestState === 'not_created' ? error : fail('CREATE_REJECTION')
}

/*
 * Checks an error reply of the image-run service before anything acts on it. The reply must have a
 * code that suits the HTTP status and version, belong to the run that was asked about, and carry
 * retry hints that fit its code.
 */
import { isOneOf } from '#shared/kit/values.ts'
import { arrivesWith, ERROR_KEYS, type ExpectedReply, REQUEST_STATES, type RunErrorReply } from '../run-errors.ts'
import { fail, type ImageCore, type ImageRunProtocol } from './core.ts'

const NOT_READY_DELAY_MS = 1000

const COMMON_HTTP = {
  IMAGE_RUN_INPUT_INVALID: 400,
  IMAGE_RUN_CONFLICT: 409,
  IMAGE_RUN_ALREADY_CREATED: 409,
  IMAGE_RUN_CLOSED: 409,
  IMAGE_RUN_NOT_FOUND: 404,
  IMAGE_QUOTE_STALE: 409,
  IMAGE_CAPABILITY_STALE: 409,
  IMAGE_CHARGE_LIMIT_EXCEEDED: 403,
  IMAGE_RUN_UNAVAILABLE: 503,
  IMAGE_RUN_EXPIRED: 410,
  IMAGE_RESULT_NOT_READY: 202,
  IMAGE_RESULT_EXPIRED: 410,
  AUTH_REQUIRED: 401,
  ACCESS_DENIED: 403,
  RATE_LIMITED: 429,
}

/** The codes about model tasks exist only in the funded version. */
const ERROR_HTTP = {
  ...COMMON_HTTP,
  MODEL_TASK_NOT_FOUND: 404,
  MODEL_TASK_CLOSED: 409,
  MODEL_TASK_FUNDING_REVIEW_REQUIRED: 409,
}

export type ImageRunError = RunErrorReply<ImageRunProtocol, keyof typeof ERROR_HTTP>

/** Codes without a rule here are retryable or not, as the service says. */
function fitsItsCode(
  { code, clientRunId, requestState, retryable, retryAfterMs }: ImageRunError,
  expected: ExpectedReply,
): boolean {
  // Final means that the caller has nothing to wait for: not retryable, and no delay given.
  const isFinal = !retryable && retryAfterMs === null
  if (isOneOf(code, ['AUTH_REQUIRED', 'ACCESS_DENIED']) || (code === 'IMAGE_RUN_NOT_FOUND' && expected.taskId)) {
    // Such a reply may not reveal anything about the run, so it names neither the client's id nor
    // a known state. A missing run falls under this rule only when the caller asked by task id.
    return isFinal && clientRunId === null && requestState === 'unknown'
  }
  if (code === 'IMAGE_RESULT_NOT_READY')
    return requestState === 'existing' && retryable && retryAfterMs === NOT_READY_DELAY_MS
  // The two expired codes must be final, as waiting cannot bring the run back; other codes pass
  // either way.
  return isFinal || !isOneOf(code, ['IMAGE_RESULT_EXPIRED', 'IMAGE_RUN_EXPIRED'])
}

export function cleanError(core: ImageCore, value: unknown, expected: ExpectedReply): ImageRunError {
  const reply = core.exact(core.clone(value), ERROR_KEYS)
  const hasItsStatus = arrivesWith(core.isFunded ? ERROR_HTTP : COMMON_HTTP, reply.code, expected.httpStatus)
  const isWellFormed = isOneOf(reply.requestState, REQUEST_STATES) && typeof reply.retryable === 'boolean'
  if (reply.ok !== false || reply.protocol !== core.PROTOCOL || !hasItsStatus || !isWellFormed) fail('RESPONSE')
  // Null is accepted because a reply may leave the run unnamed.
  if (!isOneOf(reply.clientRunId, [null, expected.clientRunId])) fail('IDENTITY')
  if (reply.retryAfterMs !== null) core.integer(reply.retryAfterMs)
  const namedTask = reply.requestState === 'existing' ? core.id(reply.taskId) : null
  // An existing request must name its task, and another state must have null. With a reply of t1,
  // an expected t1 or no expectation passes, while an expected t2 fails.
  if (reply.taskId !== (namedTask && (expected.taskId ?? namedTask))) fail('IDENTITY')
  const error = reply as ImageRunError
  return fitsItsCode(error, expected) ? error : fail('RESPONSE')
}

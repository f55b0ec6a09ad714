/*
 * Decides which refusals and failure details from the service are accepted. cleanError ties a
 * reply to its HTTP status, its run and the rules of its code; cleanCreateRejection builds on it
 * and admits only codes that refuse a create. cleanFailureDetail reads a separate protocol and
 * holds the answer against a status that is already known. The HTTP table supplies the pairs of
 * code and status for all three.
 */
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import {
  arrivesWith,
  ERROR_KEYS,
  type ExpectedReply,
  GENERATION_CREATE_REJECTIONS,
  GENERATION_HTTP,
  hasTaskIfItsCodeSaysSo,
  REQUEST_STATES,
  retriesAsItsCode,
  type RunErrorReply,
} from '../run-errors.ts'
import { clone, exact, fail, id, integer, oneOf, PROTOCOL, STATES, type RunState } from './core.ts'

/** The codes that this protocol adds; each is a definite refusal of a create. */
const ADDED_HTTP = {
  GENERATION_INPUT_LIMIT_EXCEEDED: 400,
  GENERATION_REFERENCE_UNAVAILABLE: 404,
  GENERATION_REFERENCE_REUPLOAD_REQUIRED: 409,
  GENERATION_REFERENCE_MISMATCH: 409,
  GENERATION_PROFILE_UNSUPPORTED: 409,
  MJ_ACTION_SOURCE_EXPIRED: 410,
  MJ_ACTION_DISCOVERY_STALE: 409,
  MJ_ACTION_UNAVAILABLE: 409,
} as const

/** Each code of the service with the one status with which it may arrive. */
export const HTTP = Object.freeze({ ...GENERATION_HTTP, ...ADDED_HTTP })

export type ServiceErrorCode = keyof typeof HTTP

/**
 * Each added code counts as a create refusal without further listing, so a new entry in ADDED_HTTP
 * also widens what cleanCreateRejection accepts.
 */
const CREATE_REJECTIONS = [...GENERATION_CREATE_REJECTIONS, ...Object.keys(ADDED_HTTP)] as readonly ServiceErrorCode[]

/** The codes with which a failure detail or an observation may be refused. */
export const READ_REFUSALS = Object.freeze([
  'AUTH_REQUIRED',
  'ACCESS_DENIED',
  'GENERATION_RUN_INPUT_INVALID',
  'GENERATION_RUN_NOT_FOUND',
  'GENERATION_RUN_EXPIRED',
  'GENERATION_RUN_UNAVAILABLE',
  'RATE_LIMITED',
] as const)

export const REASON_CODES = Object.freeze([
  'CONTENT_POLICY_VIOLATION',
  'INVALID_GENERATION_INPUT',
  'GENERATION_SERVICE_UNAVAILABLE',
  'FAILURE_REASON_UNAVAILABLE',
  'GENERATION_OUTCOME_UNKNOWN',
  'GENERATION_CANCELED',
] as const)

export const FAILURE_DETAIL_PROTOCOL = 'generation-failure-v1'

export type ReasonCode = (typeof REASON_CODES)[number]

export type ErrorReply = RunErrorReply<typeof PROTOCOL, ServiceErrorCode>

/** Information for the user only: it never changes a submission, releases points or allows a new create. */
export interface FailureDetail {
  readonly ok: true
  readonly protocol: typeof FAILURE_DETAIL_PROTOCOL
  readonly taskId: string
  readonly state: RunState
  readonly revision: number
  readonly reasonCode: ReasonCode | null
}

/**
 * Object.hasOwn keeps inherited names such as 'toString' from passing as codes.
 */
export const isServiceErrorCode = (value: unknown): value is ServiceErrorCode =>
  typeof value === 'string' && Object.hasOwn(HTTP, value)

/**
 * A reply without a run id may only say 'unknown' and name no task. Otherwise the run must be the
 * expected one, and a task id must be present exactly when the state is 'existing'. If the caller
 * expects no particular task, the id is compared with itself, so whichever one the reply names
 * will do.
 */
function identitiesAgree({ requestState, clientRunId, taskId }: ErrorReply, expected: ExpectedReply): boolean {
  if (clientRunId === null) return requestState === 'unknown' && taskId === null
  if (clientRunId !== expected.clientRunId) return false
  return requestState === 'existing' ? taskId !== null && taskId === (expected.taskId ?? taskId) : taskId === null
}

function fitsItsCode(reply: ErrorReply): boolean {
  // These two codes are valid only without a run id, which identitiesAgree in turn limits to the
  // 'unknown' state.
  if (isOneOf(reply.code, ['AUTH_REQUIRED', 'ACCESS_DENIED']) && reply.clientRunId !== null) return false
  return retriesAsItsCode(reply) && hasTaskIfItsCodeSaysSo(reply)
}

export function cleanError(value: unknown, expected: ExpectedReply): ErrorReply {
  const record = exact(clone(value), ERROR_KEYS)
  const hasItsStatus = arrivesWith(HTTP, record.code, expected.httpStatus)
  if (record.ok !== false || record.protocol !== PROTOCOL || !hasItsStatus) fail('ERROR_RESPONSE')
  oneOf(record.requestState, REQUEST_STATES)
  // Null passes at this point; whether it suits the request state is settled by identitiesAgree.
  for (const identity of [record.clientRunId, record.taskId]) if (identity !== null) id(identity)
  const reply = record as ErrorReply
  if (!identitiesAgree(reply, expected)) fail('IDENTITY')
  return fitsItsCode(reply) ? reply : fail('ERROR_RESPONSE')
}

/** Only a reply that passes proves that the create was not carried out; every other outcome stays uncertain. */
export function cleanCreateRejection(
  value: unknown,
  prepared: { readonly body: { readonly clientRunId: string } },
): ErrorReply {
  // The code is read ahead of the full check because it selects the status that cleanError is to
  // expect.
  const { code } = asRecord(value)
  if (!isOneOf(code, CREATE_REJECTIONS)) return fail('CREATE_REJECTION')
  // Since the expected status comes from the code itself, it is the run id, the shape and the
  // rules of the code that decide here.
  const reply = cleanError(value, { httpStatus: HTTP[code], clientRunId: prepared.body.clientRunId })
  return reply.requestState === 'not_created' ? reply : fail('CREATE_REJECTION')
}

/**
 * States other than these three must come with a null reason, and these three with a real one. An
 * unknown outcome belongs to 'review_required' alone and GENERATION_CANCELED to 'canceled' alone,
 * but a canceled run may also carry a general reason such as CONTENT_POLICY_VIOLATION.
 */
function reasonFitsState(reason: unknown, state: RunState): boolean {
  if (!isOneOf(state, ['failed', 'canceled', 'review_required'])) return reason === null
  if (reason === 'GENERATION_OUTCOME_UNKNOWN') return state === 'review_required'
  return reason === 'GENERATION_CANCELED' ? state === 'canceled' : isOneOf(reason, REASON_CODES)
}

/** Null when the service refuses to give a detail. */
export function cleanFailureDetail(
  value: unknown,
  {
    httpStatus,
    status,
  }: { readonly httpStatus: number; readonly status: Pick<FailureDetail, 'taskId' | 'state' | 'revision'> },
): FailureDetail | null {
  const reply = asRecord(clone(value))
  if (reply.ok === false) {
    const isRefusal = isOneOf(reply.code, READ_REFUSALS) && HTTP[reply.code] === httpStatus
    // ok, protocol and code are each tested by name, so a count of three keys leaves no room for
    // an extra one.
    const isExact = Object.keys(reply).length === 3 && reply.protocol === FAILURE_DETAIL_PROTOCOL
    return isRefusal && isExact ? null : fail('FAILURE_DETAIL')
  }
  const detail = exact(reply, ['ok', 'protocol', 'taskId', 'state', 'revision', 'reasonCode'])
  const isSuccess = httpStatus === 200 && detail.ok === true && detail.protocol === FAILURE_DETAIL_PROTOCOL
  const isOfThisRun = detail.taskId === status.taskId && detail.state === status.state && isOneOf(detail.state, STATES)
  if (!isSuccess || !isOfThisRun) fail('FAILURE_DETAIL')
  // The detail may be newer than the known status but not older: with revision 3 known, 3 and 4
  // pass and 2 fails.
  if (integer(detail.revision, 1) < integer(status.revision, 1)) fail('FAILURE_DETAIL')
  return reasonFitsState(detail.reasonCode, status.state) ? (detail as FailureDetail) : fail('FAILURE_DETAIL')
}

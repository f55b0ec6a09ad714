/*
 * Decides whether an error reply can be believed before anyone acts on it. `cleanError` checks
 * shape, status and identity, then lets `fitsItsCode` compare the remaining fields with the code.
 * `cleanCreateRejection` builds on it and demands more.
 */
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import {
  arrivesWith,
  ERROR_KEYS,
  type ExpectedReply,
  GENERATION_CREATE_REJECTIONS,
  GENERATION_HTTP,
  type GenerationErrorCode,
  hasTaskIfItsCodeSaysSo,
  REQUEST_STATES,
  retriesAsItsCode,
  type RunErrorReply,
} from '../run-errors.ts'
import { clone, exact, fail, id, oneOf, PROTOCOL } from './core.ts'
import type { MediaRunPrepared } from './request.ts'

export type MediaRunError = RunErrorReply<typeof PROTOCOL, GenerationErrorCode>

function fitsItsCode(error: MediaRunError, expected: ExpectedReply): boolean {
  const { code, clientRunId, requestState } = error
  if (!retriesAsItsCode(error)) return false
  // A refusal of access, or a not-found answer about a named task, must not reveal the run: it has
  // to carry a null `clientRunId` and the state `unknown`.
  const tellsNothing =
    isOneOf(code, ['AUTH_REQUIRED', 'ACCESS_DENIED']) || (code === 'GENERATION_RUN_NOT_FOUND' && !!expected.taskId)
  return tellsNothing ? clientRunId === null && requestState === 'unknown' : hasTaskIfItsCodeSaysSo(error)
}

export function cleanError(value: unknown, expected: ExpectedReply): MediaRunError {
  const reply = exact(clone(value), ERROR_KEYS)
  const hasItsStatus = arrivesWith(GENERATION_HTTP, reply.code, expected.httpStatus)
  if (reply.ok !== false || reply.protocol !== PROTOCOL || !hasItsStatus) fail('ERROR_RESPONSE')
  const exists = oneOf(reply.requestState, REQUEST_STATES) === 'existing'
  if (!isOneOf(reply.clientRunId, [null, expected.clientRunId])) fail('IDENTITY')
  // An existing task must be the expected one or, if none is known yet, have a valid id. In the
  // other states `taskId` must be null.
  if (reply.taskId !== (exists ? (expected.taskId ?? id(reply.taskId)) : null)) fail('IDENTITY')
  const error = reply as MediaRunError
  return fitsItsCode(error, expected) ? error : fail('ERROR_RESPONSE')
}

/** Only a reply that passes proves that the create made no task. It needs no response, so a stored one can be checked. */
export function cleanCreateRejection(value: unknown, { body: { clientRunId } }: MediaRunPrepared): MediaRunError {
  const { code } = asRecord(value)
  if (!isOneOf(code, GENERATION_CREATE_REJECTIONS)) return fail('CREATE_REJECTION')
  const error = cleanError(value, { httpStatus: GENERATION_HTTP[code], clientRunId })
  // `cleanError` also accepts a null `clientRunId` and the state `unknown`, but neither proves
  // that this run made no task.
  return error.clientRunId === clientRunId && error.requestState === 'not_created' ? error : fail('CREATE_REJECTION')
}

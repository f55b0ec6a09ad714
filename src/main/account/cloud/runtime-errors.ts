/*
 * Translates between the service's loosely shaped failure replies and typed errors.
 * `cloudRuntimeErrorFromPayload` builds an `Error` from a reply, and `normalizeErrorValue` reads
 * such an error, a raw reply or a bare text back into the same facts. Both use one reader for code
 * and message and one for the retry and concurrency fields. Values from outside are checked on the
 * way: an invalid one is left out and never makes the reading fail.
 */
import type { AdmissionFields, ConcurrencySnapshot, RunOutcomeFields } from '#shared/generation/requests/answers.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { firstText, asRecord, finiteOr, isOneOf, isRecord, trimmedText, withoutAbsent } from '#shared/kit/values.ts'

export const GENERIC_RUN_FAILURE = 'Nimbrel运行失败，请稍后重试。'

/**
 * Waits in seconds are lowered to this limit; waits in milliseconds above the same span are
 * dropped instead.
 */
const MAX_RETRY_AFTER_SECONDS = 3600
const MAX_CONCURRENCY_COUNT = 1_000_000
const CONCURRENCY_SCOPES = ['account', 'provider_key', 'server'] as const
const CONCURRENCY_RESOURCES = ['upstream_response_memory', 'reference_lifecycle_memory', 'provider_dispatch'] as const
const CONCURRENCY_REASONS = ['operation_limit', 'memory_limit', 'queue_limit'] as const
const CONCURRENCY_COUNTS = ['activeOperations', 'operationLimit', 'queuedOperations'] as const

export interface FailureFacts extends AdmissionFields {
  readonly code: string
  readonly message: string
  readonly failureHint: string
  readonly statusCode?: number
}

export interface CloudRuntimeError extends Error, FailureFacts, RunOutcomeFields {
  /**
   * Declared again because `Error` has a writable `message` and `FailureFacts` a read-only one,
   * and an interface cannot inherit both.
   */
  message: string
  readonly failureType: string
  readonly recoverable?: boolean
  readonly identityReason?: string
}

/**
 * Code and message stand in only when the reply has none, but the two retry values take precedence
 * over the reply's own.
 */
export interface ErrorFallback {
  readonly code?: string
  readonly message?: string
  readonly statusCode?: number
  readonly retryAfterHeader?: string | null
  readonly retryAfterSeconds?: number
}

const optionalBoolean = (value: unknown) => (typeof value === 'boolean' ? value : undefined)

/**
 * Rejects instead of clamping: strings, fractions, NaN, negative numbers and anything above `max`
 * give undefined.
 */
function boundedWholeNumber(value: unknown, max: number): number | undefined {
  return typeof value === 'number' && Number.isInteger(value) && value >= 0 && value <= max ? value : undefined
}

/**
 * Accepts plain digits, as a number or as text: `"30"` gives 30 and 7200 gives 3600. A fraction, a
 * negative number or the date form of a Retry-After header gives undefined.
 */
function publicRetryAfterSeconds(value: unknown): number | undefined {
  const digits = typeof value === 'number' ? String(value) : trimmedText(value)
  return /^\d+$/.test(digits) ? Math.min(Number(digits), MAX_RETRY_AFTER_SECONDS) : undefined
}

/**
 * All or nothing: an unknown scope, resource or reason, or a state other than `busy`, discards the
 * whole snapshot.
 */
export function publicRuntimeConcurrencySnapshot(value: unknown): ConcurrencySnapshot | undefined {
  const record = asRecord(value)
  const { scope, resource, reason, state } = record
  if (!isOneOf(scope, CONCURRENCY_SCOPES) || !isOneOf(resource, CONCURRENCY_RESOURCES)) return undefined
  if (!isOneOf(reason, CONCURRENCY_REASONS) || state !== 'busy') return undefined
  // A count may be missing, but one that is present must be valid. `queuedOperations: -1` or
  // `null` discards the snapshot, while leaving it out does not.
  const counts = CONCURRENCY_COUNTS.filter((name) => record[name] !== undefined).map(
    (name) => [name, boundedWholeNumber(record[name], MAX_CONCURRENCY_COUNT)] as const,
  )
  if (counts.some(([, count]) => count === undefined)) return undefined
  return Object.freeze({ scope, resource, reason, state, ...Object.fromEntries(counts) })
}

export function cloudRuntimeAdmissionFields(source: unknown, fallback: ErrorFallback = {}): AdmissionFields {
  const { retryAfterSeconds, retryAfterMs, retryable, upstreamCalled, concurrency } = asRecord(source)
  // The order is the precedence: header, caller's value, reply. A header of `"5"` beats a reply of
  // 30; a header that cannot be read is passed over. A wait of 0 is kept, which is why the search
  // compares with undefined.
  const waits = [fallback.retryAfterHeader, fallback.retryAfterSeconds, retryAfterSeconds].map(publicRetryAfterSeconds)
  return withoutAbsent({
    retryAfterSeconds: waits.find((wait) => wait !== undefined),
    retryAfterMs: boundedWholeNumber(retryAfterMs, MAX_RETRY_AFTER_SECONDS * 1000),
    retryable: optionalBoolean(retryable),
    upstreamCalled: optionalBoolean(upstreamCalled),
    concurrency: publicRuntimeConcurrencySnapshot(concurrency),
  })
}

/**
 * Fields at the top of the reply go before those inside `error`. `error` may also be a bare text,
 * which then serves as the last choice for the message.
 */
function cloudRuntimePayloadErrorFields(payload: unknown) {
  const reply = asRecord(payload)
  const nested = asRecord(reply.error)
  const failureHint = firstText(reply.failureHint, nested.failureHint, nested.hint)
  return {
    code: firstText(reply.code, reply.errorCode, nested.code, nested.errorCode),
    failureHint,
    failureType: firstText(reply.failureType, nested.failureType),
    message: firstText(
      failureHint,
      reply.message,
      reply.errorMessage,
      nested.message,
      nested.errorMessage,
      reply.error,
    ),
  }
}

/**
 * The status comes from the fallback only, since a status inside the reply is not read here.
 * Absent fields are removed before the assignment, so the error gets no properties that hold
 * undefined.
 */
export function cloudRuntimeErrorFromPayload(payload: unknown, fallback: ErrorFallback = {}): CloudRuntimeError {
  const { code, message, failureHint, failureType } = cloudRuntimePayloadErrorFields(payload)
  const fields = { code: firstText(code, fallback.code), failureHint, failureType, statusCode: fallback.statusCode }
  const error = new Error(firstText(message, fallback.message, GENERIC_RUN_FAILURE))
  return Object.assign(error, withoutAbsent(fields), cloudRuntimeAdmissionFields(payload, fallback))
}

/** Reads an error, a reply of the service or a bare text alike. The code comes back in upper case. */
export function normalizeErrorValue(failure: unknown): FailureFacts {
  // A bare text has no status and no code, so only its wording can classify it later.
  if (!isRecord(failure)) return { code: '', failureHint: '', message: errorMessage(failure) }
  const { code, failureHint, message } = cloudRuntimePayloadErrorFields(failure)
  // An `Error` keeps its own message even when it carries a hint, and its `status` is not
  // consulted. In a plain reply the hint comes first, and `status` stands in when `statusCode` is
  // not a finite number.
  const isError = failure instanceof Error
  return {
    code: code.toUpperCase(),
    failureHint,
    message: isError ? failure.message : firstText(failure.failureHint, failure.message, failure.errorMessage, message),
    statusCode: finiteOr(failure.statusCode, isError ? undefined : finiteOr(failure.status, undefined)),
    ...cloudRuntimeAdmissionFields(failure),
  }
}

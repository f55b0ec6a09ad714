/*
 * Reduces whatever was thrown to the fields that a page may see. Codes, statuses and marks pass
 * only if they are on a list or match a known pattern, and the sentence is worded separately.
 * `cloudRuntimeFailureResult` puts all of this together for a run, while `plainFailure` keeps to
 * the sentence and the code.
 */
import {
  RETRY_MODES,
  TASK_DISPOSITIONS,
  TERMINAL_TASK_STATUSES,
  type AdmissionFields,
  type RunOutcomeFields,
} from '#shared/generation/requests/answers.ts'
import { asRecord, isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import { friendlyCloudRuntimeError, isModelLineCode } from '#main/account/cloud/runtime-error-texts.ts'
import { cloudRuntimeAdmissionFields, normalizeErrorValue } from '#main/account/cloud/runtime-errors.ts'

// What a page may learn about a failed run.

const ADMISSION_CODES = ['RUNTIME_CLIENT_RUN_ID_CONFLICT', 'RUNTIME_CONCURRENCY_LIMIT', 'RUNTIME_RESOURCE_BUSY']

/**
 * Gives a code to a failure that ended its task but has no public code of its own.
 */
export const CODE_OF_TERMINAL_STATUS = Object.freeze({
  failed: 'TASK_FAILED',
  canceled: 'TASK_CANCELLED',
  expired: 'TASK_EXPIRED',
  'not-found': 'TASK_NOT_FOUND',
})

/**
 * A code that is not listed here is hidden, unless it is a model line code or starts with
 * `CLIENT_REFERENCE_`.
 */
const PUBLIC_CODES = [
  ...ADMISSION_CODES,
  ...Object.values(CODE_OF_TERMINAL_STATUS),
  'CLIENT_REQUEST_CANCELLED',
  'CLIENT_TASK_WATCH_DETACHED',
  'CLIENT_QUOTE_NOT_AVAILABLE',
  'CLIENT_QUOTE_INVALID',
  'CLIENT_QUOTE_MISMATCH',
  'CLIENT_TASK_IDENTITY_MISMATCH',
  'CLIENT_EXECUTION_IDENTITY_MISMATCH',
  'CLIENT_EXECUTION_IDENTITY_MISSING',
  'CLIENT_AMBIGUOUS_RESULT_ENVELOPE',
]

export interface AdmissionSnapshot extends AdmissionFields {
  readonly statusCode?: number
}

export interface CloudRuntimeFailure extends AdmissionSnapshot, RunOutcomeFields {
  readonly ok: false
  readonly error: string
  readonly errorCode?: string
}

const ifOneOf = <const Choice>(value: unknown, choices: readonly Choice[]) =>
  isOneOf(value, choices) ? value : undefined

export function cloudRuntimePublicErrorCode(failure: unknown): string {
  const { code } = normalizeErrorValue(failure)
  // Hidden codes give an empty string, which lets the caller's `||` go on to the code of the
  // terminal status.
  return PUBLIC_CODES.includes(code) || isModelLineCode(code) || /^CLIENT_REFERENCE_[A-Z_]+$/.test(code) ? code : ''
}

export function cloudRuntimePublicAdmissionSnapshot(failure: unknown): AdmissionSnapshot {
  const { code, statusCode } = normalizeErrorValue(failure)
  // A 409 under the code `INTERNAL` therefore shows no status at all.
  if (!ADMISSION_CODES.includes(code)) return {}
  // 503 is public only for a busy resource. Under `RUNTIME_CONCURRENCY_LIMIT` it is left out, but
  // the code still passes.
  const publicStatuses = code === 'RUNTIME_RESOURCE_BUSY' ? [409, 429, 503] : [409, 429]
  return withoutAbsent({ statusCode: ifOneOf(statusCode, publicStatuses), ...cloudRuntimeAdmissionFields(failure) })
}

export function cloudRuntimeFailureResult(failure: unknown): CloudRuntimeFailure {
  const marks = asRecord(failure)
  const taskDisposition = ifOneOf(marks.taskDisposition, TASK_DISPOSITIONS)
  // A status beside any other disposition is dropped, so `recoverable` with `failed` does not also
  // get the code `TASK_FAILED`.
  const terminalTaskStatus =
    taskDisposition === 'terminal' ? ifOneOf(marks.terminalTaskStatus, TERMINAL_TASK_STATUSES) : undefined
  return withoutAbsent({
    ok: false,
    error: friendlyCloudRuntimeError(failure),
    errorCode:
      cloudRuntimePublicErrorCode(failure) || (terminalTaskStatus && CODE_OF_TERMINAL_STATUS[terminalTaskStatus]),
    ...cloudRuntimePublicAdmissionSnapshot(failure),
    retryMode: ifOneOf(marks.retryMode, RETRY_MODES),
    taskDisposition,
    terminalTaskStatus,
  })
}

export interface PlainFailure {
  readonly ok: false
  readonly error: string
  /** Empty when the failure's own code is not public. */
  readonly errorCode?: string
}

/** Without anything about retries or the task. */
export function plainFailure(failure: unknown): PlainFailure {
  return { ok: false, error: friendlyCloudRuntimeError(failure), errorCode: cloudRuntimePublicErrorCode(failure) }
}

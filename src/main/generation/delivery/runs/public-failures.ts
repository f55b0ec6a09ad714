/*
 * Reduces whatever was thrown to a code, and answers by that code. Inside the main process an
 * error becomes a runtime failure with facts that state its reason. For the page, the error's own
 * text is dropped: a sentence is looked up in the shared copy, or in the table of refusals when
 * the run sent nothing. The choice between those two page answers matters, since a refusal also
 * claims `upstreamCalled: false`.
 */
import { errorMessage } from '#shared/kit/errors.ts'
import { COPY, type GenerationFailureCode } from '#shared/models/failure-copy.ts'
import type { NodeExecutionFailure, NodeExecutionResult } from '#shared/generation/requests/answers.ts'
import type { ExecutionIdentity } from '#shared/generation/requests/types.ts'
import { asRecord, isOneOf, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { fileError } from '#main/platform/files/failures.ts'
import {
  type FailureFacts,
  IDENTITY_MISMATCH,
  MISMATCHES,
  type RuntimeFailure,
  runtimeFailure,
  SYNC_FAILED,
} from '../results/runtime-failure.ts'
import { usableIdentityOf } from './run-request.ts'

// What goes wrong on a result's road, as a page hears of it: a fixed sentence and a code.

export const PREPARE_FAILED = 'CLIENT_GENERATION_PREPARE_FAILED'
export const NODE_BUSY = 'CLIENT_GENERATION_NODE_BUSY'
export const RECOVERY_REQUIRED = 'CLIENT_GENERATION_RECOVERY_REQUIRED'
export const RESERVATION_MISMATCH = 'CLIENT_GENERATION_RESERVATION_MISMATCH'
export const STORAGE_UNAVAILABLE = 'CLIENT_GENERATION_STORAGE_UNAVAILABLE'
export const OUTCOME_UNKNOWN = 'CLIENT_GENERATION_OUTCOME_UNKNOWN'
export const CANVAS_TOO_LARGE = 'GENERATION_CANVAS_TOO_LARGE'

const STATE_CHANGED = '节点的生成状态或保存状态已经变化，请确认后再试。'

/**
 * The key is the code that was thrown, and `errorCode` the one that the page gets. They differ for
 * an oversized canvas, which is answered as unavailable storage but keeps its own sentence about
 * the size.
 */
const REFUSALS = {
  [NODE_BUSY]: { errorCode: NODE_BUSY, error: '这个节点已有生成任务正在处理，请等本次任务完成。' },
  [RECOVERY_REQUIRED]: { errorCode: RECOVERY_REQUIRED, error: '节点保留了原生成任务，请先接回原任务，避免重复生成。' },
  [RESERVATION_MISMATCH]: { errorCode: RESERVATION_MISMATCH, error: STATE_CHANGED },
  [STORAGE_UNAVAILABLE]: { errorCode: STORAGE_UNAVAILABLE, error: STATE_CHANGED },
  [CANVAS_TOO_LARGE]: { errorCode: STORAGE_UNAVAILABLE, error: '画布文件已超过 8 MB，请精简或拆分画布后再生成。' },
}

export type RefusalCode = keyof typeof REFUSALS

/**
 * A code takes the first rule that lists it. Codes must stand here in upper case, because `codeOf`
 * raises what it reads. `answeredAs` replaces the code: CLIENT_TASK_IDENTITY_MISMATCH goes out as
 * `IDENTITY_MISMATCH`, and only its facts still tell that the task was the part that differed.
 */
const FAILURE_RULES: readonly { codes: readonly string[]; facts: FailureFacts; answeredAs?: string }[] = [
  {
    codes: ['CLIENT_GENERATION_RESULT_PENDING', 'CLIENT_GENERATION_RESULT_UNAVAILABLE'],
    facts: { reasonCode: 'ASSET_MATERIALIZATION_FAILED' },
  },
  {
    codes: [STORAGE_UNAVAILABLE, RESERVATION_MISMATCH, NODE_BUSY, PREPARE_FAILED, 'CLIENT_GENERATION_SAVE_REQUIRED'],
    facts: { reasonCode: 'LOCAL_STORAGE_REJECTED' },
  },
  { codes: ['CLIENT_TASK_IDENTITY_MISMATCH'], facts: MISMATCHES.task, answeredAs: IDENTITY_MISMATCH },
  {
    codes: [IDENTITY_MISMATCH, 'CLIENT_EXECUTION_IDENTITY_MISSING'],
    facts: MISMATCHES.request,
    answeredAs: IDENTITY_MISMATCH,
  },
  { codes: ['CLIENT_AMBIGUOUS_RESULT_ENVELOPE'], facts: MISMATCHES.assets, answeredAs: IDENTITY_MISMATCH },
  { codes: [OUTCOME_UNKNOWN, RECOVERY_REQUIRED], facts: { reasonCode: 'RECOVERY_REQUIRED' } },
]

/**
 * A reason that is not listed here falls to the copy for an unknown outcome in `publicFailure`.
 */
const COPY_BY_REASON: Readonly<Record<string, GenerationFailureCode>> = {
  ASSET_STAGING_FAILED: 'LOCAL_GENERATION_SAVE_FAILED',
  ASSET_MATERIALIZATION_FAILED: 'LOCAL_GENERATION_MATERIALIZATION_FAILED',
}

/**
 * `errorCode` wins, and `code` counts only when the first trims to nothing. With neither, the
 * answer is the empty text, which callers replace by a fallback of their own.
 */
function codeOf(error: unknown): string {
  const { errorCode, code } = asRecord(error)
  return (trimmedText(errorCode) || trimmedText(code)).toUpperCase()
}

export const hasFailureFacts = (error: unknown): error is RuntimeFailure => isRecord(asRecord(error).diagnosticEvent)

/**
 * The order matters: a task marked recoverable stays so even if its code is
 * CLIENT_GENERATION_TERMINAL. Calling it failed would hide that its result can still be fetched.
 */
function reasonWithoutRule(code: string, taskDisposition: unknown): string {
  if (taskDisposition === 'recoverable') return 'RECOVERY_REQUIRED'
  return taskDisposition === 'terminal' || code === 'CLIENT_GENERATION_TERMINAL' ? 'CLOUD_FAILED' : 'UNKNOWN'
}

/** Classes a thrown error, or the failure record of an executor. */
export function executionFailure(error: unknown): RuntimeFailure {
  // An error that was classed before passes through untouched, so a second classing cannot blur
  // its first reason.
  if (hasFailureFacts(error)) return error
  const code = codeOf(error)
  const rule = FAILURE_RULES.find(({ codes }) => codes.includes(code))
  const facts = rule?.facts ?? { reasonCode: reasonWithoutRule(code, asRecord(error).taskDisposition) }
  // An error with no code and no disposition ends as CLIENT_GENERATION_EXECUTION_FAILED with the
  // reason UNKNOWN. A code without a rule is kept as it is.
  return runtimeFailure(errorMessage(error), rule?.answeredAs ?? (code || 'CLIENT_GENERATION_EXECUTION_FAILED'), facts)
}

/**
 * `errorCode` keeps the precise code while the message is chosen more coarsely, so two failures
 * may share a sentence and still be told apart.
 */
export function publicFailure(
  executionIdentity: ExecutionIdentity | undefined,
  error: unknown,
  fallbackCode = SYNC_FAILED,
): NodeExecutionFailure {
  const errorCode = codeOf(error) || fallbackCode
  const byReason = hasFailureFacts(error) ? COPY_BY_REASON[error.diagnosticEvent.reasonCode] : undefined
  // A mismatch of identity is recognised by its code and goes before the reason, which therefore
  // need not be listed in `COPY_BY_REASON`.
  const copyCode = errorCode === IDENTITY_MISMATCH ? 'LOCAL_GENERATION_IDENTITY_FAILED' : byReason
  const { message } = COPY[copyCode ?? 'GENERATION_OUTCOME_UNKNOWN']
  return { ok: false, error: message, errorCode, ...(executionIdentity && { executionIdentity }) }
}

/** A success is never altered, and an executor's own identity never replaced. */
export function withLocalFailureIdentity<Result extends NodeExecutionResult>(result: Result, request: UnknownRecord) {
  const executionIdentity = result.ok || result.executionIdentity ? undefined : usableIdentityOf(request)
  return executionIdentity ? { ...result, executionIdentity } : result
}

/**
 * Carries the code alone; the sentence is found later, when `rejected` looks the code up.
 */
export const refusal = (code: RefusalCode): Error => fileError(code)

/** Only for a run that has provably sent nothing. */
export function rejected(error: unknown, request: UnknownRecord): NodeExecutionFailure {
  const code = codeOf(error)
  // A code outside the table, the empty one included, is answered as unavailable storage, so the
  // lookup cannot come back undefined.
  const answer = REFUSALS[isOneOf(code, Object.keys(REFUSALS) as RefusalCode[]) ? code : STORAGE_UNAVAILABLE]
  return withLocalFailureIdentity<NodeExecutionFailure>({ ok: false, upstreamCalled: false, ...answer }, request)
}

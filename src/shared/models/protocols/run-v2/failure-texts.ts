/*
 * Turns errors and ended or interrupted executions into failure categories and user messages.
 * category sorts an error by its code; an Interruption also carries a category, from which
 * interruptionMessage chooses its text together with the operation and the local code. Both
 * message functions only pick a failure code and leave the wording to generationFailureMessage.
 */
import { errorCode } from '#shared/kit/errors.ts'
import { generationFailureMessage, type GenerationFailureCode } from '../../failure-copy.ts'

/** By the error's code; the first match wins. */
const CATEGORY_RULES = [
  ['timeout', /^(?:GENERATION_RUN_V2|IMAGE_RUN)_HTTP_ABORTED$/],
  ['network', /^(?:GENERATION_RUN_V2|IMAGE_RUN)_HTTP_UNCONFIRMED$/],
  ['storage', /^(?:ENOSPC|EACCES|EPERM|EROFS|EIO|EBUSY)$/],
  ['storage', /ASSET_WRITE|LOCAL_STORAGE|STAGING|EXECUTION_OBSERVATION_(?:WRITE|LIMIT)/],
  ['integrity', /ASSET_BYTES|ASSET_DIMENSIONS|IMAGE_DECODE|MEDIA_DECODE|IMAGE_TYPE/],
  ['deadline', /^GENERATION_RUN_V2_OBSERVATION_DEADLINE$/],
  ['account', /^(?:GENERATION_RUN_V2_ACCOUNT|MANUAL_GENERATION_ACCOUNT_CHANGED)$/],
  ['authority', /^(?:MANUAL_GENERATION_|GENERATION_EXECUTION_|CLIENT_GENERATION_STORAGE)/],
  ['conflict', /CONFLICT$/],
] as const

export type FailureCategory = 'stopped' | (typeof CATEGORY_RULES)[number][0] | 'contract'

export interface Interruption {
  readonly operation?: string
  readonly category?: string
  readonly localCode?: string | null
}

export interface EndedExecution {
  readonly outcome: string
  readonly canStartNewAttempt?: boolean
  readonly failure?: { readonly code: string } | null
  readonly diagnostic?: unknown
}

/** A stop by the caller always wins over what the error says. */
export function category(error: unknown, signal?: { readonly aborted: boolean }): FailureCategory {
  if (signal?.aborted) return 'stopped'
  const code = errorCode(error) ?? ''
  // Order matters: MANUAL_GENERATION_ACCOUNT_CHANGED also fits the 'authority' pattern, but the
  // 'account' rule stands earlier and wins. An error whose code fits no rule, or that has none,
  // becomes 'contract'.
  return CATEGORY_RULES.find(([, pattern]) => pattern.test(code))?.[0] ?? 'contract'
}

/** A success that allows a new attempt is one whose result can no longer be fetched. */
export function message({ outcome, canStartNewAttempt, failure, diagnostic }: EndedExecution): string {
  // The expired result takes precedence over a failure code that is also present.
  const code = outcome === 'succeeded' && canStartNewAttempt ? 'GENERATION_RESULT_EXPIRED' : failure?.code
  return generationFailureMessage(code ?? 'FAILURE_REASON_UNAVAILABLE', undefined, diagnostic)
}

/**
 * Tested on the local code because the category would lose the case: a code that ends in CONFLICT
 * sorts as 'conflict', which neither map below contains.
 */
const BROKEN_RECORD = /^GENERATION_RUN_V2_EXECUTION_OBSERVATION_(?:STORE|CONFLICT|STALE)$/

/**
 * Keys are typed as unknown so that a free string or undefined can be looked up without a cast.
 */
const CODE_OF_CATEGORY = new Map<unknown, GenerationFailureCode>([
  ['storage', 'LOCAL_GENERATION_RECORD_FAILED'],
  ['integrity', 'LOCAL_GENERATION_INTEGRITY_FAILED'],
  ['account', 'LOCAL_GENERATION_ACCOUNT_CHANGED'],
  ['authority', 'LOCAL_GENERATION_CONTEXT_CHANGED'],
])

const CODE_OF_OPERATION = new Map<unknown, GenerationFailureCode>([
  ['download', 'LOCAL_GENERATION_DOWNLOAD_FAILED'],
  ['result', 'LOCAL_GENERATION_RESULT_FAILED'],
  ['status', 'LOCAL_GENERATION_STATUS_FAILED'],
])

/**
 * Goes from the narrowest cause to the widest. A 'storage' cause during 'download' means that
 * saving failed, while during 'status' it falls through to LOCAL_GENERATION_RECORD_FAILED. A
 * 'network' cause has no entry of its own, so the operation decides and 'download' gives
 * LOCAL_GENERATION_DOWNLOAD_FAILED.
 */
function interruptionCode({ operation, category: cause, localCode }: Interruption): GenerationFailureCode {
  if (localCode === 'ENOSPC') return 'LOCAL_GENERATION_DISK_FULL'
  if (BROKEN_RECORD.test(localCode ?? '')) return 'LOCAL_GENERATION_RECORD_INVALID'
  if (cause === 'storage' && (operation === 'download' || operation === 'result')) return 'LOCAL_GENERATION_SAVE_FAILED'
  return CODE_OF_CATEGORY.get(cause) ?? CODE_OF_OPERATION.get(operation) ?? 'GENERATION_OUTCOME_UNKNOWN'
}

export function interruptionMessage(interruption: Interruption): string {
  return generationFailureMessage(interruptionCode(interruption))
}

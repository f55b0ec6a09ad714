/*
 * Translates an internal storage failure into the frozen answer that a page receives. The
 * failure's code picks a public error code and sentence from a table, and the ids that the request
 * sent are echoed so that the answer can be matched to it.
 */
import { REFERENCE_TOO_LARGE } from '#shared/models/references/reference-limits.ts'
import type { ExecutionIdentity } from '#shared/generation/requests/types.ts'
import { asRecord, trimmedText, type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'

/**
 * The keys are the source of `StorageFailureCode`, so a new row adds a code. `as const` keeps the
 * error codes literal for the type of the rejection.
 */
const PUBLIC_FAILURES = {
  STORAGE_AUTHORITY_INVALID: {
    errorCode: 'CLIENT_GENERATION_STORAGE_UNAVAILABLE',
    error: '当前画布的保存状态尚未确认，请保存后再生成。',
  },
  STORAGE_ROOT_BUSY: { errorCode: 'CLIENT_GENERATION_NODE_BUSY', error: '画布正在保存，请稍后再生成。' },
  STORAGE_REFERENCE_INVALID: {
    errorCode: 'CLIENT_REFERENCE_SOURCE_INVALID',
    error: '参考素材原件暂时无法读取，请检查素材是否仍可用。',
  },
  STORAGE_PREPARATION_FAILED: {
    errorCode: 'CLIENT_GENERATION_PREPARE_FAILED',
    error: '生成准备未完成，请检查画布保存状态后再试。',
  },
} as const

export type StorageFailureCode = keyof typeof PUBLIC_FAILURES

/** Its `error` is for the main process only, unless it names the limit that a reference is over. */
export interface StorageFailure {
  readonly ok: false
  readonly code: StorageFailureCode
  readonly error: string
  readonly isTooLarge?: true
}

export interface StorageRejection extends StorageFailure {
  readonly errorCode: (typeof PUBLIC_FAILURES)[StorageFailureCode]['errorCode'] | typeof REFERENCE_TOO_LARGE
  readonly upstreamCalled: false
  readonly executionIdentity?: ExecutionIdentity
}

function echoedIdentity(request: UnknownRecord): Pick<StorageRejection, 'executionIdentity'> {
  const sent = asRecord(request.executionIdentity)
  const executionRequestId = trimmedText(sent.executionRequestId)
  const generationAttemptId = trimmedText(sent.generationAttemptId) || undefined
  const expectedTaskId = trimmedText(sent.expectedTaskId) || undefined
  // The attempt and task ids are not echoed on their own: without a request id the whole identity
  // is left out.
  if (!executionRequestId) return {}
  return { executionIdentity: withoutAbsent({ executionRequestId, generationAttemptId, expectedTaskId }) }
}

/** What a page learns of a refused preparation: a fixed sentence, and that nothing was sent. */
export function storageGenerationRejection(
  { code, error, isTooLarge }: StorageFailure,
  request: UnknownRecord,
): StorageRejection {
  // The failure's own sentence goes out only on the first branch. Otherwise the table's sentence
  // takes its place, and the internal one is dropped.
  const told = isTooLarge ? ({ errorCode: REFERENCE_TOO_LARGE, error } as const) : PUBLIC_FAILURES[code]
  return Object.freeze({ ok: false, code, ...told, upstreamCalled: false, ...echoedIdentity(request) })
}

/*
 * Checks a diagnostic record against fixed tables and turns it into a short text for the user.
 * `cleanDiagnostic` answers null for any record that breaks a rule, `suffix` renders a valid one
 * as two lines to append to a failure message, and `readSuffix` recovers the display form from
 * such text. Both directions build their text through `displayOf` and `suffixOf`, which keeps
 * writing and reading in step.
 */
import { exactRecord, literal, nullable, oneOf, orNull, refuse, safeInteger } from '#shared/kit/records.ts'

// The closed vocabulary in which the service says where a run broke. Only these fixed texts ever reach the user.

const DIAGNOSTICS = {
  GENERATION_HTTP_RESPONSE_ERROR: { message: '生成服务返回异常状态。', stage: 'response' },
  GENERATION_RESPONSE_TYPE_INVALID: { message: '生成服务返回的内容格式异常。', stage: 'response' },
  GENERATION_RESPONSE_JSON_INVALID: { message: '生成服务返回的数据无法解析。', stage: 'response' },
  GENERATION_RESPONSE_OUTPUT_MISSING: { message: '生成服务未返回符合约定的素材。', stage: 'response' },
  GENERATION_RESPONSE_IMAGE_INVALID: { message: '生成服务返回的图片数据不完整或格式异常。', stage: 'response' },
  GENERATION_RESPONSE_TOO_LARGE: { message: '生成响应超过处理上限。', stage: 'response' },
  GENERATION_TRANSPORT_TIMEOUT: { message: '等待生成服务响应超时。', stage: 'transport' },
  GENERATION_CONNECTION_INTERRUPTED: { message: '与生成服务的连接中断。', stage: 'transport' },
  GENERATION_RESPONSE_READ_FAILED: { message: '生成响应未能完整读取。', stage: 'response' },
  GENERATION_RESPONSE_UNCONFIRMED: { message: '生成服务的返回内容无法确认任务结果。', stage: 'response' },
  GENERATION_REQUEST_REJECTED: { message: '生成请求未被受理或未通过校验。', stage: 'response' },
  GENERATION_REQUEST_UPLOAD_FAILED: { message: '参考素材未能完整发送。', stage: 'request' },
  GENERATION_STORAGE_PRESSURE: { message: '云端素材空间或处理容量暂时不足。', stage: 'asset_store' },
  GENERATION_STORAGE_WRITE_FAILED: { message: '生成素材写入云端存储失败。', stage: 'asset_store' },
  GENERATION_OUTPUT_VALIDATION_FAILED: { message: '生成素材未通过云端交付校验。', stage: 'materializing' },
  GENERATION_OUTPUT_PROCESSING_FAILED: {
    message: '生成素材未能完成云端处理，具体原因仍需核对。',
    stage: 'materializing',
  },
  GENERATION_OBSERVATION_LIMIT_REACHED: { message: '原任务已到查询等待上限，结果仍需核对。', stage: 'query' },
} as const

/**
 * Needs a label for each stage used in `DIAGNOSTICS`. The labels are part of the text that
 * `readSuffix` compares, so suffixes written with an old label are no longer recognised after a
 * change.
 */
const STAGE_LABELS = {
  request: '请求发送',
  response: '响应处理',
  transport: '网络传输',
  asset_store: '素材存储',
  materializing: '素材交付',
  query: '结果查询',
}

/**
 * The keys are also the accepted `operation` values, by way of `OPERATIONS`.
 */
const OPERATION_LABELS = { create: '创建请求', poll: '查询请求', delivery: '交付处理' }
const REASON_CODES = ['CONTENT_POLICY_VIOLATION', 'INVALID_GENERATION_INPUT', 'GENERATION_SERVICE_UNAVAILABLE'] as const
/**
 * System error names; `STORAGE_CLASSES` accepts them with a prefix, as in 'storage_ENOSPC'.
 */
const STORAGE_ERRORS = [
  'ENOSPC',
  'EDQUOT',
  'EACCES',
  'EPERM',
  'EROFS',
  'EIO',
  'EMFILE',
  'ENFILE',
  'ENOENT',
  'ENOTDIR',
  'EISDIR',
  'EBUSY',
]
const STORAGE_CLASSES = [
  'global_active_bytes',
  'global_asset_count',
  'global_concurrency',
  'global_free_space',
  'global_reserved_bytes',
  'global_storage_unavailable',
  'owner_active_bytes',
  'owner_asset_count',
  'owner_concurrency',
  ...STORAGE_ERRORS.map((name) => `storage_${name}`),
]
/**
 * Longer texts are turned away before any matching, so a new message or label has to keep the
 * whole suffix within this length.
 */
const MAX_SUFFIX_LENGTH = 200

export type DiagnosticCode = keyof typeof DIAGNOSTICS

export interface ExecutionDiagnostic {
  readonly code: DiagnosticCode
  readonly stage: keyof typeof STAGE_LABELS
  readonly operation: keyof typeof OPERATION_LABELS
  readonly httpStatus: number | null
  /**
   * Checked but not shown: `displayOf` does not take it, and the same goes for `storageClass`.
   */
  readonly reasonCode: (typeof REASON_CODES)[number] | null
  /**
   * Can be non-null only when the stage is 'asset_store'.
   */
  readonly storageClass: string | null
  readonly message: string
}

export interface DisplayDiagnostic {
  readonly message: string
  readonly stage: string
}

const CODES = Object.keys(DIAGNOSTICS) as DiagnosticCode[]
const OPERATIONS = Object.keys(OPERATION_LABELS) as ExecutionDiagnostic['operation'][]

const fail = refuse('GENERATION_DIAGNOSTIC_INVALID')

function readDiagnostic(value: unknown): ExecutionDiagnostic {
  // The record must have exactly these keys; an extra one makes it invalid.
  const keys = ['code', 'httpStatus', 'message', 'operation', 'reasonCode', 'stage', 'storageClass'] as const
  const record = exactRecord(value, keys, fail)
  // Read first because the code alone fixes which message and stage the record may carry.
  const code = oneOf(record.code, CODES, fail)
  const { message, stage } = DIAGNOSTICS[code]
  // Outside the storage stage the list is empty, so any class other than null is refused: a
  // timeout that carries 'storage_ENOSPC' is invalid.
  const storageClasses = stage === 'asset_store' ? STORAGE_CLASSES : []
  // `stage` and `message` must equal the table's entries for the code, so free text in the message
  // makes the whole record invalid instead of being passed on.
  return {
    code,
    stage: literal(record.stage, stage, fail),
    operation: oneOf(record.operation, OPERATIONS, fail),
    httpStatus: nullable(record.httpStatus, (status) => safeInteger(status, { min: 100, max: 599 }, fail)),
    reasonCode: nullable(record.reasonCode, (reason) => oneOf(reason, REASON_CODES, fail)),
    storageClass: nullable(record.storageClass, (name) => oneOf(name, storageClasses, fail)),
    message: literal(record.message, message, fail),
  }
}

/**
 * Turns the error thrown by any failed check into null, so callers need no `try`.
 */
export const cleanDiagnostic = (value: unknown): ExecutionDiagnostic | null => orNull(() => readDiagnostic(value))

/**
 * Takes just the fields that affect the text, which lets `readSuffix` call it without a complete
 * diagnostic.
 */
function displayOf({
  code,
  operation,
  httpStatus,
}: Pick<ExecutionDiagnostic, 'code' | 'operation' | 'httpStatus'>): DisplayDiagnostic {
  const { message, stage } = DIAGNOSTICS[code]
  const status = httpStatus === null ? '' : `（HTTP ${httpStatus}）`
  return Object.freeze({ message, stage: `${OPERATION_LABELS[operation]} · ${STAGE_LABELS[stage]}${status}` })
}

/**
 * The leading line break belongs to the suffix; `knownGenerationFailureCopy` looks for it right
 * after the message and passes it on to `readSuffix`.
 */
const suffixOf = ({ message, stage }: DisplayDiagnostic) => `\n故障原因：${message}\n发生阶段：${stage}`

export function displayDiagnostic(value: unknown): DisplayDiagnostic | null {
  const diagnostic = cleanDiagnostic(value)
  return diagnostic && displayOf(diagnostic)
}

export function suffix(value: unknown): string {
  const display = displayDiagnostic(value)
  return display ? suffixOf(display) : ''
}

/** Recognises exactly the texts that `suffix` makes. */
export function readSuffix(text: unknown): DisplayDiagnostic | null {
  if (typeof text !== 'string' || text.length > MAX_SUFFIX_LENGTH) return null
  // Matches 100 to 599, the same range that `readDiagnostic` accepts. For '（HTTP 507）' it yields
  // 507; '（HTTP 099）' does not match, the candidates are built without a status, and none equals
  // the text.
  const status = /（HTTP ([1-5]\d\d)）$/.exec(text)?.[1]
  const httpStatus = status ? Number(status) : null
  // Rebuilds every pairing of the 17 codes and 3 operations with the status found and compares
  // whole texts. A message joined to the stage of another code therefore finds no match.
  const displays = CODES.flatMap((code) => OPERATIONS.map((operation) => displayOf({ code, operation, httpStatus })))
  return displays.find((display) => suffixOf(display) === text) ?? null
}

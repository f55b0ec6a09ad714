import { isOneOf } from '#shared/kit/values.ts'

// Every way in which the transport of a cloud run can fail: whether the run ends by it, and what the user reads.

/** What came from the service breaks a limit or its form. */
const INVALID_CONTENT = [
  'PROVIDER_STREAM_BATCH_LIMIT',
  'PROVIDER_STREAM_INVALID_EVENT',
  'PROVIDER_STREAM_LIMIT_EXCEEDED',
  'PROVIDER_STREAM_REPLAY_LIMIT',
  'PROVIDER_STREAM_SUBSCRIBER_LIMIT',
] as const

const PERMANENT = [
  ...INVALID_CONTENT,
  'PROVIDER_STREAM_ACCESS_DENIED',
  'PROVIDER_STREAM_CAPABILITY_MISMATCH',
  'PROVIDER_STREAM_CAPABILITY_UNAVAILABLE',
  'PROVIDER_STREAM_CLIENT_RUN_ID_REQUIRED',
  'PROVIDER_STREAM_HTTP_ERROR',
  'PROVIDER_STREAM_INPUT_TOKEN_BUDGET_UNAVAILABLE',
  'PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED',
  'PROVIDER_STREAM_INPUT_TOKEN_PREFLIGHT_INVALID',
  'PROVIDER_STREAM_OWNER_DISABLED',
  'PROVIDER_STREAM_REQUEST_INVALID',
  'PROVIDER_STREAM_REQUEST_IDENTITY_CONFLICT',
  'PROVIDER_STREAM_RESPONSE_INVALID',
  'PROVIDER_STREAM_RESUME_UNAVAILABLE',
  'PROVIDER_STREAM_RUN_NOT_FOUND',
  'PROVIDER_STREAM_RUN_MISMATCH',
  'PROVIDER_STREAM_SEQUENCE_CONFLICT',
  'PROVIDER_STREAM_SEQUENCE_GAP',
  'PROVIDER_STREAM_TOOL_INVALID',
  'PROVIDER_STREAM_UTF8_INVALID',
] as const

/** A refused start has started nothing; later the same answers prove nothing about the run. */
const DEFINITIVE_AT_START = [
  'PROVIDER_STREAM_AUTH_REQUIRED',
  'PROVIDER_STREAM_RATE_LIMITED',
  'PROVIDER_STREAM_SERVICE_UNAVAILABLE',
] as const

const PUBLIC_CODES = [
  ...PERMANENT,
  ...DEFINITIVE_AT_START,
  'PROVIDER_STREAM_INTERRUPTED',
  'PROVIDER_STREAM_TIMEOUT',
] as const

export type ProviderStreamFailureCode = (typeof PUBLIC_CODES)[number]

const CANNOT_RESUME = '这次实时响应已经无法继续接回，请重新开始。'
const UNSAFE_CONTENT = '云端返回的过程内容未通过安全校验，本次已停止。'
const CANCELLED = '本次任务已停止等待。'
const UNFINISHED = '实时模型响应未能安全完成，已保留恢复记录。'

const TEXTS = new Map<unknown, string>([
  ['PROVIDER_STREAM_AUTH_REQUIRED', '登录状态已失效，请重新登录后再试。'],
  ['PROVIDER_STREAM_ACCESS_DENIED', '当前账号暂时没有使用这个模型的权限。'],
  ['PROVIDER_STREAM_RATE_LIMITED', '模型服务当前请求较多，请稍后再试。'],
  ['PROVIDER_STREAM_SERVICE_UNAVAILABLE', '模型服务暂时不可用，请稍后再试。'],
  ['PROVIDER_STREAM_OWNER_DISABLED', 'Nimbrel尚未开放这个模型的实时过程流。'],
  ['PROVIDER_STREAM_INPUT_TOKEN_BUDGET_UNAVAILABLE', '当前模型没有可验证的输入容量，暂时不能开始新任务。'],
  ['PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED', '本次输入超过当前模型允许的输入上限，请删减后再试。'],
  ['PROVIDER_STREAM_INPUT_TOKEN_PREFLIGHT_INVALID', '输入容量校验没有返回可信结果，本次未启动模型。'],
  ['PROVIDER_STREAM_RESUME_UNAVAILABLE', CANNOT_RESUME],
  ['PROVIDER_STREAM_RUN_NOT_FOUND', CANNOT_RESUME],
  ['PROVIDER_STREAM_CAPABILITY_MISMATCH', '云端返回的过程内容与模型公开能力不一致，本次已安全停止。'],
  ...INVALID_CONTENT.map((code) => [code, UNSAFE_CONTENT] as const),
  ['CLIENT_CANCELLED', CANCELLED],
])

export const providerProcessPublicErrorV1 = (reason?: unknown): string => TEXTS.get(reason) ?? UNFINISHED

export const isPermanentProviderProcessTransportErrorV1 = (reason: unknown): boolean => isOneOf(reason, PERMANENT)

/** Whether the run ends by this failure. By any other it stays open and waits for its recovery. */
export function isTerminalProviderProcessTransportErrorV1(reason: unknown, hasProviderRun?: unknown): boolean {
  return isOneOf(reason, PERMANENT) || (hasProviderRun !== true && isOneOf(reason, DEFINITIVE_AT_START))
}

export const providerProcessPublicFailureCodeV1 = (reason: unknown): ProviderStreamFailureCode | undefined =>
  isOneOf(reason, PUBLIC_CODES) ? reason : undefined

/** What the user can do; anything not named here starts anew. */
const RECOVERIES: Partial<Record<ProviderStreamFailureCode, string>> = {
  PROVIDER_STREAM_AUTH_REQUIRED: 'sign-in',
  PROVIDER_STREAM_RATE_LIMITED: 'retry-later',
  PROVIDER_STREAM_SERVICE_UNAVAILABLE: 'retry-later',
  PROVIDER_STREAM_TIMEOUT: 'retry-later',
  PROVIDER_STREAM_INTERRUPTED: 'retry-later',
  PROVIDER_STREAM_ACCESS_DENIED: 'choose-model',
  PROVIDER_STREAM_CAPABILITY_UNAVAILABLE: 'choose-model',
  PROVIDER_STREAM_OWNER_DISABLED: 'choose-model',
  PROVIDER_STREAM_INPUT_TOKEN_BUDGET_UNAVAILABLE: 'choose-model',
  PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED: 'shorten-input',
}

export interface FixedStreamError {
  readonly code: ProviderStreamFailureCode
  readonly message: string
  readonly recovery: string
}

/** The payloads of the events that end a run early. An event holds one of them, character for character. */
export const FIXED_ERRORS: ReadonlyMap<unknown, FixedStreamError> = new Map(
  PUBLIC_CODES.map((code) => [
    code,
    Object.freeze({ code, message: providerProcessPublicErrorV1(code), recovery: RECOVERIES[code] ?? 'restart' }),
  ]),
)

export const FIXED_CANCELS: ReadonlyMap<unknown, { readonly code: string; readonly message: string }> = new Map([
  ['CLIENT_CANCELLED', Object.freeze({ code: 'CLIENT_CANCELLED', message: CANCELLED })],
])

// What the error replies of all run protocols share.

export const ERROR_KEYS = [
  'ok',
  'protocol',
  'clientRunId',
  'code',
  'requestState',
  'taskId',
  'retryable',
  'retryAfterMs',
] as const
export const REQUEST_STATES = ['not_created', 'existing', 'unknown'] as const

export interface RunErrorReply<Protocol, Code> {
  readonly ok: false
  readonly protocol: Protocol
  readonly clientRunId: string | null
  readonly code: Code
  readonly requestState: (typeof REQUEST_STATES)[number]
  readonly taskId: string | null
  readonly retryable: boolean
  readonly retryAfterMs: number | null
}

export interface ExpectedReply {
  readonly httpStatus: number
  readonly clientRunId: string
  readonly taskId?: string | null
}

/** Each code of protocol v1 with the one status with which it may arrive. Protocol v2 adds its own. */
export const GENERATION_HTTP = Object.freeze({
  GENERATION_RUN_INPUT_INVALID: 400,
  AUTH_REQUIRED: 401,
  ACCESS_DENIED: 403,
  GENERATION_CHARGE_LIMIT_EXCEEDED: 403,
  GENERATION_RUN_NOT_FOUND: 404,
  MODEL_TASK_NOT_FOUND: 404,
  GENERATION_RUN_CONFLICT: 409,
  GENERATION_RUN_ALREADY_CREATED: 409,
  GENERATION_RUN_CLOSED: 409,
  GENERATION_QUOTE_STALE: 409,
  GENERATION_CAPABILITY_STALE: 409,
  GENERATION_QUOTE_UNAVAILABLE: 409,
  MODEL_TASK_CLOSED: 409,
  MODEL_TASK_FUNDING_REVIEW_REQUIRED: 409,
  GENERATION_RUN_EXPIRED: 410,
  GENERATION_RESULT_EXPIRED: 410,
  GENERATION_RESULT_NOT_READY: 202,
  RATE_LIMITED: 429,
  GENERATION_RUN_UNAVAILABLE: 503,
})

export type GenerationErrorCode = keyof typeof GENERATION_HTTP

/** The codes that may answer a create as a definite refusal. */
export const GENERATION_CREATE_REJECTIONS: readonly GenerationErrorCode[] = [
  'GENERATION_RUN_INPUT_INVALID',
  'GENERATION_CHARGE_LIMIT_EXCEEDED',
  'GENERATION_RUN_CLOSED',
  'GENERATION_QUOTE_STALE',
  'GENERATION_CAPABILITY_STALE',
  'GENERATION_QUOTE_UNAVAILABLE',
  'MODEL_TASK_NOT_FOUND',
  'MODEL_TASK_CLOSED',
  'MODEL_TASK_FUNDING_REVIEW_REQUIRED',
]

/** The retryable codes and their `retryAfterMs`. */
export const RETRY_DELAYS: Readonly<Partial<Record<string, number | null>>> = Object.freeze({
  GENERATION_RESULT_NOT_READY: 1000,
  RATE_LIMITED: 1000,
  GENERATION_RUN_UNAVAILABLE: null,
})

export function arrivesWith(statuses: Readonly<Record<string, number>>, code: unknown, httpStatus: number): boolean {
  return typeof code === 'string' && Object.hasOwn(statuses, code) && statuses[code] === httpStatus
}

export function retriesAsItsCode({ code, retryable, retryAfterMs }: RunErrorReply<string, string>): boolean {
  return retryable === code in RETRY_DELAYS && retryAfterMs === (RETRY_DELAYS[code] ?? null)
}

/** Two codes speak of a task, so the request must have made one. */
export function hasTaskIfItsCodeSaysSo({ code, requestState }: RunErrorReply<string, string>): boolean {
  return (
    requestState === 'existing' || !['GENERATION_RUN_ALREADY_CREATED', 'GENERATION_RESULT_NOT_READY'].includes(code)
  )
}

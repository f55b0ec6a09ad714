import type { MediaErrorAction } from './wire-records.ts'

/** Every refusal of the task and turn routes, with the one status that it comes with. */
export const ERROR_STATUSES = Object.freeze({
  MODEL_TURN_INPUT_INVALID: 400,
  MODEL_UNAVAILABLE: 404,
  MODEL_TASK_NOT_FOUND: 404,
  MODEL_TURN_NOT_FOUND: 404,
  /** A client id that was used with another body. */
  MODEL_TASK_CONFLICT: 409,
  MODEL_TURN_CONFLICT: 409,
  MODEL_TASK_CLOSED: 409,
  /** Neither the task nor the wallet behind it can pay the turn. */
  MODEL_TASK_UNFUNDED: 409,
  /** The client fenced the creation under this client id. */
  MODEL_TASK_CREATION_FENCED: 409,
  /** A turn of the task is still running, or the history leaves out what an earlier turn answered. */
  MODEL_TURN_CONTEXT_INCOMPLETE: 409,
  MODEL_TURN_ADMISSION_STALE: 409,
  MODEL_TURN_RESULT_UNAVAILABLE: 409,
  MODEL_TURN_EXPIRED: 410,
  MODEL_TURN_INPUT_TOO_LARGE: 413,
  RATE_LIMITED: 429,
  MODEL_TURN_UNAVAILABLE: 503,
} as const)

export type ErrorCode = keyof typeof ERROR_STATUSES

interface MediaErrorRule {
  readonly status: number
  readonly action: MediaErrorAction
}

/** Refusals of a turn's media. The action is advice: nothing acts on it by itself. */
export const MEDIA_ERRORS = Object.freeze({
  MEDIA_PROTOCOL_UNSUPPORTED: { status: 400, action: 'none' },
  MEDIA_MODE_UNSUPPORTED: { status: 422, action: 'choose_model' },
  MEDIA_REFERENCE_UNAVAILABLE: { status: 404, action: 'none' },
  MEDIA_REFERENCE_REUPLOAD_REQUIRED: { status: 409, action: 'reupload' },
  MEDIA_DIGEST_MISMATCH: { status: 409, action: 'none' },
  MEDIA_INPUT_CONFLICT: { status: 409, action: 'none' },
  MEDIA_ADMISSION_STALE: { status: 409, action: 'refresh_preflight' },
  MEDIA_LIMIT_EXCEEDED: { status: 413, action: 'reduce_input' },
  MEDIA_DECODE_FAILED: { status: 422, action: 'none' },
  MEDIA_TOKEN_ACCOUNTING_UNAVAILABLE: { status: 503, action: 'choose_model' },
  MEDIA_RECEIPT_EXPIRED: { status: 410, action: 'none' },
} as const satisfies Record<string, MediaErrorRule>)

export type MediaErrorCode = keyof typeof MEDIA_ERRORS

export const isMediaErrorCode = (code: unknown): code is MediaErrorCode =>
  typeof code === 'string' && Object.hasOwn(MEDIA_ERRORS, code)

/** Why a turn ended without an answer. */
export const TURN_FAILURE_CODES = Object.freeze([
  'MODEL_TURN_INTERRUPTED',
  'MODEL_TURN_CONTEXT_CONFLICT',
  'MODEL_TURN_CONTEXT_INCOMPLETE',
  'MODEL_TURN_INCOMPLETE',
  'MODEL_TURN_OUTPUT_LIMIT',
  'MODEL_TURN_TOOL_INVALID',
  'MODEL_TURN_TIMEOUT',
  'MODEL_TURN_CONTENT_POLICY',
  'MODEL_TURN_UNAVAILABLE',
  'MODEL_TURN_PROTOCOL_INVALID',
  'TASK_CANCELLED',
  'TASK_EXPIRED',
  'CLIENT_CANCELLED',
  'SERVER_SHUTDOWN',
] as const)

export type TurnFailureCode = (typeof TURN_FAILURE_CODES)[number]

/** Only from turn protocol 2 on. */
export const CAPACITY_REJECTED = 'MODEL_TURN_INPUT_CAPACITY_REJECTED'

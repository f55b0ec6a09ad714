/*
 * Reads JSON answers within a byte limit and turns a refusing answer into a single thrown client
 * error. The body may name the code only from a fixed list; otherwise the status decides. A 413 is
 * first tried as an input limit failure, which carries its details along with its code.
 */
import { isPlainObject } from '#shared/kit/records.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { failClient, type InputLimitStage, publicInputLimitFailure } from './client-error.ts'

const ERROR_BODY_BYTES = 8_192
const JSON_BODY_BYTES = 32_768

/** These the service may name itself. */
const PUBLIC_HTTP_CODES = [
  'PROVIDER_STREAM_CAPABILITY_UNAVAILABLE',
  'PROVIDER_STREAM_CLIENT_RUN_ID_REQUIRED',
  'PROVIDER_STREAM_INPUT_TOKEN_BUDGET_UNAVAILABLE',
  'PROVIDER_STREAM_OWNER_DISABLED',
  'PROVIDER_STREAM_RESUME_UNAVAILABLE',
  'PROVIDER_STREAM_RUN_NOT_FOUND',
]

const CODES_OF_STATUS = new Map([
  [401, 'PROVIDER_STREAM_AUTH_REQUIRED'],
  [403, 'PROVIDER_STREAM_ACCESS_DENIED'],
  [429, 'PROVIDER_STREAM_RATE_LIMITED'],
])

interface ReadableAnswer {
  readonly status: number
  readonly text?: () => Promise<string>
}

/** Null for an answer that is empty, too long or no object. Throws for one that is no JSON. */
export async function readBoundedProviderJsonV1(
  response: Pick<ReadableAnswer, 'text'>,
  maxBytes = JSON_BODY_BYTES,
): Promise<UnknownRecord | null> {
  const text = (await response.text?.()) ?? ''
  // The limit counts UTF-8 bytes, not characters, and is applied before parsing.
  if (text === '' || Buffer.byteLength(text) > maxBytes) return null
  const value: unknown = JSON.parse(text)
  return isPlainObject(value) ? value : null
}

/**
 * A listed code wins over the status: 503 with PROVIDER_STREAM_OWNER_DISABLED keeps that code, 503
 * with an unlisted one becomes PROVIDER_STREAM_SERVICE_UNAVAILABLE, and 404 with none becomes
 * PROVIDER_STREAM_HTTP_ERROR.
 */
export function publicHttpErrorCode(status: number, candidate?: unknown): string {
  if (isOneOf(candidate, PUBLIC_HTTP_CODES)) return candidate
  if (status >= 500 && status <= 599) return 'PROVIDER_STREAM_SERVICE_UNAVAILABLE'
  return CODES_OF_STATUS.get(status) ?? 'PROVIDER_STREAM_HTTP_ERROR'
}

/** Throws what may be known of an answer that refuses. */
export async function providerProcessResponseErrorV1(
  response: ReadableAnswer,
  stage: InputLimitStage = 'start',
): Promise<never> {
  // A body that can't be read or parsed counts as none, so the status still yields an error code.
  const payload = await readBoundedProviderJsonV1(response, ERROR_BODY_BYTES).catch(() => null)
  const inner = isPlainObject(payload?.error) ? payload.error : undefined
  const publicFailure = response.status === 413 && payload ? publicInputLimitFailure(inner ?? payload, stage) : null
  if (publicFailure) return failClient(publicFailure.code, { publicFailure })
  // The inner code is looked at only when the outer one is no string.
  const candidate = typeof payload?.code === 'string' ? payload.code : inner?.code
  return failClient(publicHttpErrorCode(response.status, candidate))
}

/*
 * Reads a refusal either as a media error with its own fields or as the plain error envelope, and
 * holds it against the HTTP status in both cases.
 */
import { freeze } from '#shared/kit/plain-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import { isMediaErrorCode, MEDIA_ERRORS } from '../error-codes.ts'
import { createShape } from '../shape.ts'
import type { ModelInputError } from '../wire-records.ts'
import { cleanErrorEnvelope } from './transport.ts'

const MAX_ASSET_IDS = 64

const { assert, count, each, flag, id80, is, record, text } = createShape('MODEL_TURN_MEDIA_ERROR_UNCONFIRMED')

const mediaError = record<ModelInputError>(
  {
    ok: is(false),
    code: text,
    retryable: is(false),
    action: text,
    assetIds: each(id80, { max: MAX_ASSET_IDS, distinct: true }),
    retryAfterMs: count,
  },
  ['assetIds', 'retryAfterMs'],
)

/** A refused admission. A media error counts as one only where media were negotiated. */
export function cleanModelInputError(
  value: unknown,
  status: number,
  mediaNegotiated: boolean = false,
): ModelInputError {
  flag(mediaNegotiated)
  const body = freeze(value)
  const { code } = asRecord(body)
  // On this path a failed check throws the transport code, not the media one.
  if (!mediaNegotiated || !isMediaErrorCode(code)) return cleanErrorEnvelope(body, status)
  const error = mediaError(body)
  // The code decides which status and action must come with it, so a known code under another
  // status is refused.
  assert(MEDIA_ERRORS[code].status === status && MEDIA_ERRORS[code].action === error.action)
  return error
}

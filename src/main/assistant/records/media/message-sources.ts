/*
 * Defines the identity and validity of a media source that came with a user message. The source id
 * is derived from the run digest and the message origin, and cleanMessageSource recomputes it, so
 * a record whose id and origin disagree is refused.
 */
import { digest, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { MAX_MEDIA_SOURCE_BYTES, type MessageMediaOrigin, type MessageMediaSource } from './types.ts'

// The media that came with the user's own messages.

export const MESSAGE_SOURCE_SCHEMA = 'main-media-source-v1'
/**
 * Records of both schemas are accepted, yet messageSourceId digests under the first one for
 * either, so the schema of a record does not change its id.
 */
const SCHEMAS = [MESSAGE_SOURCE_SCHEMA, 'main-goal-media-source-v1'] as const

export function failSource(): never {
  throw codedError('HARNESS_MEDIA_SOURCE_RECORD_UNCONFIRMED')
}

/** The same attachment of a message is the same source, whichever way it came in. */
export const messageSourceId = (runDigest: string, origin: MessageMediaOrigin): string =>
  `media-source-${digest(MESSAGE_SOURCE_SCHEMA, { runDigest, origin }).slice(0, 56)}`

const KEYS = [
  'schema',
  'sourceId',
  'runDigest',
  'goalRevision',
  'origin',
  'type',
  'mimeType',
  'sha256',
  'sizeBytes',
] as const

export const isMessageId = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= 128

export function cleanMessageSource(value: unknown): MessageMediaSource {
  const source = snapshotExact(value, KEYS) as unknown as MessageMediaSource
  const { kind, messageId, messageDigest, attachmentRefDigest } = snapshotExact(source.origin, [
    'kind',
    'messageId',
    'messageDigest',
    'attachmentRefDigest',
  ])
  const { runDigest, goalRevision, type, mimeType, sizeBytes } = source
  // Both type and MIME prefix must agree: type image with image/png passes, with video/mp4 it
  // fails. Sizes run from 1 to MAX_MEDIA_SOURCE_BYTES, so an empty file is no source.
  const isSource =
    isOneOf(source.schema, SCHEMAS) &&
    [runDigest, messageDigest, attachmentRefDigest, source.sha256].every((hash) => matches(hash, HEX64_PATTERN)) &&
    source.sourceId === messageSourceId(runDigest, source.origin) &&
    Number.isSafeInteger(goalRevision) &&
    goalRevision >= 1 &&
    kind === 'message' &&
    isMessageId(messageId) &&
    isOneOf(type, ['image', 'video', 'audio']) &&
    matches(mimeType, /^[a-z0-9.+-]+\/[a-z0-9.+-]+$/) &&
    mimeType.startsWith(`${type}/`) &&
    Number.isSafeInteger(sizeBytes) &&
    sizeBytes >= 1 &&
    sizeBytes <= MAX_MEDIA_SOURCE_BYTES
  return isSource ? source : failSource()
}

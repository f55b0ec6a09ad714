/*
 * Checks and digests the identity of one text fragment of a provider event. An unknown value goes
 * through the cleaner, which tests field by field and gives back a new frozen record; the identity
 * digest is taken from that record and not from the given value. A failed check throws one error
 * code with a label that tells which check it was. The fragment's own digest is computed
 * separately, from its event, text and position.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, type Fail, hex64, isPlainObject, literal, safeInteger, text } from '#shared/kit/records.ts'

const SCHEMA = 'assistant-provider-projection-identity-v1'

/** One piece of an event's text, as it is added to what the user reads. The same piece is added once. */
export interface ProviderProjectionIdentity {
  readonly schema: typeof SCHEMA
  readonly requestId: string
  readonly providerRunId: string
  readonly sequence: number
  readonly eventDigest: string
  readonly fragmentIndex: number
  readonly fragmentCount: number
  readonly fragmentDigest: string
}

const KEYS = [
  'schema',
  'requestId',
  'providerRunId',
  'sequence',
  'eventDigest',
  'fragmentIndex',
  'fragmentCount',
  'fragmentDigest',
] as const

/** Names the check that failed. */
export const refuseProjection =
  (label: string): Fail =>
  () => {
    throw codedError('ASSISTANT_PROVIDER_PROJECTION_IDENTITY_INVALID', label)
  }

const id = (value: unknown, label: string): string =>
  text(value, { maxLength: 180, trimmed: true, noControls: true }, refuseProjection(label))

export function cleanAssistantProviderProjectionIdentityV1(value: unknown): ProviderProjectionIdentity {
  // An object without a prototype is refused here by an explicit test, before its keys are looked
  // at.
  if (!isPlainObject(value) || Object.getPrototypeOf(value) === null) return refuseProjection('record')()
  const given = exactRecord(value, KEYS, refuseProjection('keys'))
  const schema = literal(given.schema, SCHEMA, refuseProjection('schema'))
  const requestId = id(given.requestId, 'requestId')
  const providerRunId = id(given.providerRunId, 'providerRunId')
  const sequence = safeInteger(given.sequence, { min: 1 }, refuseProjection('sequence'))
  const eventDigest = hex64(given.eventDigest, refuseProjection('eventDigest'))
  // The count is checked before the index because it sets the index's upper bound: a count of 3
  // allows 0 to 2, and a count of 1 allows only 0. Both fail under the label "fragment".
  const fragmentCount = safeInteger(given.fragmentCount, { min: 1 }, refuseProjection('fragment'))
  const bounds = { min: 0, max: fragmentCount - 1 }
  const fragmentIndex = safeInteger(given.fragmentIndex, bounds, refuseProjection('fragment'))
  const fragmentDigest = hex64(given.fragmentDigest, refuseProjection('fragmentDigest'))
  return Object.freeze({
    schema,
    requestId,
    providerRunId,
    sequence,
    eventDigest,
    fragmentIndex,
    fragmentCount,
    fragmentDigest,
  })
}

/** What the piece is known by wherever it is written. */
export const assistantProviderProjectionIdentityDigestV1 = (value: unknown): string =>
  digest(SCHEMA, cleanAssistantProviderProjectionIdentityV1(value))

export interface ProjectedFragment {
  readonly eventDigest: string
  readonly fragment: string
  readonly fragmentIndex: number
}

/**
 * The index is part of the digest, so equal text at two places of one event gives two digests.
 */
export const projectedFragmentDigest = ({ eventDigest, fragment, fragmentIndex }: ProjectedFragment): string =>
  digest('assistant-provider-projection-fragment-v1', { eventDigest, fragment, fragmentIndex })

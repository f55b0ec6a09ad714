import { digest, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import type { ProviderProjection } from './types.ts'

const CODE = 'ASSISTANT_PROVIDER_PROJECTION_IDENTITY_INVALID'
const SCHEMA = 'assistant-provider-projection-identity-v1'
const IDS = ['requestId', 'providerRunId'] as const
const DIGESTS = ['eventDigest', 'fragmentDigest'] as const
const COUNTS = ['sequence', 'fragmentIndex', 'fragmentCount'] as const

const isId = (value: unknown) =>
  typeof value === 'string' &&
  value !== '' &&
  value.length <= 180 &&
  value === value.trim() &&
  !/[\u0000-\u001f\u007f]/.test(value)

/** Which piece of a cloud run's stream a delta shows. The same piece is written once, however often it arrives. */
export function cleanProviderProjection(value: unknown) {
  const keys = ['schema', ...IDS, ...DIGESTS, ...COUNTS] as const
  const identity = snapshotExact(value, keys, { code: CODE, label: 'provider projection identity' })
  const { sequence, fragmentIndex, fragmentCount } = identity as unknown as ProviderProjection
  const isValid =
    identity.schema === SCHEMA &&
    IDS.every((key) => isId(identity[key])) &&
    DIGESTS.every((key) => matches(identity[key], HEX64_PATTERN)) &&
    COUNTS.every((key) => Number.isSafeInteger(identity[key])) &&
    sequence >= 1 &&
    fragmentIndex >= 0 &&
    fragmentCount > fragmentIndex
  if (!isValid) throw codedError(CODE, 'provider projection identity is invalid')
  const projectionKey = digest(SCHEMA, identity)
  return Object.freeze({
    eventId: `provider-projection-${projectionKey.slice(0, 40)}`,
    evidenceOf: (delta: string): string =>
      digest('assistant-provider-projection-item-delta-v1', {
        projectionKey,
        deltaDigest: digest('assistant-provider-projection-visible-delta-v1', { delta }),
      }),
  })
}

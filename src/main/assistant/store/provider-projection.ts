import { digest } from '#shared/kit/canonical-json.ts'
import { assistantProviderProjectionIdentityDigestV1 } from '../records/streams/projection-identity.ts'

/** The same piece of a cloud run's stream is written once, however often it arrives. */
export function cleanProviderProjection(value: unknown) {
  const projectionKey = assistantProviderProjectionIdentityDigestV1(value)
  return Object.freeze({
    eventId: `provider-projection-${projectionKey.slice(0, 40)}`,
    evidenceOf: (delta: string): string =>
      digest('assistant-provider-projection-item-delta-v1', {
        projectionKey,
        deltaDigest: digest('assistant-provider-projection-visible-delta-v1', { delta }),
      }),
  })
}

/*
 * Exercises the consent rules from the bare record up to the capture check. One fixed offer,
 * created at 1000 ms, feeds the table of refused histories and the deadline test. The last test
 * runs an authority over a single in-memory variable and follows one consent from offer through
 * approval and permit to revocation.
 */
import { expect, test } from 'vitest'
import { changed, HEX, IMAGE_PROFILE } from '#shared/models/protocols/testing.ts'
import * as referenceCapture from './reference-capture.ts'
import type { ReferenceManifest } from '#main/generation/records/references/reference-manifest.ts'
import type { RunRequest } from '#main/generation/records/references/types.ts'
import { createAuthority } from './voice-consent-authority.ts'
import { proveConsentForCapture } from './voice-consent-proof.ts'
import * as voiceConsent from './voice-consent.ts'
import { assertApproved, type ConsentEvent, fromCaptured, offer, type VoiceConsent } from './voice-consent.ts'

const MODEL = { modelId: 'tessary-torvaline-s1', specId: 'voice-clone' }
const SAMPLE = { sourceAssetId: 'sample', sha256: HEX, mimeType: 'audio/wav', sizeBytes: 9 }
const MANIFEST: ReferenceManifest = {
  accountDigest: HEX,
  appId: 'app',
  contextDigest: HEX,
  sources: [{ sourceIndex: 0, kind: 'audio', origin: null, ...SAMPLE }],
}
const BINDING = fromCaptured({
  ...MODEL,
  entry: 'assistant',
  scopeDigest: HEX,
  inputDigest: HEX,
  nodeId: 'node',
  executionIdentity: { executionRequestId: 'request', generationAttemptId: 'attempt' },
  manifest: MANIFEST,
})
const TITLES = { nodeTitle: '旁白', sampleTitle: '样本' }
/**
 * Created at 1000, the offer expires at 301000, which is 1000 plus the window of 300000 ms.
 */
const OFFERED = offer({ binding: BINDING, ...TITLES, now: 1000 })

/**
 * Replays event types on the offer, all at the same moment. A forbidden step throws from here, so
 * callers wrap this call in the function given to expect.
 */
function after(types: readonly string[], elapsed = 0): VoiceConsent {
  const eventOf = (type: string) =>
    ({ type, consentId: OFFERED.id, source: 'user', at: 1000 + elapsed }) as ConsentEvent
  return types.reduce((record, type) => voiceConsent.advance(record, eventOf(type)), OFFERED)
}

// An approval exactly at the deadline is already late, while a rejection at that moment is
// accepted and merely leaves no approval. Repeating a decision or a revocation is harmless;
// switching sides after one is refused as DECIDED.
test.each([
  [[], 0, 'REQUIRED'],
  [['approve'], 300_000, 'EXPIRED'],
  [['reject', 'reject'], 300_000, 'REQUIRED'],
  [['reject', 'approve'], 0, 'DECIDED'],
  [['revoke'], 0, 'INVALID'],
  [['approve', 'revoke', 'revoke'], 0, 'REQUIRED'],
  [['approve', 'revoke', 'approve'], 0, 'DECIDED'],
])('%j after %d ms lets no clone through: %s', (types, elapsed, reason) => {
  expect(() => assertApproved(after(types, elapsed), BINDING)).toThrow(`VOICE_CONSENT_${reason}`)
})

test('an approval in time holds for its own run only, and its deadline cannot be moved', () => {
  // One millisecond before the end: 1000 + 299999 = 300999, just below 301000. The second approval
  // changes nothing.
  const approved = after(['approve', 'approve'], 299_999)
  expect(assertApproved(approved, BINDING).decision?.at).toBe(300_999)
  expect(() => assertApproved(approved, { ...BINDING, generationAttemptId: 'next' })).toThrow('CONSENT_CHANGED')
  // An expiry of 2000 lies within the permitted range, so it is the id, computed over the original
  // expiry, that exposes the edit.
  expect(() => voiceConsent.clean({ ...OFFERED, expiresAt: 2000 })).toThrow('CONSENT_INVALID')
})

test('a sample leaves the machine only with a live permit of the user for this very sample', async () => {
  let stored: VoiceConsent | undefined
  const authority = createAuthority<string>({
    read: () => stored,
    // Plays the durable store by applying the same advance step as the authority, so its answer
    // equals the record that the authority expects.
    append: (write) => (stored = write.type === 'offered' ? write.record : voiceConsent.advance(stored!, write.event)),
    assertCurrent: () => true,
    authorizeUser: ({ actor }) => actor === 'page',
  })
  const { id: consentId } = await authority.request(BINDING, TITLES)
  const decide = (decision: ConsentEvent['type'], actor = 'page') =>
    authority.decide({ binding: BINDING, consentId, decision, actor })
  await expect(decide('approve', 'model')).rejects.toThrow('USER_REQUIRED')
  const record = await decide('approve')
  // A second request returns the approved record instead of making a new offer.
  expect(await authority.request(BINDING, TITLES)).toEqual(record)

  const permit = await authority.permit(BINDING)
  const profile = { ...IMAGE_PROFILE, ...MODEL, operation: 'audio.voice-clone' } as const
  const request = { node: { id: 'node' } } as RunRequest
  proveConsentForCapture({ record, permit }, MANIFEST, request, profile)
  expect(() => referenceCapture.preflight(MANIFEST, request, profile)).toThrow('NOT_CONNECTED')
  // The copied permit has the right fields but was never issued, so it fails on identity.
  expect(() => referenceCapture.preflight(MANIFEST, request, profile, { record, permit: { ...permit } })).toThrow(
    'CONSENT_REQUIRED',
  )
  // Only the size differs, 10 instead of 9. Record and permit still match each other, and the
  // refusal comes from comparing the sample.
  const otherSample = changed(MANIFEST, 'sources.0.sizeBytes', 10)
  expect(() => referenceCapture.preflight(otherSample, request, profile, { record, permit })).toThrow('CONSENT_CHANGED')
  await decide('revoke')
  // The token is still in the set of issued permits; the fresh read finds the revocation.
  await expect(authority.assertPermit(permit, BINDING)).rejects.toThrow('CONSENT_REQUIRED')
})

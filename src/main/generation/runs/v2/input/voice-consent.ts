/*
 * Defines the consent record and the pure steps that create, validate, change and check it. A
 * captured run becomes a binding, an offer wraps that binding with the reviewed titles and terms,
 * and advance applies a user's event to give the next record. Each new record goes through the
 * same validator that stored ones do, so both obey the same rules. Nothing is stored and no clock
 * is read here: times come in as arguments.
 */
import { sha256 } from '#primitives'
import { VOICE_STUDIO_MODEL_ID } from '#shared/generation/capabilities/audio-rules.ts'
import { canonical, clone, exact, fail, id, integer, oneOf, sha } from '#shared/models/protocols/run-v2/core.ts'
import { VOICE_CONSENT_TERMS as TERMS } from '#shared/generation/voice-terms.ts'
import { text } from '#shared/kit/records.ts'
import { isMimeTypeOf } from '#main/media/inputs/media-metadata.ts'
import {
  cleanManifest,
  MAX_SOURCE_BYTES,
  type ReferenceManifest,
  type ReferenceSource,
} from '#main/generation/records/references/reference-manifest.ts'
import type { RunIdentity } from '#main/generation/records/references/types.ts'

// The user's recorded statement that they hold the rights to one voice sample, for one generation.

export const SCHEMA = 'voice-generation-consent-v1'
export const BINDING = 'voice-generation-consent-binding-v1'

/**
 * Five minutes to decide. The value is also the upper limit when a record is validated, so
 * lowering it would invalidate stored records that were offered with the longer window.
 */
const DECISION_WINDOW_MS = 300_000
const SPEC_ID = 'voice-clone'

export type VoiceSample = Pick<ReferenceSource, 'sourceAssetId' | 'sha256' | 'mimeType' | 'sizeBytes'>

export interface ConsentBinding extends RunIdentity {
  readonly schema: typeof BINDING
  readonly entry: 'manual' | 'assistant'
  readonly accountDigest: string
  readonly appId: string
  readonly scopeDigest: string
  readonly referenceContextDigest: string
  readonly nodeId: string
  readonly inputDigest: string
  readonly modelId: string
  readonly specId: string
  readonly sample: VoiceSample
}

export interface ConsentTitles {
  readonly nodeTitle: string
  readonly sampleTitle: string
}

export interface VoiceConsent {
  readonly schema: typeof SCHEMA
  readonly id: string
  readonly binding: ConsentBinding
  readonly review: ConsentTitles & { readonly terms: typeof TERMS }
  readonly createdAt: number
  /** The end of the time to decide. An approval given before it does not expire. */
  readonly expiresAt: number
  readonly decision: { readonly source: 'user'; readonly value: 'approve' | 'reject'; readonly at: number } | null
  readonly revokedAt: number | null
}

export interface ConsentEvent {
  readonly type: 'approve' | 'reject' | 'revoke'
  readonly consentId: string
  readonly source: 'user'
  readonly at: number
}

export interface CapturedRun extends Pick<
  ConsentBinding,
  'entry' | 'scopeDigest' | 'nodeId' | 'inputDigest' | 'modelId' | 'specId'
> {
  readonly executionIdentity: RunIdentity
  readonly manifest: ReferenceManifest
}

const DIGEST_KEYS = ['accountDigest', 'scopeDigest', 'referenceContextDigest', 'inputDigest'] as const
/**
 * The longest accepted length of each id. The keys double as the list of id fields that a binding
 * must have.
 */
const ID_BOUNDS = { appId: 80, nodeId: 256, executionRequestId: 180, generationAttemptId: 180 } as const
const ID_KEYS = Object.keys(ID_BOUNDS) as (keyof typeof ID_BOUNDS)[]

const invalid = () => fail('VOICE_CONSENT_INVALID')
const shownText = (value: unknown, maxCodePoints: number) =>
  text(value, { maxCodePoints, trimmed: true, noControls: true }, invalid)

/**
 * The fixed prefix separates these digests from a plain hash of the same canonical text. Changing
 * it would invalidate stored record ids, which are recomputed on validation.
 */
export const consentHash = (value: unknown): string => sha256(`tessary-voice-consent-v1\n${canonical(value)}`)

/**
 * The id is derived from what the user was shown and when. The decision and the revocation are
 * left out, so it stays the same through the life of the record, and editing a covered field
 * breaks the match.
 */
function consentId({ binding, review, createdAt, expiresAt }: Record<string, unknown>): string {
  return `voice-consent-${consentHash({ binding, review, createdAt, expiresAt }).slice(0, 48)}`
}

export function sampleOf({ sourceAssetId, sha256, mimeType, sizeBytes }: VoiceSample): VoiceSample {
  return { sourceAssetId, sha256, mimeType, sizeBytes }
}

/**
 * Validates untyped input, since bindings also arrive from storage. The order of the checks
 * decides which failure is seen first; a wrong schema, model or spec is reported before the
 * digests and ids are looked at.
 */
export function cleanBinding(value: unknown): ConsentBinding {
  const binding = exact(clone(value), ['schema', 'entry', ...DIGEST_KEYS, ...ID_KEYS, 'modelId', 'specId', 'sample'])
  if (binding.schema !== BINDING || binding.modelId !== VOICE_STUDIO_MODEL_ID || binding.specId !== SPEC_ID) invalid()
  oneOf(binding.entry, ['manual', 'assistant'])
  for (const key of DIGEST_KEYS) sha(binding[key])
  for (const key of ID_KEYS) id(binding[key], ID_BOUNDS[key])
  const sample = exact(binding.sample, ['sourceAssetId', 'sha256', 'mimeType', 'sizeBytes'])
  sha(sample.sha256)
  integer(sample.sizeBytes, 1, MAX_SOURCE_BYTES)
  shownText(sample.sourceAssetId, 512)
  return isMimeTypeOf('audio', sample.mimeType) ? (binding as ConsentBinding) : invalid()
}

/**
 * Account, app, context and sample come from the validated manifest. They are spread last, so
 * fields of the same name in the run cannot override them.
 */
export function fromCaptured({ manifest, executionIdentity, ...run }: CapturedRun): ConsentBinding {
  const { accountDigest, appId, contextDigest, sources } = cleanManifest(manifest)
  const identity = exact(executionIdentity, ['executionRequestId', 'generationAttemptId'])
  const [source, another] = sources
  // Exactly one source is allowed, and it must be audio; an empty manifest fails here too.
  if (source?.kind !== 'audio' || another) return fail('VOICE_CONSENT_SAMPLE')
  const captured = { accountDigest, appId, referenceContextDigest: contextDigest, sample: sampleOf(source) }
  return cleanBinding({ schema: BINDING, ...run, ...identity, ...captured })
}

function checkDecision(value: unknown, createdAt: number, expiresAt: number): void {
  const decision = exact(value, ['source', 'value', 'at'])
  oneOf(decision.value, ['approve', 'reject'])
  if (decision.source !== 'user') fail('VOICE_CONSENT_USER_REQUIRED')
  // The deadline is exclusive and binds approvals only. With an expiry of 301000, an approval at
  // 300999 holds and one at 301000 has expired, while a rejection at 301000 is still valid.
  if (integer(decision.at, createdAt) >= expiresAt && decision.value === 'approve') fail('VOICE_CONSENT_EXPIRED')
}

export function clean(value: unknown): VoiceConsent {
  const keys = ['schema', 'id', 'binding', 'review', 'createdAt', 'expiresAt', 'decision', 'revokedAt'] as const
  const record = exact(clone(value), keys)
  if (record.schema !== SCHEMA) invalid()
  cleanBinding(record.binding)
  const review = exact(record.review, ['nodeTitle', 'sampleTitle', 'terms'])
  for (const title of [review.nodeTitle, review.sampleTitle]) shownText(title, 160)
  if (review.terms !== TERMS) invalid()
  const createdAt = integer(record.createdAt, 1)
  // At least one millisecond and at most the full window after creation.
  const expiresAt = integer(record.expiresAt, createdAt + 1, createdAt + DECISION_WINDOW_MS)
  if (record.id !== consentId(record)) invalid()
  if (record.decision !== null) checkDecision(record.decision, createdAt, expiresAt)
  const consent = record as VoiceConsent
  if (consent.revokedAt !== null) {
    // A revocation needs an approval and may not precede it. For an undecided or rejected record
    // the second argument itself throws before the number is examined.
    integer(consent.revokedAt, consent.decision?.value === 'approve' ? consent.decision.at : invalid())
  }
  return consent
}

/**
 * Later validation recomputes the id from the same four values, so they are gathered once and used
 * for both the id and the record.
 */
export function offer(terms: ConsentTitles & { readonly binding: ConsentBinding; readonly now: number }): VoiceConsent {
  const binding = cleanBinding(terms.binding)
  const createdAt = integer(terms.now, 1)
  const review = { nodeTitle: terms.nodeTitle, sampleTitle: terms.sampleTitle, terms: TERMS }
  const offered = { binding, review, createdAt, expiresAt: createdAt + DECISION_WINDOW_MS }
  return clean({ schema: SCHEMA, id: consentId(offered), ...offered, decision: null, revokedAt: null })
}

/**
 * Returns the next record and leaves the stored one to the caller. Allowed paths are undecided to
 * approved or rejected, and approved to revoked.
 */
export function advance(value: VoiceConsent, given: ConsentEvent): VoiceConsent {
  const record = clean(value)
  const event = exact(given, ['type', 'consentId', 'source', 'at'])
  if (event.consentId !== record.id || event.source !== 'user') fail('VOICE_CONSENT_USER_REQUIRED')
  // An event may not be older than the offer. Whether an approval came in time is judged when the
  // new record is validated.
  const at = integer(event.at, record.createdAt)
  const type = oneOf(event.type, ['approve', 'reject', 'revoke'])
  const { decision, revokedAt } = record
  if (type === 'revoke') {
    if (decision?.value !== 'approve' || at < decision.at) invalid()
    // A second revocation keeps the time of the first. The deadline is not consulted, so an
    // approval can be withdrawn after the window has closed.
    return revokedAt === null ? clean({ ...record, revokedAt: at }) : record
  }
  // Repeating the same decision returns the record with its original time, even after the
  // deadline. An approval that follows a revocation is refused, so a withdrawn consent cannot be
  // revived.
  if (decision) return decision.value === type && revokedAt === null ? record : fail('VOICE_CONSENT_DECIDED')
  return clean({ ...record, decision: { source: 'user', value: type, at } })
}

/**
 * No current time is needed: an approval's punctuality was settled against its own timestamp
 * during validation. A foreign binding is reported as CHANGED before the decision is looked at.
 */
export function assertApproved(value: unknown, expected: ConsentBinding): VoiceConsent {
  const record = clean(value)
  if (canonical(record.binding) !== canonical(cleanBinding(expected))) fail('VOICE_CONSENT_CHANGED')
  return record.decision?.value === 'approve' && record.revokedAt === null ? record : fail('VOICE_CONSENT_REQUIRED')
}

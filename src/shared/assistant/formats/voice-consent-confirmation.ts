/*
 * Builds and checks the confirmation of a voice consent. `fromRecord` flattens a stored consent
 * record, adds the goal revision and a summary sentence, and hands the whole to `clean`, which can
 * also be given a foreign value directly. Built and received confirmations therefore meet the same
 * rules, and a broken rule throws the one code of this module.
 */
import { VOICE_CONSENT_TERMS } from '#shared/generation/voice-terms.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, literal, matching, safeInteger, text, type Fail } from '#shared/kit/records.ts'

export const SCHEMA = 'assistant-main-voice-consent-confirmation-v1'
export const TERMS = VOICE_CONSENT_TERMS
export const CONSENT_TEXT = '我确认已获得该参考音频中声音权利人的授权，并同意将其用于本次音色克隆生成。'

const LIFETIME_MS = 300_000

/** The user's word that they hold the rights to a voice, before it is cloned. */
export interface VoiceConsentConfirmation {
  readonly schema: typeof SCHEMA
  /** The id of the consent record. */
  readonly confirmationId: string
  readonly goalRevision: number
  readonly nodeTitle: string
  readonly sampleTitle: string
  readonly terms: typeof TERMS
  readonly createdAt: number
  readonly expiresAt: number
  readonly summary: string
}

export interface VoiceConsentRecord {
  readonly id: string
  readonly review: Pick<VoiceConsentConfirmation, 'nodeTitle' | 'sampleTitle' | 'terms'>
  readonly createdAt: number
  readonly expiresAt: number
}

const fail: Fail = () => {
  throw codedError('VOICE_CONSENT_CONFIRMATION_INVALID')
}

function title(value: unknown): string {
  const read = text(value, { maxCodePoints: 160, noControls: true }, fail)
  // A title of nothing but spaces is refused, yet an accepted title keeps its outer spaces,
  // because the untrimmed text is returned.
  return read.trim() === '' ? fail() : read
}

export function summary(review: Pick<VoiceConsentConfirmation, 'nodeTitle' | 'sampleTitle'>): string {
  return `确认“${review.sampleTitle}”的声音授权，用于“${review.nodeTitle}”本次音色克隆。`
}

export function clean(value: unknown): VoiceConsentConfirmation {
  const record = exactRecord(
    value,
    [
      'schema',
      'confirmationId',
      'goalRevision',
      'nodeTitle',
      'sampleTitle',
      'terms',
      'createdAt',
      'expiresAt',
      'summary',
    ],
    fail,
  )
  // Titles and creation time are read first, since the summary and the expiry below are checked
  // against them.
  const titles = { nodeTitle: title(record.nodeTitle), sampleTitle: title(record.sampleTitle) }
  const createdAt = safeInteger(record.createdAt, { min: 1 }, fail)
  // With createdAt 1,000,000, expiresAt may lie from 1,000,001 to 1,300,000. The clock is not
  // consulted here. The summary must equal the sentence rebuilt from the checked titles, so new
  // wording in `summary` makes confirmations with the earlier wording invalid.
  return Object.freeze({
    schema: literal(record.schema, SCHEMA, fail),
    confirmationId: matching(record.confirmationId, /^voice-consent-[0-9a-f]{48}$/, fail),
    goalRevision: safeInteger(record.goalRevision, { min: 1 }, fail),
    ...titles,
    terms: literal(record.terms, TERMS, fail),
    createdAt,
    expiresAt: safeInteger(record.expiresAt, { min: createdAt + 1, max: createdAt + LIFETIME_MS }, fail),
    summary: literal(record.summary, summary(titles), fail),
  })
}

export function fromRecord(record: VoiceConsentRecord, goalRevision: number): VoiceConsentConfirmation {
  const { id, createdAt, expiresAt } = record
  const { nodeTitle, sampleTitle, terms } = record.review
  const fields = { schema: SCHEMA, confirmationId: id, goalRevision, nodeTitle, sampleTitle, terms }
  return clean({ ...fields, createdAt, expiresAt, summary: summary(record.review) })
}

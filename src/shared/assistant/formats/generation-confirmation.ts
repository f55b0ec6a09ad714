/*
 * Validates a paid generation's confirmation in seven schema variants and builds its summary line.
 * The schema is read first, because it decides whether a review must be present, which cleaner
 * reads it and how strict the expiry is. The summary is then rebuilt from the checked base fields
 * and must equal the one in the record. Last, the review is read in full and its charge is held
 * against `costPoints`.
 */
import { codedError } from '#shared/kit/errors.ts'
import {
  exactRecord,
  type Fail,
  finiteNumber,
  literal,
  matching,
  oneOf,
  orNull,
  plainRecord,
  safeInteger,
  text,
} from '#shared/kit/records.ts'
import {
  type AudioReview,
  cleanAudioReview,
  cleanImageRunReview,
  cleanMediaReview,
  cleanReview,
  cleanTextReview,
  type CountedReview,
  type PlainReview,
} from './generation-review.ts'

export const SCHEMA = 'assistant-main-generation-confirmation-v1'
export const IMAGE_SCHEMA = 'assistant-main-generation-confirmation-v2'
export const REVIEW_SCHEMA = 'assistant-main-generation-confirmation-v3'
export const MEDIA_SCHEMA = 'assistant-main-generation-confirmation-v4'
export const IMAGE_V2_SCHEMA = 'assistant-main-generation-confirmation-v5'
export const TEXT_SCHEMA = 'assistant-main-generation-confirmation-v6'
export const AUDIO_SCHEMA = 'assistant-main-generation-confirmation-v7'

/**
 * 300,000 ms is five minutes.
 */
const LIFETIME_MS = 300_000

const BASE_KEYS = [
  'schema',
  'confirmationId',
  'goalRevision',
  'nodeTitle',
  'modelTitle',
  'specLabel',
  'costPoints',
  'createdAt',
  'expiresAt',
  'summary',
] as const

/**
 * Serves two purposes: `readReview` picks the cleaner from it, and `summary` tests membership to
 * decide whether a quote may be shown as an upper bound. A new counted schema needs an entry for
 * both.
 */
const COUNTED_REVIEWS = {
  [MEDIA_SCHEMA]: cleanMediaReview,
  [IMAGE_V2_SCHEMA]: cleanImageRunReview,
  [TEXT_SCHEMA]: cleanTextReview,
  [AUDIO_SCHEMA]: cleanAudioReview,
} as const

export const GENERATION_SCHEMAS = Object.freeze([
  SCHEMA,
  IMAGE_SCHEMA,
  REVIEW_SCHEMA,
  MEDIA_SCHEMA,
  IMAGE_V2_SCHEMA,
  TEXT_SCHEMA,
  AUDIO_SCHEMA,
] as const)

interface BaseReview {
  readonly confirmationId: string
  readonly goalRevision: number
  readonly nodeTitle: string
  readonly modelTitle: string
  readonly specLabel: string
  readonly costPoints: number
  readonly createdAt: number
  readonly expiresAt: number
  readonly summary: string
}

/** One paid generation as its confirmation card shows it. A decision names the id and nothing else. */
export type GenerationReview = BaseReview &
  (
    | { readonly schema: typeof SCHEMA | typeof IMAGE_SCHEMA; readonly review?: undefined }
    | { readonly schema: typeof REVIEW_SCHEMA; readonly review: PlainReview }
    | {
        readonly schema: typeof MEDIA_SCHEMA | typeof IMAGE_V2_SCHEMA | typeof TEXT_SCHEMA
        readonly review: CountedReview
      }
    | { readonly schema: typeof AUDIO_SCHEMA; readonly review: AudioReview }
  )

const fail: Fail = () => {
  throw codedError('GENERATION_CONFIRMATION_INVALID')
}
/**
 * Used when the charge and the cost disagree. It throws the same code as the review cleaners, so
 * callers see one code for a bad review, whether its form or its price is wrong.
 */
const reviewFails: Fail = () => {
  throw codedError('GENERATION_REVIEW_INVALID')
}

type SummaryFields = Pick<BaseReview, 'nodeTitle' | 'modelTitle' | 'specLabel' | 'costPoints'> & {
  readonly schema: string
  readonly review?: unknown
}

/**
 * `clean` compares a record's text with this result, so changing the wording or punctuation makes
 * records with the former text fail. With an upper-bound media review, titles A, B and C and a
 * cost of 12.5, the result is "生成A · B · C；最多 12.5 积分".
 */
export function summary(record: SummaryFields): string {
  const { schema, nodeTitle, modelTitle, specLabel, costPoints } = record
  // Without a review both values are undefined, which gives the wording for generating and an
  // unqualified cost.
  const { kind, quoteKind } = (record.review ?? {}) as Partial<CountedReview>
  const isTranscription = schema === TEXT_SCHEMA || (schema === AUDIO_SCHEMA && kind === 'audio-transcription')
  const isUpperBound = schema in COUNTED_REVIEWS && quoteKind === 'upper_bound'
  const title = `${isTranscription ? '转写' : '生成'}${nodeTitle} · ${modelTitle} · ${specLabel}`
  return `${title}；${isUpperBound ? '最多 ' : ''}${JSON.stringify(costPoints)} 积分`
}

/**
 * Under the first schema the lower and upper bound coincide, so the expiry must be exactly five
 * minutes after creation. The others allow a shorter life: with `createdAt` 1000, the first takes
 * only 301000 and the rest take 1001 to 301000.
 */
function readExpiry(value: unknown, createdAt: number, schema: string): number {
  const end = createdAt + LIFETIME_MS
  return safeInteger(value, { min: schema === SCHEMA ? end : createdAt + 1, max: end }, fail)
}

export function clean(value: unknown): GenerationReview {
  const schema = oneOf(plainRecord(value, fail).schema, GENERATION_SCHEMAS, fail)
  const hasReview = schema !== SCHEMA && schema !== IMAGE_SCHEMA
  const record = exactRecord(value, hasReview ? [...BASE_KEYS, 'review'] : BASE_KEYS, fail)
  const title = (member: unknown) => text(member, { maxLength: 160, noControls: true }, fail)
  // The summary of an audio generation depends on its kind, so its review is read first.
  const review =
    schema === AUDIO_SCHEMA ? cleanAudioReview(record.review) : orNull(() => plainRecord(record.review, fail))
  const createdAt = safeInteger(record.createdAt, { min: 1 }, fail)
  const base = {
    schema,
    confirmationId: matching(record.confirmationId, /^generate-confirm-[0-9a-f]{48}$/, fail),
    goalRevision: safeInteger(record.goalRevision, { min: 1 }, fail),
    nodeTitle: title(record.nodeTitle),
    modelTitle: title(record.modelTitle),
    specLabel: title(record.specLabel),
    costPoints: finiteNumber(record.costPoints, { min: 0 }, fail),
    createdAt,
    expiresAt: readExpiry(record.expiresAt, createdAt, schema),
  }
  // Outside the audio schema, the review used for this text has had no check of its fields yet.
  // `readReview` makes that check below, before anything is returned, so a summary built from a
  // malformed review never leaves this function.
  const cleaned = { ...base, summary: literal(record.summary, summary({ ...base, review }), fail) }
  return Object.freeze(
    hasReview ? { ...cleaned, review: readReview(schema, record.review, base.costPoints) } : cleaned,
  ) as GenerationReview
}

/**
 * The plain review compares charges as numbers, so the way the decimal is written does not matter.
 * Counted reviews compare the text itself: for a cost of 12.5 only "12.5" fits. An audio review is
 * cleaned a second time here, from the raw value.
 */
function readReview(schema: string, review: unknown, costPoints: number): PlainReview {
  if (schema === REVIEW_SCHEMA) {
    const plain = cleanReview(review)
    return Number(plain.chargePoints) === costPoints ? plain : reviewFails()
  }
  const counted = COUNTED_REVIEWS[schema as keyof typeof COUNTED_REVIEWS](review)
  return counted.chargePoints === JSON.stringify(costPoints) ? counted : reviewFails()
}

/*
 * Validates the review part of a confirmation card: what would be generated, how many outputs and
 * at what charge. A shared reader checks the common fields under a set of rules, and a second adds
 * the count range and quote kind. The exported cleaners differ in the rules they pass and in what
 * they demand afterwards. Audio adds settings that must fit their purpose, and these also select
 * the rules for the remaining fields.
 */
import { codedError } from '#shared/kit/errors.ts'
import {
  DECIMAL_PATTERN,
  exactRecord,
  type Fail,
  finiteNumber,
  matching,
  nullable,
  oneOf,
  safeInteger,
  text,
} from '#shared/kit/records.ts'

// What a confirmation card says of the generation that it would pay for.

const PLAIN_KEYS = ['kind', 'count', 'aspectRatio', 'specLabel', 'durationSeconds', 'prompt', 'chargePoints'] as const
const COUNTED_KEYS = [...PLAIN_KEYS, 'countMin', 'quoteKind'] as const
const AUDIO_KEYS = ['purpose', 'format', 'voice', 'voiceLabel', 'voiceDescription', 'language'] as const
const AUDIO_PURPOSES = ['speech', 'transcribe', 'voice-design', 'voice-clone'] as const
const SECONDS_PER_DAY = 86_400

export type ReviewKind = 'image' | 'video' | 'audio' | 'audio-transcription'

export interface PlainReview {
  readonly kind: ReviewKind
  /** The most outputs. */
  readonly count: number
  readonly aspectRatio: string | null
  readonly specLabel: string
  readonly durationSeconds: number | null
  readonly prompt: string
  readonly chargePoints: string
}

export interface CountedReview extends PlainReview {
  readonly countMin: number
  readonly quoteKind: 'exact' | 'upper_bound'
}

export interface AudioSettings {
  readonly purpose: (typeof AUDIO_PURPOSES)[number]
  readonly format: 'mp3' | 'wav' | null
  readonly voice: string | null
  readonly voiceLabel: string | null
  readonly voiceDescription: string | null
  readonly language: string | null
}

export interface AudioReview extends CountedReview {
  readonly audioSettings: AudioSettings
}

interface ReviewRules {
  readonly kinds: readonly ReviewKind[]
  readonly maxCount: number
  readonly allowEmptyPrompt?: boolean
}

const PLAIN: ReviewRules = { kinds: ['image', 'video', 'audio'], maxCount: 32 }
/**
 * Also the base for audio that is not a transcription, where `cleanAudioReview` narrows the kinds
 * to "audio" and keeps the limit of 8.
 */
const MEDIA: ReviewRules = { kinds: ['audio', 'video'], maxCount: 8 }
const IMAGE_RUN: ReviewRules = { kinds: ['image'], maxCount: 64 }
/**
 * The only rules that let the prompt be empty.
 */
const TRANSCRIPTION: ReviewRules = { kinds: ['audio-transcription'], maxCount: 1, allowEmptyPrompt: true }

const fail: Fail = () => {
  throw codedError('GENERATION_REVIEW_INVALID')
}

function readPlain(record: Readonly<Record<keyof PlainReview, unknown>>, rules: ReviewRules): PlainReview {
  const prompt = text(record.prompt, { maxLength: 120_000, allowEmpty: rules.allowEmptyPrompt === true }, fail)
  // The smallest positive number as minimum shuts out zero but lets fractions of a second through.
  // Exactly one day is still accepted.
  const seconds = (value: unknown) => finiteNumber(value, { min: Number.MIN_VALUE, max: SECONDS_PER_DAY }, fail)
  return {
    kind: oneOf(record.kind, rules.kinds, fail),
    count: safeInteger(record.count, { min: 1, max: rules.maxCount }, fail),
    aspectRatio: nullable(record.aspectRatio, (ratio) => matching(ratio, /^\d{1,5}:\d{1,5}$/, fail)),
    specLabel: text(record.specLabel, { maxLength: 160, noControls: true }, fail),
    durationSeconds: nullable(record.durationSeconds, seconds),
    prompt: /[\u0000\u0008\u000b\u000c]/.test(prompt) ? fail() : prompt,
    chargePoints: matching(text(record.chargePoints, { maxLength: 64 }, fail), DECIMAL_PATTERN, fail),
  }
}

/**
 * The plain fields are read first because the checked `count` is the upper bound of `countMin`. A
 * count of 4 allows a minimum of 1 to 4; a count of 1 allows only 1.
 */
function readCounted(record: Readonly<Record<keyof CountedReview, unknown>>, rules: ReviewRules): CountedReview {
  const plain = readPlain(record, rules)
  return {
    ...plain,
    countMin: safeInteger(record.countMin, { min: 1, max: plain.count }, fail),
    quoteKind: oneOf(record.quoteKind, ['exact', 'upper_bound'], fail),
  }
}

export function cleanReview(value: unknown): PlainReview {
  return Object.freeze(readPlain(exactRecord(value, PLAIN_KEYS, fail), PLAIN))
}

/**
 * Turns a set of rules into a cleaner. The exact key check comes before any field is read.
 */
const counted = (rules: ReviewRules) => (value: unknown) =>
  Object.freeze(readCounted(exactRecord(value, COUNTED_KEYS, fail), rules))

export const cleanMediaReview = counted(MEDIA)
export const cleanImageRunReview = counted(IMAGE_RUN)

/**
 * A transcription has neither picture shape nor requested length, so both fields must be present
 * and null. `cleanAudioReview` reuses this for its "transcribe" purpose.
 */
export function cleanTextReview(value: unknown): CountedReview {
  const review = counted(TRANSCRIPTION)(value)
  return review.aspectRatio === null && review.durationSeconds === null ? review : fail()
}

function readAudioSettings(value: unknown): AudioSettings {
  const record = exactRecord(value, AUDIO_KEYS, fail)
  // Text of nothing but whitespace is refused, yet accepted text is returned untrimmed. A setting
  // that does not apply must therefore be null, not blank.
  const boundedText = (maxCodePoints: number) => (member: unknown) => {
    const read = text(member, { maxCodePoints, noControls: true }, fail)
    return read.trim() === '' ? fail() : read
  }
  return Object.freeze({
    purpose: oneOf(record.purpose, AUDIO_PURPOSES, fail),
    format: oneOf(record.format, ['mp3', 'wav', null], fail),
    voice: nullable(record.voice, boundedText(160)),
    voiceLabel: nullable(record.voiceLabel, boundedText(160)),
    voiceDescription: nullable(record.voiceDescription, boundedText(500)),
    language: nullable(record.language, boundedText(80)),
  })
}

/** Each purpose has settings of its own, and none of another's. */
function settingsFit(settings: AudioSettings): boolean {
  // Most lines compare two booleans, so they demand a setting where it belongs and forbid it
  // elsewhere. "speech" needs format, voice and voice label; "voice-design" needs format and
  // description; "voice-clone" needs format alone. "transcribe" must have no format and is the one
  // purpose that may name a language, though it need not.
  const { purpose, format, voice, voiceLabel, voiceDescription, language } = settings
  return (
    (format === null) === (purpose === 'transcribe') &&
    (voice !== null) === (purpose === 'speech') &&
    (voiceLabel !== null) === (purpose === 'speech') &&
    (voiceDescription !== null) === (purpose === 'voice-design') &&
    (language === null || purpose === 'transcribe')
  )
}

/**
 * `audioSettings` is split off first, since the counted cleaners accept only their own keys and
 * would refuse it. It is put back on the finished result.
 */
export function cleanAudioReview(value: unknown): AudioReview {
  const { audioSettings, ...review } = exactRecord(value, [...COUNTED_KEYS, 'audioSettings'], fail)
  const settings = readAudioSettings(audioSettings)
  if (!settingsFit(settings) || review.aspectRatio !== null || review.durationSeconds !== null) fail()
  // The purpose fixes the kind: "transcribe" requires "audio-transcription" with a count of 1, and
  // the other purposes require "audio" with a count of up to 8 and a prompt that is not empty.
  const readRest = settings.purpose === 'transcribe' ? cleanTextReview : counted({ ...MEDIA, kinds: ['audio'] })
  return Object.freeze({ ...readRest(review), audioSettings: settings })
}

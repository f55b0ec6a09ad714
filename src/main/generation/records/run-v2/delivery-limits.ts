/*
 * Works out the largest result that a prepared request's profile allows and compares it with the
 * local limits on count, bytes, dimensions and duration. assertProfileDeliverable is the way in;
 * isDeliverable adds up the group's worst case and sends each media rule through mediaFit, which
 * uses separate checks for sounds and pictures. The request's parameters take part as well: a
 * named format narrows the sound types, and a requested duration narrows the longest one. No file
 * is read, so the answer rests on declared bounds alone.
 */
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import type { MediaResultKind } from '#shared/models/protocols/run-v2/replies.ts'
import type { RequestInput } from '#shared/models/protocols/run-v2/request-body.ts'
import type {
  DurationLimits,
  PictureLimits,
  ResultLimits,
  ResultLimitsByKind,
  ResultRule,
} from '#shared/models/protocols/run-v2/result-rules.ts'
import { isFiniteNumber } from '#shared/kit/values.ts'
import { IMAGE_LIMITS, MEDIA_LIMITS } from '#shared/media/decoding/limits.ts'
import { mimeTypesOf } from '#shared/media/media-types.ts'
import { assertPrepared, type PreparedRequest, profileOf } from './request.ts'

// No point is spent on a run unless every outcome that its profile admits can be downloaded, decoded and staged.

type Parameters = RequestInput['parameters']
type MediaRule = Exclude<ResultRule, { kind: 'text' }>

/**
 * The size of one decoded sample in one channel, as soundsFit reckons it, whatever the file's own
 * encoding.
 */
const BYTES_PER_SAMPLE = 4

export const MIMES: Readonly<Record<MediaResultKind, readonly string[]>> = Object.freeze({
  image: ['image/png', 'image/jpeg', 'image/webp'],
  audio: ['audio/mpeg', 'audio/wav'],
  video: ['video/mp4'],
})

export const limits = Object.freeze({
  maxAssets: MEDIA_LIMITS.maxAssets,
  maxGroupBytes: MEDIA_LIMITS.maxGroupBytes,
  maxTextBytes: 1_048_576,
})

/**
 * A format can be known here and still be refused, because mediaFit also demands that its type be
 * listed in MIMES.
 */
const MIME_OF_FORMAT = mimeTypesOf(['wav', 'mp3', 'aac', 'flac', 'opus'])

/** A request that names a format binds its sounds to exactly that type. */
export const fitsFormat = (mimeType: string, { format }: Parameters): boolean =>
  format === undefined || MIME_OF_FORMAT.get(String(format)) === mimeType

/**
 * The pixel budget caps each side too. With heights from 512 and a budget of 1,048,576 pixels, no
 * width can exceed 2048, even if width.max says 4096. The first condition refuses a rule whose
 * smallest picture already breaks the budget.
 */
function picturesFit({ width, height, maxPixels }: PictureLimits, local: Record<'maxDimension' | 'maxPixels', number>) {
  return (
    width.min * height.min <= maxPixels &&
    Math.min(width.max, Math.floor(maxPixels / height.min)) <= local.maxDimension &&
    Math.min(height.max, Math.floor(maxPixels / width.min)) <= local.maxDimension &&
    Math.min(maxPixels, width.max * height.max) <= local.maxPixels
  )
}

/** Without end when the request and the rule leave no duration that could be delivered. */
function longestMs(rule: DurationLimits, { durationSeconds }: Parameters): number {
  const { durationMode, durationMs, durationToleranceMs } = rule
  if (durationMode === 'bounded') return durationMs.max
  if (!isFiniteNumber(durationSeconds)) return Infinity
  // A request for 10 seconds with a tolerance of 500 ms spans 9500 to 10500 ms. A maximum of 10000
  // then gives 10000, while a maximum of 9000 lies below the whole span and gives Infinity, which
  // exceeds any finite limit in the callers.
  const [shortest, longest] = [
    durationSeconds * 1000 - durationToleranceMs,
    durationSeconds * 1000 + durationToleranceMs,
  ]
  return longest < durationMs.min || shortest > durationMs.max ? Infinity : Math.min(durationMs.max, longest)
}

/**
 * Joins the highest rate with the highest channel count. 60,000 ms at 48,000 Hz in 2 channels
 * makes 2,880,000 samples a channel and 23,040,000 bytes.
 */
function soundsFit(rule: ResultLimitsByKind['audio'], parameters: Parameters): boolean {
  const duration = longestMs(rule, parameters)
  const rate = Math.max(...rule.sampleRatesHz)
  const channels = Math.max(...rule.channels)
  return (
    duration <= MEDIA_LIMITS.maxAudioMs &&
    rate <= MEDIA_LIMITS.maxSampleRate &&
    channels <= MEDIA_LIMITS.maxChannels &&
    Math.ceil((duration * rate) / 1000) * channels * BYTES_PER_SAMPLE <= MEDIA_LIMITS.maxPcmBytes
  )
}

function mediaFit(rule: MediaRule, { maxTotalAssetBytes }: ResultLimits, parameters: Parameters): boolean {
  const local = rule.kind === 'image' ? IMAGE_LIMITS : MEDIA_LIMITS
  const types = rule.limits.mimeTypes.filter((type) => rule.kind !== 'audio' || fitsFormat(type, parameters))
  // The length is tested first because every is true for an empty list, which is what remains when
  // the named format matches none of the rule's types.
  if (types.length === 0 || !types.every((type) => MIMES[rule.kind].includes(type))) return false
  // The group's total also bounds a single file, so the smaller of the two counts. A total of zero
  // leaves no room for media.
  if (maxTotalAssetBytes === 0 || Math.min(rule.limits.maxAssetBytes, maxTotalAssetBytes) > local.maxBytes) return false
  if (rule.kind === 'audio') return soundsFit(rule.limits, parameters)
  if (!picturesFit(rule.limits, local)) return false
  return rule.kind === 'image' || longestMs(rule.limits, parameters) <= MEDIA_LIMITS.maxVideoMs
}

function isDeliverable(rules: readonly ResultRule[], group: ResultLimits, parameters: Parameters): boolean {
  // Writes each rule out max times, so that the largest outputs can be picked across rules. One
  // grid of 30 MB and four candidates of 20 MB under maxAssets 4 give 30 + 20 + 20 + 20 = 90 MB.
  const outputs = rules.flatMap((rule) => Array.from({ length: rule.max }, () => rule))
  const count = Math.min(group.maxAssets, outputs.length)
  const sumOfLargest = (boundOf: (rule: ResultRule) => number) =>
    outputs
      .map(boundOf)
      .sort((a, b) => b - a)
      .slice(0, count)
      .reduce((sum, bound) => sum + bound, 0)
  // The two sums pick their largest outputs separately, so together they may overstate a real
  // result.
  const assetBytes = sumOfLargest((rule) => (rule.kind === 'text' ? 0 : rule.limits.maxAssetBytes))
  const textBytes = sumOfLargest((rule) => (rule.kind === 'text' ? rule.limits.maxUtf8Bytes : 0))
  return (
    count <= limits.maxAssets &&
    rules.every((rule) => rule.kind === 'text' || mediaFit(rule, group, parameters)) &&
    Math.min(group.maxTotalAssetBytes, assetBytes) <= limits.maxGroupBytes &&
    Math.min(group.maxTotalTextUtf8Bytes, textBytes) <= limits.maxTextBytes
  )
}

export function assertProfileDeliverable(value: unknown): PreparedRequest {
  const prepared = assertPrepared(value)
  const { resultProfile, resultLimits } = profileOf(prepared)
  return isDeliverable(resultProfile, resultLimits, prepared.body.input.parameters)
    ? prepared
    : fail('DELIVERY_UNSUPPORTED')
}

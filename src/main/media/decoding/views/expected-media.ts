/*
 * Turns an announcement of audio or video into the frozen facts that a decode is held to. The size
 * and the kind are checked first, then the kind picks the function that reads its own fields and
 * ignores the others. The limits apply to what decoding would produce as well as to the file's
 * size.
 */
import type { ExpectedAudio, ExpectedMedia, ExpectedVideo } from '#shared/media/decoding/jobs.ts'
import { MEDIA_LIMITS, PCM_SAMPLE_BYTES } from '#shared/media/decoding/limits.ts'
import { codedError } from '#shared/kit/errors.ts'
import { boolean, literal, oneOf, safeInteger } from '#shared/kit/records.ts'
import { failing } from '../failures.ts'

/** What a result says of an audio or video file. */
export interface AnnouncedMedia {
  readonly kind: string
  readonly mimeType: string
  readonly sizeBytes: number
  readonly durationMs?: number
  readonly sampleRateHz?: number
  readonly channels?: number
  readonly width?: number
  readonly height?: number
  readonly hasAudio?: boolean
}

const outOfContract = failing('GENERATION_RUN_CONTRACT')
const wrongType = failing('GENERATION_RUN_MEDIA_TYPE')
const upTo = (value: unknown, max: number) => safeInteger(value, { min: 1, max }, outOfContract)

function expectedAudio(asset: AnnouncedMedia): ExpectedAudio {
  const durationMs = upTo(asset.durationMs, MEDIA_LIMITS.maxAudioMs)
  const mimeType = oneOf(asset.mimeType, ['audio/mpeg', 'audio/wav'], outOfContract)
  const sampleRateHz = upTo(asset.sampleRateHz, MEDIA_LIMITS.maxSampleRate)
  const channels = upTo(asset.channels, MEDIA_LIMITS.maxChannels)
  // A started sample counts as a whole one: 1 ms at 44100 Hz is 44.1, so 45 per channel. At 1500
  // ms and two channels it is 66150 × 2 samples, times the bytes of each.
  const decodedBytes = Math.ceil((durationMs * sampleRateHz) / 1000) * channels * PCM_SAMPLE_BYTES
  if (decodedBytes > MEDIA_LIMITS.maxPcmBytes) throw codedError('GENERATION_RUN_MEDIA_LIMIT')
  return { kind: 'audio', mimeType, durationMs, sampleRateHz, channels }
}

function expectedVideo(asset: AnnouncedMedia): ExpectedVideo {
  const durationMs = upTo(asset.durationMs, MEDIA_LIMITS.maxVideoMs)
  const mimeType = literal(asset.mimeType, 'video/mp4', wrongType)
  const hasAudio = boolean(asset.hasAudio, wrongType)
  const width = upTo(asset.width, MEDIA_LIMITS.maxDimension)
  const height = upTo(asset.height, MEDIA_LIMITS.maxDimension)
  // Two sides that are each within the limit can still make a frame with too many pixels.
  if (width * height > MEDIA_LIMITS.maxPixels) throw codedError('GENERATION_RUN_MEDIA_LIMIT')
  return { kind: 'video', mimeType, durationMs, width, height, hasAudio }
}

/** The facts that a decode of the asset has to reproduce; refuses an asset beyond the decode limits. */
export function expectedMedia(asset: AnnouncedMedia): ExpectedMedia {
  upTo(asset.sizeBytes, MEDIA_LIMITS.maxBytes)
  const kind = oneOf(asset.kind, ['audio', 'video'], outOfContract)
  // `oneOf` has refused every other kind, so whatever is not audio here is video.
  return Object.freeze(kind === 'audio' ? expectedAudio(asset) : expectedVideo(asset))
}

/*
 * Checks a media file in a single decoder view and accepts the page's answer if it agrees with
 * what was announced. The announced asset becomes an expected shape, which goes to the page with
 * the bytes, and the same shape is then used to read the answer. What the caller receives is that
 * shape plus the decoded counts.
 */
import type { ExpectedMedia, MediaDecodeFacts } from '#shared/media/decoding/jobs.ts'
import { MEDIA_LIMITS, PCM_SAMPLE_BYTES } from '#shared/media/decoding/limits.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, literal, safeInteger } from '#shared/kit/records.ts'
import { failing } from '../failures.ts'
import { createDecodeView, type ViewKind, type ViewNeeds } from './decode-view.ts'
import { type AnnouncedMedia, expectedMedia } from './expected-media.ts'

export type DecodeMedia = (buffer: Uint8Array, asset: AnnouncedMedia, signal?: AbortSignal) => Promise<MediaDecodeFacts>

const MEDIA_VIEW: ViewKind = {
  name: 'tessaryMediaDecoder',
  page: 'media-decoder.html',
  slots: 1,
  // Jobs with different ids get different partitions, so they share no session.
  partition: (jobId) => `tessary-private-media-decoder-${jobId}`,
  timeLimitMs: MEDIA_LIMITS.timeoutMs,
  terminates: true,
  codes: {
    unavailable: 'GENERATION_RUN_MEDIA_DECODER_UNAVAILABLE',
    timeout: 'GENERATION_RUN_MEDIA_DECODE_TIMEOUT',
    cancelled: 'GENERATION_RUN_HTTP_ABORTED',
    failed: 'GENERATION_RUN_MEDIA_DECODE',
  },
}

const COUNT_KEYS = { audio: ['decodedSamples'], video: ['decodedFrames', 'decodedAudioFrames'] }

/**
 * The MIME type is taken out first because the page's answer does not carry it, and exactRecord
 * would miss it.
 */
function readFacts(value: unknown, { mimeType: _, ...shape }: ExpectedMedia): MediaDecodeFacts {
  const fail = failing(MEDIA_VIEW.codes.failed)
  const facts = exactRecord(value, [...Object.keys(shape), ...COUNT_KEYS[shape.kind]], fail)
  // An announced duration of 1000 answered as 999 is a failed decode.
  for (const [key, announced] of Object.entries(shape)) literal(facts[key], announced, fail)
  if (shape.kind === 'audio') {
    const max = MEDIA_LIMITS.maxPcmBytes / PCM_SAMPLE_BYTES
    return Object.freeze({ ...shape, decodedSamples: safeInteger(facts.decodedSamples, { min: 1, max }, fail) })
  }
  const max = MEDIA_LIMITS.maxSamples
  // Silent video may report 0 audio frames; video announced with sound needs at least 1.
  return Object.freeze({
    ...shape,
    decodedFrames: safeInteger(facts.decodedFrames, { min: 1, max }, fail),
    decodedAudioFrames: safeInteger(facts.decodedAudioFrames, { min: shape.hasAudio ? 1 : 0, max }, fail),
  })
}

export function createMediaDecoder(needs: ViewNeeds): DecodeMedia {
  const view = createDecodeView(needs, MEDIA_VIEW)
  return (bytes, asset, signal) => {
    const expected = expectedMedia(asset)
    // Thrown synchronously, before the view is asked to run.
    if (bytes.length !== asset.sizeBytes) throw codedError(MEDIA_VIEW.codes.unavailable)
    return view.run({ bytes, expected }, ({ facts }) => readFacts(facts, expected), signal)
  }
}

import type { MediaKind } from '#shared/canvas/types.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { asRecord } from '#shared/kit/values.ts'
import { COPY, type GenerationFailureCode, isGenerationFailureCode } from '#shared/models/failure-copy.ts'
import { normalizeGeneratedMediaBuffer } from '#main/media/types/generated-media-validation.ts'
import type { MediaBytes } from '#main/media/types/mime-types.ts'
import type { ImageCodec } from '../references/image-compaction.ts'

// This run path announces neither size nor digest, so only the file itself can say that it is whole. A format that
// cannot be judged here is taken as it came.

const DECODED_TYPES = ['image/png', 'image/jpeg', 'image/webp']
const BOXED_TYPES = ['video/mp4', 'video/quicktime', 'audio/mp4']
const BOX_HEADER_BYTES = 8
const SMALLEST_FRAME_BYTES = 24
const [TO_THE_END, SIZE_FOLLOWS] = [0, 1]

/** Looks no further than the movie's index and its samples: some encoders leave bytes of their own behind them. */
function hasWholeMovie(bytes: Buffer): boolean {
  const missing = new Set(['moov', 'mdat'])
  let offset = 0
  while (missing.size > 0 && offset + BOX_HEADER_BYTES <= bytes.length) {
    let size = bytes.readUInt32BE(offset)
    if (size === TO_THE_END) size = bytes.length - offset
    if (size === SIZE_FOLLOWS && offset + 16 <= bytes.length) size = Number(bytes.readBigUInt64BE(offset + 8))
    if (size < BOX_HEADER_BYTES || offset + size > bytes.length) return false
    missing.delete(bytes.toString('latin1', offset + 4, offset + 8))
    offset += size
  }
  return missing.size === 0
}

/** Anything behind the header counts: a WAV that was streamed states no size, or one that is far too large. */
function hasWavData(bytes: Buffer): boolean {
  let offset = 12
  while (offset + BOX_HEADER_BYTES < bytes.length) {
    const size = bytes.readUInt32LE(offset + 4)
    if (bytes.toString('latin1', offset, offset + 4) === 'data') return true
    offset += BOX_HEADER_BYTES + size + (size % 2)
  }
  return false
}

/** Under the type of MP3 come other streams with the same mark before each frame, so nothing more is asked of it. */
function hasAudioFrame(bytes: Buffer): boolean {
  const isTagged = bytes.toString('latin1', 0, 3) === 'ID3'
  const tagSize = isTagged ? 10 + bytes.subarray(6, 10).reduce((size, byte) => size * 128 + byte, 0) : 0
  let mark = bytes.indexOf(0xff, tagSize)
  while (mark >= 0 && mark + SMALLEST_FRAME_BYTES <= bytes.length) {
    if (bytes[mark + 1]! >= 0xe0) return true
    mark = bytes.indexOf(0xff, mark + 1)
  }
  return false
}

async function isWhole(images: ImageCodec, { bytes, mimeType }: MediaBytes): Promise<boolean> {
  if (BOXED_TYPES.includes(mimeType)) return hasWholeMovie(bytes)
  if (mimeType === 'audio/wav') return hasWavData(bytes)
  if (mimeType === 'audio/mpeg') return hasAudioFrame(bytes)
  if (!DECODED_TYPES.includes(mimeType)) return true
  return images.decodeCompletely(bytes).then(
    () => true,
    (failure: unknown) => errorCode(failure) === 'ERR_MODULE_NOT_FOUND',
  )
}

/** Names what is wrong with a result, in the words that a node shows beside the offer to fetch it again. */
export const withResultFailure = (failure: unknown, resultFailure: GenerationFailureCode) =>
  Object.assign(failure as Error, { resultFailure })

export function resultFailureOf(failure: unknown): string | undefined {
  const code = asRecord(failure).resultFailure
  return isGenerationFailureCode(code) ? COPY[code].message : undefined
}

/** The bytes with their real type. Refuses an error page, another kind of medium and a damaged or cut file. */
export async function wholeMedia(images: ImageCodec, received: MediaBytes, kind: MediaKind, label: string) {
  try {
    const media = normalizeGeneratedMediaBuffer(received.bytes, received.mimeType, kind, label)
    if (await isWhole(images, media)) return media
    throw new Error(`${label}不完整或已损坏。`)
  } catch (failure) {
    throw withResultFailure(failure, 'LOCAL_GENERATION_INTEGRITY_FAILED')
  }
}

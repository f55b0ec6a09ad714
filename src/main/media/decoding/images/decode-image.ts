/*
 * Decides whether bytes are one whole picture of an allowed type and size, and yields the size
 * that decoding gives. Cheap checks come first: the container must be complete, then the header
 * must match the expected size and the limits, and only then does a decoder see the bytes. WebP
 * goes to the injected WebP decoder, PNG and JPEG to the host's.
 */
import { crc32 } from 'node:zlib'
import type { HostImages } from '#desktop/images.ts'
import type { PixelSize } from '#shared/media/decoding/jobs.ts'
import { IMAGE_LIMITS } from '#shared/media/decoding/limits.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import type { DecodeWebp } from '../views/webp-view.ts'
import {
  boundedHeader,
  checkSides,
  isSameSize,
  startsAsJpeg,
  startsAsPng,
  startsAsWebp,
  tagAt,
} from './image-header.ts'

/** `expected` is the size in the header; `decodedSize` what a WebP picture measures once its orientation is applied. */
export type DecodeImage = (
  bytes: Buffer,
  mimeType: string,
  expected: PixelSize,
  signal?: AbortSignal,
  decodedSize?: PixelSize,
) => Promise<PixelSize>

export interface ImageDecoderNeeds {
  readonly images: Pick<HostImages, 'decodeCompletely'>
  readonly decodeWebp: DecodeWebp
}

/**
 * Four bytes each for the length, the type and the checksum; the length field counts only the data
 * between them.
 */
const PNG_CHUNK_OVERHEAD = 12

/** A still picture whose every chunk has its checksum, and which ends with its last chunk. Nothing is inflated. */
function pngContainer(bytes: Buffer): boolean {
  // The 33 bytes are the 8 of the signature and the 25 of an IHDR chunk, which is 13 bytes of data
  // plus the overhead.
  if (bytes.length < 33 || !startsAsPng(bytes) || tagAt(bytes, 12) !== 'IHDR' || bytes.readUInt32BE(8) !== 13) {
    return false
  }
  let hasData = false
  for (let offset = 8; offset + PNG_CHUNK_OVERHEAD <= bytes.length;) {
    const length = bytes.readUInt32BE(offset)
    const type = tagAt(bytes, offset + 4)
    const end = offset + length + PNG_CHUNK_OVERHEAD
    // The bound must be tested before the checksum is read at `end - 4`. An `acTL` chunk marks an
    // animation, and IHDR may appear only at offset 8.
    if (end > bytes.length || type === 'acTL' || (type === 'IHDR' && offset !== 8)) return false
    // The checksum covers the type and the data but not the length field, hence the start at
    // `offset + 4`.
    if (crc32(bytes.subarray(offset + 4, end - 4)) !== bytes.readUInt32BE(end - 4)) return false
    // An empty IEND at offset 100 ends at 112, so the file must be exactly 112 bytes long and must
    // have shown an IDAT before.
    if (type === 'IEND') return length === 0 && hasData && end === bytes.length
    hasData ||= type === 'IDAT'
    offset = end
  }
  return false
}

/**
 * JPEG is held to its start and end markers. The RIFF size field leaves out the first 8 bytes, so
 * a WebP file of 1000 bytes must state 992.
 */
const CONTAINERS = new Map<string, (bytes: Buffer) => boolean>([
  ['image/png', pngContainer],
  ['image/jpeg', (bytes) => bytes.length >= 4 && startsAsJpeg(bytes) && bytes.at(-2) === 0xff && bytes.at(-1) === 0xd9],
  ['image/webp', (bytes) => bytes.length >= 20 && startsAsWebp(bytes) && bytes.readUInt32LE(4) + 8 === bytes.length],
])

export const isDecodableImageType = (mimeType: string) => CONTAINERS.has(mimeType)

export function createImageDecoder({ images, decodeWebp }: ImageDecoderNeeds): DecodeImage {
  async function decodePixels(bytes: Buffer): Promise<PixelSize> {
    const { width, height } = await images.decodeCompletely(bytes).catch((failure: unknown) => {
      // A decoder that can't be loaded says nothing about the picture, so it gets a code apart
      // from a failed decode.
      const isMissing = errorCode(failure) === 'ERR_MODULE_NOT_FOUND'
      throw codedError(isMissing ? 'IMAGE_RUN_IMAGE_DECODER_UNAVAILABLE' : 'IMAGE_RUN_IMAGE_DECODE')
    })
    checkSides({ width, height }, IMAGE_LIMITS.maxDimension)
    if (width * height > IMAGE_LIMITS.maxPixels) throw codedError('IMAGE_RUN_IMAGE_LIMIT')
    return { width, height }
  }

  /** Not every web engine applies a WebP picture's orientation, so its stored size is a sound outcome too. */
  function decodeTurnedWebp(bytes: Buffer, stored: PixelSize, turned: PixelSize, signal?: AbortSignal) {
    return decodeWebp(bytes, turned, signal).catch((failure: unknown) => {
      // The second attempt is made only if the sizes differ and the decode itself failed; a repeat
      // with equal sizes would ask the same question, and other failures are passed on.
      if (isSameSize(stored, turned) || errorCode(failure) !== 'IMAGE_RUN_IMAGE_DECODE') throw failure
      return decodeWebp(bytes, stored, signal)
    })
  }

  // Without `decodedSize` both WebP sizes are equal, which rules out the second attempt.
  return async (bytes, mimeType, expected, signal, decodedSize = expected) => {
    const isWhole = CONTAINERS.get(mimeType)
    if (!isWhole) throw codedError('IMAGE_RUN_IMAGE_TYPE')
    if (!isWhole(bytes)) throw codedError('IMAGE_RUN_IMAGE_DECODE')
    boundedHeader(bytes, mimeType, expected, IMAGE_LIMITS)
    return mimeType === 'image/webp' ? decodeTurnedWebp(bytes, expected, decodedSize, signal) : decodePixels(bytes)
  }
}

/*
 * Reads picture sizes straight from PNG, JPEG and WebP headers, without decoding, and holds them
 * to limits. Each reader returns null for bytes it can't interpret; `headerSize` turns that into a
 * coded error, and `boundedHeader` adds the limits and the comparison with the expected size. The
 * readers test lengths before they read numbers, so truncated input gives null and not a range
 * error.
 */
import type { PixelSize } from '#shared/media/decoding/jobs.ts'
import { codedError } from '#shared/kit/errors.ts'
import { safeInteger } from '#shared/kit/records.ts'
import { failing } from '../failures.ts'

export const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])

/** C4, C8 and CC lie among them but start no frame. */
const JPEG_FRAME_MARKERS = [0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf]
/**
 * Compressed data follows this marker, so the walk gives up if no frame header came before it.
 */
const JPEG_START_OF_SCAN = 0xda

export const tagAt = (bytes: Buffer, offset: number) => bytes.toString('latin1', offset, offset + 4)
export const startsAsPng = (bytes: Buffer) => PNG_SIGNATURE.equals(bytes.subarray(0, PNG_SIGNATURE.length))
export const startsAsJpeg = (bytes: Buffer) => bytes[0] === 0xff && bytes[1] === 0xd8
export const startsAsWebp = (bytes: Buffer) => tagAt(bytes, 0) === 'RIFF' && tagAt(bytes, 8) === 'WEBP'

function pngSize(bytes: Buffer): PixelSize | null {
  // Width and height fill bytes 16 to 23, so 24 bytes are enough.
  if (bytes.length < 24 || !startsAsPng(bytes) || tagAt(bytes, 12) !== 'IHDR') return null
  return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) }
}

function jpegSize(bytes: Buffer): PixelSize | null {
  if (!startsAsJpeg(bytes)) return null
  let offset = 2
  // Nine bytes must remain because a frame's width, the last value read, ends at `offset + 9`.
  while (offset + 9 <= bytes.length && bytes[offset] === 0xff) {
    const marker = bytes.readUInt8(offset + 1)
    if (marker === JPEG_START_OF_SCAN) return null
    if (JPEG_FRAME_MARKERS.includes(marker)) {
      // After the marker come two bytes of length and one of precision, then the height before the
      // width.
      return { width: bytes.readUInt16BE(offset + 7), height: bytes.readUInt16BE(offset + 5) }
    }
    const isFillByte = marker === 0xff
    // A segment's length includes its own two bytes but not the marker: one of length 16 at offset
    // 2 leads to 20. A fill byte moves on by one, so that the next 0xff can begin the marker.
    // Every step advances, even with a length of 0.
    offset += isFillByte ? 1 : 2 + bytes.readUInt16BE(offset + 2)
  }
  return null
}

function webpSize(bytes: Buffer): PixelSize | null {
  if (!startsAsWebp(bytes)) return null
  const chunk = tagAt(bytes, 12)
  if (chunk === 'VP8X' && bytes.length >= 30) {
    // Both sides are stored less one in three little-endian bytes: a width of 300 is stored as
    // 299, or 2b 01 00.
    return { width: bytes.readUIntLE(24, 3) + 1, height: bytes.readUIntLE(27, 3) + 1 }
  }
  if (chunk === 'VP8L' && bytes.length >= 25 && bytes[20] === 0x2f) {
    // Two 14-bit fields, each less one, share this number. For 300 by 20 the low field holds 299
    // and the next one 19.
    const bits = bytes.readUInt32LE(21)
    return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 }
  }
  if (chunk === 'VP8 ' && bytes.length >= 30 && bytes.readUIntBE(23, 3) === 0x9d012a) {
    // The low 14 bits are the size itself, with nothing to add; the top two hold a scaling hint
    // and are masked off.
    return { width: bytes.readUInt16LE(26) & 0x3fff, height: bytes.readUInt16LE(28) & 0x3fff }
  }
  return null
}

const SIZE_READERS = { 'image/png': pngSize, 'image/jpeg': jpegSize, 'image/webp': webpSize }
type SizedType = keyof typeof SIZE_READERS

/** The size that a header claims, before any orientation, if it is of one of the types. Safe on arbitrary bytes. */
export function readImageSize(bytes: Buffer, mimeTypes: readonly SizedType[]): PixelSize | undefined {
  for (const mimeType of mimeTypes) {
    const size = SIZE_READERS[mimeType](bytes)
    if (size) return size
  }
  return undefined
}

export function headerSize(bytes: Buffer, mimeType: string): PixelSize {
  // An own-property test is needed because a plain lookup of a name such as `constructor` would
  // find an inherited function.
  if (!Object.hasOwn(SIZE_READERS, mimeType)) throw codedError('IMAGE_RUN_IMAGE_TYPE')
  const size = readImageSize(bytes, [mimeType as SizedType])
  if (!size) throw codedError('IMAGE_RUN_IMAGE_DECODE')
  return size
}

export function checkSides({ width, height }: Partial<PixelSize>, max: number): void {
  for (const side of [width, height]) safeInteger(side, { min: 1, max }, failing('IMAGE_RUN_CONTRACT'))
}

export const isSameSize = (one: PixelSize, other: PixelSize) => one.width === other.width && one.height === other.height

/** Keeps a small file that unpacks to a huge picture away from the decoder. */
export function boundedHeader(
  bytes: Buffer,
  mimeType: string,
  expected: PixelSize,
  limits: Readonly<Record<'maxDimension' | 'maxPixels', number>>,
): PixelSize {
  const size = headerSize(bytes, mimeType)
  checkSides(size, limits.maxDimension)
  // Sides within the limit can still multiply to too many pixels, so the product is tested as
  // well.
  if (size.width * size.height > limits.maxPixels || !isSameSize(size, expected)) {
    throw codedError('IMAGE_RUN_ASSET_DIMENSIONS')
  }
  return size
}

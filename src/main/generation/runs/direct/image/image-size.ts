/*
 * Tries the bytes as PNG, then as JPEG, and takes the pixel size from the header without decoding
 * the picture.
 */
import type { Size } from '#shared/canvas/types.ts'
import { pngHeaderSize } from '../../task/results/image-aspect.ts'

const START_OF_FRAME = [0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf]

function readJpegSize(bytes: Buffer): Size | undefined {
  if (bytes[0] !== 0xff || bytes[1] !== 0xd8) return undefined
  // A segment's length counts its own two bytes but not the two of the marker, hence the added 2.
  for (let start = 2; start + 4 <= bytes.length && bytes[start] === 0xff; start += 2 + bytes.readUInt16BE(start + 2)) {
    if (!START_OF_FRAME.includes(bytes[start + 1]!)) continue
    if (start + 9 > bytes.length) break
    // A frame header stores the height before the width.
    return { width: bytes.readUInt16BE(start + 7), height: bytes.readUInt16BE(start + 5) }
  }
  return undefined
}

/** Lenient: it reads what the header claims and checks nothing else. */
export const readImageSize = (bytes: Buffer): Size | undefined => pngHeaderSize(bytes) ?? readJpegSize(bytes)

/*
 * Checks the orientation reader against tiny JPEG, PNG and WebP files put together byte by byte.
 * The helpers build valid containers, the first table expects the orientation inside them, and the
 * second breaks one thing at a time and expects the same metadata failure.
 */
import { crc32 } from 'node:zlib'
import { expect, test } from 'vitest'
import { imageOrientation } from './image-orientation.ts'

/**
 * Latin-1 turns each escape into exactly one byte; in UTF-8 '\xff' would become two.
 */
const bytes = (...parts: (string | Buffer)[]) =>
  Buffer.concat(parts.map((part) => (typeof part === 'string' ? Buffer.from(part, 'latin1') : part)))
/**
 * The width is in bytes: big(8, 4) pads to 00000008 and gives 00 00 00 08.
 */
const big = (value: number, width: number) => Buffer.from(value.toString(16).padStart(width * 2, '0'), 'hex')
const little = (value: number) => big(value, 4).reverse()

/**
 * A big-endian directory at offset 8 with a single orientation entry. The six closing zeros are
 * two bytes that fill up the value field and four for the offset of the next directory.
 */
const tiff = (value: number, type = 3) =>
  bytes('MM\0*', big(8, 4), big(1, 2), '\x01\x12', big(type, 2), big(1, 4), big(value, 2), big(0, 6))
/**
 * The 8 covers the two length bytes and the six of the Exif prefix.
 */
const app1 = (block: Buffer) => bytes('\xff\xe1', big(block.length + 8, 2), 'Exif\0\0', block)
/**
 * The scan data holds a stuffed zero, a restart marker and a doubled fill byte before the end
 * marker, and the walk must get past all of them.
 */
const jpeg = (...segments: Buffer[]) => bytes('\xff\xd8', ...segments, '\xff\xda\0\x02a\xff\0b\xff\xd0c\xff\xff\xd9')
const pngChunk = (type: string, data = bytes(), checksum = crc32(bytes(type, data))) =>
  bytes(big(data.length, 4), type, data, big(checksum, 4))
const png = (chunk: Buffer) => bytes('\x89PNG\r\n\x1a\n', chunk, pngChunk('IEND'))
/**
 * The stated length leaves out the padding byte that follows odd data.
 */
const riffChunk = (code: string, data: Buffer) => bytes(code, little(data.length), data, '\0'.repeat(data.length % 2))
const webp = (...chunks: Buffer[]) => bytes('RIFF', little(bytes(...chunks).length + 4), 'WEBP', ...chunks)
/**
 * Flag 8 announces an EXIF chunk; nine zeros complete the ten bytes.
 */
const ANNOUNCED = riffChunk('VP8X', bytes('\x08', big(0, 9)))

// The rows include repeated equal orientations, a little-endian block and a three-byte chunk that
// needs padding.
test.each([
  ['jpeg', jpeg(), 1],
  ['jpeg', jpeg(app1(tiff(6)), app1(tiff(6))), 6],
  ['jpeg', jpeg(app1(bytes('II*\0', little(8), '\x01\0\x12\x01\x03\0', little(1), little(5), little(0)))), 5],
  ['png', png(pngChunk('eXIf', tiff(8))), 8],
  ['webp', webp(ANNOUNCED, riffChunk('VP8 ', bytes('odd')), riffChunk('EXIF', bytes('Exif\0\0', tiff(3)))), 3],
])('reads a %s', (type, file, orientation) => {
  expect(imageOrientation(file, `image/${type}`)).toBe(orientation)
})

// The size case adds up 18 blocks of 60,026 bytes, 1,080,468 in all and just over 1,048,576; 17
// would still fit.
test.each([
  ['two orientations', 'jpeg', jpeg(app1(tiff(6)), app1(tiff(3)))],
  ['bytes after the end', 'jpeg', bytes(jpeg(), 'x')],
  ['no end', 'jpeg', jpeg().subarray(0, -3)],
  ['an orientation of the wrong type', 'jpeg', jpeg(app1(tiff(6, 4)))],
  ['orientation 9', 'jpeg', jpeg(app1(tiff(9)))],
  ['an empty block', 'jpeg', jpeg(app1(bytes()))],
  ['more than 1 MiB of small blocks', 'jpeg', jpeg(...Array(18).fill(app1(bytes(tiff(1), Buffer.alloc(60_000)))))],
  ['a wrong checksum', 'png', png(pngChunk('eXIf', tiff(8), 1))],
  ['bytes after the end', 'png', bytes(png(pngChunk('tEXt')), 'x')],
  ['a block that is announced and missing', 'webp', webp(ANNOUNCED)],
  ['a block that is not announced', 'webp', webp(riffChunk('EXIF', tiff(3)))],
  ['another type', 'gif', jpeg()],
])('refuses %s in a %s', (_fault, type, file) => {
  expect(() => imageOrientation(file, `image/${type}`)).toThrow('GENERATION_RUN_V2_REFERENCE_IMAGE_METADATA')
})

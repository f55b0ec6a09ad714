/*
 * Finds the EXIF orientation of a JPEG, PNG or WebP file while walking its container to the last
 * byte. The mime type picks a generator that yields each EXIF block it meets, and tiffOrientation
 * reads the blocks one by one. The generators check the end of the file last, so they must be run
 * to exhaustion even after an orientation has been found. Blocks that state an orientation must
 * agree, and every fault ends in the same failure.
 */
import { crc32 } from 'node:zlib'
import { fail } from '#shared/models/protocols/run-v2/core.ts'

// The service reads its copy of a reference by the same rules, so a file that is damaged anywhere is refused.

const MIN_FILE_BYTES = 12
const MAX_FILE_BYTES = 67_108_864
/**
 * Applies to a single PNG or WebP chunk and also to the sum of all blocks in a file.
 */
const MAX_EXIF_BYTES = 1_048_576
const MAX_JPEG_MARKERS = 1_000_000
const MAX_CHUNKS = 65_536
const MAX_IFD_ENTRIES = 4096

const EXIF_PREFIX = 'Exif\0\0'
const PNG_SIGNATURE = '\x89PNG\r\n\x1a\n'
const ORIENTATION_TAG = 0x0112
const TIFF_SHORT = 3
const WEBP_EXIF_FLAG = 8
const JPEG = { fill: 0xff, start: 0xd8, end: 0xd9, scan: 0xda, app1: 0xe1, withoutLength: 0x01 }

function ensure(condition: boolean): void {
  if (!condition) fail('REFERENCE_IMAGE_METADATA')
}

const lettersAt = (bytes: Buffer, start: number, length: number) => bytes.toString('latin1', start, start + length)
const startsWith = (bytes: Buffer, letters: string) => lettersAt(bytes, 0, letters.length) === letters
/**
 * Codes that may follow 0xff inside scan data without ending it: the stuffed zero and the restart
 * markers 0xd0 to 0xd7.
 */
const isEntropyCode = (code: number) => code === 0 || (code >= 0xd0 && code <= 0xd7)

/** A read outside the buffer is a damaged file like any other. */
function strictly<Value>(read: () => Value): Value {
  // Failures raised by ensure are caught here as well and come out with the same code. The
  // generators are covered too, because they are consumed inside the callback.
  try {
    return read()
  } catch {
    return fail('REFERENCE_IMAGE_METADATA')
  }
}

function* jpegExifBlocks(bytes: Buffer): Generator<Buffer> {
  ensure(bytes[0] === JPEG.fill && bytes[1] === JPEG.start)
  let position = 2
  let isInScan = false
  for (let markers = 1; ; markers += 1) {
    // Jumps over compressed data to the next 0xff. If there is none, the position becomes -1, the
    // byte read there is undefined, and the next check refuses the file.
    if (isInScan) position = bytes.indexOf(JPEG.fill, position)
    ensure(markers <= MAX_JPEG_MARKERS && bytes[position] === JPEG.fill)
    // A marker may be preceded by any number of fill bytes.
    while (bytes[position] === JPEG.fill) position += 1
    const code = bytes.readUInt8(position)
    position += 1
    // Still inside the scan, so the search goes on behind this code.
    if (isInScan && isEntropyCode(code)) continue
    // A scan marker has a header with a length, which is skipped below like any segment; the
    // search for 0xff begins only after it.
    isInScan = code === JPEG.scan
    // Nothing may follow the end marker.
    if (code === JPEG.end) return ensure(position === bytes.length)
    if (code === JPEG.withoutLength) continue
    // The length counts its own two bytes, so a length of 8 leaves 6 bytes of data and anything
    // below 2 is damage.
    const length = bytes.readUInt16BE(position)
    ensure(code !== JPEG.start && !isEntropyCode(code) && length >= 2 && position + length <= bytes.length)
    const data = bytes.subarray(position + 2, position + length)
    if (code === JPEG.app1 && startsWith(data, EXIF_PREFIX)) yield data.subarray(EXIF_PREFIX.length)
    position += length
  }
}

function* pngExifBlocks(bytes: Buffer): Generator<Buffer> {
  ensure(startsWith(bytes, PNG_SIGNATURE))
  let position = PNG_SIGNATURE.length
  for (let chunks = 1; ; chunks += 1) {
    const length = bytes.readUInt32BE(position)
    const type = lettersAt(bytes, position + 4, 4)
    // A chunk is a length, a type, the data and a checksum. A first chunk at 8 with 26 bytes of
    // data has its checksum at 42, and the next chunk starts at 46.
    const checksumAt = position + 8 + length
    ensure(chunks <= MAX_CHUNKS && checksumAt + 4 <= bytes.length)
    if (type === 'IEND') return ensure(length === 0 && checksumAt + 4 === bytes.length)
    if (type === 'eXIf') {
      ensure(length <= MAX_EXIF_BYTES)
      // The checksum covers the type and the data but not the length.
      ensure(crc32(bytes.subarray(position + 4, checksumAt)) === bytes.readUInt32BE(checksumAt))
      yield bytes.subarray(position + 8, checksumAt)
    }
    position = checksumAt + 4
  }
}

function* webpExifBlocks(bytes: Buffer): Generator<Buffer> {
  // The size in the RIFF header leaves out the first eight bytes of the file.
  ensure(startsWith(bytes, 'RIFF') && lettersAt(bytes, 8, 4) === 'WEBP' && bytes.readUInt32LE(4) + 8 === bytes.length)
  let announcesExif = false
  let hasExif = false
  for (let position = 12, chunks = 1; position < bytes.length; chunks += 1) {
    const code = lettersAt(bytes, position, 4)
    const size = bytes.readUInt32LE(position + 4)
    const data = bytes.subarray(position + 8, position + 8 + size)
    // Odd data is followed by one padding byte: a size of 3 takes up 8 + 3 + 1 = 12 bytes.
    position += 8 + size + (size % 2)
    // subarray shortens a slice that runs past the end without failing, so this check must come
    // before the data is used.
    ensure(chunks <= MAX_CHUNKS && position <= bytes.length)
    if (code === 'VP8X') {
      ensure(chunks === 1 && size === 10)
      announcesExif = (data.readUInt8(0) & WEBP_EXIF_FLAG) !== 0
    } else if (code === 'EXIF') {
      ensure(size <= MAX_EXIF_BYTES)
      hasExif = true
      // The prefix is optional here, and the TIFF block starts behind it when it is present.
      yield startsWith(data, EXIF_PREFIX) ? data.subarray(EXIF_PREFIX.length) : data
    }
  }
  // Flag and chunk must agree both ways. A file without a VP8X chunk announces nothing and so may
  // not hold EXIF data.
  ensure(announcesExif === hasExif)
}

const EXIF_BLOCKS = new Map([
  ['image/jpeg', jpegExifBlocks],
  ['image/png', pngExifBlocks],
  ['image/webp', webpExifBlocks],
])

/** Reads the first directory only: the thumbnail may have an orientation of its own. */
export function tiffOrientation(block: Buffer): number | undefined {
  return strictly(() => {
    const isLittleEndian = startsWith(block, 'II')
    const short = (at: number) => (isLittleEndian ? block.readUInt16LE(at) : block.readUInt16BE(at))
    const long = (at: number) => (isLittleEndian ? block.readUInt32LE(at) : block.readUInt32BE(at))
    // The byte order mark is followed by the number 42 and the offset of the first directory,
    // which cannot lie inside the eight-byte header.
    ensure((isLittleEndian || startsWith(block, 'MM')) && short(2) === 42 && long(4) >= 8)
    const count = short(long(4))
    const first = long(4) + 2
    // Entries are 12 bytes long. One entry in a directory at 8 runs from 10 to 22, and with the
    // four bytes of the next offset the block needs at least 26.
    const end = first + count * 12
    ensure(count <= MAX_IFD_ENTRIES && end + 4 <= block.length)
    let orientation: number | undefined
    for (let entry = first; entry < end; entry += 12) {
      if (short(entry) !== ORIENTATION_TAG) continue
      // A short sits in the first two bytes of the four-byte value field in either byte order.
      const value = short(entry + 8)
      orientation ??= value
      ensure(short(entry + 2) === TIFF_SHORT && long(entry + 4) === 1)
      // The first value found is the reference, so a repeated entry is accepted only if it says
      // the same.
      ensure(value >= 1 && value <= 8 && value === orientation)
    }
    return orientation
  })
}

/** The EXIF orientation, 1 to 8; 1 for a file that states none. */
export function imageOrientation(bytes: Buffer, mimeType: string): number {
  return strictly(() => {
    const blocksOf = EXIF_BLOCKS.get(mimeType) ?? fail('REFERENCE_IMAGE_METADATA')
    ensure(Buffer.isBuffer(bytes) && bytes.length >= MIN_FILE_BYTES && bytes.length <= MAX_FILE_BYTES)
    let orientation: number | undefined
    let exifBytes = 0
    for (const block of blocksOf(bytes)) {
      exifBytes += block.length
      // Many small blocks could pass the limit for one chunk, so their sum is limited as well.
      ensure(exifBytes <= MAX_EXIF_BYTES)
      const value = tiffOrientation(block)
      orientation ??= value
      // A block without an orientation contradicts nothing; two blocks with 6 and 3 are refused.
      ensure(value === undefined || value === orientation)
    }
    return orientation ?? 1
  })
}

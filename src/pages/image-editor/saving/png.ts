// PNG files from pixels as they are: a canvas would multiply colours by their alpha and lose some of them.

import type { Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { type Slices, startSlices } from '#shared/kit/slices.ts'
import { deflated } from './deflate.ts'

const SIGNATURE = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]
const CHUNK_BYTES = 1024 * 1024
const RGB = 2
const RGBA = 6
/** Every how many bytes a row is looked at to choose its filter. */
const SAMPLE = 7

/**
 * The CRC-32 remainder of each byte value, worked out bit by bit once, so that crcOf needs one
 * lookup for each byte.
 */
const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, index) => {
  let value = index
  for (let bit = 0; bit < 8; bit++) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1
  return value
})

function crcOf(bytes: Uint8Array): number {
  let crc = 0xffffffff
  for (let index = 0; index < bytes.length; index++) crc = CRC_TABLE[(crc ^ bytes[index]!) & 255]! ^ (crc >>> 8)
  // The shift by zero turns the signed result of the bit operation into an unsigned number.
  return (crc ^ 0xffffffff) >>> 0
}

/**
 * A PNG chunk is length, type, data and checksum, so 12 bytes surround the data. The length counts
 * the data alone, while the checksum covers type and data: 13 bytes of data give a chunk of 25,
 * with the checksum at 21.
 */
function chunk(type: string, data: Uint8Array): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(data.length + 12)
  const view = new DataView(bytes.buffer)
  view.setUint32(0, data.length)
  for (let index = 0; index < 4; index++) bytes[4 + index] = type.charCodeAt(index)
  bytes.set(data, 8)
  view.setUint32(data.length + 8, crcOf(bytes.subarray(4, data.length + 8)))
  return bytes
}

type Filter = (left: number, up: number, corner: number) => number

/** By the number that stands before the row. */
const FILTERS: readonly Filter[] = [
  () => 0,
  (left) => left,
  (_left, up) => up,
  (left, up) => (left + up) >> 1,
  (left, up, corner) => {
    // Takes the neighbour nearest to left + up - corner. With left 10, up 20 and corner 12 that
    // estimate is 18, the distances are 8, 2 and 6, and up is chosen. Ties go to left, then up, as
    // PNG demands, or a reader would restore other values.
    const [toLeft, toUp, toCorner] = [Math.abs(up - corner), Math.abs(left - corner), Math.abs(left + up - 2 * corner)]
    return toLeft <= toUp && toLeft <= toCorner ? left : toUp <= toCorner ? up : corner
  },
]

/** The filter that leaves the smallest differences. */
function bestFilter(row: Uint8Array, above: Uint8Array, width: number): number {
  let best = 0
  let least = Infinity
  for (const [number, filter] of FILTERS.entries()) {
    let sum = 0
    // Starts at the second pixel, so there is always a left neighbour. A step of 7 shares no
    // factor with 3 or 4 channels, so the samples move through all of them.
    for (let at = width; at < row.length; at += SAMPLE) {
      const difference = (row[at]! - filter(row[at - width]!, above[at]!, above[at - width]!)) & 255
      // Counts the wrapped byte as a signed distance: 250 is 6 away from zero, not 250.
      sum += difference > 127 ? 256 - difference : difference
    }
    // On a tie the lower number stays, so a row of one pixel, which has no samples, gets filter 0.
    if (sum < least) [best, least] = [number, sum]
  }
  return best
}

/**
 * Here `width` is the bytes of one pixel, not of the row, and `out` must be one byte longer than
 * the row to hold the filter's number in front.
 */
function filterRow(row: Uint8Array, above: Uint8Array, width: number, out: Uint8Array): void {
  const number = bestFilter(row, above, width)
  out[0] = number
  for (let at = 0; at < row.length; at++) {
    const left = at < width ? 0 : row[at - width]!
    const corner = at < width ? 0 : above[at - width]!
    const up = above[at]!
    // Spelled out: a call for each byte takes several times as long.
    let guess = 0
    // These branches must agree with FILTERS. A difference there would merely choose a poorer
    // filter, but a wrong formula here would spoil the picture, because readers go by the number
    // in front.
    if (number === 1) guess = left
    else if (number === 2) guess = up
    else if (number === 3) guess = (left + up) >> 1
    else if (number === 4) {
      const toLeft = Math.abs(up - corner)
      const toUp = Math.abs(left - corner)
      const toCorner = Math.abs(left + up - 2 * corner)
      guess = toLeft <= toUp && toLeft <= toCorner ? left : toUp <= toCorner ? up : corner
    }
    out[at + 1] = row[at]! - guess
  }
}

async function isOpaque({ data, width }: Pixels, slices: Slices): Promise<boolean> {
  // A step of width * 64 bytes is 16 rows of four channels, so `from + 3` falls on an alpha byte.
  for (let from = 0; from < data.length; from += width * 64) {
    for (let at = from + 3; at < Math.min(data.length, from + width * 64); at += 4) if (data[at] !== 255) return false
    if (slices.isOver()) await slices.next()
  }
  return true
}

function withoutAlpha(row: Uint8Array): Uint8Array {
  const colors = new Uint8Array((row.length / 4) * 3)
  for (let from = 0, to = 0; from < row.length; from += 4, to += 3) {
    colors[to] = row[from]!
    colors[to + 1] = row[from + 1]!
    colors[to + 2] = row[from + 2]!
  }
  return colors
}

/** The same pixels always give the same bytes. */
export async function encodePng(pixels: Pixels, signal?: AbortSignal): Promise<ArrayBuffer> {
  const { width, height, data } = pixels
  const slices = startSlices()
  // Alpha is dropped only when every value is 255, so no pixel changes.
  const channels = (await isOpaque(pixels, slices)) ? 3 : 4

  async function* rows() {
    // The row above the first one counts as zeros in PNG.
    let above: Uint8Array = new Uint8Array(width * channels)
    // Gathers about 64 KiB of rows for each block: 1000 pixels with 3 channels give 21 rows. A row
    // beyond that size still gets a block of its own.
    const block = Math.max(1, Math.floor(65_536 / (width * channels)))
    for (let top = 0; top < height; top += block) {
      const lines = Math.min(block, height - top)
      const size = width * channels + 1
      const filtered = new Uint8Array(lines * size)
      for (let line = 0; line < lines; line++) {
        const from = (top + line) * width * 4
        const whole = data.subarray(from, from + width * 4)
        const row = channels === 3 ? withoutAlpha(whole) : whole
        filterRow(row, above, channels, filtered.subarray(line * size, (line + 1) * size))
        // Filters predict from the unfiltered row, since that is what a reader has restored by
        // then.
        above = row
      }
      yield filtered
      if (slices.isOver()) await slices.next()
    }
  }

  const header = new Uint8Array(13)
  const view = new DataView(header.buffer)
  view.setUint32(0, width)
  view.setUint32(4, height)
  // Eight bits for each channel. The last three bytes stay 0: the standard compression and filter
  // methods, and no interlacing.
  header[8] = 8
  header[9] = channels === 3 ? RGB : RGBA
  const parts = [Uint8Array.from(SIGNATURE), chunk('IHDR', header), chunk('sRGB', new Uint8Array(1))]
  const packed = await deflated(rows, signal)
  // The cuts may fall anywhere, because readers join the data of consecutive IDAT chunks into one
  // stream.
  for (let from = 0; from < packed.length; from += CHUNK_BYTES) {
    parts.push(chunk('IDAT', packed.subarray(from, from + CHUNK_BYTES)))
    if (slices.isOver()) await slices.next()
  }
  parts.push(chunk('IEND', new Uint8Array()))
  return new Blob(parts).arrayBuffer()
}

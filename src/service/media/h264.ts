import { BitWriter } from './bit-writer.ts'

// H.264 baseline without any compression: a key frame of raw macroblocks (I_PCM), then frames that
// send the macroblocks that changed and skip all others.

const MACROBLOCK_SIDE = 16
const BASELINE_PROFILE = 66
const CONSTRAINED_BASELINE = 0xc0
/** Raw macroblocks need the bit rates of a high level. */
const LEVEL = 51
const FRAME_NUMBER_BITS = 16
const UNIT_HEADER = { keySlice: 0x65, slice: 0x41, sequence: 0x67, picture: 0x68 } as const
const SLICE_TYPE = { key: 7, predicted: 5 } as const
const RAW_MACROBLOCK_TYPE = { key: 25, predicted: 30 } as const

/** Three bytes a pixel, row by row. Both sides are even. */
export interface RgbFrame {
  readonly width: number
  readonly height: number
  readonly pixels: Uint8Array
}

export interface Rectangle {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

const macroblocksIn = (pixels: number) => Math.ceil(pixels / MACROBLOCK_SIDE)

/** Ends the payload and escapes what would look like a start code. */
function unit(header: number, payload: BitWriter): Buffer {
  const raw = payload.flag(true).finish()
  const escaped = Buffer.allocUnsafe(Math.ceil(raw.length * 1.5) + 1)
  escaped[0] = header
  let length = 1
  let zeros = 0
  for (const byte of raw) {
    if (zeros === 2 && byte <= 3) {
      escaped[length++] = 3
      zeros = 0
    }
    escaped[length++] = byte
    zeros = byte === 0 ? zeros + 1 : 0
  }
  return escaped.subarray(0, length)
}

function writeUsabilityInformation(out: BitWriter): void {
  out.bits(0, 2) // no aspect ratio, no overscan
  out.flag(true).bits(5, 3).flag(false).flag(true).bits(0x010101, 24) // limited range, BT.709
  out.bits(0, 5) // no chroma location, timing, buffer models or picture structure
  out.flag(true).flag(true).golomb(0).golomb(0).golomb(15).golomb(15) // restrictions: none on sizes and motion
  out.golomb(0).golomb(1) // no reordering, so that decoders hand out every frame at once
}

export function sequenceParameters({ width, height }: RgbFrame): Buffer {
  const [columns, rows] = [macroblocksIn(width), macroblocksIn(height)]
  const out = new BitWriter().bits(BASELINE_PROFILE, 8).bits(CONSTRAINED_BASELINE, 8).bits(LEVEL, 8).golomb(0)
  out.golomb(FRAME_NUMBER_BITS - 4).golomb(2) // shown in the order of decoding
  out.golomb(1).flag(false) // one reference frame, no gaps
  out.golomb(columns - 1).golomb(rows - 1)
  out.flag(true).flag(true) // whole frames only
  const [cropRight, cropBottom] = [(columns * MACROBLOCK_SIDE - width) / 2, (rows * MACROBLOCK_SIDE - height) / 2]
  out.flag(true).golomb(0).golomb(cropRight).golomb(0).golomb(cropBottom)
  writeUsabilityInformation(out.flag(true))
  return unit(UNIT_HEADER.sequence, out)
}

export function pictureParameters(): Buffer {
  const out = new BitWriter().golomb(0).golomb(0).bits(0, 2) // ids, plain entropy coding
  out.golomb(0).golomb(0).golomb(0).bits(0, 3) // one slice group, one reference, no weights
  out.golomb(0).golomb(0).golomb(0) // default quantisers
  return unit(UNIT_HEADER.picture, out.flag(true).bits(0, 2)) // slices control the deblocking filter
}

/** 256 luma and twice 64 chroma samples in BT.709; beyond the frame's edge the last pixel repeats. */
function rawMacroblock({ width, height, pixels }: RgbFrame, column: number, row: number): Uint8Array {
  const samples = new Uint8Array(384)
  for (let y = 0; y < MACROBLOCK_SIDE; y += 1) {
    const line = Math.min(row * MACROBLOCK_SIDE + y, height - 1) * width
    for (let x = 0; x < MACROBLOCK_SIDE; x += 1) {
      const at = (line + Math.min(column * MACROBLOCK_SIDE + x, width - 1)) * 3
      const red = pixels[at]!
      const green = pixels[at + 1]!
      const blue = pixels[at + 2]!
      samples[y * MACROBLOCK_SIDE + x] = 16.5 + 0.1826 * red + 0.6142 * green + 0.062 * blue
      if (x % 2 === 1 || y % 2 === 1) continue
      const chroma = y * 4 + x / 2
      samples[256 + chroma] = 128.5 - 0.1006 * red - 0.3386 * green + 0.4392 * blue
      samples[320 + chroma] = 128.5 + 0.4392 * red - 0.3989 * green - 0.0403 * blue
    }
  }
  return samples
}

function* macroblocksOver({ left, top, right, bottom }: Rectangle): Generator<[column: number, row: number]> {
  if (right <= left) return
  for (let row = Math.floor(top / MACROBLOCK_SIDE); row < macroblocksIn(bottom); row += 1) {
    for (let column = Math.floor(left / MACROBLOCK_SIDE); column < macroblocksIn(right); column += 1) {
      yield [column, row]
    }
  }
}

function sliceStart(type: number, frameNumber: number): BitWriter {
  return new BitWriter().golomb(0).golomb(type).golomb(0).bits(frameNumber, FRAME_NUMBER_BITS)
}

export function keyFrame(frame: RgbFrame): Buffer {
  const out = sliceStart(SLICE_TYPE.key, 0).golomb(0).bits(0, 2) // key frame id, default marking
  out.golomb(0).golomb(1) // default quantiser, no deblocking
  for (const [column, row] of macroblocksOver({ left: 0, top: 0, right: frame.width, bottom: frame.height })) {
    out.golomb(RAW_MACROBLOCK_TYPE.key).alignedBytes(rawMacroblock(frame, column, row))
  }
  return unit(UNIT_HEADER.keySlice, out)
}

/** A frame that equals the one before it outside `changed`. */
export function changedFrame(frame: RgbFrame, frameNumber: number, changed: Rectangle): Buffer {
  const out = sliceStart(SLICE_TYPE.predicted, frameNumber).bits(0, 3) // default references and marking
  out.golomb(0).golomb(1) // default quantiser, no deblocking
  const columns = macroblocksIn(frame.width)
  let next = 0
  for (const [column, row] of macroblocksOver(changed)) {
    const address = row * columns + column
    out.golomb(address - next).golomb(RAW_MACROBLOCK_TYPE.predicted)
    out.alignedBytes(rawMacroblock(frame, column, row))
    next = address + 1
  }
  const remaining = columns * macroblocksIn(frame.height) - next
  if (remaining > 0) out.golomb(remaining)
  return unit(UNIT_HEADER.slice, out)
}

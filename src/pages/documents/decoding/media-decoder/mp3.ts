import { MEDIA_LIMITS } from '#shared/media/decoding/limits.ts'
import { checkAudio, tagAt, viewOf } from './reading.ts'

const MPEG_1 = { kilobits: [32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320], samples: 1152 }
const MPEG_2 = { kilobits: [8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160], samples: 576 }

/** Layer III by the header's version bits. The bit rates start at index 1: 0 is the free format, which is refused. */
const VERSIONS = [
  { ...MPEG_2, sampleRates: [11_025, 12_000, 8000] },
  undefined,
  { ...MPEG_2, sampleRates: [22_050, 24_000, 16_000] },
  { ...MPEG_1, sampleRates: [44_100, 48_000, 32_000] },
]
const FRAME_SYNC = 0x7ff
const LAYER_III = 1
const MONO = 3
const TRAILING_TAG_BYTES = 128

export interface Mp3Facts {
  readonly sampleRateHz: number
  readonly channels: number
  /** A decoder may drop the encoder's lead-in and padding. */
  readonly upperFrames: number
}

function leadingTagLength(bytes: Uint8Array): number {
  if (tagAt(bytes, 0, 3) !== 'ID3') return 0
  const [version = 0, , flags = 0, ...sizeBytes] = bytes.subarray(3, 10)
  checkAudio(bytes.length >= 10 && [2, 3, 4].includes(version) && sizeBytes.every((byte) => byte <= 127))
  const hasFooter = version === 4 && (flags & 0x10) !== 0
  return 10 + sizeBytes.reduce((size, byte) => size * 128 + byte, 0) + (hasFooter ? 10 : 0)
}

function readFrame(header: number) {
  const bits = (lowest: number, count: number) => (header >>> lowest) & (2 ** count - 1)
  const version = VERSIONS[bits(19, 2)]
  checkAudio(bits(21, 11) === FRAME_SYNC && version && bits(17, 2) === LAYER_III)
  const kilobits = version.kilobits[bits(12, 4) - 1]
  const sampleRateHz = version.sampleRates[bits(10, 2)]
  checkAudio(kilobits && sampleRateHz)
  const length = Math.floor(((version.samples / 8) * 1000 * kilobits) / sampleRateHz) + bits(9, 1)
  return { length, sampleRateHz, channels: bits(6, 2) === MONO ? 1 : 2, samples: version.samples }
}

/** Walks every frame: nothing but a tag may stand before the first or after the last. */
export function mp3(bytes: Uint8Array): Mp3Facts {
  const view = viewOf(bytes)
  let first: ReturnType<typeof readFrame> | undefined
  let count = 0
  let offset = leadingTagLength(bytes)
  while (offset < bytes.length) {
    if (bytes.length - offset === TRAILING_TAG_BYTES && tagAt(bytes, offset, 3) === 'TAG') break
    checkAudio(offset + 4 <= bytes.length)
    const frame = readFrame(view.getUint32(offset))
    first ??= frame
    offset += frame.length
    count += 1
    checkAudio(offset <= bytes.length && count <= MEDIA_LIMITS.maxSamples)
    checkAudio(frame.sampleRateHz === first.sampleRateHz && frame.channels === first.channels)
  }
  checkAudio(first)
  // No two versions share a sample rate, so all frames hold as many samples as the first.
  return { sampleRateHz: first.sampleRateHz, channels: first.channels, upperFrames: count * first.samples }
}

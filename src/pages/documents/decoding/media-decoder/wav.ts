/*
 * Reads a WAV file's format and frame count without decoding it. The walk goes from chunk to
 * chunk, skips unknown ones and requires one format and one data chunk, in either order.
 */
import { checkAudio, tagAt, viewOf } from './reading.ts'

const INTEGER_PCM = 1
const FLOATING_POINT = 3
const SAMPLE_BITS = [8, 16, 24, 32, 64]

interface WavFormat {
  readonly sampleRateHz: number
  readonly channels: number
  /** The bytes of one frame. */
  readonly block: number
}

function readFormat(body: Uint8Array): WavFormat {
  checkAudio(body.length >= 16)
  const view = viewOf(body)
  const channels = view.getUint16(2, true)
  const sampleRateHz = view.getUint32(4, true)
  const block = view.getUint16(12, true)
  const bits = view.getUint16(14, true)
  checkAudio([INTEGER_PCM, FLOATING_POINT].includes(view.getUint16(0, true)) && SAMPLE_BITS.includes(bits))
  // Derived fields must agree: 2 channels of 16 bits give a block of 4, and at 8000 Hz 32,000
  // bytes a second.
  checkAudio(block === (channels * bits) / 8 && view.getUint32(8, true) === sampleRateHz * block)
  return { sampleRateHz, channels, block }
}

/** Walks every chunk: the file must end exactly where its last chunk does. */
export function wav(bytes: Uint8Array): WavFormat & { readonly frames: number } {
  const view = viewOf(bytes)
  checkAudio(bytes.length >= 44 && tagAt(bytes, 0) === 'RIFF' && tagAt(bytes, 8) === 'WAVE')
  checkAudio(view.getUint32(4, true) + 8 === bytes.length)
  let format: WavFormat | undefined
  let dataSize = 0
  let offset = 12
  while (offset + 8 <= bytes.length) {
    const name = tagAt(bytes, offset)
    const size = view.getUint32(offset + 4, true)
    const end = offset + 8 + size
    checkAudio(end <= bytes.length)
    if (name === 'fmt ') {
      checkAudio(!format)
      format = readFormat(bytes.subarray(offset + 8, end))
    } else if (name === 'data') {
      // Empty data is refused, so a size of 0 can stand for no data chunk seen yet.
      checkAudio(dataSize === 0 && size > 0)
      dataSize = size
    }
    // Odd chunks are followed by a pad byte that their size leaves out. If it is missing, the
    // offset ends one past the file and the last check fails.
    offset = end + (size % 2)
  }
  checkAudio(offset === bytes.length && format && dataSize > 0 && dataSize % format.block === 0)
  return { ...format, frames: dataSize / format.block }
}

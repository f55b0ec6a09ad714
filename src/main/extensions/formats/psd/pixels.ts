import type { PixelData } from 'ag-psd'
import { arrayBufferOf } from '#shared/extensions/byte-buffers.ts'

/** Files with 32 bits a channel hold light, not tones. */
const GAMMA = 1 / 2.2

/** Eight bits a channel, whatever the file has. */
export function pixelsOf({ data }: PixelData): ArrayBuffer {
  if (data instanceof Float32Array) {
    const toned = Uint8ClampedArray.from(
      data,
      (value, at) => (at % 4 === 3 ? value : Math.max(0, value) ** GAMMA) * 255,
    )
    return toned.buffer
  }
  if (data instanceof Uint16Array) return Uint8Array.from(data, (value) => Math.round(value / 257)).buffer
  return arrayBufferOf(new Uint8Array(data.buffer, data.byteOffset, data.byteLength))
}

/** One channel of a grey picture, as strong as the mask is to act. */
export function coverageOf(picture: PixelData, density: number): ArrayBuffer {
  const pixels = new Uint8Array(pixelsOf(picture))
  return Uint8Array.from({ length: pixels.length / 4 }, (_, at) => 255 - Math.round((255 - pixels[at * 4]!) * density))
    .buffer
}

/** A grey picture of a mask. */
export function greyOf(coverage: ArrayBuffer, isInverted: boolean): Uint8ClampedArray {
  const grey = new Uint8ClampedArray(coverage.byteLength * 4)
  const flip = isInverted ? 255 : 0
  for (const [at, value] of new Uint8Array(coverage).entries()) {
    grey.fill(value ^ flip, at * 4, at * 4 + 3)
    grey[at * 4 + 3] = 255
  }
  return grey
}

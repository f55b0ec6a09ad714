import type { Size } from '../jobs.ts'

/** RGBA in sRGB, not premultiplied. */
export interface Pixels extends Size {
  readonly data: Uint8Array
}

/** One byte a pixel. */
export interface MaskPixels extends Size {
  readonly data: Uint8Array
}

/**
 * A computation over whole pictures that can stop between its bands: the editor's frame runs it in short slices for its
 * previews, a worker at one go for the full size. `rows(from, to)` computes these rows of the output, in order and each
 * once; it reads only the sources and what earlier passes have left.
 */
export interface PixelPass {
  readonly height: number
  readonly rows: (from: number, to: number) => void
}

/** Passes run one after another; `output` is complete after the last. */
export interface PixelLoop {
  readonly passes: readonly PixelPass[]
  readonly output: Pixels
}

const BAND_PIXELS = 65_536

export function runLoop(loop: PixelLoop): Pixels {
  for (const pass of loop.passes) pass.rows(0, pass.height)
  return loop.output
}

/** Yields after each band, so that the caller can rest, show what is there, or drop the rest. */
export function* bandsOf(loop: PixelLoop): Generator<void, Pixels> {
  const { width, height } = loop.output
  for (const pass of loop.passes) {
    // A row of a pass that works on a smaller copy stands for many rows of the picture.
    const band = Math.max(1, Math.floor((BAND_PIXELS * pass.height) / Math.max(1, width * height)))
    for (let from = 0; from < pass.height; from += band) {
      pass.rows(from, Math.min(pass.height, from + band))
      yield
    }
  }
  return loop.output
}

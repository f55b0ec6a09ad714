// TEMPORARY until the shared loops are there.
import type { BlendMode } from '#shared/extensions/editor/parameters/blend-modes.ts'
import type { ShadowParameters, ToneAdjustment } from '#shared/extensions/editor/parameters/types.ts'
import type { MaskPixels, PixelLoop, Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import type { Projection, Size } from '#shared/extensions/editor/jobs.ts'

/**
 * Wraps a function for one row as a loop with a single pass. `output` is handed out at once, but
 * its rows are filled as the pass is run over ranges from `from` up to, not including, `to`.
 */
const one = (output: Pixels, row: (y: number) => void): PixelLoop => ({
  output,
  passes: [
    {
      height: output.height,
      rows: (from, to) => {
        for (let y = from; y < to; y++) row(y)
      },
    },
  ],
})
const blank = ({ width, height }: Size): Pixels => ({ width, height, data: new Uint8Array(width * height * 4) })

/**
 * Colours are not premultiplied, so they are weighted by alpha and divided by the resulting alpha
 * `o`. A value of 200 at alpha 0.5 over an opaque 100 gives 150.
 */
export function mergeLoop(
  below: Pixels,
  layer: Pixels,
  { opacity, clipping }: { blend: BlendMode; opacity: number; clipping: boolean },
  mask?: MaskPixels | null,
): PixelLoop {
  const out = blank(below)
  return one(out, (y) => {
    for (let x = 0; x < out.width; x++) {
      const p = y * out.width + x
      const i = p * 4
      let a = (layer.data[i + 3]! / 255) * opacity * (mask ? mask.data[p]! / 255 : 1)
      const b = below.data[i + 3]! / 255
      if (clipping) a *= b
      const o = a + b * (1 - a)
      // Where both are transparent, `o` is 0 and the division would give NaN, so the colour
      // becomes 0.
      for (let c = 0; c < 3; c++)
        out.data[i + c] = o ? Math.round((layer.data[i + c]! * a + below.data[i + c]! * b * (1 - a)) / o) : 0
      // A clipped layer changes the colours but leaves the alpha of what lies below.
      out.data[i + 3] = Math.round((clipping ? b : o) * 255)
    }
  })
}
/**
 * Colours stay as they are; alpha is scaled by the mask, which has one byte per pixel. Alpha 200
 * under a mask value of 51 becomes 40, or 160 when inverted.
 */
export function maskLoop(pixels: Pixels, mask: MaskPixels, { inverted }: { inverted: boolean }): PixelLoop {
  const out = blank(pixels)
  return one(out, (y) => {
    for (let p = y * out.width; p < (y + 1) * out.width; p++) {
      out.data.set(pixels.data.subarray(p * 4, p * 4 + 3), p * 4)
      const v = mask.data[p]!
      out.data[p * 4 + 3] = Math.round((pixels.data[p * 4 + 3]! * (inverted ? 255 - v : v)) / 255)
    }
  })
}
export function toneLoop(pixels: Pixels, _adjustment: ToneAdjustment, _mask?: MaskPixels | null): PixelLoop {
  const out = blank(pixels)
  return one(out, (y) => {
    for (let i = y * out.width * 4; i < (y + 1) * out.width * 4; i++)
      out.data[i] = i % 4 === 3 ? pixels.data[i]! : 255 - pixels.data[i]!
  })
}
export const warpLoop = (_pixels: Pixels, to: Size & { projection: Projection }): PixelLoop => one(blank(to), () => {})
export const resampleLoop = (_pixels: Pixels, to: Size): PixelLoop => one(blank(to), () => {})
export const shadowLoop = (
  _pixels: Pixels,
  to: Size & { left: number; top: number; shadow: ShadowParameters },
): PixelLoop => one(blank(to), () => {})

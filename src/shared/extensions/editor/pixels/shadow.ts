/*
 * Builds a shadow from the alpha of a picture, in passes that share one plane of numbers. The
 * source's alpha is first cast into the plane, shifted and perhaps squashed, then blurred in
 * place, and at last turned into pixels of the shadow's colour. Each pass needs the finished
 * result of the one before. A transparent colour needs no passes, and the output stays blank.
 */
import type { Size } from '../jobs.ts'
import { shadowRadii } from '../parameters/shadow.ts'
import type { ShadowParameters } from '../parameters/types.ts'
import { rgbaOf } from './colors.ts'
import type { PixelLoop, Pixels } from './loop.ts'
import { blurPasses, emptyPlane } from './planes.ts'
import { blankPixels, eachRow } from './rows.ts'

export interface ShadowPlace extends Size {
  /** Where the source lies in the output. */
  readonly left: number
  readonly top: number
  readonly shadow: ShadowParameters
}

/** The shadow alone. One on the floor is as high as `stretch` says, and starts at the foot of the source. */
export function shadowLoop(pixels: Pixels, { width, height, left, top, shadow }: ShadowPlace): PixelLoop {
  const output = blankPixels({ width, height })
  if (shadow.color.toLowerCase() === 'transparent') return { output, passes: [] }
  const out = output.data
  const plane = emptyPlane(output)
  const stretch = shadow.mode === 'floor' ? shadow.stretch : 1
  const x = left + shadow.offsetX
  // Moves the squashed shadow down so that its foot meets the source's: at height 100 and stretch
  // 0.4 it starts 60 below `top` and ends at 100, before the offset.
  const y = top + pixels.height * (1 - stretch) + shadow.offsetY

  const [red, green, blue, alpha] = rgbaOf(shadow.color)
  const strength = (alpha / 255) * shadow.opacity
  const color = eachRow(height, (row) => {
    for (let pixel = row * width, at = pixel * 4; pixel < (row + 1) * width; pixel++, at += 4) {
      // The byte array cuts off fractions, so the added half rounds; what is still below 1 would
      // be stored as 0 anyway.
      const value = plane.data[pixel]! * strength + 0.5
      if (value < 1) continue
      out[at] = red
      out[at + 1] = green
      out[at + 2] = blue
      out[at + 3] = value
    }
  })
  // Source rows behind one output row: 2.5 at stretch 0.4, but never less than one, so an enlarged
  // shadow is still interpolated.
  const rows = Math.max(1, 1 / stretch)
  const cast = eachRow(height, (row) => {
    const middle = (row + 0.5 - y) / stretch
    castRow(pixels, plane.data.subarray(row * width, (row + 1) * width), x, middle - rows / 2, rows)
  })
  return { output, passes: [cast, ...blurPasses([plane], shadowRadii(shadow.blur), 'empty'), color] }
}

/** Averages the alpha of the source rows from `from` on, over `length` of them, into a row that starts `left` before it. */
function castRow(
  { data, width, height }: Pixels,
  into: Float32Array,
  left: number,
  from: number,
  length: number,
): void {
  const end = Math.min(height, from + length)
  const column = Math.floor(left)
  const shift = left - column
  for (let y = Math.max(0, Math.floor(from)); y < end; y++) {
    // The part of the window that this row fills: a window from 0 to 2.5 gives 0.4, 0.4 and 0.2.
    // Parts outside the source add nothing, which softens the upper and lower edges.
    const share = (Math.min(end, y + 1) - Math.max(from, y)) / length
    if (share <= 0) continue
    const first = Math.max(0, column)
    const last = Math.min(into.length, column + width + 1)
    for (let x = first; x < last; x++) {
      const at = x - column
      const own = at < width ? data[(y * width + at) * 4 + 3]! : 0
      const before = shift > 0 && at > 0 ? data[(y * width + at - 1) * 4 + 3]! : 0
      // A fractional position spreads each pixel over two columns. With `left` at 10.25, column 10
      // gets 75% of the first pixel, and one column past the width gets 25% of the last.
      into[x]! += (own + (before - own) * shift) * share
    }
  }
}

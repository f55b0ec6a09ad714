/*
 * Copies a picture in one pass of rows, scaling each alpha by the mask or its inverse while the
 * colours stay.
 */
import type { MaskPixels, PixelLoop, Pixels } from './loop.ts'
import { blankPixels, eachRow } from './rows.ts'

/** Takes from the pixels' alpha what the mask hides. */
export function maskLoop(
  { data, width, height }: Pixels,
  { data: values }: MaskPixels,
  { inverted }: { readonly inverted: boolean },
): PixelLoop {
  const output = blankPixels({ width, height })
  const out = output.data
  const flip = inverted ? 255 : 0
  function row(y: number): void {
    const from = y * width
    out.set(data.subarray(from * 4, (from + width) * 4), from * 4)
    for (let pixel = from, alpha = from * 4 + 3; pixel < from + width; pixel++, alpha += 4) {
      // XOR with 255 turns v into 255 - v, and 0.5 makes the cut to a byte round.
      out[alpha] = (data[alpha]! * (values[pixel]! ^ flip)) / 255 + 0.5
    }
  }
  return { output, passes: [eachRow(height, row)] }
}

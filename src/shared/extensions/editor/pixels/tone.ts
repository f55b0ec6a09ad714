/*
 * Looks up the function that builds the passes for a kind of tone adjustment and lets it fill a
 * blank output. With a mask, the last pass is wrapped so that each band of rows, once written, is
 * mixed with the source pixels straight away. The earlier passes run unchanged.
 */
import type { ToneAdjustment, ToneKind, ToneParameters } from '../parameters/types.ts'
import type { MaskPixels, PixelLoop, PixelPass, Pixels } from './loop.ts'
import { blankPixels } from './rows.ts'
import { photoDevelop } from './tones/develop.ts'
import { glow } from './tones/glow.ts'
import { grain, noise } from './tones/grain.ts'
import { hueSaturation } from './tones/hue-saturation.ts'
import { lens } from './tones/lens.ts'
import { motionBlur } from './tones/motion-blur.ts'
import { paperTexture } from './tones/paper.ts'
import { halftone, threshold, toneGradient } from './tones/screens.ts'
import { curves, exposure, gradientMap, levels } from './tones/tables.ts'

/** The last pass writes the rows of the output; earlier ones only prepare it. */
type Passes<Kind extends ToneKind> = (source: Pixels, output: Pixels, parameters: ToneParameters[Kind]) => PixelPass[]

/**
 * The mapped type demands an entry for each kind, with a function that takes that kind's own
 * parameters.
 */
const TONES: { readonly [Kind in ToneKind]: Passes<Kind> } = {
  exposure,
  levels,
  curves,
  gradientMap,
  hueSaturation,
  photoDevelop,
  motionBlur,
  lens,
  grain,
  noise,
  threshold,
  halftone,
  toneGradient,
  paperTexture,
  glow,
}

/** Where the mask is 0, the pixels stay as they are. */
export function toneLoop(pixels: Pixels, adjustment: ToneAdjustment, mask?: MaskPixels | null): PixelLoop {
  const output = blankPixels(pixels)
  // Looking up by a union of kinds loses the link between kind and parameters, hence the cast.
  const passesOf = TONES[adjustment.kind] as Passes<ToneKind>
  const passes = passesOf(pixels, output, adjustment.parameters)
  if (!mask) return { output, passes }
  // Masking relies on there being at least one pass.
  const last = passes.at(-1)!
  const masked: PixelPass = {
    height: last.height,
    rows(from, to) {
      last.rows(from, to)
      // The band is given in rows, while the mask is counted in pixels, hence the width.
      keepMasked(pixels.data, output.data, mask.data, from * pixels.width, to * pixels.width)
    },
  }
  return { output, passes: [...passes.slice(0, -1), masked] }
}

function keepMasked(data: Uint8Array, out: Uint8Array, values: Uint8Array, from: number, end: number): void {
  for (let pixel = from, at = from * 4; pixel < end; pixel++, at += 4) {
    const share = values[pixel]! / 255
    // Full mask: the new pixel already stands in the output.
    if (share === 1) continue
    const before = data[at + 3]! * (1 - share)
    const after = out[at + 3]! * share
    const alpha = before + after
    // Transparent on both sides: the colour that is kept is the old one.
    const part = alpha === 0 ? 0 : after / alpha
    // Colours mix by their share of the resulting alpha, so a transparent side lends no colour.
    // For opaque pixels of 100 and 200 under a mask of 51, `part` is 0.2 and 120.5 is stored as
    // 120.
    out[at] = data[at]! + (out[at]! - data[at]!) * part + 0.5
    out[at + 1] = data[at + 1]! + (out[at + 1]! - data[at + 1]!) * part + 0.5
    out[at + 2] = data[at + 2]! + (out[at + 2]! - data[at + 2]!) * part + 0.5
    out[at + 3] = alpha + 0.5
  }
}

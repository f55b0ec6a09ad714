// The blend modes of the W3C compositing standard. With clipping a layer is drawn "atop": only where something lies below.

import type { BlendMode } from '../parameters/blend-modes.ts'
import type { MaskPixels, PixelLoop, Pixels } from './loop.ts'
import { blankPixels, eachRow } from './rows.ts'

/**
 * `opacity` runs from 0 to 1 and scales the layer's alpha. With `clipping` the result keeps the
 * alpha of what lies below.
 */
export interface MergeOptions {
  readonly blend: BlendMode
  readonly opacity: number
  readonly clipping: boolean
}

/**
 * What is left after the component modes. A mode added to `BlendMode` therefore has to get an
 * entry in `CHANNEL_BLENDS` or in `COMPONENTS` before this compiles.
 */
type Separable = Exclude<BlendMode, 'source-over' | keyof typeof COMPONENTS>

const screen = (below: number, layer: number) => below + layer - below * layer
const hardLight = (below: number, layer: number) => (layer <= 0.5 ? below * 2 * layer : screen(below, 2 * layer - 1))

function softLight(below: number, layer: number): number {
  if (layer <= 0.5) return below - (1 - 2 * layer) * below * (1 - below)
  const lit = below <= 0.25 ? ((16 * below - 12) * below + 4) * below : Math.sqrt(below)
  return below + (2 * layer - 1) * (lit - below)
}

/** What a channel becomes, from 0 to 1. */
const CHANNEL_BLENDS: Readonly<Record<Separable, (below: number, layer: number) => number>> = {
  multiply: (below, layer) => below * layer,
  screen,
  // The arguments are swapped on purpose: the colour below chooses between darkening and
  // lightening.
  overlay: (below, layer) => hardLight(layer, below),
  darken: Math.min,
  lighten: Math.max,
  'color-dodge': (below, layer) => (below === 0 ? 0 : layer === 1 ? 1 : Math.min(1, below / (1 - layer))),
  'color-burn': (below, layer) => (below === 1 ? 1 : layer === 0 ? 0 : 1 - Math.min(1, (1 - below) / layer)),
  'hard-light': hardLight,
  'soft-light': softLight,
  difference: (below, layer) => Math.abs(below - layer),
  exclusion: (below, layer) => below + layer - 2 * below * layer,
}

/** The other modes put a colour together from parts of the two; which of them gives each part. */
const COMPONENTS = {
  hue: { color: 'layer', saturation: 'below', luminosity: 'below' },
  saturation: { color: 'below', saturation: 'layer', luminosity: 'below' },
  color: { color: 'layer', saturation: 'layer', luminosity: 'below' },
  luminosity: { color: 'below', saturation: 'below', luminosity: 'layer' },
} as const

/** By mode, the result (0 to 255) for each value below, and within it for each value of the layer. */
const tables = new Map<Separable, Float32Array>()

/**
 * Fills a table on first use and keeps it for later merges, so the formulas don't run for every
 * pixel. It holds floats, because rounding has to wait until the shares are mixed.
 */
function tableOf(mode: Separable): Float32Array {
  let table = tables.get(mode)
  if (table) return table
  table = new Float32Array(65_536)
  const blend = CHANNEL_BLENDS[mode]
  // The high byte is the value below, the low byte the layer's. For multiply, 128 below and 64
  // above stand at 128 * 256 + 64 = 32,832, with 255 * (128 / 255) * (64 / 255), about 32.1.
  for (let index = 0; index < 65_536; index++) table[index] = 255 * blend((index >> 8) / 255, (index & 255) / 255)
  tables.set(mode, table)
  return table
}

/** Blends the pixels at `at` into the first three places of `into`. */
type Blend = (below: Uint8Array, layer: Uint8Array, at: number, into: Float64Array) => void

function channelBlend(mode: Separable): Blend {
  const table = tableOf(mode)
  return (below, layer, at, into) => {
    into[0] = table[(below[at]! << 8) | layer[at]!]!
    into[1] = table[(below[at + 1]! << 8) | layer[at + 1]!]!
    into[2] = table[(below[at + 2]! << 8) | layer[at + 2]!]!
  }
}

const luminosity = (pixels: Uint8Array, at: number) =>
  0.3 * pixels[at]! + 0.59 * pixels[at + 1]! + 0.11 * pixels[at + 2]!

const saturation = (pixels: Uint8Array, at: number) =>
  Math.max(pixels[at]!, pixels[at + 1]!, pixels[at + 2]!) - Math.min(pixels[at]!, pixels[at + 1]!, pixels[at + 2]!)

/**
 * Scales one colour to the wished saturation, shifts it to the wished luminosity and then pulls it
 * back into range. It reads bytes but leaves unrounded values in `into`.
 */
function componentBlend(mode: keyof typeof COMPONENTS): Blend {
  const from = COMPONENTS[mode]
  return (below, layer, at, into) => {
    const color = from.color === 'layer' ? layer : below
    const own = saturation(color, at)
    const wished = saturation(from.saturation === 'layer' ? layer : below, at)
    // A grey has no hue to stretch, and its spread of 0 can't be divided by; it ends as the plain
    // grey of the wished luminosity.
    const stretch = own === 0 ? 0 : wished / own
    // Scaling the channels scales their spread by the same factor. The standard also takes off the
    // smallest channel, but that moves all three alike and the shift below makes up for it.
    let [red, green, blue] = [color[at]! * stretch, color[at + 1]! * stretch, color[at + 2]! * stretch]
    const light = luminosity(from.luminosity === 'layer' ? layer : below, at)
    const shift = light - (0.3 * red + 0.59 * green + 0.11 * blue)
    red += shift
    green += shift
    blue += shift
    // What leaves the range is drawn towards the grey of the same luminosity.
    const least = Math.min(red, green, blue)
    const most = Math.max(red, green, blue)
    let keep = 1
    // With light 60 and a least channel of -20, `keep` is 60 / 80 = 0.75, which puts that channel
    // at 60 - 80 * 0.75 = 0.
    if (least < 0) keep = light / (light - least)
    // The smaller factor wins when both ends are exceeded, so neither stays outside.
    if (most > 255) keep = Math.min(keep, (255 - light) / (most - light))
    into[0] = light + (red - light) * keep
    into[1] = light + (green - light) * keep
    into[2] = light + (blue - light) * keep
  }
}

const isComponentMode = (mode: BlendMode): mode is keyof typeof COMPONENTS => Object.hasOwn(COMPONENTS, mode)

/**
 * Only the size of the picture below is used, and one index reads all the sources, so layer and
 * mask must have that same size.
 */
export function mergeLoop(
  { data: below, width, height }: Pixels,
  { data: layer }: Pixels,
  { blend: mode, opacity, clipping }: MergeOptions,
  mask?: MaskPixels | null,
): PixelLoop {
  const output = blankPixels({ width, height })
  const out = output.data
  const values = mask?.data
  // In source-over the blended colour is the layer's own, so no function is needed.
  const blend = mode === 'source-over' ? null : isComponentMode(mode) ? componentBlend(mode) : channelBlend(mode)
  // One buffer serves all pixels: `blend` overwrites it and the row reads it before the next call.
  const blended = new Float64Array(3)

  function row(y: number): void {
    for (let pixel = y * width, end = pixel + width; pixel < end; pixel++) {
      const at = pixel * 4
      const alphaBelow = below[at + 3]! / 255
      let alpha = (layer[at + 3]! / 255) * opacity
      if (values) alpha *= values[pixel]! / 255
      // Copies the bytes as they are, with the colour of a hidden pixel too. It also keeps the
      // division below from being 0 / 0 when neither picture has any alpha here.
      if (alpha === 0 || (clipping && alphaBelow === 0)) {
        out[at] = below[at]!
        out[at + 1] = below[at + 1]!
        out[at + 2] = below[at + 2]!
        out[at + 3] = below[at + 3]!
        continue
      }
      const alphaOut = clipping ? alphaBelow : alpha + alphaBelow * (1 - alpha)
      // How much of the result is the colour below, the blended one, and the layer's own. They add up to 1.
      const covered = clipping ? alpha : alpha / alphaOut
      // With both alphas at 0.5 the result has 0.75. `covered` is then 0.5 / 0.75 = 2/3, of which
      // half is blended, so below, blend and layer get 1/3 each.
      const ofBlend = covered * alphaBelow
      const ofBelow = 1 - covered
      // Storing into a byte cuts the fraction, so 0.5 makes it round; the largest case, 255.5,
      // still gives 255.
      out[at + 3] = alphaOut * 255 + 0.5
      // Over an empty pixel there is nothing to blend with, and the layer's colour goes in
      // unchanged.
      if (blend === null || ofBlend === 0) {
        out[at] = below[at]! * ofBelow + layer[at]! * covered + 0.5
        out[at + 1] = below[at + 1]! * ofBelow + layer[at + 1]! * covered + 0.5
        out[at + 2] = below[at + 2]! * ofBelow + layer[at + 2]! * covered + 0.5
        continue
      }
      const ofLayer = covered - ofBlend
      blend(below, layer, at, blended)
      out[at] = below[at]! * ofBelow + blended[0]! * ofBlend + layer[at]! * ofLayer + 0.5
      out[at + 1] = below[at + 1]! * ofBelow + blended[1]! * ofBlend + layer[at + 1]! * ofLayer + 0.5
      out[at + 2] = below[at + 2]! * ofBelow + blended[2]! * ofBlend + layer[at + 2]! * ofLayer + 0.5
    }
  }
  return { output, passes: [eachRow(height, row)] }
}

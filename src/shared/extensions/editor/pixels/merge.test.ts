/*
 * Compares `mergeLoop` with a slow and literal version of the compositing formulas, for each blend
 * mode, over and atop. `composited` works out one pixel from fractions, and the test keeps the
 * worst difference over pictures that `pixelsOf` makes from fixed seeds, so a failure comes back
 * on every run. A second test holds the cases where bytes must survive exactly.
 */
import { expect, test } from 'vitest'
import { BLEND_MODES, type BlendMode } from '../parameters/blend-modes.ts'
import { runLoop } from './loop.ts'
import { mergeLoop } from './merge.ts'

type Color = readonly [number, number, number]

// The compositing standard, as it is written there: colours and alpha from 0 to 1.

const Lum = ([r, g, b]: Color) => 0.3 * r + 0.59 * g + 0.11 * b
const Sat = (c: Color) => Math.max(...c) - Math.min(...c)
const each = (c: Color, change: (value: number) => number) => c.map(change) as unknown as Color

/**
 * Draws a colour back into 0 to 1 towards its grey, which keeps the luminosity. L, n and x are
 * taken once, before either step.
 */
function ClipColor(c: Color): Color {
  const [L, n, x] = [Lum(c), Math.min(...c), Math.max(...c)]
  let result = c
  if (n < 0) result = each(result, (value) => L + ((value - L) * L) / (L - n))
  if (x > 1) result = each(result, (value) => L + ((value - L) * (1 - L)) / (x - L))
  return result
}

const SetLum = (c: Color, l: number) => ClipColor(each(c, (value) => value + l - Lum(c)))

function SetSat(c: Color, s: number): Color {
  // Sorts the channel numbers, not the values, so the results can be put back in their places. A
  // grey colour has no spread to divide by and comes out as zeros.
  const order = [0, 1, 2].toSorted((a, b) => c[a]! - c[b]!) as [number, number, number]
  const [min, mid, max] = order
  const result = [0, 0, 0]
  if (c[max]! > c[min]!) {
    result[mid] = ((c[mid]! - c[min]!) * s) / (c[max]! - c[min]!)
    result[max] = s
  }
  return result as unknown as Color
}

const Multiply = (b: number, s: number) => b * s
const Screen = (b: number, s: number) => b + s - b * s
const HardLight = (b: number, s: number) => (s <= 0.5 ? Multiply(b, 2 * s) : Screen(b, 2 * s - 1))
const D = (x: number) => (x <= 0.25 ? ((16 * x - 12) * x + 4) * x : Math.sqrt(x))

const SEPARABLE: { readonly [Mode in BlendMode]?: (b: number, s: number) => number } = {
  'source-over': (_b, s) => s,
  multiply: Multiply,
  screen: Screen,
  // Hard light with the two swapped: here the colour below decides between multiply and screen.
  overlay: (b, s) => HardLight(s, b),
  darken: (b, s) => Math.min(b, s),
  lighten: (b, s) => Math.max(b, s),
  'color-dodge': (b, s) => (b === 0 ? 0 : s === 1 ? 1 : Math.min(1, b / (1 - s))),
  'color-burn': (b, s) => (b === 1 ? 1 : s === 0 ? 0 : 1 - Math.min(1, (1 - b) / s)),
  'hard-light': HardLight,
  'soft-light': (b, s) => (s <= 0.5 ? b - (1 - 2 * s) * b * (1 - b) : b + (2 * s - 1) * (D(b) - b)),
  difference: (b, s) => Math.abs(b - s),
  exclusion: (b, s) => b + s - 2 * b * s,
}
const NON_SEPARABLE: { readonly [Mode in BlendMode]?: (b: Color, s: Color) => Color } = {
  hue: (b, s) => SetLum(SetSat(s, Sat(b)), Lum(b)),
  saturation: (b, s) => SetLum(SetSat(b, Sat(s)), Lum(b)),
  color: (b, s) => SetLum(s, Lum(b)),
  luminosity: (b, s) => SetLum(b, Lum(s)),
}

function composited(mode: BlendMode, below: Uint8Array, layer: Uint8Array, strength: number, isAtop: boolean) {
  const [Cb, Cs] = [below, layer].map((pixel) => Array.from(pixel.subarray(0, 3), (value) => value / 255)) as [
    unknown,
    unknown,
  ] as [Color, Color]
  const [ab, as] = [below[3]! / 255, (layer[3]! / 255) * strength]
  // The first table has only the four modes that need the whole colour; for the others the lookup
  // is undefined and each channel is blended alone.
  const blended = NON_SEPARABLE[mode]?.(Cb, Cs) ?? Cb.map((value, index) => SEPARABLE[mode]!(value, Cs[index]!))
  // The shares of layer and backdrop: atop keeps the layer only where something lies below, so
  // `ao` comes out as `ab`.
  const [Fa, Fb] = isAtop ? [ab, 1 - as] : [1, 1 - as]
  const ao = as * Fa + ab * Fb
  const co = Cb.map((value, index) => {
    const mixed = (1 - ab) * Cs[index]! + ab * blended[index]!
    return as * Fa * mixed + ab * Fb * value
  })
  // Where `ao` is 0 the colour is NaN, so callers have to look at the alpha first.
  return { color: co.map((value) => (value / ao) * 255), alpha: ao * 255 }
}

/** Many values at the very ends, where the formulas have their exceptions. */
function pixelsOf(seed: number, width: number, height: number) {
  let state = seed
  const next = () => (state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0) >>> 16
  // Half of the draws land on exactly 0 or 255. All entries are computed before one is picked, so
  // each value uses up several steps of the generator.
  const value = () => [0, 255, next() & 255, next() & 255][next() & 3]!
  return { width, height, data: Uint8Array.from({ length: width * height * 4 }, value) }
}

test.each(BLEND_MODES)('%s follows the compositing standard, over and atop', (blend) => {
  const below = pixelsOf(1, 40, 40)
  const layer = pixelsOf(2, 40, 40)
  // 20 by 20 pixels of 4 bytes make 1600 bytes, one for each of the 40 by 40 pixels.
  const mask = { width: 40, height: 40, data: pixelsOf(3, 20, 20).data }
  for (const clipping of [false, true]) {
    const { data } = runLoop(mergeLoop(below, layer, { blend, opacity: 0.7, clipping }, mask))
    let worst = 0
    for (let at = 0; at < data.length; at += 4) {
      const pixel = (of: Uint8Array) => of.subarray(at, at + 4)
      const strength = (0.7 * mask.data[at / 4]!) / 255
      const { color, alpha } = composited(blend, pixel(below.data), pixel(layer.data), strength, clipping)
      worst = Math.max(worst, Math.abs(alpha - data[at + 3]!))
      if (alpha > 0)
        for (const [index, value] of color.entries()) worst = Math.max(worst, Math.abs(value - data[at + index]!))
    }
    // Rounding to a byte costs up to 0.5; the rest is room for the precision of floats.
    expect(worst).toBeLessThan(0.51)
  }
})

test('a layer over nothing keeps its very colours, and one that is hidden changes nothing', () => {
  const layer = pixelsOf(4, 20, 20)
  // With alpha 0 the merge would copy the empty pixel below and lose the layer's colour, so each
  // alpha is at least 1.
  for (let at = 3; at < layer.data.length; at += 4) layer.data[at]! ||= 1
  const nothing = { width: 20, height: 20, data: new Uint8Array(1600) }
  const options = { blend: 'multiply', opacity: 1, clipping: false } as const
  // Multiply would darken, but over nothing there is no colour to multiply with.
  expect(runLoop(mergeLoop(nothing, layer, options))).toEqual(layer)
  expect(runLoop(mergeLoop(layer, layer, { ...options, opacity: 0 }))).toEqual(layer)
})

/*
 * Tries the validators with values on and just beyond their limits. The fixtures at the top are
 * valid pieces, except that `lineart` lacks a colour, and the cases vary them by spreading.
 * Refusals are told apart by their sentence or their code, which also shows which family of
 * parameters refused.
 */
import { describe, expect, it } from 'vitest'
import { cleanBrushLibrary, cleanBrushSettings, cleanBrushTip } from './brushes.ts'
import { shadowRadii, validateShadow } from './shadow.ts'
import { validateSketch } from './sketch.ts'
import { validateTone } from './tone.ts'

/**
 * The output runs backwards, from 255 to 0, and still passes. The input may not collapse: black
 * 254 below white 255 passes, 200 with 200 is refused.
 */
const level = { black: 0, white: 255, gamma: 1, outputBlack: 255, outputWhite: 0 }
const line = [
  { x: 0, y: 0 },
  { x: 1, y: 1 },
]
const channels = <Channel>(rgb: Channel, others: Channel) => ({ rgb, red: others, green: others, blue: others })
/**
 * Spreads the positions evenly from 0 to `last`: three stops up to 0.99 lie at 0, 0.495 and 0.99.
 * It needs a count of at least 2, as 1 would divide by zero.
 */
const stops = (count: number, last = 1) =>
  Array.from({ length: count }, (_, index) => ({ position: (index / (count - 1)) * last, color: '#aaBBcc80' }))
const screen = { size: 2.5, angle: 0, shape: 'round', ink: '#000000', paper: '#ffffff' }
/**
 * Touches the edges of the 10 by 8 source, so the cases that pass also show that the bounds are
 * inclusive.
 */
const quad = [
  { x: 0, y: 0 },
  { x: 10, y: 0 },
  { x: 10, y: 8 },
  { x: 0, y: 8 },
]
const clean = { kind: 'clean', width: 10, height: 8, radius: 2, strength: 1 }
/**
 * "custom" asks for a colour and none is given; cases that should pass add one or change the mode.
 */
const lineart = { ...clean, kind: 'lineart', threshold: 0.1, gain: 2, colorMode: 'custom' }

describe('a tone adjustment', () => {
  it.each([
    ['exposure', { stops: -5, offset: 1, gamma: 0.1 }],
    ['levels', channels({ ...level, black: 254 }, level)],
    ['curves', channels(line, line)],
    ['gradientMap', { stops: stops(16) }],
    ['grain', { amount: 1, size: 0.25, seed: 4_294_967_295 }],
    ['halftone', screen],
    ['threshold', { level: 128, ink: '#000000', paper: '#ffffff', keepAlpha: true }],
  ])('passes: %s', (kind, parameters) => {
    const adjustment = { kind, parameters }
    // `toBe` asks for the very same object: the adjustment is checked, not copied.
    expect(validateTone(adjustment)).toBe(adjustment)
  })

  // Sixteen stops pass above, and seventeen are refused here. A gradient that ends at 0.99 instead
  // of 1 is refused as well.
  it.each([
    ['调整参数无效。', 'sepia', {}],
    ['调整参数无效。', 'levels', channels({ ...level, black: 200, white: 200 }, level)],
    ['调整参数无效。', 'curves', channels([{ x: 0.1, y: 0 }, line[1]!], line)],
    ['调整参数无效。', 'curves', channels([line[0]!, line[0]!, line[1]!], line)],
    ['调整参数无效。', 'gradientMap', { stops: stops(17) }],
    ['调整参数无效。', 'gradientMap', { stops: stops(3, 0.99) }],
    ['照片调整参数无效。', 'grain', { amount: 1, size: 1, seed: 1.5 }],
    ['照片调整参数无效。', 'photoDevelop', { tint: 0 }],
    ['效果参数无效。', 'halftone', { ...screen, shape: 'star' }],
    ['效果参数无效。', 'glow', { threshold: 0, radius: 257, strength: 1 }],
  ])('is refused with "%s": %s', (message, kind, parameters) => {
    expect(() => validateTone({ kind, parameters })).toThrow(
      expect.objectContaining({ code: 'EDITOR_JOB_INVALID', message }),
    )
  })
})

it('blurs a shadow in three passes', () => {
  // Each triple is joined to a string so that the list compares at a glance. Blur 0 and 1 give
  // radii of 0, which leave the picture as it is.
  const radii = new Map([0, 1, 2, 3, 4, 10, 256].map((blur) => [blur, shadowRadii(blur).join()]))
  expect([...radii.values()]).toEqual(['0,0,0', '0,0,0', '0,0,1', '1,1,1', '1,1,2', '4,4,5', '127,127,128'])
})

it('takes a shadow of any colour or none', () => {
  // The capital letter is deliberate: the word is accepted in either case, while a colour of three
  // digits is not.
  const shadow = { mode: 'drop', offsetX: 0, offsetY: 0, blur: 1, opacity: 1, color: 'Transparent', stretch: 1 }
  expect(validateShadow(shadow)).toBe(shadow)
  expect(() => validateShadow({ ...shadow, color: '#fff' })).toThrow('阴影参数无效。')
})

describe('the processing of a sketch', () => {
  // The reversed quad passes because corners may run either way round. `toEqual` is used since
  // validateSketch returns a new object.
  it.each([
    { kind: 'rectify', width: 5, height: 5, quad },
    { kind: 'rectify', width: 5, height: 5, quad: quad.toReversed() },
    clean,
    { ...lineart, color: '#12ab9F' },
    { ...lineart, colorMode: 'black' },
  ])('passes: $kind', (parameters) => expect(validateSketch(parameters, 10, 8)).toEqual(parameters))

  // Swapping two corners makes the outline cross itself: its turns come to -80, -80, 80 and 80,
  // and the change of sign is what gets it refused.
  it.each([
    ['a crossed quad', { kind: 'rectify', width: 5, height: 5, quad: [quad[0], quad[2], quad[1], quad[3]] }],
    ['a corner outside', { kind: 'rectify', width: 5, height: 5, quad: [...quad.slice(0, 3), { x: 0, y: 9 }] }],
    ['another size', { ...clean, width: 9 }],
    ['part of a pixel', { ...clean, radius: 1.5 }],
    ['no colour', lineart],
    ['a translucent colour', { ...lineart, color: '#12ab9f80' }],
  ])('is refused: %s', (_case, parameters) =>
    expect(() => validateSketch(parameters, 10, 8)).toThrow('手绘处理参数无效。'),
  )
})

describe('brushes', () => {
  const tip = { kind: 'image', width: 2, height: 1, alpha: 'AP8=' }
  const settings = { size: 1024, hardness: 0, opacity: 1, flow: 0.01, spacing: 1.5, angle: 0, tip }
  const preset = { id: '0f8fad5b-d9cb-469f-a165-70867728950e', name: '排线', settings }
  const library = (...presets: unknown[]) => ({ version: 1, revision: 0, presets })

  it('are kept in a library', () => {
    // The same id in capitals counts as a second one, so this library has no doubles.
    const two = library(preset, { ...preset, id: preset.id.toUpperCase() })
    expect(cleanBrushLibrary(two)).toEqual(two)
  })

  // The calls are wrapped in functions so that they throw inside `expect` and not while the table
  // is built.
  it.each([
    ['no ink in the tip', () => cleanBrushTip({ ...tip, alpha: 'AAA=' })],
    ['no padding', () => cleanBrushTip({ ...tip, alpha: 'AP8' })],
    ['stray bits', () => cleanBrushTip({ ...tip, alpha: 'AP9=' })],
    ['too large', () => cleanBrushSettings({ ...settings, size: 1025 })],
    ['one id twice', () => cleanBrushLibrary(library(preset, preset))],
    ['a blank name', () => cleanBrushLibrary(library({ ...preset, name: '  ' }))],
    ['17 presets', () => cleanBrushLibrary(library(...Array.from({ length: 17 }, () => preset)))],
  ])('are refused: %s', (_case, read) =>
    expect(read).toThrow(expect.objectContaining({ code: 'EDITOR_BRUSH_INVALID' })),
  )
})

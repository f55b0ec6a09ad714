/*
 * Runs the editor's pixel loops on small painted pictures and checks what must hold of the
 * results: neutral settings change nothing, bands agree with a single run, and light, edges and
 * corners end up where geometry puts them. Pictures come from `painted`, go through `runLoop`, and
 * are read back by `pixelAt` and `meanOf`. `colorful` is shared by many cases, so a loop that
 * wrote into its source would upset the ones after it.
 */
import { expect, test } from 'vitest'
import type { ToneAdjustment, ToneParameters } from '../parameters/types.ts'
import { type PixelLoop, type Pixels, runLoop } from './loop.ts'
import { maskLoop } from './mask.ts'
import { resampleLoop } from './resample.ts'
import { shadowLoop } from './shadow.ts'
import { sketchLoop } from './sketch.ts'
import { toneLoop } from './tone.ts'
import { warpLoop } from './warp.ts'

type Paint = (x: number, y: number) => readonly [red: number, green: number, blue: number, alpha: number]

/**
 * Storing into bytes cuts fractions and wraps what is out of range: 247.5 becomes 247 and -50
 * becomes 206. Paints that want neither have to stay within 0 to 255.
 */
function painted(width: number, height: number, paint: Paint): Pixels {
  const data = new Uint8Array(width * height * 4)
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++, at += 4) data.set(paint(x, y), at)
  }
  return { width, height, data }
}

/**
 * Spreads the four bytes into a plain array, so that `toEqual` can compare them with a literal. An
 * x beyond the width would read from the next row.
 */
const pixelAt = ({ data, width }: Pixels, x: number, y: number) => [
  ...data.subarray((y * width + x) * 4).subarray(0, 4),
]

/**
 * There are `data.length / 4` pixels, hence the factor 4.
 */
function meanOf({ data }: Pixels, channel: number): number {
  let sum = 0
  for (let at = channel; at < data.length; at += 4) sum += data[at]!
  return (sum * 4) / data.length
}

/**
 * Opaque for x below 30 and of every sort of alpha beyond. At (30, 26) it is 330 + 182 = 512,
 * which wraps to 0 above a colour that isn't black, so hidden colours are covered as well.
 */
const colorful = painted(90, 70, (x, y) => [
  (x * 37) & 255,
  (y * 53 + x) & 255,
  (x * y) & 255,
  x < 30 ? 255 : (x * 11 + y * 7) & 255,
])

const NO_DEVELOPING: ToneParameters['photoDevelop'] = {
  temperature: 0,
  tint: 0,
  exposure: 0,
  contrast: 0,
  highlights: 0,
  shadows: 0,
  whites: 0,
  blacks: 0,
  texture: 0,
  clarity: 0,
  dehaze: 0,
  vibrance: 0,
  saturation: 0,
}
const LEVELS = { black: 0, white: 255, gamma: 1, outputBlack: 0, outputWhite: 255 }
/**
 * The middle point lies on the diagonal but off its centre, so the curve has to pass through three
 * points and still be a straight line.
 */
const LINE = [
  { x: 0, y: 0 },
  { x: 0.3, y: 0.3 },
  { x: 1, y: 1 },
]
const SCREEN = { size: 8, angle: 30, shape: 'round', ink: '#000000', paper: '#ffffff' } as const

/**
 * The loops are called without `validateTone`, which is why a hue of 360 can stand here: a full
 * turn must come back to the same colours.
 */
const neutral: readonly ToneAdjustment[] = [
  { kind: 'exposure', parameters: { stops: 0, offset: 0, gamma: 1 } },
  { kind: 'levels', parameters: { rgb: LEVELS, red: LEVELS, green: LEVELS, blue: LEVELS } },
  { kind: 'curves', parameters: { rgb: LINE, red: LINE, green: LINE, blue: LINE } },
  { kind: 'hueSaturation', parameters: { hue: 0, saturation: 0, lightness: 0 } },
  { kind: 'hueSaturation', parameters: { hue: 360, saturation: 0, lightness: 0 } },
  { kind: 'photoDevelop', parameters: NO_DEVELOPING },
  { kind: 'motionBlur', parameters: { angle: 90, distance: 0 } },
  { kind: 'lens', parameters: { amount: 0 } },
  { kind: 'grain', parameters: { amount: 0, size: 1, seed: 1 } },
  { kind: 'noise', parameters: { amount: 0, seed: 1 } },
  { kind: 'paperTexture', parameters: { amount: 0, scale: 1, seed: 1, style: 'toner' } },
  { kind: 'glow', parameters: { threshold: 0, radius: 20, strength: 0 } },
]

test.each(neutral)('$kind that adjusts nothing gives the same pixels', (adjustment) => {
  const { data } = runLoop(toneLoop(colorful, adjustment))
  // Pixels start at multiples of 4, so `at | 3` is the alpha of the pixel that holds `at`: 4, 5
  // and 6 all give 7. Where the source's alpha is 0 the colour can't be seen, and a difference
  // there doesn't count.
  const differing = data.findIndex((value, at) => value !== colorful.data[at] && colorful.data[at | 3]! > 0)
  expect(differing).toBe(-1)
})

/**
 * Settings that reach far across the rows, where a mistake at the border of a band would show. The
 * distance of 500 is longer than the whole picture.
 */
const strong: readonly ToneAdjustment[] = [
  { kind: 'exposure', parameters: { stops: 1, offset: 0.1, gamma: 1.2 } },
  {
    kind: 'photoDevelop',
    parameters: { ...NO_DEVELOPING, shadows: 60, clarity: 70, texture: 50, dehaze: 40, vibrance: 30 },
  },
  { kind: 'motionBlur', parameters: { angle: 28, distance: 33 } },
  { kind: 'motionBlur', parameters: { angle: -70, distance: 500 } },
  { kind: 'lens', parameters: { amount: -0.8 } },
  { kind: 'grain', parameters: { amount: 0.7, size: 0.5, seed: 9 } },
  { kind: 'noise', parameters: { amount: 0.7, seed: 9 } },
  { kind: 'halftone', parameters: SCREEN },
  { kind: 'toneGradient', parameters: { ...SCREEN, start: 0, end: 1, direction: 45, width: 90, height: 70 } },
  { kind: 'paperTexture', parameters: { amount: 0.7, scale: 2, seed: 9, style: 'fibers' } },
  { kind: 'glow', parameters: { threshold: 0.4, radius: 31, strength: 2 } },
]
const shadow = { mode: 'drop', offsetX: 3.5, offsetY: -2, blur: 12, opacity: 1, color: '#203040', stretch: 1 } as const
/**
 * Functions rather than loops, because a loop writes into its own output and the test needs two
 * fresh ones. The index in the name keeps the two motion blurs apart; under equal keys the later
 * one would replace the earlier.
 */
const loops: Readonly<Record<string, () => PixelLoop>> = {
  ...Object.fromEntries(
    strong.map((adjustment, index) => [`${adjustment.kind} ${index}`, () => toneLoop(colorful, adjustment)]),
  ),
  'shrinking projection': () =>
    warpLoop(colorful, { width: 40, height: 50, projection: [0.4, 0.1, 2, 0, 0.5, 3, 0, 0.004, 1] }),
  // Shrinks one side, 90 to 33, and enlarges the other, 70 to 140.
  resampling: () => resampleLoop(colorful, { width: 33, height: 140 }),
  shadow: () => shadowLoop(colorful, { width: 120, height: 90, left: 10, top: 8, shadow }),
  'line art': () =>
    sketchLoop(colorful, {
      kind: 'lineart',
      width: 90,
      height: 70,
      radius: 9,
      strength: 1,
      threshold: 0.1,
      gain: 2,
      colorMode: 'original',
    }),
}

test.each(Object.entries(loops))('%s is the same in bands as at one go, and every time', (_name, makeLoop) => {
  const whole = runLoop(makeLoop())
  const banded = makeLoop()
  // Each pass is finished before the next begins, since a later one may read any row that an
  // earlier one left.
  for (const { height, rows } of banded.passes) {
    // Steps of 7 rows instead of `bandsOf`: at 90 by 70 its band would be 65,536 / 90 = 728 rows,
    // which is the whole picture in one go.
    for (let from = 0; from < height; from += 7) rows(from, Math.min(height, from + 7))
  }
  expect(banded.output).toEqual(whole)
  // Two empty pictures would be equal as well, so something must have been drawn.
  expect(whole.data.some((value) => value > 0)).toBe(true)
})

test('an adjustment leaves alone what its mask hides, and is blended by halves', () => {
  const grey = painted(3, 1, () => [100, 100, 100, 255])
  const mask = { width: 3, height: 1, data: Uint8Array.of(0, 128, 255) }
  const white = { kind: 'hueSaturation', parameters: { hue: 0, saturation: 0, lightness: 100 } } as const
  const result = runLoop(toneLoop(grey, white, mask))
  // In the middle 128 / 255 of the way from 100 to 255 is 177.8, stored as 178.
  expect([0, 1, 2].map((x) => pixelAt(result, x, 0)[0])).toEqual([100, 178, 255])
  const cut = runLoop(maskLoop(grey, mask, { inverted: true }))
  // The inverted mask turns 128 into 127, so the alpha left is 127, while 0 and 255 change places.
  expect([0, 1, 2].map((x) => pixelAt(cut, x, 0)[3])).toEqual([255, 127, 0])
})

test('a curve never swings beyond its points', () => {
  // Flat, steep and flat again: an ordinary smooth curve would dip below 0.2 before the rise and
  // swing above 0.8 after it.
  const steep = [
    { x: 0, y: 0.2 },
    { x: 0.4, y: 0.2 },
    { x: 0.5, y: 0.8 },
    { x: 1, y: 0.8 },
  ]
  // One pixel for each possible value, so the index in `reds` is the input and the entry the
  // output.
  const ramp = painted(256, 1, (x) => [x, x, x, 255])
  const parameters = { rgb: steep, red: LINE, green: LINE, blue: LINE }
  const { data } = runLoop(toneLoop(ramp, { kind: 'curves', parameters }))
  const reds = Array.from({ length: 256 }, (_, x) => data[x * 4]!)
  // Sorting changes nothing only if the curve never falls.
  expect(reds).toEqual(reds.toSorted((a, b) => a - b))
  // 0.2 and 0.8 of 255 are 51 and 204. Input 100 is 0.392, still before the rise, and 128 is
  // 0.502, just after it.
  expect([reds[0], reds[100], reds[128], reds[255]]).toEqual([51, 51, 204, 204])
})

test.each(['round', 'line', 'square'] as const)(
  'a screen of %s marks holds as much ink as the picture is dark',
  (shape) => {
    for (const light of [0, 10, 60, 128, 200, 250, 255]) {
      // With black ink on white paper the mean of the print is the share of bare paper times 255,
      // so it should equal the grey that went in. The size of 9.5 keeps the marks from falling
      // alike on the pixel grid.
      const plain = painted(200, 200, () => [light, light, light, 255])
      const printed = runLoop(toneLoop(plain, { kind: 'halftone', parameters: { ...SCREEN, shape, size: 9.5 } }))
      expect(Math.abs(meanOf(printed, 0) - light)).toBeLessThan(3)
    }
  },
)

test('a moving point leaves a line of its own direction and of the whole of its light', () => {
  const point = painted(101, 101, (x, y) => (x === 50 && y === 50 ? [255, 255, 255, 255] : [0, 0, 0, 255]))
  for (const angle of [0, 30, 45, 90, 120, -60]) {
    const blurred = runLoop(toneLoop(point, { kind: 'motionBlur', parameters: { angle, distance: 40 } }))
    // Sums weighted by brightness; divided by `light` they give the mean distance from the line
    // and the mean distance from the point along it.
    let [light, across, along] = [0, 0, 0]
    const [right, down] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)]
    for (let y = 0; y < 101; y++) {
      for (let x = 0; x < 101; x++) {
        const value = pixelAt(blurred, x, y)[0]!
        light += value
        // The cross product with the direction is the distance from the ideal line; the dot
        // product below is how far along it a pixel lies.
        across += value * Math.abs((y - 50) * right - (x - 50) * down)
        along += value * Math.abs((x - 50) * right + (y - 50) * down)
      }
    }
    // The point held 255. Spread over some 40 pixels that is about 6 each, and rounding each to a
    // byte can shift the sum by tens, hence the wide bounds.
    expect(light).toBeGreaterThan(200)
    expect(light).toBeLessThan(310)
    expect(across / light).toBeLessThan(0.7)
    expect(along / light).toBeGreaterThan(8)
  }
})

test('moving by whole pixels, flipping and quarter turns lose nothing', () => {
  const { width, height } = colorful
  // The largest values are 178, 207 and 127, so nothing wraps, and full alpha lets every byte be
  // compared.
  const opaque = painted(width, height, (x, y) => [x * 2, y * 3, x ^ y, 255])
  // The projection is a matrix in rows that leads from source to output: here (x, y) goes to
  // (height - y, x).
  const turned = runLoop(
    warpLoop(opaque, { width: height, height: width, projection: [0, -1, height, 1, 0, 0, 0, 0, 1] }),
  )
  // It works on pixel centres: (33.5, 12.5) goes to (70 - 12.5, 33.5) = (57.5, 33.5), which is
  // pixel (57, 33).
  expect(pixelAt(turned, height - 1 - 12, 33)).toEqual(pixelAt(opaque, 33, 12))
  const back = runLoop(warpLoop(turned, { width, height, projection: [0, 1, 0, -1, 0, height, 0, 0, 1] }))
  expect(back).toEqual(opaque)
  // Mirrors x to 94 - x. The last column, centred at 89.5, lands on 4.5 and so in column 4; column
  // 3 would come from 90.5, outside the source, and stays empty.
  const moved = runLoop(
    warpLoop(opaque, { width: width + 9, height, projection: [-1, 0, width + 4, 0, 1, 0, 0, 0, 1] }),
  )
  expect(pixelAt(moved, 3, 5)).toEqual([0, 0, 0, 0])
  expect(pixelAt(moved, 4, 5)).toEqual(pixelAt(opaque, width - 1, 5))
})

test('fine patterns turn grey when they shrink, and hidden colours do not come out', () => {
  // A chequerboard of single pixels. Picking one source pixel for each output pixel would give 0
  // or 255; only averaging gives about 127.5.
  const stripes = painted(400, 400, (x, y) => ((x + y) & 1 ? [255, 255, 255, 255] : [0, 0, 0, 255]))
  // The right half is green but wholly transparent. If colours were averaged without regard to
  // alpha, green would show along the border.
  const cut = painted(400, 400, (x) => (x < 200 ? [200, 0, 0, 255] : [0, 255, 0, 0]))
  const size = { width: 57, height: 57 }
  const scale = 57 / 400
  const shrink = [
    (source: Pixels) => runLoop(resampleLoop(source, size)),
    (source: Pixels) => runLoop(warpLoop(source, { ...size, projection: [scale, 0, 0, 0, scale, 0, 0, 0, 1] })),
  ]
  for (const shrunk of shrink) {
    const grey = shrunk(stripes)
    // Starts and ends 3 pixels from the rim, where there may be fewer neighbours to average.
    for (let x = 3; x < 54; x += 5) expect(Math.abs(pixelAt(grey, x, x)[0]! - 127.5)).toBeLessThan(8)
    const edge = shrunk(cut)
    for (let x = 0; x < 57; x++) expect(pixelAt(edge, x, 20)[1]).toBe(0)
    // A precision of -0.5 allows a difference of 10 ** 0.5 / 2, about 1.6.
    expect(meanOf(edge, 3)).toBeCloseTo(127.5, -0.5)
  }
})

test('a shadow on the floor starts at the foot, as high as it is stretched', () => {
  const block = painted(20, 40, () => [255, 0, 0, 255])
  const floor = { ...shadow, mode: 'floor', offsetX: 0, offsetY: 0, blur: 0, color: '#000000', stretch: 0.25 } as const
  const result = runLoop(shadowLoop(block, { width: 40, height: 60, left: 10, top: 10, shadow: floor }))
  const column = Array.from({ length: 60 }, (_, y) => pixelAt(result, 20, y)[3]!)
  // The block's foot is at 10 + 40 = 50 and its shadow is 40 * 0.25 = 10 high, so it fills rows 40
  // to 49. The block itself isn't drawn, or the column would be opaque from row 10.
  expect([column.indexOf(255), column.lastIndexOf(255)]).toEqual([40, 49])
  const none = shadowLoop(block, {
    width: 40,
    height: 60,
    left: 10,
    top: 10,
    shadow: { ...floor, color: 'Transparent' },
  })
  expect(meanOf(runLoop(none), 3)).toBe(0)
})

test('a photographed drawing is freed from its paper, but not from what was painted black', () => {
  const isLine = (y: number) => y > 40 && y < 44
  const isBlack = (x: number, y: number) => x > 120 && y > 90
  const isSheet = (x: number) => x < 238
  const sheet = painted(240, 160, (x, y) => {
    // The light falls from 250 at the left to 131.5 at the last column of the sheet, as in an
    // unevenly lit photograph. A line keeps 0.4 of it and the black patch 0.08.
    const light = (250 - x * 0.5) * (isBlack(x, y) ? 0.08 : isLine(y) ? 0.4 : 1)
    return isSheet(x) ? [light, light * 0.95, light * 0.8, 255] : [0, 0, 0, 0]
  })
  const size = { width: 240, height: 160, radius: 16, strength: 1 }
  const clean = runLoop(sketchLoop(sheet, { kind: 'clean', ...size }))
  // Column 235 lies 3 pixels from the end of the sheet, where the transparent margin must not be
  // taken for dark paper.
  for (const x of [5, 100, 235]) {
    expect(pixelAt(clean, x, 20)).toEqual([255, 255, 255, 255])
    expect(pixelAt(clean, x, 42)[0]).toBeLessThan(130)
  }
  // The patch is far wider than the radius of 16, so around this pixel there is no paper to
  // compare with. It must still not be bleached as if it were paper in shade.
  expect(pixelAt(clean, 180, 130)[0]).toBeLessThan(60)

  const custom = { colorMode: 'custom', color: '#3050ff', threshold: 0.1, gain: 4 } as const
  const lines = runLoop(sketchLoop(sheet, { kind: 'lineart', ...size, ...custom }))
  // In line art the alpha carries the drawing: paper becomes transparent, and a line gets the
  // chosen colour at full strength.
  expect(pixelAt(lines, 100, 20)[3]).toBe(0)
  expect(pixelAt(lines, 100, 42)).toEqual([0x30, 0x50, 0xff, 255])
})

test('a photographed sheet is straightened by its corners', () => {
  // The corners go round from the top left by the right to the bottom left, and the result must
  // keep that order.
  const quad = [
    { x: 30, y: 10 },
    { x: 150, y: 30 },
    { x: 170, y: 140 },
    { x: 10, y: 120 },
  ] as const
  const marks = painted(200, 160, (x, y) => {
    const corner = quad.findIndex((point) => Math.hypot(point.x - x, point.y - y) < 12)
    // The corners get 10, 70, 130 and 190. Elsewhere the index is -1 and -50 wraps to 206, which
    // is none of the four.
    return [corner * 60 + 10, 0, 0, 255]
  })
  const straight = runLoop(sketchLoop(marks, { kind: 'rectify', width: 100, height: 80, quad }))
  const corners = [
    pixelAt(straight, 2, 2),
    pixelAt(straight, 97, 2),
    pixelAt(straight, 97, 77),
    pixelAt(straight, 2, 77),
  ]
  expect(corners.map(([red]) => red)).toEqual([10, 70, 130, 190])
})

test('a glow shines beyond the edge of its layer', () => {
  const lamp = painted(60, 60, (x, y) => (Math.hypot(x - 30, y - 30) < 8 ? [255, 240, 200, 255] : [0, 0, 0, 0]))
  const shining = runLoop(toneLoop(lamp, { kind: 'glow', parameters: { threshold: 0.5, radius: 24, strength: 2 } }))
  // Column 44 is 14 from the centre and so 6 beyond the lamp's edge, where the layer was empty:
  // the alpha found there can come only from the glow.
  const [red, , blue, alpha] = pixelAt(shining, 44, 30) as [number, number, number, number]
  expect(alpha).toBeGreaterThan(20)
  // The lamp has more red than blue, and its glow must keep that tint.
  expect(red).toBeGreaterThan(blue)
  expect(pixelAt(shining, 30, 30)[3]).toBe(255)
})

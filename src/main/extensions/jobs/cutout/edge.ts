import type { Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { limited } from '#shared/extensions/editor/pixels/numbers.ts'
import { blurPasses, emptyPlane, magnifierOf, type Plane } from '#shared/extensions/editor/pixels/planes.ts'
import type { SmallCopy } from './segment.ts'

/** In cells: how far around a cell its colours are compared with the cut. */
const RADIUS = 3
/** Colours that differ by less than the square root of this do not draw an edge. */
const SMOOTHNESS = 0.0004
/** What lies nearer to nothing or to everything is taken as just that, so that no haze remains. */
const HAZE = 0.12

/**
 * Brings the cut to the size of the picture. Near its edge a pixel belongs to the subject as far as its colour says so:
 * around each cell the cut is written as a sum of the three colours, and that sum is then taken of the picture's own.
 */
export function softEdge(pixels: Pixels, copy: SmallCopy, subject: Uint8Array): Uint8Array {
  const { region, factor } = copy
  const coverage = new Uint8Array(pixels.width * pixels.height)
  const sums = colorSums(copy, subject)
  const magnifier = magnifierOf(region, copy, factor)
  const rows = sums.map(() => new Float32Array(region.width))
  const [red, green, blue, rest] = rows as [Float32Array, Float32Array, Float32Array, Float32Array]
  for (let y = 0; y < region.height; y++) {
    for (const [index, plane] of sums.entries()) magnifier.row(plane, y, rows[index]!)
    const start = (region.y + y) * pixels.width + region.x
    for (let x = 0; x < region.width; x++) {
      const at = (start + x) * 4
      const { data } = pixels
      const share = (data[at]! * red[x]! + data[at + 1]! * green[x]! + data[at + 2]! * blue[x]!) / 255 + rest[x]!
      coverage[start + x] = limited((share - HAZE) / (1 - 2 * HAZE)) * 255 + 0.5
    }
  }
  return coverage
}

/** By cell, the factors of red, green and blue and what is added to them. */
function colorSums(copy: SmallCopy, subject: Uint8Array): readonly Plane[] {
  const { colors } = copy
  const planeOf = (value: CellValue): Plane => {
    const plane = emptyPlane(copy)
    for (let cell = 0; cell < plane.data.length; cell++) plane.data[cell] = value(cell)
    return plane
  }
  const color = (channel: number) => (cell: number) => colors[cell * 3 + channel]! / 255
  const [r, g, b] = [color(0), color(1), color(2)]
  const cut = (cell: number) => subject[cell]!
  const product = (one: CellValue, other: CellValue) => (cell: number) => one(cell) * other(cell)
  const means = [
    r,
    g,
    b,
    cut,
    product(r, cut),
    product(g, cut),
    product(b, cut),
    product(r, r),
    product(r, g),
    product(r, b),
    product(g, g),
    product(g, b),
    product(b, b),
  ].map(planeOf)
  blur(means)
  const [meanR, meanG, meanB, meanCut, cutR, cutG, cutB, rr, rg, rb, gg, gb, bb] = means.map(
    ({ data }) => data,
  ) as Row[]
  const sums = [0, 1, 2, 3].map(() => emptyPlane(copy))
  for (let cell = 0; cell < subject.length; cell++) {
    const [mr, mg, mb, mc] = [meanR![cell]!, meanG![cell]!, meanB![cell]!, meanCut![cell]!]
    const [a, b2, c] = solve(
      [
        rr![cell]! - mr * mr + SMOOTHNESS,
        rg![cell]! - mr * mg,
        rb![cell]! - mr * mb,
        gg![cell]! - mg * mg + SMOOTHNESS,
        gb![cell]! - mg * mb,
        bb![cell]! - mb * mb + SMOOTHNESS,
      ],
      [cutR![cell]! - mr * mc, cutG![cell]! - mg * mc, cutB![cell]! - mb * mc],
    )
    sums[0]!.data[cell] = a
    sums[1]!.data[cell] = b2
    sums[2]!.data[cell] = c
    sums[3]!.data[cell] = mc - a * mr - b2 * mg - c * mb
  }
  blur(sums)
  return sums
}

type Row = Float32Array
type CellValue = (cell: number) => number

function blur(planes: readonly Plane[]): void {
  for (const pass of blurPasses(planes, [RADIUS], 'same')) pass.rows(0, pass.height)
}

/** Of three equations whose factors mirror each other: rr, rg, rb, gg, gb, bb. */
function solve(
  [rr, rg, rb, gg, gb, bb]: readonly [number, number, number, number, number, number],
  [r, g, b]: readonly [number, number, number],
): [number, number, number] {
  const [first, second, third] = [gg * bb - gb * gb, rb * gb - rg * bb, rg * gb - rb * gg]
  const scale = 1 / (rr * first + rg * second + rb * third)
  return [
    (first * r + second * g + third * b) * scale,
    (second * r + (rr * bb - rb * rb) * g + (rb * rg - rr * gb) * b) * scale,
    (third * r + (rb * rg - rr * gb) * g + (rr * gg - rg * rg) * b) * scale,
  ]
}

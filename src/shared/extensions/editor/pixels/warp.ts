import type { Projection, Size } from '../jobs.ts'
import type { PixelLoop, PixelPass, Pixels } from './loop.ts'
import { cubicWeights, inside, toByte } from './numbers.ts'
import { adjugateOf } from './projections.ts'
import { blankPixels, eachRow } from './rows.ts'

/** Where the picture shrinks more one way than the other, this many samples are set along the longer one. */
const MAX_SAMPLES = 8
/** Up to this many source pixels for one of the output, the sharp filter shows no false pattern. */
const SHARP = 1.25

export function warpLoop(pixels: Pixels, parameters: Size & { readonly projection: Projection }): PixelLoop {
  const { projection } = parameters
  const [, , , , , , g, h, i] = projection
  // The same projection with all signs changed would have the picture behind the viewer.
  const isBehind = (g * pixels.width + h * pixels.height) / 2 + i < 0
  const toOutput = isBehind ? (projection.map((entry) => -entry) as unknown as Projection) : projection
  return projectedFrom(pixels, parameters, inverse(toOutput))
}

function inverse(projection: Projection): Projection {
  const [a, b, c] = projection
  const entries = adjugateOf(projection)
  // With a last entry of 1, as a straight mapping has, moving by whole pixels stays exact.
  const isStraight = entries[6] === 0 && entries[7] === 0
  const scale = isStraight ? entries[8] : a * entries[0] + b * entries[3] + c * entries[6]
  return entries.map((entry) => entry / scale) as unknown as Projection
}

/** `toSource` leads from the output to the source; what lies on the far side of its horizon stays empty. */
export function projectedFrom(pixels: Pixels, size: Size, toSource: Projection): PixelLoop {
  const [a, b, c, d, e, f, g, h, i] = toSource
  const output = blankPixels(size)
  const isStraight = g === 0 && h === 0
  const passes = mappingPasses(pixels, output, levelsNeeded(pixels, size, toSource), isStraight, (u, v, place) => {
    const w = g * u + h * v + i
    if (w <= 0) return false
    const scale = 1 / w
    const x = (a * u + b * v + c) * scale
    const y = (d * u + e * v + f) * scale
    place[0] = x
    place[1] = y
    place[2] = (a - g * x) * scale
    place[3] = (d - g * y) * scale
    place[4] = (b - h * x) * scale
    place[5] = (e - h * y) * scale
    return true
  })
  return { output, passes }
}

/**
 * Writes for a place of the output: x and y in the source, how far they move for a step to the right, and for a step
 * down. False when there is nothing.
 */
export type Locate = (u: number, v: number, place: Float64Array) => boolean

/**
 * `levels`: how often the source has to be halved for the part that shrinks most. Straight: the source moves as far for a
 * step everywhere.
 */
export function mappingPasses(
  pixels: Pixels,
  output: Pixels,
  levels: number,
  isStraight: boolean,
  locate: Locate,
): PixelPass[] {
  const { width, height } = pixels
  const out = output.data
  const smaller: Pixels[] = [pixels]
  const sum = new Float64Array(4)
  const place = new Float64Array(6)

  function row(v: number): void {
    let [wide, high, longer, shorter, count, stepX, stepY] = [1, 1, 1, 1, 1, 0, 0]
    for (let u = 0, to = v * output.width * 4; u < output.width; u++, to += 4) {
      if (!locate(u + 0.5, v + 0.5, place)) continue
      const x = place[0]!
      const y = place[1]!
      if (!isStraight || u === 0) {
        const rightX = place[2]!
        const rightY = place[3]!
        const downX = place[4]!
        const downY = place[5]!
        wide = 1 / Math.sqrt(rightX * rightX + downX * downX)
        high = 1 / Math.sqrt(rightY * rightY + downY * downY)
        const right = Math.sqrt(rightX * rightX + rightY * rightY)
        const down = Math.sqrt(downX * downX + downY * downY)
        longer = Math.max(right, down)
        if (longer > SHARP) {
          shorter = Math.max(1, Math.min(right, down), longer / MAX_SAMPLES)
          count = Math.ceil(longer / shorter - 0.01)
          stepX = (right > down ? rightX : downX) / count
          stepY = (right > down ? rightY : downY) / count
        }
      }
      // The share of this pixel that lies within the picture: the edge is as soft as a pixel of the output.
      const covered = Math.min(1, (x < width - x ? x : width - x) * wide + 0.5)
      const coveredDown = Math.min(1, (y < height - y ? y : height - y) * high + 0.5)
      if (!(covered > 0 && coveredDown > 0)) continue

      if (longer <= SHARP) sampleSharp(pixels, x, y, sum)
      else {
        sum.fill(0)
        for (let sample = 0; sample < count; sample++) {
          const along = sample - (count - 1) / 2
          addSoft(smaller, x + along * stepX, y + along * stepY, Math.log2(shorter), 1 / count, sum)
        }
      }
      const alpha = sum[3]!
      if (alpha < 0.5) continue
      const scale = 1 / alpha
      out[to] = toByte(sum[0]! * scale)
      out[to + 1] = toByte(sum[1]! * scale)
      out[to + 2] = toByte(sum[2]! * scale)
      out[to + 3] = toByte(Math.min(255, alpha) * covered * coveredDown)
    }
  }
  return [...halvings(smaller, levels), eachRow(output.height, row)]
}

/** How often the picture has to be halved for the part that shrinks most. */
function levelsNeeded({ width, height }: Size, size: Size, [a, b, c, d, e, f, g, h, i]: Projection): number {
  let longest = 1
  for (const u of [0, size.width / 2, size.width]) {
    for (const v of [0, size.height / 2, size.height]) {
      const w = g * u + h * v + i
      const [x, y] = [(a * u + b * v + c) / w, (d * u + e * v + f) / w]
      // A horizon within the picture: whatever lies near it is tiny.
      if (w <= 0) longest = Math.max(width, height)
      else longest = Math.max(longest, Math.hypot(a - g * x, d - g * y) / w, Math.hypot(b - h * x, e - h * y) / w)
    }
  }
  if (longest <= SHARP) return 0
  return Math.min(Math.ceil(Math.log2(longest)), Math.floor(Math.log2(Math.max(width, height))))
}

/** Adds to the list copies of half, a quarter, an eighth of the size… */
function halvings(levels: Pixels[], count: number): PixelPass[] {
  const passes: PixelPass[] = []
  for (let level = 1; level <= count; level++) {
    const from = levels[level - 1]!
    const to = blankPixels({ width: Math.ceil(from.width / 2), height: Math.ceil(from.height / 2) })
    levels.push(to)
    passes.push(eachRow(to.height, (y) => halveRow(from, to, y)))
  }
  return passes
}

function halveRow({ data, width, height }: Pixels, to: Pixels, y: number): void {
  const upper = y * 2 * width * 4
  const lower = Math.min(y * 2 + 1, height - 1) * width * 4
  for (let x = 0, at = y * to.width * 4; x < to.width; x++, at += 4) {
    const left = x * 8
    const right = Math.min(x * 2 + 1, width - 1) * 4
    const [p, q, r, s] = [upper + left, upper + right, lower + left, lower + right]
    const [alphaP, alphaQ, alphaR, alphaS] = [data[p + 3]!, data[q + 3]!, data[r + 3]!, data[s + 3]!]
    const alpha = alphaP + alphaQ + alphaR + alphaS
    if (alpha === 0) continue
    for (let channel = 0; channel < 3; channel++) {
      const value =
        data[p + channel]! * alphaP +
        data[q + channel]! * alphaQ +
        data[r + channel]! * alphaR +
        data[s + channel]! * alphaS
      to.data[at + channel] = value / alpha + 0.5
    }
    to.data[at + 3] = alpha / 4 + 0.5
  }
}

/** The weights of four neighbours, for each of so many places between the second and the third. */
const PLACES = 512
const WEIGHTS = Float64Array.from(Array.from({ length: PLACES + 1 }, (_, place) => cubicWeights(place / PLACES)).flat())

/** A cubic filter over 4 by 4 pixels. The sum's colours are multiplied with their alpha. */
function sampleSharp({ data, width, height }: Pixels, x: number, y: number, sum: Float64Array): void {
  const left = Math.floor(x - 0.5)
  const top = Math.floor(y - 0.5)
  const across = (((x - 0.5 - left) * PLACES + 0.5) | 0) * 4
  const down = (((y - 0.5 - top) * PLACES + 0.5) | 0) * 4
  if (across === 0 && down === 0) {
    const at = (inside(top, height) * width + inside(left, width)) * 4
    const alpha = data[at + 3]!
    sum[0] = data[at]! * alpha
    sum[1] = data[at + 1]! * alpha
    sum[2] = data[at + 2]! * alpha
    sum[3] = alpha
    return
  }
  const weight0 = WEIGHTS[across]!
  const weight1 = WEIGHTS[across + 1]!
  const weight2 = WEIGHTS[across + 2]!
  const weight3 = WEIGHTS[across + 3]!
  const column0 = inside(left - 1, width) * 4
  const column1 = inside(left, width) * 4
  const column2 = inside(left + 1, width) * 4
  const column3 = inside(left + 2, width) * 4
  let red = 0
  let green = 0
  let blue = 0
  let alpha = 0
  for (let tap = 0; tap < 4; tap++) {
    const weight = WEIGHTS[down + tap]!
    if (weight === 0) continue
    const line = inside(top - 1 + tap, height) * width * 4
    const p = line + column0
    const q = line + column1
    const r = line + column2
    const s = line + column3
    const alphaP = data[p + 3]! * weight0 * weight
    const alphaQ = data[q + 3]! * weight1 * weight
    const alphaR = data[r + 3]! * weight2 * weight
    const alphaS = data[s + 3]! * weight3 * weight
    red += data[p]! * alphaP + data[q]! * alphaQ + data[r]! * alphaR + data[s]! * alphaS
    green += data[p + 1]! * alphaP + data[q + 1]! * alphaQ + data[r + 1]! * alphaR + data[s + 1]! * alphaS
    blue += data[p + 2]! * alphaP + data[q + 2]! * alphaQ + data[r + 2]! * alphaR + data[s + 2]! * alphaS
    alpha += alphaP + alphaQ + alphaR + alphaS
  }
  sum[0] = red
  sum[1] = green
  sum[2] = blue
  sum[3] = alpha
}

/** Between two of the smaller copies. */
function addSoft(
  levels: readonly Pixels[],
  x: number,
  y: number,
  wished: number,
  weight: number,
  sum: Float64Array,
): void {
  const level = Math.min(levels.length - 1, Math.max(0, wished))
  const lower = Math.floor(level)
  const part = level - lower
  addLinear(levels[lower]!, x / 2 ** lower, y / 2 ** lower, weight * (1 - part), sum)
  if (part > 0) addLinear(levels[lower + 1]!, x / 2 ** (lower + 1), y / 2 ** (lower + 1), weight * part, sum)
}

function addLinear({ data, width, height }: Pixels, x: number, y: number, weight: number, sum: Float64Array): void {
  const left = Math.floor(x - 0.5)
  const top = Math.floor(y - 0.5)
  const [u, v] = [x - 0.5 - left, y - 0.5 - top]
  const upper = inside(top, height) * width
  const lower = inside(top + 1, height) * width
  const near = inside(left, width)
  const far = inside(left + 1, width)
  addPixel(data, (upper + near) * 4, (1 - u) * (1 - v) * weight, sum)
  addPixel(data, (upper + far) * 4, u * (1 - v) * weight, sum)
  addPixel(data, (lower + near) * 4, (1 - u) * v * weight, sum)
  addPixel(data, (lower + far) * 4, u * v * weight, sum)
}

function addPixel(data: Uint8Array, at: number, weight: number, sum: Float64Array): void {
  const alpha = data[at + 3]! * weight
  sum[0]! += data[at]! * alpha
  sum[1]! += data[at + 1]! * alpha
  sum[2]! += data[at + 2]! * alpha
  sum[3]! += alpha
}

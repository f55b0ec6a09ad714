import { CHANNELS, type Level, MISSING, PATCH } from './levels.ts'
import type { Matches } from './match.ts'

/** How much a patch is heard, by the depth of its middle in the gap: those at the rim know what has to fit. */
const TRUST = Float64Array.from({ length: 64 }, (_, depth) => 1.3 ** -depth)
const LEAST_WEIGHT = 1e-12

/** By pixel, how many steps it lies inside the gap, as far as that matters. */
export function depthsOf({ width, height, gap }: Level): Uint8Array {
  const depths = new Uint8Array(gap.length)
  const far = TRUST.length - 2
  for (let at = 0; at < gap.length; at++) {
    if (gap[at] !== MISSING) continue
    const left = at % width > 0 ? depths[at - 1]! : far
    const above = at >= width ? depths[at - width]! : far
    depths[at] = Math.min(left, above, far) + 1
  }
  for (let at = gap.length - 1; at >= 0; at--) {
    if (gap[at] !== MISSING) continue
    const right = at % width < width - 1 ? depths[at + 1]! : far
    const below = at < width * (height - 1) ? depths[at + width]! : far
    depths[at] = Math.min(depths[at]!, right + 1, below + 1)
  }
  return depths
}

/** What the patches over a pixel would put there. */
export interface Voters {
  /** Where each patch has that pixel's counterpart. */
  readonly sources: Int32Array
  /** How much each is heard; together 1. */
  readonly weights: Float64Array
  /** Turns to another pixel and gives the number of its patches. */
  readonly turnTo: (pixel: number) => number
}

/** With less `blur` fewer patches have a say, and the picture stays sharper. */
export function votersOf(
  { width, height }: Level,
  { places, costs }: Matches,
  depths: Uint8Array,
  blur: number,
): Voters {
  const middle = (PATCH >> 1) * (width + 1)
  const sources = new Int32Array(PATCH * PATCH)
  const weights = new Float64Array(PATCH * PATCH)
  function turnTo(pixel: number): number {
    const x = pixel % width
    const y = (pixel - x) / width
    const top = Math.max(0, y + PATCH - height)
    const left = Math.max(0, x + PATCH - width)
    const bottom = Math.min(PATCH - 1, y)
    const right = Math.min(PATCH - 1, x)
    let count = 0
    let sum = 0
    for (let down = top; down <= bottom; down++) {
      for (let across = left; across <= right; across++) {
        const shift = down * width + across
        sources[count++] = shift
        sum += costs[pixel - shift]!
      }
    }
    const scale = -1 / (2 * blur * (sum / count + 1))
    let total = 0
    for (let voter = 0; voter < count; voter++) {
      const shift = sources[voter]!
      const patch = pixel - shift
      const trust = TRUST[depths[patch + middle]!]!
      const weight = Math.exp(costs[patch]! * scale) * trust + LEAST_WEIGHT
      weights[voter] = weight
      sources[voter] = places[patch]! + shift
      total += weight
    }
    for (let voter = 0; voter < count; voter++) weights[voter]! /= total
    return count
  }
  return { sources, weights, turnTo }
}

/** Each pixel of the gap becomes what the patches over it agree on. */
export function vote({ values, gap }: Level, { sources, weights, turnTo }: Voters): void {
  for (let pixel = 0; pixel < gap.length; pixel++) {
    if (gap[pixel] !== MISSING) continue
    const count = turnTo(pixel)
    for (let channel = 0; channel < CHANNELS; channel++) {
      let sum = 0.5
      for (let voter = 0; voter < count; voter++) {
        sum += values[sources[voter]! * CHANNELS + channel]! * weights[voter]!
      }
      values[pixel * CHANNELS + channel] = sum
    }
  }
}

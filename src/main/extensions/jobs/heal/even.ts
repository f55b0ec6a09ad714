import { CHANNELS, type Level, MISSING, placesOf } from './levels.ts'
import type { Voters } from './vote.ts'

const ROUNDS = 200
/** Each step goes this much further than to the balance, which gets there sooner. */
const HASTE = 1.85
/** How much a pixel holds on to the colour that it had. */
const HOLD = 0.005
const COLORS = 4
const SIDES = 4

/**
 * Takes the seams out of a filled gap. The patches only tell how a pixel differs from its neighbours; how bright it is
 * follows from the rim.
 */
export function even(level: Level, voters: Voters): void {
  const { values, gap } = level
  const pixels = placesOf(gap, MISSING)
  /** One pixel more, which stays zero. */
  const colors = new Float32Array((pixels.length + 1) * COLORS)
  for (const [own, pixel] of pixels.entries()) {
    for (let color = 0; color < COLORS; color++) colors[own * COLORS + color] = values[pixel * CHANNELS + color]!
  }
  const wanted = colors.map((value) => value * HOLD)
  const neighbours = neighboursOf(level, pixels, wanted)
  addSteps(level, pixels, neighbours, voters, wanted)
  for (let round = 0; round < ROUNDS; round++) {
    for (let own = 0; own < pixels.length; own++) {
      const right = neighbours[own * SIDES]! * COLORS
      const below = neighbours[own * SIDES + 1]! * COLORS
      const left = neighbours[own * SIDES + 2]! * COLORS
      const above = neighbours[own * SIDES + 3]! * COLORS
      for (let color = 0, at = own * COLORS; color < COLORS; color++, at++) {
        const around = colors[right + color]! + colors[below + color]! + colors[left + color]! + colors[above + color]!
        colors[at]! += ((wanted[at]! + around) / (SIDES + HOLD) - colors[at]!) * HASTE
      }
    }
  }
  for (const [own, pixel] of pixels.entries()) {
    for (let color = 0; color < COLORS; color++) {
      values[pixel * CHANNELS + color] = Math.max(0, Math.min(255, colors[own * COLORS + color]! + 0.5))
    }
  }
}

/**
 * Right, below, left and above each pixel of the gap, by their number among them. Where the picture ends it is the pixel
 * itself. A known one never changes: it is added to what is wanted, and its place takes the one that stays zero.
 */
function neighboursOf({ width, height, values, gap }: Level, pixels: Int32Array, wanted: Float32Array): Int32Array {
  const neighbours = new Int32Array(pixels.length * SIDES)
  /** By column, the number of the last pixel that was met there. */
  const last = new Int32Array(width)
  for (const [own, pixel] of pixels.entries()) {
    const x = pixel % width
    const isInside = [x < width - 1, pixel < width * (height - 1), x > 0, pixel >= width]
    for (const [side, shift] of [1, width, -1, -width].entries()) {
      const other = pixel + shift
      if (!isInside[side]) neighbours[own * SIDES + side] = own
      else if (gap[other] !== MISSING) {
        neighbours[own * SIDES + side] = pixels.length
        for (let color = 0; color < COLORS; color++) wanted[own * COLORS + color]! += values[other * CHANNELS + color]!
      } else if (side >= 2) {
        const before = side === 2 ? own - 1 : last[x]!
        neighbours[own * SIDES + side] = before
        neighbours[before * SIDES + side - 2] = own
      }
    }
    last[x] = own
  }
  return neighbours
}

/** Adds how much each pixel should exceed its neighbours. What one has more, the other has less. */
function addSteps(
  { width, values, gap }: Level,
  pixels: Int32Array,
  neighbours: Int32Array,
  { sources, weights, turnTo }: Voters,
  wanted: Float32Array,
): void {
  const shifts = [1, width, -1, -width]
  for (const [own, pixel] of pixels.entries()) {
    const count = turnTo(pixel)
    for (let side = 0; side < SIDES; side++) {
      const other = neighbours[own * SIDES + side]!
      const isShared = other < pixels.length
      // Two pixels of the gap have one step between them, which the left or upper one tells.
      if (other === own || (isShared && side >= 2)) continue
      for (let color = 0; color < COLORS; color++) {
        let step = 0
        for (let voter = 0; voter < count; voter++) {
          const source = sources[voter]!
          const beside = source + shifts[side]!
          if (beside < 0 || beside >= gap.length || gap[beside] === MISSING) continue
          step += (values[source * CHANNELS + color]! - values[beside * CHANNELS + color]!) * weights[voter]!
        }
        wanted[own * COLORS + color]! += step
        if (isShared) wanted[other * COLORS + color]! -= step
      }
    }
  }
}

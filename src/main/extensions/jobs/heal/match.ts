import { CHANNELS, DONOR, type Level, PATCH, TORN } from './levels.ts'

/** For each torn patch, the whole one that resembles it most. */
export interface Matches {
  /** By pixel, where the other patch begins. */
  readonly places: Int32Array
  /** By pixel, how much they differ. */
  readonly costs: Float32Array
}

const ROW = PATCH * CHANNELS

/** Sum of the squared differences, or any number above `limit` once it is exceeded. */
function difference({ values, width }: Level, one: number, other: number, limit: number): number {
  let sum = 0
  const step = width * CHANNELS
  for (let row = 0, a = one * CHANNELS, b = other * CHANNELS; row < PATCH; row++, a += step, b += step) {
    for (let at = 0; at < ROW; at++) {
      const apart = values[a + at]! - values[b + at]!
      sum += apart * apart
    }
    if (sum > limit) return sum
  }
  return sum
}

export interface Search {
  readonly rounds: number
  /** How far from a match a better one is sought by chance. */
  readonly reach: number
  /** From 0 to 1. */
  readonly chance: () => number
}

/** Measures the matches anew after the gap has changed. */
export function compare(level: Level, patches: Uint8Array, { places, costs }: Matches): void {
  for (let at = 0; at < patches.length; at++) {
    if (patches[at] === TORN) costs[at] = difference(level, at, places[at]!, Infinity)
  }
}

/** Improves the matches: neighbours often fit beside each other, and chance finds what nobody has yet. */
export function improve(level: Level, patches: Uint8Array, { places, costs }: Matches, search: Search): void {
  const { width, height } = level
  const { chance } = search
  const last = patches.length - 1
  for (let round = 0; round < search.rounds; round++) {
    const step = round % 2 === 0 ? 1 : -1
    for (let count = 0; count <= last; count++) {
      const at = step === 1 ? count : last - count
      if (patches[at] !== TORN) continue
      let place = places[at]!
      let cost = costs[at]!
      for (const shift of [step, step * width]) {
        const near = at - shift
        if (near < 0 || near > last || patches[near] !== TORN) continue
        const other = places[near]! + shift
        if (other === place || patches[other] !== DONOR) continue
        const found = difference(level, at, other, cost)
        if (found < cost) [place, cost] = [other, found]
      }
      for (let reach = search.reach; reach >= 1; reach /= 2) {
        const x = (place % width) + Math.round((chance() * 2 - 1) * reach)
        const y = Math.floor(place / width) + Math.round((chance() * 2 - 1) * reach)
        if (x < 0 || x >= width || y < 0 || y >= height) continue
        const other = y * width + x
        if (patches[other] !== DONOR) continue
        const found = difference(level, at, other, cost)
        if (found < cost) [place, cost] = [other, found]
      }
      places[at] = place
      costs[at] = cost
    }
  }
}

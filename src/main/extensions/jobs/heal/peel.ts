/*
 * Fills the missing pixels of a level in place, ring by ring from the rim inwards. `peel` draws
 * one set of donor patches for the whole run; for each rim pixel `bestDonor` picks the one closest
 * to the known surroundings, and all channels of the matching pixel are copied. `unknown` tracks
 * what is still open, while the level's own `gap` stays as it was.
 */
import { anyDonor, CHANNELS, type Level, MISSING, PATCH, placesOf } from './levels.ts'

/** How many places are tried for each pixel, and at most for all of them together. */
const TRIES = 3000
const MAX_TRIES = 4_000_000
const HALF = (PATCH - 1) / 2

/**
 * A first guess for a small gap: from its rim inwards, each pixel comes from the place whose surroundings look like those
 * that are known by then.
 */
export function peel(level: Level, patches: Uint8Array, chance: () => number): void {
  const { width, height, values, gap } = level
  const unknown = gap.map((state) => Number(state === MISSING))
  let open = placesOf(gap, MISSING)
  // 1000 open pixels get the full 3000 tries, 8000 get 500 each. Rounding up leaves at least one
  // donor, which `bestDonor` relies on.
  const tries = Math.min(TRIES, Math.ceil(MAX_TRIES / open.length))
  const donors = Int32Array.from({ length: tries }, () => anyDonor(patches, chance))
  const isRim = (pixel: number) => {
    const x = pixel % width
    return (
      (x > 0 && !unknown[pixel - 1]) ||
      (x < width - 1 && !unknown[pixel + 1]) ||
      (pixel >= width && !unknown[pixel - width]) ||
      (pixel < width * (height - 1) && !unknown[pixel + width])
    )
  }
  while (open.length > 0) {
    const rim = open.filter(isRim)
    for (const pixel of rim) {
      // Near an edge the window is pushed back inside, so the pixel need not be its middle; `pixel
      // - patch` carries its true offset over to the donor.
      const x = Math.max(0, Math.min(width - PATCH, (pixel % width) - HALF))
      const y = Math.max(0, Math.min(height - PATCH, Math.floor(pixel / width) - HALF))
      const patch = y * width + x
      const source = bestDonor(level, unknown, patch, donors) + pixel - patch
      values.copyWithin(pixel * CHANNELS, source * CHANNELS, (source + 1) * CHANNELS)
    }
    // Only after the whole ring is filled does it count as known, so the order within a ring has
    // no influence.
    for (const pixel of rim) unknown[pixel] = 0
    open = open.filter((pixel) => unknown[pixel])
  }
}

function bestDonor({ values, width }: Level, unknown: Uint8Array, patch: number, donors: Int32Array): number {
  const known: number[] = []
  for (let row = 0; row < PATCH; row++) {
    for (let shift = row * width; shift < row * width + PATCH; shift++) {
      // Offsets are kept relative to the patch's first byte, so one list serves every donor.
      if (unknown[patch + shift]) continue
      for (let channel = 0; channel < CHANNELS; channel++) known.push(shift * CHANNELS + channel)
    }
  }
  let [best, least] = [donors[0]!, Infinity]
  for (const donor of donors) {
    let sum = 0
    // A donor is dropped once it is no better than the best so far; of equals the earlier one
    // stays.
    for (let index = 0; index < known.length && sum < least; index++) {
      const apart = values[patch * CHANNELS + known[index]!]! - values[donor * CHANNELS + known[index]!]!
      sum += apart * apart
    }
    if (sum < least) [best, least] = [donor, sum]
  }
  return best
}

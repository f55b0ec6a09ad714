import type { Size } from '#shared/extensions/editor/jobs.ts'

/** Side of the squares that are compared and laid over the gap. */
export const PATCH = 7
/** Red, green, blue and alpha, the colours weighed with it, and how restless the picture is across and down. */
export const CHANNELS = 6

/** What the user has marked and is being filled. */
export const MISSING = 1
/** What he has marked elsewhere: it must not spread. */
export const BARRED = 2

/** The picture at one size, each level half as large as the one below. */
export interface Level extends Size {
  /** `CHANNELS` bytes a pixel. */
  readonly values: Uint8Array
  /** By pixel, whether it is known, to be filled, or known but to be found nowhere else. */
  readonly gap: Uint8Array
}

/** From the full size up to the last level at which the picture still has a gap. */
export function levelsOf(full: Level): Level[] {
  const levels: Level[] = []
  for (let level = full; level.gap.includes(MISSING); level = halved(level)) levels.push(level)
  return levels
}

/** Of four pixels only those count that are known. */
function halved({ width, height, values, gap }: Level): Level {
  const half = { width: Math.ceil(width / 2), height: Math.ceil(height / 2) }
  const size = half.width * half.height
  const level: Level = { ...half, values: new Uint8Array(size * CHANNELS), gap: new Uint8Array(size) }
  const sums = new Uint16Array(CHANNELS)
  for (let y = 0, own = 0; y < half.height; y++) {
    for (let x = 0; x < half.width; x++, own++) {
      let known = 0
      let state = 0
      sums.fill(0)
      for (let row = y * 2; row < Math.min(height, y * 2 + 2); row++) {
        for (let pixel = row * width + x * 2; pixel < row * width + Math.min(width, x * 2 + 2); pixel++) {
          if (gap[pixel] === MISSING) continue
          state |= gap[pixel]!
          for (let channel = 0; channel < CHANNELS; channel++) sums[channel]! += values[pixel * CHANNELS + channel]!
          known++
        }
      }
      level.gap[own] = known === 0 ? MISSING : state
      for (let channel = 0; known > 0 && channel < CHANNELS; channel++) {
        level.values[own * CHANNELS + channel] = sums[channel]! / known + 0.5
      }
    }
  }
  return level
}

/** A patch that begins here is whole, and can be laid over the gap. */
export const DONOR = 1
/** It lies over the gap at least in part. */
export const TORN = 2

/** A barred pixel counts as more than a patch full of missing ones. */
const COUNTED = [0, 1, 64]

/** By pixel, what a patch is whose upper left pixel it is; 0 where it can be neither. */
export function patchesOf({ width, height, gap }: Pick<Level, keyof Size | 'gap'>): Uint8Array {
  const patches = new Uint8Array(width * height)
  /** By column, what the patch's rows hold. */
  const counts = new Uint16Array(width)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      counts[x]! += COUNTED[gap[y * width + x]!]! - (y >= PATCH ? COUNTED[gap[(y - PATCH) * width + x]!]! : 0)
    }
    const top = y - PATCH + 1
    if (top < 0) continue
    let count = 0
    for (let x = 0; x < width; x++) {
      count += counts[x]! - (x >= PATCH ? counts[x - PATCH]! : 0)
      if (x >= PATCH - 1) patches[top * width + x - PATCH + 1] = count === 0 ? DONOR : count % 64 > 0 ? TORN : 0
    }
  }
  return patches
}

/** The places of a value, in their order. */
export function placesOf(values: Uint8Array, value: number): Int32Array {
  const places = new Int32Array(values.reduce((count, other) => count + Number(other === value), 0))
  for (let at = 0, own = 0; own < places.length; at++) if (values[at] === value) places[own++] = at
  return places
}

/** There has to be one. */
export function anyDonor(patches: Uint8Array, chance: () => number): number {
  let place = Math.floor(chance() * patches.length)
  while (patches[place] !== DONOR) place = (place + 1) % patches.length
  return place
}

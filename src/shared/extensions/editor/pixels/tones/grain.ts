/*
 * Adds random changes of brightness to a picture, either as soft grey grains read from a kept
 * noise tile, or as separate values for each pixel and colour, cut from a hash of place and seed.
 * Both work in a single pass over the rows and copy alpha unchanged.
 */
import type { ToneParameters } from '../../parameters/types.ts'
import { lightOf } from '../colors.ts'
import type { PixelPass, Pixels } from '../loop.ts'
import { toByte } from '../numbers.ts'
import { eachRow } from '../rows.ts'
import { hashOf } from './chance.ts'
import { keptTile, noiseTile, tileReader } from './tiles.ts'

const SIDE = 512
const STRONGEST_GRAIN = 45
const STRONGEST_NOISE = 0.5

/** The grain of a film: soft, grey, and clearest in the middle tones. */
export function grain(source: Pixels, output: Pixels, { amount, size, seed }: ToneParameters['grain']): PixelPass[] {
  const { data, width, height } = source
  const out = output.data
  // The key holds the seed but not the size, which only the readers apply, so one tile serves
  // grains of different sizes.
  const tile = keptTile(`grain ${seed}`, () => noiseTile(SIDE, seed))
  // Two layers of grains that never meet again in the same way.
  const fine = tileReader(tile, size, width)
  const coarse = tileReader(tile, size * 1.618, width, 71)
  // By lightness: with amount 1, black and white get a strength of 11.25, the middle nearly 45.
  const strengths = Float32Array.from({ length: 256 }, (_, light) => {
    const value = light / 255
    return amount * STRONGEST_GRAIN * (0.25 + 3 * value * (1 - value))
  })
  const line = new Float32Array(width)
  const pass = eachRow(height, (y) => {
    // The readers add to this line, which the rows share, so what the last row left must go first.
    line.fill(0)
    fine(y, line, 1)
    coarse(y, line, 0.7)
    for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
      const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!]
      const change = line[x]! * strengths[lightOf(red, green, blue) | 0]!
      out[at] = toByte(red + change)
      out[at + 1] = toByte(green + change)
      out[at + 2] = toByte(blue + change)
      out[at + 3] = data[at + 3]!
    }
  })
  return [pass]
}

/** The noise of a sensor: every pixel and every colour for itself. */
export function noise(source: Pixels, output: Pixels, { amount, seed }: ToneParameters['noise']): PixelPass[] {
  const { data, width, height } = source
  const out = output.data
  const strength = amount * STRONGEST_NOISE
  const pass = eachRow(height, (y) => {
    for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
      const hash = hashOf(x, y, seed)
      // Red and green use up the four bytes of the hash, so blue takes the upper two of a product.
      const more = Math.imul(hash, 0x9e3779b1)
      // Two bytes less 255 lie between -255 and 255: 200 and 100 give 45, or 22.5 at amount 1.
      out[at] = toByte(data[at]! + ((hash & 255) + ((hash >> 8) & 255) - 255) * strength)
      out[at + 1] = toByte(data[at + 1]! + (((hash >> 16) & 255) + (hash >>> 24) - 255) * strength)
      out[at + 2] = toByte(data[at + 2]! + (((more >> 16) & 255) + (more >>> 24) - 255) * strength)
      out[at + 3] = data[at + 3]!
    }
  })
  return [pass]
}

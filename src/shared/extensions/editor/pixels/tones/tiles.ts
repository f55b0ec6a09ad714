// Square patterns that continue on the far side, enlarged and read a row at a time.

import { hashOf } from './chance.ts'

export interface Tile {
  readonly side: number
  readonly data: Float32Array
}

export const emptyTile = (side: number): Tile => ({ side, data: new Float32Array(side * side) })

const MAX_KEPT = 4
const kept = new Map<string, Tile>()

/** While a slider moves, the same pattern is asked for again and again. */
export function keptTile(key: string, make: () => Tile): Tile {
  let tile = kept.get(key)
  if (tile) return tile
  if (kept.size === MAX_KEPT) kept.delete(kept.keys().next().value!)
  kept.set(key, (tile = make()))
  return tile
}

/** Independent values around 0, mostly within 1 and always within 3. */
export function noiseTile(side: number, seed: number): Tile {
  const tile = emptyTile(side)
  for (let y = 0, at = 0; y < side; y++) {
    for (let x = 0; x < side; x++) {
      const hash = hashOf(x, y, seed)
      const sum = (hash & 255) + ((hash >> 8) & 255) + ((hash >> 16) & 255) + (hash >>> 24)
      tile.data[at++] = (sum - 510) / 147.8
    }
  }
  return tile
}

function halved({ side, data }: Tile): Tile {
  const half = emptyTile(side / 2)
  for (let y = 0, at = 0; y < half.side; y++) {
    for (let x = 0; x < half.side; x++) {
      const from = y * 2 * side + x * 2
      half.data[at++] = (data[from]! + data[from + 1]! + data[from + side]! + data[from + side + 1]!) / 4
    }
  }
  return half
}

/** Weights of four neighbours that give a curve without a kink. */
function softWeights(part: number, into: Float32Array, at: number): void {
  const rest = 1 - part
  into[at] = (rest * rest * rest) / 6
  into[at + 1] = (4 + (3 * part - 6) * part * part) / 6
  into[at + 2] = (4 + (3 * rest - 6) * rest * rest) / 6
  into[at + 3] = (part * part * part) / 6
}

/** Adds a row of the pattern, each of its values `scale` pixels wide, to `into`. */
export type TileRow = (y: number, into: Float32Array, strength: number) => void

export function tileReader(given: Tile, wished: number, width: number, offset = 0): TileRow {
  let tile = given
  let scale = wished
  // Finer than the pixels it averages out, as it does on a picture seen from further away.
  for (; scale < 1 && tile.side > 4; scale *= 2) tile = halved(tile)
  const { side, data } = tile
  const places = new Int32Array(width)
  const weights = new Float32Array(width * 4)
  for (let x = 0; x < width; x++) {
    const place = (x + 0.5) / scale + offset
    places[x] = Math.floor(place) & (side - 1)
    softWeights(place - Math.floor(place), weights, x * 4)
  }
  /** Three values more than the tile is wide, so that nothing has to wrap. */
  const line = new Float32Array(side + 3)
  const down = new Float32Array(4)
  return (y, into, strength) => {
    const place = (y + 0.5) / scale + offset
    const top = Math.floor(place)
    softWeights(place - top, down, 0)
    line.fill(0)
    for (let tap = 0; tap < 4; tap++) {
      const start = ((top + tap) & (side - 1)) * side
      const weight = down[tap]! * strength
      for (let x = 0; x < side; x++) line[x]! += data[start + x]! * weight
    }
    line.copyWithin(side, 0, 3)
    for (let x = 0, at = 0; x < into.length; x++, at += 4) {
      const from = places[x]!
      into[x]! +=
        line[from]! * weights[at]! +
        line[from + 1]! * weights[at + 1]! +
        line[from + 2]! * weights[at + 2]! +
        line[from + 3]! * weights[at + 3]!
    }
  }
}

import type { ToneParameters } from '../../parameters/types.ts'
import { lightOf } from '../colors.ts'
import type { PixelPass, Pixels } from '../loop.ts'
import { toByte } from '../numbers.ts'
import { eachRow } from '../rows.ts'
import { chanceOf } from './chance.ts'
import { emptyTile, keptTile, noiseTile, type Tile, tileReader } from './tiles.ts'

const SIDE = 512
const PAPER = [
  [16, 0.5],
  [8, 0.4],
  [4, 0.35],
  [2, 0.2],
  [1, 0.1],
] as const
const TONER = [
  [32, 0.45],
  [2, 0.35],
  [1, 0.9],
] as const
const FIBER_GROUND = [
  [16, 0.1],
  [2, 0.12],
  [1, 0.12],
] as const

/** Noise of several sizes, each with its strength. */
function cloudTile(seed: number, octaves: readonly (readonly [size: number, strength: number])[]): Tile {
  const tile = emptyTile(SIDE)
  for (const [index, [size, strength]] of octaves.entries()) {
    const read = tileReader(noiseTile(SIDE / size, seed + index), size, SIDE)
    // The filter leaves about half of the noise.
    for (let y = 0; y < SIDE; y++) read(y, tile.data.subarray(y * SIDE, (y + 1) * SIDE), strength * 2)
  }
  return tile
}

/** Light that falls over the bumps from the upper left. */
function lit({ data }: Tile): Tile {
  const tile = emptyTile(SIDE)
  for (let y = 0, at = 0; y < SIDE; y++) {
    const above = ((y + SIDE - 1) % SIDE) * SIDE
    const below = ((y + 1) % SIDE) * SIDE
    for (let x = 0; x < SIDE; x++) {
      tile.data[at++] = data[below + ((x + 1) % SIDE)]! - data[above + ((x + SIDE - 1) % SIDE)]!
    }
  }
  return tile
}

/** Curved hairs, some lighter and some darker than the paper. */
function fiberTile(seed: number): Tile {
  const tile = cloudTile(seed, FIBER_GROUND)
  const chance = chanceOf(seed)
  for (let fiber = 0; fiber < 420; fiber++) {
    let [x, y, direction] = [chance() * SIDE, chance() * SIDE, chance() * Math.PI * 2]
    const bend = (chance() - 0.5) * 0.09
    const length = 20 + chance() * 70
    const strength = (chance() < 0.6 ? -1 : 0.8) * (1 + chance() * 1.4)
    for (let step = 0; step < length; step++) {
      // Thin towards its ends.
      drop(tile, x, y, strength * Math.min(1, (Math.min(step, length - step) + 1) / 8))
      direction += bend + (chance() - 0.5) * 0.12
      x += Math.cos(direction)
      y += Math.sin(direction)
    }
  }
  return tile
}

/** Spreads a value over the four pixels around a place. */
function drop({ data }: Tile, x: number, y: number, value: number): void {
  const [left, top] = [Math.floor(x), Math.floor(y)]
  const [u, v] = [x - left, y - top]
  for (const [column, across] of [
    [left, 1 - u],
    [left + 1, u],
  ] as const) {
    for (const [row, down] of [
      [top, 1 - v],
      [top + 1, v],
    ] as const) {
      data[(row & (SIDE - 1)) * SIDE + (column & (SIDE - 1))]! += value * across * down
    }
  }
}

const TILES: Readonly<Record<ToneParameters['paperTexture']['style'], (seed: number) => Tile>> = {
  paper: (seed) => lit(cloudTile(seed, PAPER)),
  toner: (seed) => cloudTile(seed, TONER),
  fibers: fiberTile,
}

export function paperTexture(source: Pixels, output: Pixels, parameters: ToneParameters['paperTexture']): PixelPass[] {
  const { amount, scale, seed, style } = parameters
  const { data, width, height } = source
  const out = output.data
  const tile = keptTile(`${style} ${seed}`, () => TILES[style](seed))
  // Two readings of different size, which never meet again in the same way.
  const one = tileReader(tile, scale, width)
  const other = tileReader(tile, scale * 1.37, width, 193)
  const line = new Float32Array(width)
  const change = style === 'toner' ? toner(amount) : surface(amount)
  const pass = eachRow(height, (y) => {
    line.fill(0)
    one(y, line, 0.75)
    other(y, line, 0.65)
    for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
      change(line[x]!, data, at, out)
      out[at + 3] = data[at + 3]!
    }
  })
  return [pass]
}

type Change = (value: number, data: Uint8Array, at: number, out: Uint8Array) => void

/** Shades what is light, and lets the paper shine faintly through what is dark. */
const surface =
  (amount: number): Change =>
  (value, data, at, out) => {
    const shade = 1 - amount * Math.min(0.6, Math.max(0, 0.13 - value * 0.16))
    const shine = amount * Math.min(60, Math.max(0, 10 + value * 16))
    for (let channel = 0; channel < 3; channel++) {
      const own = data[at + channel]!
      out[at + channel] = toByte(own * shade + shine * (1 - own / 255))
    }
  }

/** Toner that did not hold everywhere on dark parts, and fell as dust on the light ones. */
const toner =
  (amount: number): Change =>
  (value, data, at, out) => {
    const dark = 1 - lightOf(data[at]!, data[at + 1]!, data[at + 2]!) / 255
    const bare = Math.min(1, Math.max(0, (value - 1.1) * 1.5)) * amount * dark
    const dust = Math.min(1, Math.max(0, (-value - 2.6) * 1.5)) * amount * 0.8
    for (let channel = 0; channel < 3; channel++) {
      const own = data[at + channel]!
      out[at + channel] = toByte((own + (255 - own) * bare) * (1 - dust))
    }
  }

import type { BrushSettings } from '#shared/extensions/editor/parameters/types.ts'
import { type Box, intersection, type Point, union } from '../document/geometry.ts'
import { TILE } from '../document/raster.ts'
import { type Stamp, stampOf } from './tips.ts'

const FULL = 65_535
/** Large tips are placed on whole pixels: the difference is not seen, and one stamp serves all. */
const FINE_SIZE = 64
const FRACTIONS = 4

/** How much a stroke covers each pixel of the document, collected press by press. */
export interface Coverage {
  readonly press: (at: Point) => void
  readonly bounds: () => Box | null
  /** 0 to 65,535; 0 where nothing was painted. */
  readonly tile: (column: number, row: number) => Uint16Array | null
}

const keyOf = (column: number, row: number): string => `${column},${row}`

export function createCoverage(settings: BrushSettings): Coverage {
  const tiles = new Map<string, Uint16Array>()
  const stamps = new Map<string, Stamp>()
  let bounds: Box | null = null

  function stampAt(x: number, y: number): { stamp: Stamp; left: number; top: number } {
    const parts = settings.size > FINE_SIZE ? 1 : FRACTIONS
    const [right, down] = [Math.round(x * parts) / parts, Math.round(y * parts) / parts]
    const [column, row] = [Math.floor(right), Math.floor(down)]
    const key = `${right - column} ${down - row}`
    let stamp = stamps.get(key)
    if (!stamp) stamps.set(key, (stamp = stampOf(settings, settings.size, right - column, down - row)))
    const reach = (stamp.side - 1) / 2
    return { stamp, left: column - reach, top: row - reach }
  }

  function press({ x, y }: Point): void {
    // A pixel's middle lies half a pixel from its corner.
    const { stamp, left, top } = stampAt(x - 0.5, y - 0.5)
    const { side, alpha } = stamp
    bounds = union(bounds, { x: left, y: top, width: side, height: side })
    for (let row = Math.floor(top / TILE); row * TILE < top + side; row++) {
      for (let column = Math.floor(left / TILE); column * TILE < left + side; column++) {
        const key = keyOf(column, row)
        let tile = tiles.get(key)
        if (!tile) tiles.set(key, (tile = new Uint16Array(TILE * TILE)))
        const [fromX, fromY] = [Math.max(left, column * TILE), Math.max(top, row * TILE)]
        const [toX, toY] = [Math.min(left + side, (column + 1) * TILE), Math.min(top + side, (row + 1) * TILE)]
        for (let line = fromY; line < toY; line++) {
          let from = (line - top) * side + fromX - left
          let to = (line - row * TILE) * TILE + fromX - column * TILE
          for (let count = toX - fromX; count > 0; count--, from++, to++) {
            const value = alpha[from]!
            if (value === 0) continue
            const old = tile[to]!
            tile[to] = old + ((FULL - old) * value * settings.flow) / 255
          }
        }
      }
    }
  }

  return Object.freeze<Coverage>({
    press,
    bounds: () => bounds,
    tile: (column, row) => tiles.get(keyOf(column, row)) ?? null,
  })
}

/** Turns the way of a pointer into evenly spaced presses. */
export function createSpacing({ size, spacing }: BrushSettings, press: (at: Point) => void): (to: Point) => void {
  const step = Math.max(0.5, size * spacing)
  let last: Point | null = null
  /** What is left of the way to the next press. */
  let ahead = 0
  return (to) => {
    if (!last) {
      press(to)
      ahead = step
      last = to
      return
    }
    const from = last
    const length = Math.hypot(to.x - from.x, to.y - from.y)
    if (length === 0) return
    while (ahead <= length) {
      const part = ahead / length
      press({ x: from.x + (to.x - from.x) * part, y: from.y + (to.y - from.y) * part })
      ahead += step
    }
    ahead -= length
    last = to
  }
}

/** All of a box, for filling. */
export function fullCoverage(box: Box): Omit<Coverage, 'press'> {
  const inside = new Uint16Array(TILE * TILE).fill(FULL)
  return {
    bounds: () => box,
    tile(column, row) {
      const part = intersection(box, { x: column * TILE, y: row * TILE, width: TILE, height: TILE })
      if (!part) return null
      if (part.width === TILE && part.height === TILE) return inside
      const tile = new Uint16Array(TILE * TILE)
      for (let y = part.y - row * TILE; y < part.y - row * TILE + part.height; y++) {
        const from = y * TILE + part.x - column * TILE
        tile.fill(FULL, from, from + part.width)
      }
      return tile
    },
  }
}

/** Every run of painted pixels in a row of the box: where it begins in its tile and in the box, and how long it is. */
export function eachRun(
  coverage: Pick<Coverage, 'tile'>,
  box: Box,
  take: (tile: Uint16Array, from: number, to: number, length: number) => void,
): void {
  for (let row = Math.floor(box.y / TILE); row * TILE < box.y + box.height; row++) {
    for (let column = Math.floor(box.x / TILE); column * TILE < box.x + box.width; column++) {
      const tile = coverage.tile(column, row)
      const part = tile && intersection({ x: column * TILE, y: row * TILE, width: TILE, height: TILE }, box)
      if (!part) continue
      for (let y = part.y; y < part.y + part.height; y++) {
        const from = (y - row * TILE) * TILE + part.x - column * TILE
        take(tile!, from, (y - box.y) * box.width + part.x - box.x, part.width)
      }
    }
  }
}

/** From 0 to 255 for each pixel of a box of the document, as a job takes a mask. */
export function coverageValues(coverage: Pick<Coverage, 'tile'>, box: Box): Uint8Array<ArrayBuffer> {
  const values = new Uint8Array(box.width * box.height)
  eachRun(coverage, box, (tile, from, to, length) => {
    for (let at = 0; at < length; at++) values[to + at] = tile[from + at]! >> 8
  })
  return values
}

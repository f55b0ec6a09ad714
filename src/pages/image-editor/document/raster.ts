// Reading and changing tiled pictures. An unchanged tile stays the same object in every later raster: undo, the screen's
// copies and the saved file recognise it by that.

import type { MaskPixels, Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { type Box, intersection } from './geometry.ts'
import type { Place, Raster, Size, Tile, TileBranch, TileNode } from './types.ts'

export const TILE = 256
const EMPTY_BRANCH: TileBranch = Object.freeze({ quarters: Object.freeze([null, null, null, null] as const) })

const isBranch = (node: TileNode): node is TileBranch => node !== null && 'quarters' in node

const levelsFor = ({ width, height }: Size): number =>
  Math.max(0, Math.ceil(Math.log2(Math.max(1, Math.ceil(width / TILE), Math.ceil(height / TILE)))))

export function emptyRaster({ width, height }: Size, channels: Raster['channels'] = 4): Raster {
  return Object.freeze({ width, height, channels, levels: levelsFor({ width, height }), root: null })
}

export function tileAt({ root, levels }: Raster, column: number, row: number): Tile | null {
  let node = root
  for (let level = levels; level > 0; level--) {
    if (!isBranch(node)) return null
    const bit = level - 1
    node = node.quarters[((row >> bit) & 1) * 2 + ((column >> bit) & 1)]!
  }
  return node as Tile | null
}

function replaced(node: TileNode, level: number, column: number, row: number, tile: Tile | null): TileNode {
  if (level === 0) return tile
  const bit = level - 1
  const index = ((row >> bit) & 1) * 2 + ((column >> bit) & 1)
  const { quarters } = isBranch(node) ? node : EMPTY_BRANCH
  const quarter = replaced(quarters[index]!, bit, column, row, tile)
  if (quarter === quarters[index]) return node
  const next = quarters.with(index, quarter) as unknown as TileBranch['quarters']
  return next.every((each) => each === null) ? null : Object.freeze({ quarters: Object.freeze(next) })
}

export function withTile(raster: Raster, column: number, row: number, tile: Tile | null): Raster {
  const root = replaced(raster.root, raster.levels, column, row, tile)
  return root === raster.root ? raster : Object.freeze({ ...raster, root })
}

export interface PlacedTile {
  readonly column: number
  readonly row: number
  readonly tile: Tile
}

/** Those that are not empty, row by row within each quarter. */
export function* tilesOf(raster: Raster): Generator<PlacedTile> {
  function* visit(node: TileNode, level: number, column: number, row: number): Generator<PlacedTile> {
    if (node === null) return
    if (!isBranch(node)) {
      yield { column, row, tile: node }
      return
    }
    const half = 1 << (level - 1)
    for (const [index, quarter] of node.quarters.entries()) {
      yield* visit(quarter, level - 1, column + (index & 1) * half, row + (index >> 1) * half)
    }
  }
  yield* visit(raster.root, raster.levels, 0, 0)
}

/** Whether two rasters share this node is told by comparing what this gives. Level 0 is a single tile. */
export function nodeAt({ root, levels }: Raster, level: number, column: number, row: number): TileNode {
  if (level > levels) return column === 0 && row === 0 ? root : null
  let node = root
  for (let above = levels; above > level; above--) {
    if (!isBranch(node)) return null
    const bit = above - level - 1
    node = node.quarters[((row >> bit) & 1) * 2 + ((column >> bit) & 1)]!
  }
  return node
}

/** The rows and columns of the tiles that a box touches. */
function* tilesUnder(box: Box): Generator<{ column: number; row: number; part: Box }> {
  for (let row = Math.floor(box.y / TILE); row * TILE < box.y + box.height; row++) {
    for (let column = Math.floor(box.x / TILE); column * TILE < box.x + box.width; column++) {
      const tile = { x: column * TILE, y: row * TILE, width: TILE, height: TILE }
      yield { column, row, part: intersection(tile, box)! }
    }
  }
}

/** Copies a part of the picture out, one step for each tile. What lies outside is empty. */
export function* readingRaster(raster: Raster, box: Box): Generator<void, Pixels & { data: Uint8Array<ArrayBuffer> }> {
  const { channels } = raster
  const data = new Uint8Array(box.width * box.height * channels)
  const inside = intersection(box, { x: 0, y: 0, width: raster.width, height: raster.height })
  for (const { column, row, part } of inside ? tilesUnder(inside) : []) {
    const tile = tileAt(raster, column, row)
    if (!tile) continue
    for (let y = part.y; y < part.y + part.height; y++) {
      const from = ((y - row * TILE) * TILE + part.x - column * TILE) * channels
      data.set(tile.subarray(from, from + part.width * channels), ((y - box.y) * box.width + part.x - box.x) * channels)
    }
    yield
  }
  return { width: box.width, height: box.height, data }
}

export const readRaster = (raster: Raster, box: Box) => finish(readingRaster(raster, box))

const wordsOf = (tile: Tile) => new Uint32Array(tile.buffer, tile.byteOffset, tile.length / 4)

// Plain loops: these run over every pixel that is written.
function isEmpty(tile: Tile): boolean {
  const words = wordsOf(tile)
  for (let index = 0; index < words.length; index++) if (words[index] !== 0) return false
  return true
}

function isSame(a: Tile, b: Tile): boolean {
  const [left, right] = [wordsOf(a), wordsOf(b)]
  for (let index = 0; index < left.length; index++) if (left[index] !== right[index]) return false
  return true
}

/** Writes pixels over a part of the picture, one step for each tile so that long work can rest in between. */
export function* writingRaster(
  raster: Raster,
  { left, top }: Place,
  pixels: Pixels | MaskPixels,
): Generator<void, Raster> {
  const { channels } = raster
  const box = { x: left, y: top, width: pixels.width, height: pixels.height }
  const inside = intersection(box, { x: 0, y: 0, width: raster.width, height: raster.height })
  let result = raster
  for (const { column, row, part } of inside ? tilesUnder(inside) : []) {
    const old = tileAt(raster, column, row)
    const tile = old ? old.slice() : new Uint8Array(TILE * TILE * channels)
    for (let y = part.y; y < part.y + part.height; y++) {
      const from = ((y - top) * pixels.width + part.x - left) * channels
      const row0 = ((y - row * TILE) * TILE + part.x - column * TILE) * channels
      tile.set(pixels.data.subarray(from, from + part.width * channels), row0)
    }
    // An equal tile stays the old object, so that it is neither stored nor drawn again.
    if (!old || !isSame(old, tile)) result = withTile(result, column, row, isEmpty(tile) ? null : tile)
    yield
  }
  return result
}

export function finish<Result>(steps: Generator<void, Result>): Result {
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
  }
}

export function writeRaster(raster: Raster, place: Place, pixels: Pixels | MaskPixels): Raster {
  return finish(writingRaster(raster, place, pixels))
}

export function rasterFrom(pixels: Pixels | MaskPixels, channels: Raster['channels'] = 4): Raster {
  return writeRaster(emptyRaster(pixels, channels), { left: 0, top: 0 }, pixels)
}

/**
 * Makes room around the picture. It grows to the left and to the top by whole tiles, which stay the same objects;
 * `left` and `top` tell where the old corner lies in the new picture.
 */
export function grownRaster(raster: Raster, box: Box): Place & { readonly raster: Raster } {
  const columns = Math.max(0, Math.ceil(-box.x / TILE))
  const rows = Math.max(0, Math.ceil(-box.y / TILE))
  const width = Math.max(raster.width, box.x + box.width) + columns * TILE
  const height = Math.max(raster.height, box.y + box.height) + rows * TILE
  if (width === raster.width && height === raster.height) return { left: 0, top: 0, raster }
  let grown = emptyRaster({ width, height }, raster.channels)
  if (columns === 0 && rows === 0 && grown.levels === raster.levels)
    grown = Object.freeze({ ...grown, root: raster.root })
  else {
    for (const { column, row, tile } of tilesOf(raster)) grown = withTile(grown, column + columns, row + rows, tile)
  }
  return { left: columns * TILE, top: rows * TILE, raster: grown }
}

const filledTiles = new Map<number, Tile>()

/** A mask of one value everywhere; all of its tiles are one object. */
export function filledMask(size: Size, value: number): Raster {
  let raster = emptyRaster(size, 1)
  if (value === 0) return raster
  let tile = filledTiles.get(value)
  if (!tile) filledTiles.set(value, (tile = new Uint8Array(TILE * TILE).fill(value)))
  for (let row = 0; row * TILE < size.height; row++) {
    for (let column = 0; column * TILE < size.width; column++) raster = withTile(raster, column, row, tile)
  }
  return raster
}

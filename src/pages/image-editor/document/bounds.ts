import { type Box, intersection, moved, union } from './geometry.ts'
import { TILE, tilesOf } from './raster.ts'
import type { Raster, Tile } from './types.ts'

/** The tiles that hold anything, as one box inside the raster; null of an empty one. */
export function filledPart(raster: Raster): Box | null {
  let box: Box | null = null
  for (const { column, row } of tilesOf(raster)) {
    box = union(box, { x: column * TILE, y: row * TILE, width: TILE, height: TILE })
  }
  return box && intersection(box, { x: 0, y: 0, width: raster.width, height: raster.height })
}

const known = new WeakMap<Tile, Box | null>()

function boundsInTile(tile: Tile, channels: number): Box | null {
  const before = known.get(tile)
  if (before !== undefined) return before
  let [left, top, right, bottom] = [TILE, TILE, -1, -1]
  for (let y = 0; y < TILE; y++) {
    for (let x = 0; x < TILE; x++) {
      if (tile[(y * TILE + x + 1) * channels - 1] === 0) continue
      left = Math.min(left, x)
      right = Math.max(right, x)
      top = Math.min(top, y)
      bottom = y
    }
  }
  const box = right < 0 ? null : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 }
  known.set(tile, box)
  return box
}

/** Of rasters, by their tree: a layer that is dragged asks with every frame. */
const knownContents = new WeakMap<object, Box | null>()

/** The smallest box around all that can be seen. */
export function contentBounds(raster: Raster): Box | null {
  if (raster.root === null) return null
  let bounds = knownContents.get(raster.root)
  if (bounds === undefined) knownContents.set(raster.root, (bounds = measureContent(raster)))
  return bounds
}

function measureContent(raster: Raster): Box | null {
  const tiles = [...tilesOf(raster)]
  const part = filledPart(raster)
  if (!part) return null
  // From the outside in: a tile inside what is known already need not be looked at.
  const [middleX, middleY] = [part.x + part.width / 2, part.y + part.height / 2]
  const distance = ({ column, row }: { column: number; row: number }) =>
    Math.max(
      Math.abs((column + 0.5) * TILE - middleX) / part.width,
      Math.abs((row + 0.5) * TILE - middleY) / part.height,
    )
  let bounds: Box | null = null
  for (const { column, row, tile } of tiles.toSorted((a, b) => distance(b) - distance(a))) {
    const whole = { x: column * TILE, y: row * TILE, width: TILE, height: TILE }
    const inside: Box | null = bounds && intersection(bounds, whole)
    if (inside?.width === TILE && inside.height === TILE) continue
    const own = boundsInTile(tile, raster.channels)
    bounds = union(bounds, own && moved(own, whole.x, whole.y))
  }
  return bounds
}

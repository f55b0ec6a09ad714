// Smaller copies of tiled pictures, for the screen.

import type { Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { nodeAt, TILE } from '../document/raster.ts'
import type { Raster, Tile, TileNode } from '../document/types.ts'

/** More samples than this for each side of a pixel are not seen. */
const MAX_SAMPLES = 4

/** Averages squares of a tile into `out`, `side` pixels wide, from the given corner on. */
function reduceTile(
  tile: Tile,
  channels: 4 | 1,
  factor: number,
  out: Uint8ClampedArray,
  side: number,
  at: number,
): void {
  const samples = Math.min(factor, MAX_SAMPLES)
  const step = factor / samples
  const count = samples * samples
  const size = TILE / factor
  for (let y = 0; y < size; y++) {
    for (let x = 0; x < size; x++) {
      let red = 0
      let green = 0
      let blue = 0
      let alpha = 0
      for (let row = 0; row < samples; row++) {
        let from = ((y * factor + row * step) * TILE + x * factor) * channels
        for (let column = 0; column < samples; column++, from += step * channels) {
          const weight = tile[from + channels - 1]!
          alpha += weight
          if (channels === 4 && weight > 0) {
            red += tile[from]! * weight
            green += tile[from + 1]! * weight
            blue += tile[from + 2]! * weight
          }
        }
      }
      const to = (at + y * side + x) * 4
      if (alpha === 0) continue
      out[to] = red / alpha
      out[to + 1] = green / alpha
      out[to + 2] = blue / alpha
      out[to + 3] = alpha / count
    }
  }
}

/**
 * RGBA, not premultiplied, 256 by 256: what a node of the tree covers, each pixel standing for a square of 2 to the power
 * of `level`. A mask becomes the alpha of black.
 */
export function reducedNode(
  { levels, channels }: Raster,
  node: TileNode,
  level: number,
): Uint8ClampedArray<ArrayBuffer> {
  const out = new Uint8ClampedArray(TILE * TILE * 4)
  function visit(part: TileNode, partLevel: number, x: number, y: number): void {
    if (part === null) return
    if ('quarters' in part) {
      const half = TILE >> (level - partLevel + 1)
      for (const [index, quarter] of part.quarters.entries()) {
        visit(quarter, partLevel - 1, x + (index & 1) * half, y + (index >> 1) * half)
      }
    } else if (level === 0 && channels === 4) out.set(part)
    else reduceTile(part, channels, 2 ** level, out, TILE, y * TILE + x)
  }
  // A tile smaller than a pixel of the copy adds nothing to see.
  if (level <= 8) visit(node, Math.min(level, levels), 0, 0)
  return out
}

/** The whole picture, smaller by 2 to the power of `level`. */
export function* reducing(raster: Raster, level: number): Generator<void, Pixels> {
  const factor = 2 ** level
  const width = Math.max(1, Math.ceil(raster.width / factor))
  const height = Math.max(1, Math.ceil(raster.height / factor))
  const data = new Uint8Array(width * height * 4)
  for (let row = 0; row * TILE < height; row++) {
    for (let column = 0; column * TILE < width; column++) {
      const node = nodeAt(raster, level, column, row)
      if (node === null) continue
      const part = reducedNode(raster, node, level)
      const columns = Math.min(TILE, width - column * TILE)
      for (let y = 0; y < Math.min(TILE, height - row * TILE); y++) {
        const line = part.subarray(y * TILE * 4, (y * TILE + columns) * 4)
        data.set(line, ((row * TILE + y) * width + column * TILE) * 4)
      }
      yield
    }
  }
  return { width, height, data }
}

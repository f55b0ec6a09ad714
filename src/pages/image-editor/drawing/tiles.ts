import type { Slices } from '#shared/kit/slices.ts'
import { clamp } from '#shared/kit/values.ts'
import type { Box } from '../document/geometry.ts'
import { nodeAt, TILE } from '../document/raster.ts'
import type { Raster } from '../document/types.ts'
import type { PixelChange, TilePictures } from './tile-pictures.ts'

/** Where a raster's corner lies on a canvas, and how many pixels of the canvas one of its pixels takes. */
export interface Placement {
  readonly x: number
  readonly y: number
  readonly scale: number
}

/** One frame makes only as many new copies as it has time for. */
export interface FrameTime {
  readonly slices: Pick<Slices, 'isOver'>
  /** Makes the copies that are still missing; the frame has to be drawn again after that. */
  readonly missing: (() => void)[]
}

type Context = OffscreenCanvasRenderingContext2D | CanvasRenderingContext2D

/** From here on single pixels are to be seen as squares. */
const SHARP_SCALE = 3

/** Draws what of the raster lies in `clip`, with the context's opacity and blend mode. No pixel is drawn twice. */
export function drawTiles(
  context: Context,
  pictures: TilePictures,
  raster: Raster,
  at: Placement,
  clip: Box,
  time: FrameTime,
  change?: PixelChange,
): void {
  const level = clamp(Math.floor(Math.log2(1 / at.scale) + 0.01), 0, raster.levels)
  const size = TILE * 2 ** level * at.scale
  const range = (from: number, start: number, length: number, most: number) => [
    Math.max(0, Math.floor((start - from) / size)),
    Math.min(Math.ceil(most / (TILE * 2 ** level)), Math.ceil((start + length - from) / size)),
  ]
  const [firstColumn, endColumn] = range(at.x, clip.x, clip.width, raster.width) as [number, number]
  const [firstRow, endRow] = range(at.y, clip.y, clip.height, raster.height) as [number, number]
  context.imageSmoothingEnabled = at.scale < SHARP_SCALE
  for (let row = firstRow; row < endRow; row++) {
    for (let column = firstColumn; column < endColumn; column++) {
      const node = nodeAt(raster, level, column, row)
      if (node === null) continue
      // Whole edges, or thin lines would show between the tiles.
      const [left, top] = [Math.round(at.x + column * size), Math.round(at.y + row * size)]
      const width = Math.round(at.x + (column + 1) * size) - left
      const height = Math.round(at.y + (row + 1) * size) - top
      const found = pictures.find(node, change)
      if (found || !time.slices.isOver()) {
        context.drawImage(found ?? pictures.make(raster, node, level, change), left, top, width, height)
        continue
      }
      time.missing.push(() => pictures.find(node, change) ?? pictures.make(raster, node, level, change))
      const coarse = coarserPicture(pictures, raster, level, column, row, change)
      if (coarse)
        context.drawImage(coarse.picture, coarse.x, coarse.y, coarse.side, coarse.side, left, top, width, height)
    }
  }
}

/** A part of a smaller copy that is there already, until there is time for the right one. */
function coarserPicture(
  pictures: TilePictures,
  raster: Raster,
  level: number,
  column: number,
  row: number,
  change?: PixelChange,
) {
  for (let up = 1; level + up <= raster.levels; up++) {
    const node = nodeAt(raster, level + up, column >> up, row >> up)
    const picture = node && pictures.find(node, change)
    if (!picture) continue
    const side = TILE >> up
    return { picture, side, x: (column % 2 ** up) * side, y: (row % 2 ** up) * side }
  }
  return null
}

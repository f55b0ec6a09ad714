// Masks of layers, adjustments and selections.

import { type Box, intersection, moved, union } from './geometry.ts'
import { emptyRaster, filledMask, rasterFrom, readRaster } from './raster.ts'
import type { Mask, Place, Raster, Size } from './types.ts'

export const boundsOfMask = ({ raster, left, top }: Mask): Box => ({
  x: left,
  y: top,
  width: raster.width,
  height: raster.height,
})

export function maskOf(raster: Raster, { left, top }: Place, outside = 0): Mask {
  return Object.freeze({ raster, left, top, outside, enabled: true, inverted: false })
}

/** Shows all of the layer. */
export const openMask = (size: Size): Mask => maskOf(filledMask(size, 255), { left: 0, top: 0 }, 255)

/** What the mask lets through in a box, from 0 to 255, in the coordinates of its place. */
export function maskValues(mask: Mask, box: Box): Uint8Array {
  // A disabled mask lets everything through, whatever its raster, outside value or inversion.
  if (!mask.enabled) return new Uint8Array(box.width * box.height).fill(255)
  const bounds = boundsOfMask(mask)
  const inside = intersection(bounds, box)
  // A box wholly within the raster is read in one go. Otherwise the outside value fills the result
  // first and the overlap is copied over it.
  const isCovered = inside?.width === box.width && inside.height === box.height
  const data = isCovered
    ? readRaster(mask.raster, moved(box, -mask.left, -mask.top)).data
    : new Uint8Array(box.width * box.height).fill(mask.outside)
  if (inside && !isCovered) {
    const part = readRaster(mask.raster, moved(inside, -mask.left, -mask.top)).data
    for (let row = 0; row < inside.height; row++) {
      // For a box at 0, 0 that is 10 wide and an overlap starting at 4, 2, the first row goes to
      // index 24.
      const to = (inside.y - box.y + row) * box.width + inside.x - box.x
      data.set(part.subarray(row * inside.width, (row + 1) * inside.width), to)
    }
  }
  // Comes last so that the outside value is inverted along with the pixels.
  if (mask.inverted) for (let index = 0; index < data.length; index++) data[index] = 255 - data[index]!
  return data
}

export type Combination = 'replace' | 'add' | 'subtract' | 'intersect'

const COMBINE: Record<Exclude<Combination, 'replace'>, (old: number, added: number) => number> = {
  add: Math.max,
  // Partly selected pixels stay smooth: 200 less 100 gives the smaller of 200 and 155, so 155.
  subtract: (old, added) => Math.min(old, 255 - added),
  intersect: Math.min,
}

/** Null when nothing is left. A selection that is null selects everything, so nothing can be added to it. */
export function combineSelections(old: Mask | null, added: Mask, how: Combination): Mask | null {
  if (how === 'replace' || (!old && how !== 'subtract')) return normalSelection(added)
  const everything = { ...added, raster: emptyRaster({ width: 1, height: 1 }, 1), outside: 255, inverted: false }
  const before = old ?? everything
  // Beyond this box both masks are constant, so one combined outside value describes all the rest.
  const box = union(boundsOfMask(before), boundsOfMask(added))!
  // maskValues gives a new array each time, so the left one can be overwritten with the result.
  const [left, right] = [maskValues(before, box), maskValues(added, box)]
  const combine = COMBINE[how]
  for (let index = 0; index < left.length; index++) left[index] = combine(left[index]!, right[index]!)
  // The new mask is not inverted, so the inversion of both sources has to be worked into this
  // value as it is into the pixels.
  const outside = combine(outsideOf(before), outsideOf(added))
  const raster = rasterFrom({ width: box.width, height: box.height, data: left }, 1)
  return normalSelection(maskOf(raster, { left: box.x, top: box.y }, outside))
}

const outsideOf = ({ outside, inverted }: Mask): number => (inverted ? 255 - outside : outside)

/** A selection of nothing is none at all. */
function normalSelection(selection: Mask): Mask | null {
  // An empty root means that all pixels are 0, as empty tiles are not kept. An inverted mask stays
  // even then, because its raster area lets everything through.
  return selection.raster.root === null && outsideOf(selection) === 0 && !selection.inverted ? null : selection
}

/**
 * Only the flag flips; the raster is shared, and inverting twice restores the mask's look.
 */
export const invertedMask = (mask: Mask): Mask => Object.freeze({ ...mask, inverted: !mask.inverted })

/**
 * Keeps each canvas low however tall the box is: 2500 rows are drawn as 1024, 1024 and 452.
 */
const STRIP_ROWS = 1024

/** The inside of a path, with smooth edges. */
export function maskOfPath(path: Path2D, box: Box): Mask {
  const data = new Uint8Array(box.width * box.height)
  for (let from = 0; from < box.height; from += STRIP_ROWS) {
    const rows = Math.min(STRIP_ROWS, box.height - from)
    const context = new OffscreenCanvas(box.width, rows).getContext('2d', { willReadFrequently: true })!
    // Brings the strip's first row to the top of its canvas: with the box at y 30, the second
    // strip starts at 1054.
    context.translate(-box.x, -box.y - from)
    context.fill(path)
    const strip = context.getImageData(0, 0, box.width, rows).data
    const start = from * box.width
    // The fill is opaque, so the alpha byte alone tells how much of a pixel the path covers.
    for (let index = 0; index < rows * box.width; index++) data[start + index] = strip[index * 4 + 3]!
  }
  return maskOf(rasterFrom({ width: box.width, height: box.height, data }, 1), { left: box.x, top: box.y })
}

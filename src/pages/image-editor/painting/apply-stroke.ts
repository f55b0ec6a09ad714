/*
 * Works the coverage of a finished or running stroke into a layer's pixels or its mask.
 * `applyingStroke` finds the touched area in document coordinates, turns it back into raster
 * coordinates and lets `inkRaster` go through it tile by tile, asking an `InkOf` for the ink at
 * each pixel. The work is done in generators that yield after each tile, so the caller decides
 * when to go on; the new layer is the generator's return value. Layers and rasters are replaced,
 * and an untouched one comes back as the same object.
 */
import { MAX_PIXELS } from '#shared/extensions/editor/parameters/rules.ts'
import { rgbaOf } from '#shared/extensions/editor/pixels/colors.ts'
import { type Box, boxAround, cornersOf, intersection, inverted, moved, project, union } from '../document/geometry.ts'
import { layerWithRoom } from '../document/layers.ts'
import { boundsOfMask, maskValues } from '../document/masks.ts'
import { readRaster, TILE, writeRaster } from '../document/raster.ts'
import type { Artboard, Layer, Mask, PixelLayer, Place, Projection, Raster } from '../document/types.ts'
import { type Coverage as Pressed, eachRun } from './coverage.ts'

/**
 * Strokes are only read here, so the part that adds to them is left out of the type.
 */
type Coverage = Omit<Pressed, 'press'>

export interface StrokeInk {
  /** `show` and `hide` paint on the layer's mask. */
  readonly acts: 'paint' | 'erase' | 'show' | 'hide'
  /** #rrggbb */
  readonly color: string
  readonly opacity: number
}

/** How much of the ink reaches each pixel of a part of the raster, from 0 to 1. */
type InkOf = (box: Box) => Float32Array

/** From the raster's pixels to the document's. */
function inkOver(
  coverage: Coverage,
  selection: Mask | null,
  ink: StrokeInk,
  place: Place,
  shape: Projection | null,
): InkOf {
  // Brings coverage and opacity to one factor: a value of 65,535 at opacity 1 gives 1, and 32,768
  // at opacity 0.5 gives about 0.25.
  const full = ink.opacity / 65_535
  function inDocument(box: Box): Float32Array {
    const values = new Float32Array(box.width * box.height)
    eachRun(coverage, box, (tile, from, to, length) => {
      for (let at = 0; at < length; at++) values[to + at] = tile[from + at]! * full
    })
    if (selection) {
      // A partly selected pixel takes part of the ink: 51 of 255 lets a fifth through.
      const allowed = maskValues(selection, box)
      for (let index = 0; index < values.length; index++) values[index]! *= allowed[index]! / 255
    }
    return values
  }
  // Without a projection the raster is only shifted, so its pixels match the document's one to
  // one.
  if (!shape) return (box) => inDocument(moved(box, place.left, place.top))
  return (box) => {
    const corners = cornersOf(box).map((corner) => project(shape, corner))
    // The area of the document that this part of the raster covers. It is read once, and the loop
    // below picks from it.
    const seen = moved(boxAround(corners), place.left, place.top)
    const source = inDocument(seen)
    const values = new Float32Array(box.width * box.height)
    for (let y = 0; y < box.height; y++) {
      for (let x = 0; x < box.width; x++) {
        // Projects the pixel's centre, hence the half, and takes the document pixel it falls in.
        const at = project(shape, { x: box.x + x + 0.5, y: box.y + y + 0.5 })
        const [column, row] = [Math.floor(at.x + place.left) - seen.x, Math.floor(at.y + place.top) - seen.y]
        // Such pixels keep 0. Without the check a column too far right would read from the next
        // row.
        if (column < 0 || row < 0 || column >= seen.width || row >= seen.height) continue
        values[y * box.width + x] = source[row * seen.width + column]!
      }
    }
    return values
  }
}

/**
 * Colours are stored without being multiplied by alpha, so mixing weighs them and divides again.
 * Ink of 0.5 with red 255 over an opaque red of 100 gives 178. Over an empty pixel it gives the
 * full 255, with alpha 128.
 */
function inkPixels(data: Uint8Array, covered: Float32Array, { acts, color }: StrokeInk): void {
  const [red, green, blue] = rgbaOf(color)
  for (let index = 0; index < covered.length; index++) {
    const ink = covered[index]!
    // Besides saving work, this avoids 0 / 0 where an empty pixel gets no ink.
    if (ink === 0) continue
    const at = index * 4
    const old = data[at + 3]! / 255
    const kept = old * (1 - ink)
    // Erasing lowers only the alpha: 200 with ink of 0.25 becomes 150.
    if (acts === 'erase') data[at + 3] = Math.round(kept * 255)
    else {
      const alpha = ink + kept
      data[at] = Math.round((red * ink + data[at]! * kept) / alpha)
      data[at + 1] = Math.round((green * ink + data[at + 1]! * kept) / alpha)
      data[at + 2] = Math.round((blue * ink + data[at + 2]! * kept) / alpha)
      data[at + 3] = Math.round(alpha * 255)
    }
    // What cannot be seen has no colour: empty tiles can then be dropped.
    if (data[at + 3] === 0) data.fill(0, at, at + 3)
  }
}

/**
 * Moves each value towards 255 or towards 0 by the share of ink: 100 with ink of 0.5 becomes 178
 * or 50.
 */
function inkMask(data: Uint8Array, covered: Float32Array, adds: boolean): void {
  for (let index = 0; index < covered.length; index++) {
    const value = data[index]!
    const ink = covered[index]!
    data[index] = Math.round(adds ? value + (255 - value) * ink : value * (1 - ink))
  }
}

/** One step for each tile. */
function* inkRaster(
  raster: Raster,
  box: Box,
  inkOf: InkOf,
  apply: (data: Uint8Array, covered: Float32Array) => void,
): Generator<void, Raster> {
  let result = raster
  const inside = intersection(box, { x: 0, y: 0, width: raster.width, height: raster.height })
  // Returning the same raster tells the callers that nothing was touched.
  if (!inside) return raster
  for (let row = Math.floor(inside.y / TILE); row * TILE < inside.y + inside.height; row++) {
    for (let column = Math.floor(inside.x / TILE); column * TILE < inside.x + inside.width; column++) {
      // The first and last tiles are often only partly inside, so each is cut to the touched area.
      // The parts never overlap, which is why reading from the unchanged `raster` is enough.
      const part = intersection({ x: column * TILE, y: row * TILE, width: TILE, height: TILE }, inside)!
      const pixels = readRaster(raster, part)
      apply(pixels.data, inkOf(part))
      result = writeRaster(result, { left: part.x, top: part.y }, pixels)
      yield
    }
  }
  return result
}

/**
 * Undoes the steps of `inkOver` in reverse order: first the shift, then the projection. Null means
 * the projection cannot be inverted, and the callers then leave the layer as it is.
 */
function partUnder(painted: Box, { left, top }: Place, projection: Projection | null): Box | null {
  const box = moved(painted, -left, -top)
  if (!projection) return box
  const back = inverted(projection)
  return back && boxAround(cornersOf(box).map((corner) => project(back, corner)))
}

/** Works a stroke into a layer. `artboards` tell how far the layer may grow. */
export function* applyingStroke(
  layer: Layer,
  coverage: Coverage,
  ink: StrokeInk,
  selection: Mask | null,
  artboards: readonly Artboard[],
): Generator<void, Layer> {
  const bounds = coverage.bounds()
  // A selection's bounds limit the stroke only if nothing is selected outside them. An inverted
  // one, or one with a value outside, can let ink through anywhere.
  const isLimited = selection !== null && selection.outside === 0 && !selection.inverted
  const painted = bounds && (isLimited ? intersection(bounds, boundsOfMask(selection)) : bounds)
  if (!painted) return layer
  // Comes before the check for groups, because a group can have a mask though it has no pixels.
  if (ink.acts === 'show' || ink.acts === 'hide') return yield* maskedBy(layer, painted, coverage, ink, selection)
  if (layer.kind === 'group') return layer
  const paper = artboards.reduce<Box | null>(union, null)
  // Only painting needs room, and only on the artboards; erasing beyond the edge changes nothing.
  // A projected layer keeps its size.
  const reached = ink.acts === 'paint' && !layer.projection && paper && intersection(painted, paper)
  const larger = reached ? layerWithRoom(layer, moved(reached, -layer.left, -layer.top)) : layer
  // If the grown raster would pass the limit, the stroke is painted into the old size and cut at
  // its edges. From here on `target` gives the position, since growing can move the layer's
  // corner.
  const target = larger.raster.width * larger.raster.height <= MAX_PIXELS ? larger : layer
  const box = partUnder(painted, target, target.projection)
  if (!box) return layer
  const inkOf = inkOver(coverage, selection, ink, target, target.projection)
  const raster = yield* inkRaster(target.raster, box, inkOf, (data, covered) => inkPixels(data, covered, ink))
  // Painted pixels can no longer be drawn anew from a text or a page.
  return raster === target.raster ? layer : { ...target, raster, drawnFrom: null }
}

/**
 * Does the same for a mask, which lies relative to its layer's raster. The mask is not enlarged:
 * ink beyond its raster is dropped.
 */
function* maskedBy(
  layer: Layer,
  painted: Box,
  coverage: Coverage,
  ink: StrokeInk,
  selection: Mask | null,
): Generator<void, Layer> {
  const { mask } = layer
  if (!mask) return layer
  // A group has no place of its own, so its mask lies directly in document coordinates.
  const own: Pick<PixelLayer, 'left' | 'top' | 'projection'> =
    layer.kind === 'pixels' ? layer : { left: 0, top: 0, projection: null }
  const box = partUnder(painted, own, own.projection)
  if (!box) return layer
  const inkOfLayer = inkOver(coverage, selection, ink, own, own.projection)
  // `inkRaster` asks in the mask's coordinates, while `inkOfLayer` expects the layer's.
  const inkOf: InkOf = (part) => inkOfLayer(moved(part, mask.left, mask.top))
  // In an inverted mask low values show, so showing there must lower them and hiding must raise
  // them.
  const adds = (ink.acts === 'show') !== mask.inverted
  const inMask = moved(box, -mask.left, -mask.top)
  const raster = yield* inkRaster(mask.raster, inMask, inkOf, (data, covered) => inkMask(data, covered, adds))
  return raster === mask.raster ? layer : ({ ...layer, mask: { ...mask, raster } } as Layer)
}

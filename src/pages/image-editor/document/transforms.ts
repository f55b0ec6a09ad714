import { contentBounds } from './bounds.ts'
import {
  boxAround,
  combined,
  cornersOf,
  IDENTITY,
  type Point,
  project,
  translation,
  union,
  wholeShift,
  type Box,
} from './geometry.ts'
import { withMovedMasks } from './layers.ts'
import type { Layer, PixelLayer, Projection } from './types.ts'

export type Quad = readonly [Point, Point, Point, Point]

/** A layer's pixels to the document's. */
export const layerToDocument = ({ left, top, projection }: PixelLayer): Projection =>
  combined(translation(left, top), projection ?? IDENTITY)

/** The corners of what a layer shows, clockwise from its own upper left. Null when it is empty. */
export function quadOfLayer(layer: Layer): Quad | null {
  if (layer.kind === 'pixels') {
    const box = contentBounds(layer.raster)
    const toDocument = layerToDocument(layer)
    return box && (cornersOf(box).map((corner) => project(toDocument, corner)) as unknown as Quad)
  }
  const box = layer.layers.reduce<Box | null>((sum, inner) => {
    const quad = quadOfLayer(inner)
    return union(sum, quad && boxAround(quad))
  }, null)
  return box && cornersOf(box)
}

/** Moves, turns or bends a layer by a projection of the document. Its pixels stay as they are. */
export function transformedLayer(layer: Layer, change: Projection): Layer {
  if (layer.kind === 'group') {
    const shift = wholeShift(change)
    const next = { ...layer, layers: layer.layers.map((inner) => transformedLayer(inner, change)) }
    return shift ? withMovedMasks(next, shift.x, shift.y) : Object.freeze(next)
  }
  const whole = combined(change, layerToDocument(layer))
  const shift = wholeShift(whole)
  if (shift) return Object.freeze({ ...layer, left: shift.x, top: shift.y, projection: null })
  const { left, top } = layer
  return Object.freeze({ ...layer, projection: scaledToOne(combined(translation(-left, -top), whole)) })
}

/** The same projection with its last number 1, as long as it is not 0. */
function scaledToOne(projection: Projection): Projection {
  const last = projection[8]
  return last === 0 || last === 1 ? projection : (projection.map((entry) => entry / last) as unknown as Projection)
}

/** A mask of a group has no projection of its own: it can be moved, not turned. */
export const canOnlyMove = (layer: Layer): boolean =>
  layer.kind === 'group' &&
  (layer.mask !== null || layer.adjustments.some(({ mask }) => mask) || layer.layers.some(canOnlyMove))

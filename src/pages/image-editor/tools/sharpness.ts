// Texts and pages are drawn from settings: after they were scaled, they can be drawn anew with as many pixels as they show.

import { MAX_PIXELS, MAX_SIDE } from '#shared/extensions/editor/parameters/rules.ts'
import { combined, project, scaling } from '../document/geometry.ts'
import { layerToDocument } from '../document/transforms.ts'
import type { PixelLayer, Size } from '../document/types.ts'

const TOLERANCE = 0.01

/** How many of the document's pixels stand for one of the layer's, in its middle. */
function scaleOf(layer: PixelLayer): number {
  const { raster } = layer
  const toDocument = layerToDocument(layer)
  const middle = { x: raster.width / 2, y: raster.height / 2 }
  const at = project(toDocument, middle)
  const right = project(toDocument, { ...middle, x: middle.x + 1 })
  const below = project(toDocument, { ...middle, y: middle.y + 1 })
  return Math.sqrt(Math.abs((right.x - at.x) * (below.y - at.y) - (right.y - at.y) * (below.x - at.x)))
}

/** By what factor the layer should be drawn larger or smaller. Null when it is right as it is. */
export function sharperBy(layer: PixelLayer): number | null {
  const { width, height } = layer.raster
  const most = Math.min(MAX_SIDE / Math.max(width, height), Math.sqrt(MAX_PIXELS / (width * height)))
  const factor = Math.min(scaleOf(layer), most)
  return layer.projection && Math.abs(factor - 1) > TOLERANCE ? factor : null
}

/** The layer's shape for pixels that are so many times as dense. */
export const withDensity = <Kind extends PixelLayer>(layer: Kind, { width, height }: Size): Kind =>
  Object.freeze({
    ...layer,
    projection: layer.projection && combined(layer.projection, scaling(1 / width, 1 / height)),
  })

/** A layer that is neither turned nor scaled any more lies on whole pixels again, where it is sharp. */
export function settled<Kind extends PixelLayer>(layer: Kind): Kind {
  const [a, b, x, c, d, y, e, f] = layerToDocument(layer)
  const size = Math.max(layer.raster.width, layer.raster.height)
  const isStraight = [a - 1, b, c, d - 1].every((entry) => Math.abs(entry) * size < 0.75) && e === 0 && f === 0
  return isStraight ? Object.freeze({ ...layer, left: Math.round(x), top: Math.round(y), projection: null }) : layer
}

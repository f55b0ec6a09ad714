// Layers in perspective. While one is dragged the browser bends it roughly; once it rests, the loop that computes the
// saved picture draws it at the screen's size.

import { bandsOf } from '#shared/extensions/editor/pixels/loop.ts'
import { maskLoop } from '#shared/extensions/editor/pixels/mask.ts'
import { warpLoop } from '#shared/extensions/editor/pixels/warp.ts'
import { clamp } from '#shared/kit/values.ts'
import { combined, isAffine, scaling, translation } from '../document/geometry.ts'
import { boundsOfPixels } from '../document/layers.ts'
import { emptyRaster, writingRaster } from '../document/raster.ts'
import type { PixelLayer, Place, Raster } from '../document/types.ts'
import { createLatest } from './latest.ts'
import { inTurnsWhile, reducedLayer, reducedMask } from './looks.ts'

const REST_MS = 200
const MOST_PIXELS = 6_000_000

/** Placed from the layer's own place, each pixel for `factor` of the document's. */
export interface Shape extends Place {
  readonly raster: Raster
  readonly factor: number
}

interface Known {
  readonly from: readonly unknown[]
  shape: Shape | null
  readonly timer: ReturnType<typeof setTimeout>
}

export interface Shapes {
  /** Null while it is still being drawn, and for a layer that needs none. */
  readonly shapeOf: (layer: PixelLayer, scale: number) => Shape | null
  readonly dispose: () => void
}

export function createShapes(invalidate: () => void): Shapes {
  const shapes = createLatest<Known>(24, ({ timer }) => clearTimeout(timer))

  async function draw(layer: PixelLayer, level: number, known: Known): Promise<void> {
    const finished = inTurnsWhile(() => shapes.get(layer.id) === known)
    const factor = 2 ** level
    let pixels = await reducedLayer(layer, level, finished)
    if (pixels && layer.mask?.enabled) {
      const data = reducedMask(layer.mask, layer.raster, pixels, level)
      pixels = await finished(bandsOf(maskLoop(pixels, { ...pixels, data }, { inverted: false })))
    }
    if (!pixels) return
    const { x, y, width, height } = boundsOfPixels(layer.raster, { left: 0, top: 0, projection: layer.projection })
    const projection = combined(
      scaling(1 / factor, 1 / factor),
      translation(-x, -y),
      layer.projection!,
      scaling(factor, factor),
    )
    const size = { width: Math.ceil(width / factor), height: Math.ceil(height / factor) }
    const warped = await finished(bandsOf(warpLoop(pixels, { ...size, projection })))
    const raster = warped && (await finished(writingRaster(emptyRaster(warped), { left: 0, top: 0 }, warped)))
    if (!raster) return
    known.shape = { raster, factor, left: x, top: y }
    invalidate()
  }

  return Object.freeze<Shapes>({
    shapeOf(layer, scale) {
      const { id, raster, projection, adjustments, mask } = layer
      if (!projection || isAffine(projection)) return null
      const { width, height } = boundsOfPixels(raster, layer)
      const least = Math.ceil(Math.log2(Math.sqrt((width * height) / MOST_PIXELS)))
      const level = clamp(Math.floor(Math.log2(1 / scale) + 0.01), Math.max(0, least), 8)
      const from = [raster, projection, adjustments, mask, level]
      const before = shapes.get(id)
      if (before?.from.every((each, index) => each === from[index])) return before.shape
      clearTimeout(before?.timer)
      const known: Known = { from, shape: null, timer: setTimeout(() => void draw(layer, level, known), REST_MS) }
      shapes.set(id, known)
      // Another zoom needs another sharpness, but the old shape is still the right one.
      const isZoomed = before?.from.slice(0, -1).every((each, index) => each === from[index])
      if (isZoomed) known.shape = before!.shape
      return known.shape
    },
    dispose: shapes.clear,
  })
}

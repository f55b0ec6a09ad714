// What reaches beyond a layer's own pixels: shadows, and adjustments that spread light or colour.

import { MAX_PIXELS, MAX_SIDE } from '#shared/extensions/editor/parameters/rules.ts'
import type { ShadowParameters } from '#shared/extensions/editor/parameters/types.ts'
import { contentBounds } from './bounds.ts'
import { type Box, cornersOf, union } from './geometry.ts'
import { boundsOfLayer, layerWithRoom } from './layers.ts'
import { readRaster } from './raster.ts'
import type { Layer, LayerAdjustment, LayerGroup, PixelLayer, Raster, Size } from './types.ts'

const SHADOW_REACH = 3

export const isAllowed = ({ width, height }: Size): boolean =>
  Math.max(width, height) <= MAX_SIDE && width * height <= MAX_PIXELS

/** Where the shadow of what lies in `part` may fall. */
export function shadowBox(part: Box, { mode, offsetX, offsetY, blur, stretch }: ShadowParameters): Box {
  const reach = Math.ceil(blur * SHADOW_REACH) + 2
  const height = mode === 'floor' ? Math.ceil(part.height * stretch) : part.height
  const y = mode === 'floor' ? part.y + part.height - height : part.y
  return {
    x: Math.floor(part.x + offsetX) - reach,
    y: Math.floor(y + offsetY) - reach,
    width: part.width + reach * 2 + 1,
    height: height + reach * 2 + 1,
  }
}

function reachOf({ adjustment, enabled }: LayerAdjustment): number {
  if (!enabled) return 0
  if (adjustment.kind === 'glow') return Math.ceil(adjustment.parameters.radius * 1.5)
  return adjustment.kind === 'motionBlur' ? Math.ceil(adjustment.parameters.distance) : 0
}

const reachOfAll = (adjustments: readonly LayerAdjustment[]): number =>
  adjustments.reduce((sum, each) => sum + reachOf(each), 0)

const grown = ({ x, y, width, height }: Box, by: number): Box => ({
  x: x - by,
  y: y - by,
  width: width + by * 2,
  height: height + by * 2,
})

/** A photograph ends at its frame; its edges must not fade. */
function isFilled(raster: Raster, { x, y, width, height }: Box): boolean {
  const corners = cornersOf({ x, y, width: width - 1, height: height - 1 })
  return corners.every((corner) => readRaster(raster, { ...corner, width: 1, height: 1 }).data[3] === 255)
}

/** They take their measure from the layer's frame, which therefore stays. */
const isFramed = ({ adjustment, enabled }: LayerAdjustment): boolean =>
  enabled && (adjustment.kind === 'lens' || adjustment.kind === 'toneGradient')

const spread = new WeakMap<PixelLayer, PixelLayer>()
/** A layer that is dragged is a new one with every move, but its pixels are the same: so must be the larger ones. */
const rasters = new WeakMap<Raster, { readonly place: string; readonly raster: Raster }>()

/**
 * The layer as it is drawn: with room for what its adjustments spread around a figure, a text or a drawing. The document's
 * own layer stays as small as its content. The same layer always gives the same one.
 */
export function withRoomForSpread(layer: PixelLayer): PixelLayer {
  if (reachOfAll(layer.adjustments) === 0) return layer
  let known = spread.get(layer)
  if (!known) spread.set(layer, (known = grownForSpread(layer)))
  return known
}

function grownForSpread(layer: PixelLayer): PixelLayer {
  const content = layer.adjustments.some(isFramed) ? null : contentBounds(layer.raster)
  if (!content || isFilled(layer.raster, content)) return layer
  const next = layerWithRoom(layer, grown(content, reachOfAll(layer.adjustments)))
  if (!isAllowed(next.raster)) return layer
  const place = [next.left - layer.left, next.top - layer.top, next.raster.width, next.raster.height].join()
  const known = rasters.get(layer.raster)
  if (known?.place === place) return { ...next, raster: known.raster }
  rasters.set(layer.raster, { place, raster: next.raster })
  return next
}

function boxWithShadows(layer: Layer): Box | null {
  if (layer.kind === 'group') {
    return layer.layers.reduce<Box | null>((box, inner) => union(box, boxWithShadows(inner)), null)
  }
  const own = boundsOfLayer(withRoomForSpread(layer))!
  return layer.shadow ? union(own, shadowBox(own, layer.shadow.parameters)) : own
}

/** What the adjustments of a group work on. */
export function boxOfGroup(group: LayerGroup): Box | null {
  const box = boxWithShadows(group)
  const reach = reachOfAll(group.adjustments)
  if (!box || reach === 0) return box
  const fillsFrame = group.layers.some((layer) => {
    if (layer.kind === 'group' || !layer.visible || layer.mask || layer.projection || layer.opacity < 1) return false
    const own = boundsOfLayer(layer)!
    const isWhole = own.x <= box.x && own.y <= box.y && own.width >= box.width && own.height >= box.height
    return isWhole && isFilled(layer.raster, { x: 0, y: 0, width: own.width, height: own.height })
  })
  return fillsFrame ? box : grown(box, reach)
}

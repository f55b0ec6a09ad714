import { combined, translation } from '../../document/geometry.ts'
import { pixelLayer, withMovedMasks } from '../../document/layers.ts'
import { emptyRaster } from '../../document/raster.ts'
import type { Layer, PixelLayer, Place, Raster, TextSettings } from '../../document/types.ts'
import { layoutText, marginOf } from './draw-text.ts'

export type TextLayer = PixelLayer & { readonly drawnFrom: TextSettings }

export const isText = (layer: Layer | null): layer is TextLayer =>
  layer?.kind === 'pixels' && layer.drawnFrom?.kind === 'text'

const MAX_NAME = 24
export const nameOfText = (text: string): string => text.trim().split('\n')[0]!.slice(0, MAX_NAME) || '文字'

/** The point of the first line that stays where it is when a text grows, in the layer's pixels. */
function anchorOf(align: TextSettings['align'], size: number, width: number) {
  const margin = marginOf(size)
  return { x: { left: margin, center: width / 2, right: width - margin }[align], y: margin }
}

/** A text that is about to be typed at a point of the document. */
export function newTextLayer(settings: TextSettings, { left, top }: Place): TextLayer {
  const { width, height } = layoutText(settings)
  const anchor = anchorOf(settings.align, settings.size, width)
  const place = { left: Math.round(left - anchor.x), top: Math.round(top - anchor.y - settings.size / 2) }
  return Object.freeze({ ...pixelLayer('文字', emptyRaster({ width, height }), place), drawnFrom: settings })
}

/**
 * The layer with another text, whose first line stays in its place. `density` tells how many times as many pixels the new
 * one has for the same letters; the layer's projection then already counts in them.
 */
export function withText(layer: TextLayer, settings: TextSettings, raster: Raster, density = 1): TextLayer {
  const { projection, drawnFrom, name } = layer
  const old = anchorOf(settings.align, drawnFrom.size, layer.raster.width)
  const next = anchorOf(settings.align, settings.size, raster.width)
  const x = Math.round(old.x * density - next.x)
  const y = Math.round(old.y * density - next.y)
  const moved = projection
    ? { ...layer, projection: combined(projection, translation(x, y)) }
    : { ...layer, left: layer.left + x, top: layer.top + y }
  const isNamedByText = name === nameOfText(drawnFrom.text)
  return withMovedMasks(
    { ...moved, raster, drawnFrom: settings, name: isNamedByText ? nameOfText(settings.text) : name },
    -x,
    -y,
  )
}

// Draws layers for the screen: from copies of the view's size, with the browser's own blend modes. The exact picture is
// made by `exact.ts`.

import type { BlendMode } from '#shared/extensions/editor/parameters/blend-modes.ts'
import type { ShadowParameters } from '#shared/extensions/editor/parameters/types.ts'
import {
  type Box,
  boxAround,
  combined,
  cornersOf,
  intersection,
  inverted,
  isAffine,
  type Point,
  project,
  scaling,
  translation,
} from '../document/geometry.ts'
import type { Layer, Mask, PixelLayer, Projection, Raster } from '../document/types.ts'
import type { Scratch, ScratchPool } from './scratch.ts'
import type { PixelChange, TilePictures } from './tile-pictures.ts'
import { drawTiles, type FrameTime, type Placement } from './tiles.ts'

/** Paint that is still to be worked into a layer, on a canvas of the stage's size. */
export interface LiveStroke {
  readonly layerId: string
  /** What it changes: paint on pixels, or a mask's value up to 255 or down to 0. */
  readonly acts: 'paint' | 'erase' | 'show' | 'hide'
  readonly opacity: number
  readonly canvas: OffscreenCanvas
}

/** What is drawn of a layer's pixels: they themselves, or an adjusted copy, each pixel for `factor` of the layer's. */
export interface Look {
  readonly raster: Raster
  readonly factor: number
  readonly change?: PixelChange
}

export interface PainterNeeds {
  readonly pictures: TilePictures
  readonly scratches: ScratchPool
  /** `scale`: canvas pixels for one of the layer's. */
  readonly lookOf: (layer: PixelLayer, scale: number) => Look
}

export interface PaintedFrame {
  /** The document's origin. */
  readonly origin: Placement
  readonly clip: Box
  readonly strokes: readonly LiveStroke[]
  readonly time: FrameTime
}

export type PaintContext = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

export interface Painter {
  readonly paint: (context: PaintContext, layers: readonly Layer[], frame: PaintedFrame) => void
}

const MAX_SURFACE = 4096
const MESH = 16

const shifted = ({ x, y, scale }: Placement, left: number, top: number): Placement => ({
  x: x + left * scale,
  y: y + top * scale,
  scale,
})

const isMasked = ({ mask }: Layer): boolean => mask?.enabled === true

/** A group that shines through is drawn right among the layers around it, as long as nothing holds it together. */
export const isDissolved = (layer: Layer): boolean =>
  layer.kind === 'group' && layer.blend === 'pass-through' && layer.opacity === 1 && !isMasked(layer) && !layer.clipping

export const blendOf = ({ blend }: Layer): BlendMode => (blend === 'pass-through' ? 'source-over' : blend)

/** Each layer with those that clip to it. One at the bottom has nothing to clip to. */
export function clippingRuns(layers: readonly Layer[]): readonly { base: Layer; clipped: readonly Layer[] }[] {
  const runs: { base: Layer; clipped: Layer[] }[] = []
  for (const layer of layers) {
    if (layer.clipping && runs.length > 0) runs.at(-1)!.clipped.push(layer)
    else runs.push({ base: layer, clipped: [] })
  }
  return runs
}

export function createPainter({ pictures, scratches, lookOf }: PainterNeeds): Painter {
  function compose(context: PaintContext, from: Scratch, { clip }: PaintedFrame, layer: Layer, mode?: BlendMode): void {
    context.save()
    context.globalAlpha = layer.opacity
    context.globalCompositeOperation = mode ?? blendOf(layer)
    copy(context, from, clip)
    context.restore()
  }

  function copy(context: PaintContext, { canvas }: Scratch, { x, y, width, height }: Box): void {
    context.drawImage(canvas, x, y, width, height, x, y, width, height)
  }

  /** Leaves of the canvas what the mask lets through. */
  function maskOut(target: Scratch, layer: Layer, mask: Mask, at: Placement, frame: PaintedFrame): void {
    const { clip, time } = frame
    scratches.with(clip, (scratch) => {
      const { context } = scratch
      const { raster, left, top, outside } = mask
      const place = shifted(at, left, top)
      if (outside > 0) {
        context.fillStyle = `rgb(0 0 0 / ${outside / 255})`
        context.fillRect(clip.x, clip.y, clip.width, clip.height)
        const [x, y] = [Math.round(place.x), Math.round(place.y)]
        const right = Math.round(place.x + raster.width * place.scale)
        const bottom = Math.round(place.y + raster.height * place.scale)
        context.clearRect(x, y, right - x, bottom - y)
      }
      drawTiles(context, pictures, raster, place, clip, time)
      for (const { layerId, acts, opacity, canvas } of frame.strokes) {
        if (layerId !== layer.id || acts === 'paint' || acts === 'erase') continue
        context.globalAlpha = opacity
        context.globalCompositeOperation = (acts === 'show') === !mask.inverted ? 'source-over' : 'destination-out'
        copy(context, { canvas, context }, clip)
      }
      target.context.save()
      target.context.globalCompositeOperation = mask.inverted ? 'destination-out' : 'destination-in'
      copy(target.context, scratch, clip)
      target.context.restore()
    })
  }

  function addStrokes({ context }: Scratch, layer: Layer, { strokes, clip }: PaintedFrame): void {
    for (const { layerId, acts, opacity, canvas } of strokes) {
      if (layerId !== layer.id || acts === 'show' || acts === 'hide') continue
      context.save()
      context.globalAlpha = opacity
      context.globalCompositeOperation = acts === 'paint' ? 'source-over' : 'destination-out'
      copy(context, { canvas, context }, clip)
      context.restore()
    }
  }

  function drawPixels(context: PaintContext, layer: PixelLayer, at: Placement, { clip, time }: PaintedFrame): void {
    const { raster, factor, change } = lookOf(layer, at.scale)
    drawTiles(context, pictures, raster, { ...at, scale: at.scale * factor }, clip, time, change)
  }

  /** A projected layer is put together flat, then drawn in its shape. */
  function drawProjected(context: PaintContext, layer: PixelLayer, projection: Projection, frame: PaintedFrame): void {
    const { scale } = frame.origin
    const place = shifted(frame.origin, layer.left, layer.top)
    const toCanvas = combined(translation(place.x, place.y), scaling(scale, scale), projection)
    const part = seenPart(layer.raster, toCanvas, frame.clip)
    if (!part) return
    const density = Math.min(densityOf(toCanvas, part), MAX_SURFACE / part.width, MAX_SURFACE / part.height)
    const flat = { x: -part.x * density, y: -part.y * density, scale: density }
    const clip = { x: 0, y: 0, width: Math.ceil(part.width * density), height: Math.ceil(part.height * density) }
    scratches.with(clip, (surface) => {
      const surfaceFrame = { ...frame, clip, strokes: [] }
      drawPixels(surface.context, layer, flat, surfaceFrame)
      if (layer.mask?.enabled) maskOut(surface, layer, layer.mask, flat, surfaceFrame)
      const fromSurface = combined(toCanvas, translation(part.x, part.y), scaling(1 / density, 1 / density))
      drawSurface(context, surface.canvas, clip, fromSurface)
    })
  }

  /** A layer's own pixels with all that shapes them, but without its opacity and blend mode. */
  function drawContent(scratch: Scratch, layer: Layer, frame: PaintedFrame): void {
    if (layer.kind === 'group') {
      paint(scratch.context, layer.layers, frame)
      if (layer.mask) maskOut(scratch, layer, layer.mask, frame.origin, frame)
      return
    }
    const at = shifted(frame.origin, layer.left, layer.top)
    if (layer.projection) drawProjected(scratch.context, layer, layer.projection, frame)
    else drawPixels(scratch.context, layer, at, frame)
    addStrokes(scratch, layer, frame)
    if (layer.mask?.enabled && !layer.projection) maskOut(scratch, layer, layer.mask, at, frame)
  }

  /** A shadow whose pixels are not there yet is cast by the browser, from the layer as it is now. */
  function castShadow(context: PaintContext, layer: PixelLayer, shadow: ShadowParameters, frame: PaintedFrame): void {
    const { origin, clip } = frame
    const blur = (shadow.blur / 2) * origin.scale
    const reach = Math.ceil(blur * 3)
    const [x, y] = [Math.round(shadow.offsetX * origin.scale), Math.round(shadow.offsetY * origin.scale)]
    const source = { x: clip.x - x - reach, y: clip.y - y - reach }
    const size = { x: 0, y: 0, width: clip.width + reach * 2, height: clip.height + reach * 2 }
    const moved = { ...origin, x: origin.x - source.x, y: origin.y - source.y }
    scratches.with(size, (scratch) => {
      drawContent(scratch, layer, { ...frame, origin: moved, clip: size, strokes: [] })
      scratch.context.globalCompositeOperation = 'source-in'
      scratch.context.fillStyle = shadow.color
      scratch.context.fillRect(0, 0, size.width, size.height)
      context.save()
      context.globalAlpha = layer.opacity * shadow.opacity
      context.filter = blur > 0 ? `blur(${blur}px)` : 'none'
      const { width, height } = size
      context.drawImage(scratch.canvas, 0, 0, width, height, source.x + x, source.y + y, width, height)
      context.restore()
    })
  }

  function drawShadow(context: PaintContext, layer: PixelLayer, frame: PaintedFrame): void {
    const { shadow } = layer
    if (!shadow) return
    if (!shadow.drawn) return castShadow(context, layer, shadow.parameters, frame)
    const { raster, left, top } = shadow.drawn
    context.save()
    context.globalAlpha = layer.opacity
    drawTiles(
      context,
      pictures,
      raster,
      shifted(frame.origin, layer.left + left, layer.top + top),
      frame.clip,
      frame.time,
    )
    context.restore()
  }

  function paintLayer(context: PaintContext, layer: Layer, frame: PaintedFrame): void {
    if (isDissolved(layer) && layer.kind === 'group') return paint(context, layer.layers, frame)
    if (layer.kind === 'pixels') drawShadow(context, layer, frame)
    const isPlain =
      layer.kind === 'pixels' &&
      !layer.projection &&
      !isMasked(layer) &&
      frame.strokes.every((stroke) => stroke.layerId !== layer.id)
    if (!isPlain) {
      scratches.with(frame.clip, (scratch) => {
        drawContent(scratch, layer, frame)
        compose(context, scratch, frame, layer)
      })
      return
    }
    context.save()
    context.globalAlpha = layer.opacity
    context.globalCompositeOperation = blendOf(layer)
    drawPixels(context, layer, shifted(frame.origin, layer.left, layer.top), frame)
    context.restore()
  }

  function paintClipped(context: PaintContext, base: Layer, clipped: readonly Layer[], frame: PaintedFrame): void {
    if (base.kind === 'pixels') drawShadow(context, base, frame)
    scratches.with(frame.clip, (below) => {
      drawContent(below, base, frame)
      for (const layer of clipped) {
        scratches.with(frame.clip, (above) => {
          drawContent(above, layer, frame)
          if (blendOf(layer) === 'source-over') {
            below.context.save()
            below.context.globalAlpha = layer.opacity
            below.context.globalCompositeOperation = 'source-atop'
            copy(below.context, above, frame.clip)
            below.context.restore()
            return
          }
          above.context.save()
          above.context.globalCompositeOperation = 'destination-in'
          copy(above.context, below, frame.clip)
          above.context.restore()
          compose(below.context, above, frame, layer)
        })
      }
      compose(context, below, frame, base)
    })
  }

  function paint(context: PaintContext, layers: readonly Layer[], frame: PaintedFrame): void {
    for (const { base, clipped } of clippingRuns(layers)) {
      if (!base.visible) continue
      const seen = clipped.filter((layer) => layer.visible)
      if (seen.length > 0) paintClipped(context, base, seen, frame)
      else paintLayer(context, base, frame)
    }
  }

  return Object.freeze<Painter>({ paint })
}

/** The part of the raster that may be seen in the clip. */
function seenPart({ width, height }: Raster, toCanvas: Projection, clip: Box): Box | null {
  const whole = { x: 0, y: 0, width, height }
  const back = inverted(toCanvas)
  if (!back) return null
  const drawn = boxAround(cornersOf(whole).map((corner) => project(toCanvas, corner)))
  if (!intersection(drawn, clip)) return null
  // Under a perspective the corners of the clip may lie beyond the horizon.
  if (!isAffine(toCanvas)) return whole
  const { x, y, width: columns, height: rows } = boxAround(cornersOf(clip).map((corner) => project(back, corner)))
  return intersection(whole, { x: x - 2, y: y - 2, width: columns + 4, height: rows + 4 })
}

/** Canvas pixels for one of the raster's, where it is drawn largest. */
function densityOf(toCanvas: Projection, part: Box): number {
  const corners = cornersOf(part).map((corner) => project(toCanvas, corner))
  const side = (from: Point, to: Point) => Math.hypot(to.x - from.x, to.y - from.y)
  const [a, b, c, d] = corners as [Point, Point, Point, Point]
  return Math.max(side(a, b) / part.width, side(d, c) / part.width, side(a, d) / part.height, side(b, c) / part.height)
}

/** A perspective is drawn in small pieces, each with the straight mapping that fits it best. */
function drawSurface(context: PaintContext, surface: OffscreenCanvas, size: Box, toCanvas: Projection): void {
  context.save()
  context.imageSmoothingEnabled = true
  const pieces = isAffine(toCanvas) ? 1 : MESH
  const [width, height] = [size.width / pieces, size.height / pieces]
  for (let row = 0; row < pieces; row++) {
    for (let column = 0; column < pieces; column++) {
      const box = { x: column * width, y: row * height, width, height }
      const [a, b, c, d] = cornersOf(box).map((corner) => project(toCanvas, corner)) as [Point, Point, Point, Point]
      context.save()
      if (pieces > 1) {
        context.beginPath()
        // Half a pixel over the edge, so that no line shows between the pieces.
        const middle = { x: (a.x + b.x + c.x + d.x) / 4, y: (a.y + b.y + c.y + d.y) / 4 }
        for (const corner of [a, b, c, d]) {
          const [dx, dy] = [corner.x - middle.x, corner.y - middle.y]
          const grown = 1 + 0.6 / Math.max(0.6, Math.hypot(dx, dy))
          context.lineTo(middle.x + dx * grown, middle.y + dy * grown)
        }
        context.clip()
      }
      const across = { x: (b.x - a.x + c.x - d.x) / 2 / width, y: (b.y - a.y + c.y - d.y) / 2 / width }
      const down = { x: (d.x - a.x + c.x - b.x) / 2 / height, y: (d.y - a.y + c.y - b.y) / 2 / height }
      const x = (a.x + b.x + c.x + d.x) / 4 - (across.x * width + down.x * height) / 2
      const y = (a.y + b.y + c.y + d.y) / 4 - (across.y * width + down.y * height) / 2
      context.transform(across.x, across.y, down.x, down.y, x, y)
      // Two pixels of the neighbours, for smooth edges inside the clip.
      const margin = pieces > 1 ? 2 : 0
      const from = { x: Math.max(0, box.x - margin), y: Math.max(0, box.y - margin) }
      const to = {
        x: Math.min(size.width, box.x + width + margin),
        y: Math.min(size.height, box.y + height + margin),
      }
      const [w, h] = [to.x - from.x, to.y - from.y]
      context.drawImage(surface, from.x, from.y, w, h, from.x - box.x, from.y - box.y, w, h)
      context.restore()
    }
  }
  context.restore()
}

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
import { eachLayer } from '../document/layers.ts'
import { withRoomForSpread } from '../document/spread.ts'
import { quadOfLayer } from '../document/transforms.ts'
import type { Layer, LayerGroup, Mask, PixelLayer, Place, Projection, Raster } from '../document/types.ts'
import { activeAdjustments } from './adjustments.ts'
import type { GroupLooks } from './group-looks.ts'
import type { Shapes } from './shapes.ts'
import type { Scratch, ScratchPool } from './scratch.ts'
import type { PixelChange, TilePictures } from './tile-pictures.ts'
import { drawTiles, type FrameTime, type Placement } from './tiles.ts'

/** Paint that is still to be worked into a layer, on a canvas of the stage's size. */
export interface LiveStroke {
  readonly layerId: string
  /** What it changes: paint on pixels, or a mask's value up to 255 or down to 0. */
  readonly acts: 'paint' | 'erase' | 'show' | 'hide'
  readonly opacity: number
  /**
   * It is copied with equal source and target coordinates, so it fits just those frames whose
   * canvas starts at the stage's corner. Frames on moved surfaces are given no strokes.
   */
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
  readonly shapeOf: Shapes['shapeOf']
  readonly groupLookOf: GroupLooks['lookOf']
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
const MESH = 12

/**
 * `left` and `top` are in the units of the document, x and y in canvas pixels: 40 to the right at
 * scale 0.5 moves x by 20.
 */
const shifted = ({ x, y, scale }: Placement, left: number, top: number): Placement => ({
  x: x + left * scale,
  y: y + top * scale,
  scale,
})

const isMasked = ({ mask }: Layer): boolean => mask?.enabled === true

/** A group that shines through is drawn right among the layers around it, as long as nothing holds it together. */
export const isDissolved = (layer: Layer): boolean =>
  layer.kind === 'group' &&
  layer.blend === 'pass-through' &&
  layer.opacity === 1 &&
  !isMasked(layer) &&
  !layer.clipping &&
  activeAdjustments(layer).length === 0

/**
 * A pass-through group that is not dissolved is put together by itself and then laid down as a
 * normal layer, since a canvas has no such mode.
 */
export const blendOf = ({ blend }: Layer): BlendMode => (blend === 'pass-through' ? 'source-over' : blend)

const asDrawn = (layer: Layer): Layer => (layer.kind === 'pixels' ? withRoomForSpread(layer) : layer)

/** Each layer with those that clip to it. One at the bottom has nothing to clip to. */
export function clippingRuns(layers: readonly Layer[]): readonly { base: Layer; clipped: readonly Layer[] }[] {
  // Goes from the bottom up: A, B clipping, C clipping, D becomes A with B and C, then D alone.
  const runs: { base: Layer; clipped: Layer[] }[] = []
  for (const layer of layers) {
    if (layer.clipping && runs.length > 0) runs.at(-1)!.clipped.push(layer)
    else runs.push({ base: layer, clipped: [] })
  }
  return runs
}

/**
 * `paint` sorts layers into runs and hands them to `paintLayer` or `paintClipped`. Where a scratch
 * canvas is needed, `drawContent` fills it and `compose` lays it down with opacity and blend mode.
 * Groups lead back into `paint`, so nesting takes the same path.
 */
export function createPainter({ pictures, scratches, lookOf, shapeOf, groupLookOf }: PainterNeeds): Painter {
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
    // The scratch holds the mask as alpha, since the composite modes that apply it look at the
    // source's alpha alone.
    scratches.with(clip, (scratch) => {
      const { context } = scratch
      const { raster, left, top, outside } = mask
      const place = shifted(at, left, top)
      // Beyond its raster the mask has the value `outside`; 128 becomes alpha 0.5. The raster's
      // own area is cleared again, with rounded edges, or its tiles would be added on top of that
      // value.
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
        // The scratch holds the mask's stored values, so under an inverted mask showing means
        // lowering them, and hiding means raising them.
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
    // A reduced copy is drawn larger by its factor: one made at factor 4 and seen at scale 0.25 is
    // drawn at scale 1.
    drawTiles(context, pictures, raster, { ...at, scale: at.scale * factor }, clip, time, change)
  }

  /** A projected layer is put together flat, then drawn in its shape. */
  function drawProjected(context: PaintContext, layer: PixelLayer, projection: Projection, frame: PaintedFrame): void {
    const { scale } = frame.origin
    const place = shifted(frame.origin, layer.left, layer.top)
    // A finished shape is drawn as it is. Otherwise the seen part is put together flat, mask
    // included, and then bent into place. `drawContent` leaves the mask of projected layers to
    // this step.
    const shape = shapeOf(layer, scale)
    if (shape) {
      const at = { ...shifted(place, shape.left, shape.top), scale: scale * shape.factor }
      drawTiles(context, pictures, shape.raster, at, frame.clip, frame.time)
      return
    }
    // Read from the right: raster pixels go through the projection, are scaled, and are then moved
    // to their place on the canvas.
    const toCanvas = combined(translation(place.x, place.y), scaling(scale, scale), projection)
    const part = seenPart(layer.raster, toCanvas, frame.clip)
    if (!part) return
    // As many surface pixels as the most enlarged edge needs, but within the size limit: a part
    // 8192 wide gets at most 0.5.
    const density = Math.min(densityOf(toCanvas, part), MAX_SURFACE / part.width, MAX_SURFACE / part.height)
    const flat = { x: -part.x * density, y: -part.y * density, scale: density }
    const clip = { x: 0, y: 0, width: Math.ceil(part.width * density), height: Math.ceil(part.height * density) }
    scratches.with(clip, (surface) => {
      const surfaceFrame = { ...frame, clip, strokes: [] }
      drawPixels(surface.context, layer, flat, surfaceFrame)
      if (layer.mask?.enabled) maskOut(surface, layer, layer.mask, flat, surfaceFrame)
      // Undoes the flat placement before projecting: surface pixels are divided by the density and
      // moved by the part's corner, which gives raster pixels again.
      const fromSurface = combined(toCanvas, translation(part.x, part.y), scaling(1 / density, 1 / density))
      drawSurface(context, surface.canvas, clip, fromSurface)
    })
  }

  /** Paint that is still wet lies over the adjusted copy. */
  function drawAdjustedGroup(scratch: Scratch, group: LayerGroup, look: Look & Place, frame: PaintedFrame): void {
    const place = shifted(frame.origin, look.left, look.top)
    const at = { ...place, scale: place.scale * look.factor }
    drawTiles(scratch.context, pictures, look.raster, at, frame.clip, frame.time)
    for (const inner of eachLayer(group.layers)) addStrokes(scratch, inner, frame)
  }

  /** A layer's own pixels with all that shapes them, but without its opacity and blend mode. */
  function drawContent(scratch: Scratch, layer: Layer, frame: PaintedFrame): void {
    if (layer.kind === 'group') {
      const look = groupLookOf(layer, frame.origin.scale)
      if (look) drawAdjustedGroup(scratch, layer, look, frame)
      else paint(scratch.context, layer.layers, frame)
      if (layer.mask) maskOut(scratch, layer, layer.mask, frame.origin, frame)
      return
    }
    const at = shifted(frame.origin, layer.left, layer.top)
    if (layer.projection) drawProjected(scratch.context, layer, layer.projection, frame)
    else drawPixels(scratch.context, layer, at, frame)
    // Strokes come before the mask below, so wet paint on a layer without projection is masked
    // along with the rest.
    addStrokes(scratch, layer, frame)
    if (layer.mask?.enabled && !layer.projection) maskOut(scratch, layer, layer.mask, at, frame)
  }

  /** A shadow whose pixels are not there yet is cast by the browser, from the layer as it is now. */
  function castShadow(context: PaintContext, layer: PixelLayer, shadow: ShadowParameters, frame: PaintedFrame): void {
    const { origin, clip } = frame
    const quad = quadOfLayer(layer)
    if (!quad || shadow.color.toLowerCase() === 'transparent') return
    const box = boxAround(quad)
    // The canvas blur takes a standard deviation, here half of the parameter. A blur of 20 at
    // scale 0.5 gives 5, and a reach of 16: past three deviations hardly anything is left.
    const blur = (shadow.blur / 2) * origin.scale
    const reach = Math.ceil(blur * 3) + 1
    // A shadow on the floor starts at the layer's foot.
    const stretch = shadow.mode === 'floor' ? shadow.stretch : 1
    const foot = origin.y + (box.y + box.height) * origin.scale
    // Stretching about the foot keeps that line in place. With the foot at 300 and a stretch of
    // 0.4, a point at 200 lands at 80 + 180 = 260, before the offset.
    const shift = { x: shadow.offsetX * origin.scale, y: foot * (1 - stretch) + shadow.offsetY * origin.scale }
    // The clip mapped back through shift and stretch, widened by the reach of the blur: the part
    // of the layer whose shadow can fall into the clip. What lies outside the clip may still cast
    // into it.
    const source = {
      x: Math.floor(clip.x - reach - shift.x),
      y: Math.floor((clip.y - reach - shift.y) / stretch),
      width: clip.width + reach * 2 + 1,
      height: Math.ceil((clip.height + reach * 2) / stretch) + 1,
    }
    const content = boxAround(
      quad.map(({ x, y }) => ({ x: origin.x + x * origin.scale, y: origin.y + y * origin.scale })),
    )
    // Cut down to the layer's own box, so the scratch is not larger than needed; no overlap means
    // no shadow in sight.
    const seen = intersection(source, content)
    if (!seen) return
    const size = { x: 0, y: 0, width: seen.width, height: seen.height }
    scratches.with(size, (scratch) => {
      // The scratch starts at the corner of `seen`, so the origin moves by as much. Strokes are
      // left out, as their canvases keep to the stage's coordinates.
      const moved = { ...origin, x: origin.x - seen.x, y: origin.y - seen.y }
      drawContent(scratch, layer, { ...frame, origin: moved, clip: size, strokes: [] })
      // Keeps the alpha of the layer and replaces its colours by that of the shadow.
      scratch.context.globalCompositeOperation = 'source-in'
      scratch.context.fillStyle = shadow.color
      scratch.context.fillRect(0, 0, size.width, size.height)
      context.save()
      context.globalAlpha = layer.opacity * shadow.opacity
      if (blur > 0) context.filter = `blur(${blur}px)`
      const { width, height } = size
      const [left, top] = [seen.x + shift.x, seen.y * stretch + shift.y]
      context.drawImage(scratch.canvas, 0, 0, width, height, left, top, width, height * stretch)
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
    // Drawing straight into the target lets the group's layers blend with what already lies below
    // it.
    if (isDissolved(layer) && layer.kind === 'group') return paint(context, layer.layers, frame)
    if (layer.kind === 'pixels') drawShadow(context, layer, frame)
    // A plain layer goes straight to the target. Masks and strokes need a canvas of their own,
    // since erasing or masking there must not touch the layers below.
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
    // The run is put together with the base at full opacity; opacity and blend mode of the base
    // come last and hold for the clipped layers too. A base at 0.5 halves them as well.
    scratches.with(frame.clip, (below) => {
      drawContent(below, base, frame)
      for (const layer of clipped) {
        scratches.with(frame.clip, (above) => {
          drawContent(above, layer, frame)
          // `source-atop` draws and clips in one step, leaving the alpha of what is below.
          if (blendOf(layer) === 'source-over') {
            below.context.save()
            below.context.globalAlpha = layer.opacity
            below.context.globalCompositeOperation = 'source-atop'
            copy(below.context, above, frame.clip)
            below.context.restore()
            return
          }
          // Other blend modes leave no room for `source-atop`, so the layer is first cut to the
          // alpha of `below` and then blended onto it.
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
    for (const { base, clipped } of clippingRuns(layers.map(asDrawn))) {
      // A hidden base hides the layers clipped to it.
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
  // The clip taken back to raster pixels, with 2 more on each side so that smoothing at the edge
  // finds its neighbours.
  const { x, y, width: columns, height: rows } = boxAround(cornersOf(clip).map((corner) => project(back, corner)))
  return intersection(whole, { x: x - 2, y: y - 2, width: columns + 4, height: rows + 4 })
}

/** Canvas pixels for one of the raster's, where it is drawn largest. */
function densityOf(toCanvas: Projection, part: Box): number {
  const corners = cornersOf(part).map((corner) => project(toCanvas, corner))
  const side = (from: Point, to: Point) => Math.hypot(to.x - from.x, to.y - from.y)
  // The corners run around the box: a to b is the top, b to c the right side, d to c the bottom.
  // The largest ratio wins: a part 100 wide, drawn 50 wide at the top and 200 at the bottom, gives
  // 2 unless the sides ask for more.
  const [a, b, c, d] = corners as [Point, Point, Point, Point]
  return Math.max(side(a, b) / part.width, side(d, c) / part.width, side(a, d) / part.height, side(b, c) / part.height)
}

/** A perspective is drawn in small triangles, each with the straight mapping of its corners. */
function drawSurface(context: PaintContext, surface: OffscreenCanvas, size: Box, toCanvas: Projection): void {
  context.save()
  context.imageSmoothingEnabled = true
  if (isAffine(toCanvas)) {
    const [a, b, c, d, e, f] = toCanvas
    // The projection is stored row by row, while `transform` wants columns, hence the order. The
    // last row has no effect in an affine mapping.
    context.transform(a, d, b, e, c, f)
    context.drawImage(surface, 0, 0, size.width, size.height, 0, 0, size.width, size.height)
  } else {
    const [width, height] = [size.width / MESH, size.height / MESH]
    for (let row = 0; row < MESH; row++) {
      for (let column = 0; column < MESH; column++) {
        const [a, b, c, d] = cornersOf({ x: column * width, y: row * height, width, height })
        drawTriangle(context, surface, size, toCanvas, [a, b, c])
        drawTriangle(context, surface, size, toCanvas, [a, c, d])
      }
    }
  }
  context.restore()
}

type Triangle = readonly [Point, Point, Point]

function drawTriangle(
  context: PaintContext,
  surface: OffscreenCanvas,
  size: Box,
  toCanvas: Projection,
  from: Triangle,
): void {
  const to = from.map((corner) => project(toCanvas, corner)) as unknown as Triangle
  context.save()
  context.beginPath()
  // A little over the edge, so that no line shows between the pieces.
  const middle = { x: (to[0].x + to[1].x + to[2].x) / 3, y: (to[0].y + to[1].y + to[2].y) / 3 }
  for (const corner of to) {
    const [dx, dy] = [corner.x - middle.x, corner.y - middle.y]
    // Moves the corner 0.7 pixels outward: at a distance of 10 the factor is 1.07. The lower bound
    // of 0.7 limits the factor to 2 and avoids a division by zero in tiny triangles.
    const grown = 1 + 0.7 / Math.max(0.7, Math.hypot(dx, dy))
    context.lineTo(middle.x + dx * grown, middle.y + dy * grown)
  }
  // The path is in canvas coordinates, so it has to be made before the transform is set.
  context.clip()
  // From the surface to the unit triangle, then to the canvas. The inverse exists because a mesh
  // cell has an area.
  const [a, b, c, d, e, f] = combined(spanOf(to), inverted(spanOf(from))!)
  context.transform(a, d, b, e, c, f)
  // Draws just the box around the triangle, with 2 pixels to spare for the widened edge and
  // smoothing, and stays within the surface.
  const left = Math.max(0, Math.min(from[0].x, from[1].x, from[2].x) - 2)
  const top = Math.max(0, Math.min(from[0].y, from[1].y, from[2].y) - 2)
  const width = Math.min(size.width, Math.max(from[0].x, from[1].x, from[2].x) + 2) - left
  const height = Math.min(size.height, Math.max(from[0].y, from[1].y, from[2].y) + 2) - top
  context.drawImage(surface, left, top, width, height, left, top, width, height)
  context.restore()
}

/** From the triangle (0, 0), (1, 0), (0, 1) to this one. */
const spanOf = ([a, b, c]: Triangle): Projection => [b.x - a.x, c.x - a.x, a.x, b.y - a.y, c.y - a.y, a.y, 0, 0, 1]

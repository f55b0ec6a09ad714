// The exact picture, as it is saved. Adjustments, projections and shadows are jobs of the application. Layers are merged
// here, a strip at a time, with the loops that its jobs run: sending each of them there and back costs more than the work.

import type { ShadowParameters } from '#shared/extensions/editor/parameters/types.ts'
import { bandsOf, type Pixels, runLoop } from '#shared/extensions/editor/pixels/loop.ts'
import { maskLoop } from '#shared/extensions/editor/pixels/mask.ts'
import { mergeLoop } from '#shared/extensions/editor/pixels/merge.ts'
import { codedError } from '#shared/kit/errors.ts'
import { type Slices, startSlices } from '#shared/kit/slices.ts'
import { contentBounds, filledPart } from '../document/bounds.ts'
import { type Box, combined, intersection, moved, translation, union } from '../document/geometry.ts'
import { boundsOfPixels, withMovedMasks } from '../document/layers.ts'
import { maskValues } from '../document/masks.ts'
import { boxOfGroup, isAllowed, shadowBox, withRoomForSpread } from '../document/spread.ts'
import { emptyRaster, readingRaster, readRaster, tileAt, TILE, writingRaster } from '../document/raster.ts'
import { inTurns } from '../document/turns.ts'
import type { EditorDocument, Layer, LayerGroup, Mask, PixelLayer, Place, Raster } from '../document/types.ts'
import { CANCELED, type EditorPort } from '../frame/port.ts'
import { activeAdjustments, isPointwise } from './adjustments.ts'
import { createLatest } from './latest.ts'
import { blendOf, clippingRuns, isDissolved } from './painter.ts'

/**
 * Results for callers are placed in the document. What `projected` returns, and what is remembered
 * of a pixel layer, counts from the layer's own place instead.
 */
export type PlacedRaster = Place & { readonly raster: Raster }

/**
 * None of these change the layers they are given. A shadow whose `drawn` is null is computed again
 * with each call of `picture` or `merged`, so a caller that draws repeatedly should keep the
 * document from `withShadows`.
 */
export interface Rendering {
  /** A layer by itself: adjusted, masked and projected, without its opacity and blend mode. Null when it is empty. */
  readonly layer: (layer: Layer, signal?: AbortSignal) => Promise<PlacedRaster | null>
  /** What is seen in a part of the document. */
  readonly picture: (document: EditorDocument, box: Box, signal?: AbortSignal) => Promise<Pixels>
  /** Several layers as one, as large as they are. Null when all are empty. */
  readonly merged: (layers: readonly Layer[], signal?: AbortSignal) => Promise<PlacedRaster | null>
  /** The document with the pixels of every shadow that it shows. */
  readonly withShadows: (document: EditorDocument, signal?: AbortSignal) => Promise<EditorDocument>
}

/** A pixel layer after its jobs. Its mask is still to be applied unless the jobs needed it. */
interface Resolved extends PlacedRaster {
  /**
   * Null also after a projection, which has the mask worked into the pixels already. Applying it a
   * second time would thin out soft edges.
   */
  readonly mask: Mask | null
}

/**
 * Limits the memory of a strip and the work done before the next chance to pause or cancel.
 */
const STRIP_PIXELS = 65_536

/**
 * Hands over the whole buffer, so the array must start at its first byte and fill it. A view of a
 * part would send its neighbours along.
 */
const bufferOf = (pixels: Uint8Array): ArrayBuffer => pixels.buffer as ArrayBuffer

/**
 * The memory of past results belongs to one rendering and is shared by all its calls. It goes by
 * layer id, so `layer`, `picture` and `withShadows` profit from each other's jobs.
 */
export function createRendering({ compute }: Pick<EditorPort, 'compute'>): Rendering {
  /** The last results by layer, as long as nothing that they came from has changed. */
  const known = createLatest<{ readonly from: readonly unknown[]; readonly result: Resolved }>()

  // Each adjustment works on the result of the one before, so their order matters. The raster
  // keeps its size throughout, which keeps masks and places valid.
  async function adjusted(layer: Pick<PixelLayer, 'raster' | 'adjustments'>, signal?: AbortSignal): Promise<Raster> {
    let { raster } = layer
    for (const { adjustment, mask } of activeAdjustments(layer)) {
      const whole = { x: 0, y: 0, width: raster.width, height: raster.height }
      // A pointwise adjustment needs only the part that holds something. Others may depend on
      // neighbours or on the frame and get the whole raster.
      const part = isPointwise(adjustment) ? filledPart(raster) : whole
      if (!part) return raster
      // Cut to the same part as the pixels, so that both arrays run in step.
      const limits = mask && bufferOf(maskValues(mask, part))
      const inputs = { pixels: (await read(raster, part, signal)).data.buffer, mask: limits }
      const result = await compute('tone', part, adjustment, inputs, signal)
      raster = await written(emptyRaster(raster), { left: part.x, top: part.y }, result, signal)
    }
    return raster
  }

  /** Of a layer that is too large once it is projected, only what lies in `area` is drawn. */
  async function resolve(given: PixelLayer, area: Box | null, signal?: AbortSignal): Promise<Resolved> {
    // The same layer gives the same enlarged one, and without that the comparison by identity
    // below would never hold. Its `left` and `top` may lie before those of the given layer.
    const layer = withRoomForSpread(given)
    const { left, top, projection, mask } = layer
    const active = activeAdjustments(layer)
    // Without jobs there is nothing worth remembering: the layer's own raster is passed on and its
    // mask left to `mergeStrip`.
    if (active.length === 0 && !projection) return { raster: layer.raster, left, top, mask }
    const whole = projection && boundsOfPixels(layer.raster, layer)
    const clip = whole && !isAllowed(whole) ? area : null
    // The place is left out because the result counts from it, so dragging a layer costs no job.
    // The mask matters only if a projection works it in. A clipped result depends on area and
    // place, which are compared as text because the boxes are new each time.
    const from = [
      layer.raster,
      layer.adjustments,
      projection,
      projection && mask,
      clip && JSON.stringify([clip, left, top]),
    ]
    const old = known.get(layer.id)
    if (old && old.from.every((each, index) => each === from[index])) {
      return { ...old.result, left: old.result.left + left, top: old.result.top + top, mask: projection ? null : mask }
    }
    const raster = await adjusted(layer, signal)
    const result = projection ? await projected({ ...layer, raster }, clip, signal) : { raster, left: 0, top: 0 }
    // Stored without a mask, so that a mask which changes later is taken from the current layer
    // and the jobs need not run again.
    known.set(layer.id, { from, result: { ...result, mask: null } })
    return { raster: result.raster, left: result.left + left, top: result.top + top, mask: projection ? null : mask }
  }

  /** Placed from the layer's own place. */
  async function projected(layer: PixelLayer, clip: Box | null, signal?: AbortSignal): Promise<PlacedRaster> {
    const { raster, mask, projection, left, top } = layer
    const part = filledPart(raster)
    // The job sees only the cut-out part, whose first pixel is at 0, 0. Shifting it back first
    // makes the projection treat it as if it still lay in the full raster.
    const shape = part && combined(projection!, translation(part.x, part.y))
    const drawn = part && boundsOfPixels(part, { left: 0, top: 0, projection: shape })
    // `clip` comes in the document's pixels and is brought to the layer's place, from which
    // `drawn` counts.
    const box = drawn && clip ? intersection(drawn, moved(clip, -left, -top)) : drawn
    // Nothing filled, or nothing within the area: one transparent pixel stands for the layer, so
    // that callers need no case of their own.
    if (!part || !box) return { raster: emptyRaster({ width: 1, height: 1 }), left: 0, top: 0 }
    if (!isAllowed(box)) throw new Error('变换后的图层太大，请先缩小或裁剪。')
    const pixels = await read(raster, part, signal)
    const values = mask?.enabled ? maskValues(mask, part) : null
    // The mask lies on the pixels before they are projected, so it must be applied first. Its
    // values already include inversion, hence `inverted: false`.
    const masked = values && bandsOf(maskLoop(pixels, { ...part, data: values }, { inverted: false }))
    const shown = masked ? await inTurns(masked, signal) : pixels
    const { x, y, width, height } = box
    // Makes the corner of the box the first pixel of the result. A part at 10, 10 doubled in size
    // lands at 20, 20, which this shifts to 0, 0.
    const parameters = { width, height, projection: combined(translation(-x, -y), shape!) }
    const result = await compute('warp', part, parameters, { pixels: bufferOf(shown.data) }, signal)
    return { raster: await written(emptyRaster(result), { left: 0, top: 0 }, result, signal), left: x, top: y }
  }

  /** All that a group holds as one picture, adjusted. Its mask is still to be applied. */
  async function resolveGroup(group: LayerGroup, area: Box | null, signal?: AbortSignal): Promise<Resolved> {
    const whole = boxOfGroup(group)
    // A group that is too large is adjusted only within the area to be seen. `merged` has no such
    // area, so there it ends in the error below.
    const box = whole && (isAllowed(whole) ? whole : area && intersection(whole, area))
    if (whole && !(box && isAllowed(box))) throw new Error('这个组太大，不能整体调整，请先缩小或裁剪。')
    const { x, y } = box ?? { x: 0, y: 0 }
    const from = [group.layers, group.adjustments, JSON.stringify(box)]
    const old = known.get(group.id)
    if (old && old.from.every((each, index) => each === from[index])) return { ...old.result, mask: group.mask }
    // Merged without what lies below the group, so the blend modes inside see only each other.
    const inside = box && (await merged(group.layers, signal))
    let raster = emptyRaster(box ?? { width: 1, height: 1 })
    if (inside) {
      const part = { x: 0, y: 0, width: inside.raster.width, height: inside.raster.height }
      const pixels = await read(inside.raster, part, signal)
      // The merged picture is as small as its content, while the box may have room for a glow.
      // With 45 pixels of room, the content is written at 45, 45.
      raster = await written(raster, { left: inside.left - x, top: inside.top - y }, pixels, signal)
    }
    // The masks of a group count from the document but its raster from the box. A mask at 50 for a
    // box at 50 must therefore move to 0.
    const { adjustments } = withMovedMasks(group, -x, -y)
    const result = { raster: await adjusted({ raster, adjustments }, signal), left: x, top: y }
    known.set(group.id, { from, result: { ...result, mask: null } })
    return { ...result, mask: group.mask }
  }

  // An adjusted group gets one entry and its layers none; any other group gets none, but its
  // layers do. `seenBox` and `mergeStrip` tell the two apart by that. Hidden layers are left out
  // altogether, and no jobs are run for them.
  async function resolveAll(
    layers: readonly Layer[],
    area: Box | null,
    signal?: AbortSignal,
    into = new Map<string, Resolved>(),
  ) {
    for (const layer of layers) {
      if (!layer.visible) continue
      if (layer.kind === 'group' && activeAdjustments(layer).length > 0) {
        into.set(layer.id, await resolveGroup(layer, area, signal))
      } else if (layer.kind === 'group') await resolveAll(layer.layers, area, signal, into)
      else into.set(layer.id, await resolve(layer, area, signal))
    }
    return into
  }

  async function shadowOf(layer: PixelLayer, parameters: ShadowParameters, signal?: AbortSignal) {
    const source = await soleLayer(layer, signal)
    // The foot of a shadow on the floor is the layer's last row that shows anything.
    const part = source && contentBounds(source.raster)
    if (!part) return null
    const whole = shadowBox(part, parameters)
    // If the shadow's box would be too large, the shadow is drawn only as far as the content
    // itself reaches.
    const box = isAllowed(whole) ? whole : part
    const [left, top] = [part.x - box.x, part.y - box.y]
    const size = { width: box.width, height: box.height, left, top, shadow: parameters }
    const pixels = (await read(source!.raster, part, signal)).data.buffer
    const result = await compute('shadow', part, size, { pixels }, signal)
    const raster = await written(emptyRaster(result), { left: 0, top: 0 }, result, signal)
    // Counted from the layer's place, so that the shadow follows when the layer is moved. A layer
    // at 10 with an offset of 50 and no blur has its shadow box at 50 - 2 = 48.
    return { raster, left: source!.left + box.x - layer.left, top: source!.top + box.y - layer.top }
  }

  async function layersWithShadows(layers: readonly Layer[], signal?: AbortSignal): Promise<readonly Layer[]> {
    const next: Layer[] = []
    for (const layer of layers) {
      if (layer.kind === 'group') {
        const inside = await layersWithShadows(layer.layers, signal)
        next.push(inside === layer.layers ? layer : { ...layer, layers: inside })
      } else if (layer.shadow && !layer.shadow.drawn) {
        const drawn = await shadowOf(layer, layer.shadow.parameters, signal)
        // An empty layer keeps its settings for what will be drawn on it.
        next.push(drawn ? { ...layer, shadow: { ...layer.shadow, drawn } } : layer)
      } else next.push(layer)
    }
    // The very same array if no shadow was added. A new one would make every group look changed to
    // the comparison in `resolveGroup`.
    return next.every((layer, index) => layer === layers[index]) ? layers : next
  }

  /** Strips from top to bottom, each merged from all the layers. */
  async function eachStrip(
    given: readonly Layer[],
    box: Box,
    take: (strip: Pixels, top: number, slices: Slices) => Promise<void> | void,
    signal?: AbortSignal,
  ): Promise<void> {
    // Shadows and jobs come first, for all layers at once; the strips after that only merge what
    // is ready.
    const layers = await layersWithShadows(given, signal)
    const resolved = await resolveAll(layers, box, signal)
    // A width of 300 gives 218 rows, so a height of 300 takes strips of 218 and 82. At least one
    // row is needed for the loop to advance on very wide pictures.
    const rows = Math.max(1, Math.min(TILE, Math.floor(STRIP_PIXELS / box.width)))
    const slices = startSlices()
    for (let top = 0; top < box.height; top += rows) {
      if (signal?.aborted) throw codedError(CANCELED)
      const strip = { x: box.x, y: box.y + top, width: box.width, height: Math.min(rows, box.height - top) }
      const merged = await mergeStrip(layers, strip, resolved, slices)
      await take(merged ?? blank(strip), top, slices)
    }
  }

  // Keeps id, raster and adjustments, so it shares the remembered result with the layer in its
  // document. The shadow must go: `shadowOf` calls this, and an undrawn one would lead back there
  // without end.
  async function soleLayer(layer: Layer, signal?: AbortSignal): Promise<PlacedRaster | null> {
    const alone = { ...layer, opacity: 1, visible: true, clipping: false, blend: 'source-over' } as const
    return merged([alone.kind === 'pixels' ? { ...alone, shadow: null } : alone], signal)
  }

  async function merged(layers: readonly Layer[], signal?: AbortSignal): Promise<PlacedRaster | null> {
    const shown = await layersWithShadows(layers, signal)
    // Resolved once to learn the size. `eachStrip` resolves again, which the remembered results
    // answer without new jobs.
    const box = seenBox(shown, await resolveAll(shown, null, signal))
    if (!box) return null
    let raster = emptyRaster(box)
    await eachStrip(
      shown,
      box,
      async (strip, top, slices) => {
        const writing = writingRaster(raster, { left: 0, top }, strip)
        // Stepped by hand instead of with `inTurns`, so that writing and merging share one measure
        // of time. The raster is immutable: only the last step holds the new one.
        for (let step = writing.next(); ; step = writing.next()) {
          if (step.done) {
            raster = step.value
            return
          }
          if (slices.isOver()) await slices.next()
        }
      },
      signal,
    )
    return { raster, left: box.x, top: box.y }
  }

  return Object.freeze<Rendering>({
    layer: soleLayer,
    merged,
    async picture({ layers }, box, signal) {
      const data = new Uint8Array(box.width * box.height * 4)
      // Strips are as wide as the box, so their rows follow each other without gaps. A strip at
      // row 218 of a picture 300 wide starts at byte 218 * 300 * 4 = 261600.
      await eachStrip(layers, box, (strip, top) => data.set(strip.data, top * box.width * 4), signal)
      return { width: box.width, height: box.height, data }
    },
    async withShadows(document, signal) {
      const layers = await layersWithShadows(document.layers, signal)
      return layers === document.layers ? document : { ...document, layers }
    },
  })
}

const blank = ({ width, height }: Box): Pixels => ({ width, height, data: new Uint8Array(width * height * 4) })

const written = (raster: Raster, place: Place, pixels: Pixels, signal?: AbortSignal): Promise<Raster> =>
  inTurns(writingRaster(raster, place, pixels), signal)

const read = async (raster: Raster, box: Box, signal?: AbortSignal) => inTurns(readingRaster(raster, box), signal)

/**
 * Masks still to be applied and clipping do not narrow the box, so it may be larger than what is
 * finally seen.
 */
function seenBox(layers: readonly Layer[], resolved: ReadonlyMap<string, Resolved>): Box | null {
  let box: Box | null = null
  for (const layer of layers) {
    if (!layer.visible) continue
    const own = resolved.get(layer.id)
    if (!own) {
      if (layer.kind === 'group') box = union(box, seenBox(layer.layers, resolved))
      continue
    }
    const { raster, left, top } = own
    const part = filledPart(raster)
    box = union(box, part && moved(part, left, top))
    if (layer.kind === 'group' || !layer.shadow?.drawn) continue
    const shadow = layer.shadow.drawn
    const dark = filledPart(shadow.raster)
    // From the layer's own place, not from `own`, which room for a glow or a projection may have
    // shifted.
    box = union(box, dark && moved(dark, layer.left + shadow.left, layer.top + shadow.top))
  }
  return box
}

/**
 * Looks only at which tiles exist, without reading pixels. Columns 250 to 265 touch tiles 0 and 1.
 * A tile that exists may still be transparent.
 */
function hasTiles(raster: Raster, box: Box): boolean {
  const inside = intersection(box, { x: 0, y: 0, width: raster.width, height: raster.height })
  if (!inside) return false
  for (let row = Math.floor(inside.y / TILE); row * TILE < inside.y + inside.height; row++) {
    for (let column = Math.floor(inside.x / TILE); column * TILE < inside.x + inside.width; column++) {
      if (tileAt(raster, column, row)) return true
    }
  }
  return false
}

const partOf = ({ raster, left, top }: PlacedRaster, strip: Box): Pixels | null => {
  const box = moved(strip, -left, -top)
  return hasTiles(raster, box) ? readRaster(raster, box) : null
}

const PLAIN = { blend: 'source-over', opacity: 1, clipping: false } as const

/** Null while nothing has been drawn. */
async function mergeStrip(
  layers: readonly Layer[],
  strip: Box,
  resolved: ReadonlyMap<string, Resolved>,
  slices: Slices,
  backdrop: Pixels | null = null,
): Promise<Pixels | null> {
  // The defaults suit a group, whose mask counts from the document. A pixel layer passes the place
  // of its resolved raster.
  const valuesOf = (mask: Mask | null, left = 0, top = 0) =>
    mask?.enabled ? { ...strip, data: maskValues(mask, moved(strip, -left, -top)) } : null

  async function contentOf(layer: Layer): Promise<Pixels | null> {
    if (layer.kind === 'group') {
      const adjusted = resolved.get(layer.id)
      const inside = adjusted ? partOf(adjusted, strip) : await mergeStrip(layer.layers, strip, resolved, slices)
      const values = inside && valuesOf(layer.mask)
      return values ? runLoop(maskLoop(inside, values, { inverted: false })) : inside
    }
    // There is an entry for sure: hidden layers are the ones without, and they are sorted out
    // before this is called.
    const own = resolved.get(layer.id)!
    const pixels = partOf(own, strip)
    const values = pixels && valuesOf(own.mask, own.left, own.top)
    return values ? runLoop(maskLoop(pixels, values, { inverted: false })) : pixels
  }

  function merge(below: Pixels | null, layer: Pixels, options: Parameters<typeof mergeLoop>[2]): Pixels {
    // A picture that lies on nothing stays as it is, to the last bit.
    if (!below && options.opacity === 1) return layer
    return runLoop(mergeLoop(below ?? blank(strip), layer, options))
  }

  let result = backdrop
  for (const { base, clipped } of clippingRuns(layers)) {
    if (slices.isOver()) await slices.next()
    // Skips the layers clipped to it as well, since they show only where it does.
    if (!base.visible) continue
    // Its layers go straight onto what is already there, so their blend modes reach below the
    // group. With something clipped to it, the group is first needed as a picture of its own.
    if (isDissolved(base) && base.kind === 'group' && clipped.length === 0) {
      result = await mergeStrip(base.layers, strip, resolved, slices, result)
      continue
    }
    // Goes below the content and is mixed normally, whatever the layer's blend mode, but fades
    // with its opacity.
    const shadow = base.kind === 'pixels' && base.shadow?.drawn
    if (shadow) {
      const place = { raster: shadow.raster, left: base.left + shadow.left, top: base.top + shadow.top }
      const dark = partOf(place, strip)
      if (dark) result = merge(result, dark, { ...PLAIN, opacity: base.opacity })
    }
    let content = await contentOf(base)
    if (!content) continue
    // Clipped layers are mixed into the base before it meets what lies below, so the opacity and
    // blend mode of the base hold for all of them together.
    for (const layer of clipped) {
      const over = layer.visible ? await contentOf(layer) : null
      if (over)
        content = runLoop(mergeLoop(content, over, { blend: blendOf(layer), opacity: layer.opacity, clipping: true }))
    }
    result = merge(result, content, { blend: blendOf(base), opacity: base.opacity, clipping: false })
  }
  return result
}

/** Pixels as a raster, in turns with everything else. */
export const rasterInTurns = (
  pixels: Pixels,
  channels: Raster['channels'] = 4,
  signal?: AbortSignal,
): Promise<Raster> => written(emptyRaster(pixels, channels), { left: 0, top: 0 }, pixels, signal)

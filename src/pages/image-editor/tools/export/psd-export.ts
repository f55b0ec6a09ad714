// A design as a layered file: masks, groups and blend modes stay, all else is drawn into the pixels.

import type { PsdDocument, PsdLayer, PsdMask } from '#shared/extensions/editor/formats.ts'
import { contentBounds } from '../../document/bounds.ts'
import { type Box, intersection, moved } from '../../document/geometry.ts'
import { boundsOfLayer, emptyLayer } from '../../document/layers.ts'
import { boundsOfMask, maskValues } from '../../document/masks.ts'
import { readingRaster } from '../../document/raster.ts'
import { inTurns } from '../../document/turns.ts'
import type { EditorDocument, Layer, LayerGroup, Mask, Place } from '../../document/types.ts'
import { activeAdjustments } from '../../drawing/adjustments.ts'
import type { PlacedRaster, Rendering } from '../../drawing/exact.ts'
import { clippingRuns } from '../../drawing/painter.ts'

/**
 * Stands for a layer with nothing to show: one transparent pixel, whose four zero bytes pixelsOf
 * supplies.
 */
const EMPTY = { left: 0, top: 0, width: 1, height: 1 }
/**
 * A group has no pixels of its own, so its box has no size; its children carry their own places.
 */
const GROUP = { left: 0, top: 0, width: 0, height: 0 }
const MAX_NAME_LENGTH = 160

/**
 * Control characters become spaces, and a name with nothing left gets a default. The cut leaves
 * room for the ending: with the three characters of ' 阴影', 157 remain for the name, so the whole
 * stays within 160.
 */
const nameOf = (name: string, ending = ''): string =>
  `${
    name
      .replaceAll(/[\p{Cc}]/gu, ' ')
      .trim()
      .slice(0, MAX_NAME_LENGTH - ending.length) || '图层'
  }${ending}`

export interface PsdNeeds {
  readonly rendering: Rendering
  readonly signal: AbortSignal
}

/** The layers that an artboard shows, counted from its corner. */
export async function psdLayersOf(
  { layers }: EditorDocument,
  artboard: Box,
  { rendering, signal }: PsdNeeds,
): Promise<PsdDocument['layers']> {
  // Moves a place from design coordinates to artboard coordinates: a left of 520 on an artboard at
  // x 500 becomes 20. Negative results are fine for layers that begin outside.
  const placed = ({ left, top }: Place) => ({ left: left - artboard.x, top: top - artboard.y })

  // The corner is what the mask's place counts from: its layer's corner for pixels, and 0, 0 for a
  // group.
  function maskFrom(mask: Mask, corner: Place): PsdMask {
    const { enabled, inverted, outside } = mask
    const box = boundsOfMask(mask)
    const place = placed({ left: mask.left + corner.left, top: mask.top + corner.top })
    // The values are read as if the mask were enabled and not inverted, because both flags are
    // stored beside them. Applying the inversion here as well would turn it round twice.
    const pixels = maskValues({ ...mask, enabled: true, inverted: false }, box).buffer as ArrayBuffer
    return { ...place, width: box.width, height: box.height, defaultValue: outside, enabled, inverted, pixels }
  }

  // Keeps just the part of the raster that has content. The box counts from the raster's corner,
  // so its offset is added to the raster's place before the artboard's corner is taken off.
  async function pixelsOf(drawn: PlacedRaster | null) {
    const box = drawn && contentBounds(drawn.raster)
    if (!box) return { ...EMPTY, pixels: new ArrayBuffer(4) }
    const { data } = await inTurns(readingRaster(drawn.raster, box), signal)
    const place = placed({ left: drawn.left + box.x, top: drawn.top + box.y })
    return { ...place, width: box.width, height: box.height, pixels: data.buffer }
  }

  const commonOf = ({ name, opacity, visible, locked, clipping }: Layer) => ({
    name: nameOf(name),
    opacity,
    visible,
    locked,
    clipping,
  })

  async function groupFrom(group: LayerGroup): Promise<PsdLayer> {
    const mask = group.mask && maskFrom(group.mask, { left: 0, top: 0 })
    const children = await listFrom(group.layers)
    return { ...commonOf(group), ...GROUP, blend: group.blend, children, pixels: null, mask }
  }

  // Gives one or two file layers for one layer. A group without active adjustments stays a group;
  // anything else is drawn to pixels, including an adjusted group, whose children are then no
  // longer separate.
  async function layerFrom(layer: Layer): Promise<readonly PsdLayer[]> {
    if (layer.kind === 'group' && activeAdjustments(layer).length === 0) return [await groupFrom(layer)]
    // A mask under a projection or an adjusted group is drawn in: its place in the file would be another one.
    const keepsMask = layer.kind === 'pixels' && layer.projection === null && layer.mask !== null
    const mask = keepsMask ? maskFrom(layer.mask, layer) : null
    // A mask that is stored separately is taken off before drawing, or it would act twice.
    const drawn = await rendering.layer(keepsMask ? { ...layer, mask: null } : layer, signal)
    // Pass-through has a meaning for groups only, and what is written here is a layer of pixels.
    const blend = layer.blend === 'pass-through' ? 'source-over' : layer.blend
    const own = { ...commonOf(layer), ...(await pixelsOf(drawn)), blend, children: null, mask }
    // A clipped layer gets no shadow layer. For the others the drawn shadow goes in front of the
    // layer in the list, which puts it underneath.
    const shadow = layer.kind === 'pixels' && !layer.clipping && layer.shadow?.drawn
    if (!shadow) return [own]
    const place = { raster: shadow.raster, left: layer.left + shadow.left, top: layer.top + shadow.top }
    const dark = { ...commonOf(layer), name: nameOf(layer.name, ' 阴影'), ...(await pixelsOf(place)) }
    return [{ ...dark, blend: 'source-over', children: null, mask: null }, own]
  }

  async function listFrom(given: readonly Layer[]): Promise<readonly PsdLayer[]> {
    const made: PsdLayer[] = []
    for (const { base, clipped } of clippingRuns(given)) {
      // A base outside the artboard takes its clipped layers with it; left alone, they would clip
      // to whichever layer came before.
      if (!isSeen(base, artboard)) continue
      for (const layer of [base, ...clipped]) made.push(...(await layerFrom(layer)))
    }
    return made
  }

  const made = await listFrom(layers)
  // The format knows no file without layers.
  return made.length > 0 ? made : layerFrom(emptyLayer('图层', artboard))
}

/** Of several artboards, each takes only its own layers along. */
function isSeen(layer: Layer, artboard: Box): boolean {
  // A layer that lies outside the artboard still counts when its drawn shadow reaches in.
  const bounds = boundsOfLayer(layer)
  const shadow = layer.kind === 'pixels' && layer.shadow?.drawn
  const dark = shadow && { x: 0, y: 0, width: shadow.raster.width, height: shadow.raster.height }
  return [
    bounds,
    dark && layer.kind === 'pixels' ? moved(dark, layer.left + shadow.left, layer.top + shadow.top) : null,
  ].some((box) => box && intersection(box, artboard))
}

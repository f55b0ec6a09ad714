// The tree of layers. Lists run from the lowest to the uppermost.

import type { Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { type Box, boxAround, combined, cornersOf, moved, project, translation, union } from './geometry.ts'
import { emptyRaster, grownRaster, rasterFrom } from './raster.ts'
import type { EditorDocument, Layer, LayerGroup, Mask, PixelLayer, Place, Raster, Size } from './types.ts'

export const newId = (): string => crypto.randomUUID()

const PLAIN = {
  opacity: 1,
  visible: true,
  locked: false,
  clipping: false,
  adjustments: [],
  mask: null,
  blend: 'source-over',
} as const

export function pixelLayer(name: string, raster: Raster, { left, top }: Place): PixelLayer {
  const content = { raster, left, top, projection: null, shadow: null, drawnFrom: null }
  return Object.freeze({ kind: 'pixels', id: newId(), name, ...PLAIN, ...content })
}

export const layerOfPixels = (name: string, pixels: Pixels, place: Place): PixelLayer =>
  pixelLayer(name, rasterFrom(pixels), place)

export const emptyLayer = (name: string, { x, y, ...size }: Box): PixelLayer =>
  pixelLayer(name, emptyRaster(size), { left: x, top: y })

/** Its layers look as they did before. */
export function layerGroup(name: string, layers: readonly Layer[]): LayerGroup {
  return Object.freeze({ kind: 'group', id: newId(), name, ...PLAIN, blend: 'pass-through', layers })
}

/** Every layer and group, a group before what it holds. */
export function* eachLayer(layers: readonly Layer[]): Generator<Layer> {
  for (const layer of layers) {
    yield layer
    if (layer.kind === 'group') yield* eachLayer(layer.layers)
  }
}

export function findLayer(layers: readonly Layer[], id: string | null): Layer | null {
  for (const layer of eachLayer(layers)) if (layer.id === id) return layer
  return null
}

/** How deep groups may lie in each other: a saved design holds no more. */
export const MOST_DEPTH = 15

export function depthOf(layers: readonly Layer[]): number {
  return Math.max(0, ...layers.map((layer) => (layer.kind === 'group' ? 1 + depthOf(layer.layers) : 0)))
}

/** From the outermost group to the layer itself; empty when there is no such layer. */
export function pathTo(layers: readonly Layer[], id: string): readonly Layer[] {
  for (const layer of layers) {
    if (layer.id === id) return [layer]
    const inside = layer.kind === 'group' ? pathTo(layer.layers, id) : []
    if (inside.length > 0) return [layer, ...inside]
  }
  return []
}

/** A layer inside a locked group is locked, too. */
export const isLocked = (document: EditorDocument, id: string): boolean =>
  pathTo(document.layers, id).some((layer) => layer.locked)

/** Replaces a layer by none, one or several. Lists that stay the same stay the same object. */
function replaceIn(
  layers: readonly Layer[],
  id: string,
  replace: (layer: Layer) => readonly Layer[],
): readonly Layer[] {
  let isChanged = false
  const next = layers.flatMap((layer) => {
    if (layer.id === id) {
      const given = replace(layer)
      isChanged ||= given.length !== 1 || given[0] !== layer
      return given
    }
    if (layer.kind === 'pixels') return [layer]
    const inside = replaceIn(layer.layers, id, replace)
    if (inside === layer.layers) return [layer]
    isChanged = true
    return [Object.freeze({ ...layer, layers: inside })]
  })
  return isChanged ? next : layers
}

export function replaceLayer(
  document: EditorDocument,
  id: string,
  replace: (layer: Layer) => readonly Layer[],
): EditorDocument {
  const layers = replaceIn(document.layers, id, replace)
  return layers === document.layers ? document : Object.freeze({ ...document, layers })
}

const CONTENT = ['raster', 'projection', 'adjustments', 'mask'] as const

/** A shadow follows its layer: once the layer looks different, the shadow's pixels are of no use. */
function withFreshShadow(old: Layer, next: Layer): Layer {
  if (old.kind !== 'pixels' || next.kind !== 'pixels' || !next.shadow?.drawn) return next
  const isStale = CONTENT.some((key) => old[key] !== next[key]) && old.shadow === next.shadow
  return isStale ? { ...next, shadow: { ...next.shadow, drawn: null } } : next
}

export function updateLayer(document: EditorDocument, id: string, update: (layer: Layer) => Layer): EditorDocument {
  return replaceLayer(document, id, (layer) => {
    const next = update(layer)
    return [next === layer ? layer : Object.freeze(withFreshShadow(layer, next))]
  })
}

export function removeLayer(document: EditorDocument, id: string): EditorDocument {
  return replaceLayer(document, id, () => [])
}

/** Puts layers right above another one, in its group; without one, on top of everything. */
export function addLayers(document: EditorDocument, added: readonly Layer[], above: string | null): EditorDocument {
  const next = above === null ? document : replaceLayer(document, above, (layer) => [layer, ...added])
  if (next !== document || added.length === 0) return next
  return Object.freeze({ ...document, layers: [...document.layers, ...added] })
}

/** Where a dragged layer is dropped. */
export type DropPlace = { readonly above: string } | { readonly below: string } | { readonly into: string }

export function moveLayer(document: EditorDocument, id: string, place: DropPlace): EditorDocument {
  const layer = findLayer(document.layers, id)
  const target = 'above' in place ? place.above : 'below' in place ? place.below : place.into
  // A group cannot go into itself.
  if (!layer || findLayer([layer], target)) return document
  return replaceLayer(removeLayer(document, id), target, (beside) => {
    if ('above' in place) return [beside, layer]
    if ('below' in place) return [layer, beside]
    return beside.kind === 'group' ? [Object.freeze({ ...beside, layers: [...beside.layers, layer] })] : [beside, layer]
  })
}

/** The copy shares all of its pixels. */
export function copyOfLayer(layer: Layer, name = layer.name): Layer {
  const layers = layer.kind === 'group' && layer.layers.map((inner) => copyOfLayer(inner))
  return Object.freeze({ ...layer, ...(layers && { layers }), id: newId(), name }) as Layer
}

/** Where a raster lies in the document once it is projected. */
export function boundsOfPixels(size: Size, { left, top, projection }: Place & Pick<PixelLayer, 'projection'>): Box {
  const box = { x: 0, y: 0, width: size.width, height: size.height }
  return moved(projection ? boxAround(cornersOf(box).map((corner) => project(projection, corner))) : box, left, top)
}

/** Null of a group that holds nothing. */
export function boundsOfLayer(layer: Layer): Box | null {
  if (layer.kind === 'pixels') return boundsOfPixels(layer.raster, layer)
  return layer.layers.reduce<Box | null>((box, inner) => union(box, boundsOfLayer(inner)), null)
}

export function movedLayer(layer: Layer, x: number, y: number): Layer {
  if (layer.kind === 'pixels') return Object.freeze({ ...layer, left: layer.left + x, top: layer.top + y })
  return withMovedMasks({ ...layer, layers: layer.layers.map((inner) => movedLayer(inner, x, y)) }, x, y)
}

/** Moves the layer's mask and those of its adjustments. */
export function withMovedMasks<Kind extends Layer>(layer: Kind, x: number, y: number): Kind {
  const shift = (mask: Mask): Mask => Object.freeze({ ...mask, left: mask.left + x, top: mask.top + y })
  const adjustments = layer.adjustments.some(({ mask }) => mask)
    ? layer.adjustments.map((each) => (each.mask ? { ...each, mask: shift(each.mask) } : each))
    : layer.adjustments
  return Object.freeze<Kind>({ ...layer, adjustments, mask: layer.mask && shift(layer.mask) })
}

/** Makes room for painting beyond the layer's edges. `box` counts from the layer's corner; the picture stays in place. */
export function layerWithRoom(layer: PixelLayer, box: Box): PixelLayer {
  const { raster, left, top } = grownRaster(layer.raster, box)
  if (raster === layer.raster) return layer
  const projection = layer.projection && combined(translation(left, top), layer.projection, translation(-left, -top))
  return withMovedMasks({ ...layer, raster, projection, left: layer.left - left, top: layer.top - top }, left, top)
}

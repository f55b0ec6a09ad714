/*
 * Turns the parsed layer tree of a design file into the editor's own layers, shifting all
 * positions by one origin. Groups recurse with the same origin, and pixel bytes become rasters in
 * turns under the caller's signal. Layers are converted one after another, so the result keeps the
 * order of the input.
 */
import type { PsdDocument, PsdLayer, PsdMask } from '#shared/extensions/editor/formats.ts'
import { layerGroup, pixelLayer } from '../../document/layers.ts'
import { maskOf } from '../../document/masks.ts'
import type { Layer, Mask, Place, Raster, Size } from '../../document/types.ts'
import { rasterInTurns } from '../../drawing/exact.ts'

const rasterOf = ({ width, height }: Size, bytes: ArrayBuffer, channels: Raster['channels'], signal: AbortSignal) =>
  rasterInTurns({ width, height, data: new Uint8Array(bytes) }, channels, signal)

/** The layers of a design file, its upper left corner at `origin`. */
export async function layersOfPsd(
  layers: PsdDocument['layers'],
  origin: Place,
  signal: AbortSignal,
): Promise<readonly Layer[]> {
  /** `corner` is what the mask counts from. */
  async function maskFrom(mask: PsdMask, corner: Place): Promise<Mask> {
    // For a pixel layer the origin cancels out: mask 30, origin 100 and corner 110 give 20,
    // counted from the layer's own corner. A group passes 0, 0, so its mask stays in document
    // coordinates.
    const place = { left: mask.left + origin.left - corner.left, top: mask.top + origin.top - corner.top }
    const raster = await rasterOf(mask, mask.pixels, 1, signal)
    return { ...maskOf(raster, place, mask.defaultValue), enabled: mask.enabled, inverted: mask.inverted }
  }

  async function layerFrom(given: PsdLayer): Promise<Layer> {
    const { name, opacity, visible, locked, clipping, blend, children, pixels } = given
    const common = { opacity, visible, locked, clipping }
    // A pass-through layer without children still becomes a group, an empty one.
    if (children || blend === 'pass-through') {
      const mask = given.mask && (await maskFrom(given.mask, { left: 0, top: 0 }))
      return Object.freeze({
        ...layerGroup(name, await layersOfPsd(children ?? [], origin, signal)),
        ...common,
        blend,
        mask,
      })
    }
    const corner = { left: given.left + origin.left, top: given.top + origin.top }
    const mask = given.mask && (await maskFrom(given.mask, corner))
    const raster = await rasterOf(given, pixels!, 4, signal)
    return Object.freeze({ ...pixelLayer(name, raster, corner), ...common, blend, mask })
  }

  const made: Layer[] = []
  for (const layer of layers) made.push(await layerFrom(layer))
  return made
}

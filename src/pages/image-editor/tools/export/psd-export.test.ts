/*
 * Sends a small design through psdLayersOf and back through layersOfPsd, and expects the same
 * layers in the same places. The artboard's corner is taken off on the way out and added again on
 * the way in. The design mixes a masked, a clipped and a hidden layer with one that lies outside
 * the artboard.
 */
import { expect, it } from 'vitest'
import { eachLayer, layerGroup, layerOfPixels } from '../../document/layers.ts'
import { maskOf } from '../../document/masks.ts'
import { filledMask, readRaster } from '../../document/raster.ts'
import type { Layer, PixelLayer } from '../../document/types.ts'
import type { Rendering } from '../../drawing/exact.ts'
import { layersOfPsd } from '../import/psd-layers.ts'
import { psdLayersOf } from './psd-export.ts'

/**
 * The value 200 also fills the alpha bytes, so the square has content right up to its edges.
 */
const square = (name: string, side: number, left: number, top: number): PixelLayer =>
  layerOfPixels(name, { width: side, height: side, data: new Uint8Array(side * side * 4).fill(200) }, { left, top })

const ARTBOARD = { id: 'a', name: '封面', x: 500, y: -100, width: 400, height: 300 }
const signal = new AbortController().signal
/**
 * Gives each layer back undrawn, which leaves only the conversion itself under test.
 */
const rendering = { layer: async (layer: Layer) => layer as PixelLayer } as unknown as Rendering

/**
 * Reduces nested layers to a flat list of comparable values. Ids are left out, and masks are
 * compared by a 2 × 2 sample of their values.
 */
function told(layers: readonly Layer[]) {
  return [...eachLayer(layers)].map((layer) => {
    const { name, opacity, visible, clipping, blend, mask } = layer
    const { raster, left, top } = layer.kind === 'pixels' ? layer : { raster: null, left: 0, top: 0 }
    const values = mask && { ...mask, raster: readRaster(mask.raster, { x: 0, y: 0, width: 2, height: 2 }).data }
    const size = raster && [raster.width, raster.height]
    return { name, opacity, visible, clipping, blend, left, top, size, mask: values }
  })
}

it('a layered file holds what its artboard shows, and gives it back in its place', async () => {
  const masked = {
    ...square('有蒙版', 40, 520, -80),
    mask: { ...maskOf(filledMask({ width: 10, height: 12 }, 90), { left: -3, top: 5 }, 255), inverted: true },
  }
  const clipped = { ...square('剪贴', 30, 510, -90), clipping: true, blend: 'multiply', opacity: 0.4 } as const
  const group = {
    ...layerGroup('组', [masked, clipped]),
    visible: false,
    mask: maskOf(filledMask({ width: 8, height: 8 }, 255), { left: 505, top: -95 }),
  }
  const layers = [square('底', 100, 450, -150), square('别处', 50, 0, 0), group]
  const document = { artboards: [ARTBOARD], layers, files: {} }

  const stored = await psdLayersOf(document, ARTBOARD, { rendering, signal })
  // Places count from the artboard's corner: 450 − 500 = −50 and −150 − (−100) = −50. The layer at
  // 0, 0 doesn't meet the artboard and is missing.
  expect(stored.map(({ name, left, top }) => [name, left, top])).toEqual([
    ['底', -50, -50],
    ['组', 0, 0],
  ])
  const back = await layersOfPsd(stored, { left: ARTBOARD.x, top: ARTBOARD.y }, signal)
  expect(told(back)).toEqual(told([layers[0]!, group]))
})

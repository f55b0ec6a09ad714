/*
 * Strokes run here from pointer to pixels without a screen: points become evenly spaced presses,
 * the presses gather into a coverage, and that is worked into a layer in one go. Single pixels are
 * then read back and compared with values worked out by hand. All tests share one white layer, one
 * brush and one artboard, so a stroke has to give a new layer and leave its input as it was.
 */
import { expect, it } from 'vitest'
import type { BrushSettings } from '#shared/extensions/editor/parameters/types.ts'
import { layerOfPixels } from '../document/layers.ts'
import { maskOf, openMask } from '../document/masks.ts'
import { filledMask, finish, readRaster } from '../document/raster.ts'
import type { Layer, PixelLayer } from '../document/types.ts'
import { applyingStroke, type StrokeInk } from './apply-stroke.ts'
import { createCoverage, createSpacing } from './coverage.ts'

/**
 * Presses come every 20 × 0.25 = 5 pixels, so they overlap; at full flow a single one already
 * brings the pixels under it to full coverage.
 */
const BRUSH: BrushSettings = {
  size: 20,
  hardness: 1,
  opacity: 1,
  flow: 1,
  spacing: 0.25,
  angle: 0,
  tip: { kind: 'square' },
}
const INK: StrokeInk = { acts: 'paint', color: '#ff0000', opacity: 0.5 }
/**
 * Reaches from -300 to 600, past the layer, which covers 10 to 410.
 */
const paper = { id: 'a', name: '画板', x: -300, y: 0, width: 900, height: 400 }

const white = { width: 400, height: 300, data: new Uint8Array(400 * 300 * 4).fill(255) }
const layer = layerOfPixels('图片', white, { left: 10, top: 20 })

function stroke(on: Layer, points: readonly (readonly [number, number])[], ink = INK, selection = null as never) {
  const coverage = createCoverage(BRUSH)
  const to = createSpacing(BRUSH, coverage.press)
  for (const [x, y] of points) to({ x, y })
  return finish(applyingStroke(on, coverage, ink, selection, [paper])) as PixelLayer
}

/**
 * Subtracting the layer's place is enough only without a projection, so the turned layer is read
 * from its raster directly.
 */
const colorAt = ({ raster, left, top }: PixelLayer, x: number, y: number) => [
  ...readRaster(raster, { x: x - left, y: y - top, width: 1, height: 1 }).data,
]

it('paints with the opacity once, however often the brush passes over a place', () => {
  const painted = stroke(layer, [
    [100, 100],
    [160, 100],
    [100, 100],
  ])
  // Red at half opacity leaves 255 × 0.5 = 127.5 of green and blue, rounded to 128; applied once
  // for each pass, it would come out near 64.
  expect(colorAt(painted, 130, 100)).toEqual([255, 128, 128, 255])
  expect(colorAt(painted, 130, 140)).toEqual([255, 255, 255, 255])
})

it('makes room for paint beyond the layer, as far as the artboards reach, and leaves the rest in place', () => {
  const painted = stroke(layer, [
    [200, 100],
    [-500, 100],
  ])
  // There was nothing below the paint here, so its colour stays pure and only the alpha is halved.
  expect(colorAt(painted, -290, 100)).toEqual([255, 0, 0, 128])
  expect(colorAt(painted, 300, 250)).toEqual([255, 255, 255, 255])
  expect(painted.left).toBeLessThanOrEqual(-300)
  expect(painted.left).toBeGreaterThan(-300 - 256)
})

it('paints where the pointer is on a layer that was moved, enlarged and turned upside down', () => {
  const turned: PixelLayer = { ...layer, projection: [2, 0, 0, 0, -2, 300, 0, 0, 1] }
  const painted = stroke(turned, [[210, 120]], { ...INK, opacity: 1 })
  // (210, 120) lies 200 and 100 from the layer's place: the raster's pixel 100, 100.
  expect([...readRaster(painted.raster, { x: 99, y: 99, width: 1, height: 1 }).data]).toEqual([255, 0, 0, 255])
  // The layer is enlarged twice, so a brush of 20 covers about 5 raster pixels on either side of
  // 100.
  expect([...readRaster(painted.raster, { x: 90, y: 99, width: 1, height: 1 }).data]).toEqual([255, 255, 255, 255])
})

it('stays inside the selection, also an inverted one', () => {
  const selection = maskOf(filledMask({ width: 50, height: 400 }, 255), { left: 100, top: 0 })
  const line = [
    [60, 100],
    [220, 100],
  ] as const
  const inside = stroke(layer, line, INK, selection as never)
  // The selection spans 100 to 150: 120 lies within it and 170 beyond, both under the stroke.
  expect([colorAt(inside, 120, 100)[1], colorAt(inside, 170, 100)[1]]).toEqual([128, 255])
  const outside = stroke(layer, line, INK, { ...selection, inverted: true } as never)
  expect([colorAt(outside, 120, 100)[1], colorAt(outside, 170, 100)[1]]).toEqual([255, 128])
})

it('erases, and hides and shows with the mask instead of the pixels', () => {
  const point = [[150, 150]] as const
  expect(colorAt(stroke(layer, point, { ...INK, acts: 'erase' }), 150, 150)).toEqual([255, 255, 255, 128])
  const masked = { ...layer, mask: openMask(layer.raster) }
  const hidden = stroke(masked, point, { ...INK, acts: 'hide', opacity: 1 })
  // The very same object, not an equal copy: hiding may touch the mask alone.
  expect(hidden.raster).toBe(layer.raster)
  const valueAt = ({ mask }: PixelLayer) => readRaster(mask!.raster, { x: 140, y: 130, width: 1, height: 1 }).data[0]
  expect(valueAt(hidden)).toBe(0)
  expect(valueAt(stroke(hidden, point, { ...INK, acts: 'show' }))).toBe(128)
})

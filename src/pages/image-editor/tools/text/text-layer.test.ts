/*
 * Checks that withText keeps the first line and the mask where they were in the document when text
 * and size change. Three cases place the layer by left and top, one for each alignment, and a
 * fourth goes through a projection. The rasters are blank, since only their sizes matter here.
 */
import { expect, it } from 'vitest'
import { pixelLayer } from '../../document/layers.ts'
import { maskOf } from '../../document/masks.ts'
import { emptyRaster, filledMask } from '../../document/raster.ts'
import { project } from '../../document/geometry.ts'
import { layerToDocument } from '../../document/transforms.ts'
import type { Projection, TextSettings } from '../../document/types.ts'
import { marginOf } from './draw-text.ts'
import { type TextLayer, withText } from './text-layer.ts'

const STYLE = { kind: 'text', font: 'serif', size: 20, color: '#000000', bold: false, italic: false } as const
const settings = (align: TextSettings['align'], change: Partial<TextSettings> = {}): TextSettings => ({
  ...STYLE,
  text: '春',
  align,
  lineSpacing: 1,
  ...change,
})

/** The point of the document at which the first line begins, is centred or ends. */
function anchorOf(layer: TextLayer) {
  const margin = marginOf(layer.drawnFrom.size)
  const { width } = layer.raster
  const x = { left: margin, center: width / 2, right: width - margin }[layer.drawnFrom.align]
  return project(layerToDocument(layer), { x, y: margin })
}

/**
 * A quarter turn at double size: (x, y) goes to (30 − 2y, 5 + 2x).
 */
const TURNED: Projection = [0, -2, 30, 2, 0, 5, 0, 0, 1]

it.each([
  ['left', null],
  ['center', null],
  ['right', null],
  ['center', TURNED],
] as const)('a %s text grows around its anchor, and its mask stays on the same letters', (align, projection) => {
  const layer: TextLayer = Object.freeze({
    ...pixelLayer('春', emptyRaster({ width: 60, height: 44 }), { left: 100, top: 50 }),
    projection,
    mask: maskOf(filledMask({ width: 4, height: 4 }, 255), { left: 7, top: 9 }),
    drawnFrom: settings(align),
  })
  // Margins grow from 12 to 18, so the left-aligned layer moves from (100, 50) to (94, 44) and its
  // anchor stays at (112, 62). The mask has to move by 6 the other way.
  const next = withText(layer, settings(align, { text: '春天来了', size: 32 }), emptyRaster({ width: 210, height: 68 }))
  expect(anchorOf(next)).toEqual(anchorOf(layer))
  const cornerOf = ({ mask, ...rest }: TextLayer) =>
    project(layerToDocument(rest as TextLayer), { x: mask!.left, y: mask!.top })
  expect(cornerOf(next)).toEqual(cornerOf(layer))
  expect(next.name).toBe('春天来了')
})

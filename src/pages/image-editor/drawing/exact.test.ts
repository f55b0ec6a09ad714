/*
 * Draws small documents of single-colour squares and compares a few pixels with the colours worked
 * out by hand. Each test goes through `createRendering`, whose `compute` is replaced by one that
 * runs the same loops at once and notes each operation in `jobs`. The squares lie on the diagonal
 * from the upper left, so one number names both a layer's place and the pixel that `seen` reads
 * back. What is compared is thus the path from layers through jobs and merging to bytes.
 */
import { expect, it } from 'vitest'
import type { ToneAdjustment } from '#shared/extensions/editor/parameters/types.ts'
import { type Pixels, runLoop } from '#shared/extensions/editor/pixels/loop.ts'
import { shadowLoop } from '#shared/extensions/editor/pixels/shadow.ts'
import { toneLoop } from '#shared/extensions/editor/pixels/tone.ts'
import { warpLoop } from '#shared/extensions/editor/pixels/warp.ts'
import { layerGroup, layerOfPixels, movedLayer, updateLayer } from '../document/layers.ts'
import { maskOf } from '../document/masks.ts'
import { filledMask } from '../document/raster.ts'
import type { EditorDocument, Layer, LayerAdjustment, Mask, PixelLayer } from '../document/types.ts'
import type { EditorPort } from '../frame/port.ts'
import { createRendering } from './exact.ts'

const jobs: string[] = []

/** The application's worker, in the same process. */
const compute = (async (operation, size, parameters, inputs) => {
  // Noted before the loop runs, so that an empty list proves that nothing was even asked for.
  jobs.push(operation)
  const { pixels: bytes, mask } = inputs as { pixels: ArrayBuffer; mask?: ArrayBuffer | null }
  const data = new Uint8Array(bytes)
  const pixels: Pixels = { width: size.width, height: size.height, data }
  // Functions, so that only the loop asked for runs. A null mask goes on as null and limits
  // nothing.
  const loops: Record<string, () => Pixels> = {
    tone: () => runLoop(toneLoop(pixels, parameters as never, mask && { ...size, data: new Uint8Array(mask) })),
    warp: () => runLoop(warpLoop(pixels, parameters as never)),
    shadow: () => runLoop(shadowLoop(pixels, parameters as never)),
  }
  return loops[operation]!()
}) as EditorPort['compute']

const box = { x: 0, y: 0, width: 300, height: 300 }
const artboard = { id: 'a', name: '画板', ...box }

/**
 * `left` serves as `top` too: a square at 50 with a side of 100 covers the diagonal from 50 to
 * 149.
 */
function square(color: readonly number[], left: number, side = 100, change: Partial<PixelLayer> = {}): PixelLayer {
  const data = Uint8Array.from({ length: side * side * 4 }, (_, index) => color[index % 4]!)
  return { ...layerOfPixels('图层', { width: side, height: side, data }, { left, top: left }), ...change }
}

const RED = [255, 0, 0, 255]
const BLUE = [0, 0, 255, 255]
const GREY = [128, 128, 128, 255]

async function seen(layers: readonly Layer[], places: readonly number[]) {
  const document: EditorDocument = { artboards: [artboard], layers, files: {} }
  const { data } = await createRendering({ compute }).picture(document, box)
  // The 300 is the width of `box` and must change with it. Place 70 begins at byte (70 * 300 + 70)
  // * 4 = 84280.
  return places.map((place) => [...data.subarray((place * 300 + place) * 4, (place * 300 + place) * 4 + 4)])
}

// The blue square reaches from 50 to 149, the red one below it only to 99, so at 120 there is blue
// with nothing to clip it to.
it('clips layers to the one below, and hides them with it', async () => {
  const clipped = square(BLUE, 50, 100, { clipping: true })
  expect(await seen([square(RED, 0), clipped], [20, 70, 120])).toEqual([RED, BLUE, [0, 0, 0, 0]])
  expect(await seen([square(RED, 0, 100, { visible: false }), clipped], [70])).toEqual([[0, 0, 0, 0]])
})

// Grey times red gives 255 * 128 / 255 = 128 in the first channel. In a group of its own the grey
// square has nothing below it to multiply with, and then covers the red.
it('mixes the layers of a group with what lies below it only while the group lets them through', async () => {
  const multiplied = square(GREY, 0, 100, { blend: 'multiply' })
  const group = layerGroup('组', [multiplied])
  const [through, alone] = await Promise.all(
    (['pass-through', 'source-over'] as const).map((blend) => seen([square(RED, 0), { ...group, blend }], [10])),
  )
  expect(through).toEqual([[128, 0, 0, 255]])
  expect(alone).toEqual([GREY])
})

// Place 10 lies within the mask of 50 by 50 pixels, place 60 beyond it but still on the square.
it('applies a mask, its inversion and its value beyond its edges', async () => {
  const mask = maskOf(filledMask({ width: 50, height: 50 }, 255), { left: 0, top: 0 })
  async function alphas(change: object) {
    const colors = await seen([square(RED, 0, 100, { mask: { ...mask, ...change } })], [10, 60])
    return colors.map((color) => color[3])
  }
  expect(await alphas({})).toEqual([255, 0])
  expect(await alphas({ inverted: true })).toEqual([0, 255])
  expect(await alphas({ outside: 255 })).toEqual([255, 255])
  expect(await alphas({ enabled: false })).toEqual([255, 255])
})

// Doubled by its projection, the square covers 10 to 209, and its shadow 60 to 259. So 150 shows
// the layer, red turned by 120 degrees to green, and 240 only the shadow.
it('has adjustments, projections and shadows computed, each once while nothing they come from changes', async () => {
  const layer = square(RED, 10, 100, {
    projection: [2, 0, 0, 0, 2, 0, 0, 0, 1],
    adjustments: [
      {
        id: 'b',
        enabled: true,
        mask: null,
        adjustment: { kind: 'hueSaturation', parameters: { hue: 120, saturation: 0, lightness: 0 } },
      },
    ],
    shadow: {
      parameters: { mode: 'drop', offsetX: 50, offsetY: 50, blur: 0, opacity: 1, color: '#000000', stretch: 1 },
      drawn: null,
    },
  })
  const rendering = createRendering({ compute })
  let document = await rendering.withShadows({ artboards: [artboard], layers: [layer], files: {} })
  const colorAt = async (place: number) => {
    const { data } = await rendering.picture(document, { x: place, y: place, width: 1, height: 1 })
    return [...data]
  }
  // `withShadows` has already run the jobs, as a shadow is made from the finished layer. Whatever
  // is noted from here on would be a repetition.
  jobs.length = 0
  expect(await colorAt(150)).toEqual([0, 255, 0, 255])
  expect(await colorAt(240)).toEqual([0, 0, 0, 255])
  document = updateLayer(document, layer.id, (now) => ({ ...now, left: 20, opacity: 0.5 }) as PixelLayer)
  // Layer and shadow both lie here at half opacity: 1 - 0.5 * 0.5 = 0.75, or about 191 of 255.
  expect((await colorAt(150))[3]).toBeGreaterThan(190)
  expect(jobs).toEqual([])
})

it('keeps the shadow settings of a layer that is still empty', async () => {
  const shadow = {
    parameters: { mode: 'drop', offsetX: 5, offsetY: 5, blur: 0, opacity: 1, color: '#000000', stretch: 1 },
    drawn: null,
  } as const
  const document = { artboards: [artboard], layers: [square([0, 0, 0, 0], 0, 100, { shadow })], files: {} }
  const { layers } = await createRendering({ compute }).withShadows(document)
  expect(layers).toMatchObject([{ shadow }])
})

// With an alpha of 3, any mixing would round the colours away. Over nothing the blend mode has no
// say either.
it('leaves a lone layer as it is to the last bit, whatever its colours and transparency', async () => {
  const faint = [200, 100, 50, 3]
  expect(await seen([square(faint, 0)], [5])).toEqual([faint])
  expect(await seen([square(faint, 0, 100, { blend: 'luminosity' })], [5])).toEqual([faint])
})

const adjusted = (adjustment: ToneAdjustment, mask: Mask | null = null): LayerAdjustment => ({
  id: adjustment.kind,
  enabled: true,
  mask,
  adjustment,
})

// The mask ends at 60. After the move by 50 it ends at 110, so 100 is turned green and 120 stays
// red, just as 50 and 70 would have been before.
it('adjusts what a group holds together, only where the adjustment is limited to, and moves with the group', async () => {
  const turned: ToneAdjustment = { kind: 'hueSaturation', parameters: { hue: 120, saturation: 0, lightness: 0 } }
  const left = maskOf(filledMask({ width: 60, height: 300 }, 255), { left: 0, top: 0 })
  const group = { ...layerGroup('组', [square(RED, 0), square(BLUE, 90)]), adjustments: [adjusted(turned, left)] }
  const GREEN = [0, 255, 0, 255]
  expect(await seen([group], [30, 70, 150])).toEqual([GREEN, RED, BLUE])
  expect(await seen([movedLayer(group, 50, 50)], [30, 100, 120])).toEqual([[0, 0, 0, 0], GREEN, RED])
})

// One transparent corner makes the square a figure, which gets 30 * 1.5 = 45 pixels of room on
// each side, enough to reach 90 from its edge at 100. With four opaque corners it counts as a
// photograph and gets none.
it('lets a glow shine beyond the pixels of a figure, but not a photograph fade at its frame', async () => {
  const glowing = { adjustments: [adjusted({ kind: 'glow', parameters: { threshold: 0, radius: 30, strength: 4 } })] }
  const photo = square([250, 250, 250, 255], 100, 100, glowing)
  const data = photo.raster.root as Uint8Array
  const figure = { ...photo, raster: { ...photo.raster, root: data.with(3, 0) } }
  const [around] = await seen([figure], [90])
  expect(around![3]).toBeGreaterThan(20)
  expect(await seen([photo], [90])).toEqual([[0, 0, 0, 0]])
})

/*
 * Exercises saving from both ends: a made-up design is split into a JSON state and its pixels,
 * packed, unpacked and put together again, then compared with what went in. The design's rasters
 * start from one shared base picture, which both packing and unpacking receive. Damaged input has
 * to be refused with an error. The PNG test decodes rows with its own arithmetic, so it does not
 * lean on the encoder's view of filtering.
 */
import { expect, it } from 'vitest'
import { stateJson } from '#shared/extensions/contract.ts'
import { layerGroup, layerOfPixels } from '../document/layers.ts'
import { openMask } from '../document/masks.ts'
import { emptyRaster, rasterFrom, readRaster, tileAt, writeRaster } from '../document/raster.ts'
import type { EditorDocument, PixelLayer, Raster } from '../document/types.ts'
import { inflating } from './deflate.ts'
import { restoreDesign, storeDesign } from './design-state.ts'
import { packDesign, unpackDesign } from './packed-pixels.ts'
import { encodePng } from './png.ts'

/** Colours that change everywhere, with every kind of transparency. */
function pixelsOf(width: number, height: number, alpha?: number) {
  const data = new Uint8Array(width * height * 4)
  // The shift by 9 changes the pattern every 512 bytes, so that it does not simply repeat every
  // 256. A given alpha replaces each fourth byte only.
  for (let at = 0; at < data.length; at++)
    data[at] = at % 4 === 3 && alpha !== undefined ? alpha : (at * 31 + (at >> 9) * 7) % 256
  return { width, height, data }
}

const base = rasterFrom(pixelsOf(600, 400))
const artboard = { id: 'a-1', name: '画板 1', x: 0, y: 0, width: 600, height: 400 }

/**
 * Spreading the raster supplies width and height, so the whole picture is read out flat and
 * compared by value, however it is tiled.
 */
const bytesOf = (raster: Raster) => Buffer.from(readRaster(raster, { x: 0, y: 0, ...raster }).data)

function design(): EditorDocument {
  const photo: PixelLayer = {
    ...layerOfPixels('图片', pixelsOf(1, 1), { left: 0, top: 0 }),
    raster: writeRaster(base, { left: 5, top: 5 }, pixelsOf(20, 20, 3)),
    mask: openMask(base),
    projection: [1, 0.25, 0, 0, 1, 0, 0.0001, 0, 1],
    adjustments: [
      {
        id: 'b-2',
        adjustment: { kind: 'exposure', parameters: { stops: 1, offset: 0, gamma: 1 } },
        enabled: true,
        mask: null,
      },
    ],
  }
  // Shares its raster with the photo but has no mask, and names an entry of the design's files. It
  // sits in a group, so nested layers are covered too.
  const page: PixelLayer = {
    ...photo,
    id: 'c-3',
    mask: null,
    drawnFrom: { kind: 'page', file: 'page-1', region: null },
  }
  return {
    artboards: [artboard],
    layers: [photo, layerGroup('组', [page])],
    files: { 'page-1': new Uint8Array([1, 2, 3]) },
  }
}

it('opens a saved design as it was, and takes unchanged tiles from the picture itself', async () => {
  const before = design()
  const { state, pixels } = storeDesign(before)
  const packed = await packDesign(pixels, base)
  // The state passes through real JSON text here, which would drop whatever JSON cannot carry.
  const after = restoreDesign(JSON.parse(stateJson(state)), await unpackDesign(packed, base))
  const again = storeDesign(after)
  expect(again.state).toEqual(state)
  expect(again.pixels.files).toEqual(before.files)
  expect(again.pixels.rasters.map(bytesOf).every((bytes, index) => bytes.equals(bytesOf(pixels.rasters[index]!)))).toBe(
    true,
  )
  const [photo] = after.layers as readonly PixelLayer[]
  // Compares identity, not content: the patch spans 5 to 25 in both directions, so this tile was
  // never written and must be the base's own object.
  expect(tileAt(photo!.raster, 1, 1)).toBe(tileAt(base, 1, 1))
  // Packing the same pixels twice must give the same bytes.
  expect(Buffer.from(await packDesign(pixels, base)).equals(Buffer.from(packed))).toBe(true)
})

it('refuses a design with a byte missing, of another version, or with a raster that is not there', async () => {
  const { state, pixels } = storeDesign(design())
  const packed = await packDesign(pixels, base)
  await expect(unpackDesign(packed.slice(0, -2000), base)).rejects.toThrow()
  const restored = await unpackDesign(packed, base)
  // Only the version differs here; the pixels are whole, so the refusal must come from the state.
  expect(() => restoreDesign({ ...state, version: 1 }, restored)).toThrow('编辑工程已损坏，无法打开。')
  // Just the first raster is left, while the state still refers to the others.
  expect(() => restoreDesign(state, { ...restored, rasters: restored.rasters.slice(0, 1) })).toThrow('编辑工程已损坏')
})

it.each([
  ['opaque', 255, 3],
  ['translucent', 3, 4],
])('writes %s pixels to a PNG to the last bit', async (_name, alpha, channels) => {
  const { width, height, data } = pixelsOf(70, 33, alpha)
  const png = Buffer.from(await encodePng({ width, height, data }))
  // The signature takes 8 bytes and the IHDR chunk 25. Another 13 leave room for one chunk with a
  // single byte of data, so the IDAT length stands at 46, its type at 50 and its data from 54.
  const length = png.readUInt32BE(46)
  expect(png.toString('latin1', 50, 54)).toBe('IDAT')
  // Each row has one filter byte before its pixels: 70 * 3 + 1 = 211 bytes when opaque, 281 when
  // translucent, times 33 rows.
  const rows = await inflating(new Uint8Array(png.subarray(54, 54 + length))).take((width * channels + 1) * height)
  const line = width * channels
  const decoded = Buffer.alloc(line * height)
  for (let y = 0; y < height; y++) {
    const filter = rows[y * (line + 1)]!
    for (let x = 0; x < line; x++) {
      // The neighbour is the same channel of the previous pixel, hence a whole pixel back and not
      // one byte. Neighbours beyond the edge count as 0.
      const left = x < channels ? 0 : decoded[y * line + x - channels]!
      const up = y === 0 ? 0 : decoded[(y - 1) * line + x]!
      const corner = x < channels || y === 0 ? 0 : decoded[(y - 1) * line + x - channels]!
      const guess = left + up - corner
      const [a, b, c] = [left, up, corner].map((each) => Math.abs(guess - each)) as [number, number, number]
      // On a tie the order is left, up, corner, as PNG prescribes; another order would decode
      // other bytes.
      const paeth = a <= b && a <= c ? left : b <= c ? up : corner
      const predicted = [0, left, up, (left + up) >> 1, paeth][filter]!
      // Sums wrap at 256: a stored 10 on a prediction of 250 gives 4.
      decoded[y * line + x] = (rows[y * (line + 1) + 1 + x]! + predicted) & 255
    }
  }
  const expected = data.filter((_, index) => channels === 4 || index % 4 < 3)
  expect(decoded.equals(Buffer.from(expected))).toBe(true)
})

it('reads a mask that is one value everywhere from one stored tile', async () => {
  const { pixels } = storeDesign({
    ...design(),
    layers: [{ ...(design().layers[0] as PixelLayer), raster: emptyRaster({ width: 1, height: 1 }) }],
  })
  // Next to the 1 by 1 raster, the mask alone would be 240,000 values if stored in full.
  const packed = await packDesign(pixels, base)
  expect(packed.byteLength).toBeLessThan(2000)
  const { rasters } = await unpackDesign(packed, base)
  expect(
    readRaster(
      rasters.find(({ channels }) => channels === 1)!,
      { x: 590, y: 390, width: 1, height: 1 },
    ).data[0],
  ).toBe(255)
})

/*
 * Checks tiled rasters for their pixels and for which tiles stay the same objects. Random writes
 * are compared with a flat array, while fixed examples test by identity what a write or a growth
 * shares with the raster before it. Those identity checks use toBe on purpose, since equal
 * contents would not prove sharing.
 */
import fc from 'fast-check'
import { expect, it } from 'vitest'
import { contentBounds } from './bounds.ts'
import { emptyRaster, grownRaster, nodeAt, readRaster, tileAt, writeRaster } from './raster.ts'

const filled = (width: number, height: number, value: number) => ({
  width,
  height,
  data: new Uint8Array(width * height * 4).fill(value),
})

it('reads back what was written anywhere, also across tiles and past the edges', () => {
  const size = { width: 700, height: 300 }
  const place = fc.record({ left: fc.integer({ min: -50, max: 720 }), top: fc.integer({ min: -50, max: 320 }) })
  const writes = fc.array(fc.tuple(place, fc.integer({ min: 1, max: 200 }), fc.integer({ min: 0, max: 255 })), {
    minLength: 1,
    maxLength: 6,
  })
  fc.assert(
    fc.property(writes, (steps) => {
      // One byte for each pixel is enough, as filled gives all four channels the same value.
      const plain = new Uint8Array(size.width * size.height)
      let raster = emptyRaster(size)
      for (const [{ left, top }, side, value] of steps) {
        raster = writeRaster(raster, { left, top }, filled(side, side, value))
        for (let y = Math.max(0, top); y < Math.min(size.height, top + side); y++) {
          const from = y * size.width
          plain.fill(value, from + Math.max(0, left), from + Math.max(0, Math.min(size.width, left + side)))
        }
      }
      const { data } = readRaster(raster, { x: 0, y: 0, ...size })
      expect(plain.every((value, index) => value === data[index * 4])).toBe(true)
    }),
    { numRuns: 30 },
  )
})

it('keeps every tile that did not change, and drops the ones that became empty', () => {
  // Four by four tiles under two levels. The second write touches only columns 600 to 619, inside
  // tile 2 of the first row, so tile 3 and the lower left quarter must be shared.
  const first = writeRaster(emptyRaster({ width: 1024, height: 1024 }), { left: 0, top: 0 }, filled(1024, 1024, 9))
  const second = writeRaster(first, { left: 600, top: 10 }, filled(20, 20, 7))
  expect(tileAt(second, 2, 0)).not.toBe(tileAt(first, 2, 0))
  expect(tileAt(second, 3, 0)).toBe(tileAt(first, 3, 0))
  expect(nodeAt(second, 1, 0, 1)).toBe(nodeAt(first, 1, 0, 1))
  // Writing equal pixels must give back the very same root.
  expect(writeRaster(second, { left: 600, top: 10 }, filled(20, 20, 7)).root).toBe(second.root)
  expect(tileAt(writeRaster(first, { left: 0, top: 0 }, filled(256, 256, 0)), 0, 0)).toBeNull()
})

it('grows to the left without touching a pixel', () => {
  const raster = writeRaster(emptyRaster({ width: 300, height: 300 }), { left: 280, top: 3 }, filled(10, 10, 5))
  const grown = grownRaster(raster, { x: -10, y: 0, width: 400, height: 20 })
  // Ten missing columns on the left cost one whole tile: the width is 390 + 256 = 646, and old
  // tile 1 becomes tile 2.
  expect(grown).toMatchObject({ left: 256, top: 0, raster: { width: 646, height: 300 } })
  expect(contentBounds(grown.raster)).toEqual({ x: 280 + 256, y: 3, width: 10, height: 10 })
  expect(tileAt(grown.raster, 2, 0)).toBe(tileAt(raster, 1, 0))
})

/*
 * Checks the header reader against small pictures made on the spot, both whole and cut short.
 */
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { readPictureSize } from './picture-header.ts'

const blank = () => sharp({ create: { width: 30, height: 20, channels: 3, background: '#123456' } })

it.each([
  ['a PNG', blank().png(), { width: 30, height: 20 }],
  ['a JPEG', blank().jpeg(), { width: 30, height: 20 }],
  ['a progressive JPEG', blank().jpeg({ progressive: true }), { width: 30, height: 20 }],
  ['a JPEG that is shown turned', blank().withMetadata({ orientation: 6 }).jpeg(), null],
  ['another format', blank().webp(), null],
])('reads the size of %s from its header', async (_name, picture, size) => {
  const bytes = await picture.toBuffer()
  expect(await readPictureSize(new Blob([new Uint8Array(bytes)]))).toEqual(size)
  // The reader wants more than 24 bytes, so 20 give null for each format, even for those whose
  // size it can read.
  expect(await readPictureSize(new Blob([new Uint8Array(bytes.subarray(0, 20))]))).toBeNull()
})

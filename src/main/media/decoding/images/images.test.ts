/*
 * Tests the image decoder and the header reader on small generated pictures and on damaged
 * variants of them. PNG and JPEG pass through the host's real decoder, while WebP decoding is
 * replaced by a fixed answer, so the WebP cases exercise only the container and header checks.
 */
import { crc32 } from 'node:zlib'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { images } from '#desktop/images.ts'
import { orNull } from '#shared/kit/records.ts'
import { createImageDecoder } from './decode-image.ts'
import { headerSize } from './image-header.ts'

const SIZE = { width: 300, height: 20 }
const picture = () => sharp({ create: { ...SIZE, channels: 3, background: '#37a' } })
const png = await picture().png().toBuffer()
/**
 * Orientation 6 is a quarter turn that stays in the metadata; the stored size remains 300 by 20,
 * which is what the tests expect.
 */
const jpeg = await picture().withMetadata({ orientation: 6 }).jpeg({ progressive: true }).toBuffer()
const webp = await picture().webp().toBuffer()
const decodeImage = createImageDecoder({ images, decodeWebp: async () => SIZE })

function chunk(type: string, data = ''): Buffer {
  // The dots hold the places of the length and the checksum, four bytes each, which the next two
  // writes fill in.
  const bytes = Buffer.from(`....${type}${data}....`)
  bytes.writeUInt32BE(data.length)
  bytes.writeUInt32BE(crc32(type + data), bytes.length - 4)
  return bytes
}
/**
 * The first 33 bytes are the signature and the complete IHDR chunk, so extra chunks land right
 * behind the header.
 */
const afterHeader = (...rest: Buffer[]) => Buffer.concat([png.subarray(0, 33), ...rest])
const oneMore = (bytes: Buffer) => Buffer.concat([bytes, Buffer.of(0)])

it.each([
  ['PNG', 'image/png', png],
  ['a turned JPEG', 'image/jpeg', jpeg],
  ['lossy WebP', 'image/webp', webp],
  ['lossless WebP', 'image/webp', await picture().webp({ lossless: true }).toBuffer()],
  ['extended WebP', 'image/webp', await picture().withMetadata().webp().toBuffer()],
])('reads the stored size of %s, and never beyond the bytes', async (_, mimeType, bytes) => {
  expect(await decodeImage(bytes, mimeType, SIZE)).toEqual(SIZE)
  // Each shorter prefix must give either a size or the coded refusal. A range error from reading
  // past the end would fail the match.
  for (let length = 0; length < bytes.length; length += 1) {
    const read = () => headerSize(bytes.subarray(0, length), mimeType)
    if (orNull(read) === null) expect(read).toThrow('IMAGE_RUN_IMAGE_DECODE')
  }
})

// The extra `acTL` chunk has a valid checksum, so its type alone causes the refusal. In the `tEXt`
// chunk, `fill(0, 9)` clears just the checksum, which starts after 4 + 4 + 1 bytes. The data that
// does not unpack passes the container check and is refused by the decoder.
it.each([
  ['an animated PNG', 'image/png', afterHeader(chunk('acTL', '12345678'), png.subarray(33))],
  ['a wrong checksum', 'image/png', afterHeader(chunk('tEXt', 'a').fill(0, 9), png.subarray(33))],
  ['a PNG without data', 'image/png', afterHeader(chunk('IEND'))],
  ['data that does not unpack', 'image/png', afterHeader(chunk('IDAT', 'no pixels'), chunk('IEND'))],
  ['a byte after a PNG', 'image/png', oneMore(png)],
  ['a byte after a JPEG', 'image/jpeg', oneMore(jpeg)],
  ['a byte after a WebP', 'image/webp', oneMore(webp)],
])('refuses %s', async (_, mimeType, bytes) => {
  await expect(decodeImage(bytes, mimeType, SIZE)).rejects.toThrow(/^IMAGE_RUN_IMAGE_DECODE$/)
})

it('refuses a header of another size than announced', async () => {
  await expect(decodeImage(png, 'image/png', { ...SIZE, height: 21 })).rejects.toThrow('IMAGE_RUN_ASSET_DIMENSIONS')
})

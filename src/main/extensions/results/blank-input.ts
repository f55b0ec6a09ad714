/*
 * Makes the starting input of a blank design: a one-pixel PNG built in memory, together with
 * bounds of the requested size. The picture does not depend on that size, so its bytes are the
 * same for each design.
 */
import { crc32, deflateSync } from 'node:zlib'
import { record } from '#shared/extensions/contract.ts'
import type { Box } from '#shared/extensions/editor/jobs.ts'
import { pictureSize, refusing } from '#shared/extensions/editor/parameters/rules.ts'
import { orNull } from '#shared/kit/records.ts'

const fail = refusing('空白设计尺寸无效。')

/**
 * PNG framing: the length counts the data alone, while the checksum covers type and data. An empty
 * `IEND` takes 4 + 8 = 12 bytes.
 */
function chunk(type: string, data: Buffer): Buffer {
  const content = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const framed = Buffer.alloc(content.length + 8)
  framed.writeUInt32BE(data.length)
  content.copy(framed, 4)
  framed.writeUInt32BE(crc32(content), content.length + 4)
  return framed
}

/** One fully transparent pixel. Its digest stands for the source of every blank design. */
function transparentPixel(): Buffer {
  // Width 1, height 1, eight bits per channel, colour type RGBA. The five zero bytes compressed
  // below are one filter byte and four channels.
  const header = Buffer.from([0, 0, 0, 1, 0, 0, 0, 1, 8, 6, 0, 0, 0])
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.alloc(5))),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

/** What a design begins with that has no picture yet. */
export function blankInput(value: unknown): { readonly bytes: Buffer; readonly bounds: Box } {
  // A malformed request ends in the same sentence as a bad size.
  const { width, height } = orNull(() => record(value, ['width', 'height'])) ?? fail()
  pictureSize(width, height, fail)
  return { bytes: transparentPixel(), bounds: { x: 0, y: 0, width: width as number, height: height as number } }
}

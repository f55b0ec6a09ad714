// A program of its own, built into one file. It reads one request, answers it and ends.

import { buffer } from 'node:stream/consumers'
import sharp from 'sharp'
import { MAX_PIXELS, MAX_SIDE } from '#shared/extensions/editor/parameters/rules.ts'
import { frameOf, readFrame } from './frames.ts'

interface Picture {
  readonly width: number
  readonly height: number
  readonly orientation: number
  readonly profileConverted: boolean
  readonly bytes: Buffer
}

const MAX_ANSWER_BYTES = 33_554_432
const MM_PER_INCH = 25.4
const FORMATS = ['Png', 'Jpeg', 'Webp', 'Tiff'].map((name) => `VipsForeignLoad${name}`)

/**
 * Its message is the code to report, which tells the program's own refusals from errors of the
 * libraries.
 */
class Failure extends Error {}
const fail = (suffix: string): never => {
  throw new Failure(`EDITOR_FORMAT_${suffix}`)
}
/**
 * Gives a library error the code of the step it came from. A Failure keeps its own, so LIMIT
 * thrown inside decode is not turned into DECODE.
 */
const failing =
  (suffix: string) =>
  (error: unknown): never => {
    throw error instanceof Failure ? error : new Failure(`EDITOR_FORMAT_${suffix}`)
  }

/** Upright and in sRGB. */
async function decode(file: Buffer): Promise<Picture> {
  // The library's own pixel limit is off because the sides and their product are checked below,
  // from the metadata and before the pixels are decoded.
  const image = sharp(file, { failOn: 'error', limitInputPixels: false })
  let isProfileDamaged = false
  // Such a warning can come as late as the decoding, so the flag is read only after toBuffer has
  // finished.
  image.on('warning', (warning: string) => (isProfileDamaged ||= /profile/i.test(warning)))
  const { width, height, pages = 1, format, orientation = 1, hasProfile } = await image.metadata()
  if (Math.max(width, height) > MAX_SIDE || width * height > MAX_PIXELS) fail('LIMIT')
  // Other formats are let through with several pages; sharp then reads the first one by default.
  if (format === 'tiff' && pages > 1) fail('PAGES')
  if (!(orientation >= 1 && orientation <= 8)) fail('ORIENTATION')
  const { data, info } = await image.autoOrient().png().toBuffer({ resolveWithObject: true })
  if (isProfileDamaged) fail('PROFILE')
  // The size comes from the output, since turning can swap the sides: 4000 by 3000 with
  // orientation 6 becomes 3000 by 4000. The orientation returned is the one the file had before.
  return { width: info.width, height: info.height, orientation, profileConverted: hasProfile, bytes: data }
}

/**
 * Every fourth byte from index 3 is an alpha value. One below 255 is enough to keep the channel.
 */
function isOpaque(pixels: Buffer): boolean {
  for (let alpha = 3; alpha < pixels.length; alpha += 4) if (pixels[alpha] !== 255) return false
  return true
}

async function encodeTiff(pixels: Buffer, width: number, height: number, dpi: number): Promise<Picture> {
  const image = sharp(pixels, { raw: { width, height, channels: 4 }, limitInputPixels: false })
  if (isOpaque(pixels)) image.removeAlpha()
  // sharp takes the resolution in pixels per millimetre, whatever unit is written to the file: 300
  // dpi gives 300 / 25.4, about 11.81.
  const resolution = dpi / MM_PER_INCH
  const bytes = await image
    .withIccProfile('srgb')
    .tiff({
      compression: 'deflate',
      predictor: 'horizontal',
      xres: resolution,
      yres: resolution,
      resolutionUnit: 'inch',
    })
    .toBuffer()
  return { width, height, orientation: 1, profileConverted: false, bytes }
}

/**
 * Reads stdin to its end, so work starts only once the caller has closed it.
 */
async function answer(): Promise<readonly Uint8Array[]> {
  const { header, payload } = readFrame(await buffer(process.stdin)) ?? fail('PROTOCOL')
  // A header of null makes this line throw, which the catch at the end reports as PROTOCOL.
  const { operation, length, width, height, dpi } = header as Record<string, never>
  if (length !== payload.length) fail('PROTOCOL')
  if (operation !== 'decode' && operation !== 'tiff') fail('PROTOCOL')
  const { bytes, ...picture } =
    operation === 'decode'
      ? await decode(payload).catch(failing('DECODE'))
      : await encodeTiff(payload, width!, height!, dpi!).catch(failing('ENCODE'))
  if (bytes.length > MAX_ANSWER_BYTES) fail('LIMIT')
  const kind = operation === 'decode' ? 'png' : 'tiff'
  return frameOf({ ok: true, ...picture, length: bytes.length, kind }, bytes)
}

// Formats that are programs or refer to other files are not even tried.
sharp.block({ operation: ['VipsForeignLoad'] })
// Has to follow the block of the general loader class; in the reverse order these four would be
// blocked again.
sharp.unblock({ operation: FORMATS })
/**
 * A failure is answered with a frame too, one with an empty payload, so the caller has a code to
 * read.
 */
const frame = await answer().catch((error: unknown) =>
  frameOf({ ok: false, code: error instanceof Failure ? error.message : 'EDITOR_FORMAT_PROTOCOL' }, Buffer.alloc(0)),
)
// The order of the parts is the format: length, header, payload.
for (const part of frame) process.stdout.write(part)

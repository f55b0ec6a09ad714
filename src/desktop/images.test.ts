/*
 * Runs generated pictures through the real image library to check damage detection and the order
 * of conversion steps.
 */
import { randomBytes } from 'node:crypto'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { images } from './images.ts'

/**
 * Random pixels barely compress, so cutting off the last tenth loses picture data.
 */
const noise = () => sharp(randomBytes(200 * 100 * 3), { raw: { width: 200, height: 100, channels: 3 } })

test.each(['png', 'jpeg'] as const)('a truncated %s has a size but does not decode', async (format) => {
  const whole = await noise().toFormat(format).toBuffer()
  const cut = whole.subarray(0, Math.floor(whole.length * 0.9))
  expect(await images.decodeCompletely(whole)).toMatchObject({ format, width: 200, height: 100 })
  expect(await images.inspect(cut)).toMatchObject({ width: 200, height: 100 })
  await expect(images.decodeCompletely(cut)).rejects.toThrow()
})

test('a picture is turned, then cropped, then scaled', async () => {
  const sideways = await noise().withMetadata({ orientation: 6 }).jpeg().toBuffer()
  // Turned, the picture is 100 by 200 and this crop ends exactly at its lower edge; unturned, it
  // is only 100 high and y = 120 lies outside.
  const crop = { x: 0, y: 120, width: 100, height: 80 }
  const { bytes } = await images.convert(sideways, {
    applyOrientation: true,
    crop,
    scale: { width: 50 },
    format: 'png',
  })
  expect(await images.inspect(bytes)).toMatchObject({ format: 'png', width: 50, height: 40, orientation: 1 })
})

/*
 * Checks that media are accepted only when their decoded content agrees with what was announced,
 * and that the first and last pictures of a video can be captured. All tests share one bare host,
 * which must be ready before the first decode and is disposed of after the last test. The clips
 * come from the local service's writers; some are then changed byte by byte to imitate other
 * recorders or damage.
 */
import sharp from 'sharp'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createMediaDecoding } from '#main/media/decoding/media-decoding.ts'
import { createFrameCapture } from '#main/generation/video-frames/capture-view.ts'
import { drawStill, writePicture } from '#service/media/picture.ts'
import { SAMPLE_RATE, writeMp3, writeWav } from '#service/media/sound.ts'
import { writeVideo } from '#service/media/video.ts'
import { OUT } from '../../tools/setup/project.js'
import { startBareHost } from '../support/bare-host.ts'

// The built decode pages in real hidden views, fed with what the local service makes.

const SIZE = { width: 320, height: 180 }
const MOTIF = { ...SIZE, prompt: '海边', seed: 'decoding' }
const MEDIA_REFUSED = { code: 'GENERATION_RUN_MEDIA_DECODE' }

const { host, dispose } = startBareHost()
const needs = { host, installation: { root: OUT } }
const { decodeMedia, decodeImage } = createMediaDecoding(needs)
beforeAll(host.application.whenReady)
afterAll(dispose)

async function clip(seconds: number, withSound: boolean) {
  const bytes = Buffer.from(writeVideo({ still: await drawStill(MOTIF), seconds, withSound, seed: 'clip' }))
  const shape = { kind: 'video', ...SIZE, durationMs: seconds * 1000, hasAudio: withSound }
  return { bytes, asset: { ...shape, mimeType: 'video/mp4', sizeBytes: bytes.length } }
}

it('decodes every sample of a video with sound, through a group of 200 pictures', async () => {
  const { bytes, asset } = await clip(8, true)
  expect(await decodeMedia(bytes, asset)).toMatchObject({
    durationMs: 8000,
    decodedFrames: 200,
    decodedAudioFrames: 375,
  })
})

/** As many recorders write it: the last picture of a silent clip stands for no time. */
function withoutLastDuration(clipBytes: Buffer): Buffer {
  const at = (name: string) => clipBytes.indexOf(name)
  // Offsets count from the box's name: 4 bytes of version and flags and 4 of entry count follow
  // it, so the first entry starts at 12.
  const firstEntry = at('stts') + 12
  const [count, ticks] = [clipBytes.readUInt32BE(firstEntry), clipBytes.readUInt32BE(firstEntry + 4)]
  // A second entry adds 8 bytes, so every box around the table must state 8 more in the length
  // just before its name. The chunk offset in `stco` moves by 8 as well, because the picture data
  // lies behind the table.
  const grow = (offset: number) => clipBytes.writeUInt32BE(clipBytes.readUInt32BE(offset) + 8, offset)
  for (const name of ['moov', 'trak', 'mdia', 'minf', 'stbl', 'stts']) grow(at(name) - 4)
  grow(at('stco') + 12)
  // The track's length must leave out the last picture: for 25 pictures, 24 times the ticks of
  // one, which is 960 ms of a second.
  clipBytes.writeUInt32BE((count - 1) * ticks, at('mdhd') + 20)
  const entries = Buffer.alloc(20)
  // Two entries now: all pictures but one with the old ticks, then one picture with 0. These 20
  // bytes replace the old count and single entry, 12 bytes.
  for (const [index, value] of [2, count - 1, ticks, 1, 0].entries()) entries.writeUInt32BE(value, index * 4)
  return Buffer.concat([clipBytes.subarray(0, firstEntry - 4), entries, clipBytes.subarray(firstEntry + 8)])
}

it('takes a video whose last picture has no duration of its own', async () => {
  const { bytes, asset } = await clip(1, false)
  const recorded = withoutLastDuration(bytes)
  const announced = { ...asset, durationMs: 960, sizeBytes: recorded.length }
  expect(await decodeMedia(recorded, announced)).toMatchObject({ durationMs: 960, decodedFrames: 25 })
})

it('refuses a video that is not the announced one, or whose picture data is damaged behind a sound header', async () => {
  const { bytes, asset } = await clip(1, false)
  // Each lie changes one property only, the duration by a single millisecond.
  for (const lie of [{ hasAudio: true }, { durationMs: 1001 }, { width: 322 }]) {
    await expect(decodeMedia(bytes, { ...asset, ...lie })).rejects.toMatchObject(MEDIA_REFUSED)
  }
  const pictures = bytes.indexOf('mdat') + 4
  // Works on a copy and leaves the boxes and the first 2,000 bytes of picture data whole, so the
  // fault shows only in decoding. The untouched clip must still be accepted afterwards.
  const damaged = Buffer.from(bytes).fill(0x55, pictures + 2000, pictures + 20_000)
  await expect(decodeMedia(damaged, asset)).rejects.toMatchObject(MEDIA_REFUSED)
  expect(await decodeMedia(bytes, asset)).toMatchObject({ decodedFrames: 25, decodedAudioFrames: 0 })
})

it.each([
  ['audio/wav', writeWav],
  ['audio/mpeg', writeMp3],
])('measures %s by its decoded samples', async (mimeType, write) => {
  const { bytes, durationMs } = write('tune', 2)
  const shape = { kind: 'audio', durationMs, sampleRateHz: SAMPLE_RATE, channels: 1 }
  const asset = { ...shape, mimeType, sizeBytes: bytes.length }
  expect(await decodeMedia(bytes, asset)).toMatchObject(shape)
  await expect(decodeMedia(bytes, { ...asset, durationMs: durationMs - 1 })).rejects.toMatchObject(MEDIA_REFUSED)
})

it('decodes a WebP picture, a turned one too, and refuses one that is cut short', async () => {
  const webp = await writePicture(MOTIF, 'webp')
  const turned = await sharp(webp).withMetadata({ orientation: 6 }).webp().toBuffer()
  const turnedSize = { width: SIZE.height, height: SIZE.width }
  expect(await decodeImage(webp, 'image/webp', SIZE)).toEqual(SIZE)
  // Orientation 6 is a quarter turn noted in the metadata, with the pixels left as stored. Either
  // size will do, 320 x 180 or 180 x 320.
  expect([SIZE, turnedSize]).toContainEqual(await decodeImage(turned, 'image/webp', SIZE, undefined, turnedSize))

  const cut = Buffer.from(webp.subarray(0, 200))
  // Corrects the RIFF length to 200 - 8 = 192, so the header fits the shortened file and only the
  // picture data is incomplete.
  cut.writeUInt32LE(cut.length - 8, 4)
  await expect(decodeImage(cut, 'image/webp', SIZE)).rejects.toMatchObject({ code: 'IMAGE_RUN_IMAGE_DECODE' })
})

it('captures the very first and the very last picture of a video', async () => {
  const frames = await createFrameCapture(needs)((await clip(2, true)).bytes, 'first-last')
  // A white bar grows along the clip's lower edge, and reaches the corner in the last picture only.
  const corner = { left: SIZE.width - 2, top: SIZE.height - 1, width: 1, height: 1 }
  const pixels = await Promise.all(frames.map(({ buffer }) => sharp(buffer).extract(corner).raw().toBuffer()))
  expect(frames).toMatchObject([
    { kind: 'first', capturedAtSeconds: 0, ...SIZE },
    { kind: 'last', ...SIZE },
  ])
  // Near white is enough, since lossy video does not keep exact values: the darkest of red, green
  // and blue must exceed 235. A picture captured slightly too early would fail here.
  expect(pixels.map((pixel) => Math.min(...pixel.subarray(0, 3)) > 235)).toEqual([false, true])
  expect((await sharp(frames[0]?.buffer).stats()).isOpaque).toBe(true)
})

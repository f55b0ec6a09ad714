/*
 * Times the decoding of a short clip, then of the same clip padded to 100 MB, and records the
 * longest stall during the large one. Since the pictures are the same, the difference is the cost
 * of moving the bytes.
 */
import { createMediaDecoding } from '#main/media/decoding/media-decoding.ts'
import { drawStill } from '#service/media/picture.ts'
import { writeVideo } from '#service/media/video.ts'
import { type Benchmark, longestStall, median, medianTime } from '#shared/kit/benchmark.ts'
import { startBareHost } from '../support/bare-host.ts'

const ROUNDS = 3
const STALL_LIMIT_MS = 50
const SIZE = { width: 320, height: 180 }

/** The same clip in a larger file: what grows is only the bytes' way to the view. */
function padded(clip: Uint8Array, sizeBytes: number): Buffer {
  const bytes = Buffer.alloc(sizeBytes, 'padding')
  bytes.set(clip)
  // Puts the padding into one MP4 box of type `free`, which readers skip: a big-endian length that
  // counts its own header, then the type. `writeUInt32BE` returns the offset after the length,
  // just where the type belongs.
  bytes.write('free', bytes.writeUInt32BE(sizeBytes - clip.length, clip.length))
  return bytes
}

const benchmark: Benchmark = async () => {
  const still = await drawStill({ ...SIZE, prompt: '海边', seed: 'decoding' })
  const clip = writeVideo({ still, seconds: 2, withSound: false, seed: 'clip' })
  const large = padded(clip, 100_000_000)
  const { host, dispose } = startBareHost()
  const { decodeMedia } = createMediaDecoding({ host, installation: { root: process.env['TESSARY_OUT']! } })
  const shape = { kind: 'video', mimeType: 'video/mp4', ...SIZE, durationMs: 2000, hasAudio: false }
  const decode = (bytes: Uint8Array) => decodeMedia(bytes, { ...shape, sizeBytes: bytes.length })
  try {
    await host.application.whenReady()
    // An untimed first decode, so that the cost of starting up does not raise the baseline.
    await decode(clip)
    const baseline = await medianTime(ROUNDS, () => decode(clip))
    const stalls: number[] = []
    const value = await medianTime(ROUNDS, async () => stalls.push(await longestStall(() => decode(large))))
    return [
      { name: 'decode view: a video of 100 MB, against the same clip unpadded', value, baseline, limit: 5 },
      { name: 'decode view: longest stall meanwhile', value: median(stalls), baseline: STALL_LIMIT_MS, limit: 1 },
    ]
  } finally {
    await dispose()
  }
}

export default benchmark

import { expect, it } from 'vitest'
import { inspectMedia } from '../assets/inspection.ts'
import { sha256Hex } from '../ids.ts'
import { writeMp3 } from './sound.ts'
import { writeVideo } from './video.ts'
import { makeFiles, type WorkOrder } from './work-orders.ts'

const motif = { prompt: '雪山 <b>&\u0000\ud800', seed: 'seed', width: 170, height: 96 }

it.each<WorkOrder>([
  { kind: 'image', ...motif, format: 'png', count: 4, withGrid: true },
  { kind: 'image', ...motif, format: 'jpeg', count: 1 },
  { kind: 'image', ...motif, format: 'webp', count: 2 },
  { kind: 'video', ...motif, seconds: 2, withSound: true },
  { kind: 'video', ...motif, seconds: 1, withSound: false },
  { kind: 'audio', seed: 'seed', format: 'mp3', seconds: 5 },
  { kind: 'audio', seed: 'seed', format: 'wav', seconds: 1.5 },
])('makes distinct, repeatable files that are what they announce: $kind $format', async (order) => {
  const files = await makeFiles(order, writeVideo)
  for (const { bytes, ...announced } of files) {
    expect(await inspectMedia(Buffer.from(bytes), announced.kind)).toEqual(announced)
  }
  const digests = files.map((file) => sha256Hex(file.bytes))
  expect(new Set(digests).size).toBe(files.length)
  expect((await makeFiles(order, writeVideo)).map((file) => sha256Hex(file.bytes))).toEqual(digests)
})

// One wrong bit makes these undecodable. After a deliberate change, play the files before renewing a digest.
it('writes the bit streams that decoders are known to accept', () => {
  const still = { width: 170, height: 96, pixels: Uint8Array.from({ length: 170 * 96 * 3 }, (_, index) => index) }
  expect(sha256Hex(writeVideo({ still, seconds: 1, withSound: true, seed: 'seed' }))).toMatchInlineSnapshot(
    `"2d31753334250474834068acfe502392145c779f961e9695a04fde5ca43139cb"`,
  )
  expect(sha256Hex(writeMp3('seed', 1).bytes)).toMatchInlineSnapshot(
    `"9823e5128762bfeb6a642593cf8801b3de4f6478c61c42277d6a700dcb5ec2de"`,
  )
})

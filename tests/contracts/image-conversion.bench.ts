/*
 * Measures how long the event loop is blocked while the codec's child process turns a large
 * picture into a TIFF. It uses the built application in the output folder, so a build has to
 * exist. The time of one plain copy of the pixels is measured beforehand and subtracted from the
 * median stall.
 */
import { createHash } from 'node:crypto'
import { join, resolve } from 'node:path'
import { startChildProgram } from '#desktop/child-programs.ts'
import { CODEC_FOLDER } from '#main/extensions/formats/codec/codec-files.ts'
import { createEditorFormats, createFormatProcess } from '#main/extensions/formats/editor-formats.ts'
import { type Benchmark, longestStall, median, medianTime } from '#shared/kit/benchmark.ts'

const SIDE = 2048
const ROUNDS = 9
const STALL_LIMIT_MS = 50

/** How long the application stands still while a large picture becomes a TIFF, in the real program. */
const benchmark: Benchmark = async () => {
  const out = resolve(process.env['TESSARY_OUT'] || 'out')
  const formats = createEditorFormats({
    process: createFormatProcess({
      directory: join(out, 'resources', CODEC_FOLDER),
      spawn: (cwd) => startChildProgram('codec', { env: {}, cwd, stdio: 'pipe', entry: join(out, 'main', 'start.js') }),
    }),
  })
  // Opaque pixels with a slow gradient. Values wrap at 256 when stored: byte 524288 gives 524288 /
  // 2048 = 256, which becomes 0.
  const pixels = new Uint8Array(SIDE * SIDE * 4).map((_, at) => (at % 4 === 3 ? 255 : at / SIDE))
  const request = {
    action: 'format-convert',
    requestId: 'tiff',
    value: { operation: 'tiff', width: SIDE, height: SIDE, dpi: 300, bytes: pixels.buffer },
  }
  const copy = await medianTime(ROUNDS, () => pixels.slice())
  const digest = await medianTime(ROUNDS, () => createHash('sha256').update(pixels).digest())
  console.log(`a copy of the pixels takes ${copy.toFixed(1)} ms, their digest ${digest.toFixed(1)} ms`)
  const stalls: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    stalls.push(await longestStall(() => formats.perform({ id: 'session' }, request, () => true)))
  }
  // A median stall of 12 ms with a copy of 5 ms would be reported as 7; a stall shorter than the
  // copy counts as 0.
  return [
    {
      name: 'longest stall while 2048 x 2048 pixels become a TIFF, beyond their copy',
      value: Math.max(0, median(stalls) - copy),
      baseline: STALL_LIMIT_MS,
      limit: 1,
    },
  ]
}
export default benchmark

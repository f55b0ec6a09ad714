/*
 * Times a tone job on a large picture through the whole job path, and beside it the same parts
 * done by hand. Each round takes the job, then digest and copy, the bare loop and an idle worker,
 * and finally the longest stall of the main loop during a second job. The medians of these samples
 * make the two rows that are returned.
 */
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { IMAGE_EDITOR_ID } from '#shared/extensions/contract.ts'
import type { ToneAdjustment } from '#shared/extensions/editor/parameters/types.ts'
import { runLoop } from '#shared/extensions/editor/pixels/loop.ts'
import { toneLoop } from '#shared/extensions/editor/pixels/tone.ts'
import { type Benchmark, longestStall, median } from '#shared/kit/benchmark.ts'
import { createEditorJobs } from './editor-jobs.ts'
import { createWorkerProcess } from './process-in-worker.ts'

const ROUNDS = 9
const SIDE = 2048
const OWNER = { sessionId: '0'.repeat(48), extensionId: IMAGE_EDITOR_ID, extensionDigest: '0'.repeat(64), hostApi: 3 }
const ADJUSTMENT: ToneAdjustment = { kind: 'hueSaturation', parameters: { hue: 20, saturation: 10, lightness: 0 } }
const WORKER = join(import.meta.dirname, 'pixel-worker.worker.js')

const timeOf = async (work: () => unknown) => {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** One digest and one copy, which the main loop cannot be spared. */
function digestAndCopy(pixels: ArrayBuffer): void {
  createHash('sha256').update(new Uint8Array(pixels)).digest()
  pixels.slice(0)
}

/** A worker that has loaded the same script, and its end. */
async function startAndEndWorker(): Promise<void> {
  // No job is sent to it, so nothing but its start and end is added to the baseline.
  const worker = new Worker(WORKER, { env: {}, workerData: { runtimeRoot: '' } })
  await new Promise((resolve) => worker.once('online', resolve))
  await worker.terminate()
}

const benchmark: Benchmark = async () => {
  // The upper byte of a 32-bit product: the bytes vary but are the same in each run, beginning
  // with 0, 158, 60. At four bytes a pixel this makes 16 MiB.
  const pixels = new Uint8Array(SIDE * SIDE * 4).map((_, at) => (at * 2_654_435_761) >>> 24).buffer
  const jobs = createEditorJobs({ process: createWorkerProcess({ runtimeRoot: '', workerPath: WORKER }) })
  jobs.open(OWNER)
  // The same `pixels` serve every round and are read here again between the jobs, so a run must
  // leave this buffer attached.
  const run = (requestId: string) =>
    jobs.run(
      OWNER,
      {
        protocol: 'tessary-image-editor-job-v1',
        requestId,
        revision: 0,
        operation: 'tone',
        width: SIDE,
        height: SIDE,
        parameters: ADJUSTMENT,
        inputs: { pixels, mask: null },
      },
      () => true,
    )
  const samples = { job: [] as number[], bare: [] as number[], stall: [] as number[], bareStall: [] as number[] }
  // The two take turns, so that both meet the same load.
  for (let round = 0; round < ROUNDS; round++) {
    samples.job.push(await timeOf(() => run(`job-${round}`)))
    const needed = await timeOf(() => digestAndCopy(pixels))
    const loop = await timeOf(() =>
      runLoop(toneLoop({ width: SIDE, height: SIDE, data: new Uint8Array(pixels) }, ADJUSTMENT, null)),
    )
    samples.bare.push(needed + loop + (await timeOf(startAndEndWorker)))
    samples.stall.push(await longestStall(() => run(`stall-${round}`)))
    // This work is synchronous, so its whole duration is a stall of the main loop and can be set
    // against the one measured above.
    samples.bareStall.push(await timeOf(() => digestAndCopy(pixels)))
  }
  // With nine rounds the median is the fifth smallest sample, so a single slow round does not move
  // it. For the second row, a stall of 70 ms with 30 ms for digest and copy gives 40; a negative
  // difference counts as 0.
  return [
    {
      name: 'a tone job of 2048 by 2048, against its parts done bare',
      value: median(samples.job),
      baseline: median(samples.bare),
      limit: 1.5,
    },
    {
      name: 'what it holds the main loop beyond digest and copy, against 50 ms',
      value: Math.max(0, median(samples.stall) - median(samples.bareStall)),
      baseline: 50,
      limit: 1,
    },
  ]
}

export default benchmark

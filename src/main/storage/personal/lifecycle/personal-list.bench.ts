/*
 * Measures how long listing and renaming take over 200 stored canvases, against reading, parsing
 * and hashing every one of them bare. One test storage makes the canvases in a temporary folder,
 * and a second one over the same folder is then listed and renamed. The three figures share one
 * baseline, and the worker and the folder are given up even when a step throws.
 */
import { mkdtempSync, readFileSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { sha256 } from '#primitives'
import { type Benchmark, medianTime } from '#shared/kit/benchmark.ts'
import { BUILT_WORKER_PATH, createCanvasWorker } from '../../projects/canvases/canvas-worker.ts'
import { measure } from '../../projects/canvases/save-measurement.ts'
import { createTestStorage, primaryOf, succeeded, withoutFlushes } from '../testing.ts'

const CANVAS_COUNT = 200
/**
 * Five characters of three UTF-8 bytes each, 20,000 times over: 100,000 characters, 300,000 bytes.
 */
const TEXT_OF_300_KB = '海港夜雨，'.repeat(20_000)

function readBare(path: string): void {
  const text = readFileSync(path).toString()
  JSON.parse(text)
  sha256(text)
}

const benchmark: Benchmark = async () => {
  const folder = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-bench-')))
  const worker = createCanvasWorker({ workerPath: BUILT_WORKER_PATH })
  try {
    // Flushes are off just while the canvases are made, and are back before anything is timed.
    const restoreFlushes = await withoutFlushes()
    const { create } = createTestStorage(folder)
    const canvases = Array.from({ length: CANVAS_COUNT }, () => create(TEXT_OF_300_KB))
    restoreFlushes()
    const baseline = await medianTime(1, () => canvases.map(primaryOf).forEach(readBare))

    const { lifecycle } = createTestStorage(folder, { worker })
    async function list(): Promise<void> {
      await lifecycle.readChangedCanvases()
      lifecycle.recoverTransactions()
      lifecycle.listCanvases()
    }
    // The round number picks the canvas, so different rounds rename different ones.
    const rename = async (round: number) => succeeded(await lifecycle.renameCanvas(canvases[round]!.canvasId, '海港'))
    const figure = (name: string, value: number) => ({
      name: `${CANVAS_COUNT} personal canvases of 300 kB: ${name}, against parsing all`,
      value,
      baseline,
      limit: 0.5,
    })
    return [
      figure('longest hold of the first listing', (await measure(list)).hold),
      figure('a later listing', await medianTime(5, list)),
      figure('a rename', await medianTime(5, rename)),
    ]
  } finally {
    worker.dispose()
    rmSync(folder, { recursive: true })
  }
}

export default benchmark

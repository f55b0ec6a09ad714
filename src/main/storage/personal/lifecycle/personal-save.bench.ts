/*
 * Measures the save of a 20 MB canvas in two ways: how long it holds the event loop, against a
 * fixed budget, and how long it lasts, against the same file work done bare. Both sides get the
 * same pieces and run five rounds through the same measuring function. The bare side works in a
 * subfolder of its own, so it does not touch the stored canvas.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { sha256 } from '#primitives'
import { type Benchmark, median } from '#shared/kit/benchmark.ts'
import { writeFileDurable } from '#main/platform/files/atomic-publish.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { canvasOf20Megabytes, HOLD_BUDGET_MS, measure } from '../../projects/canvases/save-measurement.ts'
import { BUILT_WORKER_PATH, createCanvasWorker } from '../../projects/canvases/canvas-worker.ts'
import { createTestStorage, QUIET_PAGE, succeeded } from '../testing.ts'

/** The writes, reads, hashes and parses of a save, without any of its proofs and records. */
function saveBare(folder: string, pieces: readonly string[]): void {
  // Written beside the target and renamed over it, so the bare side pays for a durable write and a
  // rename as well.
  function write(name: string, text: string): void {
    writeFileDurable(join(folder, 'next'), text)
    renameSync(join(folder, 'next'), join(folder, name))
  }
  function read(name: string): string {
    const text = readFileSync(join(folder, name)).toString()
    JSON.parse(text)
    sha256(text)
    return text
  }
  // The pieces are one JSON text cut up, so they have to be joined before they parse.
  const next = prettyJson(JSON.parse(pieces.join('')))
  sha256(next)
  // The old version goes to the backup and is read back before the primary is replaced. That makes
  // three reads and two writes a round.
  write('backup', read('primary'))
  read('backup')
  write('primary', next)
  read('primary')
}

const benchmark: Benchmark = async () => {
  const folder = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-bench-')))
  const worker = createCanvasWorker({ workerPath: BUILT_WORKER_PATH })
  const pieces = canvasOf20Megabytes()
  const { lifecycle, create } = createTestStorage(folder, { worker })
  const bareFolder = join(folder, 'bare')
  try {
    const { canvasId } = create()
    const save = async () => succeeded(await lifecycle.saveCanvasQueued(canvasId, pieces, QUIET_PAGE))
    // This first save is not measured. It puts the 20 MB in place, so that each measured round
    // replaces a canvas of full size.
    await save()
    const rounds = []
    for (let round = 0; round < 5; round += 1) rounds.push(await measure(save))

    mkdirSync(bareFolder)
    // The bare side needs an old version to back up in its first round too.
    writeFileDurable(join(bareFolder, 'primary'), prettyJson(JSON.parse(pieces.join(''))))
    const bare = []
    for (let round = 0; round < 5; round += 1) bare.push(await measure(() => saveBare(bareFolder, pieces)))
    return [
      {
        name: 'save of a 20 MB personal canvas: longest hold of the loop, against budget',
        value: Math.max(...rounds.map(({ hold }) => hold)),
        baseline: HOLD_BUDGET_MS,
        limit: 1,
      },
      {
        name: 'save of a 20 MB personal canvas: duration, against the bare work',
        value: median(rounds.map(({ total }) => total)),
        baseline: median(bare.map(({ total }) => total)),
        limit: 1.5,
      },
    ]
  } finally {
    worker.dispose()
    rmSync(folder, { recursive: true })
  }
}

export default benchmark

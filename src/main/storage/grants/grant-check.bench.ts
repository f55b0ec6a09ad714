/*
 * Compares the full check of a live grant with one strict read of the same 20 MB canvas. The check
 * runs on requests of the page, so it must cost a small fraction of reading the file.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Benchmark, medianTime } from '#shared/kit/benchmark.ts'
import { strictReadWorkflowFile } from '../projects/canvases/canvas-file.ts'
import { updateProjectFile } from '../projects/metadata-folder.ts'
import { putFile, testCanvas } from '../projects/testing.ts'
import { createCanvasStorageRuntime } from './runtime.ts'
import type { Sender } from './types.ts'

const FILE = 'a.kelpflow.json'

const benchmark: Benchmark = async () => {
  const root = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-bench-')))
  try {
    // Each text has 170 times 6, so 1,020 characters, and 20,000 of them make about 20 MB.
    const nodes = Array.from({ length: 20_000 }, (_, index) => ({ id: `node-${index}`, text: 'rain, '.repeat(170) }))
    putFile(join(root, FILE), testCanvas('a', { v2Canvas: { nodes } }))
    updateProjectFile(root)
    const storage = createCanvasStorageRuntime({ assertVerifiedProjectRoot: () => root })
    // A page that never navigates or closes, so nothing ends the grant during the measurement.
    const sender: Sender = { id: 1, on: () => () => undefined, isDestroyed: () => false }
    const { storageActivationId: activationId } = storage.prepareProjectActivation({ sender }, root, FILE)
    // No commit is needed: activation already makes this the page's current context, which is what
    // resolving looks for.
    const { grantId } = storage.authority.activateIssued(sender, { activationId })
    return [
      {
        name: 'full grant check on a 20 MB canvas, against one strict read',
        value: await medianTime(50, () => storage.authority.resolve(sender, grantId)),
        baseline: await medianTime(5, () => strictReadWorkflowFile(join(root, FILE))),
        limit: 0.05,
      },
    ]
  } finally {
    rmSync(root, { recursive: true })
  }
}

export default benchmark

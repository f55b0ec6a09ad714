/*
 * Measures saving a 20 MB canvas through the worker thread, both for how long the event loop is
 * held and for how long the save takes. The threaded save runs five times in one temporary root,
 * then one blocking save of the same text gives the baseline for duration. The worker and the
 * folder are removed even when a round fails.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Benchmark, median } from '#shared/kit/benchmark.ts'
import { assertLifecycleManagedLayout } from '../managed-paths.ts'
import { projectWorkflowSaveSteps, saveProjectWorkflowPayload } from './canvas-save.ts'
import { BUILT_WORKER_PATH, createCanvasWorker } from './canvas-worker.ts'
import { canvasOf20Megabytes, HOLD_BUDGET_MS, measure } from './save-measurement.ts'
import { runResponsively } from './steps.ts'

const FILE = 'a.kelpflow.json'

const benchmark: Benchmark = async () => {
  const root = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-bench-')))
  const worker = createCanvasWorker({ workerPath: BUILT_WORKER_PATH })
  const json = canvasOf20Megabytes()
  async function saveInThread(): Promise<void> {
    // Encoded anew in each round, because running a job in the thread gives its bytes away; the
    // string pieces stay usable.
    const text = await worker.encodeCanvas(json)
    const steps = projectWorkflowSaveSteps(root, FILE, text, { runJob: worker.jobsFor(text.content.length) })
    await runResponsively(steps, () => assertLifecycleManagedLayout(root))
  }
  try {
    const rounds = []
    for (let round = 0; round < 5; round += 1) rounds.push(await measure(saveInThread))
    const blocking = await measure(() => saveProjectWorkflowPayload(root, FILE, JSON.parse(json.join(''))))
    // The worst round counts for the hold, while the median keeps one slow round from deciding the
    // duration.
    const hold = Math.max(...rounds.map((round) => round.hold))
    const total = median(rounds.map((round) => round.total))
    return [
      {
        name: 'save of a 20 MB canvas: longest hold of the loop, against budget',
        value: hold,
        baseline: HOLD_BUDGET_MS,
        limit: 1,
      },
      {
        name: 'save of a 20 MB canvas: duration, against the blocking save',
        value: total,
        baseline: blocking.total,
        limit: 2,
      },
    ]
  } finally {
    worker.dispose()
    rmSync(root, { recursive: true })
  }
}

export default benchmark

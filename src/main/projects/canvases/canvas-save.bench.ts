/*
 * Measures how long saving a large canvas holds the event loop and how long it takes in all. The
 * stepwise save, with its encoding in a worker, runs five times; a blocking save of the same
 * canvas then gives the baseline for the duration.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Benchmark, median } from '../../../shared/benchmark.ts'
import { workflowJsonPieces } from '../../../shared/workflow-payload.ts'
import { assertLifecycleManagedLayout } from '../managed-paths.ts'
import { testCanvas } from '../testing.ts'
import { projectWorkflowSaveSteps, saveProjectWorkflowPayload } from './canvas-save.ts'
import { BUILT_WORKER_PATH, createCanvasWorker } from './canvas-worker.ts'
import { runResponsively } from './steps.ts'

const FILE = 'a.kelpflow.json'
const HOLD_BUDGET_MS = 50

/**
 * Each text repeats a 30-character phrase 30 times, so 20,000 nodes carry 18 million characters
 * before ids and positions are added.
 */
function canvasOf20Megabytes(): string[] {
  const nodes = Array.from({ length: 20_000 }, (_, index) => ({
    id: `node-${index}`,
    position: { x: index * 1.5, y: index % 700 },
    data: { kind: 'text', text: `第 ${index} 场：${'rain on the harbour at night, '.repeat(30)}` },
  }))
  return workflowJsonPieces(testCanvas('a', { v2Canvas: { nodes } }))
}

async function measure(save: () => unknown): Promise<{ hold: number; total: number }> {
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  // Lets the monitor's timer start ticking before the save, and stays outside `total`.
  await sleep(5)
  const start = performance.now()
  await save()
  const total = performance.now() - start
  // A hold at the very end of the save is recorded only when the delayed timer fires, so the loop
  // must turn once more before the monitor is disabled.
  await sleep(5)
  delays.disable()
  // The monitor counts in nanoseconds: 42,000,000 becomes 42 ms.
  return { hold: delays.max / 1e6, total }
}

const benchmark: Benchmark = async () => {
  const root = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-bench-')))
  const worker = createCanvasWorker({ workerPath: BUILT_WORKER_PATH })
  const json = canvasOf20Megabytes()
  async function saveInThread(): Promise<void> {
    const text = await worker.encodeCanvas(json)
    const steps = projectWorkflowSaveSteps(root, FILE, text, { runJob: worker.jobsFor(text.content.length) })
    await runResponsively(steps, () => assertLifecycleManagedLayout(root))
  }
  try {
    const rounds = []
    for (let round = 0; round < 5; round += 1) rounds.push(await measure(saveInThread))
    // Parsing the joined text happens inside the measured call, so it counts towards the baseline.
    const blocking = await measure(() => saveProjectWorkflowPayload(root, FILE, JSON.parse(json.join(''))))
    // The worst round decides the hold, while the median keeps one slow round from deciding the
    // duration: 900, 950, 1000, 1100 and 3000 ms give 1000.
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

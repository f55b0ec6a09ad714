/*
 * Builds a large canvas as JSON pieces and measures a save's total time and the longest delay of
 * the event loop around it, both in milliseconds.
 */
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { workflowJsonPieces } from '#shared/bridge/workflow-payload.ts'
import { testCanvas } from '../testing.ts'

// What the benchmarks of project and personal saves share.

export const HOLD_BUDGET_MS = 50

export function canvasOf20Megabytes(): string[] {
  // The repeated sentence has 30 characters, so the nodes hold 20,000 × 900, or 18 million, before
  // ids and positions.
  const nodes = Array.from({ length: 20_000 }, (_, index) => ({
    id: `node-${index}`,
    position: { x: index * 1.5, y: index % 700 },
    data: { kind: 'text', text: `第 ${index} 场：${'rain on the harbour at night, '.repeat(30)}` },
  }))
  return workflowJsonPieces(testCanvas('a', { v2Canvas: { nodes } }))
}

export async function measure(save: () => unknown): Promise<{ hold: number; total: number }> {
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  await sleep(5)
  const start = performance.now()
  await save()
  const total = performance.now() - start
  // The monitor notes a delay only when its timer next fires, so a hold at the very end of the
  // save needs this wait to be counted.
  await sleep(5)
  delays.disable()
  // The histogram counts in nanoseconds.
  return { hold: delays.max / 1e6, total }
}

/*
 * Describes a running or queued node by its start time and a label, and formats elapsed time for
 * display.
 */
import { normalizeRunStage } from '#shared/canvas/draft/generation-data.ts'
import { productionNodeKind } from '#shared/canvas/nodes/node-types.ts'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import { finiteOr } from '#shared/kit/values.ts'
import { buildRunFrame } from '#pages/canvas/engine/painters/run/run-frame.ts'

export interface RunningHint {
  readonly nodeId: string
  readonly startedAt: number
  readonly label: string
}

export function describeRunningNode(node: RuntimeNode | undefined): RunningHint | null {
  if (!node || !productionNodeKind(node)) return null
  const { runStatus, runRequestedAt, runStartedAt, runStage, runProgress } = node.content
  // The request time is preferred to the start time. Missing or non-finite times become 0 and are
  // passed over; if neither is positive, there is no hint.
  const startedAt = [runRequestedAt, runStartedAt].map((time) => finiteOr(time, 0)).find((time) => time > 0)
  if ((runStatus !== 'running' && runStatus !== 'queued') || !startedAt) return null
  const { stage, statusText, progressDeterminate, progressValue } = buildRunFrame(
    0,
    finiteOr(runProgress, null),
    normalizeRunStage(runStage),
  )
  // A percentage appears only for measurable progress in the processing stage: 0.426 gives 43%.
  const percent = progressDeterminate && stage === 'processing' ? `，${Math.round(progressValue * 100)}%` : ''
  return { nodeId: node.id, startedAt, label: `${statusText}${percent}` }
}

/**
 * 65500 ms gives `1:05` and a negative time `0:00`. Minutes run on past the hour, so 3600000 ms
 * gives `60:00`.
 */
export function formatElapsed(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}

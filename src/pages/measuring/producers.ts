import type { LongMemorySummary, StandardReport, StandardRun } from '#shared/measuring/standard-report.ts'
import type { V3Run } from '#shared/measuring/v3-report.ts'
import type { MeasuredCanvas } from './measured-canvas.ts'

export interface RunTurn {
  readonly canvas: MeasuredCanvas
  /** From 0. */
  readonly runIndex: number
}

/** What the script leaves. The layout and the fit belong to spatial runs. */
export type ScriptRun = Pick<StandardRun, 'capture' | 'interactionScript'> &
  Pick<StandardReport, 'layoutProfile' | 'wholeWorldFit'>

/** Who measures what. Each begins and ends on the canvas as it was opened, at rest. */
export interface Producers {
  /** The six phases of the script, under the probe of `canvas.context.request`. */
  readonly runScript: (turn: RunTurn) => Promise<ScriptRun>
  /** The same for a round of the long-memory mode: browsing, then rest. */
  readonly runMemoryRound: (turn: RunTurn) => Promise<ScriptRun>
  readonly summarizeMemory: (runs: readonly StandardRun[], environment: unknown) => LongMemorySummary
  /** After the script of `planning-100-v1`. */
  readonly dragLinks: (turn: RunTurn) => Promise<NonNullable<StandardRun['connectionPreviewPerformance']>>
  /** After the script of `media-real-30-v1`. */
  readonly visitMedia: (turn: RunTurn) => Promise<NonNullable<StandardRun['mediaLifecycle']>>
  readonly runV3: (turn: RunTurn) => Promise<V3Run>
}

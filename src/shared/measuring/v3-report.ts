// The report of the three V3 scenarios. No key may name a path, a text, a node or anything else that is private.
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { MeasuringFailureCode, V3ScenarioId } from './ids.ts'

export const CANVAS_V3_PERFORMANCE_REPORT_KIND = 'tessary-v3-canvas-performance'

interface MetricSummary {
  readonly count: number
  readonly maxMs: number
  readonly p50Ms: number
  readonly p95Ms: number
}

export interface FrameMetrics extends MetricSummary {
  /** Between neighbouring frames: one fewer than `count`. */
  readonly intervalsMs: readonly number[]
  readonly longFrames50: number
  readonly longFrames100: number
}

export interface LatencyMetrics extends MetricSummary {
  readonly longSamples50: number
  readonly longSamples100: number
}

export interface AssistantPresentationMetrics {
  readonly agentChatCommits: number
  readonly appShellCommits: number
  readonly canvasCoreCommits: number
  readonly projectionPublishes: number
  readonly projectionReads: number
  readonly scrollMeasures: number
  readonly scrollWrites: number
}

export interface FocusCueMetrics {
  readonly issued: number
  readonly executed: number
  readonly skipped: number
  readonly canceled: number
}

export interface RepeatedSpaceInterval {
  readonly intervalMs: 80 | 140 | 180
  readonly cycles: number
  readonly completedCycles: number
  readonly pointerDownsAccepted: number
  readonly pointerMovesAccepted: number
  readonly pointerUpsAccepted: number
  readonly firstMoveLatency: LatencyMetrics
  readonly secondMoveLatency: LatencyMetrics
  readonly reactCommitsDuringBurst: number
  readonly sceneTargetResolutions: number
  readonly edgeHitTests: number
  readonly synchronousDraftProjections: number
  readonly qualityRunsWhileActive: number
  readonly historyRefreshes: number
}

export interface RepeatedSpaceEvidence {
  readonly intervals: readonly RepeatedSpaceInterval[]
  readonly totalCompletedCycles: number
  readonly canceledPointerEvents: number
  readonly idleDraftProjections: number
  readonly idleQualityRuns: number
  readonly idleReactCommits: number
  readonly finalViewportMatchedFlush: boolean
}

export interface MediaVisualMetrics {
  readonly failed: number
  readonly imageObserved: number
  readonly videoObserved: number
  readonly audioObserved: number
  readonly imageReady: number
  readonly videoReady: number
  readonly audioReady: number
}

/** What became of the drag: a sample for each move. Snapped, the node is shown elsewhere than the pointer leads it. */
export interface MotionMetrics {
  readonly samples: number
  readonly snappedTransitions: number
  readonly unsnappedSamples: number
  readonly longestStationaryRun: number
  readonly stationarySteps: number
}

export interface V3Run {
  readonly durationMs: number
  readonly inputUpdates: number
  readonly presentedFrames: number
  readonly scenePublishes: number
  /** From the release to the scene that holds the new position. */
  readonly finalizationMs: number
  readonly gridSnapEnabled: boolean
  readonly miniMapVisible: boolean
  readonly spacePanFirstPresentationMs: number
  readonly displayFrameMetrics: FrameMetrics
  readonly inputPresentationMetrics: LatencyMetrics
  readonly motionMetrics: MotionMetrics
  readonly assistantPresentationMetrics: AssistantPresentationMetrics
  readonly focusCueMetrics: FocusCueMetrics
  readonly repeatedSpaceGestures: RepeatedSpaceEvidence
  readonly mediaVisualMetrics: MediaVisualMetrics
}

export interface V3Scenario {
  readonly id: V3ScenarioId
  readonly summary: {
    readonly nodeCount: number
    readonly imageCount: number
    readonly videoCount: number
    readonly audioCount: number
  }
}

/** What the page hands over, once. The main process adds the environment and the integrity of the source. */
export interface V3Report {
  readonly reportKind: typeof CANVAS_V3_PERFORMANCE_REPORT_KIND
  readonly schemaVersion: 1
  readonly status: 'complete' | 'failed'
  readonly surface: 'production-v3'
  /** As the context gave it. */
  readonly environment: UnknownRecord
  readonly scenario: V3Scenario
  readonly requestedRuns: number
  readonly runs: readonly V3Run[]
  /** What ended the measurement early. */
  readonly failure?: { readonly code: MeasuringFailureCode }
}

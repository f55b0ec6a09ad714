// The report of every scenario that is not measured as V3.
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { MediaKind } from '#shared/media/media-kinds.ts'
import type { MeasuringFailureCode, StandardScenarioId } from './ids.ts'
import type {
  FrameFigures,
  InteractionScript,
  MeasuredLayout,
  SpatialDetailBudget,
  SpatialPhaseMetric,
  SpatialRealInputSegment,
  WholeWorldFit,
} from './spatial-evidence.ts'

/**
 * Only `pass` proves a required check: `unmeasured` is reported there just like `fail`.
 */
export type Verdict = 'pass' | 'fail' | 'unmeasured'

/**
 * The names are the keys of `verdicts` and the entries of `requiredChecks`. `as const` keeps them
 * as literals, so that the type below can be drawn from the list.
 */
export const STANDARD_CHECKS = [
  /** Every run's script went through all of its phases. */
  'scriptCompleted',
  'connectionPreviewMeasured',
  'offscreenMediaIdle',
  'mediaRecoveryWithin500Ms',
  'longMemoryStable',
] as const
/** Of `media-real-30-v1`: every node of it shows a medium. */
export const MEASURED_MEDIA_NODES = 30
/**
 * Follows the list above: a name added there is at once permitted in `requiredChecks` and in
 * `verdicts`.
 */
export type StandardCheck = (typeof STANDARD_CHECKS)[number]

/** Memory of the page's process; a figure that the system does not give is null. */
export interface RendererMemory {
  /**
   * Null means not known and must not be read as 0, which would pass for a real figure in a
   * comparison.
   */
  readonly rendererProcessId: number | null
  readonly rendererPrivateBytes: number | null
  readonly rendererResidentSetBytes: number | null
  /** In use for scripts, elements and buffers, and the scripts' part of it. */
  readonly rendererUsedHeapBytes: number | null
  readonly usedJsHeapBytes: number | null
}

export interface MemorySample extends RendererMemory {
  /** From the start of the round. */
  readonly atMs: number
  /**
   * Tells samples taken while browsing from those taken at rest, with a kind of its own for the
   * final one at rest.
   */
  readonly sampleKind: 'browse' | 'idle' | 'idle-final'
}

/**
 * The one list of counters from which `ConnectionTrace` takes its keys. A counter added here
 * becomes obligatory in `start`, `end` and `delta` of every trace.
 */
export const CONNECTION_TRACE_COUNTERS = [
  'acceptedPointerUpdates',
  'draftSyncs',
  'edgeDraws',
  'nodeInteractions',
  'nodeRenders',
  'pointerMoveInputs',
  'pointerStateCommits',
  'previewRafCancels',
  'previewRafFlushes',
  'previewRafRequests',
  'previewRenders',
  'relationshipWrites',
  'selectedNodeRenders',
  'snapStateCommits',
  'snapTargetTransitions',
  'viewportFrames',
  'workspaceRootRenders',
] as const
export type ConnectionTrace = Readonly<Record<(typeof CONNECTION_TRACE_COUNTERS)[number], number>>

/**
 * Evidence of the link drags in one run. It is checked in standard mode alone, from the report as
 * the page submitted it.
 */
export interface ConnectionPreviewEvidence {
  readonly schemaVersion: 1
  readonly scriptRevision: string
  readonly observationKind: 'automatic'
  readonly gestureCount: number
  readonly pointerMoveCount: number
  readonly quiescenceMs: number
  readonly routeFixtureReady: boolean
  /**
   * The keys of these four records are open, so the type does not tell which of them are there; a
   * reader has to reckon with an absent one.
   */
  readonly frameCounts: Readonly<Record<string, number>>
  readonly gestureBoundaries: Readonly<Record<string, number>>
  readonly pointerMoveCounts: Readonly<Record<string, number>>
  readonly routeCounts: Readonly<Record<string, number>>
  readonly animationFrames: number
  readonly durationMs: number
  readonly completed: boolean
  readonly graphUnchanged: boolean
  /**
   * Signatures of the graph from both ends of the measurement, kept beside the flag
   * `graphUnchanged`. The type does not tie the flag to them.
   */
  readonly graphSignatures: { readonly start: string; readonly end: string }
  /**
   * `delta` is a figure of its own and not worked out by the type, so whoever fills it has to keep
   * it in line with `start` and `end`.
   */
  readonly renderTrace: {
    readonly start: ConnectionTrace
    readonly end: ConnectionTrace
    readonly delta: ConnectionTrace
  }
  /**
   * Flags and numbers stand side by side here, so a value has to be narrowed before it is used.
   */
  readonly groupPreviewContract: Readonly<Record<string, boolean | number>>
}

/**
 * Where a node stands in relation to the viewport. `active` is not among these levels, since it
 * does not say where a node is.
 */
export type MediaViewportLevel = 'visible' | 'near' | 'offscreen'

export interface MediaActivity {
  readonly counts: Readonly<Record<'active' | MediaViewportLevel, number>>
  readonly nodes: readonly {
    readonly nodeId: string
    /**
     * Can be `active`, which would hide the node's place; `viewportLevel` beside it still tells
     * that.
     */
    readonly level: 'active' | MediaViewportLevel
    readonly viewportLevel: MediaViewportLevel
  }[]
}

/**
 * Needs a count for every media kind and for `total`, so a new kind has to be counted wherever
 * this is built. The type does not make `total` the sum of the others.
 */
export type MediaElementCounts = Readonly<Record<MediaKind | 'total', number>>

/**
 * The same four tallies are used for the whole page and for a single node, which lets both be read
 * in the same way.
 */
interface MediaElementFigures {
  readonly elements: MediaElementCounts
  readonly playing: MediaElementCounts
  readonly ready: MediaElementCounts
  readonly recognizable: MediaElementCounts
}

export interface MediaElementSnapshot extends MediaElementFigures {
  readonly nodes: readonly (MediaElementFigures & { readonly nodeId: string })[]
}

/**
 * Evidence for two moments: media at rest while offscreen, and media coming back. Both hold the
 * activity and the elements found, so that `passed` need not be taken on its word. It is checked
 * for `media-real-30-v1` in standard mode only.
 */
export interface MediaLifecycleEvidence {
  readonly offscreenIdle: {
    readonly passed: boolean
    readonly observationDelayMs: number
    readonly expectedNodeCount: number
    readonly activity: MediaActivity
    readonly dom: MediaElementSnapshot
  }
  readonly recovery: {
    readonly passed: boolean
    readonly timedOut: boolean
    /**
     * Can be left out, so `passed` and `timedOut` have to be read before this figure is relied on.
     */
    readonly recoveryMs?: number
    readonly activity: MediaActivity
    readonly dom: MediaElementSnapshot
  }
}

/** All figures of one run; ids of nodes stand in its media evidence alone, and never reach the file. */
export interface StandardCapture {
  /**
   * A literal and not a number, so a capture with another version does not fit this type.
   */
  readonly schemaVersion: 1
  readonly captureId: string
  readonly runIndex: number
  readonly scenarioId: StandardScenarioId
  readonly startedAt: string
  readonly endedAt: string
  readonly durationMs: number
  /** From the page's start to the first frame of the canvas. */
  readonly timeToInteractiveMs: number
  readonly visibility: 'visible' | 'hidden'
  readonly declaredCounts: { readonly nodeCount: number; readonly edgeCount: number; readonly mediaCount: number }
  /** Over the whole run. */
  readonly metrics: { readonly frameCount: number; readonly frames: FrameFigures }
  /**
   * The records here have open keys, unlike `ConnectionTrace`: a misspelt counter is not noticed
   * by the compiler.
   */
  readonly renderTrace: Readonly<Record<string, number>>
  readonly activity: Readonly<Record<string, number>>
  readonly dom: Readonly<Record<string, number>>
  readonly mediaPlayback: Readonly<Record<string, number>>
  readonly memorySamples: readonly MemorySample[]
  // Spatial runs
  readonly phaseMetrics?: readonly SpatialPhaseMetric[]
  /**
   * Exactly two entries, pan and then zoom: the spatial check goes by position.
   */
  readonly realInputSegments?: readonly SpatialRealInputSegment[]
  readonly detailBudget?: SpatialDetailBudget
}

export interface StandardRun {
  readonly capture: StandardCapture
  readonly session: {
    readonly sessionId: string
    readonly benchmarkDraftSignature: string
    readonly endedAt: string
    readonly outcome: 'completed' | 'failed'
    /**
     * The same codes as in `MeasuringFailure`, or null where there is no reason to give.
     */
    readonly reason: MeasuringFailureCode | null
    readonly sourceIntegrity?: Readonly<Record<string, boolean | number>>
  }
  /**
   * Its `completed` must be true in every run, or the report is refused and `scriptCompleted` is
   * expected to be `fail`.
   */
  readonly interactionScript: InteractionScript
  /** Only of `planning-100-v1`. */
  readonly connectionPreviewPerformance: ConnectionPreviewEvidence | null
  /** Only of `media-real-30-v1`. */
  readonly mediaLifecycle: MediaLifecycleEvidence | null
}

/**
 * One round of browsing and resting. Durations and samples are `unknown`, so they have to be
 * narrowed before any reckoning, while the figures drawn from them are typed and null where there
 * is none.
 */
export interface LongMemoryRound {
  readonly roundIndex: number
  readonly browseDurationMs: unknown
  readonly idleDurationMs: unknown
  readonly memorySamples: readonly unknown[]
  /**
   * Tells which kind of memory figure the round rests on; values from two sources are not
   * comparable.
   */
  readonly memorySource: 'renderer-private-bytes' | 'renderer-resident-set' | null
  readonly rendererProcessId: number | null
  readonly stableSampleCount: number
  readonly stableSampleSpanMs: number | null
  readonly stableValueBytes: number | null
  readonly idle30sBytes: number | null
  readonly idleSampleAtMs: number | null
  readonly status: 'measured' | 'unmeasured'
}

export interface LongMemorySummary {
  readonly rounds: readonly LongMemoryRound[]
  /**
   * The process id from the environment stands beside the one from the rounds, so that the two can
   * be compared. For the check, the environment of the written report replaces the one that the
   * page submitted.
   */
  readonly environmentRendererProcessId: number | null
  readonly memorySource: LongMemoryRound['memorySource']
  readonly rendererProcessId: number | null
  /**
   * Null where no ratio could be given, which is not the same as a ratio of 0.
   */
  readonly ratio: number | null
  readonly verdict: Verdict
}

export interface MeasuringFailure {
  readonly at: string
  readonly code: MeasuringFailureCode
  readonly reason: MeasuringFailureCode
  readonly submittedRuns: number
  /**
   * A plain string and not a `StandardScenarioId`, so an id outside the known ones can be recorded
   * too.
   */
  readonly submittedScenarioId: string
}

/** What the page hands over, once. The main process checks it, and writes the part of it that is anonymous. */
export interface StandardReport {
  /**
   * `complete` is needed to pass; a report with `failed` gets an error from the run check whatever
   * else it holds.
   */
  readonly status: 'complete' | 'failed'
  readonly observationKind: 'automatic'
  /** As the context gave it. */
  readonly environment: UnknownRecord
  /**
   * Each name here needs a verdict of `pass`. As `verdicts` is partial, a required check may have
   * no verdict at all, and it then counts as unproven.
   */
  readonly requiredChecks: readonly StandardCheck[]
  readonly verdicts: Readonly<Partial<Record<StandardCheck, Verdict>>>
  /**
   * There must be as many as the launch asked for. With an empty list, `scriptCompleted` is
   * expected to be `fail`, so no runs cannot pass for finished ones.
   */
  readonly runs: readonly StandardRun[]
  readonly longMemory?: LongMemorySummary
  readonly failure?: MeasuringFailure
  // Spatial runs
  readonly layoutProfile?: MeasuredLayout
  /**
   * Obligatory under the true overview probe, where it has to show that the whole world fits the
   * canvas.
   */
  readonly wholeWorldFit?: WholeWorldFit
}

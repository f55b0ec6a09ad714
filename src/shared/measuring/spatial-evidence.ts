// What a run shows of the canvas in every phase of the script and while real input moves it.
import type {
  AssistantLengthBucket,
  DiagnosticKind,
  InputStage,
  LayoutProfileId,
  OverviewRejectionReason,
  PhaseId,
  WindowProfileId,
} from './ids.ts'

export interface AnonymousSize {
  readonly height: number
  readonly width: number
}

export interface AnonymousRect extends AnonymousSize {
  readonly x: number
  readonly y: number
}

/** How much detail the canvas shows at one moment. */
export interface SpatialDetailBudget {
  readonly zoom: number
  readonly isLowZoom: boolean
  readonly isInteracting: boolean
  readonly playbackDomGuard: boolean
  readonly mountedNodes: number
  readonly effectiveVisibleNodes: number
  readonly tableControls: number
  readonly tableStaticCells: number
  readonly lowZoomTables: number
  readonly fullDetailTables: number
  readonly activeMediaNodes: number
}

export interface SpatialDetailBudgetPeak {
  readonly interactingSeen: boolean
  readonly lowZoomSeen: boolean
  readonly playbackDomGuardSeen: boolean
  readonly maxActiveMediaNodes: number
  readonly maxEffectiveVisibleNodes: number
  readonly maxFullDetailTables: number
  readonly maxLowZoomTables: number
  readonly maxMountedNodes: number
  readonly maxTableControls: number
  readonly maxTableStaticCells: number
  readonly minZoom: number
  readonly maxZoom: number
}

export interface FrameFigures {
  readonly p50Ms: number
  readonly p95Ms: number
  readonly p99Ms: number
  readonly maxMs: number
  readonly stalls: { readonly over50Ms: number; readonly over100Ms: number; readonly over500Ms: number }
}

export interface SpatialInteractionMetric {
  readonly durationMs: number
  readonly frameCount: number
  readonly edgeDraws: number
  readonly miniMapUpdates: number
  readonly nodeRenders: number
  readonly viewportFrames: number
  readonly workspaceRenders: number
  readonly frames: FrameFigures
  readonly detailBudget: { readonly end: SpatialDetailBudget; readonly peak: SpatialDetailBudgetPeak }
}

export interface SpatialPhaseMetric extends SpatialInteractionMetric {
  readonly phase: PhaseId
}

type KindCounts = Readonly<Record<DiagnosticKind, number>>

export interface SpatialDiagnostics {
  readonly nodeRenderKinds: KindCounts
  readonly residentMountKinds: KindCounts
  readonly residentUnmountKinds: KindCounts
}

/** The slowest frames of a segment are told by themselves, at most this many. */
export const CANVAS_PERFORMANCE_SLOW_FRAME_ATTRIBUTION_LIMIT = 12
/** A frame is slow when it took longer. */
export const CANVAS_PERFORMANCE_SLOW_FRAME_THRESHOLD_MS = 50

export interface SlowFrameAttribution {
  readonly frameMs: number
  readonly diagnostics: SpatialDiagnostics
}

export interface SpatialRealInputSegment extends SpatialInteractionMetric {
  readonly segment: InputStage
  readonly diagnostics: SpatialDiagnostics
  readonly slowFrameAttributions: readonly SlowFrameAttribution[]
}

interface InputStageTiming {
  readonly durationMs: number
  readonly maxGapMs: number
  readonly p95GapMs: number
  readonly targetIntervalMs: number
}

export interface PanStageReceipt extends InputStageTiming {
  readonly stage: 'pan'
  readonly moveSteps: number
}

export interface ZoomStageReceipt extends InputStageTiming {
  readonly stage: 'zoom'
  readonly wheelSteps: number
  /** Since the page's last pan; infinite without one. */
  readonly interStageGapMs: number
}

/** What the main process answers after it has moved the pointer or turned the wheel. */
export type SpatialInputStageReceipt = PanStageReceipt | ZoomStageReceipt

export const PAN_GESTURES = ['space-left', 'middle'] as const
export type PanGesture = (typeof PAN_GESTURES)[number]

export interface InputSegmentRequest {
  readonly inputStage: InputStage
  /** Without one: `space-left`. */
  readonly panGesture?: PanGesture
  /** Where the canvas is visible, in the page's own coordinates. */
  readonly effectiveCanvasRect?: AnonymousRect
}

/** The posters in view were decoded before the run began. */
export const POSTER_PREDECODE_RECEIPT = Object.freeze({ schemaVersion: 1, predecoded: true })

/** The page's record of what its script did in one run. */
export interface InteractionScript {
  readonly completed: boolean
  readonly phases: readonly PhaseId[]
  /** Of the script's own pans and zooms, or of the browsing that memory is measured over. */
  readonly panZoomDurationMs: number
  readonly panZoomFrames: number
  readonly idleDurationMs: number
  /** From the start of the run until the measured interaction ended. */
  readonly measurementDurationMs: number
  readonly realInputViewportChanged?: boolean
  readonly realInputPanGesture?: PanGesture
  readonly realInputDispatch?: {
    readonly pan: PanStageReceipt
    readonly zoom: ZoomStageReceipt
    readonly interStageGapMs: number
  }
  /** Only under the probe that asks for it. */
  readonly videoOverviewPosterPredecode?: typeof POSTER_PREDECODE_RECEIPT
}

export interface MeasuredLayout {
  readonly id: LayoutProfileId
  readonly shellRect: AnonymousRect
  readonly effectiveCanvasRect: AnonymousRect
  readonly overlayWidths: { readonly assistant: number; readonly sidebar: number; readonly totalReserved: number }
  readonly assistantShape: {
    readonly attachmentCount: number
    readonly messageCount: number
    readonly lengthBuckets: readonly AssistantLengthBucket[]
  }
}

export interface WholeWorldFit {
  readonly fitsWholeWorld: boolean
  readonly minProductZoom: number
  readonly rejectionReason: OverviewRejectionReason | null
  /** A world point is shown at `point × scale + offset`, from the shell's corner. */
  readonly targetViewport: { readonly scale: number; readonly x: number; readonly y: number }
  readonly worldBounds: AnonymousRect
}

/** The measured window, as the main process sees it. */
export interface CanvasPerformanceWindowEnvironment {
  readonly contentHeight: number | null
  readonly contentWidth: number | null
  readonly devicePixelRatio: number | null
  readonly displayWorkArea: { readonly height: number | null; readonly width: number | null }
  readonly id: WindowProfileId
}

// What the page of a measured window is told.
import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { LayoutProfileId, MeasuredScenarioId, MeasuringMode, MeasuringProbe, WindowProfileId } from './ids.ts'
import type { AnonymousRect, CanvasPerformanceWindowEnvironment } from './spatial-evidence.ts'

/** From the start of the window. What has not been handed over by then is lost. */
export const WATCHDOG_MS = 480_000

type MeasuredMedia = 'audio' | 'image' | 'video'

/** A user's canvas in counts and geometry, without a text of it. */
export interface LocalWorkflowSummary {
  readonly documentCount: number
  readonly edgeCount: number
  readonly groupCount: number
  /** By kind, and of them those that show a local file. */
  readonly mediaCounts: Readonly<Record<MeasuredMedia | `real${Capitalize<MeasuredMedia>}`, number>>
  readonly nodeCounts: { readonly byType: Readonly<Record<string, number>>; readonly total: number }
  readonly tableCount: number
  readonly worldBounds: AnonymousRect
}

/** The user's canvas as the page draws it. Its media are named by absolute paths, and only ever read. */
export interface LocalWorkflowRendererSnapshot {
  readonly assetManifestHash: string
  readonly assetMode: 'external-real-readonly'
  /** As it was read: the page normalizes it like every stored canvas. */
  readonly draft: CanvasDraft
  readonly hash: string
  readonly revision: 1
  readonly scenarioId: MeasuredScenarioId
  readonly seed: string
  readonly summary: LocalWorkflowSummary
}

/** What the launch has asked for. The checks hold a report against it, never against what the page says. */
export interface MeasuringOptions {
  readonly scenarioId: MeasuredScenarioId
  readonly mode: MeasuringMode
  readonly runs: number
  readonly probe?: MeasuringProbe
  /** Only when it was asked for: a profile makes the measurement of a local canvas a spatial one. */
  readonly windowProfile?: WindowProfileId
  readonly layoutProfile?: LayoutProfileId
  readonly surfaceKind?: 'v3'
  readonly gridSnapEnabled: boolean
  readonly miniMapVisible: boolean
  /** The window's last known state. */
  windowProfileEnvironment?: CanvasPerformanceWindowEnvironment
}

/** The same, as the page gets it. */
export interface MeasuringRequest {
  readonly scenarioId: MeasuredScenarioId
  readonly mode: MeasuringMode
  readonly runs: number
  readonly probe: MeasuringProbe | null
  readonly layoutProfile: LayoutProfileId
  /** The report has to carry spatial evidence. */
  readonly isSpatial: boolean
  readonly gridSnapEnabled: boolean
  readonly miniMapVisible: boolean
}

export interface MeasuringContext {
  readonly request: MeasuringRequest
  /** Null: the page makes the scenario's canvas itself. */
  readonly snapshot: LocalWorkflowRendererSnapshot | null
  /** The bridge adds the page's own details, as `renderer.preload`. */
  readonly environment: UnknownRecord
}

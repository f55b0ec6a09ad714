import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { SceneSnapshot, ViewportMetrics } from '#shared/canvas/scene/types.ts'
import type { Point } from '#shared/canvas/types.ts'
import type { MeasuringHooks } from '#shared/measuring/hooks.ts'
import type { FrameScheduler, MarkDirty } from '../frame/frame-scheduler.ts'
import type { SceneSignatureStore } from '../frame/scene-signature-store.ts'
import type { SpatialIndex } from '../frame/spatial-index.ts'
import type { CanvasInputController } from '../input/canvas-input-controller.ts'
import type { PrepareSelectionDelete } from '../interaction/selection-commands.ts'
import type { EdgeLayer } from '../links/edge-layer.ts'
import type { FlowAppearance } from '../links/edge-palette.ts'
import type {
  ConnectionTargeting,
  MaterialLayerNeeds,
  MaterialNodeLayer,
  NodeElementSync,
  PointerMenuPress,
} from '../ports.ts'
import type { RenderFailureRecord } from '../renderer/render-failure-report.ts'
import type { RendererAhead } from '../renderer/renderer-ahead.ts'
import type { WorldRenderer } from '../renderer/world-renderer.ts'
import type { ToolbarElements } from '../toolbars/floating-toolbars.ts'
import type { PresentedGenerationFrame } from './frame-loop.ts'

/** As much of the canvas scene session as the engine uses. */
export interface RuntimeSession extends Pick<
  CanvasSceneSession,
  'sceneStore' | 'nextTransactionId' | 'activateBasicGroupMember'
> {
  readonly syncDraft: () => unknown
  readonly syncViewportDraft: () => unknown
  readonly setViewportMetrics: (metrics: ViewportMetrics) => unknown
}

export interface CanvasRuntimeNeeds<Layer extends MaterialNodeLayer> extends ToolbarElements {
  /** A positioned, focusable element. The engine prepends its canvases, so the root's other children lie over them. */
  readonly root: HTMLElement
  readonly session: RuntimeSession
  readonly createMaterialLayer: (needs: MaterialLayerNeeds) => Layer

  /** The setting of that name. */
  readonly canvasAcceleration?: 'auto' | 'gpu' | 'compatibility'
  /** What has made a renderer for this canvas, unless Canvas2D was chosen. */
  readonly rendererAhead?: Pick<RendererAhead, 'take'>
  readonly getGridSnapEnabled?: () => boolean
  /** A locked canvas is neither panned nor zoomed by pointer and wheel. */
  readonly getViewportLocked?: () => boolean
  readonly getEdgeAppearance?: () => FlowAppearance | undefined

  readonly domRegistry?: NodeElementSync
  readonly connections?: ConnectionTargeting
  readonly pointerMenuPress?: PointerMenuPress
  readonly videoPosterCoordinator?: { readonly sync: (visibleNodeIds: readonly string[]) => void }
  /** Bound to the root's input as long as the runtime lives. */
  readonly mediaResidencyIdleLease?: Pick<SceneSignatureStore, 'bindInputBoundaries'>
  readonly getPendingMediaCount?: () => number
  readonly prepareSelectionDeleteNodeUpserts?: PrepareSelectionDelete
  readonly onRemoveReferenceEdges?: (edgeIds: readonly string[]) => boolean
  readonly onHistoryAvailabilityChange?: () => void
  readonly onNodePrimaryAction?: (nodeId: string) => void
  readonly onDropFiles?: (files: readonly File[], worldPoint: Point) => void
  /** After frames in which view, selection or a surface changed. */
  readonly onOverlayRefresh?: (snapshot: SceneSnapshot) => void
  readonly onPresentedGenerationFrame?: PresentedGenerationFrame
  /** A failure to show, or null when it is over. */
  readonly onRendererFailure?: (failure: RenderFailureRecord | null) => void
  readonly performanceInstrumentation?: MeasuringHooks
}

export interface CanvasRuntime<Layer extends MaterialNodeLayer = MaterialNodeLayer> {
  readonly interactionController: CanvasInputController
  readonly materialNodeLayer: Layer
  readonly spatialIndex: SpatialIndex
  readonly renderer: WorldRenderer
  readonly edgeLayer: EdgeLayer
  /** Edits of the scene are followed by themselves; a toolbar asks to be placed with "selection". */
  readonly markDirty: MarkDirty
  readonly scheduleBeforeFrame: FrameScheduler['scheduleBeforeFrame']
  readonly getVisibleNodeIds: () => readonly string[]
  /** Resolves when the canvas is really on screen, or at disposal; rejects when the GPU does not finish. */
  readonly ready: Promise<void>
  readonly dispose: () => void
}

import type { MediaKind } from '#shared/media/media-kinds.ts'

/**
 * What the canvas tells a measurement about its own work. One record travels from the workspace's host to everything
 * that draws. Without a listener a place pays for one comparison.
 */
export interface MeasuringHooks {
  // The engine
  readonly onPresentedFrame?: (
    timestamp: number,
    changedIds: readonly string[],
    dirtyKinds: readonly string[],
    now: number,
  ) => void
  readonly onPresentedNodePosition?: (
    timestamp: number,
    nodeId: string,
    position: { readonly x: number; readonly y: number },
  ) => void
  readonly onSurfaceReady?: (surface: { readonly nodeCount: number; readonly surface: 'production-v3' }) => void
  /** A quality pass is due. True: it did not run, because the view is being moved. */
  readonly onRepeatedSpaceWork?: (label: string, busy: boolean) => void
  readonly onPointerEvent?: (kind: 'move' | 'up' | 'cancel', time: number) => void
  readonly onProjection?: (label: string) => void
  /** A move waits for the next frame, runs in it, or is given up before it. */
  readonly onFrameTurn?: (step: 'request' | 'flush' | 'drop') => void
  readonly onHitTest?: (what: 'target' | 'link') => void

  // What is drawn
  /** The display of a node is made, painted, or given up because it rests out of view. */
  readonly onNodeDisplay?: (step: 'build' | 'paint' | 'evict', nodeId: string) => void
  readonly onLinkDraw?: () => void
  readonly onMinimapUpdate?: () => void
  readonly onViewportVisualWork?: (kind: 'quality', durationMs: number) => void
  readonly onMediaVisualStatus?: (nodeId: string, kind: MediaKind, status: 'loading' | 'ready' | 'failed') => void

  // The workspace
  readonly onFocusCue?: (event: 'issued' | 'skipped' | 'executed' | 'canceled') => void
  readonly onHistoryChange?: () => void
  /** The canvas that is saved was brought up to what is shown. */
  readonly onDraftSync?: () => void
}

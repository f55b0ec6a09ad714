/*
 * Declares the data that passes through one frame: a request asks for it, an input without
 * optional fields is drawn from, and a result tells how the frame ended. A separate receipt
 * describes the renderer as a whole, with its backends, its recovery state and the frame last
 * presented. These are types alone, so nothing here exists at run time.
 */
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { FrameReceipt } from '../frame/frame-scheduler.ts'
import type { ConnectionPreview } from '../links/scene-edge-geometry.ts'
import type { CompatibilityResult } from './compatibility-renderer.ts'
import type { RecoveryStatus } from './context-recovery.ts'
import type { NodeLayerReceipt } from './retained-node-layer.ts'
import type { BackendCapability } from './webgl-capability.ts'

export type RenderBackend = 'scene-webgl' | 'canvas2d-compat'

export interface FrameRequest {
  readonly frameReceipt: FrameReceipt
  readonly fullScene?: boolean
  readonly preview?: ConnectionPreview | null
}

/** What the link layer and the compatibility renderer draw from. */
export interface FrameInput {
  readonly frameReceipt: FrameReceipt
  /**
   * Required here though optional in `FrameRequest`, so whoever builds this input must first
   * settle a value for an omitted flag.
   */
  readonly fullScene: boolean
  readonly preview: ConnectionPreview | null
  readonly snapshot: SceneSnapshot
}

export interface FrameResult {
  readonly status: 'initializing' | 'presented' | 'context-lost'
  readonly backend: RenderBackend
  readonly frameId: number
  /**
   * Either `true` or left out, since the type admits no `false`.
   */
  readonly queued?: true
  /** Only the links were redrawn. */
  readonly edgeOnly?: true
  readonly backendCapability?: BackendCapability
  readonly compatibilityResult?: CompatibilityResult
  readonly nodeLayerReceipt?: NodeLayerReceipt | null
  readonly sceneRevision?: number
}

export interface RendererReceipt {
  readonly backend: RenderBackend
  readonly groupBackend: RenderBackend
  readonly nodeBackend: RenderBackend
  readonly backendCapability: BackendCapability | null
  readonly fallbackReason: 'webgl-recovery-timeout' | null
  readonly formalWebglVerdict: 'fail' | 'pending-desktop-package'
  readonly initializationStatus: 'initializing' | 'ready' | 'failed'
  /**
   * A frame id is a number, so compare with null rather than test for truthiness.
   */
  readonly lastPresentedFrameId: number | null
  readonly recoveredFrameId: number | null
  readonly recoveryStatus: RecoveryStatus
  readonly sceneAuthorityId: string
  readonly sceneRevision: number | null
}

/*
 * Renders a scene snapshot frame by frame, with WebGL while its context lives and with Canvas2D
 * once recovery has run out of time. Each frame advances the recovery clock, reads the scene,
 * places the camera, updates nodes and links, and only then presents. Frames asked for during the
 * start are not drawn: the latest one waits and is rendered before `ready` resolves. Losses
 * noticed by a frame and losses reported by an event pass through the same recovery state, which
 * decides how the next frame is drawn.
 */
import { Container, type WebGLOptions } from 'pixi.js'
import type { SceneSnapshot, SceneViewport } from '#shared/canvas/scene/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { finiteOr, isOneOf } from '#shared/kit/values.ts'
import type { DirtyKind, FrameReceipt } from '../frame/frame-scheduler.ts'
import type { CompatibilityRenderer } from './compatibility-renderer.ts'
import { createContextRecovery, type RecoveryResult } from './context-recovery.ts'
import type { FrameInput, FrameRequest, FrameResult, RendererReceipt } from './frame-results.ts'
import type { StartedRenderer } from './renderer-ahead.ts'
import type { RetainedNodeLayer } from './retained-node-layer.ts'
import { sameSurfaceSize, type SurfaceSize } from './scene-graph.ts'
import { createWebglBackendDriver, type BackendDriver } from './webgl-backend-driver.ts'
import { requireVerifiedWebgl2, type BackendCapability } from './webgl-capability.ts'

/**
 * Frames of these kinds synchronize the nodes even when they name no changed id.
 */
const NODE_DIRTY_KINDS: readonly DirtyKind[] = ['surface', 'selection', 'drag']

/**
 * The layers, the compatibility renderer and the driver belong to the world renderer once passed
 * in: its `dispose` disposes them.
 */
export interface WorldRendererNeeds {
  readonly sceneAuthority: { readonly authorityId: string; readonly getSnapshot: () => SceneSnapshot }
  readonly nodeLayer: Pick<RetainedNodeLayer, 'synchronize' | 'getWorldContainer' | 'dispose'>
  readonly edgeLayer: { readonly renderFrame: (input: FrameInput) => unknown; readonly dispose: () => void }
  readonly compatibilityRenderer: CompatibilityRenderer
  /** No WebGL context is asked for: Canvas2D draws from the first frame on. */
  readonly startInCompatibility?: boolean
  /** The context was lost, came back or was given up: the owner asks for a frame. */
  readonly onRecoveryChange?: (result: RecoveryResult) => void
  readonly now?: () => number
  readonly recoveryTimeoutMs?: number
  readonly backendDriver?: BackendDriver
  /** What can be made ahead of the first frame, while nothing is drawn yet. */
  readonly prepare?: () => Promise<void>
  readonly canvas?: HTMLCanvasElement
  readonly rendererOptions?: Partial<WebGLOptions>
  readonly startedRenderer?: StartedRenderer | null
}

interface RecoveryEvent {
  /**
   * On the same clock as the frame timestamps, since both are measured against one deadline.
   * Without it, `now` is asked.
   */
  readonly at?: number
  readonly reason?: string
}

export interface WorldRenderer {
  readonly renderFrame: (request: FrameRequest) => FrameResult
  /** Resolves when the driver has started and the frame that waited for it is rendered. */
  readonly ready: Promise<void>
  readonly handleContextLost: (event?: RecoveryEvent) => RecoveryResult
  readonly handleContextRestored: (event?: RecoveryEvent) => RecoveryResult
  readonly advanceRecovery: (event?: RecoveryEvent) => RecoveryResult
  readonly isCompatibility: () => boolean
  readonly getRendererReceipt: () => RendererReceipt
  readonly whenGpuWorkDone: () => Promise<void>
  readonly dispose: () => void
}

/**
 * Runs before anything is created, so a caller without a needed part leaves nothing behind. The
 * Canvas2D renderer is demanded even for a WebGL start, because a loss may call for it at any
 * later frame.
 */
function checkNeeds({ nodeLayer, edgeLayer, compatibilityRenderer }: Partial<WorldRendererNeeds>): void {
  if (!nodeLayer?.synchronize)
    throw new TypeError('RENDERER_NODE_LAYER_REQUIRED: retained scene node layer is required')
  if (!edgeLayer?.dispose)
    throw new TypeError('RENDERER_EDGE_LAYER_REQUIRED: the single Canvas2D edge layer is required')
  if (!compatibilityRenderer?.dispose) throw new TypeError('RENDERER_COMPATIBILITY_RENDERER_REQUIRED')
}

/** Presents one frame and answers the proof that the same live WebGL 2 context was there before and after. */
function presentVerified(driver: BackendDriver, frameReceipt: FrameReceipt): BackendCapability {
  if (driver.actualBackend !== 'webgl' || driver.backend !== 'scene-webgl') {
    throw codedError('BACKEND_CAPABILITY_REJECTED', 'scene node backend driver must be WebGL')
  }
  // Checked before drawing, so nothing is presented on a context already known to be unusable.
  const before = requireVerifiedWebgl2(driver.probeBackendCapability())
  const { status, frameId, backendCapability } = driver.render({ frameReceipt })
  if (status !== 'presented') throw codedError('RENDERER_WEBGL_FRAME_NOT_PRESENTED')
  // Guards against a driver that answers with the result of some other frame.
  if (frameId !== frameReceipt.frameId) {
    throw codedError('RENDERER_WEBGL_FRAME_ID_MISMATCH', `expected ${frameReceipt.frameId}, received ${frameId}`)
  }
  const after = requireVerifiedWebgl2(backendCapability)
  if (after.capabilityEvidenceId !== before.capabilityEvidenceId) {
    throw codedError('RENDERER_WEBGL_CAPABILITY_CHANGED_DURING_PRESENTATION')
  }
  return after
}

export function createWorldRenderer(needs: WorldRendererNeeds): WorldRenderer {
  checkNeeds(needs)
  const { sceneAuthority, nodeLayer, edgeLayer, compatibilityRenderer, canvas, rendererOptions } = needs
  const { startInCompatibility = false, now = () => performance.now() } = needs
  // As a render group of its own, the camera is one matrix: a pan or zoom touches no child.
  const worldContainer = new Container({ label: 'authoritative-canvas-world-render-group', isRenderGroup: true })
  worldContainer.eventMode = 'none'
  worldContainer.addChild(nodeLayer.getWorldContainer())
  const driver = startInCompatibility
    ? null
    : (needs.backendDriver ??
      createWebglBackendDriver({ worldContainer, canvas, rendererOptions, started: needs.startedRenderer }))
  // A timeout that is not finite becomes 2000 ms, and zero or a negative one becomes 1. Without a
  // driver the state begins at `fallback`, so Canvas2D draws from the first frame.
  const recovery = createContextRecovery(
    Math.max(1, finiteOr(needs.recoveryTimeoutMs, 2000)),
    driver ? 'stable' : 'fallback',
  )

  let initializationStatus: RendererReceipt['initializationStatus'] = driver?.ready ? 'initializing' : 'ready'
  let queued: FrameRequest | null = null
  let surfaceSize: SurfaceSize | null = null
  let nodesSynchronized = false
  let backendCapability: BackendCapability | null = null
  let lastPresentedFrameId: number | null = null
  let sceneRevision: number | null = null
  let disposed = false

  const isCompatibility = () => recovery.getStatus() === 'fallback'

  function assertLive(): void {
    if (disposed) throw codedError('RENDERER_WORLD_RENDERER_DISPOSED')
  }

  function readScene({ sceneRevision: expected }: FrameReceipt): SceneSnapshot {
    const snapshot = sceneAuthority.getSnapshot()
    // A frame without a revision takes the scene as it is; queued frames rely on this. A mismatch
    // throws before `sceneRevision` is recorded, so the receipt keeps the last scene that was
    // accepted.
    if (expected !== undefined && expected !== snapshot.sceneRevision) {
      throw codedError('RENDERER_FRAME_SCENE_REVISION_MISMATCH', `frame ${expected}, scene ${snapshot.sceneRevision}`)
    }
    sceneRevision = snapshot.sceneRevision
    return snapshot
  }

  function applyViewport(viewport: SceneViewport): void {
    // Set in compatibility mode as well, because the Canvas2D renderer is handed this container
    // too.
    worldContainer.position.set(viewport.x, viewport.y)
    worldContainer.scale.set(viewport.zoom)
    // Resizing the surface is skipped while its size stays the same, so a pan or zoom costs two
    // assignments. A null `surfaceSize` matches nothing and forces the resize.
    if (sameSurfaceSize(surfaceSize, viewport) || isCompatibility()) return
    driver?.resizeSurfaceForViewport(viewport)
    surfaceSize = viewport
  }

  function synchronizeNodes({ frameReceipt: { changedIds, dirtyKinds }, fullScene, snapshot }: FrameInput) {
    // The first synchronization is full whatever the request says, as the layer has seen no scene
    // yet.
    const full = fullScene || !nodesSynchronized
    if (!full && changedIds.length === 0 && !dirtyKinds.some((kind) => NODE_DIRTY_KINDS.includes(kind))) return null
    const receipt = nodeLayer.synchronize({ changedIds, fullScene: full, snapshot })
    // Set only after success: if the layer throws, the next attempt is full again.
    nodesSynchronized = true
    return receipt
  }

  // Links have a layer of their own, already redrawn by `render`, so the WebGL picture can stay.
  // That needs a picture to exist: one frame must have been presented, and a context that has come
  // back but not yet drawn does not qualify.
  function onlyLinksChanged({ frameReceipt: { dirtyKinds }, fullScene }: FrameInput): boolean {
    const intact = lastPresentedFrameId !== null && isOneOf(recovery.getStatus(), ['stable', 'recovered'])
    return intact && !fullScene && dirtyKinds.length === 1 && dirtyKinds[0] === 'edge'
  }

  function present(input: FrameInput): Omit<FrameResult, 'frameId'> {
    const backend = 'scene-webgl'
    if (onlyLinksChanged(input)) return { backend, status: 'presented', edgeOnly: true }
    if (!driver || isCompatibility()) {
      const compatibilityResult = compatibilityRenderer.renderFrame(input, worldContainer)
      return { backend: 'canvas2d-compat', status: 'presented', compatibilityResult }
    }
    // There is no context to draw with yet. The frame ends here without an error, though nodes and
    // links have already been brought up to date.
    if (recovery.getStatus() === 'recovering') return { backend, status: 'context-lost' }
    try {
      backendCapability = presentVerified(driver, input.frameReceipt)
    } catch (error) {
      // A context is gone some frames before the event that says so, and a lost context fails no frame.
      if (!driver.probeBackendCapability().contextLost) throw error
      // Starts the recovery at the present time. When the event arrives later, it finds the loss
      // already known and leaves the deadline where it is.
      handleContextLost()
      return { backend, status: 'context-lost' }
    }
    lastPresentedFrameId = input.frameReceipt.frameId
    // Tells the recovery that a real frame is on screen, which is what completes it: a restored
    // context alone is not enough.
    recovery.presented(lastPresentedFrameId)
    return { backend, status: 'presented', backendCapability }
  }

  function render({ frameReceipt, fullScene = false, preview = null }: FrameRequest): FrameResult {
    // Comes first, so that a missed deadline already changes this frame. With a loss at 1000 and
    // 2000 ms allowed, a frame at 3050 goes to Canvas2D at once.
    advanceRecovery({ at: frameReceipt.timestamp })
    const snapshot = readScene(frameReceipt)
    const input = { frameReceipt, fullScene, preview, snapshot }
    applyViewport(snapshot.viewport)
    const nodeLayerReceipt = synchronizeNodes(input)
    edgeLayer.renderFrame(input)
    const { frameId } = frameReceipt
    return Object.freeze({ ...present(input), frameId, nodeLayerReceipt, sceneRevision: snapshot.sceneRevision })
  }

  function renderFrame(request: FrameRequest): FrameResult {
    assertLive()
    // A failed start is final: no frame is queued or drawn afterwards.
    if (initializationStatus === 'failed') throw codedError('RENDERER_WEBGL_BACKEND_INIT_FAILED')
    if (initializationStatus === 'ready') return render(request)
    // The scene may move on before the driver is ready, which is no reason to fail the start.
    queued = { ...request, frameReceipt: { ...request.frameReceipt, sceneRevision: undefined } }
    return Object.freeze({
      backend: 'scene-webgl',
      frameId: request.frameReceipt.frameId,
      queued: true,
      status: 'initializing',
    })
  }

  function recover(event: RecoveryEvent, step: (at: number) => RecoveryResult): RecoveryResult {
    assertLive()
    const before = recovery.getStatus()
    const result = Object.freeze(step(finiteOr(event.at, now())))
    // Each frame passes through here, so the owner hears only of a changed status. Reporting every
    // call would make an owner that answers with a new frame go round without end.
    if (recovery.getStatus() !== before) needs.onRecoveryChange?.(result)
    return result
  }

  const advanceRecovery = (event: RecoveryEvent = {}) => recover(event, recovery.advance)
  const handleContextLost = (event: RecoveryEvent = {}) => recover(event, (at) => recovery.lost(at, event.reason))

  function handleContextRestored(event: RecoveryEvent = {}): RecoveryResult {
    const result = recover(event, recovery.restored)
    // Not so when the context came back too late. Otherwise the driver drops its old GL state, and
    // the forgotten size makes the next frame resize the surface again.
    if (result.status === 'awaiting-presented-frame') {
      driver?.handleContextRestored()
      surfaceSize = null
    }
    return result
  }

  async function start(): Promise<void> {
    try {
      // Preparation runs alongside the driver's start and is skipped without a driver. If either
      // one fails, the whole start has failed.
      await Promise.all([driver?.ready, driver && needs.prepare?.()])
    } catch (error) {
      initializationStatus = 'failed'
      throw error
    }
    initializationStatus = 'ready'
    // Goes straight to `render`, past the queueing. An error in this frame rejects `ready`, and a
    // renderer disposed in the meantime draws nothing.
    if (queued && !disposed) render(queued)
    queued = null
  }

  // A start in compatibility mode gives no fallback reason, because no context was lost. The
  // verdict is either `fail` or still pending; a working WebGL context alone does not turn it into
  // a pass.
  function getRendererReceipt(): RendererReceipt {
    const backend = isCompatibility() ? 'canvas2d-compat' : 'scene-webgl'
    return Object.freeze({
      backend,
      groupBackend: backend,
      nodeBackend: backend,
      backendCapability,
      fallbackReason: isCompatibility() && driver ? 'webgl-recovery-timeout' : null,
      formalWebglVerdict: isCompatibility() || initializationStatus === 'failed' ? 'fail' : 'pending-desktop-package',
      initializationStatus,
      lastPresentedFrameId,
      recoveredFrameId: recovery.getRecoveredFrameId(),
      recoveryStatus: recovery.getStatus(),
      sceneAuthorityId: sceneAuthority.authorityId,
      sceneRevision,
    })
  }

  function whenGpuWorkDone(): Promise<void> {
    // Without a usable WebGL backend there is no GPU work to wait for, so the caller gets a
    // rejection instead of a promise that looks like completion.
    const usable = !disposed && initializationStatus === 'ready' && !isCompatibility()
    return usable && driver?.whenGpuWorkDone
      ? driver.whenGpuWorkDone()
      : Promise.reject(codedError('RENDERER_GPU_COMPLETION_UNAVAILABLE'))
  }

  function dispose(): void {
    if (disposed) return
    // Set before anything is torn down, so a second call returns at once and later frames or
    // recovery events throw. The driver goes last, which keeps its renderer standing while the
    // objects drawn with it are destroyed.
    disposed = true
    nodeLayer.dispose()
    edgeLayer.dispose()
    compatibilityRenderer.dispose()
    worldContainer.destroy({ children: true })
    driver?.dispose()
  }

  // Installed before this function returns, ahead of the driver's asynchronous start, so no
  // context event finds the handlers missing.
  driver?.setContextLifecycleHandlers({
    lost: (reason) => void handleContextLost({ reason }),
    restored: () => void handleContextRestored(),
  })
  return Object.freeze({
    renderFrame,
    ready: start(),
    handleContextLost,
    handleContextRestored,
    advanceRecovery,
    isCompatibility,
    getRendererReceipt,
    whenGpuWorkDone,
    dispose,
  })
}

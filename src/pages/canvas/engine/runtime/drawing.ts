import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { DisposalStore } from '#shared/kit/disposal.ts'
import { startSlices } from '#shared/kit/slices.ts'
import { pause } from '#shared/kit/waiting.ts'
import type { MarkDirty } from '../frame/frame-scheduler.ts'
import { createTimer } from '../frame/timer.ts'
import type { EdgeLayer } from '../links/edge-layer.ts'
import type { MaterialNodeLayer } from '../ports.ts'
import { createCompatibilityRenderer } from '../renderer/compatibility-renderer.ts'
import type { RecoveryResult } from '../renderer/context-recovery.ts'
import { createFirstFrameGate, type FirstFrameGate } from '../renderer/first-frame-gate.ts'
import type { RenderFailureReport } from '../renderer/render-failure-report.ts'
import type { StartedRenderer } from '../renderer/renderer-ahead.ts'
import { createRetainedNodeLayer, type RetainedNodeLayer } from '../renderer/retained-node-layer.ts'
import { createWorldRenderer, type WorldRenderer } from '../renderer/world-renderer.ts'
import type { CanvasStage } from './canvas-stage.ts'
import type { VisibleItems } from './visible-items.ts'

const LONGEST_PICTURE_WAIT_MS = 400
const PICTURE_CHECK_MS = 8

/** A surface that begins at its size is not made anew in the first frame. */
export const surfaceOptionsOf = ({ clientWidth, clientHeight }: HTMLElement) => ({
  width: Math.max(1, clientWidth),
  height: Math.max(1, clientHeight),
  resolution: devicePixelRatio,
})

export interface DrawingNeeds {
  readonly root: HTMLElement
  readonly stage: CanvasStage
  readonly getSnapshot: () => SceneSnapshot
  readonly materialLayer: MaterialNodeLayer
  readonly edgeLayer: EdgeLayer
  readonly compatibilityChosen: boolean
  /** Draws on the stage's canvas. */
  readonly startedRenderer: StartedRenderer | null
  readonly failures: RenderFailureReport
  readonly markDirty: MarkDirty
  readonly redrawEverything: () => void
  /** Tells the layers what is in view now. */
  readonly showView: () => VisibleItems
  readonly getPendingMediaCount?: () => number
}

export interface Drawing {
  readonly nodeLayer: RetainedNodeLayer
  readonly renderer: WorldRenderer
  readonly firstFrameGate: FirstFrameGate
  /** Nothing is drawn yet; the first frame is asked for when this is over. */
  readonly isPreparing: () => boolean
}

/** The world renderer with its node layer, its way back from a lost context, and the gate of its first frame. */
export function startDrawing(needs: DrawingNeeds, owned: DisposalStore): Drawing {
  const { root, stage, getSnapshot, materialLayer, edgeLayer, compatibilityChosen, failures, markDirty } = needs
  const requestPresentation = () => markDirty('surface')
  const onStartFailure = (error: unknown) => failures.fail('initialize', error)
  const deadlineTimer = createTimer()
  let [isPreparing, hadPendingWork] = [!compatibilityChosen, false]
  owned.add(deadlineTimer.stop)

  // No frame need come by itself while the context is away, so a timer keeps the deadline.
  function onRecoveryChange({ status, at, recoveryDeadline }: RecoveryResult): void {
    if (status === 'fallback-activated') return needs.redrawEverything()
    if (recoveryDeadline) deadlineTimer.start(() => advanceTo(recoveryDeadline), recoveryDeadline - at)
    requestPresentation()
  }

  /** A large canvas would hold the page if all of it were made in the first frame. */
  async function prepare(): Promise<void> {
    const [snapshot, slices] = [getSnapshot(), startSlices()]
    await slices.next()
    if (owned.isDisposed()) return
    const { ids } = needs.showView()
    nodeLayer.showOnly(ids)
    await nodeLayer.prepare(snapshot, slices, ids)
    await materialLayer.buildWaiting?.(slices)
    await nodeLayer.prepare(snapshot, slices)
    await edgeLayer.prepare(snapshot, slices)
    await awaitPictures()
  }

  /** Where the processor draws, a frame holds the page for so long that pictures which are nearly there come later. */
  async function awaitPictures(): Promise<void> {
    const deadline = performance.now() + LONGEST_PICTURE_WAIT_MS
    while (materialLayer.getPendingTextureCount() > 0 && !owned.isDisposed() && performance.now() < deadline) {
      hadPendingWork = true
      await pause(PICTURE_CHECK_MS)
    }
  }

  const advanceTo = (at: number) => void renderer.advanceRecovery({ at })
  const nodeLayer = createRetainedNodeLayer(materialLayer)
  const renderer: WorldRenderer = owned.own(
    createWorldRenderer({
      sceneAuthority: { authorityId: 'canvas-scene-store', getSnapshot },
      nodeLayer,
      edgeLayer,
      compatibilityRenderer: createCompatibilityRenderer({
        takeCanvas: stage.replaceWorldCanvas,
        onReady: requestPresentation,
        onFailure: onStartFailure,
      }),
      canvas: stage.canvas,
      prepare,
      rendererOptions: surfaceOptionsOf(root),
      startedRenderer: needs.startedRenderer,
      startInCompatibility: compatibilityChosen,
      onRecoveryChange,
    }),
  )

  const endPreparation = () => void (isPreparing = false)
  // Before the gate asks for the first frame.
  renderer.ready.then(endPreparation, endPreparation)
  const firstFrameGate = owned.own(
    createFirstFrameGate({
      getPendingTextureCount: materialLayer.getPendingTextureCount,
      getPendingMediaCount: needs.getPendingMediaCount,
      hadPendingWork: () => hadPendingWork,
      requestPresentation,
      isDisposed: owned.isDisposed,
      rendererReady: renderer.ready,
      onRendererFailure: onStartFailure,
      ...(compatibilityChosen
        ? { counts: (result) => result.compatibilityResult?.drawn === true }
        : { waitForGpuCompletion: renderer.whenGpuWorkDone }),
    }),
  )
  return { nodeLayer, renderer, firstFrameGate, isPreparing: () => isPreparing }
}

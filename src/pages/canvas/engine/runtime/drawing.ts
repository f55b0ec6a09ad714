import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { DisposalStore } from '#shared/kit/disposal.ts'
import { startSlices } from '#shared/kit/slices.ts'
import type { MarkDirty } from '../frame/frame-scheduler.ts'
import { createTimer } from '../frame/timer.ts'
import type { EdgeLayer } from '../links/edge-layer.ts'
import type { MaterialNodeLayer } from '../ports.ts'
import { createCompatibilityRenderer } from '../renderer/compatibility-renderer.ts'
import type { RecoveryResult } from '../renderer/context-recovery.ts'
import { createFirstFrameGate, type FirstFrameGate } from '../renderer/first-frame-gate.ts'
import type { RenderFailureReport } from '../renderer/render-failure-report.ts'
import { createRetainedNodeLayer, type RetainedNodeLayer } from '../renderer/retained-node-layer.ts'
import { createWorldRenderer, type WorldRenderer } from '../renderer/world-renderer.ts'
import type { CanvasStage } from './canvas-stage.ts'

export interface DrawingNeeds {
  readonly root: HTMLElement
  readonly stage: CanvasStage
  readonly getSnapshot: () => SceneSnapshot
  readonly materialLayer: MaterialNodeLayer
  readonly edgeLayer: EdgeLayer
  readonly compatibilityChosen: boolean
  readonly failures: RenderFailureReport
  readonly markDirty: MarkDirty
  readonly redrawEverything: () => void
  readonly getPendingMediaCount?: () => number
}

export interface Drawing {
  readonly nodeLayer: RetainedNodeLayer
  readonly renderer: WorldRenderer
  readonly firstFrameGate: FirstFrameGate
}

/** The world renderer with its node layer, its way back from a lost context, and the gate of its first frame. */
export function startDrawing(needs: DrawingNeeds, owned: DisposalStore): Drawing {
  const { root, stage, getSnapshot, materialLayer, edgeLayer, compatibilityChosen, failures, markDirty } = needs
  const requestPresentation = () => markDirty('surface')
  const onStartFailure = (error: unknown) => failures.fail('initialize', error)
  const deadlineTimer = createTimer()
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
    await nodeLayer.prepare(snapshot, slices)
    await edgeLayer.prepare(snapshot, slices)
    await slices.next()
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
      // A surface that begins at its size is not made anew in the first frame.
      rendererOptions: {
        width: Math.max(1, root.clientWidth),
        height: Math.max(1, root.clientHeight),
        resolution: devicePixelRatio,
      },
      startInCompatibility: compatibilityChosen,
      onRecoveryChange,
    }),
  )

  const firstFrameGate = owned.own(
    createFirstFrameGate({
      getPendingTextureCount: materialLayer.getPendingTextureCount,
      getPendingMediaCount: needs.getPendingMediaCount,
      requestPresentation,
      isDisposed: owned.isDisposed,
      rendererReady: renderer.ready,
      onRendererFailure: onStartFailure,
      ...(compatibilityChosen
        ? { counts: (result) => result.compatibilityResult?.drawn === true }
        : { waitForGpuCompletion: renderer.whenGpuWorkDone }),
    }),
  )
  return { nodeLayer, renderer, firstFrameGate }
}

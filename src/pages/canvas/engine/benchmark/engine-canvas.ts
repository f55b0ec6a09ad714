import type { CanvasSceneSession } from '../../../../shared/canvas/scene/session/scene-session.ts'
import { createMaterialNodeLayer, type MaterialNodeLayerNeeds } from '../painters/material-node-layer.ts'
import { mountCanvasRuntime } from '../runtime/mount-canvas-runtime.ts'
import { addStage, dragAt, panAt, ZOOM_ANCHOR, zoomAt, type GestureKind } from './bench-scene.ts'

/** The real engine with all its painters, driven through the intents that the pointer sends. */
export async function mountEngineCanvas(
  session: CanvasSceneSession,
  options: Pick<MaterialNodeLayerNeeds, 'loadTexture'> = {},
) {
  const root = addStage()
  let frameCount = 0
  let onFrameEnd = () => {}
  let frameStartedAt = 0
  const requestFrame = window.requestAnimationFrame
  // The work of a frame begins before any callback of ours, with the steps of running generations.
  window.requestAnimationFrame = (deliver) =>
    requestFrame((time) => {
      frameStartedAt = performance.now()
      deliver(time)
    })
  const runtime = mountCanvasRuntime({
    root,
    session,
    createMaterialLayer: (needs) => createMaterialNodeLayer({ ...needs, ...options }),
    performanceInstrumentation: {
      onPresentedFrame() {
        frameCount += 1
        onFrameEnd()
      },
    },
  })!
  const { dispatchIntent } = runtime.interactionController
  await runtime.ready

  function beginGesture(kind: GestureKind, nodeId: string) {
    const { zoom } = session.sceneStore.getSnapshot().viewport
    const gestureId = kind
    const pan = { type: 'viewport.pan', gestureId } as const
    const zooming = { type: 'viewport.zoom', gestureId } as const
    const drag = { type: 'drag.node', gestureId } as const
    const updates = {
      pan: (step: number) => dispatchIntent({ ...pan, phase: 'update', deltaScreen: panAt(step) }),
      zoom: (step: number) =>
        dispatchIntent({ ...zooming, phase: 'update', zoom: zoomAt(step, zoom), anchorScreen: ZOOM_ANCHOR }),
      drag: (step: number) => dispatchIntent({ ...drag, phase: 'update', deltaWorld: dragAt(step) }),
    }
    if (kind === 'drag') dispatchIntent({ ...drag, phase: 'begin', nodeIds: [nodeId] })
    else dispatchIntent({ ...(kind === 'pan' ? pan : zooming), phase: 'begin' })
    return {
      /** The script time of one frame. */
      step: (step: number) =>
        new Promise<number>((resolve) => {
          runtime.scheduleBeforeFrame(() => {
            updates[kind](step)
            onFrameEnd = () => resolve(performance.now() - frameStartedAt)
          })
        }),
      cancel: () => dispatchIntent({ ...{ pan, zoom: zooming, drag }[kind], phase: 'cancel' }),
    }
  }

  function dispose(): void {
    runtime.dispose()
    root.remove()
    window.requestAnimationFrame = requestFrame
  }

  return { runtime, beginGesture, getFrameCount: () => frameCount, dispose }
}

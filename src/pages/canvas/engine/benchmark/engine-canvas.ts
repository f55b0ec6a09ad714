import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import { createMaterialNodeLayer, type MaterialNodeLayerNeeds } from '../painters/material-node-layer.ts'
import { mountCanvasRuntime } from '../runtime/mount-canvas-runtime.ts'
import {
  addStage,
  dragAt,
  draggedNodeOf,
  panAt,
  ZOOM_ANCHOR,
  zoomAt,
  type Gesture,
  type GestureKind,
} from './bench-scene.ts'

/** The work of a frame begins before any callback of ours, with the steps of running generations. */
export function watchFrameStarts(): () => number {
  const requestFrame = window.requestAnimationFrame
  let startedAt = 0
  window.requestAnimationFrame = (deliver) =>
    requestFrame((time) => {
      startedAt = performance.now()
      deliver(time)
    })
  return () => startedAt
}

/** The real engine with all its painters, driven through the intents that the pointer sends. */
export async function mountEngineCanvas(
  session: CanvasSceneSession,
  getFrameStart: () => number,
  options: Pick<MaterialNodeLayerNeeds, 'loadTexture'> = {},
) {
  const stage = addStage()
  let frameCount = 0
  let onFrameEnd = () => {}
  const runtime = mountCanvasRuntime({
    root: stage,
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

  function beginGesture(kind: GestureKind): Gesture {
    const scene = session.sceneStore.getSnapshot()
    const { zoom } = scene.viewport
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
    if (kind === 'drag') dispatchIntent({ ...drag, phase: 'begin', nodeIds: [draggedNodeOf(scene)] })
    else dispatchIntent({ ...(kind === 'pan' ? pan : zooming), phase: 'begin' })
    return {
      step: (step) =>
        new Promise((resolve) => {
          runtime.scheduleBeforeFrame(() => {
            updates[kind](step)
            onFrameEnd = () => resolve(performance.now() - getFrameStart())
          })
        }),
      cancel: () => dispatchIntent({ ...{ pan, zoom: zooming, drag }[kind], phase: 'cancel' }),
    }
  }

  function dispose(): void {
    runtime.dispose()
    stage.remove()
  }

  return { stage, runtime, beginGesture, getFrameCount: () => frameCount, dispose }
}

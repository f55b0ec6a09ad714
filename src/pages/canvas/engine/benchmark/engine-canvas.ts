/*
 * Mounts the engine on a stage of its own and times gesture frames from the start of the browser's
 * frame to the end of drawing. A step schedules its change ahead of the next frame, and the
 * presented-frame hook then resolves the step's promise with the elapsed time. The start comes
 * from `watchFrameStarts`, which has to be called before the canvas mounts. Steps must be awaited
 * one by one, because a canvas has a single slot for the end of a frame.
 */
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { MeasuringHooks } from '#shared/measuring/hooks.ts'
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

/** Its end is a change of the canvas, and has a frame too. */
export interface EndingGesture extends Gesture {
  readonly commit: () => Promise<number>
}

/** The work of a frame begins before any callback of ours, with the steps of running generations. */
export function watchFrameStarts(): () => number {
  const requestFrame = window.requestAnimationFrame
  let startedAt = 0
  window.requestAnimationFrame = (deliver) =>
    requestFrame((time) => {
      // Read from the clock that the end is read from; `time` may lie before the moment at which
      // the callback really runs.
      startedAt = performance.now()
      deliver(time)
    })
  return () => startedAt
}

/** The real engine with all its painters, driven through the intents that the pointer sends. */
export async function mountEngineCanvas(
  session: CanvasSceneSession,
  getFrameStart: () => number,
  { measuring, ...options }: Pick<MaterialNodeLayerNeeds, 'loadTexture'> & { readonly measuring?: MeasuringHooks } = {},
) {
  const stage = addStage()
  let frameCount = 0
  // Does nothing at first, as frames can be presented before any gesture is timed.
  let onFrameEnd = () => {}
  const runtime = mountCanvasRuntime({
    root: stage,
    session,
    createMaterialLayer: (needs) =>
      createMaterialNodeLayer({ ...needs, ...options, performanceInstrumentation: measuring }),
    performanceInstrumentation: {
      ...measuring,
      onPresentedFrame(...frame) {
        // This method replaces the one spread in above, so the caller's hook has to be called by
        // hand or it would hear nothing.
        measuring?.onPresentedFrame?.(...frame)
        frameCount += 1
        onFrameEnd()
      },
    },
  })!
  const { dispatchIntent } = runtime.interactionController
  await runtime.ready

  function beginGesture(kind: GestureKind): EndingGesture {
    const scene = session.sceneStore.getSnapshot()
    // Read once at the beginning, so every step works from the starting zoom and not from the step
    // before.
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
    // Sent at once and outside any timing; a drag also has to name its node.
    if (kind === 'drag') dispatchIntent({ ...drag, phase: 'begin', nodeIds: [draggedNodeOf(scene)] })
    else dispatchIntent({ ...(kind === 'pan' ? pan : zooming), phase: 'begin' })
    const timeFrame = (change: () => unknown) =>
      new Promise<number>((resolve) => {
        runtime.scheduleBeforeFrame(() => {
          change()
          // Set after the change and before the same frame is drawn, so an earlier frame cannot
          // end the step. The slot stays filled afterwards, which is harmless: resolving a settled
          // promise again has no effect.
          onFrameEnd = () => resolve(performance.now() - getFrameStart())
        })
      })
    return {
      step: (step) => timeFrame(() => updates[kind](step)),
      commit: () => timeFrame(() => dispatchIntent({ ...{ pan, zoom: zooming, drag }[kind], phase: 'commit' })),
      cancel: () => dispatchIntent({ ...{ pan, zoom: zooming, drag }[kind], phase: 'cancel' }),
    }
  }

  function dispose(): void {
    runtime.dispose()
    stage.remove()
  }

  // The count is handed out as a function, since a plain number would stay at its value of this
  // moment.
  return { stage, runtime, beginGesture, getFrameCount: () => frameCount, dispose }
}

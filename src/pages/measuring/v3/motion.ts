import type { Point } from '#shared/canvas/types.ts'
import type { MotionMetrics } from '#shared/measuring/v3-report.ts'
import { distanceBetween } from '#pages/canvas/engine/links/bezier.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'

/** In the world: less is an error of rounding. */
const SAME_PLACE = 0.01

/** Where a dragged node was shown after a move, and where the pointer alone would have led it. */
export interface MotionSample {
  readonly shown: Point
  readonly led: Point
}

/** Follows the node that is about to be pressed at this point of the page. */
export function followMotion({ listen, workspace }: MeasuredCanvas, pressedAt: Point) {
  const { sceneStore } = workspace
  const { nodesById, viewport } = sceneStore.getSnapshot()
  const places = new Map<string, Point>()
  const samples: MotionSample[] = []
  const stop = listen({ onPresentedNodePosition: (_time, nodeId, place) => void places.set(nodeId, place) })
  return {
    samples,
    /** After the frame that shows the pointer there. */
    take(pointer: Point): void {
      const [nodeId = ''] = sceneStore.getSnapshot().selection.nodeIds
      const [from, shown] = [nodesById.get(nodeId)?.frame, places.get(nodeId)]
      // A drag begins only some pixels away from the press.
      if (!from || !shown || (samples.length === 0 && distanceBetween(shown, from) <= SAME_PLACE)) return
      const led = {
        x: from.x + (pointer.x - pressedAt.x) / viewport.zoom,
        y: from.y + (pointer.y - pressedAt.y) / viewport.zoom,
      }
      samples.push({ shown, led })
    },
    stop,
  }
}

export function motionOf(samples: readonly MotionSample[]): MotionMetrics {
  const isSnapped = ({ shown, led }: MotionSample) => distanceBetween(shown, led) > SAME_PLACE
  let [snappedTransitions, stationarySteps, run, longestStationaryRun] = [0, 0, 0, 0]
  for (const [index, sample] of samples.entries()) {
    const last = samples[index - 1]
    if (!last) continue
    const isStill = distanceBetween(sample.shown, last.shown) <= SAME_PLACE
    if (isStill) stationarySteps += 1
    else if (isSnapped(last) && isSnapped(sample)) snappedTransitions += 1
    run = isStill ? run + 1 : 0
    longestStationaryRun = Math.max(longestStationaryRun, run)
  }
  return {
    samples: samples.length,
    snappedTransitions,
    unsnappedSamples: samples.filter((sample) => !isSnapped(sample)).length,
    longestStationaryRun,
    stationarySteps,
  }
}

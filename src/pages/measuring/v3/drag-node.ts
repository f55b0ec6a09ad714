/*
 * Drags one node of the canvas in circles with a scripted pointer and answers with figures of
 * time, work and motion. Four followers start before the press and stop together before the
 * release, so their figures cover the drag alone; how long the gesture takes to end is timed
 * apart. Each turn of the loop moves the pointer, lets the frame pass, and only then has the
 * motion follower take the same point. Once the press has been tried, the drag is undone, the
 * selection cleared and the canvas brought to rest, even after an error.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { V3Run } from '#shared/measuring/v3-report.ts'
import { CANVAS_V3_PERFORMANCE_REQUIREMENTS } from '#shared/measuring/v3-metric-checks.ts'
import { releaseAll } from '#pages/ui/listeners.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { frameStart } from '../script/frames.ts'
import { createHand } from '../script/hand.ts'
import { clearSelection, findNodePoints, gestureEnd, rest } from '../script/stage.ts'
import { frameMetrics, latencyMetrics } from './metrics.ts'
import { followMotion, motionOf } from './motion.ts'
import { betweenFrames, followMoves } from './presentation.ts'

const RADIUS_PX = 110
const TURN_MS = 2_400
/** A few more than are needed. A slow machine takes longer for them. */
const MOVES = CANVAS_V3_PERFORMANCE_REQUIREMENTS.minimumUnsnappedMotionSamples + 10
const LONGEST_DRAG_MS = 60_000

type DragFigures = Pick<
  V3Run,
  | 'durationMs'
  | 'inputUpdates'
  | 'presentedFrames'
  | 'scenePublishes'
  | 'finalizationMs'
  | 'displayFrameMetrics'
  | 'inputPresentationMetrics'
  | 'motionMetrics'
>

/**
 * Each step asks for the next frame, so `request` holds the one still pending and `stop` can
 * cancel it.
 */
function followFrames() {
  const starts: number[] = []
  let request = requestAnimationFrame(step)
  function step(): void {
    starts.push(frameStart())
    request = requestAnimationFrame(step)
  }
  return { starts, stop: () => cancelAnimationFrame(request) }
}

/**
 * `counts` is one object that changes while the drag runs: the loop reads it to know when to end,
 * and the result copies it at the end.
 */
function followWork({ listen, workspace }: MeasuredCanvas) {
  const counts = { inputUpdates: 0, presentedFrames: 0, scenePublishes: 0 }
  const stop = releaseAll(
    workspace.sceneStore.subscribe(() => void (counts.scenePublishes += 1)),
    listen({
      onPointerEvent: (kind) => void (counts.inputUpdates += kind === 'move' ? 1 : 0),
      onPresentedFrame: () => void (counts.presentedFrames += 1),
    }),
  )
  return { counts, stop }
}

/** Leads a node in circles, and puts it back. */
export async function dragNode(canvas: MeasuredCanvas): Promise<DragFigures> {
  const [start] = findNodePoints(canvas, 1)
  if (!start) throw codedError('SCRIPT_INCOMPLETE')
  const { press, move, letGo } = createHand(canvas.root)
  const [frames, work, moves, motion] = [
    followFrames(),
    followWork(canvas),
    followMoves(canvas),
    followMotion(canvas, start),
  ]
  const stop = releaseAll(frames.stop, work.stop, moves.stop, motion.stop)
  const startedAt = performance.now()
  const elapsed = () => performance.now() - startedAt
  // Both the least time and the number of moves must be reached. On a slow machine the loop gives
  // up at LONGEST_DRAG_MS, possibly with fewer moves.
  const isEnough = () =>
    elapsed() >= CANVAS_V3_PERFORMANCE_REQUIREMENTS.minimumDurationMs && work.counts.inputUpdates >= MOVES
  let at = start
  try {
    press(start)
    await betweenFrames()
    while (!isEnough() && elapsed() < LONGEST_DRAG_MS) {
      const angle = (2 * Math.PI * elapsed()) / TURN_MS
      // The circle passes through the start, with its centre RADIUS_PX below, so the first moves
      // are small and not a jump. After 600 ms, a quarter turn, the offset is (110, 110); after
      // 1200 ms it is (0, 220).
      at = { x: start.x + RADIUS_PX * Math.sin(angle), y: start.y + RADIUS_PX * (1 - Math.cos(angle)) }
      move(at)
      await betweenFrames()
      motion.take(at)
    }
    const durationMs = elapsed()
    // Before the release, or the work of ending the gesture would be counted as part of the drag.
    stop()
    const releasedAt = performance.now()
    letGo('pointerup', at)
    await gestureEnd(canvas)
    const finalizationMs = performance.now() - releasedAt
    return {
      durationMs,
      ...work.counts,
      finalizationMs,
      displayFrameMetrics: frameMetrics(frames.starts),
      inputPresentationMetrics: latencyMetrics(moves.latencies),
      motionMetrics: motionOf(motion.samples),
    }
  } finally {
    stop()
    canvas.workspace.getController()?.undo()
    clearSelection(canvas)
    await rest(canvas)
  }
}

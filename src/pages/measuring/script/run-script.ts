/*
 * Plays a fixed series of phases on a measured canvas and turns what was observed into the
 * evidence of the run. `runScript` sets the stage, captures `playPhases` and then clears the
 * stage, also when the capture fails. Each phase is watched for a change in the scene and observed
 * for its figures; afterwards the selection is cleared and the first view shown again. A phase
 * without its expected change keeps its metrics but is missing from `phases`, and the script is
 * then not `completed`.
 */
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { Point } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { pause } from '#shared/kit/waiting.ts'
import { CANVAS_PERFORMANCE_PHASE_IDS, type PhaseId } from '#shared/measuring/ids.ts'
import type { InteractionScript, SpatialPhaseMetric } from '#shared/measuring/spatial-evidence.ts'
import { MIDDLE_BUTTON } from '#pages/canvas/engine/interaction/pointer.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import type { RunTurn, ScriptRun } from '../producers.ts'
import { captureRun } from './capture.ts'
import { readDetailBudget } from './detail-budget.ts'
import { createHand, paceOfAPerson } from './hand.ts'
import { measureLayout } from './layout.ts'
import { observe } from './observe.ts'
import { setTheStage } from './probe-conditions.ts'
import { sendRealInput, type RealInput } from './real-input.ts'
import {
  cameraOf,
  centreOf,
  clearSelection,
  findBlankPoint,
  findNodePoints,
  freeArea,
  gestureEnd,
  rest,
  showView,
  watchScene,
} from './stage.ts'

const IDLE_MS = 1_000
const STEPS = 60
const REACH = { x: 180, y: 90 }
/** Where a dragged node is let go, beside its place. */
const DROP = { x: 24, y: 16 }
const ZOOM_DELTA = 4
const CLICKED_NODES = 4

/** Out to one side and back, as a hand moves. */
function loopFrom({ x, y }: Point, end: Point = { x: 0, y: 0 }): readonly Point[] {
  // 61 points for 60 steps, both ends included. x swings out once, y to one side and then the
  // other. Halfway, a drag with `DROP` is at x + 180 + 12 and y + 0 + 8; it lets go at x + 24, y +
  // 16.
  return Array.from({ length: STEPS + 1 }, (_, step) => {
    const share = step / STEPS
    return {
      x: x + REACH.x * Math.sin(Math.PI * share) + end.x * share,
      y: y + REACH.y * Math.sin(2 * Math.PI * share) + end.y * share,
    }
  })
}

const repeated = (delta: Point, count: number): readonly Point[] => Array.from({ length: count }, () => delta)

/**
 * `real-input` is left out because its result is kept, so `playPhases` calls it by itself.
 */
type Phases = Readonly<Record<Exclude<PhaseId, 'real-input'>, () => Promise<unknown>>>

function phasesOf(canvas: MeasuredCanvas): Phases {
  const hand = createHand(canvas.root, paceOfAPerson)
  const middle = () => centreOf(freeArea(canvas))

  return {
    /** What is in view leaves it, and comes back. */
    async boundary() {
      const { width } = canvas.root.getBoundingClientRect()
      // Half as far again as the canvas is wide: at 1200 px, 60 turns of 30 px make 1800 each way.
      const delta = { x: (width * 1.5) / STEPS, y: 0 }
      await hand.wheel(middle(), repeated(delta, STEPS))
      await hand.wheel(middle(), repeated({ x: -delta.x, y: 0 }, STEPS))
    },
    idle: () => pause(IDLE_MS),
    async 'node-drag'() {
      const [node] = findNodePoints(canvas, 1)
      if (!node) throw codedError('SCRIPT_INCOMPLETE')
      await hand.drag(loopFrom(node, DROP))
      // The move has to be written down before it can be undone. The watcher remembers that it
      // happened, so undoing it does not cost the phase its place.
      await gestureEnd(canvas)
      canvas.workspace.getController()?.undo()
    },
    async 'pan-zoom'() {
      await hand.drag(loopFrom(middle()), MIDDLE_BUTTON)
      await hand.wheel(middle(), repeated({ x: 0, y: ZOOM_DELTA }, STEPS / 2), true)
      await hand.wheel(middle(), repeated({ x: 0, y: -ZOOM_DELTA }, STEPS / 2), true)
    },
    async selection() {
      for (const node of findNodePoints(canvas, CLICKED_NODES)) await hand.click(node)
      const blank = findBlankPoint(canvas)
      // Without a blank spot the clicks on nodes alone make up the phase.
      if (!blank) return
      await hand.drag(loopFrom(blank))
      await hand.click(blank)
    },
  }
}

/** What a phase changes on its way: without that it has not taken place. */
const CHANGED: Readonly<Partial<Record<PhaseId, (scene: SceneSnapshot) => unknown>>> = {
  boundary: cameraOf,
  'node-drag': ({ nodesById }) => nodesById,
  'pan-zoom': cameraOf,
  'real-input': cameraOf,
  selection: ({ selection }) => selection,
}

interface Played {
  /** Those that have taken place. */
  readonly phases: readonly PhaseId[]
  readonly metrics: readonly SpatialPhaseMetric[]
  readonly realInput: RealInput
}

/** All phases in their order, each from the same view. */
async function playPhases(canvas: MeasuredCanvas): Promise<Played> {
  const view = canvas.workspace.sceneStore.getSnapshot().viewport
  const acts = phasesOf(canvas)
  const phases: PhaseId[] = []
  const metrics: SpatialPhaseMetric[] = []
  let realInput: RealInput | undefined
  for (const phase of CANVAS_PERFORMANCE_PHASE_IDS) {
    const change = CHANGED[phase]
    const watched = change && watchScene(canvas, change)
    const { metric } = await observe(canvas, async () => {
      if (phase === 'real-input') realInput = await sendRealInput(canvas)
      else await acts[phase]()
      // Inside the observed action, so that frames in which a gesture is still finishing count for
      // this phase.
      await gestureEnd(canvas)
    })
    // Stopped before the view is put back, since that can move the camera and would pass for the
    // phase's own change.
    watched?.stop()
    // `idle` has no entry in `CHANGED`, so it counts without a change.
    if (!watched || watched.hasChanged()) phases.push(phase)
    metrics.push({ phase, ...metric })
    clearSelection(canvas)
    showView(canvas, view)
    await rest(canvas)
  }
  // Filled as long as `real-input` is among the phase ids.
  return { phases, metrics, realInput: realInput! }
}

/** The script under the conditions that the launch asks for. It leaves the canvas as it was. */
export async function runScript(turn: RunTurn): Promise<ScriptRun> {
  const { canvas } = turn
  const { isSpatial } = canvas.context.request
  // Taken before the stage is set, so `measurementDurationMs` includes the preparation.
  const startedAt = performance.now()
  const stage = await setTheStage(canvas)
  try {
    const { capture, result } = await captureRun(turn, () => playPhases(canvas))
    const { phases, metrics, realInput } = result
    const metricOf = (wanted: PhaseId) => metrics.find(({ phase }) => phase === wanted)!
    const interactionScript: InteractionScript = {
      completed: phases.length === CANVAS_PERFORMANCE_PHASE_IDS.length,
      phases,
      panZoomDurationMs: metricOf('pan-zoom').durationMs,
      panZoomFrames: metricOf('pan-zoom').frameCount,
      idleDurationMs: metricOf('idle').durationMs,
      measurementDurationMs: performance.now() - startedAt,
      ...realInput.evidence,
      ...(stage.posterReceipt && { videoOverviewPosterPredecode: stage.posterReceipt }),
    }
    if (!isSpatial) return { capture, interactionScript }
    // Worked out before `finally` runs, so layout and detail budget are read while the stage still
    // stands.
    return {
      capture: {
        ...capture,
        phaseMetrics: metrics,
        realInputSegments: realInput.segments,
        detailBudget: readDetailBudget(canvas),
      },
      interactionScript,
      layoutProfile: measureLayout(canvas),
      ...(stage.wholeWorldFit && { wholeWorldFit: stage.wholeWorldFit }),
    }
  } finally {
    await stage.clear()
  }
}

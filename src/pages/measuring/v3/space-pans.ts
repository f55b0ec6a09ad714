/*
 * Measures pans made with the space key held: first how soon a single one shows, then bursts of
 * them at several intervals, and at last the work that goes on when the key is up again. Keys are
 * sent to the root, the pointer is led by a scripted hand, and the results come from what the
 * canvas tells its listeners. One counter serves all bursts and the rest after them. Each `take`
 * answers the counts and sets them back, so the order of these calls decides which phase a piece
 * of work belongs to.
 */
import { equalCameras } from '#shared/canvas/scene/viewport.ts'
import type { Point } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { pause } from '#shared/kit/waiting.ts'
import type { MeasuringHooks } from '#shared/measuring/hooks.ts'
import { REPEATED_SPACE_CYCLES, REPEATED_SPACE_INTERVALS_MS } from '#shared/measuring/repeated-space-checks.ts'
import type { RepeatedSpaceEvidence, RepeatedSpaceInterval } from '#shared/measuring/v3-report.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { createHand } from '../script/hand.ts'
import { centreOf, freeArea, rest } from '../script/stage.ts'
import { latencyMetrics } from './metrics.ts'
import { betweenFrames, untilViewShows } from './presentation.ts'

const STEP_PX = 12
/** Longer than anything that waits for the input to rest. */
const REST_MS = 1_000

/** Answers what lets go of the key. */
function holdSpace({ root, workspace }: MeasuredCanvas): () => void {
  // Sent to the root and bubbling, so listeners on the elements above it hear the key too.
  const send = (type: string) =>
    root.dispatchEvent(new KeyboardEvent(type, { key: ' ', code: 'Space', bubbles: true, cancelable: true }))
  workspace.focusCanvas()
  send('keydown')
  return () => void send('keyup')
}

/** After how long a pan with the key held shows first. */
export async function measureFirstPan(canvas: MeasuredCanvas): Promise<number> {
  const hand = createHand(canvas.root)
  const start = centreOf(freeArea(canvas))
  const letGoOfSpace = holdSpace(canvas)
  try {
    await betweenFrames()
    // The press is part of the act, so the latency runs from before the press to the first frame
    // that shows a changed view.
    const latency = await untilViewShows(canvas, () => {
      hand.press(start)
      hand.move({ x: start.x + STEP_PX, y: start.y })
    })
    // Comes before the check below, so the pointer is let go even if the pan never showed.
    hand.letGo('pointercancel', start)
    if (latency === undefined) throw codedError('SCRIPT_INCOMPLETE')
    return latency
  } finally {
    letGoOfSpace()
    await rest(canvas)
  }
}

/** What the canvas does for the pans, and what a pan must not cause. */
function countWork({ getCommits, listen }: MeasuredCanvas) {
  const zeros = {
    moves: 0,
    ups: 0,
    cancels: 0,
    targets: 0,
    links: 0,
    projections: 0,
    qualityRuns: 0,
    history: 0,
  }
  // A copy, since `counts` is changed in place and `zeros` has to stay at zero for the next
  // `take`.
  let counts = { ...zeros }
  let firstCommits = getCommits().total
  const count = (name: keyof typeof zeros) => void (counts[name] += 1)
  const hooks: MeasuringHooks = {
    // The names of the counters are the kinds with an s: `move` counts under `moves`. A kind
    // without a counter does not compile.
    onPointerEvent: (kind) => count(`${kind}s`),
    onHitTest: (what) => count(`${what}s`),
    onProjection: () => count('projections'),
    // Work that was held back has not run, so it is left out.
    onRepeatedSpaceWork: (_label, isHeldBack) => !isHeldBack && count('qualityRuns'),
    onHistoryChange: () => count('history'),
  }
  const stop = listen(hooks)
  return {
    /** Since the last time. */
    take() {
      // Commits come as a running total, unlike the other counts, so what is taken is the
      // difference from the total at the last `take`.
      const taken = { ...counts, commits: getCommits().total - firstCommits }
      counts = { ...zeros }
      firstCommits = getCommits().total
      return taken
    },
    stop,
  }
}

type Work = ReturnType<typeof countWork>

/** Twenty short pans, every other one back. */
async function panInBurst(
  canvas: MeasuredCanvas,
  work: Work,
  intervalMs: RepeatedSpaceInterval['intervalMs'],
): Promise<{ readonly interval: RepeatedSpaceInterval; readonly cancels: number }> {
  const controller = canvas.workspace.getController()!
  const hand = createHand(canvas.root)
  const start = centreOf(freeArea(canvas))
  // First moves go into one list and second moves into the other. The loop below runs over the
  // lists themselves, which makes two moves in each cycle.
  const latencies: [number[], number[]] = [[], []]
  let [cycles, completedCycles, pointerDownsAccepted] = [0, 0, 0]
  // Its answer is dropped: this only clears what was counted before the burst.
  work.take()
  for (; cycles < REPEATED_SPACE_CYCLES; cycles += 1) {
    const startedAt = performance.now()
    // Even cycles move by 12 and then 24 pixels to the right of the start, odd ones as far to the
    // left. The pans cancel out in pairs, so the view does not wander off during a burst.
    const step = cycles % 2 === 0 ? STEP_PX : -STEP_PX
    let at: Point = start
    await betweenFrames()
    hand.press(start)
    // Asked directly after the press, with no wait between, so it tells whether the press itself
    // began a gesture. The question after the release works the same way.
    if (controller.isCanvasGestureActive()) pointerDownsAccepted += 1
    for (const ofMove of latencies) {
      at = { x: at.x + step, y: at.y }
      const latency = await untilViewShows(canvas, () => hand.move(at))
      // A move that never shows adds no latency, so the lists can be shorter than the number of
      // cycles.
      if (latency !== undefined) ofMove.push(latency)
      // The frame that shows the move is over before the next input.
      await pause(0)
    }
    hand.letGo('pointerup', at)
    if (!controller.isCanvasGestureActive()) completedCycles += 1
    // The interval is counted from the start of the cycle. At 100 ms, a cycle that took 70 waits
    // for 30 more; one that took 130 goes on without added delay, and the lost time is not made
    // up.
    await pause(Math.max(0, startedAt + intervalMs - performance.now()))
  }
  const { moves, ups, cancels, targets, links, projections, qualityRuns, history, commits } = work.take()
  return {
    interval: {
      intervalMs,
      cycles,
      completedCycles,
      pointerDownsAccepted,
      pointerMovesAccepted: moves,
      pointerUpsAccepted: ups,
      firstMoveLatency: latencyMetrics(latencies[0]),
      secondMoveLatency: latencyMetrics(latencies[1]),
      reactCommitsDuringBurst: commits,
      sceneTargetResolutions: targets,
      edgeHitTests: links,
      synchronousDraftProjections: projections,
      qualityRunsWhileActive: qualityRuns,
      historyRefreshes: history,
    },
    cancels,
  }
}

/** Three bursts with the key held all the time, and then rest. */
export async function repeatSpacePans(canvas: MeasuredCanvas): Promise<RepeatedSpaceEvidence> {
  const getView = () => canvas.session.sceneStore.getSnapshot().viewport
  const work = countWork(canvas)
  // The view as of the last frame that presented a change of it. It begins with the present view,
  // in case no such frame comes.
  let shown = getView()
  const stopFollowing = canvas.listen({
    onPresentedFrame: (_time, _ids, kinds) => void (shown = kinds.includes('viewport') ? getView() : shown),
  })
  const letGoOfSpace = holdSpace(canvas)
  const bursts: Awaited<ReturnType<typeof panInBurst>>[] = []
  try {
    for (const intervalMs of REPEATED_SPACE_INTERVALS_MS) bursts.push(await panInBurst(canvas, work, intervalMs))
    // Gives the last pan a frame to show before the following stops.
    await betweenFrames()
    // Stops before the key is let go, so `shown` stays at the last panned view. If the view moves
    // during the rest, the comparison at the end is false.
    stopFollowing()
    // Clears the counts before the key goes up, so the idle figures hold the work of letting go
    // and of the rest after it.
    work.take()
    letGoOfSpace()
    await pause(REST_MS)
    const { projections, qualityRuns, commits } = work.take()
    return {
      intervals: bursts.map(({ interval }) => interval),
      totalCompletedCycles: bursts.reduce((sum, { interval }) => sum + interval.completedCycles, 0),
      canceledPointerEvents: bursts.reduce((sum, { cancels }) => sum + cancels, 0),
      idleDraftProjections: projections,
      idleQualityRuns: qualityRuns,
      idleReactCommits: commits,
      finalViewportMatchedFlush: equalCameras(getView(), shown),
    }
  } finally {
    letGoOfSpace()
    stopFollowing()
    work.stop()
  }
}

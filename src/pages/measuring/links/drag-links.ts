/*
 * Measures link dragging: routes are prepared, each is dragged as often as its count asks, and one
 * further drag checks how several moves in a single frame are answered. The tally holds what the
 * script did, the trace what the canvas did in answer. The draft's signature and the view are
 * taken before anything is prepared and compared again after the canvas has been put back, so both
 * ends have to stay outside measureDrags.
 */
import type { Point } from '#shared/canvas/types.ts'
import { pause } from '#shared/kit/waiting.ts'
import {
  CONNECTION_PREVIEW_OPTIMIZED_REVISION,
  CONNECTION_PREVIEW_QUIESCENCE_MS,
  CONNECTION_PREVIEW_ROUTE_COUNTS,
} from '#shared/measuring/connection-preview-checks.ts'
import { CONNECTION_TRACE_COUNTERS, type ConnectionPreviewEvidence } from '#shared/measuring/standard-report.ts'
import type { Camera } from '#pages/canvas/engine/frame/boxes.ts'
import { draftSignature } from '../draft-signature.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import type { RunTurn } from '../producers.ts'
import { nextFrame } from '../script/frames.ts'
import { createHand } from '../script/hand.ts'
import { clearSelection, rest, showView } from '../script/stage.ts'
import { proveOneAnswerPerFrame } from './group-preview.ts'
import { type LinkRoute, pointOnNode, prepareRoutes, pressPort } from './link-routes.ts'
import { traceLinkDrags, type LinkTrace } from './link-trace.ts'

/** Of each drag: moves in frames of their own, then frames with several moves. */
const PACED_MOVES = 6
/**
 * With the paced moves this makes 6 + 2 * 3 = 12 moves for each drag, answered in 6 + 2 = 8
 * frames.
 */
const BURSTS = 2
const MOVES_IN_BURST = 3
/** At the start and at the end, while nothing is dragged. */
const STILL_FRAMES = 2
const STEP_PX = 2

interface Tally {
  readonly frames: Record<'warmup' | 'startBoundary' | 'paced' | 'burst' | 'endBoundary' | 'cooldown', number>
  readonly moves: Record<'paced' | 'burst', number>
  readonly gestures: Record<'started' | 'ended', number>
  readonly routes: Record<LinkRoute['kind'], number>
}

const createTally = (): Tally => ({
  frames: { warmup: 0, startBoundary: 0, paced: 0, burst: 0, endBoundary: 0, cooldown: 0 },
  moves: { paced: 0, burst: 0 },
  gestures: { started: 0, ended: 0 },
  routes: { 'normal-output': 0, 'reverse-input': 0, 'table-row-output': 0 },
})

const withTotal = <Counts extends Readonly<Record<string, number>>>(counts: Counts) => ({
  ...counts,
  total: Object.values(counts).reduce((all, count) => all + count, 0),
})

/** Out to one node, every second time on to another, and given up there: no link is made. */
async function dragOnce(canvas: MeasuredCanvas, route: LinkRoute, trace: LinkTrace, tally: Tally) {
  const hand = createHand(canvas.root)
  const isDragging = () => canvas.workspace.getController()?.connectionDrag.getSnapshot() !== null
  const [first, other] = route.targets.map((target) => pointOnNode(canvas, target)) as [Point, Point]
  // The parity is that of the drags ended so far, over all routes: with 0 ended the drag stays on
  // the first node, with 1 ended it goes on to the other.
  const last = tally.gestures.ended % 2 === 0 ? first : other
  let moves = 0

  function moveOn(phase: keyof Tally['moves']): void {
    // Moves 0 to 2 are over the first node, moves 3 to 5 and both bursts over the last one. The
    // offset starts again at move 6, so the bursts run through 0, 2, 4 and then 6, 8, 10 px.
    const { x, y } = phase === 'paced' && moves < PACED_MOVES / 2 ? first : last
    hand.move({ x: x + (moves % PACED_MOVES) * STEP_PX, y })
    moves += 1
    tally.moves[phase] += 1
  }

  pressPort(canvas, route, hand)
  await nextFrame()
  tally.frames.startBoundary += 1
  // Looked at a frame after the press, as the end is looked at a frame after the cancel. A press
  // that began no drag is therefore missing from the started gestures.
  if (isDragging()) tally.gestures.started += 1
  for (let step = 0; step < PACED_MOVES; step += 1) {
    moveOn('paced')
    await trace.followMoves()
    tally.frames.paced += 1
  }
  for (let burst = 0; burst < BURSTS; burst += 1) {
    // Nothing is awaited between these moves, so they fall into one frame; followMoves then waits
    // for the frame that answers them.
    for (let step = 0; step < MOVES_IN_BURST; step += 1) moveOn('burst')
    await trace.followMoves()
    tally.frames.burst += 1
  }
  hand.letGo('pointercancel', last)
  await nextFrame()
  tally.frames.endBoundary += 1
  if (!isDragging()) tally.gestures.ended += 1
  tally.routes[route.kind] += 1
}

async function stayStill(phase: 'warmup' | 'cooldown', { frames }: Tally): Promise<void> {
  for (let frame = 0; frame < STILL_FRAMES; frame += 1) {
    await nextFrame()
    frames[phase] += 1
  }
}

/** The view that was just taken is written down, and saved a little later: neither belongs to the drags. */
async function untilQuiet({ app }: MeasuredCanvas): Promise<void> {
  await pause(CONNECTION_PREVIEW_QUIESCENCE_MS)
  await app.stage.getSnapshot().shown?.autosave.save()
  await pause(CONNECTION_PREVIEW_QUIESCENCE_MS)
}

async function dragAll(canvas: MeasuredCanvas, routes: readonly LinkRoute[], trace: LinkTrace) {
  const tally = createTally()
  await untilQuiet(canvas)
  // Clock and counters start together once all is quiet, so the still frames at both ends lie
  // within both.
  const [startedAt, start] = [performance.now(), trace.read()]
  await stayStill('warmup', tally)
  for (const route of routes) {
    for (let left = CONNECTION_PREVIEW_ROUTE_COUNTS[route.kind]; left > 0; left -= 1)
      await dragOnce(canvas, route, trace, tally)
  }
  await stayStill('cooldown', tally)
  // Taken before the pause, which is no part of the duration, while the counters read after it
  // still include late work.
  const durationMs = performance.now() - startedAt
  // What the drags have put off belongs to them.
  await pause(CONNECTION_PREVIEW_QUIESCENCE_MS)
  const end = trace.read()
  // Subtracted name by name: a counter at 3 before and at 10 after gives 7.
  const delta = Object.fromEntries(CONNECTION_TRACE_COUNTERS.map((name) => [name, end[name] - start[name]]))
  return { tally, durationMs, renderTrace: { start, end, delta: delta as typeof end } }
}

/** A zoom that is taken back leaves an error of rounding. */
const showsSameView = (a: Camera, b: Camera) =>
  Math.hypot(a.x - b.x, a.y - b.y) < 0.01 && Math.abs(a.zoom - b.zoom) < 0.000_01

async function leaveAsItWas(canvas: MeasuredCanvas, view: Camera): Promise<void> {
  // Undoes what prepareRoutes did to the keyboard node, the selection and the view. The rest at
  // the end matters, because the caller compares the view right afterwards.
  canvas.workspace.getController()?.hover.setKeyboardNode('')
  clearSelection(canvas)
  showView(canvas, view)
  await rest(canvas)
}

async function measureDrags(canvas: MeasuredCanvas, view: Camera) {
  const routes = await prepareRoutes(canvas)
  // Tracing begins only when the routes stand, so showing and selecting their ends is not counted.
  const trace = traceLinkDrags(canvas)
  // The result is filled in order: dragAll has read its last counters before the proving drag
  // starts, so that drag is in neither the tally nor the delta. The first route is the normal
  // output, as planRoutes lists it first.
  try {
    return {
      ...(await dragAll(canvas, routes, trace)),
      answer: await proveOneAnswerPerFrame(canvas, routes[0]!, trace),
    }
  } finally {
    // Stopped first, so that putting the canvas back is not counted. Both steps also run when a
    // drag throws.
    trace.stop()
    await leaveAsItWas(canvas, view)
  }
}

/** Drags links out of ports of three kinds, and counts what the canvas does for that. It leaves the canvas as it was. */
export async function dragLinks({ canvas }: RunTurn): Promise<ConnectionPreviewEvidence> {
  const { sceneStore } = canvas.session
  const view = sceneStore.getSnapshot().viewport
  const start = await draftSignature(canvas)
  const { tally, durationMs, renderTrace, answer } = await measureDrags(canvas, view)
  const end = await draftSignature(canvas)

  const graphUnchanged = start === end
  // One false value in here makes the whole contract fail. The counts that come with the answer
  // are reported as numbers and are not compared at this place.
  const contract = {
    ...answer,
    graphUnchanged,
    viewportRestored: showsSameView(sceneStore.getSnapshot().viewport, view),
  }
  const [frameCounts, pointerMoveCounts] = [withTotal(tally.frames), withTotal(tally.moves)]
  // Equal numbers alone do not complete the run, since 0 and 0 are equal too: started must also
  // reach the sum of all route counts.
  const { started, ended } = tally.gestures
  return {
    schemaVersion: 1,
    scriptRevision: CONNECTION_PREVIEW_OPTIMIZED_REVISION,
    observationKind: 'automatic',
    gestureCount: started,
    pointerMoveCount: pointerMoveCounts.total,
    quiescenceMs: CONNECTION_PREVIEW_QUIESCENCE_MS,
    // Without it there would have been no drag.
    routeFixtureReady: true,
    frameCounts,
    gestureBoundaries: tally.gestures,
    pointerMoveCounts,
    routeCounts: tally.routes,
    animationFrames: frameCounts.total,
    durationMs,
    completed: started === ended && started === withTotal(CONNECTION_PREVIEW_ROUTE_COUNTS).total,
    graphUnchanged,
    graphSignatures: { start, end },
    renderTrace,
    groupPreviewContract: { ...contract, passed: !Object.values(contract).includes(false) },
  }
}

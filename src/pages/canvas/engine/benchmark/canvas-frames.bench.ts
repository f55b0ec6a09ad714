/*
 * Measures the engine canvas against yardsticks from the same run: a bare scene graph, a canvas of
 * another size, a quiet twin or a fixed number. Canvases are mounted first, timed in turns by
 * `timeFrames`, and disposed once the last figure that needs them is taken. The engine canvas of
 * 5,000 nodes lives longest, because it serves the gestures, the idle count and the comparison
 * with generating nodes. The engine canvases all read one shared clock for the start of a frame.
 */
import { median, medianTime, type Benchmark, type Figure } from '#shared/kit/benchmark.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { pause } from '#shared/kit/waiting.ts'
import { countHooks, createHookHub } from '#shared/measuring/hook-hub.ts'
import type { MeasuringHooks } from '#shared/measuring/hooks.ts'
import type { CanvasRuntime } from '../runtime/runtime-types.ts'
import { mountBareCanvas } from './bare-canvas.ts'
import {
  CROWDED_CAMERA,
  makePicture,
  mixedDraft,
  sessionAt,
  stopPaintingPixels,
  type BenchCanvas,
  type GestureKind,
} from './bench-scene.ts'
import { mountEngineCanvas, watchFrameStarts } from './engine-canvas.ts'

const STEPS = 75
const MOUNTS = 3
const LISTENING_ROUNDS = 8
const LIMITS: Readonly<Record<GestureKind, number>> = { pan: 1.5, zoom: 2, drag: 1.5 }

const figure = (name: string, value: number, baseline: number, limit: number): Figure => ({
  name,
  value,
  baseline,
  limit,
})

/** Of all frames: the slow ones, which build cards, are what a user feels. */
const meanOf = (times: readonly number[]): number => times.reduce((sum, time) => sum + time, 0) / times.length

/** The canvases take turns frame by frame, so that whatever else the machine does slows them all alike. */
async function timeFrames(kind: GestureKind, canvases: readonly BenchCanvas[]) {
  const runs = canvases.map((canvas) => ({ gesture: canvas.beginGesture(kind), times: [] as number[] }))
  // Steps count from 1, and odd ones run in reverse: with three canvases step 1 times large, bare,
  // own, and step 2 own, bare, large.
  for (let step = 1; step <= STEPS; step += 1) {
    // Each goes first in turn: what is drawn right after another canvas finds the processor's caches as that left them.
    for (const { gesture, times } of step % 2 === 0 ? runs : runs.toReversed()) times.push(await gesture.step(step))
  }
  for (const { gesture } of runs) gesture.cancel()
  // The idle delays of 140 and 200 ms in constants.ts both fit into this pause, so work that they
  // hold back can come due here and not within the next measurement.
  await pause(300)
  return runs.map(({ times }) => meanOf(times))
}

/**
 * Takes the running mount and stops the painting only when it has resolved. The type parameter
 * keeps the engine canvas's extra members, such as `runtime`, for the caller.
 */
async function withoutPixels<Canvas extends BenchCanvas>(mounting: Promise<Canvas>): Promise<Canvas> {
  const canvas = await mounting
  stopPaintingPixels(canvas.stage)
  return canvas
}

/** Mounts the two in turn, since one start says little on a busy machine, and keeps the last pair. */
async function mountPair<Own extends BenchCanvas>(mountOwn: () => Promise<Own>, mountBare: () => Promise<BenchCanvas>) {
  const [ownTimes, bareTimes]: [number[], number[]] = [[], []]
  for (;;) {
    const startedAt = performance.now()
    const own = await withoutPixels(mountOwn())
    // One reading ends the first span and begins the second. Each mount is awaited, so the two
    // never overlap.
    const ownShownAt = performance.now()
    const bare = await withoutPixels(mountBare())
    ownTimes.push(ownShownAt - startedAt)
    bareTimes.push(performance.now() - ownShownAt)
    // Worked out anew in each round from all times so far; only the last round's figure is
    // returned. With starts of 90, 400 and 100 ms the median is 100, so one slow start does not
    // count.
    const firstPicture = figure(
      'first complete picture, against a bare scene graph',
      median(ownTimes),
      median(bareTimes),
      1.5,
    )
    if (ownTimes.length === MOUNTS) return { own, bare, firstPicture }
    // Reached after every round but the last: the pair that is returned is still mounted, and the
    // caller has to dispose of it.
    for (const canvas of [own, bare]) canvas.dispose()
  }
}

async function measureGesture(kind: GestureKind, canvases: readonly BenchCanvas[]): Promise<Figure[]> {
  // The order of `canvases` is binding: own, bare, large. The large canvas is compared with the
  // smaller engine canvas and not with the bare one, which shows how the cost grows with four
  // times the nodes.
  const [own = 0, bare = 0, large = 0] = await timeFrames(kind, canvases)
  return [
    figure(`${kind} frame, 5,000 nodes, against a bare scene graph`, own, bare, LIMITS[kind]),
    figure(`${kind} frame, 20,000 nodes, against 5,000`, large, own, 1.2),
  ]
}

async function measureHitTest({ interactionController }: Pick<CanvasRuntime, 'interactionController'>) {
  const thousandHits = await medianTime(5, () => {
    // The points run from (5000, 3000) to (11993, 7995), so no point is asked for twice.
    for (let hit = 0; hit < 1000; hit += 1)
      interactionController.resolvePointerTargetAtWorld({ x: 5000 + hit * 7, y: 3000 + hit * 5 })
  })
  // The time is for a thousand hits: 60 ms would be 0.06 ms for each, set against 0.1.
  return figure('hit test, 20,000 nodes, against a tenth of a millisecond', thousandHits / 1000, 0.1, 1)
}

async function measureIdleFrames(getFrameCount: () => number): Promise<Figure> {
  // The counter runs from the mount on, so only the difference belongs to this second.
  const before = getFrameCount()
  await pause(1000)
  return { ...figure('frames in a second in which nothing changes', getFrameCount() - before, 1, 0), unit: 'frames' }
}

/** Two equal canvases, of which one tells everything that it does. */
async function measureListening(pictures: readonly string[], getFrameStart: () => number): Promise<Figure> {
  // Each call asks for a session of its own, so that the two canvases share no scene state.
  const mount = (measuring?: MeasuringHooks) =>
    withoutPixels(mountEngineCanvas(sessionAt(mixedDraft(300, pictures)), getFrameStart, { measuring }))
  const hub = createHookHub()
  hub.listen(countHooks().hooks)
  const canvases = [await mount(hub.hooks), await mount()]
  const times: number[][] = [[], []]
  // Every round gives one mean per canvas. All rounds have the same 75 steps, so the mean of these
  // means is the mean over all 600 frames.
  for (let round = 0; round < LISTENING_ROUNDS; round += 1)
    for (const [index, time] of (await timeFrames('pan', canvases)).entries()) times[index]!.push(time)
  for (const canvas of canvases) canvas.dispose()
  const [listening, plain] = times.map(meanOf)
  return figure('pan frame, 300 nodes, with every hook of a measurement', listening!, plain!, 1.1)
}

const benchmark: Benchmark = async () => {
  // Has to come before the first engine mount: a frame requested through the unwrapped function
  // would not move the clock.
  const getFrameStart = watchFrameStarts()
  const pictures = await Promise.all(Array.from({ length: 23 }, (_, index) => makePicture(index * 15)))
  const session = sessionAt(mixedDraft(5000, pictures))
  const scene = session.sceneStore.getSnapshot()
  // The session exists already and serves every repeated mount, so building the draft is no part
  // of the timed start.
  const mountOwn = () => mountEngineCanvas(session, getFrameStart)
  const mountBare = () => mountBareCanvas(scene, pictures, CROWDED_CAMERA)
  const mountOther = (draft: CanvasDraft) => withoutPixels(mountEngineCanvas(sessionAt(draft), getFrameStart))

  const { own, bare, firstPicture } = await mountPair(mountOwn, mountBare)
  const figures = [firstPicture]
  const large = await mountOther(mixedDraft(20_000, pictures))
  for (const kind of ['pan', 'zoom', 'drag'] as const) figures.push(...(await measureGesture(kind, [own, bare, large])))
  // The hit test is finished before the idle second begins, as the arguments are awaited from left
  // to right.
  figures.push(await measureHitTest(large.runtime), await measureIdleFrames(own.getFrameCount))
  // `own` stays mounted, because it is the quiet canvas in the next comparison.
  for (const canvas of [bare, large]) canvas.dispose()

  const generating = await mountOther(mixedDraft(5000, pictures, 20))
  const [busy = 0, quiet = 0] = await timeFrames('pan', [generating, own])
  figures.push(figure('pan frame with 20 generating nodes, against a quiet canvas', busy, quiet, 1.5))
  for (const canvas of [generating, own]) canvas.dispose()
  figures.push(await measureListening(pictures, getFrameStart))

  return figures
}

export default benchmark

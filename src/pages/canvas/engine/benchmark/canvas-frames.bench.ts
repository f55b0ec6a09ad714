import { median, medianTime, type Benchmark, type Figure } from '../../../../shared/benchmark.ts'
import { testSession } from '../../../../shared/canvas/testing.ts'
import type { CanvasDraft } from '../../../../shared/canvas/types.ts'
import type { Camera } from '../frame/boxes.ts'
import { RESTING_LIMITS } from '../painters/node-residency.ts'
import { createSizedTextureLoader, textureBytes } from '../painters/pictures/picture-sizes.ts'
import { mountBareCanvas } from './bare-canvas.ts'
import { CELL, CROWDED_CAMERA, makePicture, mixedDraft, pause, pictureDraft, type GestureKind } from './bench-scene.ts'
import { mountEngineCanvas } from './engine-canvas.ts'

const STEPS = 48
const GESTURES = ['pan', 'zoom', 'drag'] as const
const LIMITS: Readonly<Record<GestureKind, number>> = { pan: 2, zoom: 2, drag: 1.5 }
const MEGABYTE = 1024 * 1024

type FrameTimes = Record<GestureKind, { readonly usual: number; readonly slowest: number }>

const sessionAt = (draft: CanvasDraft, { x, y, zoom }: Camera) =>
  testSession({ ...draft, viewport: { x, y, scale: zoom } }).session

/** A node in the middle of the view. */
const draggedNodeOf = ({ nodes }: CanvasDraft) => `n${Math.ceil(Math.sqrt(nodes.length)) * 10 + 16}`

/** The page's clock counts in tenths of a millisecond, so the usual frame is the mean of the middle half. */
async function timeFrames(step: (step: number) => Promise<number>) {
  const times: number[] = []
  for (let count = 1; count <= STEPS; count += 1) times.push(await step(count))
  const middle = times.sort((a, b) => a - b).slice(STEPS / 4, -STEPS / 4)
  return { usual: middle.reduce((sum, time) => sum + time) / middle.length, slowest: times.at(-1)! }
}

/** Mounts three times, since one start says little on a busy machine, and keeps the last canvas. */
async function mountTimed<Canvas extends { readonly dispose: () => void }>(mount: () => Promise<Canvas>) {
  const times: number[] = []
  for (;;) {
    const startedAt = performance.now()
    const canvas = await mount()
    if (times.push(performance.now() - startedAt) === 3) return { canvas, firstPicture: median(times) }
    canvas.dispose()
    await pause(300)
  }
}

async function measureBare(draft: CanvasDraft, pictures: readonly string[]) {
  const scene = sessionAt(draft, CROWDED_CAMERA).sceneStore.getSnapshot()
  const { canvas: bare, firstPicture } = await mountTimed(() => mountBareCanvas(scene, pictures, CROWDED_CAMERA))
  const frames = {} as FrameTimes
  for (const kind of GESTURES) frames[kind] = await timeFrames((step) => bare.step(kind, step, draggedNodeOf(draft)))
  bare.dispose()
  return { firstPicture, frames }
}

async function measureEngine(draft: CanvasDraft, gestures: readonly GestureKind[] = GESTURES) {
  const session = sessionAt(draft, CROWDED_CAMERA)
  const { canvas: engine, firstPicture } = await mountTimed(() => mountEngineCanvas(session))
  await pause(1000)
  const framesBefore = engine.getFrameCount()
  await pause(1000)
  const idleFrames = engine.getFrameCount() - framesBefore
  const frames = {} as FrameTimes
  for (const kind of gestures) {
    const gesture = engine.beginGesture(kind, draggedNodeOf(draft))
    frames[kind] = await timeFrames(gesture.step)
    gesture.cancel()
    await pause(300)
  }
  const { resolvePointerTargetAtWorld } = engine.runtime.interactionController
  const thousandHits = await medianTime(5, () => {
    for (let hit = 0; hit < 1000; hit += 1) resolvePointerTargetAtWorld({ x: 5000 + hit * 7, y: 3000 + hit * 5 })
  })
  engine.dispose()
  return { firstPicture, frames, idleFrames, hitTest: thousandHits / 1000 }
}

/** Pans over 1,000 different pictures and back, and counts the textures that are still alive. */
async function measureTextureMemory(picture: string): Promise<Figure> {
  const [columns, zoom, load] = [200, 0.3, createSizedTextureLoader()]
  let [bytes, largest] = [0, 0]
  const { runtime, dispose } = await mountEngineCanvas(
    sessionAt(pictureDraft(1000, columns, picture), { x: 0, y: 0, zoom }),
    {
      async loadTexture(request) {
        const texture = await load(request)
        const size = textureBytes(texture ?? null)
        bytes += size
        largest = Math.max(largest, size)
        texture?.once('destroy', () => (bytes -= size))
        return texture
      },
    },
  )
  const stops = Array.from({ length: columns / 10 }, (_, stop) => -stop * 10 * CELL.width * zoom)
  for (const x of [...stops, ...stops.toReversed()]) {
    runtime.interactionController.navigateViewportTo({ x, y: 0, zoom }, 0)
    await new Promise(runtime.scheduleBeforeFrame)
    do await pause(20)
    while (runtime.materialNodeLayer.getPendingTextureCount() > 0)
  }
  await pause(7000)
  const budget = RESTING_LIMITS.pictureBytes + runtime.getVisibleNodeIds().length * largest
  const value = bytes / MEGABYTE
  dispose()
  return {
    name: 'textures after 1,000 pictures and back, against the budget',
    value,
    baseline: budget / MEGABYTE,
    limit: 1,
    unit: 'MB',
  }
}

const benchmark: Benchmark = async () => {
  const pictures = await Promise.all(Array.from({ length: 23 }, (_, index) => makePicture(index * 15)))
  const draft = mixedDraft(5000, pictures)
  const bare = await measureBare(draft, pictures)
  const own = await measureEngine(draft)
  const large = await measureEngine(mixedDraft(20_000, pictures))
  const busy = await measureEngine(mixedDraft(5000, pictures, 20), ['pan'])
  const figure = (name: string, value: number, baseline: number, limit: number): Figure => ({
    name,
    value,
    baseline,
    limit,
  })
  return [
    ...GESTURES.map((kind) =>
      figure(
        `${kind} frame, 5,000 nodes, against a bare scene graph`,
        own.frames[kind].usual,
        bare.frames[kind].usual,
        LIMITS[kind],
      ),
    ),
    figure('slowest pan frame, against a bare scene graph', own.frames.pan.slowest, bare.frames.pan.slowest, 2),
    figure('first complete picture, against a bare scene graph', own.firstPicture, bare.firstPicture, 1.5),
    ...GESTURES.map((kind) =>
      figure(`${kind} frame, 20,000 nodes, against 5,000`, large.frames[kind].usual, own.frames[kind].usual, 1.2),
    ),
    figure(
      'pan frame with 20 generating nodes, against a quiet canvas',
      busy.frames.pan.usual,
      own.frames.pan.usual,
      1.5,
    ),
    figure('hit test, 20,000 nodes, against a tenth of a millisecond', large.hitTest, 0.1, 1),
    { ...figure('frames in a second in which nothing changes', own.idleFrames, 1, 0), unit: 'frames' },
    await measureTextureMemory(pictures[0]!),
  ]
}

export default benchmark

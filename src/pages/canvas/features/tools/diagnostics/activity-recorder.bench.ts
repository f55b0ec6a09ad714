import type { Benchmark } from '#shared/kit/benchmark.ts'
import { pause } from '#shared/kit/waiting.ts'
import { makePicture, mixedDraft, sessionAt, stopPaintingPixels } from '../../../engine/benchmark/bench-scene.ts'
import { mountEngineCanvas, watchFrameStarts } from '../../../engine/benchmark/engine-canvas.ts'
import { attachDiagnosticActivityRecorder } from './activity-recorder.ts'

const DRAGS = 48
const STEPS = 30

/** A main process that takes everything, at the cost of a message. */
const bridge = {
  beginDiagnosticActivity: async () => ({ ok: true, activityToken: 'token' }) as const,
  recordDiagnosticActivity: async (batch: unknown) => ({ ok: structuredClone(batch) !== null }),
}

const meanOf = (times: readonly number[]): number => times.reduce((sum, time) => sum + time, 0) / times.length

/** The same drags on two canvases, frame by frame in turn. The recorder moves from one to the other with each drag. */
const benchmark: Benchmark = async () => {
  const getFrameStart = watchFrameStarts()
  const pictures = await Promise.all(Array.from({ length: 23 }, (_, index) => makePicture(index * 15)))
  const mount = async () => {
    const session = sessionAt(mixedDraft(5000, pictures))
    const canvas = await mountEngineCanvas(session, getFrameStart)
    stopPaintingPixels(canvas.stage)
    return { canvas, scene: session.sceneStore }
  }
  const pair = [await mount(), await mount()]
  const times = { recorded: [] as number[], bare: [] as number[] }

  for (let drag = 0; drag < DRAGS; drag += 1) {
    const [watched, other] = drag % 2 === 0 ? pair : pair.toReversed()
    const recorder = attachDiagnosticActivityRecorder({ bridge, scene: watched!.scene, page: window })
    const runs = [
      { gesture: watched!.canvas.beginGesture('drag'), into: times.recorded },
      { gesture: other!.canvas.beginGesture('drag'), into: times.bare },
    ]
    // What is drawn right after another canvas finds the processor's caches as that left them.
    const inTurn = (step: number) => ((step + (drag >> 1)) % 2 === 0 ? runs : runs.toReversed())
    for (let step = 1; step <= STEPS; step += 1) {
      for (const { gesture, into } of inTurn(step)) into.push(await gesture.step(step))
    }
    for (const { gesture, into } of inTurn(0)) into.push(await gesture.commit())
    await pause(50)
    recorder.stop()
  }
  for (const { canvas } of pair) canvas.dispose()
  return [
    {
      name: 'drag frame, 5,000 nodes, with its diagnostics recorded',
      value: meanOf(times.recorded),
      baseline: meanOf(times.bare),
      limit: 1.1,
    },
  ]
}

export default benchmark

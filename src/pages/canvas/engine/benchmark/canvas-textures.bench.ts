/*
 * Moves a view along 1,000 picture nodes and back, and compares the bytes of the textures still
 * alive with a budget. The count comes from a wrapped loader that adds on load and subtracts on
 * destroy. The reading is taken after a long rest and before the canvas is disposed.
 */
import type { Benchmark, Figure } from '#shared/kit/benchmark.ts'
import { pause } from '#shared/kit/waiting.ts'
import { RESTING_LIMITS } from '../painters/node-residency.ts'
import { createSizedTextureLoader, textureBytes, THUMBNAIL_SIDE } from '../painters/pictures/picture-sizes.ts'
import { CELL, makePicture, pictureDraft, sessionAt, stopPaintingPixels } from './bench-scene.ts'
import { mountEngineCanvas, watchFrameStarts } from './engine-canvas.ts'

const MEGABYTE = 1024 * 1024

/** Pans over 1,000 different pictures and back, and counts the textures that are still alive. */
async function measureTextureMemory(): Promise<Figure> {
  // No larger than it is held at this zoom: decoding is not what is measured.
  const picture = await makePicture(0, THUMBNAIL_SIDE)
  const [columns, zoom, load] = [200, 0.3, createSizedTextureLoader()]
  let [bytes, largest] = [0, 0]
  const { stage, runtime, dispose } = await mountEngineCanvas(
    sessionAt(pictureDraft(1000, columns, picture), { x: 0, y: 0, zoom }),
    watchFrameStarts(),
    {
      async loadTexture(request) {
        const texture = await load(request)
        const size = textureBytes(texture ?? null)
        bytes += size
        largest = Math.max(largest, size)
        // `size` is fixed for each load, so exactly what was added is taken off again.
        texture?.once('destroy', () => (bytes -= size))
        return texture
      },
    },
  )
  stopPaintingPixels(stage)
  // 200 columns give 20 stops, ten columns apart. The camera's x falls as the view moves right:
  // stop 1 is at -3 cell widths at zoom 0.3.
  const stops = Array.from({ length: columns / 10 }, (_, stop) => -stop * 10 * CELL.width * zoom)
  for (const x of [...stops, ...stops.toReversed()]) {
    runtime.interactionController.navigateViewportTo({ x, y: 0, zoom }, 0)
    // Lets the move reach a frame first, since before that the pending count could still describe
    // the previous stop.
    await new Promise(runtime.scheduleBeforeFrame)
    do await pause(20)
    while (runtime.materialNodeLayer.getPendingTextureCount() > 0)
  }
  await pause(7000)
  // On top of the resting limit, each node visible at the end may hold one texture of the largest
  // size seen.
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

const benchmark: Benchmark = async () => [await measureTextureMemory()]

export default benchmark

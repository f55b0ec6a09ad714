// Adjusted layers on the screen. What changes each pixel by itself is worked out tile by tile, as tiles come into sight;
// everything else on a smaller copy of the whole layer, first a coarse one, then one as sharp as the screen.

import { bandsOf, type MaskPixels, type Pixels, runLoop } from '#shared/extensions/editor/pixels/loop.ts'
import { toneLoop } from '#shared/extensions/editor/pixels/tone.ts'
import { startSlices } from '#shared/kit/slices.ts'
import { clamp } from '#shared/kit/values.ts'
import { maskValues } from '../document/masks.ts'
import { emptyRaster, writingRaster } from '../document/raster.ts'
import type { LayerAdjustment, Mask, PixelLayer, Raster, Size } from '../document/types.ts'
import { activeAdjustments, isPointwise, shrunkAdjustment } from './adjustments.ts'
import { createLatest } from './latest.ts'
import type { Look } from './painter.ts'
import { reducing } from './reduced.ts'
import type { PixelChange } from './tile-pictures.ts'

const COARSE_PIXELS = 700_000

interface Copy {
  readonly raster: Raster
  readonly adjustments: readonly LayerAdjustment[]
  readonly level: number
  readonly result: Raster
}

interface Copies {
  coarse: Copy | null
  sharp: Copy | null
  /** What is to be shown now; work for anything else is given up. */
  wanted: { readonly layer: PixelLayer; readonly level: number }
  isWorking: boolean
}

export interface Looks {
  readonly lookOf: (layer: PixelLayer, scale: number) => Look
  readonly dispose: () => void
}

export function createLooks(invalidate: () => void): Looks {
  const changes = new WeakMap<readonly LayerAdjustment[], PixelChange>()
  const copies = createLatest<Copies>()
  let isDisposed = false

  function changeBy(adjustments: readonly LayerAdjustment[], active: readonly LayerAdjustment[]): PixelChange {
    let change = changes.get(adjustments)
    if (!change) {
      const apply = (pixels: Pixels) =>
        active.reduce((result, { adjustment }) => runLoop(toneLoop(result, adjustment)), pixels)
      changes.set(adjustments, (change = { apply }))
    }
    return change
  }

  const isFor = (copy: Copy | null, { raster, adjustments }: PixelLayer): boolean =>
    copy?.raster === raster && copy.adjustments === adjustments

  async function make(layer: PixelLayer, level: number, isWanted: () => boolean): Promise<Copy | null> {
    const finished = inTurnsWhile(isWanted)
    const pixels = await reducedLayer(layer, level, finished)
    const result = pixels && (await finished(writingRaster(emptyRaster(pixels), { left: 0, top: 0 }, pixels)))
    return result && { raster: layer.raster, adjustments: layer.adjustments, level, result }
  }

  async function work(id: string, own: Copies): Promise<void> {
    if (own.isWorking) return
    own.isWorking = true
    for (;;) {
      const { layer, level } = own.wanted
      const { width, height } = layer.raster
      const coarse = Math.max(level, Math.ceil(Math.log2(Math.sqrt((width * height) / COARSE_PIXELS))))
      const isAlive = () => !isDisposed && copies.get(id) === own
      if (!isAlive()) return
      if (!isFor(own.coarse, layer)) {
        // Even when a slider has moved on: something has to be seen while it moves.
        own.coarse = (await make(layer, coarse, isAlive)) ?? own.coarse
      } else if (level < own.coarse!.level && !(isFor(own.sharp, layer) && own.sharp!.level <= level)) {
        const isWanted = () => isAlive() && isFor(own.coarse, own.wanted.layer) && own.wanted.level === level
        own.sharp = (await make(layer, level, isWanted)) ?? own.sharp
      } else break
      invalidate()
    }
    own.isWorking = false
  }

  function lookOf(layer: PixelLayer, scale: number): Look {
    const active = activeAdjustments(layer)
    const { id, raster, adjustments } = layer
    if (active.length === 0) {
      copies.delete(id)
      return { raster, factor: 1 }
    }
    if (active.every(({ adjustment, mask }) => isPointwise(adjustment) && !mask)) {
      return { raster, factor: 1, change: changeBy(adjustments, active) }
    }
    const level = clamp(Math.floor(Math.log2(1 / scale) + 0.01), 0, 8)
    let own = copies.get(id)
    if (!own) copies.set(id, (own = { coarse: null, sharp: null, wanted: { layer, level }, isWorking: false }))
    own.wanted = { layer, level }
    void work(id, own)
    const copy = isFor(own.sharp, layer) ? own.sharp : own.coarse
    // Better yesterday's adjustment than none: the picture must not flash while a slider moves.
    return copy ? { raster: copy.result, factor: 2 ** copy.level } : { raster, factor: 1 }
  }

  return Object.freeze<Looks>({
    lookOf,
    dispose() {
      isDisposed = true
      copies.clear()
    },
  })
}

/** Runs steps to their end, or gives null as soon as nobody wants their result any more. */
export type Finish = <Result>(steps: Generator<void, Result>) => Promise<Result | null>

export function inTurnsWhile(isWanted: () => boolean): Finish {
  const slices = startSlices()
  return async (steps) => {
    for (;;) {
      const step = steps.next()
      if (step.done) return step.value
      if (!slices.isOver()) continue
      await slices.next()
      if (!isWanted()) return null
    }
  }
}

const MOST_KEPT = 1_500_000
const smaller = new WeakMap<Raster, Map<number, Pixels>>()

/** Kept as long as the raster: a slider that moves asks for the same copy again and again. Nobody writes to it. */
async function smallerCopy(raster: Raster, level: number, finished: Finish): Promise<Pixels | null> {
  const known = smaller.get(raster) ?? new Map<number, Pixels>()
  const before = known.get(level)
  if (before) return before
  const pixels = await finished(reducing(raster, level))
  if (pixels && pixels.width * pixels.height <= MOST_KEPT) smaller.set(raster, known.set(level, pixels))
  return pixels
}

/** A layer's adjusted pixels, smaller by 2 to the power of `level`. */
export async function reducedLayer(layer: PixelLayer, level: number, finished: Finish): Promise<Pixels | null> {
  const pixels = await smallerCopy(layer.raster, level, finished)
  return pixels && adjustedCopy(pixels, activeAdjustments(layer), { size: layer.raster, level }, finished)
}

/** `size` is that of the picture that the copy was made from. */
export async function adjustedCopy(
  copy: Pixels,
  adjustments: readonly LayerAdjustment[],
  { size, level }: { readonly size: Size; readonly level: number },
  finished: Finish,
): Promise<Pixels | null> {
  let pixels: Pixels | null = copy
  for (const { adjustment, mask } of adjustments) {
    if (!pixels) return null
    const limits: MaskPixels | null = mask && { ...pixels, data: reducedMask(mask, size, pixels, level) }
    pixels = await finished(bandsOf(toneLoop(pixels, shrunkAdjustment(adjustment, 2 ** level), limits)))
  }
  return pixels
}

/** The mask's value in the middle of each pixel of the smaller copy. */
export function reducedMask(mask: Mask, size: Size, { width, height }: Pixels, level: number): Uint8Array {
  const factor = 2 ** level
  const values = new Uint8Array(width * height)
  for (let row = 0; row < height; row++) {
    const y = Math.min(size.height - 1, row * factor + (factor >> 1))
    const line = maskValues(mask, { x: 0, y, width: size.width, height: 1 })
    for (let column = 0; column < width; column++) {
      values[row * width + column] = line[Math.min(size.width - 1, column * factor + (factor >> 1))]!
    }
  }
  return values
}

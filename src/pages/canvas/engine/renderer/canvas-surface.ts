import { clamp, finiteOr } from '#shared/kit/values.ts'
import type { SurfaceSize } from './scene-graph.ts'

/** Beyond this density thin lines gain nothing that pays for the pixels. */
const LARGEST_DEVICE_SCALE = 2

export interface BackingStore {
  readonly deviceScaleFactor: number
  readonly backingWidth: number
  readonly backingHeight: number
}

export function clearSurface(context: CanvasRenderingContext2D, canvas: HTMLCanvasElement): void {
  context.setTransform(1, 0, 0, 1, 0, 0)
  context.clearRect(0, 0, canvas.width, canvas.height)
}

/** Sizes a Canvas2D surface for a viewport. Assigning a size reallocates the pixels, so only a new one is assigned. */
export function fitSurface(canvas: HTMLCanvasElement, viewport: SurfaceSize): BackingStore {
  const deviceScaleFactor = clamp(finiteOr(viewport.deviceScaleFactor, 1), 1, LARGEST_DEVICE_SCALE)
  const backing = (length: number) => Math.max(1, Math.round(finiteOr(length, 0) * deviceScaleFactor))
  const backingWidth = backing(viewport.width)
  const backingHeight = backing(viewport.height)
  if (canvas.width !== backingWidth) canvas.width = backingWidth
  if (canvas.height !== backingHeight) canvas.height = backingHeight
  return { deviceScaleFactor, backingWidth, backingHeight }
}

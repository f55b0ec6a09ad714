// Between the document's pixels and the stage's.

import { clamp } from '#shared/kit/values.ts'
import type { Box, Point } from '../document/geometry.ts'

export interface EditorView {
  /** The page's pixels for one of the document's. */
  readonly scale: number
  /** Where the document's origin lies, counted from the stage's corner. */
  readonly x: number
  readonly y: number
  /** Of the stage. */
  readonly width: number
  readonly height: number
}

export const MIN_SCALE = 0.02
export const MAX_SCALE = 32
const FIT_MARGIN = 40

export const stagePoint = ({ scale, x, y }: EditorView, point: Point): Point => ({
  x: x + point.x * scale,
  y: y + point.y * scale,
})

export const documentPoint = ({ scale, x, y }: EditorView, point: Point): Point => ({
  x: (point.x - x) / scale,
  y: (point.y - y) / scale,
})

/** Zooms so that the point of the stage stays over the same point of the document. */
export function zoomedAt(view: EditorView, scale: number, at: Point): EditorView {
  const next = clamp(scale, MIN_SCALE, MAX_SCALE)
  const { x, y } = documentPoint(view, at)
  return { ...view, scale: next, x: at.x - x * next, y: at.y - y * next }
}

export const centreOf = ({ width, height }: EditorView): Point => ({ x: width / 2, y: height / 2 })

/** Shows a box as large as the stage allows, but no larger than `most`. */
export function fittedTo(view: EditorView, box: Box, most = 1): EditorView {
  const room = { width: Math.max(40, view.width - FIT_MARGIN * 2), height: Math.max(40, view.height - FIT_MARGIN * 2) }
  const scale = clamp(Math.min(room.width / box.width, room.height / box.height), MIN_SCALE, most)
  return {
    ...view,
    scale,
    x: Math.round(view.width / 2 - (box.x + box.width / 2) * scale),
    y: Math.round(view.height / 2 - (box.y + box.height / 2) * scale),
  }
}

const STEPS = [0.02, 0.05, 0.1, 0.17, 0.25, 0.33, 0.5, 0.67, 1, 1.5, 2, 3, 4, 6, 8, 12, 16, 24, 32]

/** The next round zoom in that direction. */
export function nextScale(scale: number, direction: 1 | -1): number {
  const further =
    direction === 1 ? STEPS.find((step) => step > scale * 1.01) : STEPS.findLast((step) => step < scale * 0.99)
  return further ?? scale
}

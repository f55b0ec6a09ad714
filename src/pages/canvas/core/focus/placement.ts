/*
 * Small geometry rules shared by the focus code: how much margin a focused target gets, when two
 * cameras count as equal, and on which side of an anchor a floating panel goes. All are pure
 * functions of their arguments.
 */
import { isUsableFrame } from '#shared/canvas/layout/frames.ts'
import type { Frame, Size } from '#shared/canvas/types.ts'
import type { Camera } from '../../engine/frame/boxes.ts'
import { visibleRectOf, type Sides } from './visible-region.ts'

export const SMALLEST_USABLE_SIDE = 80
export const FOCUS_PADDING = 72
const PANEL_ROOM = { width: 360, height: 260 }

/**
 * The fallback may have any type, so a caller can pass null and test for it.
 */
export const preferDrawableFrame = <Fallback>(
  fallback: Fallback,
  candidate: Frame | null | undefined,
): Frame | Fallback => (isUsableFrame(candidate) ? candidate : fallback)

/**
 * Differences below half a pixel or 0.001 of zoom count as none, which spares a move nobody would
 * see.
 */
export const sameViewport = (a: Camera, b: Camera): boolean =>
  Math.abs(a.x - b.x) < 0.5 && Math.abs(a.y - b.y) < 0.5 && Math.abs(a.zoom - b.zoom) < 0.001

export const shrinkRect = ({ x, y, width, height }: Frame, by: number): Frame => ({
  x: x + by,
  y: y + by,
  width: Math.max(0, width - 2 * by),
  height: Math.max(0, height - 2 * by),
})

/** Where a focused target is comfortably in view; null when the panels leave too little. */
export function focusSafeRect(viewport: Size, insets: Sides): Frame | null {
  const usable = visibleRectOf(viewport, insets)
  const shorterSide = Math.min(usable.width, usable.height)
  if (shorterSide < SMALLEST_USABLE_SIDE) return null
  // The margin is 12 percent of the shorter side, held between 16 and 72: a side of 600 gives 72,
  // 300 gives 36 and 100 gives 16.
  return shrinkRect(usable, Math.min(FOCUS_PADDING, Math.max(16, 0.12 * shorterSide)))
}

/** The one side of a floating panel that is to be set; none when it fits nowhere beside the anchor. */
export function placePanelBesideAnchor(anchor: Sides | null | undefined, { width, height }: Size): Partial<Sides> {
  if (!anchor) return {}
  const { left, top, right, bottom } = anchor
  // Tried in the order right, left, above, below. The anchor must also lie towards the opposite
  // side, within 42 percent of the container's start or beyond 58 percent.
  if (left <= 0.42 * width && width - right >= PANEL_ROOM.width) return { left: Math.ceil(right) }
  if (right >= 0.58 * width && left >= PANEL_ROOM.width) return { right: Math.ceil(width - left) }
  if (bottom >= 0.58 * height && top >= PANEL_ROOM.height) return { bottom: Math.ceil(height - top) }
  if (top <= 0.42 * height && height - bottom >= PANEL_ROOM.height) return { top: Math.ceil(bottom) }
  return {}
}

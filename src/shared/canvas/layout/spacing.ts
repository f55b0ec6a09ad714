import { GRID_SIZE, LAYOUT_COLUMN_GAP, LAYOUT_ROW_GAP } from '../constants.ts'
import type { Frame, Point } from '../types.ts'
import { bottomOf, rightOf, unionFrames } from './frames.ts'

export const columnGap = LAYOUT_COLUMN_GAP
export const rowGap = LAYOUT_ROW_GAP
/** Replaces the column gap between two blocks of lanes. */
export const stageGap = 200
export const groupStackGap = 96

/** Upwards, so that snapping never narrows a gap. */
export const snap = (coordinate: number): number => Math.ceil(coordinate / GRID_SIZE) * GRID_SIZE + 0

export function defaultAnchor(frames: readonly Frame[]): Point {
  const round = (coordinate = 0) => Math.round(coordinate / GRID_SIZE) * GRID_SIZE + 0
  const union = unionFrames(frames)
  return { x: round(union?.x), y: round(union?.y) }
}

/** Moves a frame straight down until it overlaps no obstacle. */
export function pushClear(frame: Frame, obstacles: readonly Frame[]): Frame {
  const inColumn = obstacles.filter((obstacle) => obstacle.x < rightOf(frame) && frame.x < rightOf(obstacle))
  let { y } = frame
  for (const obstacle of inColumn.toSorted((a, b) => a.y - b.y)) {
    if (obstacle.y < y + frame.height && y < bottomOf(obstacle)) y = snap(bottomOf(obstacle) + rowGap)
  }
  return { ...frame, y }
}

/** Spreading into `Math.max` would overflow the stack on a large canvas. */
export const largest = (values: readonly number[]): number => values.reduce((a, b) => Math.max(a, b), -Infinity)

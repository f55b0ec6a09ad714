import { codedError } from '#shared/kit/errors.ts'
import { NODE_GAP } from '../constants.ts'
import type { Frame, Point, Size } from '../types.ts'
import { bottomOf, framesIntersect, moveFrame, rightOf, unionFrames } from './frames.ts'

const MAX_BLOCKERS = 32
const SMALLEST_STEP = { column: 360, row: 220 }
/** Columns from the anchor's, in the order in which they are tried, each with its number of rows. */
const SLOT_COLUMNS = [
  [0, 10],
  [1, 6],
  [-1, 6],
  [2, 6],
  [-2, 6],
] as const
const NO_OFFSET: Point = Object.freeze({ x: 0, y: 0 })

/** The corners at which `frame` lies right of, left of, below and above `other`. */
function placesBeside(frame: Frame, other: Frame): Point[] {
  return [
    { x: rightOf(other) + NODE_GAP, y: frame.y },
    { x: other.x - NODE_GAP - frame.width, y: frame.y },
    { x: frame.x, y: bottomOf(other) + NODE_GAP },
    { x: frame.x, y: other.y - NODE_GAP - frame.height },
  ]
}

function nearestFirst(origin: Point) {
  const distance = ({ x, y }: Point) => Math.hypot(x - origin.x, y - origin.y)
  return (a: Point, b: Point) => distance(a) - distance(b) || a.y - b.y || a.x - b.x
}

/** The shortest straight shift that takes a block of moved frames off the others. */
export function findFreePlacementOffset(movedFrames: readonly Frame[], otherFrames: readonly Frame[]): Point {
  const block = unionFrames(movedFrames)
  const blockers = block ? otherFrames.filter((frame) => framesIntersect(frame, block)) : []
  if (!block || blockers.length === 0) return NO_OFFSET
  const firstBlockers = blockers.toSorted((a, b) => a.y - b.y || a.x - b.x).slice(0, MAX_BLOCKERS)
  const offset = [unionFrames(otherFrames)!, ...firstBlockers]
    .flatMap((frame) => placesBeside(block, frame))
    .map(({ x, y }) => ({ x: x - block.x, y: y - block.y }))
    .filter(({ x, y }) => Number.isFinite(x) && Number.isFinite(y))
    .toSorted(nearestFirst(NO_OFFSET))
    .find(({ x, y }) => !otherFrames.some((frame) => framesIntersect(frame, moveFrame(block, x, y))))
  if (!offset) throw codedError('ASSISTANT_LAYOUT_SPACE_UNAVAILABLE')
  return Object.freeze(offset)
}

/** The nearest frame of the same size that overlaps no obstacle: steps around blockers, nearest place first. */
export function findFreeFrame(frame: Frame, obstacles: readonly Frame[]): Frame {
  const compare = nearestFirst(frame)
  const tried = new Set<string>()
  const waiting: Point[] = [frame]
  for (let place = waiting.pop(); place; place = waiting.pop()) {
    const candidate = { x: place.x, y: place.y, width: frame.width, height: frame.height }
    const blocker = obstacles.find((obstacle) => framesIntersect(obstacle, candidate))
    if (!blocker) return Object.freeze(candidate)
    for (const next of placesBeside(candidate, blocker)) {
      const key = `${next.x},${next.y}`
      if (!tried.has(key)) waiting.push(next)
      tried.add(key)
    }
    waiting.sort((a, b) => compare(b, a))
  }
  return frame
}

/** A place for a new node on a coarse grid, first below the anchor, then in the columns beside it. */
export function findFreeSlotBelow(size: Size, anchor: Point, occupied: readonly Frame[]): Point {
  const rowStep = Math.max(SMALLEST_STEP.row, size.height + NODE_GAP)
  const columnStep = Math.max(SMALLEST_STEP.column, size.width + NODE_GAP)
  for (const [column, rows] of SLOT_COLUMNS) {
    for (let row = 0; row < rows; row += 1) {
      const slot = { x: Math.round(anchor.x + column * columnStep), y: Math.round(anchor.y + row * rowStep) }
      const frame = { ...slot, width: size.width, height: size.height }
      if (!occupied.some((other) => framesIntersect(other, frame))) return slot
    }
  }
  return { x: anchor.x, y: anchor.y + rowStep * occupied.length }
}

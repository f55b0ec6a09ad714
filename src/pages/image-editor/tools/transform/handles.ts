/*
 * Computes the projections for dragging the handles of a four-cornered shape, and for turning and
 * flipping it. Resizing and bending go through the unit square, where each handle has a fixed
 * place whatever the shape looks like; turning and flipping work around the middle. The results
 * are changes to apply to what is already there, and null means that no usable change exists.
 */
import {
  combined,
  inverted,
  type Point,
  project,
  projectionOnto,
  rotation,
  scaling,
  translation,
} from '../../document/geometry.ts'
import type { Quad } from '../../document/transforms.ts'
import type { Projection } from '../../document/types.ts'

/** Corners and the middles of the sides, in parts of the shape; `rotate` stands above the upper side. */
export const HANDLES = {
  'north-west': { x: 0, y: 0 },
  north: { x: 0.5, y: 0 },
  'north-east': { x: 1, y: 0 },
  east: { x: 1, y: 0.5 },
  'south-east': { x: 1, y: 1 },
  south: { x: 0.5, y: 1 },
  'south-west': { x: 0, y: 1 },
  west: { x: 0, y: 0.5 },
} as const
export type HandleName = keyof typeof HANDLES
/**
 * In the order of the corners in a Quad; bending uses the index here to replace a corner there.
 */
export const CORNERS: readonly HandleName[] = ['north-west', 'north-east', 'south-east', 'south-west']

const UNIT = { x: 0, y: 0, width: 1, height: 1 }
/**
 * Smallest factor allowed for a side, so that a shape cannot collapse into a line and lose its
 * inverse.
 */
const SMALLEST = 0.002
/**
 * Steps of 15 degrees: a turn of 50 degrees snaps to 45.
 */
const SNAP = Math.PI / 12

/** From the unit square to the shape. */
const shapeOf = (quad: Quad): Projection | null => projectionOnto(UNIT, quad)

export function handlePoints(quad: Quad): Readonly<Record<HandleName, Point>> | null {
  const shape = shapeOf(quad)
  if (!shape) return null
  const points = Object.entries(HANDLES).map(([name, part]) => [name, project(shape, part)])
  return Object.fromEntries(points) as Record<HandleName, Point>
}

const middleOf = (quad: Quad): Point => ({
  x: quad.reduce((sum, { x }) => sum + x, 0) / 4,
  y: quad.reduce((sum, { y }) => sum + y, 0) / 4,
})

export interface ResizeOptions {
  /** Corners change width and height on their own. */
  readonly isFree: boolean
  readonly fromMiddle: boolean
}

/** Drags a handle; what lies opposite stays where it is. */
export function resizing(
  quad: Quad,
  handle: HandleName,
  to: Point,
  { isFree, fromMiddle }: ResizeOptions,
): Projection | null {
  const shape = shapeOf(quad)
  const back = shape && inverted(shape)
  if (!back) return null
  const grip = HANDLES[handle]
  const fixed = fromMiddle ? { x: 0.5, y: 0.5 } : { x: 1 - grip.x, y: 1 - grip.y }
  const at = project(back, to)
  // Distance from the fixed point now, divided by the distance before. Dragging the east handle to
  // 1.5 gives 1.5, but 2 from the middle: (1.5 − 0.5) / (1 − 0.5). Beyond the fixed point it turns
  // negative, which mirrors the shape.
  const part = (now: number, held: number, anchor: number) => (held === anchor ? 1 : (now - anchor) / (held - anchor))
  let x = grip.x === 0.5 ? 1 : part(at.x, grip.x, fixed.x)
  let y = grip.y === 0.5 ? 1 : part(at.y, grip.y, fixed.y)
  // The factor further from zero wins for both axes, which keeps the proportions.
  if (CORNERS.includes(handle) && !isFree) x = y = Math.abs(x) > Math.abs(y) ? x : y
  if (Math.abs(x) < SMALLEST || Math.abs(y) < SMALLEST) return null
  // Read from right to left: into the unit square, scaled around the fixed point, and back out to
  // the shape.
  return combined(shape!, translation(fixed.x, fixed.y), scaling(x, y), translation(-fixed.x, -fixed.y), back)
}

export function turning(quad: Quad, from: Point, to: Point, snaps: boolean): Projection {
  const middle = middleOf(quad)
  const angleOf = ({ x, y }: Point) => Math.atan2(y - middle.y, x - middle.x)
  const angle = angleOf(to) - angleOf(from)
  return around(middle, rotation(snaps ? Math.round(angle / SNAP) * SNAP : angle))
}

export const around = ({ x, y }: Point, change: Projection): Projection =>
  combined(translation(x, y), change, translation(-x, -y))

/** Drags one corner by itself, in perspective. Null when the shape would fold. */
export function bending(quad: Quad, corner: HandleName, to: Point): Projection | null {
  const shape = shapeOf(quad)
  const back = shape && inverted(shape)
  const next = quad.with(CORNERS.indexOf(corner), to) as unknown as Quad
  const bent = projectionOnto(UNIT, next)
  // The old shape goes to the unit square and from there to the new one, so the other three
  // corners stay put.
  return back && bent && combined(bent, back)
}

export const flipping = (quad: Quad, axis: 'x' | 'y'): Projection =>
  around(middleOf(quad), axis === 'x' ? scaling(-1, 1) : scaling(1, -1))

export const quarterTurn = (quad: Quad): Projection => around(roundedMiddle(quad), [0, -1, 0, 1, 0, 0, 0, 0, 1])

/** So that a picture turned by a quarter lies on whole pixels again. */
function roundedMiddle(quad: Quad): Point {
  const { x, y } = middleOf(quad)
  const [column, row] = [Math.round(x * 2) / 2, Math.round(y * 2) / 2]
  // Column and row must differ by a whole number. A 3 × 2 picture at the origin has its middle at
  // (1.5, 1); with (1.5, 1.5) the corner (0, 0) lands on (3, 0).
  return Number.isInteger(column - row) ? { x: column, y: row } : { x: column, y: row + 0.5 }
}

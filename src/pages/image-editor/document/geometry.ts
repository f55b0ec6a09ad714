/*
 * Calculates with boxes and with projections, which are 3 by 3 matrices stored row by row. Smaller
 * projections are chained by combined, applied to points by project and undone by inverted. Inputs
 * are left unchanged, and null stands for a result that does not exist, such as an overlap of
 * separate boxes or the inverse of a flat projection.
 */
import type { Box, Projection } from '#shared/extensions/editor/jobs.ts'
import type { Point } from '#shared/extensions/editor/parameters/types.ts'
import { adjugateOf, unitSquareOnto } from '#shared/extensions/editor/pixels/projections.ts'

export type { Box, Point }

/** Null when they do not touch. */
export function intersection(a: Box, b: Box): Box | null {
  const x = Math.max(a.x, b.x)
  const y = Math.max(a.y, b.y)
  const width = Math.min(a.x + a.width, b.x + b.width) - x
  const height = Math.min(a.y + a.height, b.y + b.height) - y
  // Boxes that merely share an edge have an overlap of width or height 0 and count as separate.
  return width > 0 && height > 0 ? { x, y, width, height } : null
}

export function union(a: Box | null, b: Box | null): Box | null {
  // Null acts as the empty box, so a union can be gathered in a loop that starts from null.
  if (!a || !b) return a ?? b
  const x = Math.min(a.x, b.x)
  const y = Math.min(a.y, b.y)
  return {
    x,
    y,
    width: Math.max(a.x + a.width, b.x + b.width) - x,
    height: Math.max(a.y + a.height, b.y + b.height) - y,
  }
}

/** The smallest whole box around the points. */
export function boxAround(points: readonly Point[]): Box {
  const xs = points.map((point) => point.x)
  const ys = points.map((point) => point.y)
  // A hair of rounding must not add a row of pixels.
  const x = Math.floor(Math.min(...xs) + 1e-6)
  const y = Math.floor(Math.min(...ys) + 1e-6)
  // A right edge at 10.0000000001 ends at 10 instead of 11.
  return { x, y, width: Math.ceil(Math.max(...xs) - 1e-6) - x, height: Math.ceil(Math.max(...ys) - 1e-6) - y }
}

export const moved = (box: Box, left: number, top: number): Box => ({ ...box, x: box.x + left, y: box.y + top })

export const cornersOf = ({ x, y, width, height }: Box): [Point, Point, Point, Point] => [
  { x, y },
  { x: x + width, y },
  { x: x + width, y: y + height },
  { x, y: y + height },
]

export const IDENTITY: Projection = [1, 0, 0, 0, 1, 0, 0, 0, 1]
export const translation = (x: number, y: number): Projection => [1, 0, x, 0, 1, y, 0, 0, 1]
export const scaling = (x: number, y: number): Projection => [x, 0, 0, 0, y, 0, 0, 0, 1]
export const rotation = (radians: number): Projection => {
  const [cos, sin] = [Math.cos(radians), Math.sin(radians)]
  return [cos, -sin, 0, sin, cos, 0, 0, 0, 1]
}

export function project([a, b, c, d, e, f, g, h, i]: Projection, { x, y }: Point): Point {
  // Stays 1 for translation, scaling and rotation; otherwise it varies with the point and makes
  // the perspective.
  const w = g * x + h * y + i
  return { x: (a * x + b * y + c) / w, y: (d * x + e * y + f) / w }
}

/** The last given acts first, as with matrices. */
export function combined(...projections: readonly Projection[]): Projection {
  // Needs at least one projection, as reduce has no starting value and throws on an empty list.
  return projections.reduce((left, right) => {
    const entry = (row: number, column: number) =>
      left[row * 3]! * right[column]! +
      left[row * 3 + 1]! * right[3 + column]! +
      left[row * 3 + 2]! * right[6 + column]!
    return Array.from({ length: 9 }, (_, index) => entry(Math.floor(index / 3), index % 3)) as unknown as Projection
  })
}

/** Null when the projection folds the plane onto a line. */
export function inverted(projection: Projection): Projection | null {
  const entries = adjugateOf(projection)
  // The first row times the first column of the adjugate is enough for the determinant, and
  // dividing the adjugate by it gives the inverse.
  const determinant = projection[0] * entries[0] + projection[1] * entries[3] + projection[2] * entries[6]
  if (!Number.isFinite(determinant) || Math.abs(determinant) < 1e-12) return null
  return entries.map((entry) => entry / determinant) as unknown as Projection
}

/** Maps the corners of a box, clockwise from its upper left, onto four points. Null when they form no convex shape. */
export function projectionOnto(box: Box, quad: readonly [Point, Point, Point, Point]): Projection | null {
  // The cross product of two sides in a row tells which way the outline turns at their shared
  // corner. A square with side 10 gives 100 four times, or -100 when it runs the other way round.
  // Mixed signs mean a dent or crossed sides, and a value near 0 means three corners in a line.
  const turns = quad.map((p, index) => {
    const [q, r] = [quad[(index + 1) % 4]!, quad[(index + 2) % 4]!]
    return (q.x - p.x) * (r.y - q.y) - (q.y - p.y) * (r.x - q.x)
  })
  if (!turns.every((turn) => turn > 1e-6) && !turns.every((turn) => turn < -1e-6)) return null
  // Read from the right: the box moves to the origin, shrinks to the unit square and is then laid
  // onto the four points. Its width and height must not be 0.
  return combined(unitSquareOnto(quad), scaling(1 / box.width, 1 / box.height), translation(-box.x, -box.y))
}

export const isAffine = ([, , , , , , g, h]: Projection): boolean => g === 0 && h === 0

/** Whether a projection only moves by whole pixels: nothing then has to be computed anew. */
export function wholeShift(projection: Projection): { readonly x: number; readonly y: number } | null {
  const [a, b, c, d, e, f, g, h, i] = projection
  // Compared exactly, so a shift that carries even a tiny rounding error is not taken for one.
  const isShift = a === 1 && b === 0 && d === 0 && e === 1 && g === 0 && h === 0 && i === 1
  return isShift && Number.isInteger(c) && Number.isInteger(f) ? { x: c, y: f } : null
}

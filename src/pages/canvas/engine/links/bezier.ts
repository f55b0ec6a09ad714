/*
 * Pure geometry for cubic Bézier curves and line segments: evaluating, splitting, bounding,
 * tracing and testing against boxes. Most of it rests on `split`, which yields two curves that
 * together equal the original. `curveMeetsBox` combines these parts, halving a curve until its
 * control bounds settle the question or a piece is flat enough to be replaced by its chord.
 */
import type { Point } from '#shared/canvas/types.ts'
import { containsPoint, encloses, overlaps, type SpatialBounds } from '../frame/boxes.ts'

export interface Bezier {
  readonly start: Point
  readonly controlA: Point
  readonly controlB: Point
  readonly end: Point
}

const MAX_SUBDIVISION_DEPTH = 16
const SEGMENT_EPSILON = 1e-9

export const mix = (a: Point, b: Point, t: number): Point => ({ x: a.x + (b.x - a.x) * t, y: a.y + (b.y - a.y) * t })
export const distanceBetween = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)

export function pointOn({ start, controlA, controlB, end }: Bezier, t: number): Point {
  const s = 1 - t
  const [w0, w1, w2, w3] = [s * s * s, 3 * s * s * t, 3 * s * t * t, t * t * t]
  return {
    x: w0 * start.x + w1 * controlA.x + w2 * controlB.x + w3 * end.x,
    y: w0 * start.y + w1 * controlA.y + w2 * controlB.y + w3 * end.y,
  }
}

export function split({ start, controlA, controlB, end }: Bezier, t: number): [Bezier, Bezier] {
  // De Casteljau's construction: three rounds of mixing neighbouring points end in the joint, and
  // the intermediate points are the controls of the two halves.
  const first = mix(start, controlA, t)
  const middle = mix(controlA, controlB, t)
  const last = mix(controlB, end, t)
  const left = mix(first, middle, t)
  const right = mix(middle, last, t)
  const joint = mix(left, right, t)
  return [
    { start, controlA: first, controlB: left, end: joint },
    { start: joint, controlA: right, controlB: last, end },
  ]
}

/** The exact piece of a curve between two values of its parameter. */
export function subCurve(curve: Bezier, from: number, to: number): Bezier {
  const [head] = split(curve, to)
  // The head is parametrised anew from 0 to 1, so `from` has to be rescaled: the piece from 0.25
  // to 0.75 cuts the head at 1/3. With `to` at 0 the head is already a single point, and the
  // division is avoided.
  return to > 0 ? split(head, from / to)[1] : head
}

/**
 * A curve never leaves the hull of its four points, so this box contains it, though often with
 * room to spare.
 */
export function controlBounds({ start, controlA, controlB, end }: Bezier): SpatialBounds {
  return {
    minX: Math.min(start.x, controlA.x, controlB.x, end.x),
    minY: Math.min(start.y, controlA.y, controlB.y, end.y),
    maxX: Math.max(start.x, controlA.x, controlB.x, end.x),
    maxY: Math.max(start.y, controlA.y, controlB.y, end.y),
  }
}

export function traceBezier(path: CanvasPath, { start, controlA, controlB, end }: Bezier): void {
  path.moveTo(start.x, start.y)
  path.bezierCurveTo(controlA.x, controlA.y, controlB.x, controlB.y, end.x, end.y)
}

const orientation = (a: Point, b: Point, p: Point) => (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x)
const squaredDistance = (a: Point, b: Point) => (a.x - b.x) ** 2 + (a.y - b.y) ** 2

function squaredDistanceToLine(p: Point, a: Point, b: Point): number {
  const span = squaredDistance(a, b)
  // `orientation` is the distance to the line times the length of a-b, so its square over the
  // squared length is the squared distance. Coinciding ends define no line and fall back to the
  // distance to `a`.
  return span <= Number.EPSILON ? squaredDistance(p, a) : orientation(a, b, p) ** 2 / span
}

export function distanceToSegment(p: Point, a: Point, b: Point): number {
  // For a segment of no length the numerator is 0 too, so dividing by 1 yields 0 and the distance
  // to `a`.
  const along = ((p.x - a.x) * (b.x - a.x) + (p.y - a.y) * (b.y - a.y)) / (squaredDistance(a, b) || 1)
  return distanceBetween(p, mix(a, b, Math.min(1, Math.max(0, along))))
}

function isFlat({ start, controlA, controlB, end }: Bezier, tolerance: number): boolean {
  return (
    Math.max(squaredDistanceToLine(controlA, start, end), squaredDistanceToLine(controlB, start, end)) <= tolerance ** 2
  )
}

function liesOnSegment(p: Point, a: Point, b: Point): boolean {
  const between = (axis: 'x' | 'y') =>
    p[axis] >= Math.min(a[axis], b[axis]) - SEGMENT_EPSILON && p[axis] <= Math.max(a[axis], b[axis]) + SEGMENT_EPSILON
  return Math.abs(orientation(a, b, p)) <= SEGMENT_EPSILON && between('x') && between('y')
}

/** Touching and overlapping along one line count. */
export function segmentsIntersect(a: Point, b: Point, c: Point, d: Point): boolean {
  // Settles touching and collinear cases first, because the sign test below treats an orientation
  // of 0 like a negative one.
  if (liesOnSegment(c, a, b) || liesOnSegment(d, a, b) || liesOnSegment(a, c, d) || liesOnSegment(b, c, d)) return true
  return orientation(a, b, c) > 0 !== orientation(a, b, d) > 0 && orientation(c, d, a) > 0 !== orientation(c, d, b) > 0
}

function chordMeetsBox({ start, end }: Bezier, box: SpatialBounds): boolean {
  // A chord wholly inside crosses no side of the box, so its ends are checked before the sides.
  if (containsPoint(box, start) || containsPoint(box, end)) return true
  const corners = [
    { x: box.minX, y: box.minY },
    { x: box.maxX, y: box.minY },
    { x: box.maxX, y: box.maxY },
    { x: box.minX, y: box.maxY },
  ]
  return corners.some((corner, index) => segmentsIntersect(start, end, corner, corners[(index + 1) % 4]!))
}

export function curveMeetsBox(curve: Bezier, box: SpatialBounds, flatness: number): boolean {
  const stack = [{ piece: curve, depth: 0 }]
  for (let next = stack.pop(); next; next = stack.pop()) {
    const { piece, depth } = next
    const bounds = controlBounds(piece)
    // Disjoint bounds rule a piece out and enclosed bounds prove a hit; only what lies between
    // needs the chord test or another split.
    if (!overlaps(bounds, box)) continue
    if (encloses(box, bounds)) return true
    // The depth limit ends the search even when a tolerance is too small to be met.
    if (depth >= MAX_SUBDIVISION_DEPTH || isFlat(piece, flatness)) {
      if (chordMeetsBox(piece, box)) return true
    } else {
      const [first, second] = split(piece, 0.5)
      stack.push({ piece: second, depth: depth + 1 }, { piece: first, depth: depth + 1 })
    }
  }
  return false
}

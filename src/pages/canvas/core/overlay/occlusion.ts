/*
 * Works out which parts of a rectangle stay visible under a set of rounded rectangles, and writes
 * them as a CSS clip path. The frame starts as one polygon, and the occluders are cut away one
 * after another, each from the pieces the last one left. Cutting a convex piece along straight
 * edges gives convex pieces again, which the next cut relies on. Coordinates stay those of the
 * canvas until the path text is written.
 */
import { bottomOf, rightOf } from '#shared/canvas/layout/frames.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import { clamp } from '#shared/kit/values.ts'

export interface Occluder extends Frame {
  readonly radius: number
}

/** Convex, and clockwise on screen. */
export type Polygon = readonly Point[]

export const FULLY_CLIPPED = 'inset(50%)'
/**
 * Gives 9 points for each corner and 36 for an outline. The chords lie inside the arc, so slightly
 * more stays visible than a true arc would leave.
 */
const STEPS_PER_CORNER = 8
const SMALLEST_AREA = 1e-6

/**
 * A radius cannot exceed half the shorter side: 99 on a 20 × 20 occluder becomes 10, a circle.
 */
const radiusOf = ({ radius, width, height }: Occluder) => clamp(radius, 0, Math.min(width, height) / 2)

function rectangleOutline(frame: Frame): Polygon {
  const [left, top, right, bottom] = [frame.x, frame.y, rightOf(frame), bottomOf(frame)]
  return [
    { x: left, y: top },
    { x: right, y: top },
    { x: right, y: bottom },
    { x: left, y: bottom },
  ]
}

function roundedOutline(frame: Frame, radius: number): Polygon {
  const [left, top, right, bottom] = [
    frame.x + radius,
    frame.y + radius,
    rightOf(frame) - radius,
    bottomOf(frame) - radius,
  ]
  const centres = [
    { x: right, y: top },
    { x: right, y: bottom },
    { x: left, y: bottom },
    { x: left, y: top },
  ]
  return centres.flatMap(({ x, y }, corner) =>
    Array.from({ length: STEPS_PER_CORNER + 1 }, (_, step) => {
      // Corner 0 is the top right and runs from -90° to 0°. As y points down, growing angles go
      // clockwise on screen, which the edge test needs.
      const angle = (corner - 1 + step / STEPS_PER_CORNER) * (Math.PI / 2)
      return { x: x + Math.cos(angle) * radius, y: y + Math.sin(angle) * radius }
    }),
  )
}

/** The corners matter only where the covered frame reaches into them. */
function outlineOver(frame: Frame, occluder: Occluder): Polygon {
  const radius = radiusOf(occluder)
  // An occluder from y -50 with height 200 and radius 14 has straight sides from -36 to 136. A
  // frame from 0 to 100 lies between them, so 4 edges do instead of 36.
  const inStraightBand =
    (frame.y >= occluder.y + radius && bottomOf(frame) <= bottomOf(occluder) - radius) ||
    (frame.x >= occluder.x + radius && rightOf(frame) <= rightOf(occluder) - radius)
  return radius === 0 || inStraightBand ? rectangleOutline(occluder) : roundedOutline(occluder, radius)
}

/**
 * Adds up triangles that fan out from the first point. The result is positive for clockwise
 * polygons and 0 for fewer than three points.
 */
export function areaOf(polygon: Polygon): number {
  const [origin] = polygon
  let doubled = 0
  for (let index = 2; index < polygon.length; index += 1)
    doubled += sideOf(origin!, polygon[index - 1]!, polygon[index]!)
  return doubled / 2
}

/** Positive on the inner side of the edge from `from` to `to`. */
function sideOf(from: Point, to: Point, { x, y }: Point): number {
  // For the edge from (0, 0) to (100, 0) the point (50, 10) gives 100 × 10 = 1000: it lies below a
  // top edge, so inside.
  return (to.x - from.x) * (y - from.y) - (to.y - from.y) * (x - from.x)
}

function splitByEdge(polygon: Polygon, from: Point, to: Point): { inner: Polygon; outer: Polygon } {
  const inner: Point[] = []
  const outer: Point[] = []
  for (const [index, point] of polygon.entries()) {
    const next = polygon[(index + 1) % polygon.length]!
    const [here, there] = [sideOf(from, to, point), sideOf(from, to, next)]
    if (here >= 0) inner.push(point)
    if (here <= 0) outer.push(point)
    // A point on the edge has gone to both sides already; only a strict change of sign needs a new
    // point.
    if (here * there >= 0) continue
    // With distances 30 and -10 the crossing lies 30 / 40 = 0.75 of the way to the next point.
    const share = here / (here - there)
    const crossing = { x: point.x + (next.x - point.x) * share, y: point.y + (next.y - point.y) * share }
    inner.push(crossing)
    outer.push(crossing)
  }
  return { inner, outer }
}

function subtract(piece: Polygon, outline: Polygon): Polygon[] {
  const remains: Polygon[] = []
  let rest = piece
  for (const [index, from] of outline.entries()) {
    const to = outline[(index + 1) % outline.length]!
    // Two corners meet in one point where the radius is half a side.
    if (Math.hypot(to.x - from.x, to.y - from.y) < SMALLEST_AREA) continue
    const { inner, outer } = splitByEdge(rest, from, to)
    // What lies outside one edge is surely uncovered and is set aside; the inner part goes on to
    // the next edge. What is inside all of them is covered and is dropped at the end. The area
    // limit discards slivers where edges merely touch.
    if (areaOf(outer) > SMALLEST_AREA) remains.push(outer)
    if (inner.length < 3) break
    rest = inner
  }
  return remains
}

/**
 * Compares bounding boxes, and touching does not count. It saves cutting a piece that the occluder
 * cannot reach into needless parts.
 */
const meets = (piece: Polygon, frame: Frame) =>
  piece.some(({ x }) => x > frame.x) &&
  piece.some(({ x }) => x < rightOf(frame)) &&
  piece.some(({ y }) => y > frame.y) &&
  piece.some(({ y }) => y < bottomOf(frame))

export function visiblePieces(frame: Frame, occluders: readonly Occluder[]): Polygon[] {
  let pieces = [rectangleOutline(frame)]
  for (const occluder of occluders) {
    if (pieces.length === 0) break
    const outline = outlineOver(frame, occluder)
    pieces = pieces.flatMap((piece) => (meets(piece, occluder) ? subtract(piece, outline) : [piece]))
  }
  return pieces
}

/** In the coordinates of an element that lies on `frame`. */
export function occlusionClipPath(frame: Frame, occluders: readonly Occluder[]): string {
  // An empty text removes the clip, which differs from no pieces being left, where the element is
  // hidden.
  if (occluders.length === 0) return ''
  const pieces = visiblePieces(frame, occluders)
  if (pieces.length === 0) return FULLY_CLIPPED
  // Rounds to hundredths, and the plus sign turns the text back into a number, so 10.00 is written
  // as 10.
  const pointText = ({ x, y }: Point) => `${+(x - frame.x).toFixed(2)} ${+(y - frame.y).toFixed(2)}`
  return `path("${pieces.map((piece) => `M${piece.map(pointText).join('L')}Z`).join('')}")`
}

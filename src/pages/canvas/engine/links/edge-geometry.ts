/*
 * Builds the curve of a link from its two end points and answers questions about it: bounds,
 * length, path text, distance to a point and contact with a rectangle. Builders clean the points,
 * choose horizontal handles and pass the curve to `EdgeGeometry`, which computes its bounds at
 * once but samples the curve only when a length or distance is asked for. Sizes given in screen
 * pixels are divided by `drawingZoom` to get world units.
 */
import type { Point } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { finiteOr } from '#shared/kit/values.ts'
import { inflate, orderBounds, overlaps, type SpatialBounds } from '../frame/boxes.ts'
import { controlBounds, curveMeetsBox, distanceBetween, distanceToSegment, pointOn, type Bezier } from './bezier.ts'

/** Screen pixels. */
export const EDGE_HIT_WIDTH_PX = 14
const RECTANGLE_MARGIN_PX = 1
const FLATNESS_PX = 0.25
const GEOMETRY_SAMPLE_STEPS = 32

/**
 * The lower limit keeps divisions by the zoom finite; a missing zoom counts as 1.
 */
export const drawingZoom = (zoom?: number) => Math.max(0.02, finiteOr(zoom, 1))

export type EdgeSide = 'left' | 'right'

export interface ArcSample {
  readonly distance: number
  readonly progress: number
  readonly point: Point
}

export interface EdgeGeometryInput {
  readonly identity: string
  readonly geometryRevision: number
  readonly start: Point
  readonly end: Point
  readonly startSide?: EdgeSide
  readonly endSide?: EdgeSide
  readonly zoom?: number
}

/**
 * Returns `steps + 1` samples, the first at distance 0. Distances add up chords, so they come out
 * slightly short on a bent curve, and progress is the curve parameter rather than a share of the
 * length.
 */
export function sampleArc(curve: Bezier, steps: number): ArcSample[] {
  let previous: ArcSample = { distance: 0, progress: 0, point: curve.start }
  const samples = [previous]
  for (let step = 1; step <= steps; step += 1) {
    const point = pointOn(curve, step / steps)
    previous = { distance: previous.distance + distanceBetween(previous.point, point), progress: step / steps, point }
    samples.push(previous)
  }
  return samples
}

const pairText = ({ x, y }: Point) => `${x},${y}`

/** The curve of one link. A canvas has thousands and most are only ever stroked, so the rest is derived on demand. */
export class EdgeGeometry {
  readonly identity: string
  readonly geometryRevision: number
  readonly bezier: Bezier
  readonly bounds: SpatialBounds
  readonly hitWidthWorld: number
  #samples: readonly ArcSample[] | undefined

  constructor({ identity, geometryRevision, zoom }: EdgeGeometryInput, bezier: Bezier) {
    // Trimmed before the check, so an identity of blanks alone is rejected.
    this.identity = identity.trim()
    if (!this.identity) throw codedError('EDGE_GEOMETRY_IDENTITY_REQUIRED')
    if (!Number.isSafeInteger(geometryRevision) || geometryRevision < 0)
      throw codedError('EDGE_GEOMETRY_REVISION_INVALID')
    this.geometryRevision = geometryRevision
    this.bezier = bezier
    this.bounds = controlBounds(bezier)
    this.hitWidthWorld = EDGE_HIT_WIDTH_PX / drawingZoom(zoom)
    // Freezing does not cover private fields, so `#samples` can still be filled in later.
    Object.freeze(this)
  }

  get routeCacheKey(): string {
    const { start, controlA, controlB, end } = this.bezier
    // Holds the coordinates as well as the revision, so a moved end changes the key even if the
    // revision stays the same.
    return `v3:${this.identity}:${this.geometryRevision}:${[start, controlA, controlB, end].map(pairText).join(',')}`
  }

  get pathD(): string {
    const { start, controlA, controlB, end } = this.bezier
    return `M ${pairText(start)} C ${[controlA, controlB, end].map(pairText).join(' ')}`
  }

  get arcSamples(): readonly ArcSample[] {
    return (this.#samples ??= sampleArc(this.bezier, GEOMETRY_SAMPLE_STEPS))
  }

  get totalLengthWorld(): number {
    return this.arcSamples.at(-1)?.distance ?? 0
  }
}

const finitePoint = ({ x, y }: Point): Point => ({ x: finiteOr(x, 0), y: finiteOr(y, 0) })
const OUTWARD = { left: -1, right: 1 } as const

/** Towards a target that lies behind, the loop grows only with the square root of the distance. */
const handleLength = (ahead: number) => (ahead >= 0 ? ahead / 2 : 6.25 * Math.sqrt(-ahead))

/** The bounds that `buildV3EdgeGeometry` gives a link between these points, without building it. */
export function boundsOfV3Edge(from: Point, to: Point): SpatialBounds {
  const [start, end] = [finitePoint(from), finitePoint(to)]
  // Has to use the same handle as `buildEdgeGeometry`, or these bounds would no longer match the
  // built link.
  const handle = handleLength(end.x - start.x)
  return {
    minX: Math.min(start.x, end.x - handle),
    minY: Math.min(start.y, end.y),
    maxX: Math.max(end.x, start.x + handle),
    maxY: Math.max(start.y, end.y),
  }
}

/** A curve that leaves and enters horizontally through the given sides. */
export function buildEdgeGeometry(input: EdgeGeometryInput): EdgeGeometry {
  const { startSide = 'right', endSide = 'left' } = input
  const start = finitePoint(input.start)
  const end = finitePoint(input.end)
  // Multiplying by the side's direction makes "ahead" positive where the curve leaves: from the
  // left side, a target at x -100 is 100 ahead and gets a handle of 50.
  const offset = handleLength((end.x - start.x) * OUTWARD[startSide])
  const controlA = { x: start.x + offset * OUTWARD[startSide], y: start.y }
  const controlB = { x: end.x + offset * OUTWARD[endSide], y: end.y }
  return new EdgeGeometry(input, { start, controlA, controlB, end })
}

/** A link always leaves its source rightwards and enters its target from the left. */
export function buildV3EdgeGeometry(input: Omit<EdgeGeometryInput, 'startSide' | 'endSide'>): EdgeGeometry {
  // Picks the fields one by one, so sides carried by a wider object cannot slip through to the
  // builder.
  const { identity, geometryRevision, start, end, zoom } = input
  return buildEdgeGeometry({ identity, geometryRevision, start, end, zoom })
}

/** Margins are in screen pixels: at the given zoom, else at the zoom that the geometry was built for. */
export function edgeIntersectsRect(geometry: EdgeGeometry, rectangle: SpatialBounds, zoom?: number): boolean {
  // World size of one screen pixel. The stored hit width is 14 px over the build zoom, so dividing
  // by 14 recovers it.
  const pixel = zoom === undefined ? geometry.hitWidthWorld / EDGE_HIT_WIDTH_PX : 1 / drawingZoom(zoom)
  const box = inflate(orderBounds(rectangle), pixel * RECTANGLE_MARGIN_PX)
  // The bounds check is cheap and spares most distant links the subdivision.
  return (
    overlaps(geometry.bounds, box) && curveMeetsBox(geometry.bezier, box, Math.max(Number.EPSILON, pixel * FLATNESS_PX))
  )
}

export function distanceToEdge({ arcSamples }: EdgeGeometry, point: Point): number {
  let nearest = Infinity
  // Measures to the chords between the cached samples, so the result is a close approximation, and
  // repeated tests of the same link do not sample it again.
  for (let index = 1; index < arcSamples.length; index += 1) {
    nearest = Math.min(nearest, distanceToSegment(point, arcSamples[index - 1]!.point, arcSamples[index]!.point))
  }
  return nearest
}

/*
 * Relates distance along a link's curve to the curve parameter, and uses that to cut out pieces by
 * length and to find the stretches on screen. `buildEdgeArcTable` samples the curve once for a
 * zoom; `traceArcSlice` and `visibleArcRanges` both read the resulting table. Table distances are
 * in world units, whereas the visible ranges are in screen pixels.
 */
import type { Point } from '#shared/canvas/types.ts'
import { clamp } from '#shared/kit/values.ts'
import { encloses, overlaps, worldBoundsOf, type View } from '../frame/boxes.ts'
import { controlBounds, split, subCurve, traceBezier, type Bezier } from './bezier.ts'
import { drawingZoom, sampleArc, type ArcSample, type EdgeGeometry } from './edge-geometry.ts'
import { MIN_CYCLE_LENGTH_PX, type PathRange } from './flow-policy.ts'

const PIXELS_PER_INTERVAL = 12
const VIEW_OVERHANG_PX = 3
const MAX_RANGE_DEPTH = 24
const RANGE_JOIN_PX = 0.01

/** Distances along a curve, sampled finely enough to move something along it at a given zoom. */
export interface EdgeArcTable {
  readonly bezier: Bezier
  readonly samples: readonly ArcSample[]
  readonly totalLength: number
}

export function buildEdgeArcTable({ bezier, totalLengthWorld }: EdgeGeometry, zoom: number): EdgeArcTable {
  // One interval per 12 screen pixels, within limits: 900 px gives 75 intervals, anything up to
  // 384 px gives 32 and anything above 1152 px gives 96.
  const samples = sampleArc(
    bezier,
    clamp(Math.ceil((totalLengthWorld * drawingZoom(zoom)) / PIXELS_PER_INTERVAL), 32, 96),
  )
  return Object.freeze({ bezier, samples, totalLength: samples.at(-1)?.distance ?? 0 })
}

function progressAt({ samples }: EdgeArcTable, distance: number): number {
  const index = samples.findIndex((sample) => sample.distance >= distance)
  const before = samples[index - 1]
  const after = samples[index]
  // No sample reaches the distance, so it lies past the end; below, no sample before it means the
  // start. Otherwise `before` is strictly nearer than `distance`, so the division cannot be by
  // zero.
  if (!after) return 1
  if (!before) return 0
  const share = (distance - before.distance) / (after.distance - before.distance)
  return before.progress + (after.progress - before.progress) * share
}

/** Begins a new path with the exact piece between two world distances; null when that piece is empty. */
export function traceArcSlice(
  context: CanvasPath & Pick<CanvasDrawPath, 'beginPath'>,
  table: EdgeArcTable,
  startDistance: number,
  endDistance: number,
): { readonly start: Point; readonly end: Point } | null {
  const from = clamp(startDistance, 0, table.totalLength)
  const to = clamp(endDistance, from, table.totalLength)
  // Returns before `beginPath`, so an empty slice leaves the context's current path as it was.
  if (to - from <= Number.EPSILON) return null
  const slice = subCurve(table.bezier, progressAt(table, from), progressAt(table, to))
  context.beginPath()
  traceBezier(context, slice)
  return slice
}

/** The stretches of a curve that lie on screen, in screen pixels along it. */
export function visibleArcRanges(request: {
  readonly arcTable: EdgeArcTable
  readonly viewport: View
  readonly zoom: number
}): PathRange[] {
  const { bezier, samples, totalLength } = request.arcTable
  const zoom = drawingZoom(request.zoom)
  const screen = worldBoundsOf({ ...request.viewport, zoom }, VIEW_OVERHANG_PX)
  if (!Number.isFinite(screen.maxX + screen.maxY) || encloses(screen, controlBounds(bezier))) {
    return [{ startPx: 0, endPx: totalLength * zoom }]
  }
  const ranges: { startPx: number; endPx: number }[] = []

  function add(startPx: number, endPx: number): void {
    // Pieces arrive in order along the curve, so only the last range can touch the new one. The
    // tolerance absorbs rounding between neighbours.
    const last = ranges.at(-1)
    if (last && startPx - last.endPx <= RANGE_JOIN_PX) last.endPx = endPx
    else ranges.push({ startPx, endPx })
  }

  function examine(piece: Bezier, startPx: number, endPx: number, depth: number): void {
    const bounds = controlBounds(piece)
    // The curve stays inside its control bounds, so a piece dropped here cannot be visible.
    if (!overlaps(bounds, screen)) return
    // A short or deeply split piece is kept whole even if partly off screen, so a range may reach
    // beyond the view but does not miss a visible part.
    if (encloses(screen, bounds) || endPx - startPx <= MIN_CYCLE_LENGTH_PX || depth >= MAX_RANGE_DEPTH) {
      return add(startPx, endPx)
    }
    const [first, second] = split(piece, 0.5)
    // Halving the parameter does not halve the length exactly; within one sample interval the
    // middle is taken as an approximation.
    const middlePx = (startPx + endPx) / 2
    examine(first, startPx, middlePx, depth + 1)
    examine(second, middlePx, endPx, depth + 1)
  }

  for (let index = 1; index < samples.length; index += 1) {
    const [from, to] = [samples[index - 1]!, samples[index]!]
    examine(subCurve(bezier, from.progress, to.progress), from.distance * zoom, to.distance * zoom, 0)
  }
  return ranges
}

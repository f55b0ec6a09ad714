/*
 * Turns the raw offset of a drag into one that snaps to other nodes or else to the grid, and
 * describes the guide lines to draw. A session measures the moving nodes when it is created, and
 * `prepare` then sorts the edges and centres of the other nodes into lines once, so that each
 * `resolve` needs just a binary search per kind of line. The two axes are resolved independently,
 * so one may align while the other follows the grid. `prepare` must run before `resolve`.
 */
import { GRID_SIZE, MIN_ZOOM } from '#shared/canvas/constants.ts'
import { moveFrame, unionFrames } from '#shared/canvas/layout/frames.ts'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import { finiteOr, isFiniteNumber } from '#shared/kit/values.ts'
import { frameOfBounds } from '../frame/boxes.ts'
import type { SpatialIndex } from '../frame/spatial-index.ts'

/** The snap distance is constant on screen until, far out, the world cap limits it. */
const SNAP_DISTANCE_PX = 7
/**
 * Takes over below zoom 0.25, since 7 / 0.25 = 28; at zoom 0.125 the reach is still 28 world
 * units, which is 3.5 pixels on screen.
 */
const SNAP_DISTANCE_WORLD_CAP = 28
/**
 * In screen pixels; buildGuideLine divides it by the zoom to get world units.
 */
const GUIDE_OVERHANG_PX = 16

export type Axis = 'x' | 'y'
/**
 * The order settles ties: of two equally near lines, the kind named first is kept.
 */
const LINE_KINDS = ['start', 'center', 'end'] as const
type LineKind = (typeof LINE_KINDS)[number]

export interface AlignmentFrame extends Frame {
  readonly nodeId: string
}

export interface MovingBounds extends Frame {
  readonly movingNodeIds: ReadonlySet<string>
}

export interface AlignmentLine {
  readonly axis: Axis
  readonly kind: LineKind
  readonly position: number
  readonly targetFrame: AlignmentFrame
  readonly targetNodeId: string
}

export interface AlignmentCandidate extends AlignmentLine {
  readonly distance: number
  /**
   * Signed, from the moving position to the line, whereas `distance` is its absolute value.
   */
  readonly correction: number
}

type AxisLines = Readonly<Record<LineKind, readonly AlignmentLine[]>>
export interface PreparedAlignment extends Readonly<Record<Axis, AxisLines>> {
  readonly movingBounds: MovingBounds
}

export interface AxisResolution {
  readonly candidate: AlignmentCandidate | null
  readonly delta: number
  readonly source: 'alignment' | 'grid'
}

/** Axis "x" is a vertical line; `from` and `to` run along the other axis. */
export interface GuideLine extends Omit<AlignmentLine, 'targetFrame'> {
  readonly from: number
  readonly to: number
}

export interface DragAlignment {
  readonly deltaX: number
  readonly deltaY: number
  readonly verticalGuide: GuideLine | null
  readonly horizontalGuide: GuideLine | null
  readonly xCandidate: AlignmentCandidate | null
  readonly xSource: AxisResolution['source']
  readonly yCandidate: AlignmentCandidate | null
  readonly ySource: AxisResolution['source']
}

/**
 * Rejects bad geometry early, because a NaN position would upset the sorting and the binary search
 * without any error. The result is a frozen copy with just these five fields.
 */
export function createAlignmentFrame({ nodeId, x, y, width, height }: AlignmentFrame): AlignmentFrame {
  if (!nodeId) throw new TypeError('Alignment frame nodeId must be a non-empty string')
  if (![x, y, width, height].every(isFiniteNumber))
    throw new TypeError(`Alignment frame ${nodeId} must contain finite geometry`)
  if (width < 0 || height < 0) throw new RangeError(`Alignment frame ${nodeId} size must be non-negative`)
  return Object.freeze({ nodeId, x, y, width, height })
}

export function measureMovingBounds(frames: readonly AlignmentFrame[]): MovingBounds {
  // All moving nodes snap as one box, so the edges of nodes inside it play no part.
  const union = unionFrames(frames)
  if (!union) throw new Error('At least one moving alignment frame is required')
  return { ...union, movingNodeIds: new Set(frames.map((frame) => frame.nodeId)) }
}

/**
 * A frame at x 501 with width 200 has its lines at 501, 501 + 200 * 0.5 = 601 and 701.
 */
const SHARE_OF_SIZE = { start: 0, center: 0.5, end: 1 } as const

function positionOf(frame: Frame, axis: Axis, kind: LineKind): number {
  return frame[axis] + (axis === 'x' ? frame.width : frame.height) * SHARE_OF_SIZE[kind]
}

/** Of lines at one position only the first target's is kept. */
export function buildAlignmentLines(axis: Axis, targets: readonly AlignmentFrame[]): AxisLines {
  // The sort is stable, so among equal positions the order of `targets` decides which one survives
  // the filter. The ascending order is also what neighboursOf relies on.
  const linesOf = (kind: LineKind) =>
    targets
      .map((targetFrame) => ({
        axis,
        kind,
        position: positionOf(targetFrame, axis, kind),
        targetFrame,
        targetNodeId: targetFrame.nodeId,
      }))
      .sort((a, b) => a.position - b.position)
      .filter((line, index, lines) => line.position !== lines[index - 1]?.position)
  return { start: linesOf('start'), center: linesOf('center'), end: linesOf('end') }
}

/** The lines on both sides of a position. */
function neighboursOf(lines: readonly AlignmentLine[], position: number): AlignmentLine[] {
  // Finds the first line at or after the position. With lines at 10, 20 and 30, position 24 ends
  // with low = 2 and yields 20 and 30; position 5 yields just 10, position 35 just 30, and an
  // empty list nothing.
  let [low, high] = [0, lines.length]
  while (low < high) {
    const middle = (low + high) >>> 1
    if (lines[middle]!.position < position) low = middle + 1
    else high = middle
  }
  return lines.slice(Math.max(0, low - 1), low + 1)
}

/** Like meets only like: left edges with left edges, centres with centres. Without a line in reach, the grid holds. */
export function resolveAxisSnap(
  axis: Axis,
  rawDelta: number,
  prepared: PreparedAlignment,
  threshold: number,
): AxisResolution {
  let candidate: AlignmentCandidate | null = null
  for (const kind of LINE_KINDS) {
    const position = positionOf(prepared.movingBounds, axis, kind) + rawDelta
    for (const line of neighboursOf(prepared[axis][kind], position)) {
      const correction = line.position - position
      const distance = Math.abs(correction)
      // The first candidate has to be within the threshold, bounds included; later ones must be
      // strictly nearer, which keeps them within it too.
      if (candidate ? distance < candidate.distance : distance <= threshold)
        candidate = { ...line, correction, distance }
    }
  }
  if (candidate) {
    // From the line itself: the raw offset plus its correction would leave a rounding error in the saved position.
    const delta = candidate.position - positionOf(prepared.movingBounds, axis, candidate.kind)
    return { candidate, delta, source: 'alignment' }
  }
  // It is the leading edge of the box that lands on a grid multiple, not the offset, so a box that
  // began off the grid is pulled onto it.
  const start = prepared.movingBounds[axis]
  return { candidate, delta: Math.round((start + rawDelta) / GRID_SIZE) * GRID_SIZE - start, source: 'grid' }
}

export function buildGuideLine(
  candidate: AlignmentCandidate | null,
  movedBounds: Frame,
  zoom: number,
): GuideLine | null {
  if (!candidate) return null
  const { axis, kind, position, targetNodeId, targetFrame } = candidate
  const across = axis === 'x' ? 'y' : 'x'
  // Measured across the guide, over both the moved box and the target. With y ranges 0 to 50 and
  // 300 to 350 at zoom 2, the overhang is 8 and the guide runs from -8 to 358.
  const ends = (end: LineKind) => [movedBounds, targetFrame].map((frame) => positionOf(frame, across, end))
  const overhang = GUIDE_OVERHANG_PX / zoom
  return {
    axis,
    kind,
    position,
    targetNodeId,
    from: Math.min(...ends('start')) - overhang,
    to: Math.max(...ends('end')) + overhang,
  }
}

export function resolveDragAlignment(drag: {
  readonly rawDelta: Point
  readonly snapshot: PreparedAlignment
  readonly zoom: number
}): DragAlignment {
  // A zoom under MIN_ZOOM counts as MIN_ZOOM before the threshold and the overhang are divided by
  // it.
  const zoom = Math.max(MIN_ZOOM, finiteOr(drag.zoom, 1))
  const threshold = Math.min(SNAP_DISTANCE_PX / zoom, SNAP_DISTANCE_WORLD_CAP)
  const x = resolveAxisSnap('x', finiteOr(drag.rawDelta.x, 0), drag.snapshot, threshold)
  const y = resolveAxisSnap('y', finiteOr(drag.rawDelta.y, 0), drag.snapshot, threshold)
  // Uses the snapped offsets, so the guides reach to where the nodes will land rather than to the
  // raw pointer position.
  const movedBounds = moveFrame(drag.snapshot.movingBounds, x.delta, y.delta)
  return {
    deltaX: x.delta,
    deltaY: y.delta,
    verticalGuide: buildGuideLine(x.candidate, movedBounds, zoom),
    horizontalGuide: buildGuideLine(y.candidate, movedBounds, zoom),
    xCandidate: x.candidate,
    xSource: x.source,
    yCandidate: y.candidate,
    ySource: y.source,
  }
}

export interface DragAlignmentSession {
  /** Gathers every other node of the canvas, once; a drag without snapping never pays for it. */
  readonly prepare: () => PreparedAlignment
  readonly resolve: (rawDelta: Point, zoom: number) => DragAlignment
}

export function createDragAlignmentSession(drag: {
  readonly movingNodeIds: Iterable<string>
  readonly snapshot: SceneSnapshot
  readonly spatialIndex: Pick<SpatialIndex, 'get'>
}): DragAlignmentSession {
  const { snapshot, spatialIndex } = drag
  const movingIds = new Set(drag.movingNodeIds)

  function alignmentFrameOf(nodeId: string): AlignmentFrame[] {
    const entry = spatialIndex.get(nodeId)
    // The index's bounds go before the frame in the snapshot; a node known to neither is left out.
    const frame = entry ? frameOfBounds(entry) : snapshot.nodesById.get(nodeId)?.frame
    return frame ? [createAlignmentFrame({ nodeId, ...frame })] : []
  }

  function gather(): PreparedAlignment {
    // Throws when none of the moving nodes has a frame, so `prepare` can fail for an empty or
    // outdated selection.
    const movingBounds = measureMovingBounds(moving)
    // Horizontal plus vertical distance between top left corners, measured from the box before it
    // moves.
    const distanceOf = ({ x, y }: Frame) => Math.abs(x - movingBounds.x) + Math.abs(y - movingBounds.y)
    // Nearest first, so that a guide along a whole column of nodes ends at a neighbour.
    const targets = [...snapshot.nodesById.keys()]
      .filter((id) => !movingIds.has(id))
      .flatMap(alignmentFrameOf)
      .sort((a, b) => distanceOf(a) - distanceOf(b))
    return { movingBounds, x: buildAlignmentLines('x', targets), y: buildAlignmentLines('y', targets) }
  }

  // Measured once, when the session is created, so raw offsets must count from these frames and
  // not from the last preview.
  const moving = [...movingIds].flatMap(alignmentFrameOf)
  let prepared: PreparedAlignment | null = null
  return Object.freeze<DragAlignmentSession>({
    // Later calls return the same lines, so nodes that change during the drag are not noticed.
    prepare: () => (prepared ??= gather()),
    resolve(rawDelta, zoom) {
      if (!prepared) throw new Error('Vedore Z3 drag alignment session must be prepared before resolve')
      return resolveDragAlignment({ rawDelta, snapshot: prepared, zoom })
    },
  })
}

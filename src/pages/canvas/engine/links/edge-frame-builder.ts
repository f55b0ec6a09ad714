/*
 * Turns scene snapshots into the list of links to draw, along with the lights that run along
 * emphasized ones. `build` follows the scene, decides whether the flows need measuring again and
 * passes the result to `moveOn`; `advance` reuses the last frame and only moves its lights on.
 * Links rerouted since the last fresh start live in `moving`, the others in `still`, and both
 * lists keep their identity while nothing in them changes, which is how staleness is detected. Hit
 * tests search the routes themselves but take their zoom from the last frame.
 */
import { selectionSize } from '#shared/canvas/scene/selection.ts'
import type { RuntimeEdge, SceneSelection, SceneViewport } from '#shared/canvas/scene/types.ts'
import type { Point } from '#shared/canvas/types.ts'
import { clamp } from '#shared/kit/values.ts'
import { boundsBetween, inflate, orderBounds, overlaps, type SpatialBounds } from '../frame/boxes.ts'
import { followView, type ViewWindow } from '../frame/view-window.ts'
import type { PortAnchorOverride } from '../ports.ts'
import type { FrameInput } from '../renderer/frame-results.ts'
import { buildEdgeArcTable, visibleArcRanges, type EdgeArcTable } from './arc-table.ts'
import { distanceToEdge, drawingZoom, EDGE_HIT_WIDTH_PX, EdgeGeometry, edgeIntersectsRect } from './edge-geometry.ts'
import { createEdgeRoutes, type EdgeRoute, type EdgeRoutes } from './edge-routes.ts'
import { buildFlowPolicy, type FlowPolicy, type PathRange } from './flow-policy.ts'
import { buildV3ConnectionPreviewGeometry, type FrameOverride } from './scene-edge-geometry.ts'

/** Links with light trails; the next ones get the cheaper capsules, the rest of a large selection stands still. */
const TRAIL_BUDGET = 24
const CAPSULE_BUDGET = 72
/** A longer pause is not caught up: the lights go on from where they were. */
const LONGEST_STEP_MS = 100

export interface EdgeView {
  readonly edge: RuntimeEdge
  readonly geometry: EdgeGeometry
  readonly selected: boolean
  /** It ends at a selected node or group. */
  readonly related: boolean
  /** While something is selected, the links that have nothing to do with it are dimmed. */
  readonly relationshipState: 'unrelated' | 'normal'
}

export interface EdgeFlow {
  readonly view: EdgeView
  readonly flowArcTable: EdgeArcTable
  readonly v3FlowPolicy: FlowPolicy
  readonly v3FlowVisibleRanges: readonly PathRange[]
}

export interface EdgeFrame {
  /** The links near the view: the same list until another one moves or the selection changes, or the view leaves its margin. */
  readonly still: readonly EdgeView[]
  /** Those that a drag or a motion has rerouted since; the same list until a route changes. */
  readonly moving: readonly EdgeView[]
  readonly flows: readonly EdgeFlow[]
  /** How long the lights have been moving. */
  readonly flowSeconds: number
  readonly hovered: EdgeView | null
  readonly preview: EdgeGeometry | null
  readonly viewport: SceneViewport
}

export interface EdgeFrameBuilderNeeds {
  readonly getHoveredEdgeId: () => string
  readonly getFrameOverride?: FrameOverride
  readonly getPortAnchorOverride?: PortAnchorOverride
  readonly isFlowMotionEnabled: () => boolean
  readonly isFlowMotionPaused: () => boolean
}

export interface EdgeFrameBuilder extends Pick<EdgeRoutes, 'prepare'> {
  readonly build: (input: FrameInput) => EdgeFrame
  /** The last frame with its lights moved on to a time. */
  readonly advance: (timestamp: number) => EdgeFrame | null
  /** The nearest link within reach of a world point. */
  readonly hitTest: (point: Point) => string | null
  readonly findIntersecting: (rectangle: SpatialBounds) => string[]
  readonly dispose: () => void
}

function viewOf({ edge, geometry }: EdgeRoute, selection: SceneSelection): EdgeView {
  const { nodeIds, groupIds, edgeIds } = selection
  const selected = edgeIds.has(edge.id)
  const related = nodeIds.has(edge.fromNodeId) || nodeIds.has(edge.toNodeId) || groupIds.has(edge.fromNodeId)
  // Dimming needs a selection of some kind; with nothing selected every link is normal.
  const dimmed = !selected && !related && selectionSize(selection) > 0
  return { edge, geometry, selected, related, relationshipState: dimmed ? 'unrelated' : 'normal' }
}

export const isEmphasized = ({ selected, related }: EdgeView): boolean => selected || related

function flowsOf(emphasized: readonly EdgeView[], viewport: SceneViewport): EdgeFlow[] {
  const { zoom } = viewport
  // Rank decides the treatment: of 100 emphasized links, the first 24 are budgeted, the next 72
  // are not, and the last 4 get no flow at all.
  return emphasized.slice(0, TRAIL_BUDGET + CAPSULE_BUDGET).map((view, rank) => {
    const flowArcTable = buildEdgeArcTable(view.geometry, zoom)
    const pathLengthPx = flowArcTable.totalLength * zoom
    // Motion is known to be enabled here, since `currentFlows` returns before this point when it
    // is not.
    const v3FlowPolicy = buildFlowPolicy({ pathLengthPx, motionEnabled: true, budgeted: rank < TRAIL_BUDGET })
    const v3FlowVisibleRanges = v3FlowPolicy.shouldAnimate
      ? visibleArcRanges({ arcTable: flowArcTable, viewport, zoom })
      : []
    return { view, flowArcTable, v3FlowPolicy, v3FlowVisibleRanges }
  })
}

export function createEdgeFrameBuilder(needs: EdgeFrameBuilderNeeds): EdgeFrameBuilder {
  const { getFrameOverride: resolveFrameOverride, getPortAnchorOverride } = needs
  const routes = createEdgeRoutes(resolveFrameOverride, getPortAnchorOverride)
  let window: ViewWindow | null = null
  let selection: SceneSelection | null = null
  let still: readonly EdgeView[] = []
  let moving: readonly EdgeView[] = []
  // Links stay in this set after they stop moving, until the next fresh start, so that `still`
  // need not be rebuilt when a drag pauses.
  const movingIds = new Set<string>()
  let frame: EdgeFrame | null = null
  // Set when the flows no longer match the lists or the viewport, and kept through a pause so that
  // they are measured on resuming.
  let flowsAreStale = true
  let lastTime = 0

  function followScene({ snapshot, frameReceipt, fullScene }: FrameInput): void {
    const reroutedIds = routes.sync(snapshot, frameReceipt.changedIds, fullScene)
    const nextWindow = followView(window, snapshot.viewport)
    // No list of rerouted ids, another window or another selection invalidates both lists. Window
    // and selection are compared by identity.
    const startAfresh = !reroutedIds || nextWindow !== window || snapshot.selection !== selection
    // Leaves both arrays untouched, so the comparisons in `build` see no change.
    if (!startAfresh && reroutedIds.length === 0) return
    window = nextWindow
    selection = snapshot.selection
    const viewsOf = (shown: readonly EdgeRoute[]) => shown.map((route) => viewOf(route, snapshot.selection))
    if (startAfresh) {
      movingIds.clear()
      still = viewsOf(routes.search(window.bounds))
      moving = []
      return
    }
    // `still` is replaced only when a link starts to move. Further steps of the same drag rebuild
    // `moving` alone, which leaves the usually longer list identical.
    if (reroutedIds.some((id) => !movingIds.has(id))) {
      for (const id of reroutedIds) movingIds.add(id)
      still = still.filter(({ edge }) => !movingIds.has(edge.id))
    }
    const { bounds } = window
    // Ids whose route no longer exists drop out, as do routes outside the window's bounds.
    moving = viewsOf([...movingIds].flatMap((id) => routes.get(id) ?? []).filter((route) => overlaps(route, bounds)))
  }

  /** While motion is paused, flows are not measured again: nothing of them is drawn. */
  function currentFlows({ flows, viewport }: EdgeFrame): readonly EdgeFlow[] {
    if (!needs.isFlowMotionEnabled()) {
      // Makes sure that the flows are measured again once motion is switched back on.
      flowsAreStale = true
      return []
    }
    if (!flowsAreStale || needs.isFlowMotionPaused()) return flows
    flowsAreStale = false
    const emphasized = [...still, ...moving].filter(isEmphasized)
    return flowsOf(
      emphasized.toSorted((a, b) => Number(b.selected) - Number(a.selected)),
      viewport,
    )
  }

  function moveOn(from: EdgeFrame, timestamp: number): EdgeFrame {
    // The clamp also keeps time from running backwards. A gap of 250 ms moves the lights by 0.1 s.
    const step = needs.isFlowMotionPaused() ? 0 : clamp(timestamp - lastTime, 0, LONGEST_STEP_MS)
    // Updated during a pause as well, so the paused time is not added on resuming.
    lastTime = timestamp
    frame = Object.freeze({ ...from, flows: currentFlows(from), flowSeconds: from.flowSeconds + step / 1000 })
    return frame
  }

  function findView(edgeId: string): EdgeView | null {
    const isIt = ({ edge }: EdgeView) => edge.id === edgeId
    return moving.find(isIt) ?? still.find(isIt) ?? null
  }

  function build(input: FrameInput): EdgeFrame {
    const { snapshot, preview } = input
    const { viewport } = snapshot
    const hoveredId = needs.getHoveredEdgeId()
    followScene(input)
    // Has to follow `followScene`, which may replace the lists. Without a previous frame the first
    // comparison is already true, so `frame.moving` is not read on null. A new viewport counts
    // because lengths and visible ranges depend on it.
    flowsAreStale ||= frame?.still !== still || frame.moving !== moving || frame.viewport !== viewport
    const next = {
      still,
      moving,
      flows: frame?.flows ?? [],
      flowSeconds: frame?.flowSeconds ?? 0,
      hovered: hoveredId ? findView(hoveredId) : null,
      preview:
        preview &&
        buildV3ConnectionPreviewGeometry({ ...preview, snapshot, resolveFrameOverride, getPortAnchorOverride }),
      viewport,
    }
    return moveOn(next, input.frameReceipt.timestamp)
  }

  function hitTest(point: Point): string | null {
    let nearest: string | null = null
    // Half the hit width in world units: 7 at zoom 1 and 14 at zoom 0.5. Before the first frame
    // the zoom counts as 1.
    let reach = EDGE_HIT_WIDTH_PX / 2 / drawingZoom(frame?.viewport.zoom)
    for (const { edge, geometry } of routes.search(inflate(boundsBetween(point, point), reach))) {
      const distance = distanceToEdge(geometry, point)
      // `reach` shrinks to the best distance so far, so each later hit must be at least as near;
      // on a tie the later one wins.
      if (distance > reach) continue
      nearest = edge.id
      reach = distance
    }
    return nearest
  }

  function findIntersecting(rectangle: SpatialBounds): string[] {
    const zoom = drawingZoom(frame?.viewport.zoom)
    // The search is a coarse pass with a generous margin; the exact curve test then decides.
    return routes
      .search(inflate(orderBounds(rectangle), EDGE_HIT_WIDTH_PX / zoom))
      .filter(({ geometry }) => edgeIntersectsRect(geometry, rectangle, zoom))
      .map(({ edge }) => edge.id)
  }

  function dispose(): void {
    routes.clear()
    movingIds.clear()
    still = moving = []
    frame = null
  }

  // Null until something has been built, and again after `dispose`.
  const advance = (timestamp: number) => frame && moveOn(frame, timestamp)
  return Object.freeze({ prepare: routes.prepare, build, advance, hitTest, findIntersecting, dispose })
}

/*
 * Turns a press on a port into a link that is dragged out to another port. Opening the drag sets
 * two things together: a private session and a published state that the projections read. Moves
 * refresh the pointer and the candidate port in that state, and the release decides from its last
 * value between a click, a refused drop, a new link and a drop on blank canvas. Cancelling and
 * finishing share one path that clears both, and a new drag is refused while a session is open.
 */
import { canonicalPortId } from '#shared/canvas/scene/definitions/edge-endpoint.ts'
import type { SceneStore } from '#shared/canvas/scene/types.ts'
import { screenToWorld } from '#shared/canvas/scene/viewport.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { CANVAS_ATTRIBUTES } from '../constants.ts'
import type { MarkDirty } from '../frame/frame-scheduler.ts'
import type { SpatialIndex } from '../frame/spatial-index.ts'
import { openGesture, type DispatchIntent, type OpenGesture } from '../interaction/intents.ts'
import { localPoint, offsetFrom, type PointerSample } from '../interaction/pointer.ts'
import { distanceBetween } from '../links/bezier.ts'
import type { ConnectionCandidate, ConnectionTargeting, NodeSearch } from '../ports.ts'
import type { ConnectionDragState } from './connection-projections.ts'
import type { PointerTargets } from './pointer-targets.ts'

/** A press on a port that moves less than this is a click: it asks what to create there. */
const ACTIVATION_PX = 6

export interface ConnectionDragNeeds {
  readonly root: HTMLElement
  readonly sceneStore: Pick<SceneStore, 'getSnapshot'>
  readonly spatialIndex: SpatialIndex
  readonly targets: PointerTargets
  /**
   * Without it begin refuses the press, so the ports start no links.
   */
  readonly connections?: ConnectionTargeting
  readonly resolveFrameOverride: (endpointId: string) => Frame | null
  readonly dispatchIntent: DispatchIntent
  readonly nextTransactionId: (label: string) => string
  readonly markDirty: MarkDirty
  readonly onHistoryAvailabilityChange?: () => void
}

export interface ConnectionDrag {
  readonly state: ReadableStore<ConnectionDragState | null>
  readonly begin: (press: PointerSample, portElement: Element) => boolean
  readonly update: (move: PointerSample) => void
  readonly finish: (release: PointerSample) => void
  readonly cancel: () => boolean
  readonly getPointerId: () => number | null
}

/**
 * What a drag needs but does not publish. It lives from begin to cancel, and finish ends it
 * through cancel too.
 */
interface Session {
  readonly press: PointerSample
  readonly rootBox: DOMRect
  readonly gesture: OpenGesture
  readonly connections: ConnectionTargeting
  /**
   * Goes from false to true once and is not reset, so a drag that returns to its port does not
   * become a click again.
   */
  moved: boolean
}

/**
 * Reads the port from the attributes of its element. A missing attribute reads as an empty string,
 * a role other than 'target' counts as 'source', and an empty port id falls back to the canonical
 * one of that role.
 */
function readPort(element: Element): Pick<ConnectionDragState, 'nodeId' | 'portId' | 'role' | 'previewStartWorld'> {
  const read = (attribute: string) => element.getAttribute(attribute) ?? ''
  const role = read(CANVAS_ATTRIBUTES.connectionRole) === 'target' ? 'target' : 'source'
  // A missing anchor parses to NaN, and one NaN makes x + y NaN as well, so a single check on the
  // sum turns a half-given anchor into null.
  const x = Number.parseFloat(read(CANVAS_ATTRIBUTES.connectionAnchorX))
  const y = Number.parseFloat(read(CANVAS_ATTRIBUTES.connectionAnchorY))
  return {
    nodeId: read(CANVAS_ATTRIBUTES.connectionNodeId),
    portId: read(CANVAS_ATTRIBUTES.connectionPortId) || canonicalPortId(role),
    role,
    previewStartWorld: Number.isFinite(x + y) ? { x, y } : null,
  }
}

/**
 * Passes the source end first, whichever end the drag began at. A drag from a target port on B
 * that is dropped on a source port of A commits A and its port, then B and its port.
 */
function link(
  connections: ConnectionTargeting,
  { nodeId, portId, role }: ConnectionDragState,
  other: ConnectionCandidate,
): boolean {
  const otherPortId = other.portId ?? canonicalPortId(other.role)
  return role === 'source'
    ? connections.commitConnection(nodeId, portId, other.nodeId, otherPortId)
    : connections.commitConnection(other.nodeId, otherPortId, nodeId, portId)
}

export function createConnectionDrag(needs: ConnectionDragNeeds): ConnectionDrag {
  const { spatialIndex, targets, resolveFrameOverride, markDirty } = needs
  // Kept as a function and called at each use, because the viewport and the nodes can change while
  // a drag runs.
  const scene = needs.sceneStore.getSnapshot
  const state = createStore<ConnectionDragState | null>(null)
  let session: Session | null = null

  function pointerOf(event: PointerSample, rootBox: DOMRect) {
    const pointerScreen = localPoint(event, rootBox)
    return { pointerScreen, pointerWorld: screenToWorld(pointerScreen, scene().viewport) }
  }

  const searchAt = (pointerWorld: Point): NodeSearch => ({
    snapshot: scene(),
    spatialIndex,
    pointerWorld,
    isCandidatePresented: targets.isPresented,
    resolveFrameOverride,
  })

  function begin(press: PointerSample, portElement: Element): boolean {
    const { connections } = needs
    const port = readPort(portElement)
    if (session || !connections || !(scene().nodesById.has(port.nodeId) || scene().groupsById.has(port.nodeId)))
      return false
    // Runs before the gesture opens. The surfaces are marked for redrawing only when the call
    // names some.
    const settledIds = connections.settleAccordion?.(port.nodeId) ?? []
    if (settledIds.length > 0) markDirty('surface', settledIds)
    const identity = needs.nextTransactionId('connection')
    const gesture = openGesture(needs.dispatchIntent, { type: 'connection', gestureId: identity })
    if (!gesture) return false
    // The root is measured once here, and the later samples of the drag are placed relative to
    // this same box.
    session = { press, rootBox: needs.root.getBoundingClientRect(), gesture, connections, moved: false }
    state.set({ identity, ...port, ...pointerOf(press, session.rootBox), candidate: null })
    return true
  }

  function update(move: PointerSample): void {
    const drag = state.getSnapshot()
    if (!session || !drag) return
    // With a threshold of 6, a straight move of 5 px still leaves a click, while one of 6 px
    // starts the drag. Until then the published state stays as begin set it.
    session.moved ||= distanceBetween(offsetFrom(session.press, move), { x: 0, y: 0 }) >= ACTIVATION_PX
    if (!session.moved) return
    const { pointerScreen, pointerWorld } = pointerOf(move, session.rootBox)
    const candidate = session.connections.findConnectionTarget({
      ...searchAt(pointerWorld),
      activeNodeId: drag.nodeId,
      activeRole: drag.role,
      activePortId: drag.portId,
      previousCandidate: drag.candidate,
    })
    session.gesture.update({ pointerWorld })
    state.set({ ...drag, pointerScreen, pointerWorld, candidate: candidate ?? null })
  }

  /** The gesture is only the preview: the link itself is the workspace's edit, with all that its rules add. */
  function cancel(): boolean {
    // The session is taken aside and cleared first, so a listener that calls cancel while the
    // state is being reset finds nothing to end and gets false.
    const ending = session
    if (!ending) return false
    session = null
    state.set(null)
    ending.gesture.cancel()
    markDirty('edge')
    return true
  }

  function finish(release: PointerSample): void {
    // The release is handled as a last move, so the candidate belongs to the place where the
    // pointer was let go and not to an earlier sample.
    update(release)
    // Both must be read before cancel, which sets them to null.
    const [ending, drag] = [session, state.getSnapshot()]
    cancel()
    if (!ending || !drag) return
    const { connections } = ending
    const { candidate, pointerScreen: releaseScreen, pointerWorld: releaseWorld } = drag
    const source = { sourceNodeId: drag.nodeId, sourcePortId: drag.portId, sourceRole: drag.role }
    // For a click update stopped before it published anything, so the release points given here
    // are still those of the press.
    if (!ending.moved) return connections.onPortClick?.({ releaseScreen, releaseWorld, ...source })
    if (candidate?.status === 'rejected') {
      connections.onReleaseRejected?.(candidate)
    } else if (candidate) {
      if (link(connections, drag, candidate)) needs.onHistoryAvailabilityChange?.()
    } else if (!connections.isPointerOverNode(searchAt(releaseWorld))) {
      // Reached without a candidate and with no node under the pointer. A release over a node that
      // offers no port ends the drag without a callback.
      connections.onReleaseOnBlank?.({ releaseScreen, releaseWorld, ...source })
    }
  }

  return Object.freeze({ state, begin, update, finish, cancel, getPointerId: () => session?.press.pointerId ?? null })
}

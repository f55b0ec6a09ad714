/*
 * Finds the node and port that a dragged link would attach to, from the pointer position and a
 * spatial index. findConnectionTarget gathers the shown nodes near the pointer, rank gives them a
 * verdict and screen distances, and bestFirst orders them, while a port that is already held gets
 * a wider reach. Sizes and anchors come from measurePort, which accepts a frame override so that
 * hits follow the card as it is presented. The search keeps no state of its own: the caller passes
 * the held candidate in with the call.
 */
import type { ConnectionVerdict } from '#shared/canvas/connections/verdict.ts'
import { TABLE_ROW_OUTPUT_PREFIX } from '#shared/canvas/constants.ts'
import {
  canonicalPortId,
  measureEdgeEndpoint,
  type EdgeEndpoint,
} from '#shared/canvas/scene/definitions/edge-endpoint.ts'
import type { PortRole } from '#shared/canvas/scene/definitions/registry.ts'
import type { RuntimeNode, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { boundsOfFrame, worldToScreen } from '#shared/canvas/scene/viewport.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import { compareCodeUnits, unique } from '#shared/kit/values.ts'
import { screenToWorldDistance, SMALLEST_REACH_ZOOM } from '../../engine/constants.ts'
import { boundsBetween, containsPoint, inflate } from '../../engine/frame/boxes.ts'
import { distanceBetween } from '../../engine/links/bezier.ts'
import type {
  AccordionSyncResult,
  ConnectionCandidate,
  ConnectionSearch,
  MaterialNodeLayer,
  PortAnchorOverride,
} from '../../engine/ports.ts'

/** Screen pixels: a port is taken within the first distance, and kept within the second. */
export const CAPTURE_RADIUS = 40
export const STICKY_RADIUS = 64

type FrameOverride = (nodeId: string) => Frame | null

export interface TargetSearch
  extends
    Pick<ConnectionSearch, 'snapshot' | 'spatialIndex' | 'pointerWorld' | 'activeNodeId' | 'activeRole'>,
    Partial<
      Pick<ConnectionSearch, 'activePortId' | 'previousCandidate' | 'isCandidatePresented' | 'resolveFrameOverride'>
    > {
  readonly resolveConnection: (
    sourceId: string,
    targetId: string,
    sourcePortId: string,
    targetPortId: string,
  ) => ConnectionVerdict
  readonly resolveCandidatePortId?: (nodeId: string, role: PortRole, pointerWorld: Point) => string | undefined
  readonly getPortAnchorOverride?: PortAnchorOverride
}

/**
 * Two distances are kept apart: distancePx is 0 inside a card and decides whether the node is
 * within reach, while portDistancePx keeps the real distance to the port for breaking ties.
 */
interface Ranked {
  readonly candidate: ConnectionCandidate
  readonly insideCard: boolean
  readonly distancePx: number
  readonly portDistancePx: number
  readonly zIndex: number
}

export const isRowPort = (portId: string): boolean => portId.startsWith(TABLE_ROW_OUTPUT_PREFIX)

/** Rows are found only in a table's own geometry, which a presented frame would hide. */
export function measurePort(
  node: RuntimeNode,
  role: PortRole,
  portId: string,
  frameOverride?: FrameOverride,
): EdgeEndpoint {
  return measureEdgeEndpoint(node, role, portId, isRowPort(portId) ? null : frameOverride?.(node.id))
}

function rank(search: TargetSearch, node: RuntimeNode): Ranked {
  const {
    snapshot: { viewport },
    pointerWorld,
    activeNodeId,
    activeRole,
    resolveConnection,
  } = search
  const role = activeRole === 'source' ? 'target' : 'source'
  const portId = canonicalPortId(role, search.resolveCandidatePortId?.(node.id, role, pointerWorld))
  const activePortId = canonicalPortId(activeRole, search.activePortId)
  // The candidate has the role opposite to the dragged end, but the verdict is asked with the
  // source first, whichever end is being dragged.
  const verdict =
    role === 'target'
      ? resolveConnection(activeNodeId, node.id, activePortId, portId)
      : resolveConnection(node.id, activeNodeId, portId, activePortId)
  const { frame, lineAnchor } = measurePort(node, role, portId, search.resolveFrameOverride)
  // Below SMALLEST_REACH_ZOOM the card's size is taken at that zoom, so in a far zoomed-out view
  // the area to hit is larger than the frame times the true zoom.
  const zoom = Math.max(SMALLEST_REACH_ZOOM, viewport.zoom)
  const card = { ...worldToScreen(frame, viewport), width: frame.width * zoom, height: frame.height * zoom }
  const pointer = worldToScreen(pointerWorld, viewport)
  const insideCard = containsPoint(boundsOfFrame(card), pointer)
  const portCentre = worldToScreen(search.getPortAnchorOverride?.(node.id, portId) ?? lineAnchor, viewport)
  const portDistancePx = distanceBetween(pointer, portCentre)
  const reason = verdict.status === 'rejected' ? { reason: verdict.reason } : {}
  const candidate = { nodeId: node.id, portId, role, status: verdict.status, ...reason } as const
  return { candidate, insideCard, portDistancePx, distancePx: insideCard ? 0 : portDistancePx, zIndex: node.zIndex }
}

/**
 * Cards under the pointer come first, and among them the higher zIndex wins before the port
 * distance counts. Outside the cards the nearer port wins. The node id decides last, so the result
 * does not depend on the order in which the index returns its entries.
 */
const bestFirst = (a: Ranked, b: Ranked) =>
  Number(b.insideCard) - Number(a.insideCard) ||
  a.distancePx - b.distancePx ||
  (a.insideCard ? b.zIndex - a.zIndex : 0) ||
  a.portDistancePx - b.portDistancePx ||
  b.zIndex - a.zIndex ||
  compareCodeUnits(a.candidate.nodeId, b.candidate.nodeId)

type NodeSearch = Pick<
  TargetSearch,
  'snapshot' | 'spatialIndex' | 'pointerWorld' | 'isCandidatePresented' | 'resolveFrameOverride'
>

function shownNodesNear(
  { snapshot, spatialIndex, pointerWorld, isCandidatePresented }: NodeSearch,
  reach: number,
): RuntimeNode[] {
  // Without isCandidatePresented the comparison sees undefined and the node passes; an explicit
  // false hides it. An indexed id that the snapshot lacks drops out through the empty array.
  return spatialIndex
    .query(inflate(boundsBetween(pointerWorld, pointerWorld), reach))
    .filter(({ kind, id }) => kind === 'node' && isCandidatePresented?.(id) !== false)
    .flatMap(({ id }) => snapshot.nodesById.get(id) ?? [])
}

/** The port that a dragged link would attach to now. */
export function findConnectionTarget(search: TargetSearch): ConnectionCandidate | null {
  const { previousCandidate: previous } = search
  const ranked = shownNodesNear(search, screenToWorldDistance(STICKY_RADIUS, search.snapshot.viewport.zoom))
    .filter(({ id }) => id !== search.activeNodeId)
    .map((node) => rank(search, node))
  // Refused candidates take part too, so the result can carry a rejection with its reason.
  const [best] = ranked.filter(({ distancePx }) => distancePx <= CAPTURE_RADIUS).sort(bestFirst)
  // The held port needs a fresh "allowed" verdict and may be up to 64 pixels away. Held at 50
  // pixels it stays, while a new port at 50 is past the capture radius of 40.
  const sticky = ranked.find(
    ({ candidate: { nodeId, portId, status }, distancePx }) =>
      nodeId === previous?.nodeId && portId === previous.portId && status === 'allowed' && distancePx <= STICKY_RADIUS,
  )
  // Entering a card overrides the held port; otherwise the held port goes before a nearer one.
  return (best?.insideCard ? best : (sticky ?? best))?.candidate ?? null
}

export function isPointerOverNode(search: NodeSearch): boolean {
  const frameOf = (node: RuntimeNode) => measurePort(node, 'target', '', search.resolveFrameOverride).frame
  return shownNodesNear(search, 0).some((node) => containsPoint(boundsOfFrame(frameOf(node)), search.pointerWorld))
}

export interface AccordionLayer extends Pick<MaterialNodeLayer, 'getPresentedSlice' | 'syncGroupAccordion'> {
  readonly settleGroupAccordion: (groupId: string) => Omit<AccordionSyncResult, 'needsAnimation'>
}

/** Ends the unfolding of the node's group, so that a link starts where the node comes to rest. Answers what to redraw. */
export function settleAccordionForConnection(
  layer: AccordionLayer | undefined,
  nodeId: string,
  snapshot: SceneSnapshot,
): string[] {
  const groupId = layer?.getPresentedSlice(nodeId)?.groupId ?? ''
  // A group that is not found gives undefined here, which differs from false, so nothing is
  // settled and nothing needs redrawing.
  if (!layer || snapshot.groupsById.get(groupId)?.collapsed !== false) return []
  // The array is evaluated in order, so the group is synced to the scene before it is settled.
  // Both steps may report the same ids, hence the unique below.
  const steps = [layer.syncGroupAccordion(snapshot, performance.now()), layer.settleGroupAccordion(groupId)]
  return unique(steps.flatMap(({ changedGroupIds, changedNodeIds }) => [...changedGroupIds, ...changedNodeIds]))
}

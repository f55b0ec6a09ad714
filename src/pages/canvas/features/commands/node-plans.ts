// Pure plans of a new node and of a node's change of kind. Null means that a rule refuses.

import { applyAdaptiveAspectRatios, patchDraftNodeData } from '#shared/canvas/connections/reference-sync.ts'
import { rightOf } from '#shared/canvas/layout/frames.ts'
import { findFreeFrame } from '#shared/canvas/layout/free-placement.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { columnGap } from '#shared/canvas/layout/spacing.ts'
import { manualNodeKind } from '#shared/canvas/nodes/node-types.ts'
import { normalizeDraftPosition } from '#shared/canvas/nodes/size-policies.ts'
import { runtimeNodeFromDraft, sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import type { SceneSnapshot, SceneViewport } from '#shared/canvas/scene/types.ts'
import type { CanvasDraft, CanvasDraftNode, Frame, Point } from '#shared/canvas/types.ts'
import type { ManualNodeKind, ManualNodePreference } from '#shared/settings/manual-node-preferences.ts'
import { TITLE_CLEARANCE_WORLD, TOOLBAR } from '../../engine/constants.ts'
import { linkEndsWith } from '../connections/connectability.ts'
import { connectDraftNodes, type LinkCatalog } from '../connections/link-rules.ts'
import type { PendingConnection } from '../../core/pointer-menu-store.ts'
import { isBlankNode } from './blank-node.ts'
import { buildManualNodeRecord, givenNameOf, type CreatableKind } from './manual-node-record.ts'

export interface CreationContext {
  readonly draft: CanvasDraft
  readonly catalog: LinkCatalog
  readonly preferences: ManualNodePreference
  readonly viewport: SceneViewport
  /** The draft's scene, when the caller has it already. */
  readonly snapshot?: SceneSnapshot
}

/**
 * The node is the very object that the draft's node list holds, after any reshaping and placement.
 */
export interface NodePlan {
  readonly node: CanvasDraftNode
  readonly draft: CanvasDraft
}

export interface CreateRequest extends CreationContext {
  readonly id: string
  readonly kind: CreatableKind
  /** Where the node's centre is wanted. */
  readonly point: Point
  readonly connection?: PendingConnection | null
}

const nodeOf = (draft: CanvasDraft, nodeId: string) => draft.nodes.find(({ id }) => id === nodeId)
/**
 * The frame that the node shows in the scene, which need not start at the draft's position. Layout
 * is reckoned in these frames.
 */
const visualFrameOf = (node: CanvasDraftNode): Frame => visibleNodeFrame(runtimeNodeFromDraft(node, 0)!)
const withNode = (draft: CanvasDraft, node: CanvasDraftNode): CanvasDraft => ({
  ...draft,
  nodes: draft.nodes.map((other) => (other.id === node.id ? node : other)),
})

/** The last step of a plan: the links give the node its shape, and `cornerFor` says where a frame of that shape goes. */
function settle(linked: CanvasDraft, nodeId: string, cornerFor: (frame: Frame) => Point): NodePlan {
  // Must come before any measuring, because a link can change the node's aspect ratio and with it
  // the frame that has to be placed.
  const draft = applyAdaptiveAspectRatios(linked)
  const shaped = nodeOf(draft, nodeId)!
  const frame = visualFrameOf(shaped)
  const { x, y } = cornerFor(frame)
  // Moves the position by the distance that the visible frame has to travel. With position x 100,
  // frame x 90 and a wanted corner at 300, the position becomes 100 + 300 - 90 = 310.
  const position = normalizeDraftPosition({ x: shaped.position.x + x - frame.x, y: shaped.position.y + y - frame.y })
  const node = { ...shaped, position }
  return Object.freeze({ node, draft: withNode(draft, node) })
}

function wantedCorner(
  { point, connection, viewport }: CreateRequest,
  scene: SceneSnapshot,
  { width, height }: Frame,
): Point {
  // From the wanted centre to a corner: a point at x 500 and a width of 200 give 400.
  let [x, y] = [point.x - width / 2, point.y - height / 2]
  const linked = connection && scene.nodesById.get(connection.sourceNodeId)
  // A linked node goes beside its partner: to the right when the drag began at an output, to the
  // left when it began at an input. The wanted x holds only if it lies further out than one column
  // gap.
  if (linked) {
    const beside = visibleNodeFrame(linked)
    x =
      connection.sourceRole === 'source'
        ? Math.max(x, rightOf(beside) + columnGap)
        : Math.min(x, beside.x - width - columnGap)
    // Centres the two nodes on each other and drops the point's own y. A partner at y 100 with
    // height 300 puts a node of height 100 at y 200.
    y = beside.y + (beside.height - height) / 2
  }
  // A viewport without height or zoom gives no usable conversion from screen to world, so the
  // toolbar is not considered.
  if (viewport.height <= 0 || viewport.zoom <= 0) return { x, y }
  const toolbarRoom = TOOLBAR.height + TOOLBAR.gap + TOOLBAR.margin
  // Pushes the node down, never up, until its title clears the toolbar. If the toolbar needed 80
  // screen units, a viewport y of -200 at zoom 2 would give (80 + 200) / 2 = 140, plus the title
  // clearance.
  return { x, y: Math.max(y, (toolbarRoom - viewport.y) / viewport.zoom + TITLE_CLEARANCE_WORLD) }
}

export function planCreateAndConnect(request: CreateRequest): NodePlan | null {
  const { draft, catalog, id, connection, snapshot = sceneFromDraft(draft) } = request
  // An id that is already taken refuses the plan, as lookups by id would otherwise find the older
  // node.
  if (nodeOf(draft, id)) return null
  const grown = { ...draft, nodes: [...draft.nodes, buildManualNodeRecord({ ...request, existingNodes: draft.nodes })] }
  const linked = connection ? connectDraftNodes({ draft: grown, catalog, ...linkEndsWith(connection, id) }) : grown
  if (!linked) return null
  // Taken from the scene before the new node joins it, so the node is no obstacle to itself. Group
  // frames are avoided as well as nodes.
  const obstacles = [
    ...[...snapshot.nodesById.values()].map((node) => visibleNodeFrame(node)),
    ...[...snapshot.groupsById.values()].map(({ frame }) => frame),
  ]
  return settle(linked, id, (frame) =>
    findFreeFrame({ ...frame, ...wantedCorner(request, snapshot, frame) }, obstacles),
  )
}

export interface KindSwitchRequest extends CreationContext {
  readonly nodeId: string
  readonly kind: ManualNodeKind
  /** A name that equals this one was not given by the user, and is not carried over. */
  readonly automaticName?: string
}

function recordOfOtherKind(old: CanvasDraftNode, request: KindSwitchRequest): CanvasDraftNode {
  // The old node is left out, so that its own name does not raise the number of the new automatic
  // one.
  const existingNodes = request.draft.nodes.filter((node) => node !== old)
  const fresh = buildManualNodeRecord({ ...request, id: old.id, point: old.position, existingNodes })
  const name = givenNameOf(old)
  // The name moves to the field that the new kind reads: title for text, displayName for the
  // others. An empty or automatic name is dropped, and the fresh record keeps its own.
  const carried =
    name && name !== request.automaticName ? { [request.kind === 'text' ? 'title' : 'displayName']: name } : {}
  // Fields of the old record that the fresh one does not set survive; where both have a field, the
  // fresh one wins.
  return { ...old, ...patchDraftNodeData(fresh, carried) }
}

export function planNodeKindSwitch(request: KindSwitchRequest): NodePlan | null {
  const { draft, catalog, nodeId, kind } = request
  const old = nodeOf(draft, nodeId)
  if (!old || !isBlankNode(old)) return null
  // Nothing to change: the plan returns the same draft and node, so a caller can tell by identity.
  if (manualNodeKind(old) === kind) return { draft, node: old }
  const links = draft.edges.filter(({ source, target }) => source === nodeId || target === nodeId)
  // Starts from the draft without the node's links and adds them back one at a time, so each link
  // is judged against the new kind and the links already accepted. A single refusal cancels the
  // whole switch.
  let relinked: CanvasDraft | null = {
    ...withNode(draft, recordOfOtherKind(old, request)),
    edges: draft.edges.filter((edge) => !links.includes(edge)),
  }
  for (const originalEdge of links) {
    const {
      source: sourceNodeId,
      sourceHandle: sourcePortId,
      target: targetNodeId,
      targetHandle: targetPortId,
    } = originalEdge
    relinked = connectDraftNodes({
      draft: relinked,
      catalog,
      sourceNodeId,
      sourcePortId,
      targetNodeId,
      targetPortId,
      originalEdge,
    })
    if (!relinked) return null
  }
  const before = visualFrameOf(old)
  // The nodes come from the relinking, but the edges are the original list, so their order and
  // identity do not change. The top edge and the horizontal centre stay: a frame at x 100 that
  // shrinks from 300 to 200 wide moves to x 150.
  return settle({ ...relinked, edges: draft.edges }, nodeId, ({ width }) => ({
    x: before.x + (before.width - width) / 2,
    y: before.y,
  }))
}

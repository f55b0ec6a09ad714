/*
 * Turns draft nodes, draft edges and port pairs into scene edits and commits them through the
 * session's committer. Insertions are planned against the current snapshot and committed with a
 * callback that hands the source records to the adapter; links and whole reference graphs become a
 * command first and then go through one dispatch function. Planning comes before committing and
 * changes nothing, so a request that is refused while planning leaves scene and draft as they
 * were. Boolean members answer false for a refusal, the building ones null.
 */
import { orNull } from '#shared/kit/records.ts'
import { buildLinkEdge } from '../../connections/reference-graph.ts'
import { applyAdaptiveAspectRatios } from '../../connections/reference-sync.ts'
import type { SceneSource } from '../../connections/removal-delta.ts'
import { V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '../../constants.ts'
import { pathKey } from '../../draft/media-paths.ts'
import { normalizeMaterialNodeData } from '../../draft/node-data.ts'
import { mergeMediaResources, normalizeMediaResources } from '../../resources/media-resources.ts'
import type { CanvasDraft, CanvasDraftEdge, CanvasDraftNode, MediaResource } from '../../types.ts'
import type { DraftAdapter } from '../adapter/draft-adapter.ts'
import { runtimeEdgeFromDraft, runtimeNodeFromDraft } from '../adapter/from-draft.ts'
import { canonicalPortId } from '../definitions/edge-endpoint.ts'
import { selectOnly, type SelectionIds } from '../selection.ts'
import type { RuntimeEdge, SceneCommand, SceneSnapshot } from '../types.ts'
import { commandOf, commitCommand, commitEdit, upsertsOf, type Edit, type SessionServices } from './committer.ts'
import { deselectRemovedEdges, planReferenceGraph } from './reference-graph-command.ts'

type Nodes = readonly CanvasDraftNode[]
type Edges = readonly CanvasDraftEdge[]

/** The `build…` members only make a command, for a caller that dispatches several in one transaction and then syncs. */
export interface GraphEdits {
  /** A given resource must be one that the node itself gives. */
  readonly insertDraftNode: (node: CanvasDraftNode, select?: boolean, mediaResource?: MediaResource) => boolean
  /**
   * One node whose data does not normalize refuses the whole batch. The selection stays as it is.
   */
  readonly insertMaterialDraftNodes: (nodes: Nodes) => boolean
  /**
   * `selectedId` is what gets selected and need not be the new node's id; null or nothing leaves
   * the selection alone.
   */
  readonly buildInsertDraftNodeCommand: (
    node: CanvasDraftNode,
    selectedId?: string | null,
  ) => { command: SceneCommand; nodeId: string } | null
  /** Inserts and selects new nodes with links among them. */
  readonly insertDraftGraph: (nodes: Nodes, edges: Edges) => boolean
  /**
   * The target is only checked for being non-empty and different from the source, not for being in
   * the snapshot. `connectPorts` adds that check.
   */
  readonly buildConnectPortsCommand: (
    sourceId: string,
    sourcePort: string,
    targetId: string,
    targetPort: string,
    snapshot?: SceneSnapshot,
  ) => { command: SceneCommand; edgeId: string } | null
  readonly connectPorts: (sourceId: string, sourcePort: string, targetId: string, targetPort: string) => boolean
  readonly connectReference: (sourceId: string, targetNodeId: string) => boolean
  /** Also removes the link from a group that holds the source. */
  readonly disconnectReference: (targetNodeId: string, sourceNodeId: string) => boolean
  /**
   * Null stands both for a graph that cannot be applied and for one that changes nothing.
   */
  readonly buildReferenceGraphCommand: (nodes: Nodes, edges: Edges, base?: SceneSource) => SceneCommand | null
  /** Takes the whole new lists, as the reference rules answer them. */
  readonly applyReferenceGraph: (nodes: Nodes, edges: Edges, base?: SceneSource, step?: string) => boolean
  /** Edits that name the same `step` are undone as one. */
  readonly dispatchSingleCommand: (command: SceneCommand, purpose: string, step?: string) => boolean
}

export interface GraphEditNeeds extends SessionServices, Pick<DraftAdapter, 'keepSourceRecords'> {
  readonly flushDraft: () => CanvasDraft
  readonly addMediaResource: (resource: MediaResource) => void
}

/** The scene holds the selection: a flag kept in the record would select the item again at every opening. */
const withoutSelectedFlag = ({ selected: _selected, ...record }: CanvasDraftNode | CanvasDraftEdge) => record

/**
 * All or nothing: one node or edge that cannot be turned into its runtime form gives null, and so
 * does an empty node list, even when edges are given. Without `select` the delta carries no
 * selection and the current one stays.
 */
function planInsertion(
  snapshot: SceneSnapshot,
  draftNodes: Nodes,
  draftEdges: Edges,
  select?: SelectionIds,
): Edit | null {
  // The second argument goes on from the number of nodes in the scene: with 5 nodes there, two new
  // ones get 5 and 6.
  const nodes = draftNodes.map((node, index) => runtimeNodeFromDraft(node, snapshot.nodesById.size + index))
  const edges = draftEdges.map(runtimeEdgeFromDraft)
  if (nodes.length === 0 || !nodes.every((node) => node !== null) || !edges.every((edge) => edge !== null)) return null
  return {
    family: 'scene',
    changedIds: [...nodes, ...edges].map(({ id }) => id),
    geometryChanged: true,
    contentChanged: true,
    selectionChanged: select !== undefined,
    delta: {
      nodeUpserts: upsertsOf(...nodes),
      edgeUpserts: upsertsOf(...edges),
      selection: select && selectOnly(snapshot.selection, select),
    },
  }
}

/**
 * True when no id is empty, repeated or already in the scene, and both ends of each edge are among
 * the new nodes. Two empty lists pass here; `planInsertion` is what refuses them.
 */
function isNewClosedGraph(snapshot: SceneSnapshot, nodes: Nodes, edges: Edges): boolean {
  // A set smaller than its list reveals a duplicate: ids a, b, a give a set of 2 against a length
  // of 3.
  const [nodeIds, edgeIds] = [new Set(nodes.map(({ id }) => id)), new Set(edges.map(({ id }) => id))]
  return (
    nodeIds.size === nodes.length &&
    edgeIds.size === edges.length &&
    nodes.every(({ id }) => id && !snapshot.nodesById.has(id)) &&
    edges.every(
      ({ id, source, target }) => id && !snapshot.edgesById.has(id) && nodeIds.has(source) && nodeIds.has(target),
    )
  )
}

/**
 * Finds the given resource among those derived from the node itself, by source node id and by path
 * key, so paths that differ only in spelling the key evens out still match. The answer is the
 * normalized given resource, not the derived one; undefined means that the node does not give it.
 */
function matchResource(node: CanvasDraftNode, given: MediaResource): MediaResource | undefined {
  const derived = mergeMediaResources([node])
  return normalizeMediaResources([given]).find(({ sourceNodeId, asset }) =>
    derived.some((own) => own.sourceNodeId === sourceNodeId && pathKey(own.asset.path) === pathKey(asset.path)),
  )
}

export function createGraphEdits(needs: GraphEditNeeds): GraphEdits {
  const { nextTransactionId, flushDraft } = needs
  // Taken off the store and called on its own, so the store's `getSnapshot` must work without
  // `this`. It is called anew in each operation, so no snapshot outlives the operation that read
  // it.
  const { getSnapshot } = needs.sceneStore

  function insert(
    purpose: string,
    nodes: Nodes,
    edges: Edges,
    select?: SelectionIds,
    resource?: MediaResource,
  ): boolean {
    const edit = planInsertion(getSnapshot(), nodes, edges, select)
    // Handed over as a callback instead of being run here: when the plan is null, neither the
    // adapter's records nor the draft's media resources are touched.
    const beforeSync = () => {
      needs.keepSourceRecords({ nodes: nodes.map(withoutSelectedFlag), edges: edges.map(withoutSelectedFlag) })
      if (resource) needs.addMediaResource(resource)
    }
    return edit !== null && commitEdit(needs, purpose, edit, { beforeSync }) !== null
  }

  const dispatchSingleCommand: GraphEdits['dispatchSingleCommand'] = (command, purpose, step) =>
    commitCommand(needs, nextTransactionId(purpose), command, { step }) !== null

  const buildConnectPortsCommand: GraphEdits['buildConnectPortsCommand'] = (
    source,
    sourcePort,
    target,
    targetPort,
    snapshot = getSnapshot(),
  ) => {
    // The source may be a node or a group. A link from an item to itself is refused.
    if (!target || target === source || !(snapshot.nodesById.has(source) || snapshot.groupsById.has(source)))
      return null
    // Port names are made canonical before the edge is built, so the link carries the canonical
    // handles whatever spelling the caller used.
    const [sourceHandle, targetHandle] = [canonicalPortId('source', sourcePort), canonicalPortId('target', targetPort)]
    const edge = runtimeEdgeFromDraft(buildLinkEdge({ source, sourceHandle, target, targetHandle }))
    // An upsert under an id that is already present would overwrite that link, so an existing one
    // is refused.
    if (!edge || snapshot.edgesById.has(edge.id)) return null
    // Both ends count as changed along with the link, though only the edge is in the delta.
    const command = commandOf(nextTransactionId('connect-ports'), {
      family: 'content',
      changedIds: [source, target, edge.id],
      geometryChanged: false,
      contentChanged: true,
      delta: { edgeUpserts: upsertsOf(edge) },
    })
    return { command, edgeId: edge.id }
  }

  const connectPorts: GraphEdits['connectPorts'] = (sourceId, sourcePort, targetId, targetPort) => {
    // Here the target must be a node in the scene; a group id is refused as a target, while it is
    // accepted as a source.
    const built =
      getSnapshot().nodesById.has(targetId) && buildConnectPortsCommand(sourceId, sourcePort, targetId, targetPort)
    return !!built && dispatchSingleCommand(built.command, 'connect-ports')
  }

  const buildReferenceGraphCommand: GraphEdits['buildReferenceGraphCommand'] = (nodes, edges, base) => {
    // Without a base, the draft is flushed from the current scene, so the draft and the snapshot
    // that are compared describe the same state.
    const edit = planReferenceGraph(base ?? { draft: flushDraft(), snapshot: getSnapshot() }, nodes, edges)
    return edit && commandOf(nextTransactionId('reference-graph'), edit)
  }

  return Object.freeze<GraphEdits>({
    insertDraftNode(node, select = false, mediaResource) {
      const resource = mediaResource && matchResource(node, mediaResource)
      // A resource that the node does not give refuses the insertion as a whole, instead of
      // inserting the node without it.
      if (mediaResource && !resource) return false
      return insert('insert', [node], [], select ? { nodeIds: [node.id] } : undefined, resource)
    },
    // Normalizing serves only as a check: its result is dropped and the nodes go in as they were
    // given.
    insertMaterialDraftNodes: (nodes) =>
      nodes.every(({ data }) => orNull(() => normalizeMaterialNodeData(data))) && insert('insert', nodes, []),
    // Only plans. Unlike `insertDraftNode`, it does not hand the node's source record to the
    // adapter.
    buildInsertDraftNodeCommand(node, selectedId) {
      const edit = planInsertion(getSnapshot(), [node], [], selectedId ? { nodeIds: [selectedId] } : undefined)
      return edit && { command: commandOf(nextTransactionId('insert'), edit), nodeId: node.id }
    },
    insertDraftGraph(nodes, edges) {
      if (!isNewClosedGraph(getSnapshot(), nodes, edges)) return false
      const select = { nodeIds: nodes.map(({ id }) => id), edgeIds: edges.map(({ id }) => id) }
      // The ratios are worked out from nodes and links together, but only the nodes are taken from
      // the result; the edges go in as given.
      return insert('insert-graph', applyAdaptiveAspectRatios({ nodes, edges }).nodes, edges, select)
    },
    buildConnectPortsCommand,
    connectPorts,
    connectReference: (sourceId, targetNodeId) =>
      connectPorts(sourceId, V2_OUTPUT_HANDLE_ID, targetNodeId, V2_INPUT_HANDLE_ID),
    disconnectReference(targetNodeId, sourceNodeId) {
      const snapshot = getSnapshot()
      // Only links between the fixed output and input handles count; a link between the same nodes
      // on other ports stays. If group g holds a and b and is linked to t, disconnecting a from t
      // removes the link from g, and with it what b brought through that group.
      const brings = ({ fromNodeId, fromPortId, toNodeId, toPortId }: RuntimeEdge) =>
        toNodeId === targetNodeId &&
        fromPortId === V2_OUTPUT_HANDLE_ID &&
        toPortId === V2_INPUT_HANDLE_ID &&
        (fromNodeId === sourceNodeId || snapshot.groupsById.get(fromNodeId)?.memberIds.includes(sourceNodeId))
      const edges = [...snapshot.edgesById.values()]
      const edgeRemovals = edges.filter(brings).map(({ id }) => id)
      // Gets the links that remain, and answers undefined when no removed link was selected, so
      // the selection is then left out of the change.
      const selection = deselectRemovedEdges(
        snapshot,
        edges.filter((edge) => !brings(edge)),
      )
      const edit: Edit = {
        family: 'content',
        changedIds: [targetNodeId, sourceNodeId, ...edgeRemovals],
        geometryChanged: false,
        contentChanged: true,
        selectionChanged: selection !== undefined,
        delta: { edgeRemovals, selection },
      }
      // With no matching link nothing is committed, so no empty undo step arises.
      return edgeRemovals.length > 0 && commitEdit(needs, 'disconnect-reference', edit) !== null
    },
    buildReferenceGraphCommand,
    applyReferenceGraph(nodes, edges, base, step) {
      // A base read at an older scene revision is refused: its differences were found against
      // nodes and links that may have changed since, and applying them could overwrite those
      // changes.
      if (base && base.snapshot.sceneRevision !== getSnapshot().sceneRevision) return false
      const command = buildReferenceGraphCommand(nodes, edges, base)
      return command !== null && dispatchSingleCommand(command, 'reference-graph', step)
    },
    dispatchSingleCommand,
  })
}

/*
 * Applies the two assistant actions that draw and remove a link between canvas nodes. Connecting
 * goes through connectDraftNodes, which the applier for new nodes uses too; its status decides
 * whether an action ends with a new graph, an unchanged one or a refusal text. Disconnecting hands
 * the edge ids to the shared reference removal and catches the graph that comes back.
 */
import type { ModelCatalog } from '#pages/canvas/core/model-catalog.ts'
import {
  connectDraftNodes as connectByRules,
  edgeBetween,
  judgeLink,
} from '#pages/canvas/features/connections/link-rules.ts'
import { connectionRejectionMessage } from '#pages/canvas/features/connections/rejection-messages.ts'
import { removeReferenceEdges } from '#shared/canvas/connections/reference-sync.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'
import { blockedActionResult } from '../targets/action-results.ts'
import { nodeLabelWithTitle, nodeNameIn } from '../targets/node-labels.ts'
import type { ActionDraftState } from '../types.ts'
import { applied, catalogOf, onNodes } from './applied.ts'

/**
 * Nodes belong to it as well as edges, because linking can alter the target node.
 */
type Graph = Pick<ActionDraftState, 'nodes' | 'edges'>

/** Links two nodes by the canvas's own rules, with all that a link changes on its target. */
export function connectDraftNodes(
  draft: CanvasDraft,
  source: CanvasDraftNode,
  target: CanvasDraftNode,
  catalog: ModelCatalog,
): Graph & { readonly status: 'created' | 'exists' | 'blocked' } {
  const { edges, nodes } = draft
  const ends = { sourceNodeId: source.id, targetNodeId: target.id }
  const { id } = edgeBetween(ends)
  // The edge's id is made from its two ends alone, so asking twice for the same link in the same
  // direction gives 'exists' and leaves the graph as it is.
  if (edges.some((edge) => edge.id === id)) return { edges, nodes, status: 'exists' }
  // A node linked to itself never reaches the rules, and a null from them counts as blocked too.
  // In that case the caller gets back the arrays of its own draft, so it has to go by the status.
  const linked = source.id === target.id ? null : connectByRules({ draft, catalog, ...ends })
  return linked ? { edges: linked.edges, nodes: linked.nodes, status: 'created' } : { edges, nodes, status: 'blocked' }
}

export function connectionRefusalText(source: CanvasDraftNode, target: CanvasDraftNode): string {
  const [from, to] = [nodeLabelWithTitle(source), nodeLabelWithTitle(target)]
  // The self link is answered first, since for it neither the target's kind nor the direction is
  // the point.
  if (source.id === target.id) return `不能把${from}连接到自己。`
  if (target.type === NODE_TYPES.material || target.type === NODE_TYPES.document) {
    return `不能把内容连进${to}。素材和资料只能作为上游参考，请连接到图片、视频、音频或文本基础节点。`
  }
  return `不能把${from}这样连接到${to}。请确认方向是从上游参考连到下游基础节点。`
}

/** With what the canvas says when the same link is drawn by hand: a full or unfit target is no matter of direction. */
export function explainRefusal(
  draft: CanvasDraft,
  source: CanvasDraftNode,
  target: CanvasDraftNode,
  catalog: ModelCatalog,
): string {
  const text = connectionRefusalText(source, target)
  const verdict = judgeLink({ draft, catalog, sourceNodeId: source.id, targetNodeId: target.id })
  // These two reasons are already explained by the first text, so the canvas's message is added in
  // brackets only for the others. A verdict that is not 'rejected' adds nothing.
  const isOfNodes = verdict.status === 'rejected' && !['self', 'unsupported-target'].includes(verdict.reason)
  return isOfNodes ? `${text}（${connectionRejectionMessage(verdict.reason)}）` : text
}

export const connectNodes = onNodes<'v2_connect_nodes'>((action, state, context, [from, to]) => {
  // The state is spread last, so that its nodes and edges win over those of the context's draft.
  const [draft, catalog] = [{ ...context.draft, ...state } as CanvasDraft, catalogOf(context)]
  const { edges, nodes, status } = connectDraftNodes(draft, from!, to!, catalog)
  if (status === 'blocked') return blockedActionResult(state, explainRefusal(draft, from!, to!, catalog), action)
  const [source, target] = [from!, to!].map((node) => nodeNameIn(state.nodes, node))
  // A link that is already there counts as applied, with a sentence of its own, and not as a
  // refusal.
  const summary = status === 'exists' ? `${source}已经连接到${target}。` : `已把${source}连接到${target}。`
  return applied(action, state, { edges, nodes, summary, targetIds: [from!.id, to!.id] })
})

export const disconnectNodes = onNodes<'v2_disconnect_nodes'>((action, state, _context, [from, to]) => {
  const [source, target] = [from!, to!].map((node) => nodeNameIn(state.nodes, node))
  // Finds links in one direction only. The order as named is tried first and the reverse only when
  // that finds nothing, so of links that run both ways just those from the first-named node are
  // removed.
  const linksFrom = (start: CanvasDraftNode, end: CanvasDraftNode) =>
    state.edges.filter((edge) => edge.source === start.id && edge.target === end.id)
  // "断开图片1和视频1" names no direction.
  const links = linksFrom(from!, to!).length > 0 ? linksFrom(from!, to!) : linksFrom(to!, from!)
  let graph: Graph = state
  const isRemoved = removeReferenceEdges({
    edgeIds: links.map(({ id }) => id),
    bridge: {
      flushDraft: () => state,
      // The new graph is kept in the local variable for the result below, since an applier hands
      // its changes back rather than storing them.
      applyReferenceGraph(nodes, edges) {
        graph = { nodes, edges }
        return true
      },
    },
  })
  if (!isRemoved) return blockedActionResult(state, `${source}和${target}之间没有连线，本次没有修改。`, action)
  const { edges, nodes } = graph
  return applied(action, state, {
    edges,
    nodes,
    summary: `已断开${source}和${target}之间的连线。`,
    targetIds: [from!.id, to!.id],
  })
})

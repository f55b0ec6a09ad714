/*
 * Works out the edit that brings a scene from its present nodes and links to given new lists.
 * Nodes are compared with the base draft, while links, stacking, frames and selection are compared
 * with the base snapshot, so the two must describe the same state. Groups are refitted around
 * nodes whose visible frame changes, and the inverse is built along with the edit.
 */
import { unique } from '#shared/kit/values.ts'
import { applyAdaptiveAspectRatios } from '../../connections/reference-sync.ts'
import type { SceneSource } from '../../connections/removal-delta.ts'
import { equalFrames } from '../../layout/frames.ts'
import { refitGroupsForNodeFrames } from '../../layout/groups.ts'
import { visibleNodeFrame } from '../../layout/node-frames.ts'
import type { CanvasDraftEdge, CanvasDraftNode } from '../../types.ts'
import { runtimeEdgeFromDraft, runtimeNodeFromDraft } from '../adapter/from-draft.ts'
import { deltaIds, invertDelta } from '../commands.ts'
import { equalValues } from '../freeze.ts'
import { retargetSelection } from '../selection.ts'
import type { RuntimeEdge, RuntimeNode, SceneDelta, SceneSnapshot } from '../types.ts'
import type { Edit } from './committer.ts'

/**
 * Answers only nodes that are new or differ from the draft; a node absent from the new list is
 * passed over, not removed. One node that cannot be converted refuses the whole difference.
 */
function diffNodes(
  { draft, snapshot }: SceneSource,
  nodes: readonly CanvasDraftNode[],
): Map<string, RuntimeNode> | null {
  const before = new Map(draft.nodes.map((node) => [node.id, node]))
  const upserts = new Map<string, RuntimeNode>()
  for (const [index, draftNode] of nodes.entries()) {
    if (equalValues(draftNode, before.get(draftNode.id))) continue
    const node = runtimeNodeFromDraft(draftNode, index)
    if (!node) return null
    // A node already in the scene keeps its stacking position; only a new one takes its place in
    // the list.
    upserts.set(node.id, { ...node, zIndex: snapshot.nodesById.get(node.id)?.zIndex ?? index })
  }
  return upserts
}

/** A map can only add at its end, so every link from the first difference in order on is removed and added again. */
function replaceEdges(from: readonly RuntimeEdge[], to: readonly RuntimeEdge[]) {
  let common = 0
  // From a, b, c to a, c, b the common start is 1: b and c are removed, then c and b are added. If
  // the new list is shorter, its missing id ends the loop.
  while (common < from.length && from[common]!.id === to[common]?.id) common += 1
  // Within the common start, a link with changed data is upserted without being removed, which
  // keeps its place.
  const upserted = to.filter((edge, index) => index >= common || !equalValues(edge, from[index]))
  return {
    edgeRemovals: from.slice(common).map(({ id }) => id),
    edgeUpserts: new Map(upserted.map((edge) => [edge.id, edge])),
  }
}

/** The selection without the links that are not among these; undefined when it holds none. */
export function deselectRemovedEdges({ selection }: SceneSnapshot, edges: readonly RuntimeEdge[]) {
  const present = new Set(edges.map(({ id }) => id))
  const edgeIds = [...selection.edgeIds].filter((id) => present.has(id))
  return edgeIds.length < selection.edgeIds.size ? retargetSelection(selection, { ...selection, edgeIds }) : undefined
}

/**
 * A new node counts as changed. Changes that leave the visible frame alone do not trigger a refit
 * of groups.
 */
function changesVisibleFrame(snapshot: SceneSnapshot, node: RuntimeNode): boolean {
  const before = snapshot.nodesById.get(node.id)
  return !before || !equalFrames(visibleNodeFrame(before), visibleNodeFrame(node))
}

/** The edit that gives the scene these nodes and exactly these links, in this order. It removes no node. */
export function planReferenceGraph(
  base: SceneSource,
  nodes: readonly CanvasDraftNode[],
  edges: readonly CanvasDraftEdge[],
): Edit | null {
  const { snapshot } = base
  // Ratios are applied before comparing, so a node that they alter is part of the edit even if the
  // caller passed it unchanged.
  const nodeUpserts = diffNodes(base, applyAdaptiveAspectRatios({ ...base.draft, nodes, edges }).nodes)
  const [oldEdges, newEdges] = [[...snapshot.edgesById.values()], edges.map(runtimeEdgeFromDraft)]
  if (!nodeUpserts || !newEdges.every((edge) => edge !== null)) return null
  const reframed = new Map([...nodeUpserts].filter(([, node]) => changesVisibleFrame(snapshot, node)))
  const groupUpserts = refitGroupsForNodeFrames(snapshot, reframed)
  if (!groupUpserts) return null
  const others: SceneDelta = { nodeUpserts, groupUpserts, selection: deselectRemovedEdges(snapshot, newEdges) }
  // The map's order is the link order, so this can yield changes even when both lists hold the
  // same links.
  const edgeDelta = replaceEdges(oldEdges, newEdges)
  const changedIds = unique([...deltaIds(others), ...deltaIds(edgeDelta)])
  if (changedIds.length === 0) return null
  // The links' inverse comes from the same routine with the lists swapped, so undoing restores
  // their old order too.
  return {
    family: reframed.size > 0 ? 'scene' : 'content',
    changedIds,
    geometryChanged: reframed.size > 0,
    contentChanged: true,
    selectionChanged: others.selection !== undefined,
    delta: { ...others, ...edgeDelta },
    inverseDelta: { ...invertDelta(snapshot, others), ...replaceEdges(newEdges, oldEdges) },
  }
}

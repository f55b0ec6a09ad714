/*
 * Turns one capture of the canvas into plain data for the assistant. The binding holds revisions,
 * selection, viewport and digests, and the context adds an overview of the nodes and a descriptor
 * of the node capabilities. Everything is derived from the capture that is passed in, so the parts
 * describe the same moment. The digests are computed from values already normalised here, which
 * keeps them in step with the fields beside them.
 */
import {
  buildNodeCapabilityDescriptor,
  type RendererDescriptor,
} from '#shared/assistant/capabilities/renderer-descriptor.ts'
import { REVISIONS, type CanvasRevision } from '#shared/assistant/formats/creation-context.ts'
import { canvasScopeBindingDigest } from '#shared/assistant/formats/provider-canvas.ts'
import type { CanvasOverview, OverviewNode, SummaryEdge } from '#shared/assistant/formats/safe-canvas-summary.ts'
import {
  canvasNodeAliases,
  KIND_LABELS,
  linksOf,
  resultAssetsOf,
  statusLabelOf,
  SUCCEEDED,
  summaryKindOf,
  typeLabelOf,
} from '#shared/assistant/nodes/node-outline.ts'
import { isUsableFrame } from '#shared/canvas/layout/frames.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import type { CanvasDraftNode, DraftViewport } from '#shared/canvas/types.ts'
import { compareTexts, finiteOr, isFiniteNumber, pickMembers, unique, withoutAbsent } from '#shared/kit/values.ts'
import type { AssistantCanvasCapture, CanvasBinding, SelectedNodeFrame } from '../types.ts'
import { buildCreationContext, preservedSceneDigest } from './creation-context.ts'
import { buildSelectedLayoutContext } from './selected-layout-context.ts'

/**
 * Limits only the listed nodes: nodeCount, edgeCount and typeCounts still cover the whole draft.
 */
const MAX_OVERVIEW_NODES = 32

/**
 * Follows the order of the draft's nodes, not the order in which they were selected. A selected id
 * without a runtime node is left out.
 */
function selectedNodeFrames(
  { draft, runtime }: AssistantCanvasCapture,
  selected: ReadonlySet<string>,
): SelectedNodeFrame[] {
  // A node counts as locked when at least one locked group lists it.
  const lockedIds = new Set(draft.groups.flatMap(({ locked, nodeIds }) => (locked ? nodeIds : [])))
  return draft.nodes.flatMap(({ id, type }) => {
    const node = selected.has(id) ? runtime.nodesById.get(id) : undefined
    if (!node) return []
    const [frame, visible] = [node.frame, visibleNodeFrame(node)]
    // Both frames must be usable, since the result carries numbers from each; a node that fails
    // here stays in selectedNodeIds but has no entry in nodes.
    if (!isFiniteNumber(frame.x) || !isFiniteNumber(frame.y) || !isUsableFrame(visible)) return []
    const { height, width, x, y } = visible
    // Here x, y and the size come from the visible frame, while logicalX and logicalY come from
    // the node's own frame. The two places may differ.
    return [{ id, type, x, y, width, height, logicalX: frame.x, logicalY: frame.y, locked: lockedIds.has(id) }]
  })
}

function edgesAmong({ draft }: AssistantCanvasCapture, selected: ReadonlySet<string>): SummaryEdge[] {
  // With fewer than two selected nodes the list is empty, even if a single selected node has an
  // edge to itself.
  if (selected.size < 2) return []
  return draft.edges
    .filter(({ source, target }) => selected.has(source) && selected.has(target))
    .map(({ id, source, sourceHandle, target, targetHandle, type }) => ({
      id,
      source,
      sourceHandle: sourceHandle || null,
      target,
      targetHandle: targetHandle || null,
      type,
    }))
}

/**
 * A missing or non-finite offset becomes 0. A scale of 0 or a non-finite one becomes 1, so the
 * scale is never zero.
 */
const viewportOf = ({ scale, x, y }: DraftViewport): DraftViewport => ({
  x: finiteOr(x, 0),
  y: finiteOr(y, 0),
  scale: finiteOr(scale, 0) || 1,
})

/** The picture of a canvas that every change of the assistant is planned against, and must still match when it runs. */
export function buildCanvasBinding(capture: AssistantCanvasCapture, withPreservedScene = false): CanvasBinding {
  const { draft, geometry, mediaBundle, projection, scope, workflowScopeKey } = capture
  const { selection } = projection
  // The selection is spread last, so its value wins if both objects hold a revision of the same
  // name.
  const revisions: CanvasRevision = pickMembers({ ...projection, ...selection }, REVISIONS)
  // A blank kind counts as idle. This decides more than a label, because a creation context is
  // built only for an idle canvas.
  const interactionKind = projection.interactionKind.trim() || 'idle'
  const selectedNodeIds = unique(selection.nodeIds)
  const selectedEdgeIds = unique(selection.edgeIds)
  const selectedGroupIds = unique(selection.groupIds)
  const selected = new Set(selectedNodeIds)
  const nodes = selectedNodeFrames(capture, selected)
  const visibleEdges = edgesAmong(capture, selected)
  const viewport = viewportOf(draft.viewport)
  const scopeDigest = canvasScopeBindingDigest(scope)
  const { snapshot } = mediaBundle
  // Shared by the creation context and the layout context, so both digests rest on the same scope
  // and revisions.
  const picture = { interactionKind, scopeDigest, revisions }
  const selectedIds = { selectedNodeIds, selectedEdgeIds, selectedGroupIds }
  // Absent members are dropped instead of being kept as undefined: creationContext while the user
  // is in a gesture, and preservedSceneDigest unless it was asked for.
  return withoutAbsent<CanvasBinding>({
    status: 'current',
    ...revisions,
    interactionKind,
    ...selectedIds,
    nodes,
    visibleEdges,
    viewport,
    scopeDigest,
    workflowScopeKey,
    creationContext: buildCreationContext({
      ...picture,
      workflowScopeKey,
      viewport,
      geometry,
      draft,
      selection,
      nodeConfigurationSnapshotDigest: snapshot.snapshotDigest,
    }),
    contextDigest: buildSelectedLayoutContext({ ...picture, ...selectedIds, nodes, visibleEdges }).contextDigest,
    nodeConfigurationCapabilities: snapshot,
    preservedSceneDigest: withPreservedScene ? preservedSceneDigest(draft, selection) : undefined,
  })
}

export interface AssistantCanvasContext extends CanvasBinding {
  readonly canvasOverview: CanvasOverview
  readonly nodeCapabilityDescriptorV1: RendererDescriptor
}

/** The selected nodes first, then those that have a result. */
function rankedNodes(nodes: readonly CanvasDraftNode[], selected: ReadonlySet<string>): readonly CanvasDraftNode[] {
  // The weights 4, 2 and 1 make the selection outrank everything else. A selected node without a
  // result has 4, an unselected one that succeeded has 2 + 1 = 3, and a selected one that
  // succeeded has 7.
  const ranked = nodes.map((node) => {
    const hasResult = resultAssetsOf(node).length > 0
    const isSuccess = hasResult && statusLabelOf(node) === SUCCEEDED
    return { node, rank: (selected.has(node.id) ? 4 : 0) + (hasResult ? 2 : 0) + (isSuccess ? 1 : 0) }
  })
  // Sorting works on the new array from map, so the draft's list keeps its order. Equal ranks are
  // ordered by id, which makes the cut at the limit repeatable.
  return ranked
    .sort((a, b) => b.rank - a.rank || compareTexts(a.node.id, b.node.id))
    .slice(0, MAX_OVERVIEW_NODES)
    .map(({ node }) => node)
}

function buildOverview({ draft, projection }: AssistantCanvasCapture): CanvasOverview {
  const selected = new Set(projection.selection.nodeIds)
  // Aliases are worked out over all nodes before the cut, so a listed node's alias does not depend
  // on which others are listed.
  const aliases = canvasNodeAliases(draft.nodes)
  const links = linksOf(draft)
  const counts = new Map<string, number>()
  for (const type of draft.nodes.map(typeLabelOf)) counts.set(type, (counts.get(type) ?? 0) + 1)
  return {
    nodeCount: draft.nodes.length,
    edgeCount: draft.edges.length,
    truncated: draft.nodes.length > MAX_OVERVIEW_NODES,
    typeCounts: [...counts]
      .map(([type, count]) => ({ count, type }))
      .sort((a, b) => compareTexts(a.type, b.type, 'zh-CN')),
    nodes: rankedNodes(draft.nodes, selected).map((node): OverviewNode => {
      const alias = aliases.get(node.id) ?? KIND_LABELS.node
      const [status, typeLabel] = [statusLabelOf(node), typeLabelOf(node)]
      // The alias also serves as the display name; nodeRef carries the real id by which a node can
      // be asked for.
      return {
        alias,
        displayName: alias,
        contentSignal: `${typeLabel}；状态=${status}${resultAssetsOf(node).length > 0 ? '；产物=有' : ''}`,
        downstreamCount: links.down.get(node.id)?.length ?? 0,
        upstreamCount: links.up.get(node.id)?.length ?? 0,
        kind: summaryKindOf(node),
        nodeRef: node.id,
        selected: selected.has(node.id),
        status,
        typeLabel,
      }
    }),
  }
}

export function buildAssistantCanvasContext(
  capture: AssistantCanvasCapture,
  withPreservedScene = false,
): AssistantCanvasContext {
  return {
    ...buildCanvasBinding(capture, withPreservedScene),
    canvasOverview: buildOverview(capture),
    nodeCapabilityDescriptorV1: buildNodeCapabilityDescriptor(capture.draft, { mediaBundle: capture.mediaBundle }),
  }
}

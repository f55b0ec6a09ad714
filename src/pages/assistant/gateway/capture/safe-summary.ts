/*
 * Turns a canvas binding into the frozen summary that a model is given, and keeps its JSON near a
 * byte budget. The lists that may shrink are gathered apart from the binding; a summary is
 * composed from both, measured, and composed again with one entry less until it fits. A compact
 * form of the capability descriptor, where there is one, is tried before any entry is given up.
 * The digest and the truncation mark are worked out anew each time, so they describe the lists
 * actually sent.
 */
import { utf8Length } from '#primitives'
import { NODE_CAPABILITY_READ_PROTOCOL } from '#shared/assistant/capabilities/capability-view.ts'
import { compactDescriptor, type RendererDescriptor } from '#shared/assistant/capabilities/renderer-descriptor.ts'
import { NODE_CAPABILITY_TRANSPORT_V2 } from '#shared/assistant/capabilities/transport.ts'
import { REVISIONS, SELECTED_LAYOUT_CONTEXT_SCHEMA } from '#shared/assistant/formats/creation-context.ts'
import {
  SAFE_CANVAS_SUMMARY_SCHEMA,
  type CanvasOverview,
  type SafeCanvasSummary,
  type SummaryEdge,
  type SummaryNode,
} from '#shared/assistant/formats/safe-canvas-summary.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { pickMembers, withoutAbsent } from '#shared/kit/values.ts'
import type { CanvasBinding } from '../types.ts'
import { sortedEdges, sortedIds } from './selected-layout-context.ts'

// What a model may know of a canvas. A summary that would be too large loses its least important entries.

const MAX_NODE_REFS = 64
const MAX_OTHER_REFS = 8
const MAX_EDGES = 64
const MAX_TYPE_COUNTS = 16
/** The main process takes 128 KiB, and may mask a text with a longer one. */
const MAX_BYTES = 120 * 1024

type SummarySource = CanvasBinding & {
  readonly canvasOverview?: CanvasOverview
  readonly nodeCapabilityDescriptorV1?: RendererDescriptor
}

/**
 * The parts that shrinking may touch. Everything else in a summary comes straight from the binding
 * and costs the same on each pass.
 */
interface Listed {
  readonly nodeRefs: readonly string[]
  readonly edges: readonly SummaryEdge[]
  readonly nodes: readonly SummaryNode[]
  readonly overviewNodes: CanvasOverview['nodes']
  readonly typeCounts: CanvasOverview['typeCounts']
}

/** As the main process reads an id of a summary. */
const isSafeId = (id: string) =>
  id !== '' && id === id.trim() && id.length <= 128 && !/[/\\\u0000-\u001f\u007f]/.test(id)
/**
 * Cuts before it sorts: the first ids in the given order survive and are then put in order. The
 * selected nodes below are sorted first and cut afterwards.
 */
const refsOf = (ids: readonly string[], limit: number) => sortedIds(ids.filter(isSafeId).slice(0, limit))

/**
 * One deeply frozen object shared by all callers, so nobody can alter what the next one gets.
 */
const WITHOUT_CANVAS: SafeCanvasSummary = deepFreeze({
  schema: SAFE_CANVAS_SUMMARY_SCHEMA,
  selectedNodeCount: 0,
  selectedNodeRefs: [],
  summary: '当前画布选择状态不可用。',
})

/**
 * An overview with no nodes gives only the sentence for an empty canvas and leaves the selection
 * out. Without an overview, only the selection is described.
 */
function describe(selectedCount: number, overview: CanvasOverview | undefined): string {
  const selection = selectedCount > 0 ? `当前选中 ${selectedCount} 个节点。` : '当前没有选中节点。'
  if (!overview) return selection
  const { edgeCount, nodeCount } = overview
  return nodeCount > 0 ? `当前画布共 ${nodeCount} 个节点、${edgeCount} 条连线；${selection}` : '当前画布为空。'
}

/**
 * Needs both the descriptor and the creation context, or adds nothing. The media configuration is
 * left out and its snapshot digest sent instead, in the descriptor and again in the binding beside
 * it.
 */
function transportOf({ creationContext, nodeCapabilityDescriptorV1, scopeDigest, ...binding }: SummarySource) {
  if (!nodeCapabilityDescriptorV1 || !creationContext) return {}
  const { mediaConfiguration, ...descriptor } = nodeCapabilityDescriptorV1
  const { snapshotDigest } = mediaConfiguration
  return {
    nodeCapabilityDescriptorProtocol: NODE_CAPABILITY_TRANSPORT_V2,
    nodeCapabilityDescriptorBindingV2: {
      scopeDigest,
      ...pickMembers(binding, REVISIONS),
      nodeConfigurationSnapshotDigest: snapshotDigest,
    },
    nodeCapabilityDescriptorV1: { ...descriptor, mediaSnapshotDigest: snapshotDigest },
  }
}

function compose(
  binding: SummarySource,
  { edges, nodeRefs, nodes, overviewNodes, typeCounts }: Listed,
): SafeCanvasSummary {
  const { canvasOverview, creationContext, interactionKind, scopeDigest, selectedNodeIds, viewport } = binding
  // The edge and group counts are taken from these filtered and capped lists, so 12 selected edges
  // are reported as 8. The node count uses the full selection.
  const selectedEdgeRefs = refsOf(binding.selectedEdgeIds, MAX_OTHER_REFS)
  const selectedGroupRefs = refsOf(binding.selectedGroupIds, MAX_OTHER_REFS)
  const revisions = pickMembers(binding, REVISIONS)
  // Hashed below into contextDigest. It holds the same shortened lists as the summary itself;
  // feeding it the full ones would give a digest that the receiver could not reproduce from what
  // it was sent.
  const context = {
    schema: SELECTED_LAYOUT_CONTEXT_SCHEMA,
    scopeDigest,
    interactionKind,
    revisions,
    selectedEdgeRefs,
    selectedGroupRefs,
    selectedNodeRefs: nodeRefs,
    nodes,
    visibleEdges: edges,
  }
  return withoutAbsent<SafeCanvasSummary>({
    schema: SAFE_CANVAS_SUMMARY_SCHEMA,
    scopeDigest,
    interactionKind,
    ...revisions,
    selectedNodeCount: selectedNodeIds.length,
    selectedNodeRefs: nodeRefs,
    selectedEdgeCount: selectedEdgeRefs.length,
    selectedEdgeRefs,
    selectedGroupCount: selectedGroupRefs.length,
    selectedGroupRefs,
    nodes,
    visibleEdges: edges,
    viewport,
    contextDigest: digest(SELECTED_LAYOUT_CONTEXT_SCHEMA, context),
    creationContext,
    nodeCapabilityReadProtocol: NODE_CAPABILITY_READ_PROTOCOL,
    nodeConfigurationCapabilities: binding.nodeConfigurationCapabilities,
    ...transportOf(binding),
    canvasOverview: canvasOverview && {
      ...canvasOverview,
      nodes: overviewNodes,
      typeCounts,
      truncated: canvasOverview.truncated || overviewNodes.length < canvasOverview.nodes.length,
    },
    summary: describe(selectedNodeIds.length, canvasOverview),
  })
}

/** One entry less, the least important first; null when nothing more can go. */
function shortened(listed: Listed): Listed | null {
  // Gives up overview nodes, then edges, then node frames, then type counts, and the selected ids
  // last. The lists are cut from their end, and one type count is kept. With 2 overview nodes and
  // 5 edges, the third call is the first to drop an edge.
  const { edges, nodeRefs, nodes, overviewNodes, typeCounts } = listed
  if (overviewNodes.length > 0) return { ...listed, overviewNodes: overviewNodes.slice(0, -1) }
  if (edges.length > 0) return { ...listed, edges: edges.slice(0, -1) }
  if (nodes.length > 0) return { ...listed, nodes: nodes.slice(0, -1) }
  if (typeCounts.length > 1) return { ...listed, typeCounts: typeCounts.slice(0, -1) }
  return nodeRefs.length > 0 ? { ...listed, nodeRefs: nodeRefs.slice(0, -1) } : null
}

/**
 * Measured in UTF-8 bytes rather than string length, as a Chinese character takes three bytes but
 * counts as one in a string.
 */
const fits = (summary: SafeCanvasSummary) => utf8Length(JSON.stringify(summary)) <= MAX_BYTES

export function buildSafeCanvasSummary(binding: SummarySource | null): SafeCanvasSummary {
  if (!binding) return WITHOUT_CANVAS
  // Sorting before the cut makes the choice independent of the order of selection: the same 70
  // nodes always yield the same 64 refs.
  const nodeRefs = sortedIds(binding.selectedNodeIds.filter(isSafeId)).slice(0, MAX_NODE_REFS)
  const framesById = new Map(binding.nodes.map((node) => [node.id, node]))
  const edges = binding.visibleEdges.filter(({ id, source, target }) => [id, source, target].every(isSafeId))
  const { nodeCapabilityDescriptorV1: descriptor } = binding
  // Exists only if the descriptor carries media defaults; otherwise the loop goes straight from a
  // full summary that is too large to dropping an entry.
  const reduced = descriptor?.mediaSpecDefaultsV1
    ? { ...binding, nodeCapabilityDescriptorV1: compactDescriptor(descriptor) }
    : undefined
  let listed: Listed | null = {
    nodeRefs,
    nodes: nodeRefs.flatMap((nodeRef) => {
      // A selected id without a frame is skipped here but stays in nodeRefs, so the two lists may
      // differ in length.
      const node = framesById.get(nodeRef)
      return node ? [{ nodeRef, ...pickMembers(node, ['type', 'locked', 'x', 'y', 'width', 'height']) }] : []
    }),
    edges: sortedEdges(edges).slice(0, MAX_EDGES),
    overviewNodes: binding.canvasOverview?.nodes ?? [],
    typeCounts: binding.canvasOverview?.typeCounts.slice(0, MAX_TYPE_COUNTS) ?? [],
  }
  // Ends because each round removes one entry from finite lists. When nothing more can go, the
  // last composed form is returned whatever its size, so MAX_BYTES is a target and not a
  // guarantee.
  for (;;) {
    const summary = compose(binding, listed)
    if (fits(summary)) return deepFreeze(summary)
    const smaller = reduced && compose(reduced, listed)
    if (smaller && fits(smaller)) return deepFreeze(smaller)
    const next = shortened(listed)
    if (!next) return deepFreeze(smaller ?? summary)
    listed = next
  }
}

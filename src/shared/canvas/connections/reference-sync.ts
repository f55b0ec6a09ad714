/*
 * Rewrites what is derived from links in a canvas draft: the seeded prompts of generation nodes
 * and the adaptive ratios of picture nodes. Changes flow through patchDraftNodeData, which keeps a
 * node's identity when its data stays equal, so callers detect change with a plain identity test.
 * Prompts are synced against the edges that remain, and ratios are then computed from the synced
 * draft. Removing links runs both steps and hands nodes and edges to the bridge in one call.
 */
import { referenceModePatch } from '#shared/models/midjourney/image-controls.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { NODE_TYPES } from '../constants.ts'
import { reconcileReferencePromptSeeds } from '../resources/prompt-seeds.ts'
import { parseAspectRatio } from '../nodes/aspect-ratio.ts'
import { isGenerationNode, isPictureNode } from '../nodes/node-types.ts'
import { referencePreviewAspectRatio } from '../resources/reference-items.ts'
import { equalValues } from '../scene/freeze.ts'
import type { CanvasDraftEdge, CanvasDraftGroup, CanvasDraftNode } from '../types.ts'
import {
  hasCommonHandles,
  indexGraph,
  isAudioReferenceSource,
  isImageReferenceSource,
  type DraftGraph,
  type GraphIndex,
} from './reference-graph.ts'

// What a generation node's data owes to its references. Each rule answers what it was given when nothing changes.

type Nodes = readonly CanvasDraftNode[]

/**
 * Equality is judged on the data after the patch, so a patch that repeats stored values gives back
 * the same node object. The comparisons by identity in mapNodes and in the removal planning depend
 * on that.
 */
export function patchDraftNodeData(node: CanvasDraftNode, patch: object): CanvasDraftNode {
  const data = withoutAbsent({ ...node.data, ...patch })
  return equalValues(data, node.data) ? node : (Object.freeze({ ...node, data }) as CanvasDraftNode)
}

/**
 * Gives back the original array when each node came back as the same object. Without this,
 * keepSingleAudioReference would see a new list on each run and could not return its draft
 * untouched.
 */
function mapNodes(nodes: Nodes, change: (node: CanvasDraftNode) => CanvasDraftNode): Nodes {
  const changed = nodes.map(change)
  return changed.every((node, index) => node === nodes[index]) ? nodes : changed
}

function reseedPrompt(node: CanvasDraftNode, graph: GraphIndex): CanvasDraftNode {
  if (!isGenerationNode(node)) return node
  const items = graph.referenceItems(graph.linksInto(node.id))
  const seeding = reconcileReferencePromptSeeds(node.data.prompt, items, node.data.referencePromptSeededText)
  const imageCount = items.filter(({ kind }) => kind === 'image').length
  // Image nodes alone get a reference mode patch, worked out from the number of image items among
  // the references.
  const patch = node.type === NODE_TYPES.image ? referenceModePatch(node.data, imageCount) : {}
  // Both results must be empty of changes to skip the patch, since a new image count can alter the
  // mode while the prompt stays the same.
  if (!seeding.changed && Object.keys(patch).length === 0) return node
  return patchDraftNodeData(node, {
    ...patch,
    prompt: seeding.prompt,
    referencePromptSeededText: seeding.referencePromptSeededText,
  })
}

export function syncReferencePrompts(targetNodeIds: Iterable<string>, graph: DraftGraph): Nodes {
  const targets = new Set(targetNodeIds)
  if (targets.size === 0) return graph.nodes
  // The index is built once and shared by all targets; an empty target set returns before paying
  // for it.
  const index = indexGraph(graph)
  return mapNodes(graph.nodes, (node) => (targets.has(node.id) ? reseedPrompt(node, index) : node))
}

export function syncReferencePrompt(
  targetNodeId: string,
  nodes: Nodes,
  edges: readonly CanvasDraftEdge[],
  groups?: readonly CanvasDraftGroup[],
): Nodes {
  return syncReferencePrompts([targetNodeId], { nodes, edges, groups })
}

/** Of the links into an audio node only the first audio reference stays. */
export function keepSingleAudioReference<Draft extends DraftGraph>(draft: Draft): Draft {
  const audioIds = new Set(draft.nodes.filter(({ type }) => type === NODE_TYPES.audio).map(({ id }) => id))
  const audioSourceIds = new Set(draft.nodes.filter(isAudioReferenceSource).map(({ id }) => id))
  // Audio nodes that still wait for their one reference. Set.delete answers true for the first
  // removal of an id and false afterwards, which lets the filter below keep one link for each
  // target.
  const unfed = new Set(audioIds)
  const isReference = (edge: CanvasDraftEdge) =>
    hasCommonHandles(edge) && edge.source !== edge.target && audioSourceIds.has(edge.source)
  // Edge order decides which link wins. The reference test must come before the delete, or a link
  // that is no reference would use up the place and the real one after it would be dropped. Links
  // into other nodes pass unchanged.
  const edges = draft.edges.filter(
    (edge) => !audioIds.has(edge.target) || (isReference(edge) && unfed.delete(edge.target)),
  )
  const nodes = syncReferencePrompts(audioIds, { ...draft, edges })
  return nodes === draft.nodes && edges.length === draft.edges.length ? draft : { ...draft, edges, nodes }
}

/** Divisible by the sides of all common ratios, so those come out exactly. */
const RATIO_BASE = 720
const greatestCommonDivisor = (a: number, b: number): number => (b === 0 ? a : greatestCommonDivisor(b, a % b))

/**
 * Turns a number into a reduced ratio: 16/9 gives a width of 1280, the divisor with 720 is 80, and
 * the text is 16:9. A ratio of 0 gives a width of 0 and therefore no text.
 */
function ratioText(ratio: number): string | undefined {
  const width = Math.round(ratio * RATIO_BASE)
  const divisor = greatestCommonDivisor(width, RATIO_BASE)
  return width > 0 ? `${width / divisor}:${RATIO_BASE / divisor}` : undefined
}

function firstImageReferenceRatio(nodeId: string, graph: GraphIndex): number {
  // A link's source can stand for several nodes, so each is expanded in link order. The node
  // itself is filtered out next, as an expanded source may contain it.
  const sourceIds = graph.referenceLinksInto(nodeId).flatMap(({ source }) => graph.expand([source]) ?? [])
  const images = sourceIds
    .filter((id) => id !== nodeId)
    .map(graph.node)
    .filter(isImageReferenceSource)
  // Images whose preview has no positive ratio are passed over, and 0 means that none was found.
  return images.map((node) => referencePreviewAspectRatio(node!, 'image')).find((ratio) => ratio > 0) ?? 0
}

/** An image or video node whose `aspectRatio` names no ratio takes that of its first image reference. */
export function diffAdaptiveAspectRatios(
  draft: DraftGraph,
): Map<string, { readonly adaptiveVisualAspectRatio?: string }> {
  const changes = new Map<string, { adaptiveVisualAspectRatio?: string }>()
  let graph: GraphIndex | undefined
  for (const { id, data } of draft.nodes.filter(isPictureNode)) {
    // A ratio named by the node leaves nothing wanted, which clears an adaptive value left from
    // before. The graph is indexed on the first node that needs it and reused for the rest.
    const wanted = parseAspectRatio(data.aspectRatio)
      ? undefined
      : ratioText(firstImageReferenceRatio(id, (graph ??= indexGraph(draft))))
    // The stored value goes through the same reduction before comparing, so a stored 32:18 equals
    // a wanted 16:9 and causes no change.
    if (wanted !== ratioText(parseAspectRatio(data.adaptiveVisualAspectRatio)))
      changes.set(id, { adaptiveVisualAspectRatio: wanted })
  }
  return changes
}

export function applyAdaptiveAspectRatios<Draft extends DraftGraph>(draft: Draft): Draft {
  const changes = diffAdaptiveAspectRatios(draft)
  if (changes.size === 0) return draft
  return {
    ...draft,
    nodes: draft.nodes.map((node) => (changes.has(node.id) ? patchDraftNodeData(node, changes.get(node.id)!) : node)),
  }
}

export interface ReferenceEdgeRemoval {
  readonly edgeIds: Iterable<string>
  readonly bridge: {
    readonly flushDraft: () => DraftGraph
    readonly applyReferenceGraph: (nodes: Nodes, edges: readonly CanvasDraftEdge[]) => boolean
  }
  /** Gets the removed links, then their targets, then their sources. */
  readonly onSceneChange?: (changedIds: readonly string[]) => void
}

export function removeReferenceEdges({ edgeIds, bridge, onSceneChange }: ReferenceEdgeRemoval): boolean {
  const ids = new Set([...edgeIds].filter(Boolean))
  if (ids.size === 0) return false
  const draft = bridge.flushDraft()
  const removed = draft.edges.filter(({ id }) => ids.has(id))
  if (removed.length === 0) return false
  // Prompts and ratios must both see the draft without these links, or the removed references
  // would still count.
  const remaining = { ...draft, edges: draft.edges.filter(({ id }) => !ids.has(id)) }
  const targetIds = removed.map(({ target }) => target)
  const { nodes, edges } = applyAdaptiveAspectRatios({
    ...remaining,
    nodes: syncReferencePrompts(targetIds, remaining),
  })
  // Listeners hear of the removal only after the bridge has accepted the graph. Removing e1 from a
  // to c and e2 from b to c reports e1, e2, c, c, a, b, so a shared end appears more than once.
  if (!bridge.applyReferenceGraph(nodes, edges)) return false
  onSceneChange?.([...removed.map(({ id }) => id), ...targetIds, ...removed.map(({ source }) => source)])
  return true
}

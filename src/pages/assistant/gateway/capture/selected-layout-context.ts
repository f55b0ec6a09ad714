/*
 * Describes a selection in one fixed order and puts a digest on it, so that a later step can tell
 * whether a layout was planned for this very state. Ids and edges are sorted before hashing, which
 * makes the digest independent of the order in which the canvas lists them. The sorting helpers
 * are also used by the safe summary, whose own digest depends on the same order.
 */
import { SELECTED_LAYOUT_CONTEXT_SCHEMA, type CanvasRevision } from '#shared/assistant/formats/creation-context.ts'
import type { SummaryEdge, SummaryNode } from '#shared/assistant/formats/safe-canvas-summary.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { compareTexts } from '#shared/kit/values.ts'
import type { SelectedNodeFrame } from '../types.ts'

/**
 * Sorts a copy, since sort works in place and the input is read-only.
 */
export const sortedIds = (ids: readonly string[]): readonly string[] => [...ids].sort((a, b) => compareTexts(a, b))

/** The main process sorts them alike before it works out the digest again. */
export const sortedEdges = (edges: readonly SummaryEdge[]): readonly SummaryEdge[] =>
  edges
    .map(({ id, source, sourceHandle, target, targetHandle, type }) => {
      // Only these six members are kept, so anything extra on an edge reaches neither the order
      // nor the digest. The text is made once per edge instead of at each comparison.
      const edge = { id, source, sourceHandle, target, targetHandle, type }
      return { edge, text: canonicalJson(edge) }
    })
    .sort((a, b) => compareTexts(a.text, b.text))
    .map(({ edge }) => edge)

export interface SelectedLayoutInput {
  readonly scopeDigest: string
  readonly interactionKind: string
  readonly revisions: CanvasRevision
  readonly selectedNodeIds: readonly string[]
  readonly selectedEdgeIds: readonly string[]
  readonly selectedGroupIds: readonly string[]
  readonly nodes: readonly SelectedNodeFrame[]
  readonly visibleEdges: readonly SummaryEdge[]
}

/** The picture of the selection against which its layout is planned. */
export function buildSelectedLayoutContext(input: SelectedLayoutInput) {
  const { interactionKind, nodes, revisions, scopeDigest } = input
  // Picked one by one, so that a further member on the given revisions cannot change the digest.
  const { contentRevision, geometryRevision, sceneRevision, selectionRevision } = revisions
  const selectedNodeRefs = sortedIds(input.selectedNodeIds)
  const framesById = new Map(nodes.map((node) => [node.id, node]))
  const context = {
    schema: SELECTED_LAYOUT_CONTEXT_SCHEMA,
    scopeDigest,
    interactionKind,
    revisions: { contentRevision, geometryRevision, sceneRevision, selectionRevision },
    selectedNodeRefs,
    selectedEdgeRefs: sortedIds(input.selectedEdgeIds),
    selectedGroupRefs: sortedIds(input.selectedGroupIds),
    nodes: selectedNodeRefs.flatMap((nodeRef): SummaryNode[] => {
      // A selected node without a frame is left out of nodes but stays in selectedNodeRefs.
      const node = framesById.get(nodeRef)
      if (!node) return []
      const { height, locked, type, width, x, y } = node
      return [{ nodeRef, type, x, y, width, height, locked }]
    }),
    visibleEdges: sortedEdges(input.visibleEdges),
  }
  // The digest covers the context without itself. The freeze is shallow.
  return Object.freeze({ ...context, contextDigest: digest(SELECTED_LAYOUT_CONTEXT_SCHEMA, context) })
}

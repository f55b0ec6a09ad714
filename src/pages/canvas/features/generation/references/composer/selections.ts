/*
 * Translates between picked references and the sources of a target node, returning new arrays and
 * leaving the draft as it was. Picks become source ids in resolveReferenceSelections, which
 * creates nodes for favourites that are not on the canvas and has placeBesideTarget lay them out.
 * In the other direction, existing edges are read back as selections. orderReferenceEdges works on
 * edges that already exist and creates none.
 */
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import type { DraftGraph } from '#shared/canvas/connections/reference-graph.ts'
import { framesIntersect } from '#shared/canvas/layout/frames.ts'
import { defaultNodeFrames } from '#shared/canvas/nodes/size-policies.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import { materialNodeOf } from '#shared/canvas/resources/resource-nodes.ts'
import type { CanvasDraftEdge, CanvasDraftNode, Frame } from '#shared/canvas/types.ts'
import { unique } from '#shared/kit/values.ts'
import { selectionKey, type ReferenceSelection } from '../reference-views.ts'

const IMPORT_GAP = { x: 120, y: 64 }

/**
 * A node without a style is measured with the default media size; a style that is present is used
 * as it is, not merged with the default.
 */
const frameOf = ({ position, style = defaultNodeFrames.media }: CanvasDraftNode): Frame => ({ ...position, ...style })

/** Imported materials go into a column to the left of the target, below whatever stands there already. */
export function placeBesideTarget(
  imported: readonly CanvasDraftNode[],
  target: CanvasDraftNode,
  others: readonly CanvasDraftNode[],
): CanvasDraftNode[] {
  // The map creates a fresh array, so the sort and push below do not disturb the caller's list.
  const taken = imported.length > 0 ? others.map(frameOf) : []
  return imported.map((node) => {
    const { width, height } = frameOf(node)
    const frame = { x: target.position.x - IMPORT_GAP.x - width, y: target.position.y, width, height }
    // Going from top to bottom lets a frame pushed below one obstacle still meet the next one.
    // With the target at y 0 and an obstacle in the column from 0 to 200, the first import lands
    // at 264. If it is 100 high, the second moves on to 428.
    for (const other of taken.sort((a, b) => a.y - b.y))
      if (framesIntersect(frame, other)) frame.y = other.y + other.height + IMPORT_GAP.y
    taken.push(frame)
    return { ...node, position: { x: frame.x, y: frame.y } }
  })
}

export const sourcesLinkedTo = (edges: readonly CanvasDraftEdge[], targetId: string): string[] =>
  unique(edges.filter(({ target }) => target === targetId).map(({ source }) => source))

export function collectSelectedReferenceSelections(
  edges: readonly CanvasDraftEdge[],
  groupIds: ReadonlySet<string>,
  nodeIds: ReadonlySet<string>,
  targetId: string,
): ReferenceSelection[] {
  // The order follows the edges, and a linked source found in neither set is left out.
  return sourcesLinkedTo(edges, targetId).flatMap((id): ReferenceSelection[] => {
    if (groupIds.has(id)) return [{ source: 'group', groupId: id }]
    return nodeIds.has(id) ? [{ source: 'canvas', nodeId: id }] : []
  })
}

export interface ResolvedSelections {
  readonly importedNodes: readonly CanvasDraftNode[]
  readonly sourceIds: readonly string[]
}

/** Nothing when any one selection does not hold. */
export function resolveReferenceSelections(
  favorites: readonly CanvasResourceItem[],
  draft: DraftGraph,
  target: CanvasDraftNode,
  selections: readonly ReferenceSelection[],
): ResolvedSelections | undefined {
  const importedNodes: CanvasDraftNode[] = []
  const isOnCanvas = (nodeId: string | undefined) => draft.nodes.some(({ id }) => id === nodeId)

  function sourceOfFavorite(itemId: string): string | undefined {
    const item = favorites.find(({ id }) => id === itemId)
    if (!item || item.sourceNodeId === target.id) return undefined
    // A favourite whose own node is still on the canvas resolves to that node, so no copy is
    // imported.
    if (isOnCanvas(item.sourceNodeId)) return item.sourceNodeId
    const asset = item.primaryAsset
    if (!asset?.path || !isMediaKind(asset.type)) return undefined
    // Several imports can fall in the same millisecond, so the growing count keeps their ids
    // apart: with 10 nodes in the draft the first two end in 10 and 11.
    const id = `v2-artifact-material-${Date.now()}-${draft.nodes.length + importedNodes.length}`
    importedNodes.push(materialNodeOf(asset, asset.type, id, target.position))
    return id
  }

  function sourceOf(selection: ReferenceSelection): string | undefined {
    if (selection.source === 'favorite') return sourceOfFavorite(selection.itemId)
    if (selection.source === 'canvas')
      return selection.nodeId !== target.id && isOnCanvas(selection.nodeId) ? selection.nodeId : undefined
    // A group that contains the target cannot be its source.
    return draft.groups?.find(({ id, nodeIds }) => id === selection.groupId && !nodeIds.includes(target.id))?.id
  }

  // Repeated picks collapse before they are resolved; otherwise the same favourite would be
  // imported twice.
  const distinct = new Map(selections.map((selection) => [selectionKey(selection), selection]))
  const sourceIds = [...distinct.values()].map(sourceOf)
  // Ids are made unique once more because a favourite and a canvas pick can resolve to the same
  // node.
  return sourceIds.every((id) => id !== undefined)
    ? { importedNodes: placeBesideTarget(importedNodes, target, draft.nodes), sourceIds: unique(sourceIds) }
    : undefined
}

/** Rewrites the target's manageable links slot by slot; every other link keeps its place. */
export function orderReferenceEdges(
  edges: readonly CanvasDraftEdge[],
  targetId: string,
  manageableIds: ReadonlySet<string>,
  orderedSourceIds: readonly string[],
): CanvasDraftEdge[] {
  const isManaged = ({ source, target }: CanvasDraftEdge) => target === targetId && manageableIds.has(source)
  const managed = edges.filter(isManaged)
  const waiting = orderedSourceIds.flatMap((id) => managed.find(({ source }) => source === id) ?? [])
  // With edges A, X, B, where X is not managed, the order B, A gives B, X, A. The order B alone
  // gives B, X, so a managed edge missing from the order is removed. The slots are filled first,
  // and only edges still waiting after that are appended.
  return [...edges.flatMap((edge) => (isManaged(edge) ? (waiting.shift() ?? []) : edge)), ...waiting]
}

import { unique } from '#shared/kit/values.ts'
import { connectionId, LINK_TYPE, V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '../constants.ts'
import { draftNodeKind, isMediaKind } from '../nodes/node-types.ts'
import {
  createReferenceItem,
  nameLinkedRows,
  referenceKindOfNode,
  type ReferenceItem,
} from '../resources/reference-items.ts'
import type { CanvasDraftEdge, CanvasDraftGroup, CanvasDraftNode, MediaKind } from '../types.ts'

/** What the reference rules read of a draft. */
export interface DraftGraph {
  readonly nodes: readonly CanvasDraftNode[]
  readonly edges: readonly CanvasDraftEdge[]
  readonly groups?: readonly CanvasDraftGroup[]
}

export interface Connection {
  readonly source: string
  readonly sourceHandle?: string | null
  readonly target: string
  readonly targetHandle?: string | null
}

/** Between the common handles unless others are named; the source may be a group. */
export function buildLinkEdge({ source, target, ...handles }: Connection): CanvasDraftEdge {
  const sourceHandle = handles.sourceHandle || V2_OUTPUT_HANDLE_ID
  const targetHandle = handles.targetHandle || V2_INPUT_HANDLE_ID
  return {
    id: connectionId(source, sourceHandle, target, targetHandle),
    source,
    sourceHandle,
    target,
    targetHandle,
    type: LINK_TYPE,
  }
}

export const hasCommonHandles = ({ sourceHandle, targetHandle }: Connection): boolean =>
  sourceHandle === V2_OUTPUT_HANDLE_ID && targetHandle === V2_INPUT_HANDLE_ID

/** The medium that a material or generation node offers as a reference. */
export function mediumOfNode(node: CanvasDraftNode | undefined): MediaKind | undefined {
  const kind = node && draftNodeKind(node)
  return isMediaKind(kind) ? kind : undefined
}

export const isImageReferenceSource = (node: CanvasDraftNode | undefined): boolean => mediumOfNode(node) === 'image'
export const isAudioReferenceSource = (node: CanvasDraftNode | undefined): boolean => mediumOfNode(node) === 'audio'
export const isVideoReferenceSource = (node: CanvasDraftNode | undefined): boolean => mediumOfNode(node) !== undefined

/** A draft graph indexed once, for many questions. */
export interface GraphIndex {
  readonly node: (id: string) => CanvasDraftNode | undefined
  readonly group: (id: string) => CanvasDraftGroup | undefined
  readonly hasEdge: (id: string) => boolean
  readonly linksInto: (targetId: string) => readonly CanvasDraftEdge[]
  /** Without the links that bring text or table rows: those use up no reference. */
  readonly referenceLinksInto: (targetId: string) => readonly CanvasDraftEdge[]
  /** A node stands for itself and a group for its members; nothing when an id names neither. */
  readonly expand: (ids: readonly string[]) => string[] | null
  /** The reference items that these links bring in, each node once. */
  readonly referenceItems: (links: readonly CanvasDraftEdge[]) => ReferenceItem[]
}

export function indexGraph({ nodes, edges, groups = [] }: DraftGraph): GraphIndex {
  const nodesById = new Map(nodes.map((node) => [node.id, node]))
  const groupsById = new Map(groups.map((group) => [group.id, group]))
  const edgeIds = new Set(edges.map(({ id }) => id))
  const edgesByTarget = new Map<string, CanvasDraftEdge[]>()
  for (const edge of edges) {
    if (!edgesByTarget.has(edge.target)) edgesByTarget.set(edge.target, [])
    edgesByTarget.get(edge.target)!.push(edge)
  }

  const linksInto = (targetId: string) => edgesByTarget.get(targetId) ?? []
  const membersOf = (id: string) => (nodesById.has(id) ? [id] : groupsById.get(id)?.nodeIds)

  function referenceItems(links: readonly CanvasDraftEdge[]): ReferenceItem[] {
    const items = new Map<string, ReferenceItem>()
    for (const { source, target } of links) {
      for (const id of membersOf(source) ?? []) {
        const node = nodesById.get(id)
        if (!node || id === target || items.has(id)) continue
        const item = createReferenceItem(node, referenceKindOfNode(node), id === source ? undefined : source)
        items.set(id, nameLinkedRows(item, node, links))
      }
    }
    return [...items.values()]
  }

  return Object.freeze<GraphIndex>({
    node: (id) => nodesById.get(id),
    group: (id) => groupsById.get(id),
    hasEdge: (id) => edgeIds.has(id),
    linksInto,
    referenceLinksInto: (targetId) =>
      linksInto(targetId).filter(
        (edge) =>
          edge.source !== targetId &&
          hasCommonHandles(edge) &&
          (groupsById.has(edge.source) || isVideoReferenceSource(nodesById.get(edge.source))),
      ),
    expand: (ids) => (ids.every(membersOf) ? unique(ids.flatMap((id) => membersOf(id)!)) : null),
    referenceItems,
  })
}

export interface ReferenceEdgeWish {
  readonly edges: readonly CanvasDraftEdge[]
  readonly targetNodeId: string
  readonly sourceIds: readonly string[]
  /** When given, links from any other source are left alone. */
  readonly manageableSourceIds?: ReadonlySet<string>
}

/** Makes the links into a target match the wanted sources, keeping those that already do. */
export function reconcileReferenceEdges({ edges, targetNodeId, sourceIds, manageableSourceIds }: ReferenceEdgeWish) {
  const unlinked = new Set(sourceIds)
  const kept = edges.filter((edge) => {
    if (edge.target !== targetNodeId) return true
    return (hasCommonHandles(edge) && unlinked.delete(edge.source)) || manageableSourceIds?.has(edge.source) === false
  })
  const added = [...unlinked]
    .map((source) => buildLinkEdge({ source, target: targetNodeId }))
    .filter(({ id }) => !kept.some((edge) => edge.id === id))
  const changed = kept.length !== edges.length || added.length > 0
  return { changed, edges: changed ? [...kept, ...added] : edges }
}

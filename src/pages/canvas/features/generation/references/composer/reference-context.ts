/*
 * Collects what already feeds one target node and what could still be added to it, and freezes the
 * result into one snapshot. The caller works out the intake first. From there a linked source is
 * checked against the source kinds of the composer's rules, and an unlinked one against the kinds
 * the intake accepts. The canvas items and group cards that pass also decide which links are
 * reported as selected and which groups reach the mention menu.
 */
import { indexGraph, mediumOfNode, type DraftGraph } from '#shared/canvas/connections/reference-graph.ts'
import {
  createReferenceItem,
  listGroupReferenceCards,
  type GroupReferenceCard,
} from '#shared/canvas/resources/reference-items.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { buildMentionGroups } from '../mention-items.ts'
import { mediaOfFavorite, numberReferences, type NumberedReference } from '../reference-views.ts'
import type { ComposerKind } from './kinds.ts'
import { collectSelectedReferenceSelections, sourcesLinkedTo } from './selections.ts'
import type { ComposerOptions, ReferenceContext, ReferenceIntake } from './types.ts'

const FILE_TYPES: Readonly<Record<MediaKind, string>> = {
  image: 'image/png,image/jpeg,image/webp',
  video: 'video/*',
  audio: 'audio/*',
}

export function intakeOf(capacity: number, kinds: readonly MediaKind[]): ReferenceIntake {
  const acceptedKinds = capacity > 0 ? kinds : []
  return Object.freeze({
    referenceCapacity: capacity,
    acceptedKinds,
    canAddReferences: acceptedKinds.length > 0,
    uploadAccept: acceptedKinds.map((kind) => FILE_TYPES[kind]).join(','),
  })
}

export const EMPTY_CONTEXT: ReferenceContext = Object.freeze({
  ...intakeOf(0, []),
  canvasItems: [],
  currentItems: [],
  groupItems: [],
  favoriteItems: [],
  mentionGroups: [],
  selectedSelections: [],
})

/** Everything that feeds a node, texts included. Only the nodes concerned are indexed. */
export function listLinkedReferences(draft: DraftGraph, targetId: string): NumberedReference[] {
  const edges = draft.edges.filter(({ target }) => target === targetId)
  if (edges.length === 0) return []
  const sourceIds = new Set(edges.map(({ source }) => source))
  const groups = draft.groups?.filter(({ id }) => sourceIds.has(id)) ?? []
  // The index below knows only the nodes kept here, so the members of a linked group must be added
  // to the set before the nodes are filtered.
  for (const id of groups.flatMap(({ nodeIds }) => nodeIds)) sourceIds.add(id)
  const nodes = draft.nodes.filter(({ id }) => sourceIds.has(id))
  return numberReferences(indexGraph({ nodes, edges, groups }).referenceItems(edges))
}

export interface ContextRequest {
  readonly rules: ComposerKind
  readonly draft: DraftGraph
  readonly targetId: string
  readonly intake: ReferenceIntake
  readonly favorites: readonly CanvasResourceItem[]
  readonly isUnreadable?: ComposerOptions['isUnreadable']
}

function listGroupItems({ rules, draft, targetId, intake }: ContextRequest): GroupReferenceCard[] {
  const index = indexGraph(draft)
  const linkedIds = sourcesLinkedTo(draft.edges, targetId)
  const cards = listGroupReferenceCards(targetId, draft.nodes, draft.edges, draft.groups, { includeConnected: true })
  return cards.flatMap((card) => {
    // The assertion holds as long as every card id names a group of the same draft that was
    // indexed above.
    const group = index.group(card.id)!
    const isLinked = linkedIds.includes(card.id)
    const kinds = isLinked ? rules.sourceKinds : intake.acceptedKinds
    // One member of another kind rules out the whole group.
    if (!group.nodeIds.every((id) => isOneOf(mediumOfNode(index.node(id)), kinds))) return []
    // A linked group passes true whatever its size, while an unlinked one must fit: with a
    // capacity of 3, a group of 4 nodes passes false. A nullish answer from offerGroup drops the
    // card.
    return rules.offerGroup(card, group, isLinked || group.nodeIds.length <= intake.referenceCapacity) ?? []
  })
}

export function readReferenceContext(request: ContextRequest): ReferenceContext {
  const { rules, draft, targetId, intake, favorites, isUnreadable } = request
  const linkedIds = new Set(sourcesLinkedTo(draft.edges, targetId))
  // Labels are assigned over the full list before this filter, so items that drop out here have
  // still taken part in the numbering.
  const currentItems = listLinkedReferences(draft, targetId).filter(({ kind }) => isOneOf(kind, rules.sourceKinds))
  const canvasItems = draft.nodes.flatMap((node) => {
    const kind = mediumOfNode(node)
    const isLinked = linkedIds.has(node.id)
    if (node.id === targetId || !isOneOf(kind, isLinked ? rules.sourceKinds : intake.acceptedKinds)) return []
    const item = createReferenceItem(node, kind)
    const isUsable = !item.issue && !(kind === 'image' && isUnreadable?.(node.id))
    // A linked node stays even with an issue or an unreadable picture. Dropping it would also lose
    // its entry in selectedSelections, which is matched against the ids of these items.
    return isUsable || isLinked ? item : []
  })
  const groupItems = listGroupItems(request)
  const groupIds = new Set(groupItems.map(({ id }) => id))
  const nodeIds = new Set(canvasItems.map(({ sourceNodeId }) => sourceNodeId))
  // Favourites get no exception for linked sources, so the list is empty when the intake accepts
  // nothing.
  const favoriteItems = favorites.filter(
    (item) => item.sourceNodeId !== targetId && isOneOf(mediaOfFavorite(item).kind, intake.acceptedKinds),
  )
  return Object.freeze({
    ...intake,
    canvasItems,
    currentItems,
    groupItems,
    favoriteItems,
    mentionGroups: buildMentionGroups({
      currentItems,
      canvasItems,
      favoriteItems,
      groups: draft.groups?.filter(({ id }) => groupIds.has(id)) ?? [],
      edges: draft.edges,
      targetNodeId: targetId,
    }),
    selectedSelections: collectSelectedReferenceSelections(draft.edges, groupIds, nodeIds, targetId),
  })
}

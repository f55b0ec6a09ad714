/*
 * Builds the entries that a prompt can mention, grouped into current references, canvas nodes,
 * groups and favourites. buildMentionGroups brings every source into the shape of MentionItem,
 * drops empty groups and finishes with disambiguateMentionTexts. That step comes last because it
 * has to compare texts across all groups at once. The same node may appear both as a current
 * reference and as a canvas item, so sources are compared by mentionSourceKey and a node never
 * counts as its own rival.
 */
import type { ReferenceItem } from '#shared/canvas/resources/reference-items.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import type { CanvasDraftEdge, CanvasDraftGroup } from '#shared/canvas/types.ts'
import { cleanMentionLabel } from '#shared/generation/requests/mention-tokens.ts'
import { unique } from '#shared/kit/values.ts'
import {
  displayNameOf,
  favoriteExcerpt,
  favoriteFacts,
  favoriteTitle,
  joinParts,
  kindLabel,
  mediaOf,
  mediaOfFavorite,
  selectionKey,
  shorten,
  type NumberedReference,
  type ReferenceMedia,
  type ReferenceSelection,
} from './reference-views.ts'

const GROUP_TITLES = { current: '当前参考', canvas: '画布素材', collection: '编组', favorite: '收藏资源' } as const
const MENTION_LENGTH = 88

export type MentionGroupId = keyof typeof GROUP_TITLES

export interface MentionItem extends ReferenceMedia {
  readonly groupId: MentionGroupId
  readonly id: string
  /**
   * In the menu this is true when the source already counts among the target's references.
   */
  readonly isAdded: boolean
  readonly isAnnotated?: boolean
  readonly isCollection?: boolean
  readonly collectionCount?: number
  /** What the mention writes into the prompt. */
  readonly mentionText: string
  readonly title: string
  readonly subtitle: string
  readonly textPreview?: string
  readonly sourceFileName?: string
  /** Absent for the node's own references. */
  readonly selection?: ReferenceSelection
}

export interface MentionGroup {
  readonly id: MentionGroupId
  readonly title: string
  readonly items: readonly MentionItem[]
}

export interface MentionSources {
  readonly currentItems: readonly NumberedReference[]
  readonly canvasItems: readonly ReferenceItem[]
  readonly favoriteItems?: readonly CanvasResourceItem[]
  readonly groups: readonly CanvasDraftGroup[]
  readonly edges: readonly CanvasDraftEdge[]
  readonly targetNodeId: string
}

/**
 * Empty strings fall through to the next field as well, not just missing ones.
 */
export const mentionLabelOf = (item: Partial<Pick<MentionItem, 'mentionText' | 'title' | 'sourceFileName'>>): string =>
  cleanMentionLabel(item.mentionText || item.title || item.sourceFileName || '')

export const mentionDisplayText = (text: string, isAnnotated = false): string => (isAnnotated ? `#${text}` : text)

/**
 * The id is the group id, a colon and the node id. mentionSourceKey cuts that prefix off again
 * when there is no selection, so the two must change together. The file name joins the subtitle
 * only where it differs from the title.
 */
export function mentionItemFromReference(
  item: ReferenceItem,
  groupId: MentionGroupId,
  selection?: ReferenceSelection,
  isAdded = groupId === 'current',
): MentionItem {
  const title = displayNameOf(item)
  return {
    ...mediaOf(item),
    groupId,
    id: `${groupId}:${item.sourceNodeId}`,
    isAdded,
    isAnnotated: Boolean(item.referenceName),
    mentionText: cleanMentionLabel(title) || '参考',
    title,
    subtitle: joinParts(kindLabel(item.kind), item.sourceFileName !== title && item.sourceFileName),
    textPreview: item.textPreview ?? item.referenceNote,
    sourceFileName: item.sourceFileName,
    selection,
  }
}

/**
 * Shows the mention text as the title, with a # in front when the reference has a name of its own;
 * mentionText itself stays without the mark. No selection is passed, so the source key of this
 * item has to come from its id. The subtitle takes the note, then the excerpt, then the title,
 * after the numbered label.
 */
export function currentMentionItem(item: NumberedReference, groupId: MentionGroupId = 'current'): MentionItem {
  const entry = mentionItemFromReference(item, groupId)
  return {
    ...entry,
    title: mentionDisplayText(entry.mentionText, entry.isAnnotated),
    subtitle: joinParts(item.label, item.referenceNote ?? item.textPreview ?? item.title),
  }
}

/**
 * The file name is the last part of the path, split at both kinds of slash, so "a\b/c.png" gives
 * "c.png". A missing path, or one that ends in a slash, falls back to the title.
 */
export function mentionItemFromFavorite(item: CanvasResourceItem, isAdded = false): MentionItem {
  const title = shorten(favoriteTitle(item), MENTION_LENGTH) || '收藏资源'
  return {
    ...mediaOfFavorite(item),
    groupId: 'favorite',
    id: `favorite:${item.id}`,
    isAdded,
    mentionText: title,
    title,
    subtitle: joinParts(...favoriteFacts(item).map((fact) => shorten(fact, 60))),
    textPreview: favoriteExcerpt(item) || undefined,
    sourceFileName: (item.sourcePath || item.primaryAsset?.path)?.split(/[/\\]/).at(-1) || title,
    selection: { source: 'favorite', itemId: item.id },
  }
}

export function mentionItemFromGroup(
  group: CanvasDraftGroup,
  members: readonly ReferenceItem[],
  isAdded: boolean,
): MentionItem | undefined {
  // The cover is the first member with something to show, or else simply the first member. Without
  // members there is no item, and the caller leaves the group out.
  const cover = members.find((member) => member.previewSource ?? member.mediaSource) ?? members[0]
  if (!cover) return undefined
  const title = shorten(group.title, 60) || '未命名编组'
  const kinds = unique(members.map(({ kind }) => (kind === 'document' ? '资料' : kindLabel(kind))))
  // A member with both a name and a note counts once.
  const noteCount = members.filter((member) => member.referenceName ?? member.referenceNote).length
  return {
    ...mediaOf(cover),
    groupId: 'collection',
    id: `collection:${group.id}`,
    isAdded,
    isAnnotated: noteCount > 0,
    isCollection: true,
    collectionCount: members.length,
    mentionText: title,
    title,
    subtitle: joinParts(`${members.length} 项内容`, kinds.slice(0, 3).join(' / '), group.locked && '已锁定'),
    textPreview: noteCount > 0 ? `${noteCount} 项说明会随编组一并引用` : '组内素材会一并加入当前节点',
    selection: { source: 'group', groupId: group.id },
  }
}

/** One item for each source node; the node's own reference wins. */
function mergeItems({ currentItems, canvasItems }: MentionSources): Map<string, ReferenceItem> {
  const merged = new Map<string, ReferenceItem>()
  // Current references go first, so their version is kept and they also lead the canvas group,
  // since a Map keeps insertion order. It also gives a node the same mention text in both groups.
  for (const item of [...currentItems, ...canvasItems])
    if (!merged.has(item.sourceNodeId)) merged.set(item.sourceNodeId, item)
  return merged
}

export function listCollectionMentionItems(sources: MentionSources): MentionItem[] {
  const { groups, edges, targetNodeId } = sources
  if (groups.length === 0) return []
  const itemsByNode = mergeItems(sources)
  const linkedIds = new Set(edges.filter(({ target }) => target === targetNodeId).map(({ source }) => source))
  return groups
    .filter(({ nodeIds }) => !nodeIds.includes(targetNodeId))
    .flatMap((group) => {
      // Members are looked up among the current and canvas items only. One that was filtered out
      // earlier is missing from the count, and a group with none left disappears.
      const members = group.nodeIds.flatMap((id) => itemsByNode.get(id) ?? [])
      return mentionItemFromGroup(group, members, linkedIds.has(group.id)) ?? []
    })
}

/**
 * Brings ids without a selection into the form of selectionKey: "current:n1" becomes "canvas:n1",
 * the key that the canvas item of node n1 gets from its selection.
 */
export function mentionSourceKey({ id, groupId, selection }: MentionItem): string {
  if (selection) return selectionKey(selection)
  return groupId === 'current' || groupId === 'canvas' ? `canvas:${id.replace(/^(?:current|canvas):/, '')}` : id
}

export function disambiguateMentionTexts(groups: readonly MentionGroup[]): MentionGroup[] {
  const textKey = (item: MentionItem) => shorten(item.mentionText, MENTION_LENGTH).toLowerCase()
  const sourcesByText = new Map<string, Set<string>>()
  for (const item of groups.flatMap(({ items }) => items)) {
    const key = textKey(item)
    // Sets of source keys are collected rather than counts, so one source listed in two groups
    // stays a single entry. Case is ignored, and empty texts are not compared.
    if (key) sourcesByText.set(key, (sourcesByText.get(key) ?? new Set<string>()).add(mentionSourceKey(item)))
  }

  function qualified(item: MentionItem): MentionItem {
    const rivals = sourcesByText.get(textKey(item))
    // A text used by one source only stays as it is; otherwise every item that shares it is
    // qualified, not just the later ones.
    if (!rivals || rivals.size < 2) return item
    const qualifier = joinParts(kindLabel(item.isCollection ? 'group' : item.kind), shortKey(mentionSourceKey(item)))
    // The limit leaves 120 characters for the text, the three of the separator and the qualifier.
    // A qualifier of 10 would allow 107, so the cut at 88 decides; one of 40 leaves 77. At least
    // 24 are granted to the text, however long the qualifier is.
    const text = shorten(shorten(item.mentionText, MENTION_LENGTH), Math.max(24, 117 - qualifier.length))
    return { ...item, mentionText: joinParts(text, qualifier) }
  }
  return groups.map((group) => ({ ...group, items: group.items.map(qualified) }))
}

/** Ids may share their beginning as well as their end, so the short form is a hash of the whole. */
function shortKey(sourceKey: string): string {
  let hash = 0
  // Math.imul and the unsigned shift keep the value within 32 bits, so equal keys give equal
  // hashes. For "ab" it goes from 97 to 97 * 131 + 98 = 12805, which is "9vp" in base 36 and
  // "009vp" after padding.
  for (const character of sourceKey) hash = (Math.imul(hash, 131) + character.codePointAt(0)!) >>> 0
  return hash.toString(36).padStart(5, '0').slice(-5)
}

export function buildMentionGroups(sources: MentionSources): MentionGroup[] {
  const { currentItems, favoriteItems = [] } = sources
  // The element type admits undefined so that a favourite without a source node can be looked up
  // directly; the answer is then false.
  const currentIds = new Set<string | undefined>(currentItems.map(({ sourceNodeId }) => sourceNodeId))
  const fromCanvas = ([nodeId, item]: [string, ReferenceItem]) =>
    mentionItemFromReference(item, 'canvas', { source: 'canvas', nodeId }, currentIds.has(nodeId))
  const group = (id: MentionGroupId, items: MentionItem[]) => ({ id, title: GROUP_TITLES[id], items })
  const favorites = favoriteItems.map((item) => mentionItemFromFavorite(item, currentIds.has(item.sourceNodeId)))
  const own = currentItems.map((item) => currentMentionItem(item))
  const groups = [
    group('current', own),
    group('canvas', [...mergeItems(sources)].map(fromCanvas)),
    group('collection', listCollectionMentionItems(sources)),
    group('favorite', favorites),
  ]
  // Empty groups are removed here, so the menu shows no title without items. The remaining ones
  // keep the order above.
  return disambiguateMentionTexts(groups.filter(({ items }) => items.length > 0))
}

/*
 * Reduces canvas references, groups and favourites to the few fields a view needs, through small
 * functions without shared state. Pictures of all three end in mediaOf, with mediaOfFavorite first
 * deriving the kind and sources of a favourite. The picker functions combine these with names,
 * labels and a selection. selectionKey turns a selection into a string, which other code uses to
 * recognise two picks of the same thing.
 */
import { summarizeText } from '#shared/canvas/draft/fields.ts'
import { assetDisplayUrl, displayUrl } from '#shared/canvas/draft/media-paths.ts'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import type { GroupReferenceCard, ReferenceItem, ReferenceKind } from '#shared/canvas/resources/reference-items.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import { referenceLabels } from '#shared/generation/requests/incoming-references.ts'
import { trimmedText, withoutAbsent } from '#shared/kit/values.ts'

// How references, groups and favourites are named and pictured in the strip, the picker and the mention menu.

export type ShownKind = ReferenceKind | 'group'

export interface ReferenceMedia {
  readonly kind: ShownKind
  readonly mediaSource?: string
  readonly previewSource?: string
  readonly previewAspectRatio?: number
}

/** A reference of a node with the number that the model knows it by, such as 图1. */
export interface NumberedReference extends ReferenceItem {
  readonly label: string
}

export type ReferenceSelection =
  | { readonly source: 'canvas'; readonly nodeId: string }
  | { readonly source: 'group'; readonly groupId: string }
  | { readonly source: 'favorite'; readonly itemId: string }

export interface PickerItem extends ReferenceMedia {
  readonly id: string
  readonly title: string
  readonly subtitle: string
  readonly textPreview?: string
  /** Equal for a favourite and a node that are the same material. */
  readonly referenceIdentityIds: readonly string[]
  readonly selection: ReferenceSelection
}

/**
 * The entries after the spread win over equal keys in CONTENT_KIND_LABELS.
 */
const TYPE_LABELS: Readonly<Record<string, string>> = {
  ...CONTENT_KIND_LABELS,
  group: '编组',
  file: '文件',
  mixed: '混合内容',
}

/**
 * A kind without a label is shown under its raw name.
 */
export const kindLabel = (kind: string): string => TYPE_LABELS[kind] ?? kind
export const shorten = (text: unknown, limit: number): string => summarizeText(text, '', limit)
/**
 * Empty parts are removed before joining, so no separator is left dangling: "图片", "" and "a.png"
 * give "图片 · a.png".
 */
export const joinParts = (...parts: readonly unknown[]): string => parts.map(trimmedText).filter(Boolean).join(' · ')

export function numberReferences(items: readonly ReferenceItem[]): NumberedReference[] {
  // Documents are numbered as texts. The labels are matched to the items by index, so there must
  // be one for each item, in the same order.
  const labels = referenceLabels(items.map(({ kind }) => ({ kind: kind === 'document' ? 'text' : kind })))
  return items.map((item, index) => ({ ...item, label: labels[index]! }))
}

/**
 * The label is the last resort before the fixed word and exists only on numbered references.
 */
export const displayNameOf = (item: ReferenceItem & { readonly label?: string }): string =>
  item.referenceName || item.title || item.label || '参考'

/**
 * The ending is cut before shortening so that it does not use up the 16 characters:
 * "portrait.final.png" becomes "portrait.final". Only one ending of two to four word characters is
 * removed.
 */
export const shortNameOf = (item: ReferenceItem): string => shorten(displayNameOf(item).replace(/\.\w{2,4}$/, ''), 16)

/**
 * The prefix keeps equal ids from different sources apart. Groups use "collection", as the ids of
 * their picker and mention items do, and mentionSourceKey writes the "canvas" prefix itself, so a
 * change here has to be made there too.
 */
export function selectionKey(selection: ReferenceSelection): string {
  if (selection.source === 'canvas') return `canvas:${selection.nodeId}`
  return selection.source === 'group' ? `collection:${selection.groupId}` : `favorite:${selection.itemId}`
}

export function mediaOf({ kind, mediaSource, previewSource, previewAspectRatio }: ReferenceMedia): ReferenceMedia {
  // Naming the four fields keeps the rest of a larger item, such as its title or note, out of the
  // object that callers spread.
  return withoutAbsent({ kind, mediaSource, previewSource, previewAspectRatio })
}

export function mediaOfFavorite({ primaryAsset, contentType }: CanvasResourceItem): ReferenceMedia {
  // The asset's type wins over the content type when both are media kinds. An asset of type "file"
  // with content type "video" gives "video"; without any media kind the result is "text" or
  // "document".
  const kind = [primaryAsset?.type, contentType].find(isMediaKind) ?? (contentType === 'text' ? 'text' : 'document')
  const mediaSource = assetDisplayUrl(primaryAsset) || undefined
  // Only an image can stand in as its own preview. A video without a thumbnail keeps its media
  // source but gets no preview.
  const previewSource = displayUrl(primaryAsset?.thumbnailPath) || (kind === 'image' ? mediaSource : undefined)
  return mediaOf({ kind, mediaSource, previewSource })
}

export const favoriteTitle = (item: CanvasResourceItem): string =>
  item.title || item.primaryAsset?.title || item.sourceTitle

export const favoriteExcerpt = (item: CanvasResourceItem): string =>
  shorten(item.output || item.summary || item.prompt, 140)

/**
 * Missing facts stay in the list as undefined, and a favourite without an asset is labelled as a
 * file.
 */
export const favoriteFacts = (item: CanvasResourceItem): (string | undefined)[] => [
  kindLabel(item.primaryAsset?.type ?? 'file'),
  kindLabel(item.contentType),
  item.resourceContentCategoryLabel,
  item.sourceTitle,
]

/**
 * A file name that is missing or equal to the title would add nothing, so the subtitle then names
 * the canvas as the origin instead.
 */
export function pickerItemFromCanvas(item: ReferenceItem): PickerItem {
  const title = displayNameOf(item)
  const fileName = trimmedText(item.sourceFileName)
  return {
    ...mediaOf(item),
    id: `canvas:${item.sourceNodeId}`,
    title,
    subtitle: joinParts(kindLabel(item.kind), fileName && fileName !== title ? fileName : '画布素材'),
    textPreview: item.textPreview ?? item.referenceNote,
    referenceIdentityIds: Object.freeze([`node:${item.sourceNodeId}`]),
    selection: { source: 'canvas', nodeId: item.sourceNodeId },
  }
}

export function pickerItemFromGroup(card: GroupReferenceCard): PickerItem {
  // The kind comes after the spread so that it overrides any kind on the card.
  return {
    ...mediaOf({ ...card, kind: 'group' }),
    id: `collection:${card.id}`,
    title: card.title,
    subtitle: card.subtitle,
    textPreview: card.textPreview,
    referenceIdentityIds: Object.freeze(card.referenceSourceIds.map((id) => `node:${id}`)),
    selection: { source: 'group', groupId: card.id },
  }
}

/**
 * A favourite whose node is on the canvas takes that node's identity, for example "node:n1", the
 * same as pickerItemFromCanvas gives, so both can be recognised as one material. Otherwise its own
 * id serves as the identity. The selection names the favourite in either case.
 */
export function pickerItemFromFavorite(item: CanvasResourceItem, nodeIds: ReadonlySet<string>): PickerItem {
  const id = `favorite:${item.id}`
  const isOnCanvas = item.sourceNodeId !== undefined && nodeIds.has(item.sourceNodeId)
  return {
    ...mediaOfFavorite(item),
    id,
    title: favoriteTitle(item),
    subtitle: joinParts(...favoriteFacts(item)),
    textPreview: favoriteExcerpt(item) || undefined,
    referenceIdentityIds: Object.freeze([isOnCanvas ? `node:${item.sourceNodeId}` : id]),
    selection: { source: 'favorite', itemId: item.id },
  }
}

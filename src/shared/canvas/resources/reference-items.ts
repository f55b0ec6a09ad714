/*
 * Describes how a node looks as an input of a generation node: its label, note, file name, text
 * and medium. createReferenceItem gathers these for one node from the helpers above it and marks a
 * media reference whose medium has no address. The group cards run the same builder over the
 * members of a group, leave out the marked ones and sum up the rest. Nothing is kept between
 * calls; the result follows from the nodes, edges and groups passed in.
 */
import { trimmedText, unique, withoutAbsent, compareTexts } from '#shared/kit/values.ts'
import { NODE_TYPES } from '../constants.ts'
import { nonBlank, summarizeText } from '../draft/fields.ts'
import { assetDisplayUrl, displayUrl, fileNameOfPath, materialDisplayUrl } from '../draft/media-paths.ts'
import { parseAspectRatio, sizeRatio } from '../nodes/aspect-ratio.ts'
import { CONTENT_KIND_LABELS } from '../nodes/display-names.ts'
import { isGenerationNode, isMediaKind, isPictureNode } from '../nodes/node-types.ts'
import { linkedRowsLabel, linkedTableText } from '../table/linked-rows.ts'
import { tableAsText } from '../table/table-text.ts'
import type {
  CanvasDraftEdge,
  CanvasDraftGroup,
  CanvasDraftNode,
  GenerationNodeData,
  MediaAsset,
  MediaKind,
  ReferenceAnnotation,
} from '../types.ts'

export type ReferenceKind = MediaKind | 'text' | 'document'

/** A node offered as a reference of a generation node, alone or as a member of a group. */
export interface ReferenceItem {
  /**
   * The node id, or `groupId:nodeId` for a member of a group, so that one node can be offered both
   * alone and through its groups without a clash.
   */
  readonly id: string
  /**
   * Set only for image, video or audio references whose medium has no address.
   */
  readonly issue?: 'missing-asset'
  readonly kind: ReferenceKind
  readonly mediaSource?: string
  readonly previewAspectRatio?: number
  readonly previewSource?: string
  readonly referenceName?: string
  readonly referenceNote?: string
  readonly sourceFileName?: string
  readonly sourceGroupId?: string
  readonly sourceNodeId: string
  readonly textPreview?: string
  readonly title: string
}

export interface GroupReferenceCard {
  readonly id: string
  readonly title: string
  readonly memberCount: number
  readonly previewAspectRatio?: number
  readonly previewSource?: string
  /**
   * The node ids of the usable members, in group order, not the ids of their reference items.
   */
  readonly referenceSourceIds: readonly string[]
  readonly subtitle: string
  readonly textPreview: string
}

const TEXT_PREVIEW_LENGTH = 120

/**
 * A table is handed over as text, so it has no reference kind of its own.
 */
export function referenceKindOfNode({ data }: CanvasDraftNode): ReferenceKind {
  return data.kind === 'table' ? 'text' : data.kind
}

/**
 * The single result is looked at before the list, and the first asset of the wanted type wins:
 * with a video as the single result and an image in the list, asking for an image finds the one in
 * the list.
 */
export function resultAssetOfKind(data: GenerationNodeData, kind: ReferenceKind): MediaAsset | undefined {
  return [data.generatedAsset, ...(data.generatedAssets ?? [])].find((asset) => asset?.type === kind)
}

/** The user's label of a node, with the id of the medium it describes. */
export function nodeReferenceAnnotation(node: CanvasDraftNode): ReferenceAnnotation & { readonly assetId?: string } {
  if (node.type !== NODE_TYPES.material && !isGenerationNode(node)) return {}
  const name = nonBlank(node.data.referenceAnnotation?.name)
  const note = nonBlank(node.data.referenceAnnotation?.note)
  if (!name && !note) return {}
  // A generation node's label belongs to its result of the node's own kind, so the asset id is
  // absent until there is such a result. A material's id is derived from the node.
  const assetId = isGenerationNode(node) ? resultAssetOfKind(node.data, node.data.kind)?.id : `${node.id}-asset`
  return withoutAbsent({ assetId, name, note })
}

/**
 * The first non-blank name wins, and a fixed label closes each case, so a node without a name
 * still gets one. The kind matters only for the fallback of a material.
 */
export function labelReferenceSource(node: CanvasDraftNode, kind: ReferenceKind): string {
  switch (node.type) {
    case NODE_TYPES.material: {
      const fallback = kind === 'image' ? '参考图' : kind === 'video' ? '参考视频' : '参考音频'
      return nonBlank(node.data.displayName) ?? nonBlank(node.data.fileName) ?? fallback
    }
    case NODE_TYPES.document:
      return nonBlank(node.data.fileName) ?? '资料输入'
    case NODE_TYPES.text:
      return nonBlank(node.data.title) ?? '文本输入'
    case NODE_TYPES.table:
      return nonBlank(node.data.title) ?? '表格输入'
    default: {
      const { displayName, generatedAsset, kind: ownKind } = node.data
      return nonBlank(displayName) ?? nonBlank(generatedAsset?.title) ?? `${CONTENT_KIND_LABELS[ownKind]}节点`
    }
  }
}

export function referenceSourceFileName(node: CanvasDraftNode, kind: ReferenceKind): string {
  if (node.type === NODE_TYPES.material || node.type === NODE_TYPES.document) {
    return trimmedText(node.data.fileName) || fileNameOfPath(node.data.filePath)
  }
  if (!isGenerationNode(node)) return ''
  const asset = node.data.generatedAsset
  // The first address that yields a file name counts, with the thumbnail as the last resort.
  // find(Boolean) turns a run of empty names into undefined, which the `??` below needs, as it
  // would let an empty string through.
  const fileName = [asset?.path, asset?.url, asset?.cloudUrl, asset?.thumbnailPath].map(fileNameOfPath).find(Boolean)
  return fileName ?? nonBlank(asset?.title) ?? labelReferenceSource(node, kind)
}

/**
 * Returns 0 when no ratio is known or the kind has no picture; createReferenceItem then leaves the
 * field out.
 */
export function referencePreviewAspectRatio(node: CanvasDraftNode, kind: ReferenceKind): number {
  if (kind !== 'image' && kind !== 'video') return 0
  if (node.type === NODE_TYPES.material) return sizeRatio(node.data.previewWidth, node.data.previewHeight)
  if (!isPictureNode(node)) return 0
  const asset = resultAssetOfKind(node.data, kind)
  // The ratio set on the node describes only its own kind, so it is ignored when another kind is
  // asked for. Where the result has a usable size, that size wins over the setting.
  const settingRatio = node.data.kind === kind ? parseAspectRatio(node.data.aspectRatio) : 0
  return sizeRatio(asset?.width, asset?.height) || settingRatio
}

function mediumOf(node: CanvasDraftNode, kind: MediaKind): { readonly source: string; readonly thumbnail: string } {
  // A material of another kind, or one whose source is missing, falls through to the lookup below,
  // where it has no asset.
  if (node.type === NODE_TYPES.material && node.data.kind === kind && !node.data.sourceMissing) {
    return { source: materialDisplayUrl(node.data), thumbnail: displayUrl(node.data.thumbnailPath) }
  }
  const asset = isGenerationNode(node) ? resultAssetOfKind(node.data, kind) : undefined
  return { source: assetDisplayUrl(asset), thumbnail: displayUrl(asset?.thumbnailPath) }
}

/**
 * Media and generation nodes have no text of their own and give an empty string, which leaves the
 * text preview out of the item.
 */
function textOf({ data }: CanvasDraftNode): string {
  if (data.kind === 'table') return tableAsText(data)
  if (data.kind === 'document') return data.preview || data.text
  return data.kind === 'text' ? data.text : ''
}

export function createReferenceItem(node: CanvasDraftNode, kind: ReferenceKind, groupId?: string): ReferenceItem {
  // Stays undefined for text and documents, so the comparison with an empty source below cannot
  // mark them as missing an asset.
  const medium = isMediaKind(kind) ? mediumOf(node, kind) : undefined
  const { name, note } = nodeReferenceAnnotation(node)
  // An image without a thumbnail is previewed by its own file, but a video is not: it then simply
  // has no preview source.
  return withoutAbsent<ReferenceItem>({
    id: groupId ? `${groupId}:${node.id}` : node.id,
    issue: medium?.source === '' ? 'missing-asset' : undefined,
    kind,
    mediaSource: medium?.source || undefined,
    previewAspectRatio: referencePreviewAspectRatio(node, kind) || undefined,
    previewSource: medium?.thumbnail || (kind === 'image' && medium?.source) || undefined,
    referenceName: name,
    referenceNote: note,
    sourceFileName: referenceSourceFileName(node, kind) || undefined,
    sourceGroupId: groupId || undefined,
    sourceNodeId: node.id,
    textPreview: summarizeText(textOf(node), '', TEXT_PREVIEW_LENGTH) || undefined,
    title: labelReferenceSource(node, kind),
  })
}

/** A table of which `links` bring only some rows goes by those rows. */
export function nameLinkedRows(
  item: ReferenceItem,
  node: CanvasDraftNode,
  links: readonly CanvasDraftEdge[],
): ReferenceItem {
  const rows = node.type === NODE_TYPES.table && linkedRowsLabel(links, node.id, node.data)
  // Nodes other than tables, and tables without a label for linked rows, keep the item unchanged.
  if (!rows) return item
  const textPreview = summarizeText(linkedTableText(links, node.id, node.data), '', TEXT_PREVIEW_LENGTH) || undefined
  return withoutAbsent<ReferenceItem>({ ...item, title: `${rows} · ${item.title}`, textPreview })
}

/** The groups that can feed a node as a whole. */
export function listGroupReferenceCards(
  targetNodeId: string,
  nodes: readonly CanvasDraftNode[],
  edges: readonly CanvasDraftEdge[],
  groups: readonly CanvasDraftGroup[] = [],
  { includeConnected = false } = {},
): GroupReferenceCard[] {
  if (groups.length === 0) return []
  const nodesById = new Map(nodes.map((node) => [node.id, node]))
  // A group is linked when an edge into the target has the group's id as its source, which is why
  // node and group ids are looked up in one set.
  const linkedIds = new Set(edges.filter(({ target }) => target === targetNodeId).map(({ source }) => source))
  const titleOf = (group: CanvasDraftGroup) => group.title.trim() || '未命名编组'
  // A group that contains the target is left out, as it would feed the node to itself. filter
  // returns a new array, so the sort does not reorder the caller's groups. Older groups come
  // first, a missing time counts as 0, and equal times fall back to the title.
  return groups
    .filter(({ id, nodeIds }) => !nodeIds.includes(targetNodeId) && (includeConnected || !linkedIds.has(id)))
    .sort((a, b) => (a.createdAt ?? 0) - (b.createdAt ?? 0) || compareTexts(titleOf(a), titleOf(b), 'zh-CN'))
    .flatMap((group) => {
      // Ids without a node are skipped, and members with an issue are dropped before counting: a
      // group of four with one missing file is shown as three.
      const items = group.nodeIds
        .flatMap((id) => nodesById.get(id) ?? [])
        .map((node) => createReferenceItem(node, referenceKindOfNode(node), group.id))
        .filter((item) => !item.issue)
      // A group left without a usable member gets no card.
      return items.length ? groupCard(group, titleOf(group), items) : []
    })
}

function groupCard(group: CanvasDraftGroup, title: string, items: readonly ReferenceItem[]): GroupReferenceCard {
  // The first member that can be shown gives the card its picture and ratio; if none can, the
  // first member stands in and the picture is left out.
  const cover = items.find((item) => item.previewSource ?? item.mediaSource) ?? items[0]
  // Each kind is named once: two images and a document give a count of 3 but only two labels. The
  // subtitle shows at most three of them.
  const kindLabels = unique(items.map(({ kind }) => (kind === 'document' ? '资料' : CONTENT_KIND_LABELS[kind])))
  const noteCount = items.filter((item) => item.referenceName ?? item.referenceNote).length
  return withoutAbsent<GroupReferenceCard>({
    id: group.id,
    title,
    memberCount: items.length,
    previewAspectRatio: cover?.previewAspectRatio,
    previewSource: cover?.previewSource ?? cover?.mediaSource,
    referenceSourceIds: Object.freeze(items.map((item) => item.sourceNodeId)),
    subtitle: [`${items.length} 项内容`, kindLabels.slice(0, 3).join(' / '), group.locked && '已锁定']
      .filter(Boolean)
      .join(' · '),
    textPreview: noteCount ? `${noteCount} 项说明会随编组一并引用` : '组内素材会一并加入当前节点',
  })
}

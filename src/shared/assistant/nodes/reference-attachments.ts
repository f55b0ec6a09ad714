/*
 * Turns a list of ids into the entries that show a plan's sources, with a label, a title, a text
 * preview and, where there is one, an asset. Node summaries are built once from the draft, then
 * each id is looked up first among the groups and then among the nodes. Node entries draw on their
 * summary card, and group entries use the same cards to name their members, so aliases agree
 * across the list.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { groupCategoryLabels, normalizeGroupCategory } from '#shared/canvas/draft/draft-groups.ts'
import { cutText } from '#shared/canvas/draft/fields.ts'
import { isGenerationNode, isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import { createReferenceItem, referenceKindOfNode } from '#shared/canvas/resources/reference-items.ts'
import type { CanvasDraft, CanvasDraftGroup, CanvasDraftNode } from '#shared/canvas/types.ts'
import { asRecord, firstText, trimmedText, unique, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { buildNodeSummaries, type NodeSummaryCard, type NodeSummarySet } from './node-cards.ts'

// The nodes and groups that travel with a plan as its sources, as the chat shows them.

export interface ReferenceAttachment {
  readonly id: string
  readonly kind: 'image' | 'video' | 'audio' | 'text' | 'group' | 'node'
  readonly label: string
  readonly nodeTitle: string
  readonly targetId: string
  readonly targetType: 'node' | 'group'
  readonly asset?: UnknownRecord
  readonly previewPath?: string
  readonly textPreview: string
}

const MAX_LISTED_MEMBERS = 8

/**
 * The kind is read from the node's data rather than its type; a document is recognized by type as
 * well, so it counts as text even without a stored kind.
 */
function referenceKindOf({ data, type }: CanvasDraftNode): ReferenceAttachment['kind'] {
  const kind = trimmedText(asRecord(data).kind)
  if (isMediaKind(kind)) return kind
  return ['text', 'document', 'table'].includes(kind) || type === NODE_TYPES.document ? 'text' : 'node'
}

function assetOf(node: CanvasDraftNode): UnknownRecord | undefined {
  // The spread hands out a shallow copy, so replacing a field of the attachment's asset leaves the
  // draft's own asset alone.
  if (isGenerationNode(node)) return node.data.generatedAsset && { ...node.data.generatedAsset }
  if (node.type !== NODE_TYPES.material) return undefined
  const { data, id } = node
  const path = firstText(data.filePath, data.objectUrl)
  // A material without a file path or object URL has nothing to show, so it gets no asset at all.
  if (!path) return undefined
  return withoutAbsent({
    cloudUrl: trimmedText(asRecord(data).cloudUrl) || undefined,
    height: data.previewHeight,
    id: `${id}-material-asset`,
    mimeType: data.mimeType || undefined,
    path,
    title: trimmedText(data.fileName) || id,
    type: data.kind,
    width: data.previewWidth,
  })
}

function titleOf({ alias, displayName, node }: NodeSummaryCard): string {
  const data = asRecord(node.data)
  const names = {
    [NODE_TYPES.material]: [data.displayName, data.fileName],
    [NODE_TYPES.document]: [data.fileName],
    [NODE_TYPES.text]: [data.title],
    [NODE_TYPES.table]: [data.title],
  } as Readonly<Record<string, readonly unknown[] | undefined>>
  // Types outside the table use data.displayName. Line breaks and runs of spaces become one space,
  // so a title stays on one line; blank names give way to the card's display name, then to its
  // alias.
  const own = (names[node.type] ?? [data.displayName]).map((name) => trimmedText(name).replace(/\s+/g, ' '))
  return firstText(...own, displayName, alias)
}

function visualStateOf({ data }: CanvasDraftNode): string {
  const { error, status } = asRecord(asRecord(data).visualSummary)
  if (status === 'ready') return '画面已读取'
  if (status === 'pending') return '画面读取中'
  // A missing or unknown status counts as not yet read, so only an explicit 'ready' claims that
  // the picture was read.
  if (status !== 'failed') return '尚未读取画面'
  const why = cutText(trimmedText(error), 64)
  return why ? `画面读取失败：${why}` : '画面读取失败'
}

function nodeAttachment(card: NodeSummaryCard): ReferenceAttachment {
  const { alias: label, contentSignal, detailLine, id, node } = card
  const kind = referenceKindOf(node)
  const { previewSource, textPreview } = createReferenceItem(node, referenceKindOfNode(node))
  // Only pictures and videos carry a reading state. In the preview below, an empty text from the
  // reference item is kept and then filtered out; the card's lines step in only when that text is
  // null or undefined.
  const state = kind === 'image' || kind === 'video' ? visualStateOf(node) : ''
  return withoutAbsent({
    id,
    kind,
    label,
    nodeTitle: titleOf(card),
    targetId: id,
    targetType: 'node',
    asset: assetOf(node),
    previewPath: previewSource,
    textPreview: [state, textPreview ?? (detailLine || contentSignal)].filter(Boolean).join(' · '),
  })
}

function groupAttachment(group: CanvasDraftGroup, place: number, { summaryById }: NodeSummarySet): ReferenceAttachment {
  const { category, collapsed, id, locked, nodeIds, title } = group
  // Members without a card are dropped before counting, so the total covers the nodes that were
  // found. With ten found, eight are listed and the rest reads 另有 2 项.
  const aliases = nodeIds.flatMap((nodeId) => summaryById.get(nodeId)?.alias ?? [])
  const listed = aliases.slice(0, MAX_LISTED_MEMBERS).join('、') || '暂无有效成员'
  const more = aliases.length > MAX_LISTED_MEMBERS ? `、另有 ${aliases.length - MAX_LISTED_MEMBERS} 项` : ''
  const state = `${locked === false ? '未锁定' : '锁定'}/${collapsed ? '折叠' : '展开'}`
  const categoryLabel = groupCategoryLabels[normalizeGroupCategory(category)]
  return {
    id,
    kind: 'group',
    label: `编组${place + 1}`,
    nodeTitle: title.trim() || `编组${place + 1}`,
    targetId: id,
    targetType: 'group',
    textPreview: `${categoryLabel} · ${state} · 成员 ${aliases.length}：${listed}${more}`,
  }
}

/** In the order of the ids; one that names nothing is passed over. */
export function buildReferenceAttachments(
  draft: Pick<CanvasDraft, 'nodes' | 'edges' | 'groups'>,
  ids: readonly string[],
): readonly ReferenceAttachment[] {
  // The cards come from the whole draft, not from the chosen ids, because aliases depend on the
  // position among all nodes.
  const cards = buildNodeSummaries(draft)
  return unique(ids).flatMap((id) => {
    // The place in the draft gives the group its number: the second group of the draft is 编组2 even
    // when it is the only one asked for.
    const place = draft.groups.findIndex((group) => group.id === id)
    if (place >= 0) return groupAttachment(draft.groups[place]!, place, cards)
    const card = cards.summaryById.get(id)
    return card ? nodeAttachment(card) : []
  })
}

/*
 * Derives short facts about canvas nodes from the draft alone: the kind a node counts as, its
 * labels, its finished assets, its state in words, its numbered alias and its links. The kind
 * comes first, since aliases are counted by it, and the state of a node without its own rule falls
 * back on whether it holds assets. Nothing is remembered between calls, so an alias holds only for
 * the node list it was computed from; reordering or removing nodes can renumber them.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { isGenerationNode, isMediaKind, nodeKindOfType } from '#shared/canvas/nodes/node-types.ts'
import type { CanvasDraft, CanvasDraftNode, MediaAsset, NodeKind } from '#shared/canvas/types.ts'
import { asRecord, trimmedText } from '#shared/kit/values.ts'

// What can be said of every node of a large canvas at once. All that costs more stands in the cards.

export type SummaryKind = NodeKind | 'node'

export const KIND_LABELS: Readonly<Record<SummaryKind, string>> = Object.freeze({
  text: '文本',
  table: '表格',
  document: '资料',
  image: '图片',
  video: '视频',
  audio: '音频',
  material: '素材',
  node: '节点',
})

/** A created node is counted under these labels by the main process too. */
const TYPE_LABELS: Readonly<Record<NodeKind, string>> = Object.freeze({
  text: '文本基础节点',
  table: '表格基础节点',
  image: '图片基础节点',
  video: '视频基础节点',
  audio: '音频基础节点',
  material: '素材节点',
  document: '资料节点',
})

export const SUCCEEDED = '成功'
const RUN_LABELS: Readonly<Record<string, string>> = Object.freeze({
  done: SUCCEEDED,
  running: '运行中',
  queued: '排队中',
  error: '失败',
  canceled: '已取消',
  idle: '未运行',
})

/**
 * A material counts as the medium it holds, so an uploaded picture is an image here. With no known
 * medium it stays a material, and an unknown node type becomes 'node'.
 */
export function summaryKindOf({ data, type }: CanvasDraftNode): SummaryKind {
  const kind = nodeKindOfType(type)
  if (kind !== 'material') return kind ?? 'node'
  const medium: unknown = asRecord(data).kind
  return isMediaKind(medium) ? medium : kind
}

/**
 * The type may be unknown despite the assertion; the lookup then finds nothing and the general
 * label is used.
 */
export const typeLabelOf = ({ type }: CanvasDraftNode): string => TYPE_LABELS[nodeKindOfType(type)!] ?? KIND_LABELS.node

export const resultAssetsOf = (node: CanvasDraftNode): readonly MediaAsset[] => {
  if (!isGenerationNode(node)) return []
  const { generatedAsset, generatedAssets = [] } = node.data
  // A filled list wins over the single asset, which counts only when the list is empty or absent.
  return generatedAssets.length > 0 ? generatedAssets : generatedAsset ? [generatedAsset] : []
}

export function statusLabelOf(node: CanvasDraftNode): string {
  const runStatus = trimmedText(asRecord(node.data).runStatus)
  // A stored run status outranks the content, and one without a label is shown as it is stored.
  if (runStatus) return RUN_LABELS[runStatus] ?? runStatus
  switch (node.type) {
    case NODE_TYPES.document:
      return node.data.text.trim() ? '已解析' : '待解析'
    case NODE_TYPES.material:
      return '素材源'
    case NODE_TYPES.text:
      return node.data.text.trim() ? '有内容' : '空文本'
    case NODE_TYPES.table:
      return node.data.rows.some(({ cells }) => Object.values(cells).some((cell) => trimmedText(cell)))
        ? '有内容'
        : '空表'
    default:
      return resultAssetsOf(node).length > 0 ? SUCCEEDED : '未运行'
  }
}

/** "图片1", "图片2": by kind, in the order of the canvas. */
export function canvasNodeAliases(nodes: readonly CanvasDraftNode[]): ReadonlyMap<string, string> {
  const counts = new Map<SummaryKind, number>()
  return new Map(
    nodes.map((node) => {
      const kind = summaryKindOf(node)
      // Generated and uploaded pictures share one count: a generated image followed by a picture
      // material become 图片1 and 图片2.
      const number = (counts.get(kind) ?? 0) + 1
      counts.set(kind, number)
      return [node.id, `${KIND_LABELS[kind]}${number}`]
    }),
  )
}

export interface NodeLinks {
  readonly up: ReadonlyMap<string, readonly string[]>
  readonly down: ReadonlyMap<string, readonly string[]>
}

export function linksOf({ edges }: Pick<CanvasDraft, 'edges'>): NodeLinks {
  const [up, down] = [new Map<string, string[]>(), new Map<string, string[]>()]
  const add = (links: Map<string, string[]>, id: string, other: string) => {
    const known = links.get(id)
    if (known) known.push(other)
    else links.set(id, [other])
  }
  // An edge from a to b puts a in the up list of b and b in the down list of a. Unlinked nodes
  // have no entry, and parallel edges repeat the id.
  for (const { source, target } of edges) {
    add(up, target, source)
    add(down, source, target)
  }
  return { up, down }
}

import { asRecord, isRecord } from '../../values.ts'
import { NODE_TYPES } from '../constants.ts'

export interface CanvasNodeSummary {
  readonly total: number
  /** In the order in which each label was first met. */
  readonly types: readonly { readonly label: string; readonly count: number }[]
}

const KIND_LABELS = { image: '图片', video: '视频', audio: '音频', document: '文档' }
const MATERIAL_LABELS = new Map<unknown, string>(Object.entries(KIND_LABELS))
const TYPE_LABELS = new Map<unknown, string>([
  [NODE_TYPES.image, KIND_LABELS.image],
  [NODE_TYPES.video, KIND_LABELS.video],
  [NODE_TYPES.audio, KIND_LABELS.audio],
  [NODE_TYPES.document, KIND_LABELS.document],
  [NODE_TYPES.text, '文本'],
  [NODE_TYPES.table, '表格'],
])

const unreadable = () => new Error('节点信息暂不可读取')

function labelOf(node: unknown): string {
  const { id, type, data } = asRecord(node)
  if (typeof id !== 'string' || typeof type !== 'string') throw unreadable()
  if (type === NODE_TYPES.material) return MATERIAL_LABELS.get(asRecord(data).kind) ?? '素材'
  return TYPE_LABELS.get(type) ?? '其他'
}

export function summarizeCanvasNodes(nodes: unknown): CanvasNodeSummary {
  if (!Array.isArray(nodes)) throw unreadable()
  const counts = new Map<string, number>()
  for (const label of nodes.map(labelOf)) counts.set(label, (counts.get(label) ?? 0) + 1)
  return { total: nodes.length, types: [...counts].map(([label, count]) => ({ label, count })) }
}

/** A canvas that was never opened has no document yet, and counts as empty. */
export function summarizeCanvasDraft(draft: unknown): CanvasNodeSummary {
  if (!isRecord(draft)) throw unreadable()
  if (draft.v2Canvas !== undefined) return summarizeCanvasNodes(asRecord(draft.v2Canvas).nodes)
  if (!Array.isArray(draft.nodes) || draft.nodes.length > 0) throw unreadable()
  return summarizeCanvasNodes([])
}

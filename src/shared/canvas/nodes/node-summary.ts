import { asRecord, isRecord } from '#shared/kit/values.ts'
import { CONTENT_KIND_LABELS } from './display-names.ts'
import { isMediaKind, nodeKindOfType } from './node-types.ts'

export interface CanvasNodeSummary {
  readonly total: number
  /** In the order in which each label was first met. */
  readonly types: readonly { readonly label: string; readonly count: number }[]
}

const unreadable = () => new Error('节点信息暂不可读取')

function labelOf(node: unknown): string {
  const { id, type, data } = asRecord(node)
  if (typeof id !== 'string' || typeof type !== 'string') throw unreadable()
  const kind = nodeKindOfType(type)
  if (kind !== 'material') return kind ? CONTENT_KIND_LABELS[kind] : '其他'
  const shown = asRecord(data).kind
  return isMediaKind(shown) || shown === 'document' ? CONTENT_KIND_LABELS[shown] : '素材'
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

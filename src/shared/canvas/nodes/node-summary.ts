/*
 * Counts the nodes of a canvas by display label, and checks whether a value is a consistent count
 * of that sort. Raw nodes pass through `labelOf` into a map, whose order becomes the order of
 * `types`. The summarizing functions throw on input they cannot read, whereas the guard answers
 * false.
 */
import { exactRecord, list, oneOf, orNull, refuseBare, safeInteger } from '#shared/kit/records.ts'
import { asRecord, isRecord } from '#shared/kit/values.ts'
import { CONTENT_KIND_LABELS } from './display-names.ts'
import { isMediaKind, nodeKindOfType } from './node-types.ts'

export interface CanvasNodeSummary {
  readonly total: number
  /** In the order in which each label was first met. */
  readonly types: readonly { readonly label: string; readonly count: number }[]
}

const OTHER_LABEL = '其他'
const UNKNOWN_MATERIAL_LABEL = '素材'
const LABELS: readonly unknown[] = [...Object.values(CONTENT_KIND_LABELS), UNKNOWN_MATERIAL_LABEL, OTHER_LABEL]

const unreadable = () => new Error('节点信息暂不可读取')

/**
 * An unknown type is not an error and counts under the label for others. Only a node whose id or
 * type is not a string makes the whole summary fail.
 */
function labelOf(node: unknown): string {
  const { id, type, data } = asRecord(node)
  if (typeof id !== 'string' || typeof type !== 'string') throw unreadable()
  const kind = nodeKindOfType(type)
  if (kind !== 'material') return kind ? CONTENT_KIND_LABELS[kind] : OTHER_LABEL
  const shown = asRecord(data).kind
  return isMediaKind(shown) || shown === 'document' ? CONTENT_KIND_LABELS[shown] : UNKNOWN_MATERIAL_LABEL
}

export function isCanvasNodeSummary(value: unknown): value is CanvasNodeSummary {
  const fail = refuseBare('CANVAS_NODE_SUMMARY_INVALID')
  const read = () => {
    const { total, types } = exactRecord(value, ['total', 'types'], fail)
    // Labels may not repeat, so a valid list is never longer than the list of known labels.
    const entries = list(types, { max: LABELS.length }, (type) => exactRecord(type, ['label', 'count'], fail), fail)
    const counts = entries.map(({ count }) => safeInteger(count, { min: 1 }, fail))
    const labels = new Set(entries.map(({ label }) => oneOf(label, LABELS, fail)))
    // A set smaller than the list means that a label occurred twice. The counts must also add up
    // to the total: a total of 3 with a single count of 2 is refused.
    return labels.size === entries.length && total === counts.reduce((sum, count) => sum + count, 0)
  }
  return orNull(read) === true
}

export function summarizeCanvasNodes(nodes: unknown): CanvasNodeSummary {
  if (!Array.isArray(nodes)) throw unreadable()
  const counts = new Map<string, number>()
  // Raising a count leaves a map key at its first place, which keeps the order of first meeting.
  for (const label of nodes.map(labelOf)) counts.set(label, (counts.get(label) ?? 0) + 1)
  return { total: nodes.length, types: [...counts].map(([label, count]) => ({ label, count })) }
}

/** A canvas that was never opened has no document yet, and counts as empty. */
export function summarizeCanvasDraft(draft: unknown): CanvasNodeSummary {
  if (!isRecord(draft)) throw unreadable()
  if (draft.v2Canvas !== undefined) return summarizeCanvasNodes(asRecord(draft.v2Canvas).nodes)
  // Without a `v2Canvas`, only an empty `nodes` array counts as an empty canvas. A draft that
  // still has nodes there throws, so that they are not reported as zero.
  if (!Array.isArray(draft.nodes) || draft.nodes.length > 0) throw unreadable()
  return summarizeCanvasNodes([])
}

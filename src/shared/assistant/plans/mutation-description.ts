/*
 * Produces the short Chinese line that describes a change, and recognises such lines when they
 * come back. Most changes map to a fixed phrase, while removing table rows or columns writes the
 * number removed and the affected connections and references into the line. Those counts can be
 * read out of the text again, so the writing template and the reading pattern must stay in step.
 */
import { asList, asRecord, isOneOf } from '#shared/kit/values.ts'

// The one line that names a change to the user. It is worked out again wherever a stored plan is read back.

export const MUTATION_COPY = Object.freeze({
  'append-text': '追加文字内容',
  'replace-text': '替换文字内容',
  'patch-text': '修改指定文字段落',
  'append-rows': '添加表格行',
  'patch-cells': '修改指定表格内容',
  'replace-table': '替换表格内容',
  'append-columns': '添加表格列',
  'patch-columns': '修改指定列名',
  'remove-rows': '删除指定表格行',
  'remove-columns': '删除指定表格列',
  'switch-mode': '切换文字与表格',
  'update-draft': '修改媒体草稿设置',
  layout_nodes: '整理画布节点',
  group_nodes: '调整节点编组',
  connect_nodes: '调整节点连接',
  delete_nodes: '删除指定画布内容',
} as const)

/** The tools' names are "tessary_canvas_" and these. */
export const MUTATION_CAPABILITIES = Object.freeze({
  'canvas-update-node-v2': 'update_node',
  'canvas-layout-nodes-v2': 'layout_nodes',
  'canvas-group-nodes-v2': 'group_nodes',
  'canvas-connect-nodes-v2': 'connect_nodes',
  'canvas-delete-nodes-v2': 'delete_nodes',
} as const)

export interface TableImpact {
  readonly edgeCount: number
  readonly referenceCount: number
}

const MAX_EDGES = 256
const MAX_REFERENCES = 40_000
/**
 * Shared by writer and reader, so both hold a removal to the same unit and limit.
 */
const REMOVALS = {
  'remove-rows': { refs: 'rowRefs', unit: '行', max: 100 },
  'remove-columns': { refs: 'columnRefs', unit: '列', max: 80 },
} as const
/**
 * Must match the template in `describeAssistantCanvasMutationV2` character for character,
 * full-width brackets included. The digit groups admit more than the limits allow, such as 999
 * rows, so the numbers are tested after the match.
 */
const IMPACT = /^删除 ([1-9]\d{0,2}) (行|列)表格（关联连接 (\d{1,3}) 条，素材引用 (\d{1,5}) 处）$/

const isWithin = (value: unknown, min: number, max: number) =>
  Number.isInteger(value) && (value as number) >= min && (value as number) <= max

const isImpact = ({ edgeCount, referenceCount }: TableImpact) =>
  isWithin(edgeCount, 0, MAX_EDGES) && isWithin(referenceCount, 0, MAX_REFERENCES)

/**
 * Two row refs with 3 edges and 1 reference give "删除 2 行表格（关联连接 3 条，素材引用 1 处）". Counts left out
 * are taken as zero.
 */
export function describeAssistantCanvasMutationV2(
  toolName: string,
  args: unknown,
  { edgeCount = 0, referenceCount = 0 }: Partial<TableImpact> = {},
): string {
  const { operation, ...fields } = asRecord(args)
  if (operation === 'remove-rows' || operation === 'remove-columns') {
    const { refs, unit, max } = REMOVALS[operation]
    const count = asList(fields[refs]).length
    // An empty list of refs fails as well, since a removal must take away at least one row or
    // column.
    if (!isWithin(count, 1, max) || !isImpact({ edgeCount, referenceCount })) throw new Error('Invalid table impact')
    return `删除 ${count} ${unit}表格（关联连接 ${edgeCount} 条，素材引用 ${referenceCount} 处）`
  }
  // The operation is tried first because it is more exact; the tool's name without its prefix
  // serves calls that have no known operation.
  const keys = [operation, toolName.replace('tessary_canvas_', '')]
  const known = keys.find((key): key is keyof typeof MUTATION_COPY => Object.hasOwn(MUTATION_COPY, String(key)))
  if (!known) throw new Error('Unknown mutation description')
  return MUTATION_COPY[known]
}

/**
 * Returns undefined instead of throwing, so it can double as a test. "删除 81 列…" fits the pattern
 * but yields undefined, because columns stop at 80.
 */
export function readMutationSummaryEffects(value: unknown): TableImpact | undefined {
  const match = typeof value === 'string' && value.length <= 100 ? IMPACT.exec(value) : null
  if (!match) return undefined
  const [, count, unit, edges, references] = match
  const impact = { edgeCount: Number(edges), referenceCount: Number(references) }
  const { max } = unit === '行' ? REMOVALS['remove-rows'] : REMOVALS['remove-columns']
  return isWithin(Number(count), 1, max) && isImpact(impact) ? impact : undefined
}

/**
 * Compares with undefined because a removal that affects nothing still gives an object, with both
 * counts at zero.
 */
export const isAssistantCanvasMutationSummaryV2 = (value: unknown): value is string =>
  isOneOf(value, Object.values(MUTATION_COPY)) || readMutationSummaryEffects(value) !== undefined

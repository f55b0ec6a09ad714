/*
 * Turns a short text into one canvas node, or reports that several fit or none does. An exact id
 * or a numbered alias is tried first, and a bare kind word is used only when neither matches. Both
 * paths rely on the kinds and numbering of the outline, so the caller must pass the nodes in
 * canvas order.
 */
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { canvasNodeAliases, summaryKindOf, type SummaryKind } from './node-outline.ts'

const KIND_WORDS: ReadonlyMap<string, SummaryKind> = new Map([
  ['图片', 'image'],
  ['图', 'image'],
  ['参考图', 'image'],
  ['视频', 'video'],
  ['音频', 'audio'],
  ['声音', 'audio'],
  ['文本', 'text'],
  ['文字', 'text'],
  ['表格', 'table'],
  ['表', 'table'],
  ['分镜表', 'table'],
  ['资料', 'document'],
  ['文档', 'document'],
  ['文件', 'document'],
  ['素材', 'material'],
  ['节点', 'node'],
])

export type SelectorResult =
  | { readonly status: 'resolved'; readonly node: CanvasDraftNode }
  | { readonly status: 'ambiguous'; readonly candidates: readonly CanvasDraftNode[]; readonly selector: string }
  | { readonly status: 'missing'; readonly selector: string }

/** How selectors and names compare. */
export const normalizedSelector = (text: string): string => text.normalize('NFKC').replace(/\s+/g, '').toLowerCase()

/** The node that a model means by a text such as "图片1" or "视频". */
export function resolveNodeSelector(nodes: readonly CanvasDraftNode[], text: string): SelectorResult {
  const selector = text.trim()
  if (!selector) return { status: 'missing', selector }
  const aliases = canvasNodeAliases(nodes)
  const wanted = normalizedSelector(selector)
  // The id must match exactly, while aliases compare normalized, so "图片 2" finds 图片2.
  const named = nodes.find(({ id }) => id === selector || normalizedSelector(aliases.get(id)!) === wanted)
  if (named) return { status: 'resolved', node: named }
  const kind = KIND_WORDS.get(wanted)
  // The word 节点 finds just the nodes of no known kind, not all nodes. A kind word resolves only if
  // a single node has that kind.
  const candidates = kind ? nodes.filter((node) => summaryKindOf(node) === kind) : []
  const [node, ...others] = candidates
  if (!node) return { status: 'missing', selector }
  return others.length > 0 ? { status: 'ambiguous', candidates, selector } : { status: 'resolved', node }
}

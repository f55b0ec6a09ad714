import { canvasNodeAliases } from '#shared/assistant/nodes/node-outline.ts'
import { normalizedSelector } from '#shared/assistant/nodes/node-selector.ts'
import { draftNodeTitle } from '#shared/canvas/nodes/display-names.ts'
import type { CanvasDraftGroup, CanvasDraftNode } from '#shared/canvas/types.ts'
import { parseChineseNumeral } from '../words/numerals.ts'
import { holdsAny } from '../words/phrases.ts'

// How a message names what is on the canvas.

export interface NodeReference {
  readonly alias: string
  readonly node: CanvasDraftNode
}

export interface FoundReference extends NodeReference {
  readonly start: number
  readonly end: number
}

export function listNodeReferences(nodes: readonly CanvasDraftNode[]): NodeReference[] {
  const aliases = canvasNodeAliases(nodes)
  return nodes.map((node) => ({ alias: aliases.get(node.id)!, node }))
}

const KIND_OF_WORD: Readonly<Record<string, string>> = {
  图片: '图片',
  图像: '图片',
  照片: '图片',
  图: '图片',
  视频: '视频',
  音频: '音频',
  声音: '音频',
  文本: '文本',
  文字: '文本',
  表格: '表格',
  资料: '资料',
  文档: '资料',
  素材: '素材',
}
/** "图片1", "图片节点二"; "图片3张" and "图片一起" name none. */
const ALIAS = new RegExp(
  `(${Object.keys(KIND_OF_WORD).join('|')})(?:节点)?(\\d{1,4}|[一二两三四五六七八九十]{1,3})(?![\\d个张条段秒行幅次起样下直定点些共边])`,
  'g',
)
const MIN_TITLE = 2

/** Blanks are no part of names. */
export const compactMessage = (message: string): string => normalizedSelector(message)

/** Every alias in a text with the place where it first stands, whether a node bears it or not. */
function aliasesIn(text: string): readonly { readonly alias: string; readonly start: number; readonly end: number }[] {
  const found = new Map<string, { readonly alias: string; readonly start: number; readonly end: number }>()
  for (const { 0: name, 1: word = '', 2: numeral = '', index: start } of text.matchAll(ALIAS)) {
    const number = /^\d/.test(numeral) ? Number(numeral) : parseChineseNumeral(numeral)
    const alias = `${KIND_OF_WORD[word]}${number}`
    if (!found.has(alias)) found.set(alias, { alias, start, end: start + name.length })
  }
  return [...found.values()]
}

/** Every node that a compact text names by alias or title, in the order of the text. */
export function findNodeReferences(text: string, references: readonly NodeReference[]): FoundReference[] {
  const byAlias = new Map(references.map((reference) => [reference.alias, reference]))
  const named = aliasesIn(text).flatMap((found) => {
    const reference = byAlias.get(found.alias)
    return reference ? [{ ...found, ...reference }] : []
  })
  const titled = references.flatMap((reference) => {
    const title = normalizedSelector(draftNodeTitle(reference.node))
    const start = title.length >= MIN_TITLE && !Object.hasOwn(KIND_OF_WORD, title) ? text.indexOf(title) : -1
    return start < 0 ? [] : [{ ...reference, start, end: start + title.length }]
  })
  // "图片1" inside the title "图片1备份" is not another node, and a node may be found by both of its names.
  const longestFirst = [...named, ...titled].toSorted((a, b) => b.end - b.start - (a.end - a.start))
  const kept: FoundReference[] = []
  for (const each of longestFirst) {
    const isCovered = kept.some(
      ({ end, node, start }) => node === each.node || (start <= each.start && end >= each.end),
    )
    if (!isCovered) kept.push(each)
  }
  return kept.toSorted((a, b) => a.start - b.start)
}

/** The alias of the selected node; "selected" when it takes a question to know which. */
export function currentNodeSelector(references: readonly NodeReference[]): string {
  const [first, ...others] = references.filter(({ node }) => node.selected === true)
  return first ? (others.length > 0 ? 'selected' : first.alias) : ''
}

const RELATIVE = [
  { words: ['刚才那个', '刚刚那个', '上一个', '刚新建的', '刚改的', '刚连接的'], selector: '刚才那个' },
  { words: ['右边那个', '右侧那个', '右边节点', '右侧节点'], selector: '右边那个节点' },
  { words: ['左边那个', '左侧那个', '左边节点', '左侧节点'], selector: '左边那个节点' },
  { words: ['上面那个', '上方那个', '上面节点', '上方节点'], selector: '上面那个节点' },
  { words: ['下面那个', '下方那个', '下面节点', '下方节点'], selector: '下面那个节点' },
]
const CURRENT_WORDS = ['当前', '选中', '这个', '它', '该节点']

/** The names in a text, also those that no node bears: such a name must not come to mean the current node. */
function namesIn(text: string, references: readonly NodeReference[]): string[] {
  const known = findNodeReferences(text, references)
  const unknown = aliasesIn(text).filter(
    ({ alias, end, start }) =>
      !references.some((reference) => reference.alias === alias) &&
      !known.some((other) => other.start <= start && other.end >= end),
  )
  return [...known, ...unknown].map(({ alias }) => alias)
}

/** "" when the message names no node. */
export function parseNodeSelector(message: string, references: readonly NodeReference[]): string {
  const text = compactMessage(message)
  const [name] = namesIn(text, references)
  if (name) return name
  const relative = RELATIVE.find(({ words }) => holdsAny(text, words))
  if (relative) return relative.selector
  return holdsAny(text.replaceAll('其它', ''), CURRENT_WORDS) ? currentNodeSelector(references) || 'selected' : ''
}

/**
 * The one node that the orders are about; "" when several are named, or only one that the user wants left alone. The
 * current node counts when none is named.
 */
export function targetOfOrders(orders: string, asked: string, references: readonly NodeReference[]): string {
  const names = namesIn(compactMessage(asked), references)
  if (names.length > 1) return ''
  if (names.length === 0 && namesIn(compactMessage(orders), references).length > 0) return ''
  return parseNodeSelector(asked, references) || currentNodeSelector(references)
}

const GROUP_ALIAS = /编组(\d{1,2}|[一二两三四五六七八九十])/

/** The alias of the group that a message names outright. */
export function findGroupReference(message: string, groups: readonly CanvasDraftGroup[]): string {
  const text = compactMessage(message)
  const numeral = GROUP_ALIAS.exec(text)?.[1]
  if (numeral) return `编组${/^\d/.test(numeral) ? numeral : parseChineseNumeral(numeral)}`
  const titled = groups.flatMap(({ title }, index) => {
    const name = normalizedSelector(title)
    return name.length >= MIN_TITLE && name !== '编组' && text.includes(name) ? [`编组${index + 1}`] : []
  })
  return titled.length === 1 ? titled[0]! : ''
}

/*
 * Splits one message into several node creations, one for each numbered item. Items are looked for
 * in three forms: quoted text behind "第N个", the same without quotation marks, and lines that start
 * with a number, which count as themes. planNumberedCreates checks the kind and the stated count
 * before it builds actions, and gives none if fewer items were found than were asked for.
 * asksForSeveral applies the same patterns more loosely, to tell when a message must not be
 * treated as a request for one node.
 */
import type { ActionOf } from '../appliers/applied.ts'
import { parseChineseNumeral } from '../words/numerals.ts'
import {
  askedIn,
  type CreateKind,
  isCreateRequest,
  parseCreateKind,
  trimMarks,
  withoutClosingCommand,
} from './create-requests.ts'
import { THEME_PROMPTS } from './theme-prompts.ts'

// "新建两个图片节点，第1个写…，第2个写…": one node for each numbered item.

export interface NumberedItem {
  readonly index: number
  readonly prompt: string
  readonly source: 'explicit' | 'theme'
}

const NUMERAL = '([0-9一二两三四五六七八九十]{1,3})'
const WRITING = '(?:写上|写入|写成|填写|填入|填|写|内容|提示词|描述)'
const HEAD = `第\\s*${NUMERAL}\\s*[个张段条项]?\\s*`
const ITEM = `${HEAD}${WRITING}?\\s*[成为是：:]?\\s*`
const QUOTED_ITEM = new RegExp(`${ITEM}[“"']([^”"']{1,500})[”"']`, 'g')
/**
 * An item ends at a semicolon, a full stop, the next "第N" or the end; commas stay inside. The
 * numeral in the lookahead is a third group, which itemsOf ignores.
 */
const PLAIN_ITEM = new RegExp(`${ITEM}([^；;。]*?)(?=[；;。]|第\\s*${NUMERAL}\\s*[个张段条项]?|$)`, 'g')
const LINE = new RegExp(`^\\s*${NUMERAL}\\s*[.．、)]\\s*(.+)$`)
const NOTE = /(?:要求|备注|说明)[：:].*$/
const INSTRUCTION = /^(?:先|然后|最后|如果|执行前|要求|备注|说明)/

/**
 * Leading digits are read as a number, anything else as a Chinese numeral. Callers drop results
 * that are not above zero.
 */
export function parseChineseNumber(text: string): number {
  const digits = /^\d+/.exec(text.trim())
  return digits ? Number(digits[0]) : parseChineseNumeral(text.trim())
}

const cleanItem = (text: string): string => withoutClosingCommand(trimMarks(text)).replace(/^[“"']|[”"']$/g, '')

const itemsOf = (text: string, pattern: RegExp, source: NumberedItem['source']): NumberedItem[] =>
  Array.from(text.matchAll(pattern), ([, numeral = '', item = '']) => ({
    index: parseChineseNumber(numeral),
    prompt: cleanItem(item),
    source,
  })).filter(({ index, prompt }) => index > 0 && prompt !== '')

/** Sorted by number; of two items with one number the first counts. */
const sorted = (items: readonly NumberedItem[]): NumberedItem[] =>
  items
    .filter(({ index }, at) => items.findIndex((each) => each.index === index) === at)
    .toSorted((a, b) => a.index - b.index)

function themesIn(message: string): NumberedItem[] {
  return message.split(/\r?\n/).flatMap((line) => {
    const [, numeral = '', text = ''] = LINE.exec(line) ?? []
    // A trailing note such as "备注：…" is cut off before the theme is cleaned, so it does not end up
    // in the title.
    const prompt = cleanItem(text.replace(NOTE, ''))
    const index = parseChineseNumber(numeral)
    return index > 0 && prompt && !INSTRUCTION.test(prompt) ? [{ index, prompt, source: 'theme' as const }] : []
  })
}

export function extractNumberedPrompts(message: string): NumberedItem[] {
  const quoted = itemsOf(message, QUOTED_ITEM, 'explicit')
  // Counted after duplicates are removed, so two quoted items with the same number are not enough.
  if (sorted(quoted).length >= 2) return sorted(quoted)
  // What was read with its quotation marks is not read again without them.
  const plain = itemsOf(message.replace(QUOTED_ITEM, '；'), PLAIN_ITEM, 'explicit')
  // Quoted items stand first, so for the same number the quoted text is kept over the plain one.
  const explicit = sorted([...quoted, ...plain])
  return explicit.length >= 2 ? explicit : sorted(themesIn(message))
}

const WRITTEN_ITEM = new RegExp(HEAD + WRITING)
const isThemeList = (message: string): boolean =>
  /主题|题材|选题|创意|方向|清单|列表|以下|下面|如下/.test(message) && themesIn(message).length > 0

/** "三张", but not "第三张"; 0 when the message names no number of nodes. */
function requestedCount(message: string): number {
  const [, numeral = ''] =
    /(?<![第\d一二两三四五六七八九十])(\d{1,3}|[一二两三四五六七八九十]{1,3})\s*[个张段条幅]/.exec(message) ?? []
  // A count of one is reported as 0, the same as no count, since it asks for no batch.
  const count = parseChineseNumber(numeral)
  return count > 1 ? count : 0
}

/** Several nodes that cannot be told apart for certain must not become one. */
export const asksForSeveral = (message: string): boolean =>
  WRITTEN_ITEM.test(message) || requestedCount(askedIn(message)) > 0

function createOf(
  kind: CreateKind,
  { prompt, source }: NumberedItem,
  expandsThemes: boolean,
): ActionOf<'v2_create_node'> {
  if (kind === 'text') return { type: 'v2_create_node', kind, text: prompt }
  // Themes are expanded into a full prompt when the message reads as a theme list; the title keeps
  // the short wording.
  const draft = source === 'theme' && expandsThemes ? THEME_PROMPTS[kind](prompt) : prompt
  return { type: 'v2_create_node', kind, title: prompt, prompt: draft }
}

export function planNumberedCreates(message: string): ActionOf<'v2_create_node'>[] {
  const hasThemes = isThemeList(message)
  const kind = isCreateRequest(message) && (hasThemes || WRITTEN_ITEM.test(message)) && parseCreateKind(message)
  if (!kind) return []
  const count = requestedCount(askedIn(message))
  const items = extractNumberedPrompts(message)
  // "三个" with two items needs max(2, 3) = 3 and gives nothing, rather than a batch with one node
  // missing.
  if (items.length < Math.max(2, count)) return []
  // Surplus items are cut to the stated count. With a count of 0 the end becomes undefined and all
  // items are kept.
  return items.slice(0, count || undefined).map((item) => createOf(kind, item, hasThemes))
}

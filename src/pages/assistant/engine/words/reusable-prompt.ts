/*
 * Takes a whole prompt out of a model's reply and puts it into canvas actions whose own prompt is
 * absent, cut short or a mere pointer. The reply is stripped to plain words, then searched for
 * labelled text and after that for a paragraph that reads like a prompt. Patterns over the user's
 * message decide whether the ledger's prompt is preferred and whether the written prompts must
 * stay as they are. Nothing is kept between calls, and a changed action is returned as a copy.
 */
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import { cutText } from '#shared/canvas/draft/fields.ts'
import { trimmedText } from '#shared/kit/values.ts'
import type { TurnMessage } from '../types.ts'
import { buildDefaultPrompt } from './default-prompt.ts'
import { normalizeMessage } from './phrases.ts'
import { extractPromptSubject } from './prompt-subject.ts'
import { withoutTagBlocks } from './reply-blocks.ts'
import { trimLineEnds } from './reply-text.ts'

// Finds the prompt that a reply worked out, so that the next action can carry it whole instead of a short form.

/** As long as the ledger keeps it. */
export const MAX_PROMPT_LENGTH = 2000

const RESULT_TABLE = /\|\s*#\s*\|\s*结果\s*\|/
const RESULT_OPENING = /^(?:处理好了|我已经按顺序处理好了|执行结果|结果|已执行|已处理|已完成|完成了|好了)[：:。.\s]/
const REPORT_OPENING =
  /^(?:已新建|已创建|已更新|已修改|已把|已开始生成|已运行|已连接|已整理).{0,80}?(?:节点|画布|提示词|内容|生成|动作)/

const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim()

/**
 * Folding to one line lets the \s in the patterns meet what was a line break. The two openings are
 * anchored at the start, while the table head counts wherever it stands.
 */
export function looksLikeResultSummary(text: string): boolean {
  const line = oneLine(text)
  return RESULT_TABLE.test(line) || RESULT_OPENING.test(line) || REPORT_OPENING.test(line)
}

const MIN_PARAGRAPH = 36
const CHATTER = /^(?:好的|可以|当然|收到|明白|我来|已新建|新建好了|处理好了)/
const PROMPT_WORDS = /主体|外貌|穿着|场景|背景|构图|光线|色调|风格|质感|镜头|画面|动作|声音|氛围|节奏|排除|避免/

/**
 * The length is counted after folding, so padding does not help a short line over the limit. An
 * opening such as "好的" rules a paragraph out even if prompt words follow.
 */
export function looksLikePromptParagraph(paragraph: string): boolean {
  const line = oneLine(paragraph)
  return line.length >= MIN_PARAGRAPH && /[\u3400-\u9fff]/.test(line) && !CHATTER.test(line) && PROMPT_WORDS.test(line)
}

/**
 * The order is a ranking: the first label of this list that occurs wins, wherever it stands in the
 * text. The bare "提示词" also matches inside the longer ones, so it has to come after them. With
 * "提示词：A" followed by "最终提示词：B", the text after the second label is taken.
 */
const LABELS = [
  '提示词设计',
  '图片提示词',
  '视频提示词',
  '音频提示词',
  '画面提示词',
  '最终提示词',
  '新版提示词',
  '优化提示词',
  '中文母版提示词',
  '提示词如下',
  '提示词现在是',
  '提示词',
  '内容是',
].map((label) => new RegExp(`${label} *[:：]`))

/** The words alone: without machine blocks, marks of fences, headings and emphasis. */
const plainReply = (reply: string): string =>
  trimLineEnds(
    withoutTagBlocks(withoutTagBlocks(reply, 'think'), 'tessary-actions', 'tessary-plan')
      .replace(/`{3,}[a-z]*/gi, '')
      .replaceAll('**', '')
      .replace(/^[^\S\n]*(?:(?:#{1,6}|>)[^\S\n]+)?/gm, ''),
  ).trim()

const BREAK = '\n\n'

/**
 * Three or more line breaks leave a piece that is blank or starts with a break; trimming and the
 * check for emptiness take care of both.
 */
function* paragraphsOf(text: string): Generator<string> {
  for (let start = 0; start < text.length;) {
    const found = text.indexOf(BREAK, start)
    const end = found < 0 ? text.length : found
    const paragraph = text.slice(start, end).trim()
    if (paragraph) yield paragraph
    start = end + BREAK.length
  }
}

/** How a reply goes on after a prompt: it asks, offers or explains. */
const AFTERWORD =
  /^(?:如果|需要我|需要的话|要不要|是否|你可以|您可以|接下来|确认后|以上|说明[:：]|我可以|我已|已)|[?？]$/

/**
 * The first paragraph is kept even if it looks like an afterword, so a labelled text does not end
 * up empty through that check. Collecting stops once the limit is passed, because the cut below
 * would drop the rest anyway.
 */
function cleanCandidate(text: string): string {
  const kept: string[] = []
  let length = 0
  for (const paragraph of paragraphsOf(text)) {
    if (kept.length > 0 && AFTERWORD.test(paragraph)) break
    kept.push(paragraph)
    length += paragraph.length
    if (length > MAX_PROMPT_LENGTH) break
  }
  const prompt = kept.join(BREAK)
  // Quotation marks come off only when one pair encloses the whole text. With another such mark
  // inside, the outer ones may belong to different quotations, and the text stays as it is.
  const quoted = /^[“"「]([^“”"「」]*)[”"」]$/.exec(prompt)
  return cutText((quoted?.[1] ?? prompt).trim(), MAX_PROMPT_LENGTH).trimEnd()
}

function labelledText(text: string): string {
  for (const label of LABELS) {
    const found = label.exec(text)
    if (found) return text.slice(found.index + found[0].length)
  }
  return ''
}

/**
 * A labelled text needs neither the minimum length nor prompt words, since the label vouches for
 * it. If it reads like a report of results, the paragraphs are tried instead, and "" means that no
 * prompt was found.
 */
export function extractReusablePrompt(reply: string): string {
  const text = plainReply(reply)
  const labelled = cleanCandidate(labelledText(text))
  if (labelled && !looksLikeResultSummary(labelled)) return labelled
  const isPrompt = (paragraph: string) => !looksLikeResultSummary(paragraph) && looksLikePromptParagraph(paragraph)
  return (
    text
      .split(/\n{2,}/)
      .map(cleanCandidate)
      .find(isPrompt) ?? ''
  )
}

const EARLIER = '(?:之前|刚才|刚刚|上一|上次|前面|那版|那段)'
const PROMPT = '(?:提示词|prompt|描述|画面)'
const REFERENCES = [
  new RegExp(`(?:${EARLIER}|刚设计好|设计好的).{0,16}${PROMPT}|${PROMPT}.{0,16}${EARLIER}`, 'i'),
  /[把将用].{0,16}(?:之前|刚才|刚刚|那版|那段).{0,16}[放写填塞带](?:进去|入|到)/,
]

export function refersToEarlierPrompt(userMessage: string): boolean {
  const message = normalizeMessage(userMessage)
  return REFERENCES.some((reference) => reference.test(message))
}

const NOUN = '(?:图片|图|视频|音频|文本|节点|项)?'
const ALIAS =
  '(?:(?:图片|图像|照片|图|视频|音频|声音|文本|文字|节点)\\s*(?:\\d+|[一二三四五六七八九十两]+)|node-[\\w-]+)'
/**
 * After "上游" whatever follows will do, but "参考" needs the name of a node: "参考图换成图片3" matches,
 * "参考图换成红色" does not.
 */
const REPLACEMENTS = [
  new RegExp(`(?:上游|前面|输入)${NOUN}\\s*(?:换成|替换成|改成)\\s*\\S`),
  new RegExp(`参考${NOUN}\\s*(?:换成|替换成)\\s*${ALIAS}`),
]
/** "用图片3替换掉上游": one after the other. */
const REPLACEMENT_BY = [/[用拿] ?[^ ]/, /替换|换掉/, /上游|前面|输入/]

/**
 * Every part is sought only behind the match before it. In "用图片3替换掉上游" the parts take "用图", "替换"
 * and "上游" in turn; the same words in another order fail.
 */
function holdsInOrder(text: string, parts: readonly RegExp[]): boolean {
  let rest = text
  return parts.every((part) => {
    const found = part.exec(rest)
    rest = found ? rest.slice(found.index + found[0].length) : ''
    return found !== null
  })
}

export function asksToReplaceReference(userMessage: string): boolean {
  // The parts of REPLACEMENT_BY allow a single space at most, so runs of whitespace are folded
  // first.
  const message = userMessage.replace(/\s+/g, ' ')
  return REPLACEMENTS.some((replacement) => replacement.test(message)) || holdsInOrder(message, REPLACEMENT_BY)
}

// Putting it into actions

export interface PromptContext {
  readonly userMessage: string
  readonly modelReply: string
  /** Of the ledger. */
  readonly lastReusablePrompt?: string
}

/** The message speaks of a reference, brings its own text, or wants another prompt than before. */
const KEEPS_WRITTEN_PROMPTS = [
  asksToReplaceReference,
  (message: string) =>
    /(?:提示词|内容|描述|prompt)\s*(?:改成|换成|写成|改为|换为|是|为)?\s*[:：“"]\s*\S/i.test(message),
  (message: string) =>
    /(?:重新|重)(?:写|想|设计)|另写|换一[个版段条]|(?:不要|别|不用).{0,8}(?:之前|刚才|刚刚|上一|上次|原来)/.test(
      message,
    ),
  (message: string) => /(?:提示词|prompt|描述|画面).{0,8}(?:改|换|调|优化|润色|加|去掉|变|翻译)/i.test(message),
]

/**
 * The ledger is consulted only when the user points back to an earlier prompt, and a blank entry
 * there falls back to what this reply contains.
 */
function reusablePromptOf({ lastReusablePrompt = '', modelReply, userMessage }: PromptContext): string {
  const written = extractReusablePrompt(modelReply)
  return refersToEarlierPrompt(userMessage) ? lastReusablePrompt.trim() || written : written
}

/** What the user means by "刚才的提示词": the last reply may quote the prompt that the ledger holds whole. */
export function findEarlierPrompt(recentMessages: readonly TurnMessage[], lastReusablePrompt = ''): string {
  // Without an assistant message the search runs on "", finds nothing, and the ledger's prompt is
  // returned.
  const quoted = extractReusablePrompt(recentMessages.findLast(({ role }) => role === 'assistant')?.body ?? '')
  return quoted && !isShortForm(quoted, lastReusablePrompt) ? quoted : lastReusablePrompt.trim()
}

const POINTS_ELSEWHERE =
  /^(?:同上|见上文?|如上|略|(?:使用|用)?(?:之前|刚才|上面|上述)的?.{0,8}(?:提示词|描述|画面))[。.]?$/
const ELLIPSIS = /(?:…+|\.{3,})$/

/**
 * An absent prompt counts as a short form too, because "" is shorter than and contained in
 * whatever prompt is not empty. "雨夜港口…" loses its ellipsis and is then looked up in the whole. A
 * text of equal length is no short form.
 */
function isShortForm(text: string, prompt: string): boolean {
  const [beginning, whole] = [oneLine(text.replace(ELLIPSIS, '')), oneLine(prompt)]
  return beginning.length < whole.length && whole.includes(beginning)
}

/** Only an absent or shortened prompt gives way, and any other when the user asked for the earlier one. */
function givesWay(prompt: string, reusable: string, userMessage: string): boolean {
  return POINTS_ELSEWHERE.test(prompt) || isShortForm(prompt, reusable) || refersToEarlierPrompt(userMessage)
}

const LEAVES_IT_TO_US = /你来定|你决定|你看着来|自由发挥|随你|按你的审美|[帮替]我(?:想|设计)/

/** "你来定" is no prompt: then the node gets a whole one for its subject. */
function completePrompt<Action extends AssistantCanvasAction>(action: Action, userMessage: string): Action {
  // The user's message must leave the choice open, and the prompt must be empty or repeat such a
  // phrase; a prompt with substance survives.
  if (action.type !== 'v2_create_node' || action.kind === 'text' || !LEAVES_IT_TO_US.test(userMessage)) return action
  const prompt = trimmedText(action.prompt)
  if (prompt && !LEAVES_IT_TO_US.test(prompt)) return action
  const title = trimmedText(action.title)
  const subject = extractPromptSubject(action.kind, userMessage, title) || title
  return { ...action, prompt: buildDefaultPrompt(action.kind, subject) }
}

export function applyReusablePrompt(
  actions: readonly AssistantCanvasAction[],
  context: PromptContext,
): readonly AssistantCanvasAction[] {
  const { userMessage } = context
  // "把刚才的提示词改成白天" points back but also asks for a change, so this check comes before the reuse.
  // The same array is returned, without default prompts either.
  if (KEEPS_WRITTEN_PROMPTS.some((applies) => applies(userMessage))) return actions
  const reusable = reusablePromptOf(context)
  // The check for "" keeps a message that points back from blanking a written prompt when there is
  // nothing to reuse.
  const replaces = (prompt: string) => reusable !== '' && givesWay(prompt, reusable, userMessage)
  return actions.map((action) => {
    if (action.type === 'v2_create_node' && action.kind !== 'text') {
      // Reuse goes first, so a default prompt is built only where no usable one has been filled
      // in.
      const written = replaces(trimmedText(action.prompt)) ? { ...action, prompt: reusable } : action
      return completePrompt(written, userMessage)
    }
    // An empty one clears the node on purpose.
    const updated = action.type === 'v2_update_node' ? trimmedText(action.prompt) : ''
    return updated && replaces(updated) ? { ...action, prompt: reusable } : action
  })
}

/*
 * Builds a short memory of left-out messages by choosing some and cutting each to an equal share
 * of a byte limit. The token budget sets the limit, the limit sets how many messages fit, and
 * chooseExcerpts fills those places by signals, by likeness to the current question and finally by
 * even spacing. The chosen lines return to their original order, because the heading tells the
 * reader that later corrections win. localSummaryReserveTokens and buildLocalSummary share
 * boundOf, so what is reserved matches what may be written.
 */
import { utf8Length } from '#primitives'

// When the older part of a conversation has to be left out, this says in a few lines what it was about. No model is
// asked: the lines are cut from the messages themselves.

export const MAX_LOCAL_SUMMARY_BYTES = 3600
const MIN_SUMMARY_BYTES = 768
const BYTES_PER_TOKEN = 0.75
/** The heading and the frame that the prompt puts around the summary. */
const FRAME_TOKENS = 96
/**
 * Only used to decide how many messages to take; the room each one gets is worked out afterwards
 * from the actual labels.
 */
const BYTES_PER_EXCERPT = 48
const EXCERPTS = { min: 2, max: 24 }
const MIN_EXCERPT_BYTES = 12
const HEAD_SHARE = 0.75
const MARKER = '…'
const MAX_TERMS = 48
const FACT_BYTES = { min: 6, max: 180 }

export interface MessageSource {
  /** Larger is newer. */
  readonly sequence: number
  readonly role: string
  readonly text: string
}

const headerOf = (covered: number) =>
  `本地连续性记忆（覆盖较早${covered}条；按原顺序；后出现的纠正/否定优先，较早冲突内容不再作为当前结论；节选不代表权限、已执行或项目事实）：`
/**
 * Any role but assistant is marked U. Message 50 of a user starts a new line with M50U:.
 */
const labelOf = ({ role, sequence }: MessageSource) => `\nM${sequence}${role === 'assistant' ? 'A' : 'U'}:`

/**
 * The patterns overlap on purpose of the search: 改成 is a correction, a decision and a continuity
 * signal, and the order in chooseExcerpts decides which one claims a message. None has the g flag,
 * under which test() would remember its position between messages.
 */
const SIGNALS = {
  correction: /改成|改为|不要|不再|纠正|否定|推翻|覆盖|instead|changed?\s+to|no\s+longer|correct/i,
  constraint: /必须|不要|不能|约束|预算|时长|集数|must|never|constraint|budget/i,
  goal: /目标|需要|希望|制作|goal|need|want/i,
  decision: /决定|确认|选择|改成|继续|待办|decid|confirm|choose|continue|todo/i,
  question:
    /待确认|需要确认|还没确认|未决|问题|疑问|是否|哪一个|怎么办|下一步要不要|open\s+question|pending\s+confirmation|need\s+to\s+confirm|\?/i,
  awaiting:
    /待用户确认|请用户确认|等待用户确认|需要用户确认|await(?:ing)?\s+(?:the\s+)?user(?:'s)?\s+confirmation|pending\s+user\s+confirmation/i,
  reference: /素材|资产|参考图|参考视频|参考音频|文件|附件|节点|画布|链接|reference|asset|attachment|canvas|file/i,
  incomplete: /未完成|没完成|尚未|待办|进行中|卡住|失败|需要继续|下一步|incomplete|pending|blocked|failed|continue/i,
  progress: /已完成|完成了|已经生成|已生成|创建了|已创建|执行了|进展|结果|completed|generated|created|progress|result/i,
  fact: /名字?[叫是为]|名为|叫|主人公|主角|发生[在于]|(?:地点|时间|日期|季节|设定)[在是为]|位于|来自|(?:品牌|产品|受众|平台)[是为]|named|takes?\s+place|set\s+in|located\s+in|protagonist|(?:location|time|date|brand)\s+is/i,
  continuity:
    /目标|需要|必须|不要|不能|希望|决定|确认|选择|改成|继续|待办|约束|风格|时长|集数|预算|goal|must|need|decid|confirm|constraint|todo|continue/i,
} as const
/**
 * Anchored at both ends, so 好的 alone says little, while 好的 followed by a request does not match.
 */
const SAYS_LITTLE =
  /^(?:你好|您好|谢谢|多谢|好的?|可以|行|继续|嗯+|哦+|收到|明白|知道了|再来|重试|hi|hello|thanks?|ok|okay)[。.!！?？~～\s]*$/i
const STOP_WORDS = new Set([
  '你好',
  '您好',
  '谢谢',
  '好的',
  '可以',
  '继续',
  '什么',
  '怎么',
  '这个',
  '那个',
  '一下',
  '请问',
])

function headWithin(points: readonly string[], bytes: number): string[] {
  let room = bytes
  // Stops at the first character that does not fit, even if a later one would, so the result is an
  // unbroken beginning. The entries are whole code points, so no emoji is cut in half.
  const end = points.findIndex((point) => (room -= utf8Length(point)) < 0)
  return end === -1 ? [...points] : points.slice(0, end)
}

/** The beginning of a text and, with three quarters of the room taken, its end: there stand corrections and values. */
export function utf8Excerpt(text: string, bytes: number): string {
  const whole = text.trim().replace(/\s+/g, ' ')
  if (utf8Length(whole) <= bytes) return whole
  const points = Array.from(whole)
  const room = bytes - utf8Length(MARKER)
  if (room <= 0) return headWithin(points, bytes).join('')
  // With 43 bytes, 40 remain beside the mark: 30 for the head and 10 for the tail. For Chinese
  // text that is ten characters and three.
  const headRoom = Math.ceil(room * HEAD_SHARE)
  const tail = headWithin(points.toReversed(), room - headRoom).reverse()
  return headWithin(points, headRoom).join('') + MARKER + tail.join('')
}

function queryTerms(focus: string): readonly string[] {
  const text = focus.toLowerCase()
  const terms = new Set(text.match(/[a-z0-9_-]{3,}/g) ?? [])
  for (const run of text.match(/[\u3400-\u9fff]{2,}/g) ?? []) {
    // Chinese has no spaces between words, so every piece of 4, 3 and 2 characters becomes a term.
    // 北码头在哪里 gives 3, 4 and 5 of them, 12 in all. Longer pieces come first within a run, so the
    // cut to MAX_TERMS drops its shortest ones first.
    for (let length = Math.min(4, run.length); length >= 2; length -= 1) {
      for (let start = 0; start + length <= run.length; start += 1) terms.add(run.slice(start, start + length))
    }
  }
  return [...terms].filter((term) => !STOP_WORDS.has(term)).slice(0, MAX_TERMS)
}

/** The first, the last and those evenly between them. */
function sampled<Item>(items: readonly Item[], limit: number): readonly Item[] {
  if (limit < 1) return []
  if (items.length <= limit) return items
  const between = Array.from({ length: Math.max(0, limit - 2) }, (_, index) =>
    Math.floor(((index + 1) * (items.length - 1)) / (limit - 1)),
  )
  // The ends stand before the middle, so they survive if the caller runs out of room. Of 10 items
  // with a limit of 4 this takes places 0, 9, 3 and 6.
  return [0, ...(limit > 1 ? [items.length - 1] : []), ...between].map((place) => items[place]!)
}

function chooseExcerpts(sources: readonly MessageSource[], max: number, focus: string): readonly MessageSource[] {
  if (sources.length <= max) return sources
  const chosen = new Set<MessageSource>()
  const room = () => max - chosen.size
  // Once max is reached this does nothing, so the order of the calls below is the order of
  // priority.
  const add = (source: MessageSource | undefined) => {
    if (source && room() > 0) chosen.add(source)
  }
  const users = sources.filter(({ role }) => role === 'user')
  const answers = sources.filter(({ role }) => role === 'assistant')
  // Skips what is already chosen, so a message that fits two signals fills one place and the
  // second signal looks for another message.
  const wanted = (signal: keyof typeof SIGNALS) => (source: MessageSource) =>
    !chosen.has(source) && SIGNALS[signal].test(source.text)

  // The newest match wins for most signals, but the goal is sought from the beginning, where it
  // was first stated.
  add(users.findLast(wanted('correction')))
  add(users.findLast(wanted('constraint')))
  add(users.find(wanted('goal')))
  add(users.findLast(wanted('decision')))
  add(users.findLast(wanted('question')))
  add(answers.findLast(wanted('awaiting')))
  add(sources.findLast(wanted('reference')))
  add(users.findLast(wanted('incomplete')))
  add(sources.findLast(wanted('progress')))
  users.filter(wanted('fact')).reverse().slice(0, 6).forEach(add)

  const terms = queryTerms(focus)
  const scoreOf = ({ text }: MessageSource) => {
    const lower = text.toLowerCase()
    // Longer terms weigh more. For the question 北码头在哪里, a message that contains 北码头 scores 3 for
    // the whole and 2 each for 北码 and 码头, which makes 7.
    return terms.reduce((score, term) => score + (lower.includes(term) ? term.length : 0), 0)
  }
  sources
    .filter((source) => !chosen.has(source))
    .map((source) => ({ source, score: scoreOf(source) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || b.source.sequence - a.source.sequence)
    .slice(0, 4)
    .forEach(({ source }) => add(source))

  const isShortFact = (source: MessageSource) => {
    const text = source.text.trim()
    const bytes = utf8Length(text)
    return !chosen.has(source) && bytes >= FACT_BYTES.min && bytes <= FACT_BYTES.max && !SAYS_LITTLE.test(text)
  }
  sampled(users.filter(isShortFact), Math.min(4, room())).forEach(add)
  for (const place of [0, -1, 1, -2]) add(sources.at(place))
  sampled(users.filter(wanted('continuity')), room()).forEach(add)
  // Fixed before the loop, because room() shrinks with each message added. With 100 sources and 3
  // places left it tries 25, 50 and 75; one already chosen adds nothing, so fewer than max may
  // result.
  const rest = room()
  for (let index = 1; index <= rest; index += 1) add(sources[Math.floor((index * sources.length) / (rest + 1))])
  return [...chosen].sort((a, b) => a.sequence - b.sequence)
}

interface HistoryShare {
  readonly historyTokens: number
}

const boundOf = ({ historyTokens }: HistoryShare) =>
  Math.min(MAX_LOCAL_SUMMARY_BYTES, Math.max(MIN_SUMMARY_BYTES, Math.floor(historyTokens * BYTES_PER_TOKEN)))

export const localSummaryReserveTokens = (budget: HistoryShare): number => boundOf(budget) + FRAME_TOKENS

/** Nothing when there is no room for anything that says something. */
export function buildLocalSummary(
  sources: readonly MessageSource[],
  budget: HistoryShare,
  coveredCount: number,
  focus: string,
): string | undefined {
  // Also keeps the division by chosen.length below from dividing by zero.
  if (sources.length === 0) return undefined
  const bound = boundOf(budget)
  const header = headerOf(coveredCount)
  // For a bound of 1229 and 100 covered messages the heading takes 193 bytes, and the other 1036
  // hold 21 excerpts of 48.
  const fitting = Math.floor((bound - utf8Length(header)) / BYTES_PER_EXCERPT)
  const chosen = chooseExcerpts(sources, Math.max(EXCERPTS.min, Math.min(EXCERPTS.max, fitting)), focus)
  const labels = chosen.map(labelOf)
  // Each message gets the same share, and what a short one leaves unused is not passed on, so the
  // total stays within the bound.
  const room = Math.floor((bound - utf8Length(header + labels.join(''))) / chosen.length)
  if (room < MIN_EXCERPT_BYTES) return undefined
  return header + chosen.map(({ text }, index) => labels[index]! + utf8Excerpt(text, room)).join('')
}

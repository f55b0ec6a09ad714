import type { ContentKind } from '#shared/canvas/types.ts'
import { anyOf, holdsAny, normalizeMessage, withoutRefusals } from '../words/phrases.ts'

// What a message says of a new node, and which of its words are content and no order.

export type CreateKind = Extract<ContentKind, 'text' | 'image' | 'video' | 'audio'>

const KIND_WORDS: Readonly<Record<CreateKind, readonly string[]>> = {
  image: ['图片', '图像'],
  video: ['视频'],
  audio: ['音频', '声音', '旁白', '配音'],
  text: ['文字框', '文本框', '文字', '文本', '文案'],
}
const OTHER_WORDS: Partial<Record<CreateKind, readonly string[]>> = {
  image: ['出图'],
  video: ['出视频'],
  audio: ['出音频'],
}
const KINDS = Object.keys(KIND_WORDS) as CreateKind[]
const ANY_KIND = anyOf(...Object.values(KIND_WORDS).flat())

const CREATES = anyOf('新建', '创建', '新增', '添加', '建立', '建', '加一个', '做一个', '插入')
const COUNTED = '(?:(?:\\d+|[一二两三四五六七八九十几]+)?[个条段张幅])?'
const KIND_AFTER_VERB = new RegExp(`${CREATES}(?:一个|一条|一段|个)?(${ANY_KIND})`)
/** "新建一张雨夜的图片", but not "刚新建的图片" nor "创建一个分镜表". */
const CREATE_REQUEST = new RegExp(
  `(?<!刚|刚才|刚刚|已经?)${CREATES}(?!的|了|好|议|筑)${COUNTED}(?!.{0,12}(?:表格|资产表|分镜表|人物表|场景表|编组|资产组|标签|连线))[^，,。；;！!？?\\n]{0,60}?(?:${ANY_KIND}|图|节点)`,
)

// Content

const OPEN = '[“"\'「]'
const CLOSE = '[”"\'」]'
const QUOTED = new RegExp(`${OPEN}[^“”"'「」]{1,1000}${CLOSE}`, 'g')
const QUOTED_BODY = new RegExp(
  `(?:提示词|内容|描述|画面)(?:写上|写入|写成|填写|填入|填|写|为|是|[：:])?\\s*${OPEN}([^”"'」]{1,1000})${CLOSE}`,
)
const WRITES = anyOf('写上', '写入', '写成', '写', '填上', '填入', '输入')
const MARKERS = [
  /(?:提示词|内容)(?:是|为|[：:])/,
  new RegExp(`(?:上面|里面|里|内|内容|文字|文本)?${WRITES}`),
  /写成|改成|设成|设置为/,
]
const CONTENT_MARKER =
  /(?:提示词|内容|描述|画面|文案|文字|文本)(?:上面|里面|里|上|内)?(?:写上|写入|写成|填写|填入|填上|修改成|改成|改为|设成|设置为|是|为|[：:])/
/** Only the last words of a message are looked at: it may hold a whole script. */
const MAX_CLOSING = 40
const CLOSING_COMMAND =
  /[，,。；;\s]*(?:(?<=[，,。；;\s])|(?:并且|并|然后|接着|再|直接|马上|立刻|现在|请|帮我)+)(?:开始|直接|马上)?(?:生成|运行|开跑|跑)(?:一下|它|吧|出来)*[。！!\s]*$/

const CLOSING_REFUSAL =
  /[，,。；;\s]*(?:但是?|不过|只是|先|暂时|暂且|目前|现在|请)*(?:别|不要|不用|不必|无需|勿|不)(?:急着)?(?:开始|启动|直接|马上|立刻)?(?:生成|运行|开跑|跑)(?:图片|视频|音频|它|了)*[。！!\s]*$/

/** Without a command such as "并生成" or "先别生成" behind the content. */
export const withoutClosingCommand = (text: string): string => {
  const [start, end] = [text.trimEnd().slice(0, -MAX_CLOSING), text.trimEnd().slice(-MAX_CLOSING)]
  return (start + end.replace(CLOSING_REFUSAL, '').replace(CLOSING_COMMAND, '')).trim()
}

/** The orders of a message: what is quoted, or stands behind "内容：", is to be written down and not to be done. */
export function ordersIn(message: string): string {
  const text = message.replace(QUOTED, '“”')
  const marker = CONTENT_MARKER.exec(text)
  if (!marker) return text
  const content = text.slice(marker.index + marker[0].length)
  return text.slice(0, marker.index + marker[0].length) + (CLOSING_COMMAND.exec(content.slice(-MAX_CLOSING))?.[0] ?? '')
}

/** The orders, without those that the user forbids. */
export const askedIn = (message: string): string => withoutRefusals(normalizeMessage(ordersIn(message)))

export const isCreateRequest = (message: string): boolean => CREATE_REQUEST.test(askedIn(message))

export function parseCreateKind(message: string): CreateKind | undefined {
  const text = normalizeMessage(message)
  const word = KIND_AFTER_VERB.exec(text)?.[1]
  return word
    ? KINDS.find((kind) => KIND_WORDS[kind].includes(word))
    : KINDS.find((kind) => holdsAny(text, [...KIND_WORDS[kind], ...(OTHER_WORDS[kind] ?? [])]))
}

const POLITE = /帮我|请|直接|马上|现在|立刻|给我|麻烦/g
const TAIL = /(?:并且|然后|并|再)?(?:连接|并生成|直接生成|生成一下)[^]*$/
const MAX_PLACEHOLDER = 16
const PLACEHOLDER =
  /^(?:新的?|空白?的?|一下|在|当前|画布|上|里|中|的|节点|框|[一两三\d]*[个张条段]|我|要|想|来|并且?|然后|[，,。\s])*$/

const MARKS = '，,。；;：:、'
const isMark = (character: string | undefined) => character !== undefined && (MARKS + ' \n\t').includes(character)

export function trimMarks(text: string): string {
  let [start, end] = [0, text.length]
  while (start < end && isMark(text[start])) start += 1
  while (end > start && isMark(text[end - 1])) end -= 1
  return text.slice(start, end)
}

/** A whole message: its command goes, and the words that are left describe the node. */
function describedIn(message: string, kind: CreateKind): string {
  const words = anyOf(...KIND_WORDS[kind], ...(kind === 'image' ? ['图'] : []))
  const text = withoutClosingCommand(message).replace(POLITE, '')
  const command = new RegExp(`${CREATES}${COUNTED}(?:${words})?(?:基础)?(?:节点|框)?`).exec(text)
  const [before, after] = command
    ? [text.slice(0, command.index), text.slice(command.index + command[0].length)]
    : ['', text]
  // What stands in front of the verb says where or from what, not what the node shows.
  const earlier = before.slice(0, Math.max(...Array.from('，,。；;！!？?\n', (stop) => before.lastIndexOf(stop))) + 1)
  const described = trimMarks((earlier + after).replace(TAIL, ''))
  return trimMarks(described.slice(0, -8) + described.slice(-8).replace(new RegExp(`的?(?:${words})(?:节点)?$`), ''))
}

/** What the new node is to hold. Behind an explicit marker the user's words stay as they are. */
export function extractCreateBody(message: string, kind: CreateKind): string {
  const quoted = QUOTED_BODY.exec(message)?.[1]?.trim()
  if (quoted) return quoted
  for (const [index, marker] of MARKERS.entries()) {
    const found = index === 1 && kind !== 'text' ? null : marker.exec(message)
    if (found) return contentBehind(message.slice(found.index + found[0].length))
  }
  const colon = Math.max(message.lastIndexOf('：'), message.lastIndexOf(':'))
  if (colon >= 0) return contentBehind(message.slice(colon + 1))
  const described = describedIn(message, kind)
  return described.length <= MAX_PLACEHOLDER && PLACEHOLDER.test(described) ? '' : described
}

/** The words behind a marker, as the user wrote them: without the marks around them and a command at their end. */
export function contentBehind(text: string): string {
  const trimmed = withoutClosingCommand(text.replace(/^[：:\s]+/, ''))
  return new RegExp(`^${OPEN}([^“”"'「」]*)${CLOSE}$`).exec(trimmed)?.[1]?.trim() ?? trimmed
}

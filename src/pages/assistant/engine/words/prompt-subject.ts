/*
 * Reduces a request in the user's words to the bare thing that is to be depicted.
 * extractPromptSubject looks for a request verb with a word for the wanted kind behind it, joins
 * the text on both sides of that word and hands it to cleanPromptSubject. If no such pair fits,
 * the fallback goes through the same cleaning. The result is "" when nothing but request words was
 * there.
 */
import type { MediaKind } from '#shared/media/media-kinds.ts'

// What the requested picture, video or sound is to show, taken from the words of the request.

const LEAD_LABEL =
  /^(?:提示词|输入|内容|文本|文字|文案)\s*(?:里面|里|内)?\s*(?:写上|写了|写成|写|填上|填了|填成|填|放上|放|为|是|[:：，,])?\s*/
const LEAD_VERB = /^(?:里面|里|内)?\s*(?:写上|写了|写成|写|填上|填了|填成|填|放上|放|为|是|[:：，,])\s*/

/** "提示词里写：雨夜" is "雨夜". */
export const stripContentLeadIn = (text: string): string =>
  text
    .trim()
    .replace(LEAD_LABEL, '')
    .replace(LEAD_VERB, '')
    .replace(/^号\s*[:：]\s*/, '')
    .trim()

const REQUEST_VERB = '(?:我?(?:想要|要|需要|想做|想弄)|来|做|弄|出|生成|新建|创建|建立|添加|加(?:一个|一张|一段)?)'
const COUNT = '(?:[一1]个|[一1]张|[一1]段|一幅|一条)'
const OPENING = new RegExp(`^(?:请|麻烦)?\\s*(?:[帮给替]我)?\\s*(?:${REQUEST_VERB})?\\s*`)
const WRITING = /(?:里面|里|内|上面|节点|输入框)?(?:写上|写入|写成|填写|填入|填|放上|放入|放|输入)/g
const DELEGATION = /内容你来定|你来定|你决定|你看着来|自由发挥|随你|按你的审美|你觉得|你认为|[帮替]我想|帮我设计/g
const MEDIA_WORD = /(?:图片|图像|照片|图|音频|声音|视频)(?:节点)?/g
const RUN_AT_END = /(?:(?:并|然后|再|直接|马上|顺便) ?)*(?:开始生成|立即生成|马上生成|生成|运行|执行|跑一下|生图|跑图)$/
const EXCLUSION = /不要|避免|排除|去掉|禁止/
const TRAILING = /[，,、。；;:：\s]$/

function trimPunctuation(text: string): string {
  let end = text.length
  while (end > 0 && TRAILING.test(text.charAt(end - 1))) end -= 1
  return text.slice(0, end)
}

export function cleanPromptSubject(phrase: string): string {
  const request = stripContentLeadIn(phrase)
    .replace(/\s+/g, ' ')
    .replace(/(?:画风|风格)内容/g, '画风')
    .replace(WRITING, ' ')
    .replace(DELEGATION, ' ')
    .replace(/提示词|节点内容|画面内容|内容/g, ' ')
    .trimStart()
    .replace(OPENING, '')
    .replace(new RegExp(`^${COUNT}\\s*`), '')
    .replace(MEDIA_WORD, ' ')
    .trimEnd()
    .replace(RUN_AT_END, '')
  // All from the first exclusion word on is dropped: "雨夜街道的，不要行人" is cut to "雨夜街道的，". The comma
  // has to go before the closing 的 can match, which leaves "雨夜街道".
  const excludedFrom = request.search(EXCLUSION)
  const subject = excludedFrom < 0 ? request : request.slice(0, excludedFrom)
  return trimPunctuation(subject).replace(/的$/, '').replace(/\s+/g, ' ').trim()
}

const KIND_WORDS: Readonly<Record<MediaKind, RegExp>> = {
  image: /图片|图像|照片|海报|插画|图/g,
  video: /视频|短片|动画|镜头/g,
  audio: /音频|声音|音效|音乐|配乐/g,
}
const MAX_BEFORE = 180
const MAX_AFTER = 120
/**
 * Length of the longest word in KIND_WORDS. A longer word added there must raise it, or
 * extractPromptSubject would skip wishes that still fit.
 */
const LONGEST_WORD = 2
const REQUEST = new RegExp(
  `(?:^|[，,。；;\\s])(?:请|麻烦)?\\s*(?:我?(?:想要|要|需要|想做|想弄)|[帮给替]我|来|做|弄|出|生成|新建|创建|建立|添加|加(?:一个|一张|一段)?)\\s*${COUNT}?\\s*`,
  'g',
)

export function extractPromptSubject(kind: MediaKind, userMessage: string, fallback: string): string {
  const message = userMessage.replace(/\s+/g, ' ').trim()
  for (const { 0: request, index } of message.matchAll(REQUEST)) {
    const wish = message.slice(index + request.length)
    // Above 180 + 120 + 2 characters no kind word can meet both limits. The loop goes on, because
    // a later request verb leaves a shorter wish.
    if (wish.length > MAX_BEFORE + MAX_AFTER + LONGEST_WORD) continue
    for (const { 0: word, index: before } of wish.matchAll(KIND_WORDS[kind])) {
      const after = wish.slice(before + word.length)
      if (before <= MAX_BEFORE && after.length <= MAX_AFTER) return cleanPromptSubject(wish.slice(0, before) + after)
    }
  }
  return cleanPromptSubject(fallback)
}

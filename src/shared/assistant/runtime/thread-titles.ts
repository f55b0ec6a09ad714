/*
 * Derives a thread's title from a user's message and judges titles that a model proposes. Both
 * paths share one measure of width, in which Han, kana and Hangul count two and other characters
 * one, and one list of placeholders that do not count as names. The functions leave the thread as
 * it is and return a title, null or a verdict.
 */
import { codePointLength, isOneOf } from '#shared/kit/values.ts'
import type { MessageRole } from './thread-terms.ts'

// A thread is named by its first message that says something, until the model or the user gives it a name.

export const NEW_THREAD_TITLE = '新任务'

/**
 * Room for 16 Han characters or 32 Latin letters.
 */
const MAX_TITLE_UNITS = 32

/**
 * Entries must be in lower case without spaces, hyphens or underscores, because isPlaceholderTitle
 * brings a value to that form before comparing; 'new task' as an entry would not match.
 */
const PLACEHOLDERS = [
  NEW_THREAD_TITLE,
  '未命名',
  '未命名任务',
  '新的对话',
  '新对话',
  'untitled',
  'newtask',
  'newconversation',
]

/**
 * Split at single spaces, so a greeting of two words is written as one, and each piece of the text
 * but the last needs its space at the end.
 */
const GREETINGS = new Set(
  (
    '你好 你好呀 你好啊 您好 您好呀 你们好 大家好 嗨 哈喽 哈罗 在吗 早 早上好 上午好 下午好 晚上好 晚安 谢谢 谢谢你 感谢 ' +
    '好的 好 嗯 嗯嗯 哦 行 可以 知道了 明白了 收到 继续 开始 测试 再见 hi hithere hello hey goodmorning goodafternoon ' +
    'goodevening ok okay thanks thankyou continue start test bye'
  ).split(' '),
)

interface TitledThread {
  readonly title: string
  readonly titleSource: string
  readonly titleSuggestion: { readonly status: string }
}

interface NamingMessage {
  readonly role: MessageRole
  readonly body: string
  readonly attachmentRefs: readonly string[]
}

const unitsOf = (character: string) =>
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u.test(character) ? 2 : 1

/** The width of a text, in Latin letters. */
export function displayUnits(text: string): number {
  return Array.from(text).reduce((units, character) => units + unitsOf(character), 0)
}

export function isPlaceholderTitle(value: unknown): boolean {
  return typeof value === 'string' && isOneOf(value.toLowerCase().replace(/[\s_-]/g, ''), PLACEHOLDERS)
}

export function isGreetingOnlyBody(body: string): boolean {
  // NFKC turns full-width letters into plain ones before the lookup. 'Good  Morning!' becomes
  // 'goodmorning'; a body of punctuation alone becomes empty and counts as a greeting.
  const words = body
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s\p{White_Space}\p{P}\p{S}]/gu, '')
  return words === '' || GREETINGS.has(words)
}

export function isValidModelThreadTitle(value: unknown): value is string {
  if (typeof value !== 'string' || codePointLength(value) > 32) return false
  if (/[\s\p{White_Space}\u0000-\u001f\u007f"'`“”‘’«»‹›「」『』〝〞＂＇\p{Extended_Pictographic}]/u.test(value))
    return false
  // Punctuation and symbols may stand inside a title, but not at either end.
  if (/^[\p{P}\p{S}]|[\p{P}\p{S}]$/u.test(value)) return false
  const units = displayUnits(value)
  return units >= 6 && units <= MAX_TITLE_UNITS && !isPlaceholderTitle(value)
}

function cutToWidth(text: string): string {
  let units = 0
  const kept = Array.from(text)
  // The callback keeps a running sum, and the index found is that of the first character to pass
  // the limit. After 31 Latin letters a Han character brings the sum to 33 and is left out whole;
  // -1 means that everything fits.
  const end = kept.findIndex((character) => (units += unitsOf(character)) > MAX_TITLE_UNITS)
  return kept.slice(0, end === -1 ? undefined : end).join('')
}

/** The title that a user's message gives a thread which has none yet. */
export function automaticTitleFromMessage(thread: TitledThread, message: NamingMessage): string | null {
  const isOpen = thread.titleSource === 'automatic' && thread.titleSuggestion.status === 'eligible'
  if (!isOpen || !isPlaceholderTitle(thread.title) || message.role !== 'user') return null
  // A greeting gives no name by itself, but attachments do. Without them null leaves the thread
  // unnamed.
  if (isGreetingOnlyBody(message.body)) return message.attachmentRefs.length > 0 ? '素材参考' : null
  const oneLine = message.body.replace(/[\s\p{White_Space}\u0000-\u001f\u007f]+/gu, ' ').trim()
  // Trimmed again because the cut can fall just after a space.
  const title = cutToWidth(oneLine).trim()
  return title === '' || isPlaceholderTitle(title) ? null : title
}

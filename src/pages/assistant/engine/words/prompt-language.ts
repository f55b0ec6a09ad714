/*
 * Tells by counting whether a text is English prose, and by phrases, prose or quotations whether a
 * message wants an English prompt. wantsEnglishPrompt applies the same count to the message
 * itself, so a user who writes in English gets English without asking. A refusal overrides all of
 * these signs.
 */
import { trimmedText } from '#shared/kit/values.ts'

// Whether a prompt is English, and whether the user wants one.

const ADDRESS_OR_PATH = /https?:\/\/\S+|[a-z]:\\\S+/gi
const CHINESE = /[\u3400-\u9fff]/g
const WORD = /[a-z][a-z'-]{2,}/gi
const COMMON_WORDS = new Set(
  (
    'the and with from for that this into over under through behind near very her his their its are was background ' +
    'light lighting soft warm cold dark bright shot close wide camera view scene style image photo picture portrait ' +
    'color colour colors cinematic realistic detailed high quality woman man girl boy person people face hair wearing ' +
    'standing sitting walking looking holding city street night day rain sky sea water forest room window white black ' +
    'red blue green golden old young beautiful natural clean slow motion sound music'
  ).split(' '),
)

/**
 * The pattern needs the g flag, or match would not list all hits.
 */
const countOf = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0

export function looksLikeEnglishPrompt(text: string): boolean {
  // Letters in links and file paths would otherwise pass for English words.
  const prose = text.replace(ADDRESS_OR_PATH, ' ').trim()
  const words = prose.match(WORD) ?? []
  const [chinese, letters] = [countOf(prose, CHINESE), countOf(prose, /[a-z]/gi)]
  if (letters < 50 || words.length < 8) return false
  if (chinese < 12) return true
  // In mixed text, 40 Chinese characters call for more than 80 letters and five common words; a
  // repeated word counts each time.
  return letters > chinese * 2 && words.filter((word) => COMMON_WORDS.has(word.toLowerCase())).length >= 5
}

const ENGLISH = '(?:英文|英语|English)'
/**
 * The gap may not cross punctuation, so "不要水印，用英文" is no refusal.
 */
const REFUSES_ENGLISH = new RegExp(`(?:不要|别|不用|禁止|不能)[^。；，,.!?]{0,10}${ENGLISH}`, 'i')
const ASKS_FOR_ENGLISH = new RegExp(
  `(?:用|写|输出|保留|保持|改成|翻成|转成|生成|给我)\\s*(?:一[版条个段])?\\s*${ENGLISH}|英文提示词|English prompt`,
  'i',
)

const OPENING_QUOTE = /[“"']/
const QUOTES = /[“”"']/
/**
 * At least 51 characters in a row, without digits or full stops.
 */
const LONG_ENGLISH = /[a-z][a-z\s,'-]{50}/i

/** Between two quotation marks, none of them inside. An apostrophe is one too. */
function quotesEnglish(message: string): boolean {
  const marks = [...message.matchAll(new RegExp(QUOTES, 'g'))]
  // Each mark is paired with the very next one, and a closing ” cannot open a quotation.
  return marks.some(({ 0: mark, index }, at) => {
    const next = marks[at + 1]
    return OPENING_QUOTE.test(mark) && next !== undefined && LONG_ENGLISH.test(message.slice(index + 1, next.index))
  })
}

export function wantsEnglishPrompt(userMessage: string): boolean {
  const message = trimmedText(userMessage)
  // Must come first: "不要生成英文" also contains the request "生成英文".
  if (REFUSES_ENGLISH.test(message)) return false
  return ASKS_FOR_ENGLISH.test(message) || looksLikeEnglishPrompt(message) || quotesEnglish(message)
}

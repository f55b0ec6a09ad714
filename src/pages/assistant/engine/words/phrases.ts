// How a user's message is read: Chinese words found anywhere in it, clause by clause.

/** Ends a clause. A line break does too: people leave out the comma there. */
export const STOP = '(?:[，,。；;！!？?\\n]|$)'

const CJK = '[\\u3400-\\u9fff]'
const BLANK_BESIDE_CHINESE = new RegExp(`(?<=${CJK}) +| +(?=${CJK})`, 'g')

/** One form for full-width and half-width characters, and no blanks inside Chinese text. Lines stay apart. */
export const normalizeMessage = (message: string): string =>
  message
    .normalize('NFKC')
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?\n[ \n]*/g, '\n')
    .replace(BLANK_BESIDE_CHINESE, '')
    .trim()

/** A group that matches any of the words, the longest first. */
export const anyOf = (...words: readonly string[]): string =>
  `(?:${[...words].sort((a, b) => b.length - a.length).join('|')})`

/** Pieces of a pattern with numbers between them: how many characters may stand there, on one line. */
export const pattern = (...parts: readonly (string | number)[]): RegExp =>
  new RegExp(parts.map((part) => (typeof part === 'number' ? `.{0,${part}}` : part)).join(''), 'i')

export const holdsAny = (text: string, words: readonly string[]): boolean => words.some((word) => text.includes(word))

const QUESTION = new RegExp(
  [
    `\\?|[吗呢么](?:[。!~]|$)`,
    '为什么|为啥|为何|怎么|怎样|如何|什么|哪[个些张里段条一]|多少|几[个张条段]|是不是|是否|有没有|能不能|可不可以|要不要|会不会|行不行',
    '^(?:请|麻烦)?(?:你|帮我|给我)?(?:先)?(?:分析|解释|说说|讲讲|介绍|评价|点评|总结|概括|比较|对比|告诉我|看看|看一下)',
  ].join('|'),
)

/** It asks or wants an analysis; it may still be a polite order. */
export const readsAsQuestion = (message: string): boolean => QUESTION.test(normalizeMessage(message))

/** Words that hold a "别" or a "不" and refuse nothing. */
const HARMLESS =
  /特别|分别|[级性类区辨识]别|别的|别墅|别忘|不要忘|不要的|不要了|不错|不过|不同(?![意时])|不仅|不但|不够|能不能|可不可以|行不行|好不好/g
const REFUSAL = /别|不要|不用|不必|不准|不许|勿|无需|无须|禁止/

/** The same length, without the words that only look like a refusal. */
export const maskHarmless = (text: string): string => text.replace(HARMLESS, (word) => '_'.repeat(word.length))

export const clausesOf = (text: string): string[] => text.split(/[，,。；;！!？?\n]/)

/** Without what the user forbids: each clause ends at its first refusal. */
export const withoutRefusals = (text: string): string =>
  text.replace(/[^，,。；;！!？?\n]+/g, (clause) => {
    const refusedAt = maskHarmless(clause).search(REFUSAL)
    return refusedAt < 0 ? clause : clause.slice(0, refusedAt)
  })

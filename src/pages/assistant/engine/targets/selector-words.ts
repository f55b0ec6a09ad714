import { normalizedSelector } from '#shared/assistant/nodes/node-selector.ts'

/** Models like to put names between quotation marks. */
const QUOTES = /^["'“”‘’「」『』《》]+|["'“”‘’「」『』《》]+$/g

export const cleanSelector = (selector: string): string => selector.trim().replace(QUOTES, '').trim()
export const selectorKey = (selector: string): string => normalizedSelector(cleanSelector(selector))

const DIGITS = '一二三四五六七八九十'

/** A number from 1 to 10, as digits or as one Chinese numeral; NaN for any other. */
export function smallNumber(text: string): number {
  const value = /^\d+$/.test(text) ? Number(text) : text === '两' ? 2 : text.length === 1 ? DIGITS.indexOf(text) + 1 : 0
  return value >= 1 && value <= 10 ? value : Number.NaN
}

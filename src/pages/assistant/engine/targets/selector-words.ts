import { normalizedSelector } from '#shared/assistant/nodes/node-selector.ts'
import { parseChineseNumeral } from '../words/numerals.ts'

/** Models like to put names between quotation marks. */
const QUOTES = /^["'“”‘’「」『』《》]+|["'“”‘’「」『』《》]+$/g

export const cleanSelector = (selector: string): string => selector.trim().replace(QUOTES, '').trim()
export const selectorKey = (selector: string): string => normalizedSelector(cleanSelector(selector))

/** A number from 1 to 10, in digits or in Chinese; NaN for any other. */
export function smallNumber(text: string): number {
  const value = /^\d+$/.test(text) ? Number(text) : parseChineseNumeral(text)
  return value >= 1 && value <= 10 ? value : Number.NaN
}

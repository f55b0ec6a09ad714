import { isRecord } from '#shared/kit/values.ts'

export interface AnswerText {
  readonly text: string
  /** The text's own key, in lower case. */
  readonly key: string
  /** The keys from the top down, joined by ".", in lower case. Items of a list share the path of their list. */
  readonly path: string
}

export type TextRule = (found: AnswerText) => boolean

function collectStrings(value: unknown, keys: readonly string[]): AnswerText[] {
  if (Array.isArray(value)) return value.flatMap((item) => collectStrings(item, keys))
  if (isRecord(value)) {
    return Object.entries(value).flatMap(([key, member]) => collectStrings(member, [...keys, key.toLowerCase()]))
  }
  const text = typeof value === 'string' ? value.trim() : ''
  return text === '' ? [] : [{ text, key: keys.at(-1) ?? '', path: keys.join('.') }]
}

export const underKey =
  (...keys: readonly string[]): TextRule =>
  ({ key }) =>
    keys.includes(key)

/** The first text, in document order, of the first rule that finds any; empty when none does. */
export function findText(answer: unknown, ...rules: readonly TextRule[]): string {
  const texts = collectStrings(answer, [])
  return rules.map((rule) => texts.find(rule)).find(Boolean)?.text ?? ''
}

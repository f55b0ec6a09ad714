import { scalarText } from '#shared/models/cloud/texts.ts'
import { asList, asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'

// How reports write what a record holds. Records come from pages, so any field may be missing or of another kind.

/** The first that is neither absent, false, zero nor empty. */
export const either = (...values: readonly unknown[]): string => scalarText(values.find(Boolean))

/** The first that is there at all, a zero or an empty text included. */
export const given = (...values: readonly unknown[]): string =>
  scalarText(values.find((value) => value !== undefined && value !== null))

export const records = (value: unknown): readonly UnknownRecord[] => asList(value).map(asRecord)
export const count = (value: unknown): number => asList(value).length
export const texts = (value: unknown): readonly string[] =>
  asList(value)
    .map((element) => asText(element))
    .filter(Boolean)
export const yesNo = (value: unknown): string => (value === true ? '是' : '否')

/** A moment that is missing is the one of writing. */
export function localTime(value: unknown): string {
  const moment = typeof value === 'number' || typeof value === 'string' ? value : 0
  return new Date(moment || Date.now()).toLocaleString('zh-CN')
}

export function firstLine(value: unknown, limit = 180): string {
  const line = asText(value).replace(/\s+/g, ' ').trim()
  return line.length > limit ? `${line.slice(0, limit - 3).trimEnd()}...` : line
}

export type Line = string | false | undefined

/** Without the lines that are missing or empty. */
export const compact = (lines: readonly Line[]): string => lines.filter(Boolean).join('\n')

export const orElse = (lines: readonly string[], line: string): readonly string[] => (lines.length > 0 ? lines : [line])

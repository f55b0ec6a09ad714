import { HEX64_PATTERN, isPlainObject } from '#shared/kit/records.ts'
import { asRecord, isFiniteNumber, isOneOf, trimmedText } from '#shared/kit/values.ts'
import type { Frame, RecoveryRecord } from '../types.ts'

// Readers of stored fields. Each gives undefined for a value that is not to be written.

export const nonEmpty = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' ? value : undefined
export const nonBlank = (value: unknown): string | undefined => trimmedText(value) || undefined
export const finite = (value: unknown): number | undefined => (isFiniteNumber(value) ? value : undefined)
export const positive = (value: unknown): number | undefined => (isFiniteNumber(value) && value > 0 ? value : undefined)
export const nonZero = (value: unknown): number | undefined => finite(value) || undefined
export const flag = (value: unknown): boolean | undefined => (typeof value === 'boolean' ? value : undefined)
export const onlyTrue = (value: unknown): true | undefined => value === true || undefined
export const filled = <Item>(items: readonly Item[]): readonly Item[] | undefined => (items.length ? items : undefined)

export function choice<const Choice>(value: unknown, choices: readonly Choice[]): Choice | undefined {
  return isOneOf(value, choices) ? value : undefined
}

export function sha256Text(value: unknown): string | undefined {
  const digest = trimmedText(value).toLowerCase()
  return HEX64_PATTERN.test(digest) ? digest : undefined
}

/** The entries of a record that hold text under a key that is not blank. */
export function textMap(value: unknown): Readonly<Record<string, string>> | undefined {
  const entries = Object.entries(asRecord(value)).filter(
    (entry): entry is [string, string] => entry[0].trim() !== '' && nonBlank(entry[1]) !== undefined,
  )
  return entries.length ? Object.fromEntries(entries) : undefined
}

/** At most `limit` UTF-16 units, never ending in half a character. */
export function cutText(text: string, limit: number): string {
  return text.length <= limit ? text : text.slice(0, limit).replace(/[\ud800-\udbff]$/, '')
}

/** One line of at most `limit` units, with an ellipsis where it was cut. */
export function summarizeText(value: unknown, fallback = '', limit = 96): string {
  const line = trimmedText(value)
    .slice(0, limit * 16)
    .replace(/\s+/g, ' ')
  if (line === '') return fallback
  return line.length <= limit ? line : `${cutText(line, limit - 1).trimEnd()}…`
}

export function hasOnlyKeys(record: object, keys: readonly string[]): boolean {
  return Object.keys(record).every((key) => keys.includes(key))
}

export function readFrame(value: unknown): Frame | undefined {
  const { x, y, width, height } = asRecord(value)
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isFiniteNumber(width) || !isFiniteNumber(height)) return undefined
  return width > 0 && height > 0 ? { x, y, width, height } : undefined
}

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/**
 * Reads a member that has a recovery twin. An unreadable value is kept as JSON text instead of being lost, and comes
 * back as soon as a later version can read it.
 */
export function readRecoverable<Value>(
  stored: unknown,
  storedRecovery: unknown,
  read: (value: unknown) => Value | undefined,
): { readonly value?: Value; readonly recovery?: RecoveryRecord } {
  const value = read(stored)
  if (value) return { value }
  const plain = clonePlainData(stored)
  const rawJson = plain === undefined ? nonEmpty(asRecord(storedRecovery).rawJson) : JSON.stringify(plain)
  if (rawJson === undefined) return {}
  const restored = read(parseJson(rawJson))
  return restored ? { value: restored } : { recovery: { rawJson } }
}

/** A copy holding only what JSON can hold; runs no getter and cuts cycles. */
export function clonePlainData(value: unknown): unknown {
  return cloneBelow(value, new Set())
}

function cloneBelow(value: unknown, ancestors: Set<object>): unknown {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return value
  if (typeof value !== 'object') return finite(value)
  const isList = Array.isArray(value) && Object.getPrototypeOf(value) === Array.prototype
  if (ancestors.has(value) || !(isList || isPlainObject(value))) return undefined
  ancestors.add(value)
  const member = (key: string | number) => cloneBelow(Object.getOwnPropertyDescriptor(value, key)?.value, ancestors)
  const copy = Array.isArray(value)
    ? Array.from({ length: value.length }, (_, index) => member(index) ?? null)
    : Object.fromEntries(
        Object.keys(value)
          .map((key) => [key, member(key)] as const)
          .filter(([, cloned]) => cloned !== undefined),
      )
  ancestors.delete(value)
  return copy
}

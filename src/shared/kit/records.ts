import { isProxy, utf8Length } from '#primitives'
import { codedError } from './errors.ts'
import { codePointLength, type UnknownRecord } from './values.ts'

// The kit of strict readers. Each takes a value and the caller's own refusal, and gives the value back typed.

/** Throws the caller's own error; `reason` is a few English words for callers that want to pass them on. */
export type Fail = (reason?: string) => never

/** A refusal with a fixed code; without a text of its own it carries the reader's reason. */
export function refuse(code: string, text?: string): Fail {
  return (reason) => {
    throw codedError(code, text ?? reason)
  }
}

/** A refusal whose message is the code alone, for records whose readers compare it. */
export const refuseBare =
  (code: string): Fail =>
  () => {
    throw codedError(code)
  }

/** Runs a strict reader for callers that drop a bad value instead of failing. */
export function orNull<Value>(read: () => Value): Value | null {
  try {
    return read()
  } catch {
    return null
  }
}

/** An object of the basic object type (or without prototype) that is no proxy. */
export function isPlainObject(value: unknown): value is UnknownRecord {
  if (typeof value !== 'object' || value === null || isProxy(value)) return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

/** A plain object whose members are all own, enumerable data properties with text keys. No getter is ever run. */
export function plainRecord(value: unknown, fail: Fail): UnknownRecord {
  if (!isPlainObject(value)) return fail('not a plain object')
  // Names and symbols apart: asking for both at once takes twice as long.
  for (const key of Object.getOwnPropertyNames(value)) {
    const descriptor = Object.getOwnPropertyDescriptor(value, key)!
    if (!descriptor.enumerable || !('value' in descriptor)) return fail('not a data property')
  }
  return Object.getOwnPropertySymbols(value).length === 0 ? value : fail('symbol key')
}

/** A plain record with all of `keys`, any of `optionalKeys` and nothing else. */
export function exactRecord<const Key extends string, const OptionalKey extends string = never>(
  value: unknown,
  keys: readonly Key[],
  fail: Fail,
  optionalKeys: readonly OptionalKey[] = [],
): Readonly<Record<Key, unknown> & Partial<Record<OptionalKey, unknown>>> {
  const record = plainRecord(value, fail)
  for (const key of Object.keys(record)) {
    if (!keys.includes(key as Key) && !optionalKeys.includes(key as OptionalKey)) return fail('unexpected key')
  }
  for (const key of keys) if (!Object.hasOwn(record, key)) return fail('missing key')
  return record as Record<Key, unknown> & Partial<Record<OptionalKey, unknown>>
}

export function literal<const Expected>(value: unknown, expected: Expected, fail: Fail): Expected {
  return value === expected ? expected : fail('unexpected value')
}

export function oneOf<const Choice>(value: unknown, choices: readonly Choice[], fail: Fail): Choice {
  return choices.includes(value as Choice) ? (value as Choice) : fail('unexpected value')
}

export function boolean(value: unknown, fail: Fail): boolean {
  return typeof value === 'boolean' ? value : fail('not a boolean')
}

export interface TextBounds {
  readonly maxBytes?: number
  readonly maxCodePoints?: number
  /** UTF-16 units. */
  readonly maxLength?: number
  readonly allowEmpty?: boolean
  /** Refuses white space at either end. */
  readonly trimmed?: boolean
  /** Refuses U+0000 to U+001F and U+007F. */
  readonly noControls?: boolean
  /** Refuses lone surrogates. */
  readonly wellFormed?: boolean
}

/** A text within bounds; not empty unless `allowEmpty`. */
export function text(value: unknown, bounds: TextBounds, fail: Fail): string {
  if (typeof value !== 'string') return fail('not a text')
  const { maxBytes = Infinity, maxCodePoints = Infinity, maxLength = Infinity } = bounds
  if (value === '' && !bounds.allowEmpty) return fail('empty text')
  // One unit is at most one code point and at most three bytes, so most texts need no counting.
  const tooLong =
    value.length > maxLength ||
    (value.length > maxCodePoints && codePointLength(value) > maxCodePoints) ||
    (value.length * 3 > maxBytes && utf8Length(value) > maxBytes)
  if (tooLong) return fail('text too long')
  if (bounds.trimmed && value !== value.trim()) return fail('text not trimmed')
  if (bounds.noControls && /[\u0000-\u001f\u007f]/.test(value)) return fail('control character')
  if (bounds.wellFormed && /\p{Surrogate}/u.test(value)) return fail('lone surrogate')
  return value
}

export function matches(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value)
}

export function matching(value: unknown, pattern: RegExp, fail: Fail): string {
  return matches(value, pattern) ? value : fail('text of the wrong form')
}

export const ID_PATTERN = /^[A-Za-z0-9._:-]{1,180}$/
export const HEX64_PATTERN = /^[0-9a-f]{64}$/
/** Versions 1 to 5, either case. */
export const UUID_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i
/** Version 4 only, either case. */
export const UUID_V4_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i
export const DECIMAL_INTEGER_PATTERN = /^(?:0|[1-9]\d*)$/
/** No sign, no leading zero, at most six fraction digits and no trailing zero. */
export const DECIMAL_PATTERN = /^(?:0|[1-9]\d*)(?:\.\d{0,5}[1-9])?$/

export const id = (value: unknown, fail: Fail): string => matching(value, ID_PATTERN, fail)
export const hex64 = (value: unknown, fail: Fail): string => matching(value, HEX64_PATTERN, fail)
export const uuid = (value: unknown, fail: Fail): string => matching(value, UUID_PATTERN, fail)
export const uuidV4 = (value: unknown, fail: Fail): string => matching(value, UUID_V4_PATTERN, fail)
export const decimal = (value: unknown, fail: Fail): string => matching(value, DECIMAL_PATTERN, fail)

/** An ISO-8601 UTC time exactly as `toISOString` writes it. */
export function isIsoTime(value: unknown): value is string {
  if (typeof value !== 'string') return false
  const time = Date.parse(value)
  return Number.isFinite(time) && new Date(time).toISOString() === value
}

export function isoTime(value: unknown, fail: Fail): string {
  return isIsoTime(value) ? value : fail('not an ISO time')
}

const UTC_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?Z$/
const TO_THE_SECOND = 'YYYY-MM-DDTHH:MM:SS'.length

/** A UTC time with any number of fraction digits. One that would roll over, such as February 30, is refused. */
export function isUtcTime(value: unknown): value is string {
  if (!matches(value, UTC_TIME)) return false
  const time = Date.parse(value)
  return Number.isFinite(time) && new Date(time).toISOString().startsWith(value.slice(0, TO_THE_SECOND))
}

export interface Range {
  readonly min?: number
  readonly max?: number
}

export function finiteNumber(value: unknown, { min = -Infinity, max = Infinity }: Range, fail: Fail): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return fail('not a number')
  return value >= min && value <= max ? value : fail('number out of range')
}

export function safeInteger(value: unknown, range: Range, fail: Fail): number {
  return Number.isSafeInteger(value) ? finiteNumber(value, range, fail) : fail('not a safe integer')
}

export interface ListBounds extends Range {
  /** Refuses two items that read as the same value. */
  readonly distinct?: boolean
}

/** A dense list without accessors or further members, read item by item into a frozen copy. */
export function list<Item>(
  value: unknown,
  { min = 0, max = Infinity, distinct = false }: ListBounds,
  readItem: (item: unknown, index: number) => Item,
  fail: Fail,
): readonly Item[] {
  if (isProxy(value) || !Array.isArray(value) || Object.getPrototypeOf(value) !== Array.prototype) {
    return fail('not a list')
  }
  if (value.length < min || value.length > max) return fail('list of the wrong length')
  if (Reflect.ownKeys(value).length !== value.length + 1) return fail('not a dense list')
  const items: Item[] = []
  for (let index = 0; index < value.length; index += 1) {
    const descriptor = Object.getOwnPropertyDescriptor(value, index)
    if (!descriptor?.enumerable || !('value' in descriptor)) return fail('not a dense list')
    items.push(readItem(descriptor.value, index))
  }
  if (distinct && new Set(items).size !== items.length) return fail('repeated item')
  return Object.freeze(items)
}

export function nullable<Value>(value: unknown, read: (present: unknown) => Value): Value | null {
  return value === null ? null : read(value)
}

export function optional<Value>(value: unknown, read: (present: unknown) => Value): Value | undefined {
  return value === undefined ? undefined : read(value)
}

/** One of several record forms, told apart by the text under `key`. */
export function union<Readers extends Record<string, (record: UnknownRecord) => unknown>>(
  value: unknown,
  key: string,
  readers: Readers,
  fail: Fail,
): ReturnType<Readers[keyof Readers]> {
  const record = plainRecord(value, fail)
  const tag = record[key]
  if (typeof tag !== 'string' || !Object.hasOwn(readers, tag)) return fail('unknown form')
  return readers[tag]!(record) as ReturnType<Readers[keyof Readers]>
}

// Lenient helpers for repairing stored or foreign values. Strict readers that refuse are in records.ts.

export type UnknownRecord = Readonly<Record<string, unknown>>

/** Any object that is not a list. */
export function isRecord(value: unknown): value is UnknownRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

const EMPTY_RECORD: UnknownRecord = Object.freeze({})

export const asRecord = (value: unknown): UnknownRecord => (isRecord(value) ? value : EMPTY_RECORD)
export const asList = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])
export const asText = (value: unknown, fallback = ''): string => (typeof value === 'string' ? value : fallback)
export const trimmedText = (value: unknown): string => asText(value).trim()
/** The first that is text and not blank, trimmed; or "". */
export const firstText = (...values: unknown[]): string => values.map(trimmedText).find(Boolean) ?? ''
export const isFiniteNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)
export const finiteOr = <Fallback>(value: unknown, fallback: Fallback): number | Fallback =>
  isFiniteNumber(value) ? value : fallback
export const clamp = (value: number, min: number, max: number): number => Math.min(max, Math.max(min, value))
export const atLeast = (minimum: number, value: unknown, fallback = minimum): number =>
  Math.max(minimum, finiteOr(value, fallback))
export const unique = <Item>(items: Iterable<Item>): Item[] => [...new Set(items)]

export function isOneOf<const Choice>(value: unknown, choices: readonly Choice[]): value is Choice {
  return choices.includes(value as Choice)
}

export function choiceOr<const Choice>(value: unknown, choices: readonly Choice[], fallback: Choice): Choice {
  return isOneOf(value, choices) ? value : fallback
}

/** A shallow copy without the members whose value is undefined. */
export function withoutAbsent<Members extends object>(record: Members): Members {
  // A plain loop: reading a large canvas calls this for every record. Assigning "__proto__" would set the prototype.
  const copy: Partial<Members> = {}
  for (const key of Object.keys(record) as (keyof Members)[]) {
    const value = record[key]
    if (value === undefined) continue
    if (key !== '__proto__') copy[key] = value
    else Object.defineProperty(copy, key, { value, enumerable: true, writable: true, configurable: true })
  }
  return copy as Members
}

export function codePointLength(text: string): number {
  let length = 0
  for (let index = 0; index < text.length; index += text.codePointAt(index)! > 0xffff ? 2 : 1) length += 1
  return length
}

/** The text in pieces of at most `size` code points; none for an empty one. */
export function codePointChunks(text: string, size: number): readonly string[] {
  if (text.length <= size) return text === '' ? [] : [text]
  const points = Array.from(text)
  const count = Math.ceil(points.length / size)
  return Array.from({ length: count }, (_, index) => points.slice(index * size, (index + 1) * size).join(''))
}

const COLLATORS = { 'en-US': new Intl.Collator('en-US'), 'zh-CN': new Intl.Collator('zh-CN') }

export const compareCodeUnits = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/** The order of texts inside digests and stored records: it must never depend on the system's language. */
export function compareTexts(a: string, b: string, locale: keyof typeof COLLATORS = 'en-US'): number {
  return COLLATORS[locale].compare(a, b) || compareCodeUnits(a, b)
}

/** Exactly these members, in the order of the keys; one that the source lacks is there without a value. */
export function pickMembers<Source, const Key extends keyof Source>(source: Source, keys: readonly Key[]) {
  return Object.fromEntries(keys.map((key) => [key, source[key]])) as Pick<Source, Key>
}

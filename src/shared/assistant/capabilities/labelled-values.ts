/*
 * Makes a set of readers that return the value they accept and otherwise call the given failure
 * function with a text that names the label. The error itself is the caller's business, so the
 * readers know no codes. They build on one another: texts reads a list and passes its entries
 * through text.
 */
import { type Fail, list, plainRecord } from '#shared/kit/records.ts'
import { codePointLength, type UnknownRecord } from '#shared/kit/values.ts'

// Checks that name the value which they refuse.

export type LabelledFailure = (text: string) => never

export interface LabelledReaders {
  readonly record: (value: unknown, label: string) => UnknownRecord
  readonly list: <Item>(
    value: unknown,
    label: string,
    maxItems: number,
    read: (item: unknown, index: number) => Item,
  ) => readonly Item[]
  /** Trimmed, on one line and not empty. */
  readonly text: (value: unknown, label: string, maxCodePoints?: number) => string
  readonly number: (value: unknown, label: string) => number
  readonly texts: (value: unknown, label: string, maxItems?: number) => readonly string[]
}

const MAX_NUMBER = 1_000_000

export function createLabelledReaders(fail: LabelledFailure): LabelledReaders {
  const record: LabelledReaders['record'] = (value, label) => {
    // Only this exact reason is told apart. If its wording changed in plainRecord, a value that is
    // no object would be reported as having an unsafe property.
    const refuse: Fail = (reason) =>
      fail(
        `${label} ${reason === 'not a plain object' ? 'must be a plain data object' : 'contains an unsafe property'}`,
      )
    return plainRecord(value, refuse)
  }
  const readList: LabelledReaders['list'] = (value, label, max, read) =>
    list(value, { max }, read, () => fail(`${label} is invalid`))
  const text: LabelledReaders['text'] = (value, label, maxCodePoints = 120) => {
    // Blanks at the ends are refused, not trimmed, so the returned text is what came in. Length
    // counts code points, so an emoji that takes two UTF-16 units counts once.
    const isSafe =
      typeof value === 'string' &&
      value !== '' &&
      value === value.trim() &&
      !/[\u0000-\u001f\u007f]/.test(value) &&
      codePointLength(value) <= maxCodePoints
    return isSafe ? value : fail(`${label} is invalid`)
  }
  return Object.freeze<LabelledReaders>({
    record,
    list: readList,
    text,
    // NaN fails the comparison and the infinities exceed the limit, so neither gets through.
    number: (value, label) =>
      typeof value === 'number' && Math.abs(value) <= MAX_NUMBER ? value : fail(`${label} is invalid`),
    texts(value, label, maxItems = 64) {
      const entries = readList(value, label, maxItems, (entry) => text(entry, `${label} entry`, 80))
      return new Set(entries).size === entries.length ? entries : fail(`${label} contains duplicates`)
    },
  })
}

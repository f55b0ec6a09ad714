/*
 * Gives the record readers small checks that either return a proved value or refuse with a
 * labelled text. `refusalOf` turns the caller's callback into a function that cannot return, and
 * that function is passed down through every check. Records go through `plainData` and then
 * `exactFields`, lists through `plainArray`, and single values through the remaining helpers.
 */
import { type Fail, HEX64_PATTERN, isPlainObject, matches, orNull, plainRecord, refuse } from '#shared/kit/records.ts'
import { codePointLength, isFiniteNumber, type UnknownRecord } from '#shared/kit/values.ts'

// The checks that the records of undo and intent share. A refusal goes to the caller first, who throws an error of
// their own; should that return, a plain error is thrown.

export type Refusal = (text: string) => never

export function refusalOf(onInvalid: (text: string) => unknown): Refusal {
  return (text) => {
    onInvalid(text)
    // Reached when the callback returns. Without it a reader would carry on with a refused value,
    // and the `never` type would be untrue.
    throw new Error(`ASSISTANT_RUNTIME_UNDO_CONTRACT_INVALID: ${text}`)
  }
}

/**
 * Its error does not leave `plainData`, which catches it and refuses with the label instead.
 */
const ignored: Fail = refuse('ASSISTANT_RUNTIME_UNDO_CONTRACT_INVALID')

export function plainData(value: unknown, label: string, fail: Refusal): UnknownRecord {
  if (!isPlainObject(value)) return fail(`${label} must be plain data`)
  return orNull(() => plainRecord(value, ignored)) ?? fail(`${label} contains an unsafe property`)
}

export function exactFields<const Key extends string>(
  value: unknown,
  keys: readonly Key[],
  label: string,
  fail: Refusal,
): Readonly<Record<Key, unknown>> {
  const record = plainData(value, label, fail)
  // Equal counts plus the presence of every key rule out extra fields too, provided that `keys`
  // holds no name twice.
  const hasAll = Object.keys(record).length === keys.length && keys.every((key) => Object.hasOwn(record, key))
  return hasAll ? (record as Record<Key, unknown>) : fail(`${label} contains unknown or missing fields`)
}

/** A copy of a dense list without further members. */
export function plainArray(value: unknown, fail: Refusal, label: string, min: number, max: number): unknown[] {
  // The prototype comparison turns away subclasses of Array and arrays from another realm.
  const isList = Array.isArray(value) && Object.getPrototypeOf(value) === Array.prototype
  if (!isList || value.length < min || value.length > max) return fail(`${label} is invalid`)
  const indexes = Array.from({ length: value.length }, (_item, index) => String(index))
  // `Reflect.ownKeys` also lists symbols and hidden properties, so nothing attached to the list is
  // dropped silently.
  if (Reflect.ownKeys(value).some((key) => key !== 'length' && !indexes.includes(String(key)))) {
    return fail(`${label} contains metadata`)
  }
  return indexes.map((index): unknown => {
    // Reading the descriptor avoids running a getter. In a list like [1, , 3] the hole has no
    // descriptor and is refused here.
    const descriptor = Object.getOwnPropertyDescriptor(value, index)
    return descriptor?.enumerable && 'value' in descriptor ? descriptor.value : fail(`${label} is sparse or unsafe`)
  })
}

/**
 * Refuses rather than trims, so an accepted id is character for character the one given.
 */
export function identifier(value: unknown, label: string, fail: Refusal): string {
  const isValid =
    typeof value === 'string' &&
    value !== '' &&
    value === value.trim() &&
    codePointLength(value) <= 256 &&
    !/[/\\\u0000-\u001f\u007f]/.test(value)
  return isValid ? value : fail(`${label} is invalid`)
}

export function digestText(value: unknown, label: string, fail: Refusal): string {
  return matches(value, HEX64_PATTERN) ? value : fail(`${label} is invalid`)
}

/**
 * Zero counts; negative numbers, fractions and integers beyond the exact range do not.
 */
export const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

export function finite(value: unknown, label: string, fail: Refusal): number {
  return isFiniteNumber(value) ? value : fail(`${label} is inconsistent`)
}

import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, HEX64_PATTERN, isUtcTime, list, matches, type Fail } from '#shared/kit/records.ts'
import { type MicroPoints, readPoints } from '#shared/kit/points.ts'
import { isRecord } from '#shared/kit/values.ts'

// Records of the wire as tables: one check for each field. A record passes whole or not at all, and the value itself
// is kept, so it must be frozen plain data before it is checked.

export type Check = (value: unknown) => void

type OptionalKey<T> = { [Key in keyof T]-?: object extends Pick<T, Key> ? Key : never }[keyof T]

/** Every field that the record always has needs its check; one that only newer protocols have may be left out. */
export type Fields<T> = { readonly [Key in Exclude<keyof T, OptionalKey<T>>]: Check } & {
  readonly [Key in OptionalKey<T>]?: Check
}

export interface ListRules {
  readonly min?: number
  readonly max?: number
  /** Refuses two items with the same value; of records, with the same value of that field. */
  readonly distinct?: true | string
}

const ID = /^[A-Za-z0-9._:-]+$/

/** The checks of one family of records, which all refuse with the same bare code. */
export function createShape(code: string) {
  const fail: Fail = () => {
    throw codedError(code)
  }
  const assert = (holds: boolean): void => {
    if (!holds) fail()
  }

  const is =
    (...choices: readonly unknown[]): Check =>
    (value) =>
      assert(choices.includes(value))

  const integer =
    (min = 0, max = Number.MAX_SAFE_INTEGER): Check =>
    (value) =>
      assert(Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max)

  const idOf =
    (maxLength: number): Check =>
    (value) =>
      assert(matches(value, ID) && value.length <= maxLength)

  const id = idOf(128)

  /** The expected text must itself be an id. */
  const sameId =
    (expected: string): Check =>
    (value) => {
      id(expected)
      assert(value === expected)
    }

  const orNull =
    (check: Check): Check =>
    (value) => {
      if (value !== null) check(value)
    }

  /** A closed object. The fields named in `optional` may be absent. */
  function record<T>(fields: Fields<T>, optional: readonly (keyof T & string)[] = []): (value: unknown) => T {
    const checks = Object.entries(fields) as [string, Check][]
    const required = checks.map(([key]) => key).filter((key) => !optional.includes(key as keyof T & string))
    return (value) => {
      const members = exactRecord(value, required, fail, optional)
      for (const [key, check] of checks) if (Object.hasOwn(members, key)) check(members[key])
      return value as T
    }
  }

  function each(check: Check, { min = 0, max = Infinity, distinct }: ListRules = {}): Check {
    const identity = (item: unknown) => (typeof distinct === 'string' && isRecord(item) ? item[distinct] : item)
    return (value) => {
      const items = list(value, { min, max }, (item) => (check(item), item), fail)
      if (distinct) assert(new Set(items.map(identity)).size === items.length)
    }
  }

  /** One of several forms of a record, told apart by the text under `key`. */
  function oneOfForms(key: string, forms: Readonly<Record<string, Check>>): Check {
    return (value) => {
      const form = isRecord(value) ? value[key] : undefined
      if (typeof form !== 'string' || !Object.hasOwn(forms, form)) fail()
      else forms[form]!(value)
    }
  }

  return Object.freeze({
    fail,
    assert,
    is,
    integer,
    count: integer(0),
    positive: integer(1),
    id,
    sameId,
    id80: idOf(80),
    hex: ((value) => assert(matches(value, HEX64_PATTERN))) as Check,
    utc: ((value) => assert(isUtcTime(value))) as Check,
    text: ((value) => assert(typeof value === 'string')) as Check,
    flag: is(true, false),
    object: ((value) => assert(isRecord(value))) as Check,
    /** The amount in whole micro-points. */
    points: (value: unknown): MicroPoints => readPoints(value, fail),
    orNull,
    record,
    each,
    oneOfForms,
  })
}

export type Shape = ReturnType<typeof createShape>

import { isPlainObject, type Fail } from '#shared/kit/records.ts'

const MAX_VALUES = 100_000
const MAX_DEPTH = 24
const MAX_KEYS = 4096
const MAX_ITEMS = 1024
const FORBIDDEN_KEYS = ['__proto__', 'constructor', 'prototype']

/**
 * The data as a saved canvas gives it back: absent members left out, keys in canonical order, no negative zero. A live
 * object and its saved form thus have one digest. Refuses whatever is no bounded plain data.
 */
export function canonicalForm<Value>(value: Value, fail: Fail): Value {
  let values = 0

  function copy(part: unknown, depth: number): unknown {
    values += 1
    if (values > MAX_VALUES || depth > MAX_DEPTH) return fail()
    if (part === null || typeof part === 'string' || typeof part === 'boolean') return part
    if (typeof part === 'number') return Number.isFinite(part) ? (part === 0 ? 0 : part) : fail()
    if (Array.isArray(part)) return copyList(part, depth)
    return isPlainObject(part) ? copyRecord(part, depth) : fail()
  }

  function copyList(items: readonly unknown[], depth: number): unknown {
    if (items.length > MAX_ITEMS || Reflect.ownKeys(items).length !== items.length + 1) return fail()
    return Object.freeze(Array.from(items, (item) => copy(item, depth + 1)))
  }

  function copyRecord(record: object, depth: number): unknown {
    const keys = Reflect.ownKeys(record)
    if (keys.length > MAX_KEYS) return fail()
    const members: [string, unknown][] = []
    for (const key of keys) {
      const descriptor = Object.getOwnPropertyDescriptor(record, key)!
      if (typeof key !== 'string' || FORBIDDEN_KEYS.includes(key) || !('value' in descriptor)) return fail()
      if (!descriptor.enumerable) return fail()
      if (descriptor.value !== undefined) members.push([key, copy(descriptor.value, depth + 1)])
    }
    members.sort(([a], [b]) => (a < b ? -1 : 1))
    return Object.freeze(Object.fromEntries(members))
  }

  return copy(value, 0) as Value
}

import { isProxy, utf8Length } from '#primitives'
import type { Fail } from './records.ts'

const FORBIDDEN_KEYS = ['__proto__', 'constructor', 'prototype']

export interface PlainBounds {
  /** The value itself, every member and every item. */
  readonly maxValues: number
  /** The value itself lies at depth 0. */
  readonly maxDepth: number
  readonly maxItems: number
  readonly maxKeys: number
  /** Of all that `measureText` and `measureKey` count. */
  readonly maxText?: number
  /** UTF-8 bytes unless given. */
  readonly measureText?: (text: string) => number
  /** UTF-8 bytes unless given. */
  readonly measureKey?: (key: string) => number
  /** Leaves out members without a value instead of refusing them, and sorts the others, as saved data would have it. */
  readonly asSaved?: boolean
}

/**
 * A frozen copy of data that came from elsewhere. It runs no foreign code and stops at the first bound that is passed,
 * so that a hostile value costs no more than the bounds; one that contains itself passes them too.
 */
export function copyPlainData<Value>(value: Value, bounds: PlainBounds, fail: Fail): Value {
  const { asSaved, maxDepth, maxItems, maxKeys, maxText = Infinity, maxValues } = bounds
  const { measureText = utf8Length, measureKey = utf8Length } = bounds
  let values = 0
  let text = 0

  function weigh(amount: number): void {
    text += amount
    if (text > maxText) fail('too much text')
  }

  function copy(part: unknown, depth: number): unknown {
    values += 1
    if (values > maxValues || depth > maxDepth) return fail('too much data')
    switch (typeof part) {
      case 'string':
        if (maxText !== Infinity) weigh(measureText(part))
        return part
      case 'boolean':
        return part
      case 'number':
        return Number.isFinite(part) ? (part === 0 ? 0 : part) : fail('not a number')
      case 'object':
        if (part === null) return null
        if (isProxy(part)) return fail('proxy')
        return Array.isArray(part) ? copyList(part, depth + 1) : copyRecord(part, depth + 1)
      default:
        return fail('no plain data')
    }
  }

  function memberOf(owner: object, key: string | number): unknown {
    const descriptor = Object.getOwnPropertyDescriptor(owner, key)
    return descriptor?.enumerable && 'value' in descriptor ? (descriptor.value as unknown) : fail('not a data property')
  }

  function copyList(items: readonly unknown[], depth: number): unknown {
    if (Object.getPrototypeOf(items) !== Array.prototype || items.length > maxItems) return fail('not a plain list')
    if (Reflect.ownKeys(items).length !== items.length + 1) return fail('not a dense list')
    return Object.freeze(Array.from(items, (_, index) => copy(memberOf(items, index), depth)))
  }

  function copyRecord(record: object, depth: number): unknown {
    if (Object.getPrototypeOf(record) !== Object.prototype) return fail('not a plain object')
    const keys = Object.getOwnPropertyNames(record)
    if (keys.length > maxKeys) return fail('too many keys')
    if (Object.getOwnPropertySymbols(record).length > 0) return fail('symbol key')
    const copied: Record<string, unknown> = {}
    for (const key of asSaved ? keys.sort() : keys) {
      if (FORBIDDEN_KEYS.includes(key)) return fail('forbidden key')
      const member = memberOf(record, key)
      if (member === undefined && asSaved) continue
      if (maxText !== Infinity) weigh(measureKey(key))
      copied[key] = copy(member, depth)
    }
    return Object.freeze(copied)
  }

  return copy(value, 0) as Value
}

/*
 * Walks a tool's arguments and their schema side by side and calls `fail` with a short reason at a
 * mismatch. Objects and arrays recurse into their members, and the other types are checked in
 * place. Nothing is returned or changed: coming back normally means that the arguments fit.
 */
import { codePointLength, isRecord } from '#shared/kit/values.ts'
import type { ToolSchema } from './types.ts'

/**
 * Refused as argument names even where a schema declares them.
 */
const FORBIDDEN_KEYS = ['__proto__', 'prototype', 'constructor']

/** Refuses a value that the tool's declaration does not allow. */
export function assertDeclaredArguments(value: unknown, schema: ToolSchema, fail: (reason: string) => never): void {
  switch (schema.type) {
    case 'object': {
      if (!isRecord(value) || Array.isArray(value)) return fail('object shape')
      const { properties, required = [] } = schema
      const areKnown = Object.keys(value).every(
        (key) => !FORBIDDEN_KEYS.includes(key) && Object.hasOwn(properties, key),
      )
      // Must come before the loop, which takes for granted that each key has a schema.
      if (!areKnown || !required.every((key) => Object.hasOwn(value, key))) fail('unknown or missing field')
      for (const [key, member] of Object.entries(value)) assertDeclaredArguments(member, properties[key]!, fail)
      return
    }
    case 'array': {
      const { items, maxItems = Infinity, minItems = 0 } = schema
      if (!Array.isArray(value) || value.length < minItems || value.length > maxItems) return fail('array limit')
      for (const item of value) assertDeclaredArguments(item, items, fail)
      return
    }
    case 'string': {
      const { enum: choices, maxLength = Infinity, minLength = 0, pattern } = schema
      // Counts code points, so an emoji of two UTF-16 units can count as one. Anything but a
      // string gets -1, below the default minimum.
      const length = typeof value === 'string' ? codePointLength(value) : -1
      // Tabs and line breaks pass; NUL, backspace, vertical tab and form feed do not.
      const isText =
        typeof value === 'string' &&
        length >= minLength &&
        length <= maxLength &&
        (pattern === undefined || new RegExp(pattern, 'u').test(value)) &&
        !/[\u0000\b\v\f]/.test(value)
      if (!isText) fail('text or reference')
      if (choices && !choices.includes(value as string)) fail('unsupported choice')
      return
    }
    case 'boolean':
      if (typeof value !== 'boolean') fail('boolean')
      return
    default: {
      const { maximum = Infinity, minimum = -Infinity, type } = schema
      // Nothing is converted: the string '5' fails here, as do NaN and Infinity. Both bounds are
      // inclusive.
      const isNumber = type === 'integer' ? Number.isSafeInteger(value) : Number.isFinite(value)
      if (!isNumber || (value as number) < minimum || (value as number) > maximum) fail('number limit')
    }
  }
}

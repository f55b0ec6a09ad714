/*
 * Replaces given words throughout a text, counts the matches, and can prove later that a stored
 * result is right. `compute` does the work for a new plan and again for `cleanEffect`, which feeds
 * it the stored original text and compares text and count. Each way to fail has its own error
 * code, so a caller can tell missing words from a replacement that changes nothing.
 */
import { codedError } from '#shared/kit/errors.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { VISIBLE_NODE_REF } from './plan-checks.ts'

// Replaces every occurrence of some words and leaves the rest of a text alone.

export const SCHEMA = 'assistant-main-literal-text-replace-plan-v1'
export const MAX_TEXT_LENGTH = 16_000

export interface LiteralArguments {
  readonly nodeRef: string
  readonly findText: string
  readonly replacementText: string
}

/**
 * Lengths are in UTF-16 units. With the `u` flag the surrogate class matches only unpaired halves,
 * so an emoji passes while half of one is refused.
 */
const isText = (value: unknown, min: number, max: number): value is string =>
  typeof value === 'string' &&
  value.length >= min &&
  value.length <= max &&
  !/[\u0000\b\v\f]/.test(value) &&
  !/\p{Surrogate}/u.test(value)

export function validArguments(value: unknown): value is LiteralArguments {
  if (!isPlainObject(value) || Object.keys(value).length !== 3) return false
  const { nodeRef, findText, replacementText } = value
  const names = typeof nodeRef === 'string' && VISIBLE_NODE_REF.test(nodeRef)
  // The replacement may be empty, which deletes the words; the words to find may not.
  return names && isText(findText, 1, 1024) && isText(replacementText, 0, 4096)
}

export function compute(text: unknown, args: unknown): { readonly text: string; readonly matchCount: number } {
  if (!validArguments(args) || !isText(text, 0, MAX_TEXT_LENGTH)) throw codedError('MAIN_MUTATION_LITERAL_INVALID')
  // Not `replaceAll`: it would read "$&" in the replacement.
  const parts = text.split(args.findText)
  // Splitting gives one part more than there are matches. "a b a" split at "a" gives "", " b " and
  // "", so joining with "c" yields "c b c" and a count of 2. A single part means no match.
  if (parts.length === 1) throw codedError('MAIN_MUTATION_LITERAL_NO_MATCH')
  const replaced = parts.join(args.replacementText)
  // Happens when the words were found but the replacement is identical to them.
  if (replaced === text) throw codedError('MAIN_MUTATION_LITERAL_NO_CHANGE')
  // Checked again because many short matches can grow past the limit, and deleting every word can
  // leave nothing; an empty result is refused.
  if (!isText(replaced, 1, MAX_TEXT_LENGTH)) throw codedError('MAIN_MUTATION_LITERAL_RESULT_LIMIT')
  return Object.freeze({ text: replaced, matchCount: parts.length - 1 })
}

export interface LiteralEffect {
  readonly originalText: string
  readonly matchCount: number
}

interface LiteralPlan {
  readonly source: { readonly arguments: unknown }
  readonly operation: { readonly text?: unknown }
  readonly replacement?: unknown
}

/** Works the new text out again from what the plan says was there. */
export function cleanEffect({ operation, replacement, source }: LiteralPlan): LiteralEffect {
  // Sorting first makes the order of the keys irrelevant, while a missing or extra key still
  // fails.
  const isEffect = isPlainObject(replacement) && Object.keys(replacement).sort().join() === 'matchCount,originalText'
  if (!isEffect) throw codedError('MAIN_MUTATION_LITERAL_EFFECT')
  const { text, matchCount } = compute(replacement.originalText, source.arguments)
  if (replacement.matchCount !== matchCount || operation.text !== text) throw codedError('MAIN_MUTATION_LITERAL_EFFECT')
  return replacement as unknown as LiteralEffect
}

/** The schema of whole-text replacement, which also takes words to find. */
export function parameters(base: UnknownRecord & { readonly properties: UnknownRecord }): UnknownRecord {
  // `oneOf` with `maxProperties` keeps the two forms apart: nodeRef with text, or nodeRef with
  // both word fields. A call that mixes them fits neither.
  return {
    ...base,
    required: ['nodeRef'],
    properties: {
      ...base.properties,
      findText: { type: 'string', minLength: 1, maxLength: 1024 },
      replacementText: { type: 'string', maxLength: 4096 },
    },
    oneOf: [
      { required: ['text'], maxProperties: 2 },
      { required: ['findText', 'replacementText'], maxProperties: 3 },
    ],
  }
}

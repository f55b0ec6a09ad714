/*
 * Builds the set of field checks that record cleaners use, bound to one failure reason. A cleaner
 * picks its reason once, and each failed check then throws an error whose code carries it. The
 * checks return the value they were given, narrowed to its type, so they can be used directly
 * inside an object literal.
 */
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { type CodedError, codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { codePointLength, isOneOf } from '#shared/kit/values.ts'

// The checks that all records of a thread share.

export type ThreadStoreReason =
  | 'SCOPE_INVALID'
  | 'RECORD_INVALID'
  | 'CURSOR_CONFLICT'
  | 'TAIL_INVALID'
  | 'IO_FAILED'
  | 'LIFECYCLE_CONFLICT'
  | 'QUEUE_FULL'
  | 'BINDING_INVALID'
  | 'COPY_CONFLICT'

/**
 * The reason becomes part of the code: QUEUE_FULL gives THREAD_STORE_QUEUE_FULL. Without a cause
 * no options are passed on.
 */
export function threadStoreError(reason: ThreadStoreReason, text: string, cause?: unknown): CodedError {
  return codedError(`THREAD_STORE_${reason}`, text, cause === undefined ? undefined : { cause })
}

export interface ThreadRules {
  readonly exact: <const Key extends string, const OptionalKey extends string = never>(
    value: unknown,
    keys: readonly Key[],
    label: string,
    optionalKeys?: readonly OptionalKey[],
  ) => Readonly<Record<Key, unknown> & Partial<Record<OptionalKey, unknown>>>
  /** Not blank unless `allowBlank`, without NUL, and of at most so many code points. */
  readonly text: (value: unknown, maxCodePoints: number, label: string, allowBlank?: boolean) => string
  readonly count: (value: unknown, label: string) => number
  readonly hex64: (value: unknown, label: string) => string
  readonly oneOf: <const Choice>(value: unknown, choices: readonly Choice[], label: string) => Choice
  readonly fail: (text: string) => never
}

export function threadRulesFor(reason: ThreadStoreReason): ThreadRules {
  // Returning never lets callers use it as a value in a conditional or after `return`.
  const fail = (text: string): never => {
    throw threadStoreError(reason, text)
  }
  // None of these functions reads `this`, so callers can destructure them.
  return Object.freeze<ThreadRules>({
    // The full list says which keys may occur, `requiredKeys` which must. The cast is needed
    // because the snapshot is typed by plain string keys.
    exact: (value, keys, label, optionalKeys = []) =>
      snapshotExact<string>(value, [...keys, ...optionalKeys], {
        code: `THREAD_STORE_${reason}`,
        label,
        requiredKeys: keys,
      }) as never,
    text(value, maxCodePoints, label, allowBlank = false) {
      if (typeof value !== 'string') return fail(`${label} must be text`)
      // Code units are never fewer than code points, so the costlier count runs only when the
      // cheap one exceeds the limit. With a limit of 32, 32 emoji of two units each have length 64
      // and still pass.
      const isTooLong = value.length > maxCodePoints && codePointLength(value) > maxCodePoints
      const isBlank = !allowBlank && value.trim() === ''
      // The value comes back untrimmed, and NUL is refused even where blank text is allowed.
      return isTooLong || isBlank || value.includes('\0') ? fail(`${label} is invalid or too long`) : value
    },
    // 0 passes; -1, 1.5, "3" and 2 ** 53 fail.
    count: (value, label) =>
      Number.isSafeInteger(value) && (value as number) >= 0
        ? (value as number)
        : fail(`${label} must be a non-negative integer`),
    hex64: (value, label) => (matches(value, HEX64_PATTERN) ? value : fail(`${label} is invalid`)),
    oneOf: (value, choices, label) => (isOneOf(value, choices) ? value : fail(`${label} is invalid`)),
    fail,
  })
}

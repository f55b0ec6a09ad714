/*
 * Binds a set of value checks to one failure reason, so that a refused value surfaces as an error
 * coded `RUN_STORE_` plus that reason. `rulesFor` builds the set; its checks hand back the
 * accepted value, typed, or throw through one `fail` closure, while `exact` passes the same code
 * on to `snapshotExact`. `whenGiven` goes with them for optional members and takes such a check as
 * its reader.
 */
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { type CodedError, codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { codePointLength, isOneOf } from '#shared/kit/values.ts'

// The checks that all records of a run share. Each record fails with a reason of its own.

export type RunStoreReason =
  | 'SCOPE_INVALID'
  | 'TRANSITION_INVALID'
  | 'ITEM_ORDER_INVALID'
  | 'EXECUTION_EVIDENCE_MISSING'
  | 'CURSOR_CONFLICT'
  | 'TERMINAL_IMMUTABLE'
  | 'RECOVERY_REQUIRED'
  | 'TAIL_INVALID'
  | 'IO_FAILED'
  | 'HARNESS_PROTOCOL_INVALID'

export function runStoreError(reason: RunStoreReason, text: string, cause?: unknown): CodedError {
  return codedError(`RUN_STORE_${reason}`, text, cause === undefined ? undefined : { cause })
}

export interface RecordRules {
  readonly exact: <const Key extends string, const OptionalKey extends string = never>(
    value: unknown,
    keys: readonly Key[],
    label: string,
    optionalKeys?: readonly OptionalKey[],
  ) => Readonly<Record<Key, unknown> & Partial<Record<OptionalKey, unknown>>>
  /** Not blank, without NUL, and of at most so many code points. */
  readonly text: (value: unknown, maxCodePoints: number, label: string) => string
  readonly integer: (value: unknown, label: string, min?: number) => number
  readonly hex64: (value: unknown, label: string) => string
  readonly oneOf: <const Choice>(value: unknown, choices: readonly Choice[], label: string) => Choice
  readonly fail: (text: string) => never
}

export function isBoundedText(value: unknown, maxCodePoints: number): value is string {
  const isText = typeof value === 'string' && value.trim() !== '' && !value.includes('\0')
  // UTF-16 length can't be below the number of code points, so a short string passes without being
  // counted. With a limit of 2000, 2000 emoji of two units each have length 4000, fail the first
  // test and pass the second.
  return isText && (value.length <= maxCodePoints || codePointLength(value) <= maxCodePoints)
}

export function rulesFor(reason: RunStoreReason): RecordRules {
  const fail = (text: string): never => {
    throw runStoreError(reason, text)
  }
  return Object.freeze<RecordRules>({
    // `keys` must be there and `optionalKeys` may be; both lists together are what is allowed.
    exact: (value, keys, label, optionalKeys = []) =>
      snapshotExact(value, [...keys, ...optionalKeys], {
        code: `RUN_STORE_${reason}`,
        label,
        requiredKeys: keys,
      }) as ReturnType<RecordRules['exact']> as never,
    text: (value, maxCodePoints, label) =>
      isBoundedText(value, maxCodePoints) ? value : fail(`${label} is invalid or too long`),
    // A value below `min` fails with the same message as a fraction or a string: with `min` 1, 0
    // is refused.
    integer: (value, label, min = 0) =>
      Number.isSafeInteger(value) && (value as number) >= min
        ? (value as number)
        : fail(`${label} must be a safe integer`),
    hex64: (value, label) => (matches(value, HEX64_PATTERN) ? value : fail(`${label} is invalid`)),
    oneOf: (value, choices, label) => (isOneOf(value, choices) ? value : fail(`${label} is invalid`)),
    fail,
  })
}

/** Reads a member only when it is there, so that an absent one stays absent. */
export function whenGiven<const Key extends string, Value>(
  record: Readonly<Partial<Record<Key, unknown>>>,
  key: Key,
  read: (value: unknown) => Value,
): { readonly [Name in Key]?: Value } {
  // A member set to undefined counts as absent, while null is handed to `read`.
  return (record[key] === undefined ? {} : { [key]: read(record[key]) }) as { readonly [Name in Key]?: Value }
}

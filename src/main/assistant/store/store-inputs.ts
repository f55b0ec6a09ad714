/*
 * Turns the unknown input of a store operation into named fields, or throws an error whose code
 * starts with that store's prefix. A write first has its expected cursor read, then its other
 * fields pass through the same exact read as any other input.
 */
import { plainObjectKeys, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { type JournalCursor, readCursor } from '#main/platform/files/journal-records.ts'

type Fields<Key extends string, OptionalKey extends string> = Readonly<
  Record<Key, unknown> & Partial<Record<OptionalKey, unknown>>
>

type ReadFields<Added> = <const Key extends string, const OptionalKey extends string = never>(
  input: unknown,
  keys: readonly Key[],
  reason: string,
  label: string,
  optionalKeys?: readonly OptionalKey[],
) => Fields<Key, OptionalKey> & Added

/** Each operation's input is read whole, with no other than its own keys. */
export interface InputReader {
  readonly read: ReadFields<unknown>
  /** The input of a write, which names the cursor that it expects. A wrong cursor is refused before all else. */
  readonly readWrite: ReadFields<{ readonly expected: JournalCursor }>
}

export function createInputReader(prefix: 'RUN_STORE' | 'THREAD_STORE'): InputReader {
  // A bad cursor carries this code whatever reason the operation gave for its other fields.
  const scopeInvalid = `${prefix}_SCOPE_INVALID`

  function readExpected(input: unknown, label: string): JournalCursor {
    if (!plainObjectKeys(input, scopeInvalid, label).includes('expected')) {
      throw codedError(scopeInvalid, `${label}.expected is invalid`)
    }
    try {
      return readCursor((input as UnknownRecord).expected, scopeInvalid)
    } catch (cause) {
      throw codedError(scopeInvalid, 'expected cursor is invalid', { cause })
    }
  }

  // Optional keys are allowed but not required. The prefix THREAD_STORE with the reason
  // RECORD_INVALID gives the code THREAD_STORE_RECORD_INVALID.
  const read: InputReader['read'] = (input, keys, reason, label, optionalKeys = []) =>
    snapshotExact<string>(input, [...keys, ...optionalKeys], {
      code: `${prefix}_${reason}`,
      label,
      requiredKeys: keys,
    }) as ReturnType<InputReader['read']> as never

  const readWrite: InputReader['readWrite'] = (input, keys, reason, label, optionalKeys) => {
    const expected = readExpected(input, label)
    // The key 'expected' is listed again because the exact read would otherwise refuse it as
    // unknown.
    const fields = read(input, ['expected', ...keys], reason, label, optionalKeys)
    // The cursor that readCursor answered replaces the raw value from the snapshot.
    return { ...(fields as UnknownRecord), expected } as never
  }

  return Object.freeze({ read, readWrite })
}

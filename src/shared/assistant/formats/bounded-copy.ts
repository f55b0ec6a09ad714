import { utf8Length } from '#primitives'
import { copyPlainData } from '#shared/kit/plain-copy.ts'
import type { Fail } from '#shared/kit/records.ts'

const BOUNDS = {
  maxValues: 100_000,
  maxDepth: 16,
  maxKeys: 1024,
  // The length of a list counts as one of its 1,024 keys.
  maxItems: 1023,
  maxText: 2 * 1024 * 1024,
  measureText: (text: string) => utf8Length(JSON.stringify(text)),
}

/** A frozen copy of what the page takes over from a message. */
export const copyBoundedPlainData = <Value>(value: Value, fail: Fail): Value => copyPlainData(value, BOUNDS, fail)

import { freeze } from '#shared/kit/plain-json.ts'
import { plainRecord } from '#shared/kit/records.ts'
import { createShape } from '../shape.ts'
import { points } from '../v1/task-budget.ts'

/** The value rules of turn protocol 2 and of all newer task protocols. Amounts refuse with their own code. */
export const v2Shape = Object.freeze({ ...createShape('MODEL_TURN_V2_UNCONFIRMED'), points })

export interface Difference {
  /** Protocol names, the newer one first. */
  readonly names: Readonly<Record<string, readonly [newer: string, older: string]>>
  /** Fields that the older version does not know. */
  readonly added?: readonly string[]
}

/**
 * What an older version can check of a newer record: a copy under the older names and without what is new. The record
 * itself is what is kept.
 */
export function olderForm(
  value: unknown,
  { names, added = [] }: Difference,
  { fail, assert } = v2Shape,
): { readonly record: Readonly<Record<string, unknown>>; readonly older: Record<string, unknown> } {
  const record = plainRecord(freeze(value), fail)
  const older: Record<string, unknown> = { ...record }
  for (const [key, [newerName, olderName]] of Object.entries(names)) {
    assert(record[key] === newerName)
    older[key] = olderName
  }
  for (const key of added) {
    assert(Object.hasOwn(record, key))
    delete older[key]
  }
  return { record, older }
}

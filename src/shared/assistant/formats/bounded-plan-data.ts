import { utf8Length } from '#primitives'
import { copyPlainData } from '#shared/kit/plain-copy.ts'
import { refuseBare } from '#shared/kit/records.ts'

const BOUNDS = { maxValues: 100_000, maxDepth: 16, maxItems: 1024, maxKeys: 1024 }
const fail = refuseBare('ASSISTANT_PROVIDER_CANVAS_TABLE_PLAN_V2_INVALID')

const textBytes = (text: string) => utf8Length(JSON.stringify(text))

function countedBytes(value: unknown): number {
  if (value === null || typeof value === 'boolean') return 5
  if (typeof value === 'string') return textBytes(value)
  if (typeof value === 'number') return String(value).length
  const keys = Array.isArray(value) ? [] : Object.keys(value as object)
  const members = Object.values(value as object)
  const ofKeys = keys.reduce((bytes, key) => bytes + textBytes(key) + 1, 0)
  return members.reduce<number>((bytes, member) => bytes + countedBytes(member), 2 + members.length + ofKeys)
}

/** A frozen copy. Refuses what is no plain data or weighs more than `maxBytes`, before anything works on it. */
export function assertBoundedTablePlanData<Value>(value: Value, maxBytes: number): Value {
  // What passes the copy is small enough to be weighed.
  const copy = copyPlainData(value, { ...BOUNDS, maxText: maxBytes }, fail)
  return countedBytes(copy) <= maxBytes ? copy : fail()
}

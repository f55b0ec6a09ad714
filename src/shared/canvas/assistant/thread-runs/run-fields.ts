import {
  finiteNumber,
  isPlainObject,
  matching,
  oneOf,
  refuseBare,
  safeInteger,
  text,
  type Fail,
} from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'

// Each rule of a stored run has its own reason code. The store drops a run on any of them.

/** Throws the reason code alone. */
export const because = refuseBare

export function demand(holds: unknown, reasonCode: string): asserts holds {
  if (!holds) because(reasonCode)()
}

export function record(value: unknown, reasonCode: string): UnknownRecord {
  return isPlainObject(value) ? value : because(reasonCode)()
}

export const RUN_ID_PATTERN = /^[A-Za-z0-9._:-]{1,240}$/
export const id = (value: unknown, fail: Fail): string => matching(value, RUN_ID_PATTERN, fail)
/** Ids of canvas objects may hold other characters. */
export const nodeId = (value: unknown, fail: Fail): string =>
  text(value, { maxLength: 512, trimmed: true, noControls: true }, fail)
export const time = (value: unknown, fail: Fail): number => safeInteger(value, { min: 1 }, fail)
export const number = (value: unknown, fail: Fail): number => finiteNumber(value, {}, fail)
export const count = (value: unknown, min: number, fail: Fail): number => safeInteger(value, { min }, fail)
export const oneLine = (value: unknown, maxLength: number, fail: Fail): string =>
  text(typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : value, { maxLength }, fail)

/** The members that are there, each read; an absent one stays absent. */
export function optionalFields<Readers extends Record<string, (value: unknown, fail: Fail) => unknown>>(
  source: UnknownRecord,
  readers: Readers,
  fail: Fail,
): { [Key in keyof Readers]?: ReturnType<Readers[Key]> } {
  const present = Object.entries(readers).filter(([key]) => source[key] !== undefined)
  return Object.fromEntries(present.map(([key, read]) => [key, read(source[key], fail)])) as never
}

export { oneOf, text, type Fail }

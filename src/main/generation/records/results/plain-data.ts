import { sha256 } from '#primitives'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { isRecord, type UnknownRecord } from '#shared/kit/values.ts'

/** A deep copy as JSON carries it: members without a value are gone. */
export const plainCopy = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value)) as Value

export const sameContent = (left: object, right: object): boolean =>
  canonicalJson(plainCopy(left)) === canonicalJson(plainCopy(right))

/** Stored in sealed entries and computed again by later processes: its bytes must never change. */
export const contentDigest = (record: object): string => sha256(canonicalJson(plainCopy(record)))

export const hasOnlyKeys = (record: UnknownRecord, allowed: readonly string[]): boolean =>
  Object.keys(record).every((key) => allowed.includes(key))

export function assertOnlyKeys(value: unknown, allowed: readonly string[], label: string): UnknownRecord {
  if (!isRecord(value)) throw new Error(`${label} payload must be an object.`)
  if (!hasOnlyKeys(value, allowed)) throw new Error(`${label} payload contains forbidden fields.`)
  return value
}

/** The members of these names that have a value. */
export function pick<Source extends object, const Key extends keyof Source>(source: Source, keys: readonly Key[]) {
  const present = keys.filter((key) => source[key] !== undefined)
  return Object.fromEntries(present.map((key) => [key, source[key]])) as Pick<Source, Key>
}

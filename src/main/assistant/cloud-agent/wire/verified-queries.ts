import { isProxy } from '#primitives'
import { exactRecord, type Fail } from '#shared/kit/records.ts'

// A run's journal is folded again at every read. What was checked once of data that can no longer change need not be
// checked again. Only such results are kept: never a grant, a run's state or a right to do anything.

const MAX_OBJECTS = 240_000

type Results = Map<string, unknown>

const memos = new Map<string, WeakMap<object, Results>>()

const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null

function isDeeplyImmutable(value: object): boolean {
  const seen = new Set<object>()
  const pending: object[] = [value]
  for (let met = 0; pending.length > 0; met += 1) {
    const next = pending.pop()!
    if (met === MAX_OBJECTS) return false
    if (seen.has(next)) continue
    if (isProxy(next) || !Object.isFrozen(next)) return false
    seen.add(next)
    for (const key of Reflect.ownKeys(next)) {
      const member = Object.getOwnPropertyDescriptor(next, key)!
      if (!('value' in member)) return false
      if (isObject(member.value)) pending.push(member.value)
    }
  }
  return true
}

/** The cleaner's result; for the very same frozen data it runs once. `label` names the cleaner. */
export function cleanImmutableQueryData<Value>(
  label: string,
  value: unknown,
  cleaner: (value: unknown) => Value,
  context = '',
): Value {
  const memo = memos.get(label) ?? new WeakMap<object, Results>()
  memos.set(label, memo)
  const known = isObject(value) ? memo.get(value) : undefined
  if (known?.has(context)) return known.get(context) as Value
  const result = cleaner(value)
  if (known) known.set(context, result)
  else if (isObject(value) && isDeeplyImmutable(value)) memo.set(value, new Map([[context, result]]))
  return result
}

/** The value of a payload that has this one member. */
export const queryPayloadValue = (payload: unknown, key: string, fail: Fail): unknown =>
  exactRecord(payload, [key], () => fail('INVALID'))[key]

export interface VerifiedValues {
  readonly get: (key: string) => unknown
  /** Answers the value, whether it was kept or not. */
  readonly set: <Value>(key: string, value: Value, weight: number) => Value
}

/** Keeps what was used last. A key is a digest that its caller made from the bytes themselves. */
export function createVerifiedValues(maxWeight: number, maxEntries: number): VerifiedValues {
  const entries = new Map<string, { readonly value: unknown; readonly weight: number }>()
  let total = 0

  function remove(key: string): void {
    total -= entries.get(key)?.weight ?? 0
    entries.delete(key)
  }

  return Object.freeze<VerifiedValues>({
    get(key) {
      const entry = entries.get(key)
      if (!entry) return undefined
      entries.delete(key)
      entries.set(key, entry)
      return entry.value
    },
    set(key, value, weight) {
      const isKept = Object.isFrozen(value) && Number.isSafeInteger(weight) && weight >= 1 && weight <= maxWeight
      if (!isKept) return value
      remove(key)
      while (entries.size >= maxEntries || total + weight > maxWeight) remove(entries.keys().next().value!)
      entries.set(key, { value, weight })
      total += weight
      return value
    },
  })
}

/** Captured bundles and the facts of their details. */
export const bundles = createVerifiedValues(16_777_216, 8)
/** Pages of captures. */
export const projections = createVerifiedValues(4_194_304, 128)

/** A copy of a bundle has no key, however equal it is. */
const bundleKeys = new WeakMap<object, string>()

export const rememberBundleIdentity = (bundle: object, key: string): void => void bundleKeys.set(bundle, key)
export const bundleIdentity = (bundle: object): string | undefined => bundleKeys.get(bundle)

import { isProxy, sha256 } from '#primitives'
import { codedError, errorCode } from './errors.ts'
import { codePointLength, type UnknownRecord } from './values.ts'

// The canonical text is a storage format: ids, journal chains and receipts are digests over these very bytes.

export type JsonValue = null | boolean | number | string | readonly JsonValue[] | JsonObject
export interface JsonObject {
  readonly [key: string]: JsonValue
}

export const RECORD_INVALID = 'ASSISTANT_RUNTIME_FILE_RECORD_INVALID'
export const SCOPE_INVALID = 'ASSISTANT_RUNTIME_SCOPE_INVALID'

// Counted in characters: measuring the bytes of a text costs as much as writing it.
const MAX_CACHED_TEXT_LENGTH = 1_048_576
/** A short text is written as fast as it is found. */
const MIN_CACHED_TEXT_LENGTH = 512
const MAX_CACHE_ENTRIES = 1_024
const MAX_CACHE_LENGTH = 8_388_608
const SPARSE_LIST = 'sparse arrays or array metadata are forbidden'

/** Values that were validated here and are frozen all the way down. Looking frozen is not enough. */
const immutableJsonData = new WeakSet<object>()
const canonicalDataCache = { texts: new Map<object, string>(), length: 0 }

const invalid = (text: string) => codedError(RECORD_INVALID, text)
const isContainer = (value: unknown): value is object => typeof value === 'object' && value !== null

/** The keys of a plain data object, whose members can then be read without running any foreign code. */
export function plainObjectKeys(value: unknown, code: string, label: string): string[] {
  if (!isContainer(value) || isProxy(value) || Array.isArray(value)) {
    throw codedError(code, `${label} must be a plain data object`)
  }
  let prototype: unknown
  let keys: (string | symbol)[]
  try {
    prototype = Object.getPrototypeOf(value)
    keys = Reflect.ownKeys(value)
  } catch (cause) {
    throw codedError(code, `${label} could not be snapshotted`, { cause })
  }
  if (prototype !== Object.prototype) throw codedError(code, `${label} must use Object.prototype`)
  if (!keys.every(isAllowedKey)) throw codedError(code, `${label} contains a forbidden key`)
  for (const key of keys) {
    if (!isStoredMember(value, key)) throw codedError(code, `${label}.${key} must be an enumerable data property`)
  }
  return keys
}

function isAllowedKey(key: string | symbol): key is string {
  return typeof key === 'string' && key !== '__proto__' && key !== 'prototype' && key !== 'constructor'
}

function isStoredMember(owner: object, key: string | number): boolean {
  const descriptor = Object.getOwnPropertyDescriptor(owner, key)
  return descriptor?.enumerable === true && 'value' in descriptor
}

/** The right number of members with every index among them leaves no room for a named one. */
function assertPlainList(list: readonly unknown[], badItemText: string): void {
  if (Object.getPrototypeOf(list) !== Array.prototype) throw invalid('arrays must use Array.prototype')
  if (Reflect.ownKeys(list).length !== list.length + 1) throw invalid(SPARSE_LIST)
  for (let index = 0; index < list.length; index += 1) {
    if (!isStoredMember(list, index)) throw invalid(badItemText)
  }
}

function assertScalar(value: unknown): void {
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) throw invalid('numbers must be finite')
  } else if (value !== null && typeof value !== 'string' && typeof value !== 'boolean') {
    throw invalid(`unsupported value type ${typeof value}`)
  }
}

function assertWalkable(value: object, path: readonly object[]): void {
  if (isProxy(value)) throw invalid('proxy values are forbidden')
  if (path.includes(value)) throw invalid('cyclic values are forbidden')
}

function encode(value: unknown, path: object[]): string {
  if (!isContainer(value)) {
    assertScalar(value)
    return typeof value === 'string' ? JSON.stringify(value) : String(value)
  }
  if (immutableJsonData.has(value)) return encodeChecked(value)
  assertWalkable(value, path)
  path.push(value)
  const text = Array.isArray(value) ? encodeList(value, path) : encodeRecord(value as UnknownRecord, path)
  path.pop()
  if (
    Object.isFrozen(value) &&
    Object.values(value).every((member) => !isContainer(member) || immutableJsonData.has(member))
  ) {
    immutableJsonData.add(value)
    rememberText(value, text)
  }
  return text
}

/** Of data that was validated, which nothing can have changed since. */
function encodeChecked(value: object): string {
  const cached = canonicalDataCache.texts.get(value)
  if (cached !== undefined) return cached
  const write = (member: unknown) => {
    if (isContainer(member)) return encodeChecked(member)
    return typeof member === 'string' ? JSON.stringify(member) : String(member)
  }
  // Added up and not joined: a long text would be copied at every level.
  let members = ''
  if (Array.isArray(value)) for (const member of value) members += `${members && ','}${write(member)}`
  else
    for (const key of Object.keys(value).sort())
      members += `${members && ','}${JSON.stringify(key)}:${write((value as UnknownRecord)[key])}`
  const text = Array.isArray(value) ? `[${members}]` : `{${members}}`
  rememberText(value, text)
  return text
}

function encodeList(list: readonly unknown[], path: object[]): string {
  assertPlainList(list, 'sparse, non-enumerable or accessor array items are forbidden')
  let text = ''
  for (let index = 0; index < list.length; index += 1) text += (index ? ',' : '') + encode(list[index], path)
  return `[${text}]`
}

function encodeRecord(record: UnknownRecord, path: object[]): string {
  let text = ''
  for (const key of plainObjectKeys(record, RECORD_INVALID, 'record').sort()) {
    text += `${text ? ',' : ''}${JSON.stringify(key)}:${encode(record[key], path)}`
  }
  return `{${text}}`
}

function rememberText(value: object, text: string): void {
  const cache = canonicalDataCache
  if (text.length < MIN_CACHED_TEXT_LENGTH || text.length > MAX_CACHED_TEXT_LENGTH) return
  for (const [oldest, oldestText] of cache.texts) {
    if (cache.texts.size < MAX_CACHE_ENTRIES && cache.length + text.length <= MAX_CACHE_LENGTH) break
    cache.texts.delete(oldest)
    cache.length -= oldestText.length
  }
  cache.texts.set(value, text)
  cache.length += text.length
}

/** Sorted keys, no white space; anything that is not plain JSON data is refused, never dropped. */
export function canonicalJson(value: unknown): string {
  return encode(value, [])
}

/** Of data that was validated. */
function isSameChecked(left: unknown, right: unknown): boolean {
  if (left === right) return true
  if (!isContainer(left) || !isContainer(right) || Array.isArray(left) !== Array.isArray(right)) return false
  const keys = Object.keys(left)
  return (
    keys.length === Object.keys(right).length &&
    keys.every(
      (key) => Object.hasOwn(right, key) && isSameChecked((left as UnknownRecord)[key], (right as UnknownRecord)[key]),
    )
  )
}

/** Whether two values have one canonical text. For validated data, none is written. */
export function sameJson(left: unknown, right: unknown): boolean {
  const areChecked = [left, right].every((value) => isContainer(value) && immutableJsonData.has(value))
  return areChecked ? isSameChecked(left, right) : canonicalJson(left) === canonicalJson(right)
}

/** SHA-256 over the domain, a zero byte and the canonical text. */
export function digest(domain: string, value: unknown): string {
  if (typeof domain !== 'string' || domain.trim() === '') throw invalid('digest domain is required')
  return sha256(`${domain}\0${canonicalJson(value)}`)
}

function cloneValidatedJson(value: unknown, path: object[]): unknown {
  if (!isContainer(value)) {
    assertScalar(value)
    return value === 0 ? 0 : value
  }
  assertWalkable(value, path)
  if (immutableJsonData.has(value)) return value
  path.push(value)
  const copy = Array.isArray(value) ? cloneList(value, path) : cloneRecord(value as UnknownRecord, path)
  path.pop()
  immutableJsonData.add(Object.freeze(copy))
  return copy
}

function cloneList(list: readonly unknown[], path: object[]): unknown[] {
  if (Reflect.ownKeys(list).at(-1) !== 'length') throw invalid(SPARSE_LIST)
  assertPlainList(list, 'array items must be enumerable data properties')
  return list.map((item) => cloneValidatedJson(item, path))
}

function cloneRecord(record: UnknownRecord, path: object[]): UnknownRecord {
  const copy: Record<string, unknown> = {}
  for (const key of plainObjectKeys(record, RECORD_INVALID, 'record')) copy[key] = cloneValidatedJson(record[key], path)
  return copy
}

function adoptParsed(value: unknown): void {
  if (!isContainer(value)) return assertScalar(value)
  if (Array.isArray(value)) for (const item of value) adoptParsed(item)
  else
    for (const key of Object.keys(value)) {
      if (!isAllowedKey(key)) throw invalid('record contains a forbidden key')
      adoptParsed((value as UnknownRecord)[key])
    }
  immutableJsonData.add(Object.freeze(value))
}

/** Of what was just parsed, and is in nobody else's hands: the same as a frozen copy, without the copying. */
export function freezeParsedJson(value: unknown): unknown {
  adoptParsed(value)
  return value
}

/** Runs `work` so that every failure carries `code`: its own pass, others become `text` with the cause kept. */
export function failingAs<Value>(code: string, text: string, work: () => Value): Value {
  try {
    return work()
  } catch (cause) {
    throw errorCode(cause) === code ? cause : codedError(code, text, { cause })
  }
}

/** A validated, deeply frozen copy; parts that were validated before are shared. */
export function frozenJsonClone<Value>(value: Value, code: string = RECORD_INVALID): Value {
  return failingAs(code, 'value is not canonical JSON data', () => cloneValidatedJson(value, []) as Value)
}

/** Whether nothing can change the data any more, nor run code when it is read. */
export function isFrozenJson(value: object): boolean {
  if (immutableJsonData.has(value)) return true
  try {
    if (Object.isFrozen(value)) encode(value, [])
  } catch {
    return false
  }
  return immutableJsonData.has(value)
}

export interface SnapshotOptions<Key extends string> {
  readonly code?: string
  readonly label?: string
  /** All allowed keys unless given. */
  readonly requiredKeys?: readonly Key[]
  /** Bounds the texts at the top level only. */
  readonly maxStringCodePoints?: number
}

/** A validated, deeply frozen copy of a record with no other than the allowed keys, in their order. */
export function snapshotExact<const Key extends string>(
  value: unknown,
  allowedKeys: readonly Key[],
  options: SnapshotOptions<NoInfer<Key>> = {},
): Readonly<Record<Key, unknown>> {
  const { code = SCOPE_INVALID, label = 'value', requiredKeys = allowedKeys, maxStringCodePoints } = options
  return failingAs(code, `${label} is invalid`, () => {
    const keys = plainObjectKeys(value, code, label)
    if (!keys.every((key) => allowedKeys.includes(key as Key))) throw codedError(code, `${label} contains unknown keys`)
    if (!requiredKeys.every((key) => keys.includes(key))) throw codedError(code, `${label} is missing required keys`)
    const snapshot: Record<string, unknown> = {}
    for (const key of allowedKeys.filter((allowed) => keys.includes(allowed))) {
      const member = (value as UnknownRecord)[key]
      if (maxStringCodePoints && typeof member === 'string' && codePointLength(member) > maxStringCodePoints) {
        throw codedError(code, `${label}.${key} is too long`)
      }
      snapshot[key] = member
    }
    return cloneValidatedJson(snapshot, []) as Record<Key, unknown>
  })
}

/** Freezes the value itself and everything reachable from it, except byte buffers, which cannot be frozen. */
export function deepFreeze<Value>(value: Value): Value {
  const seen = new Set<object>()
  const pending: unknown[] = [value]
  while (pending.length > 0) {
    const next = pending.pop()
    if (!isContainer(next) || seen.has(next) || immutableJsonData.has(next) || ArrayBuffer.isView(next)) continue
    seen.add(Object.freeze(next))
    for (const member of Object.values(next)) if (isContainer(member)) pending.push(member)
  }
  return value
}

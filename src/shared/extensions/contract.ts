// The rules of extension packages that page and main process share. Every refusal is a sentence for the user.

import { extensionId, extensionText, extensionVersion } from '#shared/canvas/derived/image-edit.ts'
import { exactRecord, isPlainObject, type Fail } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { utf8Length } from '#primitives'

export { extensionId }
export const version = extensionVersion

export const HOST_API = 3
export const MAX_PACKAGE_BYTES = 48 * 1024 * 1024
export const MAX_RESOURCE_BYTES = 32 * 1024 * 1024
export const MAX_DOCUMENT_BYTES = 64 * 1024 * 1024
const MAX_STATE_BYTES = 4 * 1024 * 1024
const MAX_STATE_VALUES = 100_000
/**
 * The state itself is at depth 0, so 40 containers may surround a value.
 */
const MAX_STATE_DEPTH = 40

export const IMAGE_EDITOR_ID = 'tessary.image-editor'

export interface ExtensionManifest {
  readonly id: string
  readonly version: string
  readonly title: string
  readonly description: string
  readonly hostApi: 1 | 2 | 3
  readonly documentVersion: number
  readonly contribution: 'image.toolbar'
  /**
   * Both permissions in either order; a repeated one is refused when the manifest is checked.
   */
  readonly permissions: readonly ['image.read', 'image.submit'] | readonly ['image.submit', 'image.read']
  readonly entry: string
}

const MANIFEST_KEYS = [
  'id',
  'version',
  'title',
  'description',
  'hostApi',
  'documentVersion',
  'contribution',
  'permissions',
  'entry',
] as const

const CONTENT_TYPES: Readonly<Record<string, string>> = Object.freeze({
  html: 'text/html; charset=utf-8',
  js: 'text/javascript',
  mjs: 'text/javascript',
  css: 'text/css',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  woff: 'font/woff',
  woff2: 'font/woff2',
  ttf: 'font/ttf',
})
/**
 * Dots and slashes are allowed anywhere here, so `../b.png` matches; the check of the single
 * segments has to follow.
 */
const RESOURCE_PATH = /^[A-Za-z0-9_./-]{1,240}$/
/**
 * Windows reserves these names with any extension: `lpt3.png` matches, `console.png` does not.
 */
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i

/**
 * Builds the refusal without throwing it, so that it can be handed to the checks in `records.ts`
 * or called on the spot with a second pair of parentheses.
 */
const saying =
  (sentence: string): Fail =>
  () => {
    throw new Error(sentence)
  }
const badKeys = saying('扩展包字段不完整或包含未支持字段。')

/** An object of exactly these members. */
export function record<const Key extends string>(value: unknown, keys: readonly Key[]): Record<Key, unknown> {
  return exactRecord(value, keys, badKeys)
}

/** Negative, 0 or positive, as `a` is older than, equal to or newer than `b`. */
export function compareVersions(a: string, b: string): number {
  // Parts are compared as numbers, since as text `1.10.0` would come before `1.9.9`. `version`
  // refuses a malformed text before it is split.
  const [left, right] = [a, b].map((each) => version(each).split('.').map(Number))
  // The first part that differs decides: for `1.10.0` and `1.9.9` that is index 1, and the result
  // is 10 - 9 = 1.
  const at = left!.findIndex((part, index) => part !== right![index])
  return at === -1 ? 0 : left![at]! - right![at]!
}

/** The type by which a resource is served; null for a path or a type that no package may hold. */
export function resourceMime(path: unknown): string | null {
  if (typeof path !== 'string' || !RESOURCE_PATH.test(path)) return null
  // An empty segment comes from a leading, doubled or trailing slash. Refusing a final dot covers
  // `.` and `..` as well as `b.`.
  const isAllowed = (segment: string) => segment !== '' && !segment.endsWith('.') && !DEVICE_NAME.test(segment)
  if (!path.split('/').every(isAllowed)) return null
  const type = path.slice(path.lastIndexOf('.') + 1).toLowerCase()
  // An inherited name such as `constructor` must not be found as a type, hence the check for an
  // own key.
  return Object.hasOwn(CONTENT_TYPES, type) ? CONTENT_TYPES[type]! : null
}

/**
 * Interface versions 1 and 2 are open to any id with a document version from 1 to 100,000. Version
 * 3 is tied to the image editor with document version 2. Length 2 together with both names rules
 * out a repeated or a further permission.
 */
function isCompatible({ id, hostApi, documentVersion, contribution, permissions, entry }: UnknownRecord): boolean {
  return (
    [1, 2, HOST_API].includes(hostApi as number) &&
    Number.isInteger(documentVersion) &&
    (documentVersion as number) >= 1 &&
    (documentVersion as number) <= 100_000 &&
    (hostApi !== HOST_API || (id === IMAGE_EDITOR_ID && documentVersion === 2)) &&
    contribution === 'image.toolbar' &&
    Array.isArray(permissions) &&
    permissions.length === 2 &&
    permissions.includes('image.read') &&
    permissions.includes('image.submit') &&
    resourceMime(entry) === CONTENT_TYPES.html
  )
}

/**
 * The first three checks are called for their refusals and their results are dropped, so the order
 * decides which sentence the user sees when several fields are wrong. The permissions are copied
 * before freezing: the caller's own array stays changeable, and changing it does not reach the
 * manifest.
 */
export function manifest(value: unknown): ExtensionManifest {
  const given = record(value, MANIFEST_KEYS)
  extensionId(given.id)
  version(given.version)
  extensionText(given.title, 80)
  extensionText(given.description, 400, { mayBeBlank: true })
  if (!isCompatible(given)) throw new Error('扩展与当前Corvelune不兼容，或请求了尚未开放的能力。')
  const checked = given as unknown as ExtensionManifest
  return Object.freeze({ ...checked, permissions: Object.freeze([...checked.permissions]) }) as ExtensionManifest
}

/**
 * The text that is signed, stored and compared: sorted keys and no blanks. Unlike the application's own canonical JSON
 * it refuses nothing.
 */
export function canonical(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonical).join(',')}]`
  // `JSON.stringify` gives undefined for undefined and for functions; `null` stands in, so that
  // the joined text stays valid JSON.
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null'
  // Compares by code units and not by locale, so the order is the same on every machine. Keys of
  // one object differ, so no case for equal ones is needed.
  const members = Object.entries(value).toSorted(([a], [b]) => (a < b ? -1 : 1))
  return `{${members.map(([key, member]) => `${JSON.stringify(key)}:${canonical(member)}`).join(',')}}`
}

const badState = saying('编辑数据格式无效。')
const FORBIDDEN_KEYS = ['__proto__', 'constructor', 'prototype']

function childrenOf(value: object): unknown[] {
  if (Array.isArray(value)) {
    // Holes have no keys: an array of length 3 without elements has 0 keys and is refused.
    const isWhole = value.length <= MAX_STATE_VALUES && Object.keys(value).length === value.length
    return isWhole ? value : saying('编辑数据数组无效或过大。')()
  }
  if (!isPlainObject(value)) return badState()
  if (Object.keys(value).some((key) => FORBIDDEN_KEYS.includes(key))) throw new Error('编辑数据字段无效。')
  return Object.values(value)
}

/** The canonical text of an extension's own data. */
export function stateJson(state: unknown): string {
  // Shared by the whole walk, and containers count too: `[1, 2]` makes three values.
  let count = 0
  function visit(value: unknown, depth: number): void {
    if (++count > MAX_STATE_VALUES || depth > MAX_STATE_DEPTH) throw new Error('编辑数据结构过大。')
    // NaN and the infinities fail `isFinite` and are refused on the next line, as are undefined,
    // functions and bigints.
    if (value === null || typeof value === 'boolean' || typeof value === 'string' || Number.isFinite(value)) return
    if (typeof value !== 'object') return badState()
    for (const child of childrenOf(value)) visit(child, depth + 1)
  }
  // Must run before `canonical`, which has no bounds of its own. An object that contains itself
  // ends here at the depth limit instead of recursing until the stack is full.
  visit(state, 0)
  const text = canonical(state)
  // Measured in UTF-8 bytes, since one character can take several.
  return utf8Length(text) > MAX_STATE_BYTES ? saying('编辑数据超过4MB。')() : text
}

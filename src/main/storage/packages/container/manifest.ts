/*
 * Defines the manifest of a package and the rules it has to meet, for writing and reading alike.
 * Creation derives lengths and digests from the sources, sorts the entries and sends the result
 * through the same validation that a manifest from a file gets. Validation goes from the outer
 * keys to the entries, then the total, and last the descriptor, which is compared with the
 * workflow entries found before. The canonical text gives a manifest one spelling, so a reader can
 * compare it with the text it was parsed from.
 */
import { createHash } from 'node:crypto'
import { extname } from 'node:path'
import { isIsoTime, matches } from '#shared/kit/records.ts'
import { isOneOf, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { fileError } from '#main/platform/files/failures.ts'
import {
  assertWellFormed,
  collisionKey,
  ordinalCompare,
  validatePortablePath,
} from '../../references/portable-paths.ts'

// What a package says of itself. Nothing of it is believed before it has passed here.

const MIB = 1_048_576
/**
 * An entry may have 8 GiB and a package 64 GiB, far below 2^53, so sums of accepted lengths stay
 * exact as plain numbers. The materialized limits concern what a reader keeps in memory, not what
 * a package may contain.
 */
export const LIMITS = Object.freeze({
  manifestBytes: 4 * MIB,
  entries: 4_096,
  entryBytes: 8_192 * MIB,
  totalBytes: 65_536 * MIB,
  materializedEntryBytes: 16 * MIB,
  materializedTotalBytes: 32 * MIB,
})

/**
 * Part of the format: validation compares this list item by item and in order, so adding, dropping
 * or moving a name makes packages with the former list unreadable.
 */
export const EXCLUSIONS = Object.freeze([
  'accounts-and-tokens',
  'cloud-task-identities',
  'runs-cache-and-diagnostics',
  'long-term-assistant-memory',
  'unreferenced-files',
] as const)

export const ENTRY_KINDS = ['workflow', 'asset', 'artifact', 'visible-conversation', 'project-metadata'] as const
export type EntryKind = (typeof ENTRY_KINDS)[number]
export type PackageKind = 'canvas' | 'project'

export interface PortableManifestEntry {
  readonly path: string
  readonly kind: EntryKind
  /** Decimal. */
  readonly byteLength: string
  readonly sha256: string
  readonly contentType?: string
}

export interface CanvasEntryDescriptor {
  readonly schemaVersion: 1
  readonly title: string
  readonly workflowPath: string
}

export interface ProjectEntryDescriptor {
  readonly name: string
  readonly schemaVersion: 1
  /**
   * Has to equal the paths of the workflow entries, in the same order, and cannot be empty.
   */
  readonly workflowPaths: readonly string[]
}

interface ManifestFields {
  readonly format: 'tessary-portable-v1'
  readonly schemaVersion: 1
  readonly packageId: string
  readonly createdAt: string
  readonly compatibility: { readonly canvasRuntime: 'v3'; readonly legacyDraftAdapters: readonly ['v2'] }
  readonly exclusions: typeof EXCLUSIONS
  readonly entries: readonly PortableManifestEntry[]
  /** Decimal. */
  readonly totalBytes: string
}

/**
 * `kind` decides the shape of `entry`; testing it narrows both together.
 */
export type PortablePackageManifest = ManifestFields &
  (
    | { readonly kind: 'canvas'; readonly entry: CanvasEntryDescriptor }
    | { readonly kind: 'project'; readonly entry: ProjectEntryDescriptor }
  )

interface FrameFields {
  readonly path: string
  readonly kind: EntryKind
  readonly contentType?: string
}

/** One entry handed to the writer: its bytes, or a file that is proven while it is streamed. */
export type PortableFrameSource = FrameFields &
  (
    | { readonly bytes: Uint8Array }
    | {
        readonly sourcePath: string
        /** Device and inode. */
        readonly sourceIdentityKey: string
        /**
         * Length and digest go into the manifest as stated here; the file is not opened for that.
         */
        readonly byteLength: string
        readonly sha256: string
      }
  )

const MANIFEST_KEYS = [
  'compatibility',
  'createdAt',
  'entries',
  'entry',
  'exclusions',
  'format',
  'kind',
  'packageId',
  'schemaVersion',
  'totalBytes',
]
/**
 * `contentType` may be missing, so entries are checked for unknown keys rather than an exact set.
 * A missing required key fails at the check of its value.
 */
const ENTRY_KEYS = ['path', 'kind', 'byteLength', 'sha256', 'contentType']
/**
 * A version 4 UUID in lower case; an upper-case digit is refused, so one id has one spelling.
 */
const PACKAGE_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/
const MAX_U64 = 2n ** 64n - 1n

export const sha256 = (bytes: Uint8Array | string): string => createHash('sha256').update(bytes).digest('hex')

function ensure(condition: unknown, code: string): asserts condition {
  if (!condition) throw fileError(code)
}

/**
 * Leading zeros are refused, so '0' passes and '01' does not, and equal numbers are equal strings.
 * Twenty digits can still exceed 64 bits, which the second comparison catches.
 */
export const isDecimalU64 = (value: unknown): value is string =>
  matches(value, /^(?:0|[1-9]\d{0,19})$/) && BigInt(value) <= MAX_U64

/**
 * With equal counts and each expected key present, there is no room for an extra one.
 */
const hasExactly = (record: UnknownRecord, keys: readonly string[]) =>
  Object.keys(record).length === keys.length && keys.every((key) => Object.hasOwn(record, key))
const areEqual = (value: unknown, expected: readonly unknown[]) =>
  Array.isArray(value) && value.length === expected.length && value.every((item, index) => item === expected[index])

/**
 * The case of the extension does not matter; an extension other than these two throws.
 */
export function expectedKindForExtension(filePath: string): PackageKind {
  const extension = extname(filePath).toLowerCase()
  if (extension === '.kelpflow') return 'canvas'
  ensure(extension === '.tessary', 'PORTABLE_EXTENSION_INVALID')
  return 'project'
}

/** The manifest's own form: keys by code points, and only what this format can hold. */
export function canonicalJson(value: unknown): string {
  if (typeof value === 'string') {
    // A lone surrogate has no UTF-8 form, and `JSON.stringify` would hide it behind an escape.
    assertWellFormed(value)
    return JSON.stringify(value)
  }
  if (typeof value === 'number') {
    // Fractions and integers beyond 2^53 - 1 are refused, since they may not survive parsing and
    // printing unchanged.
    ensure(Number.isSafeInteger(value), 'PORTABLE_MANIFEST_NUMBER_INVALID')
    return String(value)
  }
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(',')}]`
  if (!isRecord(value)) return JSON.stringify(value)
  // Key order otherwise depends on how the object was built: { b: 1, a: 2 } becomes {"a":2,"b":1}.
  // Changing this order would make existing packages noncanonical.
  const members = Object.keys(value).sort(ordinalCompare)
  return `{${members.map((key) => `${canonicalJson(key)}:${canonicalJson(value[key])}`).join(',')}}`
}

/**
 * Refuses blank text and control characters. Spaces around the text are tolerated and kept,
 * because trimming serves the test alone.
 */
function assertDisplayText(value: unknown): void {
  ensure(typeof value === 'string' && value.trim() !== '', 'PORTABLE_ENTRY_DESCRIPTOR_INVALID')
  assertWellFormed(value)
  ensure(!/[\u0000-\u001f\u007f]/.test(value), 'PORTABLE_ENTRY_DESCRIPTOR_INVALID')
}

/**
 * A malformed path throws its own code inside `validatePortablePath`; false means the path is
 * usable but not in its normal form.
 */
const isNormalized = (path: unknown) => validatePortablePath(path) === path

/**
 * Checks one entry against those before it. `seen` belongs to the caller and gains this entry's
 * key, so one set has to serve the whole list.
 */
function assertEntry(value: unknown, previousPath: string | undefined, seen: Set<string>): PortableManifestEntry {
  ensure(isRecord(value), 'PORTABLE_ENTRY_INVALID')
  const { path, kind, byteLength, contentType } = value
  ensure(isNormalized(path), 'PORTABLE_PATH_NOT_NFC')
  // Strictly ascending, so an exact repetition already fails here.
  const isInOrder = previousPath === undefined || ordinalCompare(previousPath, path as string) < 0
  ensure(isInOrder, 'PORTABLE_ENTRY_ORDER_INVALID')
  // Order cannot reveal names that differ in case alone: 'files/A' and 'files/a' are sorted
  // properly but would meet in one file on some systems.
  const key = collisionKey(path as string)
  ensure(!seen.has(key), 'PORTABLE_PATH_NFC_COLLISION')
  seen.add(key)
  ensure(isOneOf(kind, ENTRY_KINDS), 'PORTABLE_ENTRY_KIND_INVALID')
  ensure(
    Object.keys(value).every((each) => ENTRY_KEYS.includes(each)),
    'PORTABLE_ENTRY_KEYS_INVALID',
  )
  ensure(isDecimalU64(byteLength), 'PORTABLE_ENTRY_LENGTH_INVALID')
  // Rounding of very large values does no harm here, as they lie far above the limit anyway.
  ensure(Number(byteLength) <= LIMITS.entryBytes, 'PORTABLE_ENTRY_SIZE_EXCEEDED')
  ensure(matches(value.sha256, /^[0-9a-f]{64}$/), 'PORTABLE_ENTRY_DIGEST_INVALID')
  // The key may be absent, but if present it needs 1 to 255 printable ASCII characters.
  const hasGoodType = !Object.hasOwn(value, 'contentType') || matches(contentType, /^[ -~]{1,255}$/)
  ensure(hasGoodType, 'PORTABLE_ENTRY_CONTENT_TYPE_INVALID')
  return value as unknown as PortableManifestEntry
}

const pathsOfKind = (entries: readonly PortableManifestEntry[], kind: EntryKind) =>
  entries.filter((entry) => entry.kind === kind).map(({ path }) => path)

function assertCanvasDescriptor(entry: UnknownRecord, workflows: readonly string[]): void {
  const isKnown = hasExactly(entry, ['schemaVersion', 'title', 'workflowPath'])
  ensure(isKnown, 'PORTABLE_CANVAS_DESCRIPTOR_KEYS_INVALID')
  ensure(entry.schemaVersion === 1, 'PORTABLE_CANVAS_DESCRIPTOR_INVALID')
  assertDisplayText(entry.title)
  // A canvas has exactly one workflow entry, and it is the one named here; a second workflow fails
  // as well.
  const isWorkflow = isNormalized(entry.workflowPath) && areEqual(workflows, [entry.workflowPath])
  ensure(isWorkflow, 'PORTABLE_CANVAS_DESCRIPTOR_INVALID')
}

function assertProjectDescriptor(
  entry: UnknownRecord,
  workflows: readonly string[],
  entries: readonly PortableManifestEntry[],
): void {
  const isKnown = hasExactly(entry, ['name', 'schemaVersion', 'workflowPaths'])
  ensure(isKnown, 'PORTABLE_PROJECT_DESCRIPTOR_KEYS_INVALID')
  const { workflowPaths } = entry
  const isListed = entry.schemaVersion === 1 && Array.isArray(workflowPaths) && workflowPaths.length > 0
  ensure(isListed, 'PORTABLE_PROJECT_DESCRIPTOR_INVALID')
  assertDisplayText(entry.name)
  // The entries are in order and without repetition, so an equal list is too.
  const isComplete = workflowPaths.every(isNormalized) && areEqual(workflowPaths, workflows)
  ensure(isComplete, 'PORTABLE_PROJECT_DESCRIPTOR_INVALID')
  // Exactly one entry has to carry the project's metadata; none or two are refused.
  ensure(pathsOfKind(entries, 'project-metadata').length === 1, 'PORTABLE_PROJECT_METADATA_INVALID')
}

/**
 * Answers the very object it was given, not a copy, so a later change to that object is no longer
 * covered. The order of checks decides which code is reported when several things are wrong.
 */
export function validateManifest(value: unknown): PortablePackageManifest {
  ensure(isRecord(value), 'PORTABLE_MANIFEST_INVALID')
  ensure(hasExactly(value, MANIFEST_KEYS), 'PORTABLE_MANIFEST_KEYS_INVALID')
  const { format, schemaVersion, kind, entries, exclusions, compatibility, entry } = value
  const isOfVersion = format === 'tessary-portable-v1' && schemaVersion === 1 && isOneOf(kind, ['canvas', 'project'])
  ensure(isOfVersion, 'PORTABLE_MANIFEST_VERSION_INVALID')
  // Limits the count before the loop does work for each entry. An empty list passes here and fails
  // at the descriptor, which needs a workflow.
  ensure(Array.isArray(entries) && entries.length <= LIMITS.entries, 'PORTABLE_ENTRY_COUNT_EXCEEDED')
  ensure(areEqual(exclusions, EXCLUSIONS), 'PORTABLE_EXCLUSIONS_INVALID')
  const isCompatible =
    isRecord(compatibility) &&
    compatibility.canvasRuntime === 'v3' &&
    areEqual(compatibility.legacyDraftAdapters, ['v2'])
  ensure(isCompatible, 'PORTABLE_COMPATIBILITY_INVALID')
  ensure(Object.keys(compatibility).length === 2, 'PORTABLE_COMPATIBILITY_KEYS_INVALID')
  ensure(matches(value.packageId, PACKAGE_ID), 'PORTABLE_PACKAGE_ID_INVALID')
  // 24 characters means milliseconds and a final Z: '2024-05-01T08:30:00.000Z' fits, the same time
  // without '.000' has 20.
  ensure(isIsoTime(value.createdAt) && value.createdAt.length === 24, 'PORTABLE_CREATED_AT_INVALID')

  const valid: PortableManifestEntry[] = []
  const seen = new Set<string>()
  let total = 0
  for (const each of entries) {
    const checked = assertEntry(each, valid.at(-1)?.path, seen)
    total += Number(checked.byteLength)
    // Tested after each addition, so the sum stops growing long before numbers lose exactness.
    ensure(total <= LIMITS.totalBytes, 'PORTABLE_TOTAL_SIZE_EXCEEDED')
    valid.push(checked)
  }
  ensure(isDecimalU64(value.totalBytes), 'PORTABLE_TOTAL_LENGTH_INVALID')
  ensure(value.totalBytes === String(total), 'PORTABLE_TOTAL_LENGTH_MISMATCH')

  ensure(isRecord(entry), 'PORTABLE_ENTRY_DESCRIPTOR_INVALID')
  const workflows = pathsOfKind(valid, 'workflow')
  if (kind === 'canvas') assertCanvasDescriptor(entry, workflows)
  else assertProjectDescriptor(entry, workflows, valid)
  return value as unknown as PortablePackageManifest
}

export type ManifestRequest = {
  readonly packageId: string
  readonly createdAt: string
  readonly entries: readonly PortableFrameSource[]
} & (
  | { readonly kind: 'canvas'; readonly entry: CanvasEntryDescriptor }
  | { readonly kind: 'project'; readonly entry: ProjectEntryDescriptor }
)

/**
 * Bytes in memory are measured and hashed here, while a file's stated values are taken over.
 */
function manifestEntryOf(source: PortableFrameSource): PortableManifestEntry {
  const content =
    'bytes' in source
      ? { byteLength: String(source.bytes.byteLength), sha256: sha256(source.bytes) }
      : { byteLength: source.byteLength, sha256: source.sha256 }
  ensure(isDecimalU64(content.byteLength), 'PORTABLE_ENTRY_LENGTH_INVALID')
  const { kind, contentType } = source
  // An absent type must leave no key behind, since an own `contentType` of undefined would fail
  // validation.
  return { path: validatePortablePath(source.path), kind, ...content, ...(contentType && { contentType }) }
}

export function createManifest({ entries, ...request }: ManifestRequest): PortablePackageManifest {
  // Callers may pass entries in any order; `map` has made a new array, so sorting leaves theirs
  // alone.
  const listed = entries.map(manifestEntryOf).sort((a, b) => ordinalCompare(a.path, b.path))
  return validateManifest({
    ...request,
    format: 'tessary-portable-v1',
    schemaVersion: 1,
    compatibility: { canvasRuntime: 'v3', legacyDraftAdapters: ['v2'] },
    exclusions: EXCLUSIONS,
    entries: listed,
    totalBytes: String(listed.reduce((sum, { byteLength }) => sum + Number(byteLength), 0)),
  })
}

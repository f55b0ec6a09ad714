/*
 * Walks a canvas payload and rebuilds it with its file references pointing into a new root, while
 * gathering the files that have to be copied there. A reference is first resolved against the
 * owner's root and checked against the managed folders, then its file is identified and hashed,
 * and only then is the new path written into the clone. The clone and the item list come from the
 * same walk, so a moved reference has its item.
 */
import { relative, resolve, sep } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { compareCodeUnits, isOneOf, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { isInside } from '#main/platform/files/paths.ts'
import { stableFileIdentity } from '#main/platform/files/stable-reads.ts'
import { EXECUTION_FIELDS, REFERENCE_FIELDS } from '../projects/roots/relocated-payload.ts'

// Which files a canvas shows or was made from, each proven to belong to its root, and a copy that names them by
// their place under another root.

export const EXCLUDED_PREFIXES = Object.freeze(
  ['runs', 'cache', 'diagnostics', 'memory', 'backups'].map((folder) => `.tessary/${folder}/`),
)

/**
 * A failure under one of these keys ends the whole collection, unless keepsOthers is set.
 */
export const REQUIRED_FIELDS = ['path', 'filePath']
/**
 * Under other keys these failures only drop the field. Another code, such as
 * PORTABLE_REFERENCE_UNSAFE, still throws.
 */
const OPTIONAL_STRIP_CODES = [
  'PORTABLE_REFERENCE_EXCLUDED',
  'PORTABLE_REFERENCE_EXTERNAL',
  'PORTABLE_REFERENCE_MISSING',
]

export interface PortableClosureItem {
  /** Relative to the new root, with forward slashes. */
  readonly packagePath: string
  readonly sourcePath: string
  readonly sourceIdentityKey: string
  readonly byteLength: number
  readonly sha256: string
}

export interface PortableClosure {
  readonly clone: WorkflowPayload
  readonly items: readonly PortableClosureItem[]
}

export interface ClosureRequest {
  readonly rawPayload: WorkflowPayload
  /** Its real path. */
  readonly ownerRoot: string
  /** Where the files will lie: the clone names them there, because a page loads only absolute paths. */
  readonly destinationRoot: string
  /** Leaves a reference as it is when its file cannot come along, instead of failing. */
  readonly keepsOthers?: boolean
}

/**
 * At least two characters must stand before the colon, so the drive in "C:/a.png" is not taken for
 * a scheme. "data:" and "blob:" do count as web addresses here.
 */
export const isWebAddress = (value: string) => /^(?!file:)[a-z][a-z0-9+.-]+:/i.test(value)

export function ownedPath(ownerRoot: string, reference: string): { sourcePath: string; relativePath: string } {
  const written = /^file:/i.test(reference) ? orNull(() => fileURLToPath(reference)) : reference
  if (written === null) throw codedError('PORTABLE_REFERENCE_UNSAFE')
  const sourcePath = resolve(ownerRoot, written)
  if (!isInside(ownerRoot, sourcePath)) throw codedError('PORTABLE_REFERENCE_EXTERNAL')
  // Only the relative path is normalized. sourcePath keeps its spelling, because a file system may
  // tell the two forms apart.
  const relativePath = relative(ownerRoot, sourcePath).split(sep).join('/').normalize('NFC')
  const lowered = relativePath.toLowerCase()
  if (EXCLUDED_PREFIXES.some((prefix) => lowered.startsWith(prefix))) throw codedError('PORTABLE_REFERENCE_EXCLUDED')
  // ".tessary/artifacts/a.png" passes and ".tessary/x.json" does not. "a.kelpflow" is refused
  // directly under the root, but "sub/a.kelpflow" passes.
  if (/^\.tessary\/(?!artifacts\/)|^[^/]*\.kelpflow(?:\.json)?$/.test(lowered)) {
    throw codedError('PORTABLE_REFERENCE_FORBIDDEN_MANAGED')
  }
  return { sourcePath, relativePath }
}

/**
 * The identity and hash recorded here are what a later copy can be held to. Only ENOENT counts as
 * missing; other failures become UNSAFE, which is never quietly dropped.
 */
function proveFile(sourcePath: string) {
  try {
    const { dev, ino, size, sha256 } = stableFileIdentity(sourcePath)
    return { sourceIdentityKey: `${dev}:${ino}`, byteLength: Number(size), sha256 }
  } catch (cause) {
    const code = errorCode(cause) === 'ENOENT' ? 'PORTABLE_REFERENCE_MISSING' : 'PORTABLE_REFERENCE_UNSAFE'
    throw codedError(code, undefined, { cause })
  }
}

/** Reads files and writes none. Web addresses stay as they are; a preview that cannot come along is dropped. */
export function collectPortableClosure({
  rawPayload,
  ownerRoot,
  destinationRoot,
  keepsOthers = false,
}: ClosureRequest) {
  const items = new Map<string, PortableClosureItem>()

  function movedReference(key: string, reference: string): string | undefined {
    try {
      const { sourcePath, relativePath } = ownedPath(ownerRoot, reference)
      const packagePath = `files/${relativePath}`
      // Two references to one file share an item, so it is hashed once. proveFile runs before the
      // entry is set, so a failure leaves no half-made item.
      if (!items.has(packagePath)) items.set(packagePath, { packagePath, sourcePath, ...proveFile(sourcePath) })
      const moved = resolve(destinationRoot, packagePath)
      // A reference keeps the form it was written in: a file URL stays a URL, and a plain path
      // becomes an absolute path.
      return /^file:/i.test(reference) ? pathToFileURL(moved).href : moved
    } catch (error) {
      // Comes before the other rules, so with keepsOthers even a required field keeps its old
      // value.
      if (keepsOthers) return reference
      if (REQUIRED_FIELDS.includes(key) || !isOneOf(errorCode(error), OPTIONAL_STRIP_CODES)) throw error
      return undefined
    }
  }

  function cloneField(record: UnknownRecord, key: string): unknown {
    const value = record[key]
    const reference = REFERENCE_FIELDS.has(key) ? trimmedText(value) : ''
    // An objectUrl beside a filePath is left out before it can be resolved, so it adds no item and
    // cannot fail.
    if (key === 'objectUrl' && trimmedText(record.filePath)) return undefined
    if (reference) return isWebAddress(reference) ? value : movedReference(key, reference)
    // Execution fields are passed on by reference and not searched, so the clone shares these
    // values with the raw payload. Changing them in one changes the other.
    return EXECUTION_FIELDS.has(key) ? value : clone(value)
  }

  function clone(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(clone)
    if (!isRecord(value)) return value
    const members = Object.keys(value).map((key) => [key, cloneField(value, key)])
    return Object.fromEntries(members.filter(([, member]) => member !== undefined))
  }

  // Sorting makes the list independent of the order in which the walk met the files.
  return Object.freeze<PortableClosure>({
    clone: clone(rawPayload) as WorkflowPayload,
    items: [...items.values()].sort((a, b) => compareCodeUnits(a.packagePath, b.packagePath)),
  })
}

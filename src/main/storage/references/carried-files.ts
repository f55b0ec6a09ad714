import { relative, resolve, sep } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { compareCodeUnits, trimmedText } from '#shared/kit/values.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { mapFileReferences } from '#shared/registry/file-references.ts'
import { isInside } from '#main/platform/files/paths.ts'
import { stableFileIdentity } from '#main/platform/files/stable-reads.ts'
import { refuseManagedPath } from './managed-references.ts'

// Which files a canvas takes along when it is saved from damage. It may be running, or name files that are gone: what
// cannot come along stays named where it was.

export interface CarriedFile {
  /** Relative to the new root, with forward slashes. */
  readonly packagePath: string
  readonly sourcePath: string
  readonly sourceIdentityKey: string
  readonly byteLength: number
  readonly sha256: string
}

export interface CarriedCanvas {
  readonly clone: WorkflowPayload
  readonly items: readonly CarriedFile[]
}

export interface CarryRequest {
  readonly rawPayload: WorkflowPayload
  /** Its real path. */
  readonly ownerRoot: string
  /** Where the files will lie: the clone names them there, because a page loads only absolute paths. */
  readonly destinationRoot: string
}

export const isWebAddress = (value: string) => /^(?!file:)[a-z][a-z0-9+.-]+:/i.test(value)

export function ownedPath(ownerRoot: string, reference: string): { sourcePath: string; relativePath: string } {
  const written = /^file:/i.test(reference) ? orNull(() => fileURLToPath(reference)) : reference
  if (written === null) throw codedError('PORTABLE_REFERENCE_UNSAFE')
  const sourcePath = resolve(ownerRoot, written)
  if (!isInside(ownerRoot, sourcePath)) throw codedError('PORTABLE_REFERENCE_EXTERNAL')
  const relativePath = relative(ownerRoot, sourcePath).split(sep).join('/').normalize('NFC')
  refuseManagedPath(relativePath)
  return { sourcePath, relativePath }
}

function proveFile(sourcePath: string) {
  const { dev, ino, size, sha256 } = stableFileIdentity(sourcePath)
  return { sourceIdentityKey: `${dev}:${ino}`, byteLength: Number(size), sha256 }
}

/** Reads files and writes none. */
export function collectCarriedFiles({ rawPayload, ownerRoot, destinationRoot }: CarryRequest): CarriedCanvas {
  const items = new Map<string, CarriedFile>()

  function carry(reference: string): string {
    const { sourcePath, relativePath } = ownedPath(ownerRoot, reference)
    const packagePath = `files/${relativePath}`
    if (!items.has(packagePath)) items.set(packagePath, { packagePath, sourcePath, ...proveFile(sourcePath) })
    const moved = resolve(destinationRoot, packagePath)
    return /^file:/i.test(reference) ? pathToFileURL(moved).href : moved
  }

  const clone = mapFileReferences(rawPayload, ({ reference }) => {
    const isFile = trimmedText(reference) !== '' && !isWebAddress(reference)
    return (isFile && orNull(() => carry(reference))) || reference
  })
  return Object.freeze({
    clone,
    items: [...items.values()].sort((a, b) => compareCodeUnits(a.packagePath, b.packagePath)),
  })
}

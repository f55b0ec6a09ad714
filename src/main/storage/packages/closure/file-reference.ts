/*
 * Turns a written reference into a file's canonical path, relative path, length and digest, or
 * throws a PORTABLE_ code with the JSON path of the field. takeOwnerEvidence runs first and
 * records the identity of the owner folder and of the folders above it. canonicalFileReference
 * then checks the path, opens the file, hashes it through the descriptor and finally compares
 * path, folders and file with what it saw before. The order matters, because the path can be
 * changed by others at any moment while the descriptor stays with one file. A map of known files
 * can be shared between calls; it saves the hashing but none of the checks.
 */
import { createHash } from 'node:crypto'
import { type BigIntStats, closeSync, constants, openSync, readSync, realpathSync } from 'node:fs'
import { parse, relative, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { failAt } from '#shared/registry/failure.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import type { StageHook } from '#main/platform/files/failures.ts'
import {
  descriptorStatus,
  isInsideOrSame,
  isSingleLinkFile,
  IS_WINDOWS,
  linkStatus,
  pathPrefixes,
  sameObject,
} from '#main/platform/files/paths.ts'
import { STREAM_CHUNK_BYTES } from '#main/platform/files/stable-reads.ts'
import { refuseManagedPath } from '../../references/managed-references.ts'
import { validatePortablePath } from '../../references/portable-paths.ts'

// Proves that a canvas's reference leads to one ordinary file of the canvas's own folder, and which content it has.

interface ChainLink {
  readonly path: string
  readonly identityKey: string
}

export interface OwnerRootEvidence {
  readonly resolvedRoot: string
  readonly realRoot: string
  readonly ownerIdentityKey: string
  /** Every folder from the file system's root to the owner root. */
  readonly directoryChain: readonly ChainLink[]
}

export interface PortableFileReference {
  readonly canonicalPath: string
  /** With forward slashes, in NFC. */
  readonly sourceRelativePath: string
  /**
   * Converted from a bigint, so it is exact up to 2^53 - 1.
   */
  readonly byteLength: number
  readonly sha256: string
  readonly identityKey: string
  readonly ownerIdentityKey: string
}

/** What was hashed before: a picture is named by several fields, and its bytes are read once. */
export type KnownFiles = Map<string, { readonly stat: BigIntStats; readonly sha256: string }>

export interface FileReferenceOptions {
  readonly knownFiles?: KnownFiles
  /**
   * Gets the size of each chunk once it is hashed. A file whose digest is already known reports
   * nothing.
   */
  readonly onBytes?: (count: number) => void
  readonly inject?: StageHook<'path-validated' | 'opened' | 'read', { readonly canonicalPath: string }>
}

const CHANGED = 'PORTABLE_REFERENCE_CHANGED'
/**
 * Device and inode together name a file whatever its path: device 5 and inode 42 give 5:42. The
 * status holds bigints, so large inode numbers are not rounded.
 */
const identityKeyOf = ({ dev, ino }: BigIntStats) => `${dev}:${ino}`

/**
 * The status is that of the path itself, so a symbolic link anywhere in the chain is not a folder
 * and throws, just as a missing folder does. Callers turn the plain error into their own code.
 */
function chainTo(resolvedRoot: string): ChainLink[] {
  return [parse(resolvedRoot).root, ...pathPrefixes(resolvedRoot)].map((path) => {
    const stat = linkStatus(path)
    if (!stat.isDirectory()) throw new Error('not a folder')
    return { path, identityKey: identityKeyOf(stat) }
  })
}

/**
 * A relative root is resolved against the working directory. Whatever goes wrong in here ends as
 * the one code for an invalid owner.
 */
export function takeOwnerEvidence(ownerRoot: string): OwnerRootEvidence {
  const evidence = orNull((): OwnerRootEvidence => {
    const resolvedRoot = resolve(ownerRoot)
    const directoryChain = chainTo(resolvedRoot)
    // Even without links the real path can be spelled differently, for example in letter case on
    // some disks. So both forms are kept: written paths are compared with resolvedRoot, canonical
    // ones with realRoot.
    const realRoot = realpathSync.native(resolvedRoot)
    const stat = linkStatus(realRoot)
    if (!stat.isDirectory()) throw new Error('not a folder')
    return { resolvedRoot, realRoot, ownerIdentityKey: identityKeyOf(stat), directoryChain }
  })
  return evidence ?? failAt('PORTABLE_REFERENCE_OWNER_INVALID')
}

/**
 * Sorts out the written forms before anything touches the disk. File addresses are decoded, other
 * schemes and double leading slashes are external, and the rest is returned as it was written.
 */
function writtenPath(value: unknown, jsonPath: string): string {
  if (typeof value !== 'string' || value.trim() === '') return failAt('PORTABLE_REFERENCE_EMPTY', jsonPath)
  if (/^file:/i.test(value)) return orNull(() => fileURLToPath(value)) ?? failAt('PORTABLE_REFERENCE_UNSAFE', jsonPath)
  // A drive letter looks like a scheme of one letter. C:\pics\a.png matches both patterns and is
  // kept as a path, while c:a.png lacks the slash and counts as external.
  const isDrivePath = /^[a-z]:[\\/]/i.test(value)
  const isElsewhere = /^(?:[a-z][a-z\d+.-]*:|[\\/]{2})/i.test(value)
  return isElsewhere && !isDrivePath ? failAt('PORTABLE_REFERENCE_EXTERNAL', jsonPath) : value
}

function statusOnTheWay(path: string, jsonPath: string): BigIntStats {
  const stat = orNull(() => linkStatus(path)) ?? failAt('PORTABLE_REFERENCE_MISSING', jsonPath)
  return stat.isSymbolicLink() ? failAt('PORTABLE_REFERENCE_UNSAFE', jsonPath) : stat
}

/**
 * The root itself is among the prefixes; the folders above it are covered by the directory chain.
 */
const prefixesBelow = (root: string, candidate: string) =>
  pathPrefixes(candidate).filter((prefix) => isInsideOrSame(root, prefix))

function openForReading(path: string, jsonPath: string): number {
  try {
    // If a link takes the file's place after the path check, O_NOFOLLOW makes the opening fail
    // instead of following it. Windows has no such flag, so there the comparison of identities
    // after the opening has to notice the swap.
    return openSync(path, IS_WINDOWS ? constants.O_RDONLY : constants.O_RDONLY | constants.O_NOFOLLOW)
  } catch (error) {
    return failAt(errorCode(error) === 'ENOENT' ? 'PORTABLE_REFERENCE_MISSING' : 'PORTABLE_REFERENCE_UNSAFE', jsonPath)
  }
}

/** The user hears which node names the file. */
export function portablePathAt(path: string, jsonPath: string): string {
  try {
    return validatePortablePath(path)
  } catch (error) {
    return failAt(errorCode(error) ?? 'PORTABLE_PATH_INVALID', jsonPath)
  }
}

/**
 * The change time is compared too, because a program can set the modification time back after
 * writing. Both sides must have a single link, so a second name given to the file during the read
 * also counts as a change.
 */
const sameContent = (left: BigIntStats, right: BigIntStats) =>
  sameObject(left, right) &&
  left.size === right.size &&
  left.mtimeNs === right.mtimeNs &&
  left.ctimeNs === right.ctimeNs &&
  isSingleLinkFile(left) &&
  isSingleLinkFile(right)

/**
 * Reads at explicit positions and never past the size seen at the opening. With chunks of 65536
 * bytes, a file of 150000 would take reads of 65536, 65536 and 18928. An empty file skips the loop
 * and gets the digest of no bytes.
 */
function hashOpened(descriptor: number, opened: BigIntStats, { onBytes }: FileReferenceOptions): string {
  const hash = createHash('sha256')
  const size = Number(opened.size)
  const buffer = Buffer.allocUnsafe(Math.min(size, STREAM_CHUNK_BYTES))
  for (let position = 0; position < size;) {
    const count = readSync(descriptor, buffer, 0, Math.min(buffer.length, size - position), position)
    // A read of zero bytes before the end means the file was cut short. Without the throw the
    // position would stand still and the loop would never end.
    if (count === 0) throw new Error('the file became shorter')
    hash.update(buffer.subarray(0, count))
    onBytes?.(count)
    position += count
  }
  return hash.digest('hex')
}

/** The folder, the way to the file and the file are still those that were proven before the read. */
function proveStillOwned(owner: OwnerRootEvidence, candidate: string, canonicalPath: string, held: BigIntStats): void {
  const chain = chainTo(owner.resolvedRoot)
  // Both chains come from the same resolved root, so equal positions stand for the same folder
  // path.
  const isSameChain = chain.every(({ identityKey }, index) => identityKey === owner.directoryChain[index]?.identityKey)
  const hasLink = prefixesBelow(owner.resolvedRoot, candidate).some((prefix) => linkStatus(prefix).isSymbolicLink())
  const isSamePlace =
    realpathSync.native(owner.resolvedRoot) === owner.realRoot && realpathSync.native(candidate) === canonicalPath
  // The descriptor still shows the old file after another was moved onto its path. Comparing the
  // path's status with the held one ties the two together again.
  if (!isSameChain || hasLink || !isSamePlace || !sameContent(linkStatus(canonicalPath), held)) {
    throw new Error('the file was replaced')
  }
}

/** `value` may be relative to the owner root, absolute or a file address. */
export function canonicalFileReference(
  owner: OwnerRootEvidence,
  value: unknown,
  jsonPath: string,
  options: FileReferenceOptions = {},
): PortableFileReference {
  // An absolute value replaces the root and dots are resolved, so ../a.png already lies outside at
  // the next line, whether or not it exists.
  const candidate = resolve(owner.resolvedRoot, writtenPath(value, jsonPath))
  if (!isInsideOrSame(owner.resolvedRoot, candidate)) failAt('PORTABLE_REFERENCE_EXTERNAL', jsonPath)
  // Must come before realpath, which would follow a link silently and hide that there was one.
  for (const prefix of prefixesBelow(owner.resolvedRoot, candidate)) statusOnTheWay(prefix, jsonPath)
  const canonicalPath = orNull(() => realpathSync.native(candidate)) ?? failAt('PORTABLE_REFERENCE_MISSING', jsonPath)
  const proven = statusOnTheWay(canonicalPath, jsonPath)
  if (!isInsideOrSame(owner.realRoot, canonicalPath)) failAt('PORTABLE_REFERENCE_EXTERNAL', jsonPath)
  if (!isSingleLinkFile(proven)) failAt('PORTABLE_REFERENCE_UNSAFE', jsonPath)
  // NFC gives one spelling to names that look alike, so an e followed by a combining accent
  // becomes the single letter. The file is still opened by its canonical path, which keeps the
  // spelling of the disk.
  const sourceRelativePath = relative(owner.realRoot, canonicalPath).split(sep).join('/').normalize('NFC')
  refuseManagedPath(sourceRelativePath, jsonPath)
  portablePathAt(sourceRelativePath, jsonPath)

  options.inject?.('path-validated', { canonicalPath })
  const descriptor = openForReading(canonicalPath, jsonPath)
  try {
    const opened = descriptorStatus(descriptor)
    // Between the path check and the opening the file may have been exchanged; this ties the
    // descriptor to the file that was checked.
    if (!sameObject(opened, proven) || !isSingleLinkFile(opened)) failAt(CHANGED, jsonPath)
    options.inject?.('opened', { canonicalPath })
    const identityKey = identityKeyOf(opened)
    const known = options.knownFiles?.get(identityKey)
    // The old digest counts only while size, times and identity are all unchanged. Otherwise the
    // file is hashed again, which is how a rewritten file with the same inode gets a new digest.
    const sha256 = known && sameContent(known.stat, opened) ? known.sha256 : hashOpened(descriptor, opened, options)
    options.inject?.('read', { canonicalPath })
    const held = descriptorStatus(descriptor)
    if (!sameContent(held, opened)) failAt(CHANGED, jsonPath)
    proveStillOwned(owner, candidate, canonicalPath, held)
    // Stored only after the last proof, so a failed read leaves no digest behind for later calls.
    options.knownFiles?.set(identityKey, { stat: held, sha256 })
    const { ownerIdentityKey } = owner
    return { canonicalPath, sourceRelativePath, byteLength: Number(held.size), sha256, identityKey, ownerIdentityKey }
  } catch (error) {
    // Codes of this module pass through. Anything else, such as a folder that vanished during the
    // proof, means that the file did not hold still.
    if (errorCode(error)?.startsWith('PORTABLE_')) throw error
    return failAt(CHANGED, jsonPath)
  } finally {
    closeSync(descriptor)
  }
}

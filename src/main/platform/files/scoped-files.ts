/*
 * Writes a file durably inside a scope root by filling a temporary file beside the target and
 * renaming it over. The root and the parent folder are proven first and again at each stage, and
 * the target must still be what it was at the start when the rename comes. One descriptor stays
 * open from creation to the end: it receives the bytes, identifies the temporary file and confirms
 * what the target path leads to afterwards. The text and JSON writers only encode and pass on.
 */
import { randomUUID } from 'node:crypto'
import { type BigIntStats, closeSync, fsyncSync, openSync, renameSync, unlinkSync, writeSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { types } from 'node:util'
import { sha256 } from '#primitives'
import { fileError, ignoringFailure } from './failures.ts'
import {
  cutName,
  descriptorStatus,
  isInside,
  isSingleLinkFile,
  linkStatus,
  linkStatusIfPresent,
  sameObject,
} from './paths.ts'
import {
  assertSameDirectories,
  type DirectoryEvidence,
  ensureOrdinaryScopeRoot,
  ensureScopedDirectory,
  fsyncDirectory,
  isSameDirectory,
  type ScopedStage,
  type ScopedStageHook,
} from './scoped-directories.ts'
import { type ContentFileIdentity, stableFileIdentity, STREAM_CHUNK_BYTES } from './stable-reads.ts'

export interface ScopedWriteOptions {
  /**
   * Refuses with a conflict when the target already exists, instead of replacing it.
   */
  readonly createOnly?: boolean
  readonly inject?: ScopedStageHook
}

export interface ScopedWriteResult {
  readonly filePath: string
  /**
   * Taken by reading the target back after the rename, not computed from the input.
   */
  readonly identity: ContentFileIdentity
}

/** Of the target's name. With the rest, and whatever process id, it stays below the 255 that a disk takes. */
const MAX_NAMED_BYTES = 200

/** A hidden name beside the target that no other process and no other write uses. */
export function temporaryPathBeside(targetPath: string, unique: string = randomUUID()): string {
  // Two dots, a random id of 36 characters and the outer `.` and `.tmp` add 43 bytes to the 200. A
  // process id of ten digits brings the name to 253.
  const name = cutName(basename(targetPath), MAX_NAMED_BYTES)
  return join(dirname(targetPath), `.${name}.${process.pid}.${unique}.tmp`)
}

/** The form of every state file: two-space indentation and a final line feed. */
export const prettyJson = (value: unknown): string => `${JSON.stringify(value, null, 2)}\n`

/**
 * Null means that nothing is there. A folder, a link or a file with a second hard link throws.
 */
function ordinaryFileIfPresent(path: string): BigIntStats | null {
  const stat = linkStatusIfPresent(path)
  if (stat && !isSingleLinkFile(stat)) throw fileError('PORTABLE_TARGET_UNSAFE', '事务文件不是单链接普通文件。')
  return stat
}

/** The path must still lead to `expected`, or still to nothing. */
function assertStill(path: string, expected: BigIntStats | null): void {
  // When nothing was expected, the plain status is enough: an entry of any kind counts as a
  // change. Otherwise the object is compared, not its content, so an edit in place passes.
  const found = expected ? ordinaryFileIfPresent(path) : linkStatusIfPresent(path)
  const unchanged = found && expected ? sameObject(found, expected) : found === expected
  if (!unchanged) throw fileError('PORTABLE_TARGET_CHANGED')
}

function writeInPieces(descriptor: number, bytes: Buffer, beforePiece: () => void): void {
  // A write may take fewer bytes than offered, so the offset advances by the count returned. The
  // folders are proven before each piece; empty content writes nothing and proves nothing here.
  for (let offset = 0; offset < bytes.length;) {
    beforePiece()
    const count = writeSync(descriptor, bytes, offset, Math.min(STREAM_CHUNK_BYTES, bytes.length - offset))
    if (count === 0) throw fileError('PORTABLE_STAGING_WRITE_INCOMPLETE')
    offset += count
  }
}

/** The open descriptor stands for the written object: some volumes change the file index during a rename. */
function readBack(targetPath: string, descriptor: number, bytes: Buffer): ContentFileIdentity {
  const identity = stableFileIdentity(targetPath)
  const held = descriptorStatus(descriptor)
  // The identity read by path must match the open descriptor, so a file put at the target after
  // the rename is refused even if its bytes are equal.
  const isHeldFile = identity.dev === String(held.dev) && identity.ino === String(held.ino) && held.nlink === 1n
  const isComplete = Number(held.size) === bytes.length && Number(identity.size) === bytes.length
  if (!isHeldFile || !isComplete || identity.sha256 !== sha256(bytes)) throw fileError('PORTABLE_TARGET_CHANGED')
  return identity
}

function removeOwnTemporary(tempPath: string, descriptor: number, parent: DirectoryEvidence): void {
  // Deletes by path only while the path still leads to the file held open and the folder is the
  // proven one. After a completed rename nothing is left at the temporary path, so the status read
  // throws and the new target stays.
  if (sameObject(linkStatus(tempPath), descriptorStatus(descriptor)) && isSameDirectory(parent)) unlinkSync(tempPath)
}

/** Replaces the target whole or not at all, proving between all steps that no folder on the way was swapped. */
export function writeScopedBytesDurable(
  scopeRoot: string,
  filePath: string,
  content: Uint8Array,
  { createOnly = false, inject }: ScopedWriteOptions = {},
): ScopedWriteResult {
  if (!types.isUint8Array(content)) throw fileError('PORTABLE_STAGING_BYTES_INVALID')
  // A copy of its own: the caller's array may change during a hook, yet the bytes written and the
  // bytes hashed stay the same.
  const bytes = Buffer.from(content)
  const targetPath = resolve(filePath)
  const root = ensureOrdinaryScopeRoot(scopeRoot, inject)
  const parent = ensureScopedDirectory(root.resolved, dirname(targetPath), inject)
  // Matters when the scope root is the file-system root: the parent of `/` is `/` itself, so the
  // folder check above lets that target through.
  if (!isInside(root.resolved, targetPath)) throw fileError('PORTABLE_TARGET_UNSAFE')
  // Remembered, null included, for the comparison right before the rename.
  const incumbent = ordinaryFileIfPresent(targetPath)
  if (incumbent && createOnly) throw fileError('PORTABLE_TARGET_CONFLICT')

  const tempPath = temporaryPathBeside(targetPath)
  const proveFolders = () => assertSameDirectories(root, parent)
  function enter(stage: ScopedStage): void {
    inject?.(stage, { parentPath: parent.resolved, targetPath, tempPath })
    proveFolders()
  }

  enter('before-scoped-file-open')
  // The `wx` flag fails if the name exists, so no foreign file is opened. It stands before the
  // `try` because a failed open leaves nothing to close or remove.
  const descriptor = openSync(tempPath, 'wx')
  try {
    const created = descriptorStatus(descriptor)
    enter('before-scoped-file-write')
    // The hook or another process may have exchanged the new file; no byte is written until the
    // path still leads to it.
    assertStill(tempPath, created)
    writeInPieces(descriptor, bytes, proveFolders)
    // Contents must reach the disk before the rename does, or a crash could leave the target's
    // name on incomplete data.
    fsyncSync(descriptor)
    enter('before-scoped-file-rename')
    // The last look before replacing. With `createOnly` the incumbent is null, so a target that
    // appeared meanwhile refuses the rename.
    assertStill(targetPath, incumbent)
    assertStill(tempPath, created)
    renameSync(tempPath, targetPath)
    proveFolders()
    const identity = readBack(targetPath, descriptor, bytes)
    // The rename is a change to the folder, which needs a flush of its own to survive a crash.
    fsyncDirectory(parent.resolved)
    return Object.freeze({ filePath: targetPath, identity })
  } catch (error) {
    // Cleaning up may fail too, and the first error is the one that the caller has to see.
    ignoringFailure(() => removeOwnTemporary(tempPath, descriptor, parent))
    throw error
  } finally {
    // Closed last, because both the reading back and the removal compare against this descriptor.
    closeSync(descriptor)
  }
}

export function writeScopedTextDurable(
  scopeRoot: string,
  filePath: string,
  text: string,
  options?: ScopedWriteOptions,
) {
  // The size checked after the write is that of the encoded bytes, not the text's length: `é`
  // counts as 2.
  return writeScopedBytesDurable(scopeRoot, filePath, Buffer.from(text, 'utf8'), options)
}

export function writeScopedJsonDurable(
  scopeRoot: string,
  filePath: string,
  value: unknown,
  options?: ScopedWriteOptions,
) {
  // The object `{ a: 1 }` becomes three lines of 13 bytes in all, the last line feed included.
  return writeScopedTextDurable(scopeRoot, filePath, prettyJson(value), options)
}

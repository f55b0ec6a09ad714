/*
 * Copies promised files between two roots, proves the copies later, and deletes a tree that the
 * caller owns. `copyClosureFiles` answers a list of paths, sizes and hashes, which
 * `verifyClosureFiles` compares with the disk again. The evidence of both roots is taken at the
 * start, compared before each file and once more at the end, and then handed back, so that it can
 * be given to `removeOwnedTree`. Refusals carry a code, while plain file system errors such as
 * `EEXIST` pass through.
 */
import { createHash } from 'node:crypto'
import { closeSync, fsyncSync, openSync, readdirSync, rmdirSync, statfsSync, unlinkSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { assertPathInsideRoot } from '#main/platform/files/owned-paths.ts'
import {
  type DirectoryEvidence,
  directoryEvidence,
  ensureScopedDirectory,
  fsyncDirectory,
  isSameDirectory,
} from '#main/platform/files/scoped-directories.ts'
import { linkStatus, sameObject } from '#main/platform/files/paths.ts'
import { stableFileIdentity, STREAM_CHUNK_BYTES } from '#main/platform/files/stable-reads.ts'
import { ordinalCompare } from './portable-paths.ts'
import { type PromisedFile, streamPromisedFile, writeAll } from './promised-file.ts'

// Copies the files of a canvas from one owned root into another. Folders are compared by device and inode alone: their
// count of links rises with each subfolder.

export interface CopiedClosureFile {
  /** To the destination root, so that the list stays true when that root is moved. */
  readonly relativePath: string
  readonly sha256: string
  readonly byteLength: number
}

interface ClosureFile extends PromisedFile {
  readonly packagePath: string
  readonly byteLength: number
}

export interface CopyClosureRequest<Item extends ClosureFile> {
  readonly destinationRoot: string
  readonly sourceRoot: string
  readonly items: readonly Item[]
  readonly targetRelativePath?: (item: Item) => string
  /** After a chunk is read and before it is written; throwing ends the copy. */
  readonly fault?: (
    point: 'copy-chunk',
    detail: { readonly item: Item; readonly sourcePath: string; readonly targetPath: string },
  ) => void
  /**
   * Gets the length of the chunk just written, not a running total.
   */
  readonly onBytes?: (count: number) => void
}

const TARGET_FAILED = 'PORTABLE_COPY_TARGET_VERIFY_FAILED'
const SOURCE_CODES = {
  identity: 'PORTABLE_COPY_SOURCE_IDENTITY_CHANGED',
  truncated: 'PORTABLE_COPY_SOURCE_READ_INCOMPLETE',
  content: TARGET_FAILED,
}

export function assertStableDirectory(evidence: DirectoryEvidence, code = 'PORTABLE_COPY_DIRECTORY_CHANGED'): void {
  if (!isSameDirectory(evidence)) throw codedError(code)
}

/**
 * A volume that cannot be measured is refused like a full one. An exact fit passes: 10 free blocks
 * of 4096 bytes hold 40960 bytes, and 40961 throws. The numbers are bigint, so large volumes lose
 * no precision.
 */
export function assertFreeSpace(path: string, requiredBytes: number, statfs = statfsSync): void {
  const volume = orNull(() => statfs(path, { bigint: true }))
  if (!volume) throw codedError('PORTABLE_COPY_SPACE_UNKNOWN')
  if (volume.bsize * volume.bavail < BigInt(requiredBytes)) throw codedError('PORTABLE_COPY_SPACE_INSUFFICIENT')
}

/**
 * Reads the file again, so its cost grows with the size of the file.
 */
function isCopy(path: string, { sha256, byteLength }: Pick<CopiedClosureFile, 'sha256' | 'byteLength'>): boolean {
  const found = stableFileIdentity(path)
  return found.sha256 === sha256 && Number(found.size) === byteLength
}

/** Never writes over a file. What a failed copy leaves belongs to the caller, who discards it. */
export function copyClosureFiles<Item extends ClosureFile>({
  destinationRoot,
  sourceRoot,
  items,
  targetRelativePath = ({ packagePath }) => packagePath,
  fault,
  onBytes,
}: CopyClosureRequest<Item>) {
  const [source, destination] = [directoryEvidence(sourceRoot), directoryEvidence(destinationRoot)]
  // One buffer serves all items, which works because they are copied strictly one after another.
  const buffer = Buffer.allocUnsafe(STREAM_CHUNK_BYTES)
  function assertRoots(): void {
    assertStableDirectory(source, 'PORTABLE_COPY_SOURCE_ROOT_CHANGED')
    assertStableDirectory(destination)
  }

  function copy(item: Item): CopiedClosureFile {
    const relativePath = targetRelativePath(item)
    const { byteLength, sha256 } = item
    const targetPath = assertPathInsideRoot(destination.resolved, relativePath)
    const sourcePath = assertPathInsideRoot(source.resolved, item.sourcePath)
    ensureScopedDirectory(destination.resolved, dirname(targetPath))
    // Comes after the folders are made and before the target is opened, so no file is created once
    // a root is seen to have been exchanged.
    assertRoots()
    // The `wx` flag makes an existing target fail with `EEXIST` before a byte is written.
    const descriptor = openSync(targetPath, 'wx')
    try {
      const write = (chunk: Buffer) => {
        fault?.('copy-chunk', { item, sourcePath, targetPath })
        writeAll(descriptor, chunk)
        onBytes?.(chunk.length)
      }
      streamPromisedFile(item, buffer, write, SOURCE_CODES)
      // The content is flushed while the descriptor is open; the folder entry that names it is
      // flushed after the close.
      fsyncSync(descriptor)
    } finally {
      closeSync(descriptor)
    }
    fsyncDirectory(dirname(targetPath))
    // Reads the target back by its path, which proves what now lies under that name and not merely
    // what was sent to the descriptor.
    if (!isCopy(targetPath, item)) throw codedError('PORTABLE_COPY_TARGET_CHANGED')
    return { relativePath, sha256, byteLength }
  }

  // The first failure ends the run, and the files copied before it stay where they are.
  const copied = items.map(copy)
  // Covers the time after the last item's check, and also a request without items.
  assertRoots()
  return { copied, sourceEvidence: source, destinationEvidence: destination }
}

export function verifyClosureFiles(root: string, copied: readonly CopiedClosureFile[]): true {
  const { resolved } = directoryEvidence(root)
  for (const file of copied) {
    // A missing or unreadable file gives null and ends in the same code as changed content. Files
    // that the list does not name are not looked at.
    const isUnchanged = orNull(() => isCopy(assertPathInsideRoot(resolved, file.relativePath), file))
    if (!isUnchanged) throw codedError('PORTABLE_COPY_COMMITTED_CLOSURE_CHANGED')
  }
  return true
}

/** Deletes nothing unless the whole tree is the one that was made. */
export function removeOwnedTree(
  rootPath: string,
  expected?: DirectoryEvidence,
  allowedFiles?: readonly string[],
): true {
  const root = directoryEvidence(rootPath)
  // Another folder may have taken this path since the evidence was recorded, and its content must
  // not be deleted.
  if (expected && !sameObject(root.stat, expected.stat)) throw codedError('PORTABLE_COPY_CLEANUP_IDENTITY_CHANGED')
  const files: string[] = []
  const folders: string[] = []
  function walk(folder: string): void {
    // A folder is noted before its subfolders, and the deletion below relies on that order.
    folders.push(folder)
    for (const name of readdirSync(folder)) {
      const path = join(folder, name)
      const stat = linkStatus(path)
      // Thrown before the link could be entered, so the walk never leaves the tree.
      if (stat.isSymbolicLink()) throw codedError('PORTABLE_COPY_CLEANUP_REPARSE')
      if (stat.isDirectory()) walk(path)
      else if (stat.isFile()) files.push(path)
      else throw codedError('PORTABLE_COPY_CLEANUP_NONORDINARY')
    }
  }
  walk(root.resolved)
  // Listed names are relative to the root with forward slashes, whatever separator the system
  // uses.
  const isAllowed = (path: string) => allowedFiles?.includes(relative(root.resolved, path).split(sep).join('/'))
  // Only unlisted files are refused: a listed file that is absent does no harm, and an empty list
  // permits folders alone.
  if (allowedFiles && !files.every(isAllowed)) throw codedError('PORTABLE_COPY_CLEANUP_ENTRY_SET_CHANGED')
  for (const path of files) unlinkSync(path)
  // `rmdirSync` takes only empty folders, so children must go first: `t`, `t/a`, `t/a/b` are
  // removed from the last to the first.
  for (const path of folders.reverse()) rmdirSync(path)
  return true
}

/** The same for the same files, whatever their order and the system's language. */
export function closureDigest(items: readonly Pick<ClosureFile, 'packagePath' | 'byteLength' | 'sha256'>[]): string {
  // Sorted as a copy, so the caller's list keeps its order. The zero character cannot occur in a
  // path and keeps the fields apart: without it, `a1` with 2 bytes and `a` with 12 would both
  // begin with `a12`.
  const rows = [...items]
    .sort((a, b) => ordinalCompare(a.packagePath, b.packagePath))
    .map(({ packagePath, byteLength, sha256 }) => `${packagePath}\0${byteLength}\0${sha256}`)
  return createHash('sha256').update(rows.join('\n')).digest('hex')
}

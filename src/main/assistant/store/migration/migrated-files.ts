/*
 * Lists, copies and checks files that move from one root to another. An inventory pairs each
 * relative path with the size and digest found at the source, and those entries then drive the
 * copy and the comparison of the copies. Two later checks differ in strictness: one accepts a file
 * that has grown behind its recorded bytes, the other wants exactly those bytes. Links and files
 * with several names are refused while the inventory is taken, and broken rules surface as coded
 * errors from one shared helper.
 */
import { createHash } from 'node:crypto'
import { constants } from 'node:fs'
import { copyFile, lstat, mkdir, readdir, realpath, rmdir } from 'node:fs/promises'
import { dirname, isAbsolute, join, resolve, sep } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { compareTexts, unique } from '#shared/kit/values.ts'
import { withOpenFile } from '#main/platform/files/atomic-publish.ts'
import { digestFile, type FileDigest, sameDigest } from '#main/platform/files/file-digest.ts'
import { isInside } from '#main/platform/files/paths.ts'

/**
 * A copy reports progress and yields after 32 files or 4 MiB, whichever comes first. With files of
 * 500,000 bytes the ninth one triggers it, since eight make 4,000,000 and nine make 4,500,000,
 * above 4,194,304.
 */
const BATCH_FILES = 32
const BATCH_BYTES = 4_194_304
const CHUNK_BYTES = 1_048_576

export type MigrationFault =
  | 'PATH_INVALID'
  | 'SOURCE_INVALID'
  | 'CANCELED'
  | 'BUSY'
  | 'SPACE_INSUFFICIENT'
  | 'VERIFY_FAILED'
  | 'PROVIDER_VERIFY_FAILED'
  | 'RECEIPT_INVALID'
  | 'RECEIPT_CHANGED'
  | 'REOPEN_VERIFY_FAILED'
  | 'CLEANUP_INVALID'

/**
 * The `never` result lets a caller use this as a statement that ends a branch or return it where a
 * value is expected. BUSY, for example, becomes the code ASSISTANT_OWNED_MIGRATION_BUSY.
 */
export function failMigration(fault: MigrationFault, text: string): never {
  throw codedError(`ASSISTANT_OWNED_MIGRATION_${fault}`, text)
}

/** One file below the folder that was looked at. */
export interface RuntimeFileEntry extends FileDigest {
  readonly relativePath: string
}

export interface CopyOptions {
  readonly isCancelled: () => boolean
  readonly onProgress: (copiedBytes: number) => unknown
  readonly totalBytes: number
}

export const bytesIn = (entries: readonly FileDigest[]): number =>
  entries.reduce((sum, { byteLength }) => sum + byteLength, 0)

/** The real path; that of an absent folder is only resolved. */
export async function assertOrdinaryDirectory(path: string, { absent = false } = {}): Promise<string> {
  if (typeof path !== 'string' || !isAbsolute(path)) return failMigration('PATH_INVALID', 'path must be absolute')
  try {
    // `lstat` does not follow a link in the last component, so a link to a folder is refused.
    // `resolve` first drops a trailing separator, which could make the system follow that link
    // after all. Links higher up are accepted and replaced by `realpath`.
    const isOrdinary = (await lstat(resolve(path))).isDirectory()
    return isOrdinary ? await realpath(path) : failMigration('PATH_INVALID', 'path is not an ordinary directory')
  } catch (error) {
    // Only a missing folder is excused, and only on request. The PATH_INVALID error thrown inside
    // the `try` also lands here and is passed on.
    if (absent && errorCode(error) === 'ENOENT') return resolve(path)
    throw error
  }
}

/** Null for whatever is no regular file with one name. */
export async function ordinaryFileSize(path: string): Promise<number | null> {
  // Every `lstat` failure becomes null, so a missing and an unreachable file look alike. An empty
  // file gives 0, which is why callers must compare with null and not test for truth.
  const stat = await lstat(path).catch(() => null)
  return stat?.isFile() && stat.nlink === 1 ? stat.size : null
}

async function inventoryOf(root: string, relativePath: string): Promise<readonly RuntimeFileEntry[]> {
  const folder = join(root, relativePath)
  const stat = await lstat(folder).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return null
    throw error
  })
  // A folder that does not exist contributes nothing, while any other `lstat` error ends the
  // inventory.
  if (!stat) return []
  if (!stat.isDirectory()) return failMigration('SOURCE_INVALID', 'runtime directory is not ordinary')
  const entries: RuntimeFileEntry[] = []
  const children = await readdir(folder, { withFileTypes: true })
  for (const child of children.sort((a, b) => compareTexts(a.name, b.name))) {
    const path = join(relativePath, child.name)
    // One unsuitable entry fails the whole inventory instead of being skipped, so nothing can stay
    // behind unnoticed.
    if (child.isSymbolicLink()) failMigration('SOURCE_INVALID', 'runtime data contains a link')
    else if (child.isDirectory()) entries.push(...(await inventoryOf(root, path)))
    else if (!child.isFile()) failMigration('SOURCE_INVALID', 'runtime data contains an unknown entry')
    else if ((await ordinaryFileSize(join(root, path))) === null) {
      failMigration('SOURCE_INVALID', 'runtime data contains a multi-link file')
    } else entries.push({ relativePath: path, ...(await digestFile(join(root, path))) })
  }
  return entries
}

export async function fileInventory(
  root: string,
  relativeRoots: readonly string[],
): Promise<readonly RuntimeFileEntry[]> {
  const entries: RuntimeFileEntry[] = []
  // Roots must not lie inside one another. Given `a` and `a/b`, the files below `b` would be
  // listed twice, and the second copy of each would fail because its target already exists.
  for (const relativeRoot of unique(relativeRoots)) entries.push(...(await inventoryOf(root, relativeRoot)))
  return Object.freeze(entries.sort((a, b) => compareTexts(a.relativePath, b.relativePath)))
}

/** Never overwrites, and is on the disk when it returns. */
export async function copyFileDurable(source: string, target: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true })
  // With COPYFILE_EXCL an existing target makes the copy fail, so a repeated run into a
  // half-filled folder stops at the first file that is already there.
  await copyFile(source, target, constants.COPYFILE_EXCL)
  // The handle is opened for writing as well because Windows does not flush a read-only one.
  await withOpenFile(target, 'r+', (file) => file.sync())
}

export async function copyInventory(
  sourceRoot: string,
  candidateRoot: string,
  inventory: readonly RuntimeFileEntry[],
  { isCancelled, onProgress, totalBytes }: CopyOptions,
): Promise<number> {
  let [copied, pendingFiles, pendingBytes] = [0, 0, 0]
  for (const { relativePath, byteLength } of inventory) {
    if (isCancelled()) failMigration('CANCELED', 'migration canceled during copy')
    await copyFileDurable(join(sourceRoot, relativePath), join(candidateRoot, relativePath))
    copied += byteLength
    pendingBytes += byteLength
    pendingFiles += 1
    // The last comparison reports the end even when the batch is not full: three files of
    // 1,000,000 bytes with a total of 3,000,000 are reported once, after the third. If the total
    // covers more than this inventory, an unfinished last batch shows only in the returned sum.
    if (pendingFiles < BATCH_FILES && pendingBytes < BATCH_BYTES && copied !== totalBytes) continue
    await onProgress(copied)
    pendingFiles = pendingBytes = 0
    // Giving up the turn lets waiting events run, so a cancel request can arrive before the next
    // check.
    await nextTurn()
  }
  return copied
}

export async function verifyCopiedInventory(
  candidateRoot: string,
  expected: readonly RuntimeFileEntry[],
): Promise<void> {
  for (const entry of expected) {
    const path = join(candidateRoot, entry.relativePath)
    // The cheap size check comes first. It also catches a copy that is missing or is no ordinary
    // file, since null equals no byte length.
    if ((await ordinaryFileSize(path)) !== entry.byteLength) {
      failMigration('VERIFY_FAILED', 'copied runtime file identity differs')
    }
    if (!sameDigest(await digestFile(path), entry)) {
      failMigration('VERIFY_FAILED', 'copied runtime file digest differs')
    }
  }
}

/** A journal may have grown since; what was migrated must still be its beginning. */
export async function verifyFilePrefix(path: string, expected: FileDigest, label: string): Promise<void> {
  const { byteLength, digest } = expected
  const refuse = (text: string) => failMigration('REOPEN_VERIFY_FAILED', `${label} ${text}`)
  // A missing file counts as -1 bytes, so it is refused even when the expected prefix is empty.
  if (((await ordinaryFileSize(path)) ?? -1) < byteLength) refuse('no longer contains the migrated bytes')
  const hash = createHash('sha256')
  await withOpenFile(path, 'r', async (file) => {
    const buffer = Buffer.allocUnsafe(Math.max(1, Math.min(CHUNK_BYTES, byteLength)))
    for (let position = 0; position < byteLength;) {
      // Reading stops exactly at the recorded length, which keeps appended bytes out of the hash.
      // A prefix of 2,500,000 bytes is read as 1,048,576, 1,048,576 and 402,848 if each read is
      // filled; a short read just moves `position` less far.
      const wanted = Math.min(buffer.length, byteLength - position)
      const { bytesRead } = await file.read(buffer, 0, wanted, position)
      // The file can shrink after the size check. Without this line the loop would then repeat
      // forever, because `position` no longer advances.
      if (bytesRead === 0) refuse('ended before the migrated prefix')
      hash.update(buffer.subarray(0, bytesRead))
      position += bytesRead
    }
  })
  if (hash.digest('hex') !== digest) refuse('migrated prefix differs')
}

export async function exactFileMatches(path: string, entry: FileDigest): Promise<boolean> {
  if ((await ordinaryFileSize(path)) !== entry.byteLength) return false
  // A file that cannot be read counts as not matching, so the caller gets false and not an
  // exception.
  return digestFile(path).then(
    (found) => sameDigest(found, entry),
    () => false,
  )
}

export async function removeEmptyParents(path: string, stopRoot: string): Promise<void> {
  // Climbs from the file's folder towards `stopRoot`. A path that ends in a separator is a
  // filesystem root, whose `dirname` is itself, so the climb has to end there.
  for (
    let folder = dirname(path);
    isInside(stopRoot, folder) && folder.endsWith(sep) === false;
    folder = dirname(folder)
  ) {
    try {
      await rmdir(folder)
    } catch (error) {
      // `rmdir` removes only empty folders, and the first one that still holds something ends the
      // climb. So does one that is already gone.
      if (['ENOTEMPTY', 'EEXIST', 'ENOENT'].includes(errorCode(error) ?? '')) return
      throw error
    }
  }
}

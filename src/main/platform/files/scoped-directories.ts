/*
 * Proves and creates the folders that a durable write passes through, and lets the caller prove
 * later that they are still the same ones. Evidence pairs a resolved path with the status seen
 * there, and checking it means taking fresh evidence at that path and comparing the objects.
 * Creation goes from the top down, with the parent proven right before and after each new level.
 * Hooks run ahead of the checks, so changes made during a hook are caught.
 */
import { type BigIntStats, closeSync, fsyncSync, mkdirSync, openSync, realpathSync } from 'node:fs'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { fileError, type StageHook } from './failures.ts'
import { isInsideOrSame, IS_WINDOWS, linkStatus, linkStatusIfPresent, sameObject, samePath } from './paths.ts'

export interface DirectoryEvidence {
  readonly resolved: string
  readonly stat: BigIntStats
}

export type ScopedStage =
  | 'before-scoped-directory-create'
  | 'before-scoped-file-open'
  | 'before-scoped-file-write'
  | 'before-scoped-file-rename'

export type ScopedStageHook = StageHook<
  ScopedStage,
  { readonly parentPath: string; readonly targetPath: string; readonly tempPath?: string }
>

export function directoryEvidence(directory: string): DirectoryEvidence {
  const resolved = resolve(directory)
  const stat = linkStatus(resolved)
  // The status is that of the entry itself, so a link to a folder fails here; the real path below
  // reveals links higher up.
  if (!stat.isDirectory()) throw fileError('PORTABLE_TARGET_UNSAFE', '事务目录不是普通目录。')
  if (!samePath(realpathSync.native(resolved), resolved)) {
    throw fileError('PORTABLE_TARGET_UNSAFE', '事务目录包含链接或联接点。')
  }
  return Object.freeze({ resolved, stat })
}

export function isSameDirectory(evidence: DirectoryEvidence): boolean {
  // Compares device and index only, since writing into a folder changes its time and size. A path
  // that has become a link or a file throws from the fresh evidence instead of answering false.
  return sameObject(directoryEvidence(evidence.resolved).stat, evidence.stat)
}

export function assertSameDirectories(...directories: DirectoryEvidence[]): void {
  if (!directories.every(isSameDirectory)) throw fileError('PORTABLE_TARGET_CHANGED')
}

/** Makes the folder's entries durable, where the platform and the file system can. */
export function fsyncDirectory(directory: string): void {
  let descriptor: number | undefined
  try {
    descriptor = openSync(directory, 'r')
    fsyncSync(descriptor)
  } catch (error) {
    // On Windows any failure is dropped. Elsewhere only these four codes are, so a real input or
    // output error still reaches the caller.
    if (!IS_WINDOWS && !isOneOf(errorCode(error), ['EINVAL', 'EPERM', 'EISDIR', 'ENOTSUP'])) throw error
  } finally {
    if (descriptor !== undefined) closeSync(descriptor)
  }
}

function createChild(parent: DirectoryEvidence, targetPath: string, inject?: ScopedStageHook): void {
  inject?.('before-scoped-directory-create', { parentPath: parent.resolved, targetPath })
  assertSameDirectories(parent)
  // Not recursive: if something else made the entry since it was found missing, this throws EEXIST
  // rather than adopting it.
  mkdirSync(targetPath)
  // The new name is an entry of the parent, so it is the parent that must be flushed.
  fsyncDirectory(parent.resolved)
}

/** Proves the folder, creating it and its missing ancestors from the top down. */
export function ensureOrdinaryScopeRoot(scopeRoot: string, inject?: ScopedStageHook): DirectoryEvidence {
  const resolved = resolve(scopeRoot)
  // Any existing entry, even a dangling link, goes to the proof, which refuses all but ordinary
  // folders.
  if (linkStatusIfPresent(resolved)) return directoryEvidence(resolved)
  // Ends the recursion: a missing file-system root has no parent to be created in.
  if (dirname(resolved) === resolved) throw fileError('PORTABLE_TARGET_UNSAFE')
  // With only `/a` present, `/a/b/c` recurses up to `/a`, then creates `b` and after it `c`.
  const parent = ensureOrdinaryScopeRoot(dirname(resolved), inject)
  createChild(parent, resolved, inject)
  assertSameDirectories(parent)
  return directoryEvidence(resolved)
}

export function ensureScopedDirectory(
  scopeRoot: string,
  directory: string,
  inject?: ScopedStageHook,
): DirectoryEvidence {
  const root = ensureOrdinaryScopeRoot(scopeRoot, inject)
  if (!isInsideOrSame(root.resolved, directory)) throw fileError('PORTABLE_TARGET_UNSAFE')
  let current = root
  // When the directory is the scope root, the relative path is empty, the filter drops it and the
  // loop does not run.
  for (const segment of relative(root.resolved, resolve(directory)).split(sep).filter(Boolean)) {
    assertSameDirectories(root, current)
    const childPath = join(current.resolved, segment)
    if (!linkStatusIfPresent(childPath)) createChild(current, childPath, inject)
    const child = directoryEvidence(childPath)
    // Proven after the child was looked at, so the child's evidence was taken beneath the same
    // parent.
    assertSameDirectories(current)
    current = child
  }
  assertSameDirectories(root)
  return current
}

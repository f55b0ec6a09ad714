import { randomUUID } from 'node:crypto'
import type { Dirent, Stats } from 'node:fs'
import { lstat, mkdir, open, readdir, readlink, rename, rm, rmdir, symlink, unlink } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { mapBounded, pause } from '#shared/kit/waiting.ts'
import { INSTALLER_FOLDERS, PROGRAM_ENTRIES } from '#shared/updates/install-entries.ts'
import { fsyncDirectoryAsync, renameAtomicAsync, withOpenFile } from '#main/platform/files/atomic-publish.ts'
import { digestFile, sameDigest } from '#main/platform/files/file-digest.ts'

// The program's own entries of an install folder. Nothing else in that folder is read, changed or removed.

const FILES_AT_ONCE = 8
const LOCKED_CODES = ['EACCES', 'EBUSY', 'EPERM', 'ETXTBSY']
const LOCK_POLL_MS = 200

type EntryKind = 'file' | 'folder' | 'link'

const kindOf = (entry: Dirent | Stats): EntryKind =>
  entry.isDirectory() ? 'folder' : entry.isSymbolicLink() ? 'link' : 'file'

/** Relative paths, each folder before what lies in it. */
async function listProgram(root: string): Promise<ReadonlyMap<string, EntryKind>> {
  const entries = new Map<string, EntryKind>()
  const present = await readdir(root, { withFileTypes: true }).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return []
    throw error
  })
  for (const top of present.filter(({ name }) => isOneOf(name, PROGRAM_ENTRIES))) {
    entries.set(top.name, kindOf(top))
    if (!top.isDirectory()) continue
    for (const entry of await readdir(join(root, top.name), { recursive: true, withFileTypes: true })) {
      entries.set(relative(root, join(entry.parentPath, entry.name)), kindOf(entry))
    }
  }
  return entries
}

const pathsOf = (entries: ReadonlyMap<string, EntryKind>, wanted: EntryKind): string[] =>
  [...entries].flatMap(([path, kind]) => (kind === wanted ? [path] : []))

export interface ProgramSize {
  readonly files: number
  readonly bytes: number
}

export async function measureProgram(root: string): Promise<ProgramSize> {
  const files = pathsOf(await listProgram(root), 'file')
  const sizes = await mapBounded(files, FILES_AT_ONCE, async (path) => (await lstat(join(root, path))).size)
  return { files: files.length, bytes: sizes.reduce((sum, size) => sum + size, 0) }
}

/**
 * Makes the program in `to` the same as the one in `from`, and returns when that is on the disk. Equal files are left
 * alone, so that it costs little to repeat after an interruption, and succeeds on a full disk when nothing differs.
 */
export async function mirrorProgram(from: string, to: string): Promise<void> {
  const incoming = join(to, INSTALLER_FOLDERS.incoming)
  const outgoing = join(to, INSTALLER_FOLDERS.outgoing)
  const [wanted, present] = await Promise.all([listProgram(from), listProgram(to)])
  // What an installer has left there may take the room that is needed now.
  await rm(incoming, { recursive: true, force: true }).catch(() => {})

  /** Windows removes no file that is in use, but lets it be moved. */
  async function moveAside(path: string): Promise<void> {
    await mkdir(outgoing, { recursive: true })
    await rename(path, join(outgoing, randomUUID()))
  }

  async function removeSurplus(): Promise<void> {
    for (const [path, kind] of [...present].toReversed()) {
      if (wanted.get(path) === kind) continue
      const target = join(to, path)
      // An empty folder that some program stands in may stay.
      if (kind === 'folder') await rmdir(target).catch(() => {})
      else await unlessLocked(unlink(target), () => moveAside(target))
    }
  }

  async function copyUnlessSame(path: string): Promise<void> {
    const [source, target, copy] = [join(from, path), join(to, path), join(incoming, randomUUID())]
    if (present.get(path) === 'file' && (await hasSameContent(source, target))) return
    await mkdir(incoming, { recursive: true })
    await copyFile(source, copy)
    await unlessLocked(renameAtomicAsync(copy, target), async () => {
      await moveAside(target)
      await rename(copy, target)
    })
  }

  await removeSurplus()
  await mkdir(to, { recursive: true })
  for (const path of pathsOf(wanted, 'folder')) await mkdir(join(to, path), { recursive: true })
  for (const path of pathsOf(wanted, 'link')) await copyLink(join(from, path), join(to, path))
  // One file that fails does not keep the others, and nothing goes on in the background after it.
  const failures: unknown[] = []
  await mapBounded(pathsOf(wanted, 'file'), FILES_AT_ONCE, (path) =>
    copyUnlessSame(path).catch((error: unknown) => failures.push(error)),
  )
  if (failures.length > 0) throw failures[0]
  await flushFolders(to, wanted)
  await rm(incoming, { recursive: true, force: true }).catch(() => {})
  await clearOutgoing(outgoing)
}

/**
 * The next installation takes what it finds there under an entry's name for the old version's, and brings it back. So an
 * entry that cannot be removed stays whole.
 */
async function clearOutgoing(outgoing: string): Promise<void> {
  for (const name of await readdir(outgoing).catch(() => [])) {
    const aside = join(outgoing, randomUUID())
    const remove = () => rm(aside, { recursive: true, force: true })
    await rename(join(outgoing, name), aside)
      .then(remove)
      .catch(() => {})
  }
  await rmdir(outgoing).catch(() => {})
}

async function unlessLocked(work: Promise<unknown>, otherwise: () => Promise<unknown>): Promise<void> {
  try {
    await work
  } catch (error) {
    if (!isOneOf(errorCode(error), LOCKED_CODES)) throw error
    await otherwise()
  }
}

async function hasSameContent(left: string, right: string): Promise<boolean> {
  if ((await lstat(left)).size !== (await lstat(right)).size) return false
  return sameDigest(await digestFile(left), await digestFile(right))
}

async function copyFile(source: string, target: string): Promise<void> {
  const file = await open(target, 'wx', (await lstat(source)).mode)
  try {
    await digestFile(source, (piece) => file.writeFile(piece))
    await file.sync()
  } finally {
    await file.close()
  }
}

async function copyLink(source: string, target: string): Promise<void> {
  const destination = await readlink(source)
  if ((await readlink(target).catch(() => null)) === destination) return
  await rm(target, { force: true })
  await symlink(destination, target)
}

async function flushFolders(root: string, entries: ReadonlyMap<string, EntryKind>): Promise<void> {
  for (const path of pathsOf(entries, 'folder')) await fsyncDirectoryAsync(join(root, path))
  for (const folder of [root, dirname(root)]) await fsyncDirectoryAsync(folder)
}

/** An installer leaves its files to the system's memory. Returns when a power cut can no longer take them. */
export async function flushProgram(root: string): Promise<void> {
  const entries = await listProgram(root)
  const flush = (path: string) => withOpenFile(join(root, path), 'r+', (file) => file.sync())
  // A file that may not be written cannot be flushed on Windows either.
  await mapBounded(pathsOf(entries, 'file'), FILES_AT_ONCE, (path) => flush(path).catch(() => {}))
  await flushFolders(root, entries)
}

/** For a moment after a program has ended, the system may still hold its files. */
export async function waitUntilUnused(root: string, limitMs: number): Promise<void> {
  const deadline = performance.now() + limitMs
  for (const path of pathsOf(await listProgram(root), 'file')) {
    const isInUse = () =>
      withOpenFile(join(root, path), 'r+', async () => false).catch((error: unknown) =>
        isOneOf(errorCode(error), ['EBUSY', 'ETXTBSY']),
      )
    while ((await isInUse()) && performance.now() < deadline) await pause(LOCK_POLL_MS)
  }
}

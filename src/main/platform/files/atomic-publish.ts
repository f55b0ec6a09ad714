import { randomBytes } from 'node:crypto'
import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { type FileHandle, open, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { withRetries } from '#shared/kit/waiting.ts'
import { ignoringFailure } from './failures.ts'
import { fsyncDirectory } from './scoped-directories.ts'
import { temporaryPathBeside } from './scoped-files.ts'

// Each operation exists twice, blocking and waiting, with the same steps in the same order.

export type FileContent = string | Uint8Array

const WINDOWS_ATOMIC_RENAME_DELAYS_MS = [10, 25, 50, 100, 200]
const WINDOWS_TRANSIENT_RENAME_CODES = ['EACCES', 'EBUSY', 'EPERM']

/** The wait before trying a failed rename again; throws the failure when it is final. */
export function renameRetryDelay(error: unknown, attempt: number, platform = process.platform): number {
  const delay = WINDOWS_ATOMIC_RENAME_DELAYS_MS[attempt]
  const transient = platform === 'win32' && isOneOf(errorCode(error), WINDOWS_TRANSIENT_RENAME_CODES)
  if (!transient || delay === undefined) throw error
  return delay
}

export async function withOpenFile<Result>(
  path: string,
  flags: string,
  work: (file: FileHandle) => Promise<Result>,
): Promise<Result> {
  const file = await open(path, flags)
  try {
    return await work(file)
  } finally {
    await file.close()
  }
}

function fill(descriptor: number, content: FileContent): void {
  try {
    writeFileSync(descriptor, content)
    fsyncSync(descriptor)
  } finally {
    closeSync(descriptor)
  }
}

/** Writes and flushes in place; "wx" refuses an existing file. */
export function writeFileDurable(filePath: string, content: FileContent, flags: 'w' | 'wx' = 'w'): void {
  fill(openSync(filePath, flags), content)
}

async function fillAsync(file: FileHandle, content: FileContent): Promise<void> {
  await file.writeFile(content)
  await file.sync()
}

export function writeFileDurableAsync(filePath: string, content: FileContent, flags: 'w' | 'wx' = 'w'): Promise<void> {
  return withOpenFile(filePath, flags, (file) => fillAsync(file, content))
}

export function renameAtomicSync(source: string, destination: string): void {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return renameSync(source, destination)
    } catch (error) {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, renameRetryDelay(error, attempt))
    }
  }
}

export function renameAtomicAsync(source: string, destination: string): Promise<void> {
  return withRetries({
    attempt: () => rename(source, destination),
    pauseAfter: (outcome, count) =>
      outcome.status === 'rejected' ? renameRetryDelay(outcome.reason, count - 1) : undefined,
  })
}

/** Never fails: the file itself is flushed already, and Windows does not promise handles on folders. */
export function fsyncDirectoryAsync(directory: string): Promise<void> {
  return withOpenFile(directory, 'r', (folder) => folder.sync()).catch(() => {})
}

export interface ReplaceOptions {
  /** Beside the target. Some folders know by its name what a crash has left. */
  readonly tempPath?: string
  /** Of the new file, where its folder is open to others. */
  readonly mode?: number
  /** Runs when the new bytes are on the disk, right before they take the target's name. */
  readonly beforeRename?: (tempPath: string) => unknown
}

export interface BlockingReplaceOptions extends ReplaceOptions {
  /** Gives the new bytes the target's name. By default a rename that Windows may need several times. */
  readonly publish?: (tempPath: string, target: string) => void
  /** Removes the temporary file after a failure. By default quietly: the failure itself is what is thrown. */
  readonly discard?: (tempPath: string, failure: unknown) => void
  readonly flushFolder?: (folder: string) => void
}

const discardQuietly = (tempPath: string): void => ignoringFailure(() => rmSync(tempPath))

/**
 * Write beside, flush, rename, flush the folder: a crash leaves the old content or the new, whole. The target's folder
 * must exist. A failure before the rename leaves the target as it was.
 */
export function replaceFileDurable(target: string, content: FileContent, options: BlockingReplaceOptions = {}): void {
  const { tempPath = temporaryPathBeside(target), mode, beforeRename } = options
  const { publish = renameAtomicSync, discard = discardQuietly, flushFolder = fsyncDirectory } = options
  // Outside the clean-up: a file that is there already is somebody else's.
  const descriptor = openSync(tempPath, 'wx', mode)
  try {
    fill(descriptor, content)
    beforeRename?.(tempPath)
    publish(tempPath, target)
  } catch (error) {
    discard(tempPath, error)
    throw error
  }
  flushFolder(dirname(target))
}

export interface WaitingReplaceOptions extends ReplaceOptions {
  readonly publish?: (tempPath: string, target: string) => Promise<unknown>
  readonly flushFolder?: (folder: string) => Promise<unknown>
}

export async function replaceFileDurableAsync(
  target: string,
  content: FileContent,
  options: WaitingReplaceOptions = {},
): Promise<void> {
  const { tempPath = temporaryPathBeside(target), mode, beforeRename } = options
  const { publish = renameAtomicAsync, flushFolder = fsyncDirectoryAsync } = options
  const file = await open(tempPath, 'wx', mode)
  try {
    await fillAsync(file, content).finally(() => file.close())
    beforeRename?.(tempPath)
    await publish(tempPath, target)
  } catch (error) {
    await rm(tempPath).catch(() => {})
    throw error
  }
  await flushFolder(dirname(target))
}

const publicationPath = (target: string) => temporaryPathBeside(target, randomBytes(8).toString('hex'))

/** A reader sees the previous complete file or the new one. The target's folder must exist. */
export function publishJsonAtomic(target: string, value: unknown): void {
  replaceFileDurable(target, `${canonicalJson(value)}\n`, {
    tempPath: publicationPath(target),
    flushFolder: (folder) => ignoringFailure(() => fsyncDirectory(folder)),
  })
}

export async function publishJsonAtomicAsync(target: string, value: unknown): Promise<void> {
  await replaceFileDurableAsync(target, `${canonicalJson(value)}\n`, { tempPath: publicationPath(target) })
}

import { randomBytes } from 'node:crypto'
import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { type FileHandle, open, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { ignoringFailure } from './failures.ts'
import { fsyncDirectory } from './scoped-directories.ts'
import { temporaryPathBeside } from './scoped-files.ts'

// Each operation exists twice, blocking and waiting, with the same steps in the same order.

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

/** Writes and flushes in place; "wx" refuses an existing file. */
export function writeFileDurable(filePath: string, content: string | Uint8Array, flags: 'w' | 'wx' = 'w'): void {
  const descriptor = openSync(filePath, flags)
  try {
    writeFileSync(descriptor, content)
    fsyncSync(descriptor)
  } finally {
    closeSync(descriptor)
  }
}

export function writeFileDurableAsync(filePath: string, text: string, flags: 'w' | 'wx' = 'w'): Promise<void> {
  return withOpenFile(filePath, flags, async (file) => {
    await file.writeFile(text)
    await file.sync()
  })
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

export async function renameAtomicAsync(source: string, destination: string): Promise<void> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await rename(source, destination)
    } catch (error) {
      await sleep(renameRetryDelay(error, attempt))
    }
  }
}

/** Never fails: the file itself is flushed already, and Windows does not promise handles on folders. */
export function fsyncDirectoryAsync(directory: string): Promise<void> {
  return withOpenFile(directory, 'r', (folder) => folder.sync()).catch(() => {})
}

const publicationPath = (target: string) => temporaryPathBeside(target, randomBytes(8).toString('hex'))

/** A reader sees the previous complete file or the new one. The target's folder must exist. */
export function publishJsonAtomic(target: string, value: unknown): void {
  const text = `${canonicalJson(value)}\n`
  const tempPath = publicationPath(target)
  try {
    writeFileDurable(tempPath, text)
    renameAtomicSync(tempPath, target)
  } catch (error) {
    ignoringFailure(() => rmSync(tempPath))
    throw error
  }
  ignoringFailure(() => fsyncDirectory(dirname(target)))
}

export async function publishJsonAtomicAsync(target: string, value: unknown): Promise<void> {
  const text = `${canonicalJson(value)}\n`
  const tempPath = publicationPath(target)
  try {
    await writeFileDurableAsync(tempPath, text)
    await renameAtomicAsync(tempPath, target)
  } catch (error) {
    await rm(tempPath).catch(() => {})
    throw error
  }
  await fsyncDirectoryAsync(dirname(target))
}

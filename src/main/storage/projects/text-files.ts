/*
 * Creates and replaces text and JSON files by writing a hidden sibling and renaming it onto the
 * target. Replacing overwrites what is there, while both ways of creating go through `publishNew`,
 * which checks for an existing entry right before the rename. When a write fails, the temporary
 * file is removed and the caller gets the error. The JSON functions only add formatting and their
 * own treatment of an existing file.
 */
import { mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { renameAtomicSync, writeFileDurable } from '#main/platform/files/atomic-publish.ts'
import { fileError, ignoringFailure } from '#main/platform/files/failures.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { pathEntryExists } from './managed-paths.ts'

// No file of a canvas root is ever written under its final name: a crash leaves the old content or the new.

export type FileContent = string | Uint8Array

/**
 * Lies in the target's own folder, because a rename cannot cross volumes. Process, time and random
 * part keep writers apart: `a.json` may become `.a.json.412.1000.k3x.tmp`.
 */
function temporaryPath(target: string, ending: 'tmp' | 'create'): string {
  const unique = `${process.pid}.${Date.now()}.${Math.random().toString(36).slice(2)}`
  return join(dirname(target), `.${basename(target)}.${unique}.${ending}`)
}

export function replaceTextDurable(filePath: string, content: FileContent): void {
  mkdirSync(dirname(filePath), { recursive: true })
  const tempPath = temporaryPath(filePath, 'tmp')
  try {
    writeFileDurable(tempPath, content, 'wx')
    renameAtomicSync(tempPath, filePath)
  } catch (error) {
    // A failed cleanup is ignored, so that the caller sees why the write failed.
    ignoringFailure(() => rmSync(tempPath))
    throw error
  }
  // The rename survives a power cut only once the folder is flushed too. If this throws, the new
  // content is already in place.
  fsyncDirectory(dirname(filePath))
}

/** Published by a rename, not by a hard link: a crash must not leave a second link, which readers refuse. */
function publishNew(filePath: string, tempPath: string, content: FileContent, assertFree: () => void): void {
  writeFileDurable(tempPath, content, 'wx')
  // `renameSync` replaces an existing file without a word, so this check has to stand directly
  // before it.
  assertFree()
  renameSync(tempPath, filePath)
  fsyncDirectory(dirname(filePath))
}

export function createTextDurable(
  filePath: string,
  content: FileContent,
  beforeCommit?: (filePath: string, tempPath: string) => void,
): void {
  function assertFree(): void {
    if (pathEntryExists(filePath)) throw new Error('画布文件已存在，拒绝覆盖。')
  }
  mkdirSync(dirname(filePath), { recursive: true })
  // Refuses early, before anything is written. The check is repeated after `beforeCommit`, during
  // which the file may have appeared.
  assertFree()
  const tempPath = temporaryPath(filePath, 'create')
  try {
    publishNew(filePath, tempPath, content, () => {
      beforeCommit?.(filePath, tempPath)
      assertFree()
    })
  } catch (error) {
    ignoringFailure(() => rmSync(tempPath))
    throw error
  }
}

/** Creates a file in an existing folder; an existing entry fails with `EEXIST` and stays untouched. */
export function writeTextExclusive(filePath: string, text: string): void {
  const tempPath = temporaryPath(filePath, 'create')
  try {
    publishNew(filePath, tempPath, text, () => {
      if (pathEntryExists(filePath)) throw fileError('EEXIST', 'EEXIST: file already exists')
    })
  } catch (cause) {
    try {
      // With `force`, a temporary file that was never created does not count as a failed rollback.
      rmSync(tempPath, { force: true })
    } catch (rollback) {
      const [first, second] = [cause, rollback].map((error) => errorMessage(error, '未知文件错误'))
      // Carries both messages; the first error, with its code, is then found under `cause`.
      throw new Error(`${first}；排他写入回滚失败：${second}`, { cause })
    }
    throw cause
  }
}

export const writeJsonExclusive = (path: string, value: unknown): void => writeTextExclusive(path, prettyJson(value))
export const replaceJsonDurable = (path: string, value: unknown): void => replaceTextDurable(path, prettyJson(value))

export function createJsonIfMissing(filePath: string, value: unknown): void {
  if (pathEntryExists(filePath)) return
  mkdirSync(dirname(filePath), { recursive: true })
  try {
    writeJsonExclusive(filePath, value)
  } catch (error) {
    // Someone else may create the file between the check and the rename. It exists then, which is
    // all that was asked for.
    if (errorCode(error) !== 'EEXIST') throw error
  }
}

/** Null when the file cannot be read or parsed. */
export function readJsonOrNull(filePath: string): unknown {
  return orNull((): unknown => JSON.parse(readFileSync(filePath, 'utf8')))
}

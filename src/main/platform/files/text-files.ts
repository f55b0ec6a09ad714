import { readFileSync, renameSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { type FileContent, replaceFileDurable } from './atomic-publish.ts'
import { fileError } from './failures.ts'
import { makeFolder } from './folders.ts'
import { linkStatusIfPresent } from './paths.ts'
import { prettyJson } from './scoped-files.ts'

// No file of a canvas root is ever written under its final name: a crash leaves the old content or the new.

const isTaken = (path: string): boolean => linkStatusIfPresent(path) !== null

export function replaceTextDurable(filePath: string, content: FileContent): void {
  makeFolder(dirname(filePath))
  replaceFileDurable(filePath, content)
}

/** `beforeCommit` runs once the new file is whole, and before the last look whether its name is still free. */
export function createTextDurable(
  filePath: string,
  content: FileContent,
  beforeCommit?: (filePath: string, tempPath: string) => void,
): void {
  function assertFree(): void {
    if (isTaken(filePath)) throw new Error('画布文件已存在，拒绝覆盖。')
  }
  makeFolder(dirname(filePath))
  assertFree()
  replaceFileDurable(filePath, content, {
    beforeRename(tempPath) {
      beforeCommit?.(filePath, tempPath)
      assertFree()
    },
    // Not by a hard link: a crash must not leave a second link, which readers refuse.
    publish: renameSync,
  })
}

function discardOrExplain(tempPath: string, cause: unknown): void {
  try {
    rmSync(tempPath, { force: true })
  } catch (rollback) {
    const [first, second] = [cause, rollback].map((error) => errorMessage(error, '未知文件错误'))
    throw new Error(`${first}；排他写入回滚失败：${second}`, { cause })
  }
}

/** Creates a file in an existing folder; an existing entry fails with `EEXIST` and stays untouched. */
export function writeTextExclusive(filePath: string, text: string): void {
  replaceFileDurable(filePath, text, {
    beforeRename() {
      if (isTaken(filePath)) throw fileError('EEXIST', 'EEXIST: file already exists')
    },
    publish: renameSync,
    discard: discardOrExplain,
  })
}

export const writeJsonExclusive = (path: string, value: unknown): void => writeTextExclusive(path, prettyJson(value))
export const replaceJsonDurable = (path: string, value: unknown): void => replaceTextDurable(path, prettyJson(value))

export function createJsonIfMissing(filePath: string, value: unknown): void {
  if (isTaken(filePath)) return
  makeFolder(dirname(filePath))
  try {
    writeJsonExclusive(filePath, value)
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error
  }
}

/** Null when the file cannot be read or parsed. */
export function readJsonOrNull(filePath: string): unknown {
  return orNull((): unknown => JSON.parse(readFileSync(filePath, 'utf8')))
}

import { randomBytes } from 'node:crypto'
import { lstat, mkdir, readFile, rename } from 'node:fs/promises'
import { basename, dirname, isAbsolute, parse, relative, resolve } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { replaceFileDurableAsync, withOpenFile } from '#main/platform/files/atomic-publish.ts'
import { isInsideOrSame } from '#main/platform/files/paths.ts'
import { prettyJson, temporaryPathBeside } from '#main/platform/files/scoped-files.ts'

// The files through which an update's processes meet: each is written whole, and read within bounds.

const DEFAULT_MAX_JSON_BYTES = 262_144
const CANNOT_FLUSH_FOLDERS = ['EACCES', 'EISDIR', 'EINVAL', 'ENOTSUP', 'EPERM']

/** The root itself counts as inside. A first name that merely begins with two dots does not. */
export function resolveInside(rootPath: string, ...segments: readonly string[]): string {
  const root = resolve(rootPath)
  if (!isAbsolute(rootPath) || parse(root).root === root) throw new Error('更新事务目录无效。')
  const target = resolve(root, ...segments)
  const step = relative(root, target)
  if (step.startsWith('..') || isAbsolute(step)) throw new Error('更新事务路径越界，已拒绝访问。')
  return target
}

async function flushFolder(folder: string): Promise<void> {
  try {
    await withOpenFile(folder, 'r', (opened) => opened.sync())
  } catch (error) {
    if (!isOneOf(errorCode(error), CANNOT_FLUSH_FOLDERS)) throw error
  }
}

async function ensureFolder(folder: string): Promise<void> {
  const first = await mkdir(folder, { recursive: true })
  if (first === undefined) return
  for (let made = folder; isInsideOrSame(first, made); made = dirname(made)) await flushFolder(dirname(made))
}

/** Resolves when the content, the file's name and the folders made for it are on the disk. */
export async function atomicWriteJson(filePath: string, value: unknown): Promise<void> {
  const target = resolve(filePath)
  const folder = dirname(target)
  await ensureFolder(folder)
  const tempName = basename(temporaryPathBeside(target, randomBytes(8).toString('hex')))
  await replaceFileDurableAsync(target, prettyJson(value), {
    tempPath: resolveInside(folder, tempName),
    mode: 0o600,
    publish: rename,
    flushFolder,
  })
}

/** A missing file fails with `ENOENT`, so that callers can tell it from a damaged one. */
export async function readJsonFile(filePath: string, { maxBytes = DEFAULT_MAX_JSON_BYTES } = {}): Promise<unknown> {
  const entry = await lstat(filePath)
  if (!entry.isFile() || entry.size === 0 || entry.size > maxBytes) throw new Error('更新事务文件无效。')
  return JSON.parse(await readFile(filePath, 'utf8'))
}

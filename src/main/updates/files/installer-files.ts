import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { lstat, mkdir, realpath, rename, unlink } from 'node:fs/promises'
import { dirname, isAbsolute, relative, resolve } from 'node:path'
import type { Writable } from 'node:stream'
import { errorCode } from '#shared/kit/errors.ts'
import { isFiniteNumber, isOneOf } from '#shared/kit/values.ts'
import { within, withRetries } from '#shared/kit/waiting.ts'
import { withOpenFile } from '#main/platform/files/atomic-publish.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { digestFile } from '#main/platform/files/file-digest.ts'
import { availableBytesOf } from '#main/platform/files/free-space.ts'
import { unlessMissing } from './compaction.ts'
import { resolveInside } from './file-kit.ts'

// What may be done with an installer's file and with those that its download keeps beside it.

/** Must stay free beyond the bytes that are still to come. */
export const DOWNLOAD_DISK_SAFETY_BYTES = 16 * 1024 * 1024

const DOS_HEADER_BYTES = 64
const PE_OFFSET_POSITION = 0x3c
const PE_SIGNATURE = Buffer.from('PE\0\0')
const REMOVAL_ATTEMPTS = 4
const CLOSE_WAIT_MS = 1000

/** A refusal that no other attempt changes, unless it is said to be retryable. */
const refusal = (code: string, message: string, retryable = false) =>
  Object.assign(fileError(code, message), { retryable })
const unsafe = (message: string) => refusal('UPDATE_CACHE_PATH_UNSAFE', message)
const unsafeFile = () => unsafe('更新缓存路径不安全，已拒绝访问。')

export const partialPaths = (targetPath: string) =>
  Object.freeze({ manifestPath: `${targetPath}.partial.json`, partialPath: `${targetPath}.partial` })

async function assertReallyInside(rootPath: string, folder: string): Promise<void> {
  const step = relative(await realpath(rootPath), await realpath(folder))
  if (step.startsWith('..') || isAbsolute(step)) throw unsafe('更新缓存真实路径越界，已拒绝访问。')
}

/** The resolved path of an installer. Its folder exists then, and neither it nor what lies at its names is a link. */
export async function assertSafeTargetPath(targetPath: string, allowedRoot?: string): Promise<string> {
  if (!isAbsolute(targetPath)) throw unsafe('更新缓存路径必须是绝对路径。')
  const target = resolve(targetPath)
  const folder = dirname(target)
  await mkdir(folder, { recursive: true })
  if (!(await lstat(folder)).isDirectory()) throw unsafe('更新缓存目录不安全，已拒绝访问。')
  if (allowedRoot !== undefined) {
    resolveInside(allowedRoot, target)
    await assertReallyInside(allowedRoot, folder)
  }
  for (const path of [target, ...Object.values(partialPaths(target))]) {
    const entry = await unlessMissing(lstat(path), null)
    if (entry && !entry.isFile()) throw unsafeFile()
  }
  return target
}

export async function assertWindowsPortableExecutable(filePath: string, size: number): Promise<void> {
  const isExecutable = await withOpenFile(filePath, 'r', async (file) => {
    async function holds(position: number, length: number): Promise<Buffer | null> {
      const { bytesRead, buffer } = await file.read(Buffer.alloc(length), 0, length, position)
      return bytesRead === length ? buffer : null
    }
    const header = size >= DOS_HEADER_BYTES ? await holds(0, DOS_HEADER_BYTES) : null
    if (header?.toString('latin1', 0, 2) !== 'MZ') return false
    const offset = header.readUInt32LE(PE_OFFSET_POSITION)
    if (offset < DOS_HEADER_BYTES || offset > size - PE_SIGNATURE.length) return false
    return (await holds(offset, PE_SIGNATURE.length))?.equals(PE_SIGNATURE) === true
  })
  if (!isExecutable) throw refusal('UPDATE_INSTALLER_INVALID', '更新包不是有效的 Windows 安装程序，已拒绝安装。')
}

export const computeFileSha256 = async (filePath: string): Promise<string> => (await digestFile(filePath)).digest

async function removeEntry(path: string, allowSymlink: boolean): Promise<void> {
  const entry = await lstat(path)
  if (entry.isSymbolicLink() && !allowSymlink) throw unsafeFile()
  if (!entry.isSymbolicLink() && !entry.isFile()) throw unsafe('更新缓存不是普通文件，已拒绝访问。')
  await unlink(path)
}

/** A file in use is tried again for a moment. */
export function removeFileIfPresent(path: string, { allowSymlink = false } = {}): Promise<void> {
  return withRetries({
    attempt: () => unlessMissing(removeEntry(path, allowSymlink), undefined),
    pauseAfter(outcome, count) {
      const isBusy = outcome.status === 'rejected' && isOneOf(errorCode(outcome.reason), ['EBUSY', 'EPERM'])
      return isBusy && count < REMOVAL_ATTEMPTS ? 25 * count : undefined
    },
  })
}

/** Gives a verified file the installer's name. After a failure an older installer has its name again. */
export async function replaceVerifiedInstaller(stagedPath: string, targetPath: string): Promise<void> {
  if (dirname(stagedPath) !== dirname(targetPath)) throw unsafe('更新包缓存必须在同一目录内完成替换。')
  try {
    return await rename(stagedPath, targetPath)
  } catch (error) {
    if (!isOneOf(errorCode(error), ['EEXIST', 'EPERM'])) throw error
  }
  const asidePath = `${targetPath}.replace-${process.pid}-${randomBytes(6).toString('hex')}`
  await rename(targetPath, asidePath)
  try {
    await rename(stagedPath, targetPath)
    await removeFileIfPresent(asidePath)
  } catch (error) {
    await rename(asidePath, targetPath).catch(() => {})
    throw error
  }
}

/** Waits a moment for the file behind the stream to be closed. */
export async function closeStream(stream: Writable | undefined): Promise<void> {
  if (!stream || stream.closed) return
  const closed = once(stream, 'close')
  stream.destroy()
  await within(CLOSE_WAIT_MS, closed).catch(() => {})
}

/** Free space as the caller knows it. Without either, the file system is asked. */
export interface FreeSpaceOptions {
  readonly diskFreeBytes?: number
  readonly getDiskFreeBytes?: (folder: string) => unknown
}

async function availableDiskBytes(folder: string, options: FreeSpaceOptions): Promise<number> {
  const { diskFreeBytes, getDiskFreeBytes } = options
  if (isFiniteNumber(diskFreeBytes)) return Math.max(0, Math.floor(diskFreeBytes))
  if (getDiskFreeBytes) return Number(await getDiskFreeBytes(folder))
  try {
    return availableBytesOf(folder)
  } catch (error) {
    if (isOneOf(errorCode(error), ['ENOSYS', 'ENOTSUP'])) return Infinity
    throw error
  }
}

/** Passes when either number is unknown. */
export async function assertDiskSpace(
  folder: string,
  bytesToCome: number | undefined,
  options: FreeSpaceOptions = {},
): Promise<void> {
  if (!isFiniteNumber(bytesToCome) || bytesToCome <= 0) return
  if ((await availableDiskBytes(folder, options)) < bytesToCome + DOWNLOAD_DISK_SAFETY_BYTES) {
    throw refusal('UPDATE_DISK_SPACE_INSUFFICIENT', '磁盘空间不足，当前版本没有退出。请清理空间后重试。', true)
  }
}

import { type BigIntStats, closeSync, fsyncSync, openSync, unlinkSync, writeSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { errorMessage } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { assertOrdinaryAbsolutePath, identityFromStat, sameIdentity } from '#main/platform/files/owned-paths.ts'
import {
  descriptorStatus,
  isSingleLinkFile,
  linkStatus,
  linkStatusIfPresent,
  sameObject,
} from '#main/platform/files/paths.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { assertArtifactFileName } from './artifact-folders.ts'

/**
 * A new file under its final name, bound to the folder and the object that were created. Every use ends in `finish`
 * or, after any failure (also of `finish`), in `throw target.abandon(error)`.
 */
export interface ExactTarget {
  readonly filePath: string
  /** Open for writing; a copy that must not hold the event loop may write through it by itself. */
  readonly descriptor: number
  readonly assertFolder: () => void
  readonly write: (bytes: Uint8Array, position: number) => void
  /** Flushes, proves the file and its length, flushes the folder, closes, and answers the file's path. */
  readonly finish: (length: number) => string
  /** Removes the file if it is provably the one created here, closes, and answers the failure to throw. */
  readonly abandon: (failure: unknown) => unknown
}

interface HeldFolder {
  readonly path: string
  readonly descriptor: number
  readonly isUnchanged: () => boolean
  readonly isAtPath: () => boolean
}

function recoveryFailure(cause: unknown): Error {
  const message = `${errorMessage(cause, '画布产物写入失败。')} 半成品无法安全清理，已保留恢复证据。`
  return Object.assign(new Error(message, { cause }), { code: 'ARTIFACT_RECOVERY_REQUIRED' })
}

/** The first failure to close, if any; every descriptor is tried once. */
function closeAll(descriptors: number[]): unknown {
  let failure: unknown
  for (const descriptor of descriptors.splice(0)) {
    try {
      closeSync(descriptor)
    } catch (error) {
      failure ??= error
    }
  }
  return failure
}

function holdFolder(directory: string): HeldFolder {
  const prove = (path: string) => assertOrdinaryAbsolutePath(path, { expectDirectory: true })
  const { canonicalPath: path, stat: proven } = prove(directory)
  if (canonicalDiffers(path, directory)) throw new Error('画布产物目录身份无效。')
  const descriptor = openSync(path, 'r')
  // Not by its link count: some file systems raise that with every entry, the new file included.
  const isFolder = (stat: BigIntStats) => stat.isDirectory() && sameObject(stat, proven)
  if (!orNull(() => isFolder(descriptorStatus(descriptor)))) {
    closeSync(descriptor)
    throw new Error('画布产物目录打开时身份发生变化。')
  }
  const isAtPath = () => isFolder(prove(path).stat)
  return { path, descriptor, isAtPath, isUnchanged: () => isFolder(descriptorStatus(descriptor)) && isAtPath() }
}

/** Compared exactly, letter case included, also on Windows. */
const canonicalDiffers = (canonicalPath: string, directory: string) => canonicalPath !== resolve(directory)

function createIn(folder: HeldFolder, filePath: string): number {
  try {
    return openSync(filePath, 'wx')
  } catch (error) {
    const closing = closeAll([folder.descriptor])
    throw closing ? recoveryFailure(closing) : error
  }
}

export function createExactTarget(directory: string, fileName: string): ExactTarget {
  assertArtifactFileName(fileName)
  const folder = holdFolder(directory)
  const filePath = join(folder.path, fileName)
  const descriptor = createIn(folder, filePath)
  const open = [descriptor, folder.descriptor]
  let created: BigIntStats | undefined

  function isInPlace(held: BigIntStats): boolean {
    if (!folder.isUnchanged()) return false
    return sameIdentity(assertOrdinaryAbsolutePath(filePath, { expectFile: true }).identity, identityFromStat(held))
  }

  function removeIf(isOurs: (found: BigIntStats) => boolean): boolean {
    const found = linkStatus(filePath)
    if (!created || !isSingleLinkFile(found) || !sameObject(found, created) || !isOurs(found)) return false
    unlinkSync(filePath)
    return true
  }

  /** The removal is tried again after closing, since some systems refuse to remove an open file. */
  function giveUp(failure: unknown, remove: () => boolean): unknown {
    const removedWhileOpen = orNull(remove)
    const closing = closeAll(open)
    const removed = removedWhileOpen || orNull(remove)
    return removed && !closing ? failure : recoveryFailure(closing ?? failure)
  }

  function assertFolder(): void {
    if (!folder.isUnchanged()) throw new Error('画布产物目录身份在写入前发生变化。')
  }

  function write(bytes: Uint8Array, position: number): void {
    assertFolder()
    for (let offset = 0; offset < bytes.length;) {
      const count = writeSync(descriptor, bytes, offset, bytes.length - offset, position + offset)
      if (count === 0) throw new Error('画布产物写入不完整。')
      offset += count
    }
  }

  function finish(length: number): string {
    assertFolder()
    fsyncSync(descriptor)
    const held = descriptorStatus(descriptor)
    if (held.size !== BigInt(length) || !isInPlace(held)) throw new Error('画布产物写入后身份或长度不匹配。')
    fsyncDirectory(folder.path)
    const closing = closeAll(open)
    if (closing) throw closing
    return filePath
  }

  try {
    created = descriptorStatus(descriptor)
    if (!isInPlace(created)) throw new Error('画布产物目标身份在创建时发生变化。')
  } catch (error) {
    throw giveUp(error, () => !linkStatusIfPresent(filePath) || removeIf((found) => found.size === 0n))
  }
  const abandon = (failure: unknown) => giveUp(failure, () => removeIf(folder.isAtPath))
  return Object.freeze({ filePath, descriptor, assertFolder, write, finish, abandon })
}

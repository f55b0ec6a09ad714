import { type BigIntStats, realpathSync } from 'node:fs'
import { resolve } from 'node:path'
import { comparablePath, linkStatus } from '#main/platform/files/paths.ts'

export const PROJECT_FOLDER_IDENTITY_VERSION = 'fs-v1'

export interface VerifiedProjectRoot {
  readonly canonicalPath: string
  /** Device and inode: it survives a rename. */
  readonly identityFingerprint: string
  /** Holds the path too: a renamed folder has another key. */
  readonly identityKey: string
}

export interface ProjectFolderIdentity extends VerifiedProjectRoot {
  /** The path's own last component is a link or junction. */
  readonly rootIsLink: boolean
}

export const fingerprintOf = ({ dev, ino }: BigIntStats): string => `${dev}:${ino}`

export function identityKeyForPath(folderPath: string): ProjectFolderIdentity {
  const resolved = resolve(folderPath)
  const entry = linkStatus(resolved)
  if (!entry.isDirectory() && !entry.isSymbolicLink()) throw new Error('所选路径不是可用文件夹。')
  const canonicalPath = realpathSync.native(resolved)
  const folder = linkStatus(canonicalPath)
  if (!folder.isDirectory()) throw new Error('所选路径不是稳定的普通文件夹。')
  const identityFingerprint = fingerprintOf(folder)
  const identityKey = `${PROJECT_FOLDER_IDENTITY_VERSION}:${comparablePath(canonicalPath)}:${identityFingerprint}`
  return { canonicalPath, identityFingerprint, identityKey, rootIsLink: entry.isSymbolicLink() }
}

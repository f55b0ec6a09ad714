import { realpathSync } from 'node:fs'
import { resolve } from 'node:path'
import {
  openStableOrdinaryFile,
  type StableFileHandle,
  type StableOpenOptions,
} from '#main/platform/files/owned-files.ts'
import { identityFromStat, sameIdentity, type FileIdentity } from '#main/platform/files/owned-paths.ts'
import { isSingleLinkFile, linkStatus, samePath } from '#main/platform/files/paths.ts'
import { isAbsolutePath } from './open-paths.ts'

const REFUSALS = {
  IMPORT_SOURCE_PATH_INVALID: '素材选择路径无效。',
  IMPORT_SOURCE_NOT_ORDINARY: '所选素材必须是普通文件，请选择原文件。',
  IMPORT_SOURCE_CHANGED: '素材来源在读取时发生变化，请重新选择。',
}

/** The message goes to the user as it is, so the code stays out of it. */
const refusal = (code: keyof typeof REFUSALS): Error => Object.assign(new Error(REFUSALS[code]), { code })

/**
 * Opens a file that the user picked or dropped. Folders above it may be links, the file itself may not. The caller
 * closes the handle, and never opens the user's path again.
 */
export function openStableImportedSource(path: unknown, options?: StableOpenOptions): StableFileHandle {
  if (!isAbsolutePath(path)) throw refusal('IMPORT_SOURCE_PATH_INVALID')
  const selected = resolve(path)
  const before = examine(selected)
  const handle = openStableOrdinaryFile(before.canonicalPath, options)
  try {
    const after = examine(selected)
    const unchanged =
      samePath(before.canonicalPath, after.canonicalPath) &&
      sameIdentity(before.identity, handle.identity) &&
      sameIdentity(after.identity, handle.identity)
    if (!unchanged) throw refusal('IMPORT_SOURCE_CHANGED')
    handle.verify()
    return handle
  } catch (error) {
    handle.close()
    throw error
  }
}

function examine(selected: string): { identity: FileIdentity; canonicalPath: string } {
  const status = linkStatus(selected)
  if (!isSingleLinkFile(status)) throw refusal('IMPORT_SOURCE_NOT_ORDINARY')
  return { identity: identityFromStat(status), canonicalPath: realpathSync.native(selected) }
}

import { type BigIntStats, mkdirSync, renameSync, unlinkSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'
import { replaceFileDurable } from '#main/platform/files/atomic-publish.ts'
import { assertOrdinaryAbsolutePath } from '#main/platform/files/owned-paths.ts'
import { linkStatusIfPresent, sameObject } from '#main/platform/files/paths.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { demand } from '../answers.ts'

export type PathProbe = { readonly state: 'present'; readonly stat: BigIntStats } | { readonly state: 'absent' }

/** "absent" means that nothing exists at the path; every other failure is thrown. */
export function probePathStrict(path: string): PathProbe {
  const stat = linkStatusIfPresent(path)
  return stat ? { state: 'present', stat } : { state: 'absent' }
}

export const isPresent = (path: string): boolean => probePathStrict(path).state === 'present'

/** What begins with a full stop is a write that was cut off, or another program's: it says nothing about our work. */
export const isOwnName = (name: string): boolean => !name.startsWith('.')

/** The rename is tried once, on every platform. */
export function writeJsonDurable(filePath: string, value: unknown): string {
  const folder = dirname(filePath)
  const tempPath = join(folder, `.${basename(filePath)}.${process.pid}.${Date.now()}.tmp`)
  mkdirSync(folder, { recursive: true })
  replaceFileDurable(filePath, prettyJson(value), { tempPath, publish: renameSync })
  return filePath
}

/** False when the file was already gone. */
export function removeExactFile(filePath: string): boolean {
  const prove = () => ({
    folder: assertOrdinaryAbsolutePath(dirname(filePath), { expectDirectory: true }).stat,
    file: assertOrdinaryAbsolutePath(filePath, { expectFile: true }).stat,
  })
  try {
    const [first, second] = [prove(), prove()]
    demand(sameObject(first.folder, second.folder) && sameObject(first.file, second.file), '恢复记录身份发生变化。')
    unlinkSync(filePath)
    fsyncDirectory(dirname(filePath))
    return true
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false
    throw error
  }
}

import { isAbsolute, join } from 'node:path'
import { codedError } from '#shared/kit/errors.ts'
import { asText } from '#shared/kit/values.ts'
import { storageIdentityOf } from '../identity/snapshot.ts'
import type { StorageIdentity } from '../types.ts'
import { assertOrdinaryAbsolutePath, ensureOrdinaryOwnedDirectory } from '#main/platform/files/owned-paths.ts'
import { isSingleName } from '#main/platform/files/paths.ts'
import { METADATA_FOLDER } from '../../projects/layout.ts'

export const STAGING_FOLDER = 'generation-staging'
export const JOURNAL_FILE = 'generation-pending.json'
export const ARTIFACTS_PREFIX = `${METADATA_FOLDER}/artifacts/`

export interface StagingRequest {
  /** The root of a project or of a personal canvas. */
  readonly projectFolderPath?: string
  /** When given, every step proves that the root is still this very folder. */
  readonly expectedStorageIdentity?: string
}

export function readStorageIdentity(rootPath: string): StorageIdentity {
  return storageIdentityOf(assertOrdinaryAbsolutePath(rootPath, { expectDirectory: true }).identity)
}

export function projectRoot({ projectFolderPath, expectedStorageIdentity }: StagingRequest): string {
  const root = asText(projectFolderPath)
  if (!isAbsolute(root)) throw new Error('正式生成缺少主进程画布根授权。')
  if (expectedStorageIdentity && readStorageIdentity(root) !== expectedStorageIdentity) {
    throw codedError('GENERATION_FILE_ROOT_CHANGED')
  }
  return root
}

export const stagingFolderPath = (rootPath: string): string => join(rootPath, METADATA_FOLDER, STAGING_FOLDER)

/** Creates the folder when it is missing. */
export const stagingDirectory = (request: StagingRequest): string =>
  ensureOrdinaryOwnedDirectory(projectRoot(request), [METADATA_FOLDER, STAGING_FOLDER])

export function stagingFilePath(request: StagingRequest, stagingFileName: string): string {
  if (!isSingleName(stagingFileName)) throw new Error('生成图片文件身份不合法，拒绝操作。')
  return join(stagingDirectory(request), stagingFileName)
}

export const journalFilePath = (request: StagingRequest): string =>
  join(stagingFolderPath(projectRoot(request)), JOURNAL_FILE)

/** Only a whole segment climbs: a model's name, and so a file's, may hold two dots. */
export const isPromotedPath = (relativePath: string): boolean =>
  relativePath.startsWith(ARTIFACTS_PREFIX) && !relativePath.split('/').includes('..')

/** The absolute path of a promoted file. */
export function artifactRelativePath(request: StagingRequest, promotedRelativePath: string): string {
  const relativePath = promotedRelativePath.replaceAll('\\', '/')
  if (!isPromotedPath(relativePath)) throw new Error('生成图片晋级路径超出受控产物目录，拒绝删除。')
  return join(projectRoot(request), relativePath)
}

import { lstat, open, readFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { matches } from '#shared/kit/records.ts'
import { SHA256_PATTERN } from '#shared/updates/installer-checks.ts'
import { digestFile } from '#main/platform/files/file-digest.ts'
import type { Installation } from '#main/platform/installation.ts'
import { resolveInside } from '../files/file-kit.ts'
import { HELPER_BUILD_FILE_NAME, HELPER_FILE_NAME } from '../protocol.ts'
import type { PrepareAppUpdateContext } from '../types.ts'
import { finalFailure } from './failures.ts'

export interface HelperPaths {
  readonly helperPath: string
  readonly buildIdentityPath: string
}

export type HelperBuildIdentity = UnknownRecord & { readonly sha256: string; readonly sizeBytes: number }

const invalid = (message: string, cause?: unknown) => finalFailure('UPDATE_HELPER_INVALID', message, cause)

export function resolveBundledHelperPaths(
  context: Pick<PrepareAppUpdateContext, 'helperSourcePath' | 'helperBuildIdentityPath'>,
  installation: Pick<Installation, 'isPackaged' | 'resourcesFolder' | 'root'>,
): HelperPaths {
  const { helperSourcePath, helperBuildIdentityPath } = context
  if (helperSourcePath && helperBuildIdentityPath) {
    return { helperPath: resolve(helperSourcePath), buildIdentityPath: resolve(helperBuildIdentityPath) }
  }
  if (helperSourcePath || helperBuildIdentityPath) throw invalid('更新接管程序测试资产不完整。')
  const folder = installation.isPackaged
    ? join(installation.resourcesFolder, 'updater')
    : join(installation.root, 'main', 'updater-helper', 'bin')
  return { helperPath: join(folder, HELPER_FILE_NAME), buildIdentityPath: join(folder, HELPER_BUILD_FILE_NAME) }
}

async function sizeOfOrdinaryFile(path: string, label: string): Promise<number> {
  const entry = await lstat(path).catch((error: unknown) => {
    throw invalid(`${label}不存在或不安全。`, error)
  })
  if (!entry.isFile()) throw invalid(`${label}不存在或不安全。`)
  return entry.size
}

async function parseIdentity(path: string): Promise<UnknownRecord> {
  try {
    return asRecord(JSON.parse(await readFile(path, 'utf8')))
  } catch (error) {
    throw invalid('更新接管程序构建身份无法读取。', error)
  }
}

export async function readHelperBuildIdentity(
  buildIdentityPath: string,
  helperPath: string,
): Promise<HelperBuildIdentity> {
  await sizeOfOrdinaryFile(buildIdentityPath, '更新接管程序构建身份')
  const sizeBytes = await sizeOfOrdinaryFile(helperPath, '更新接管程序')
  const identity = await parseIdentity(buildIdentityPath)
  const { sha256 } = identity
  const isOurs =
    identity.schemaVersion === 1 &&
    identity.fileName === HELPER_FILE_NAME &&
    identity.architecture === 'x64' &&
    identity.signingStatus === 'unsigned' &&
    identity.sizeBytes === sizeBytes
  if (!isOurs || !matches(sha256, SHA256_PATTERN)) throw invalid('更新接管程序构建身份不匹配。')
  return Object.freeze({ ...identity, sha256: sha256.toLowerCase(), sizeBytes })
}

/**
 * The copy must survive a loss of power: after one, the system starts it to finish the update. It is flushed before it is
 * closed, because a virus scanner may then hold a new program for a while.
 */
async function copyNew(source: string, target: string, mode: number): Promise<void> {
  const copy = await open(target, 'wx', mode)
  try {
    await digestFile(source, (piece) => copy.writeFile(piece))
    await copy.sync()
  } finally {
    await copy.close()
  }
}

export async function copyVerifiedHelper(
  source: HelperPaths,
  attemptFolder: string,
): Promise<HelperPaths & { readonly identity: HelperBuildIdentity }> {
  const identity = await readHelperBuildIdentity(source.buildIdentityPath, source.helperPath)
  if ((await digestFile(source.helperPath)).digest !== identity.sha256) throw invalid('更新接管程序校验失败。')

  const helperPath = resolveInside(attemptFolder, HELPER_FILE_NAME)
  const buildIdentityPath = resolveInside(attemptFolder, HELPER_BUILD_FILE_NAME)
  await copyNew(source.helperPath, helperPath, 0o700)
  await copyNew(source.buildIdentityPath, buildIdentityPath, 0o600)

  const size = await sizeOfOrdinaryFile(helperPath, '更新接管程序副本')
  if (size !== identity.sizeBytes || (await digestFile(helperPath)).digest !== identity.sha256) {
    throw invalid('更新接管程序复制后校验失败。')
  }
  return { helperPath, buildIdentityPath, identity }
}

import { closeSync, constants, copyFileSync, fsyncSync, openSync, statfsSync } from 'node:fs'
import { dirname } from 'node:path'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { assertPathInsideRoot } from '#main/platform/files/owned-paths.ts'
import { ensureScopedDirectory, fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { assertOrdinaryFilePath, stableFileIdentity } from '#main/platform/files/stable-reads.ts'
import type { CarriedFile } from './carried-files.ts'

export function assertFreeSpace(path: string, requiredBytes: number): void {
  const volume = orNull(() => statfsSync(path))
  if (!volume) throw codedError('PORTABLE_COPY_SPACE_UNKNOWN')
  if (volume.bsize * volume.bavail < requiredBytes) throw codedError('PORTABLE_COPY_SPACE_INSUFFICIENT')
}

function flushFile(path: string): void {
  const descriptor = openSync(path, 'r+')
  try {
    fsyncSync(descriptor)
  } finally {
    closeSync(descriptor)
  }
}

/** Lays each file at its package path, never over an existing one. `verifyClosureFiles` proves the bytes. */
export function copyClosureFiles(destinationRoot: string, items: readonly CarriedFile[]): void {
  for (const { packagePath, sourcePath, sourceIdentityKey, byteLength } of items) {
    const { dev, ino, size } = assertOrdinaryFilePath(sourcePath).stat
    if (`${dev}:${ino}` !== sourceIdentityKey || Number(size) !== byteLength) {
      throw codedError('PORTABLE_COPY_SOURCE_CHANGED')
    }
    const target = assertPathInsideRoot(destinationRoot, packagePath)
    ensureScopedDirectory(destinationRoot, dirname(target))
    copyFileSync(sourcePath, target, constants.COPYFILE_EXCL)
    flushFile(target)
    fsyncDirectory(dirname(target))
  }
}

export function verifyClosureFiles(root: string, items: readonly CarriedFile[]): void {
  for (const { packagePath, byteLength, sha256 } of items) {
    const found = orNull(() => stableFileIdentity(assertPathInsideRoot(root, packagePath)))
    if (found?.sha256 !== sha256 || Number(found.size) !== byteLength) {
      throw codedError('PORTABLE_COPY_COMMITTED_CLOSURE_CHANGED')
    }
  }
}

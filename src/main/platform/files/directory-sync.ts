/*
 * Flushes a folder to the disk, but only while its path still leads to the object recorded in the
 * evidence. The path is checked before the opening and after the flush, and the opened handle is
 * compared in between, so another folder put at the same path is reported and not taken for the
 * proven one.
 */
import { type BigIntStats, closeSync, fsyncSync, openSync } from 'node:fs'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { withOpenFile } from './atomic-publish.ts'
import { fileError } from './failures.ts'
import { descriptorStatus, sameObject } from './paths.ts'
import { type DirectoryEvidence, isSameDirectory } from './scoped-directories.ts'

// Folder flushes that are bound to the very folder that was proven.

const CANNOT_FLUSH_FOLDERS = ['EINVAL', 'ENOTSUP', 'EPERM', 'EISDIR']

export function assertStagedDirectory(evidence: DirectoryEvidence): void {
  if (!isSameDirectory(evidence)) throw fileError('STAGED_DIRECTORY_CHANGED')
}

function assertOpened(stat: BigIntStats, evidence: DirectoryEvidence): void {
  if (!stat.isDirectory() || !sameObject(stat, evidence.stat)) throw fileError('STAGED_DIRECTORY_CHANGED')
}

export async function syncDirectory(evidence: DirectoryEvidence): Promise<void> {
  assertStagedDirectory(evidence)
  try {
    await withOpenFile(evidence.resolved, 'r', async (folder) => {
      assertOpened(await folder.stat({ bigint: true }), evidence)
      // Waiting for the status gave other work a turn, so the path is checked once more right
      // before the flush.
      assertStagedDirectory(evidence)
      await folder.sync()
    })
  } catch (error) {
    // Some systems refuse to open or flush a folder, which is tolerated; STAGED_DIRECTORY_CHANGED
    // is not in the list and goes on to the caller.
    if (!isOneOf(errorCode(error), CANNOT_FLUSH_FOLDERS)) throw error
  }
  assertStagedDirectory(evidence)
}

export function syncDirectorySync(evidence: DirectoryEvidence): void {
  assertStagedDirectory(evidence)
  let descriptor: number | undefined
  try {
    descriptor = openSync(evidence.resolved, 'r')
    assertOpened(descriptorStatus(descriptor), evidence)
    fsyncSync(descriptor)
  } catch (error) {
    if (!isOneOf(errorCode(error), CANNOT_FLUSH_FOLDERS)) throw error
  } finally {
    if (descriptor !== undefined) closeSync(descriptor)
  }
  assertStagedDirectory(evidence)
}

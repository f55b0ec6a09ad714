/*
 * Writes a single staged file and proves that it arrived whole. Creating a writer opens the file;
 * the caller then passes chunks to `write` in order and ends with `finish`. The steps share the
 * evidence taken at opening, so the path must still lead to the same object in the same folders
 * when the file is complete.
 */
import { createHash } from 'node:crypto'
import { closeSync, fsyncSync, openSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileError } from '#main/platform/files/failures.ts'
import { descriptorStatus, isSingleLinkFile, sameObject } from '#main/platform/files/paths.ts'
import {
  assertSameDirectories,
  directoryEvidence,
  ensureScopedDirectory,
  fsyncDirectory,
} from '#main/platform/files/scoped-directories.ts'
import {
  assertOrdinaryFilePath,
  type ContentFileIdentity,
  stableFileIdentity,
} from '#main/platform/files/stable-reads.ts'
import { validatePortablePath } from '../../references/portable-paths.ts'
import { writeAll } from '../../references/promised-file.ts'

export interface StagedEntry {
  /** Decimal. */
  readonly byteLength: string
  readonly sha256: string
}

/** Writes one new file below `root`, chunk by chunk, and reads it back. Whoever gives up calls `close`. */
export function createEntryWriter(root: string, relativePath: string, entry: StagedEntry) {
  const scope = directoryEvidence(root)
  const targetPath = join(scope.resolved, validatePortablePath(relativePath))
  const parent = ensureScopedDirectory(scope.resolved, dirname(targetPath))
  // `wx` fails if the path already exists, so nothing that lies there is overwritten.
  const descriptor = openSync(targetPath, 'wx')
  const opened = descriptorStatus(descriptor)
  const hash = createHash('sha256')
  let byteCount = 0
  let isOpen = true

  function close(): void {
    // A second call does nothing. Closing the same descriptor number again could hit another file
    // that has received it since.
    if (isOpen) closeSync(descriptor)
    isOpen = false
  }
  function assertPlace(): void {
    assertSameDirectories(scope, parent)
    const held = descriptorStatus(descriptor)
    const isSame = sameObject(assertOrdinaryFilePath(targetPath).stat, opened) && sameObject(held, opened)
    if (!isSame || !isSingleLinkFile(held)) throw fileError('PORTABLE_TARGET_CHANGED')
  }

  return Object.freeze({
    targetPath,
    close,
    write(chunk: Uint8Array): void {
      writeAll(descriptor, chunk)
      hash.update(chunk)
      byteCount += chunk.length
    },
    finish(): ContentFileIdentity {
      assertPlace()
      fsyncSync(descriptor)
      close()
      const found = stableFileIdentity(targetPath)
      // Length and hash are compared twice: the running count and hash cover the bytes passed in,
      // `found` covers those read back from disk.
      const isWhole =
        `${found.dev}:${found.ino}` === `${opened.dev}:${opened.ino}` &&
        found.size === entry.byteLength &&
        String(byteCount) === entry.byteLength &&
        found.sha256 === entry.sha256 &&
        hash.digest('hex') === entry.sha256
      if (!isWhole) throw fileError('PORTABLE_STAGING_VERIFY_FAILED')
      assertSameDirectories(scope, parent)
      // Syncing the file does not secure its name in the folder; that takes a sync of the folder
      // itself.
      fsyncDirectory(parent.resolved)
      return found
    },
  })
}

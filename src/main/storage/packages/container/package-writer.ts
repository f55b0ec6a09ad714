/*
 * Writes a package into a new temporary file: a fixed-size header, the canonical manifest JSON,
 * then a prefix and the content for each manifest entry, in manifest order. `writePackageFile`
 * remembers the identity of the folder and of the opened file, and compares both with what the
 * path leads to before it calls the output complete. The same comparison decides whether a failed
 * output may be deleted.
 */
import { type BigIntStats, closeSync, fsyncSync, openSync, unlinkSync } from 'node:fs'
import { dirname } from 'node:path'
import { fileError, ignoringFailure } from '#main/platform/files/failures.ts'
import { descriptorStatus, sameObject } from '#main/platform/files/paths.ts'
import { assertOrdinaryFilePath, STREAM_CHUNK_BYTES } from '#main/platform/files/stable-reads.ts'
import { streamPromisedFile, writeAll } from '../../references/promised-file.ts'
import { canonicalJson, type PortableFrameSource, type PortablePackageManifest } from './manifest.ts'
import { assertOrdinaryDirectoryPath, type OrdinaryFolder } from './ordinary-folder.ts'
import { FRAME_PREFIX_BYTES, HEADER_BYTES, MAGIC } from './package-size.ts'

export type OnBytes = (count: number) => void

function assertWriterPathIdentity(filePath: string, opened: BigIntStats, parent: OrdinaryFolder): void {
  const isSame =
    sameObject(assertOrdinaryDirectoryPath(parent.resolved).stat, parent.stat) &&
    sameObject(assertOrdinaryFilePath(filePath).stat, opened)
  if (!isSame) throw fileError('PORTABLE_TARGET_IDENTITY_CHANGED')
}

/** A file that took the place of the output is somebody else's. */
function removeOwnedFailedOutput(filePath: string, opened: BigIntStats, parent: OrdinaryFolder): void {
  // The comparison throws before the unlink when the path leads elsewhere. Swallowing that keeps
  // the first error as the one the caller sees.
  ignoringFailure(() => {
    assertWriterPathIdentity(filePath, opened, parent)
    unlinkSync(filePath)
  })
}

function headerOf(manifest: PortablePackageManifest, manifestBytes: number): Buffer {
  const header = Buffer.alloc(HEADER_BYTES)
  header.write(MAGIC, 'latin1')
  header.writeUInt16LE(1, 16)
  header[18] = manifest.kind === 'canvas' ? 1 : 2
  header.writeUInt32LE(manifestBytes, 20)
  return header
}

function writeFrames(
  descriptor: number,
  manifest: PortablePackageManifest,
  frames: readonly PortableFrameSource[],
  onBytes?: OnBytes,
): void {
  const buffer = Buffer.allocUnsafe(STREAM_CHUNK_BYTES)
  // Sources are keyed by their NFC path but looked up by `entry.path` as it stands, so manifest
  // paths have to be NFC already. Of two sources with one path the later wins.
  const sources = new Map(frames.map((frame) => [frame.path.normalize('NFC'), frame]))
  function writeContent(bytes: Uint8Array): void {
    writeAll(descriptor, bytes)
    // Content alone is counted; header, manifest and prefixes are not.
    onBytes?.(bytes.length)
  }
  for (const [index, entry] of manifest.entries.entries()) {
    const prefix = Buffer.alloc(FRAME_PREFIX_BYTES)
    prefix.writeUInt32LE(index, 0)
    prefix.writeBigUInt64LE(BigInt(entry.byteLength), 4)
    writeAll(descriptor, prefix)
    const source = sources.get(entry.path)
    if (!source) throw fileError('PORTABLE_ENTRY_INVALID')
    if ('bytes' in source) writeContent(source.bytes)
    else streamPromisedFile(source, buffer, writeContent)
  }
}

/** `tempPath` is new and lies beside the final target. Whatever fails, nothing of the package is left there. */
export function writePackageFile(
  tempPath: string,
  manifest: PortablePackageManifest,
  frames: readonly PortableFrameSource[],
  onBytes?: OnBytes,
): void {
  const parent = assertOrdinaryDirectoryPath(dirname(tempPath))
  // `wx` fails on an existing file, and does so before the `try`, so a file that already stood
  // there is not deleted.
  const descriptor = openSync(tempPath, 'wx')
  const opened = descriptorStatus(descriptor)
  let isComplete = false
  try {
    const manifestBytes = Buffer.from(canonicalJson(manifest))
    writeAll(descriptor, headerOf(manifest, manifestBytes.length))
    writeAll(descriptor, manifestBytes)
    writeFrames(descriptor, manifest, frames, onBytes)
    fsyncSync(descriptor)
    assertWriterPathIdentity(tempPath, opened, parent)
    isComplete = true
  } finally {
    closeSync(descriptor)
    if (!isComplete) removeOwnedFailedOutput(tempPath, opened, parent)
  }
}

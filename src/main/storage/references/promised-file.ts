/*
 * Copies bytes between descriptors and buffers without relying on a single call to do the whole
 * job. Reading ties the open descriptor to a promise made earlier (identity, size and hash) and
 * hands the content on chunk by chunk. The last checks come after the last chunk, so a consumer
 * must treat what it received as provisional until the call returns.
 */
import { createHash } from 'node:crypto'
import { closeSync, openSync, readSync, writeSync } from 'node:fs'
import { fileError } from '#main/platform/files/failures.ts'
import { descriptorStatus, isSingleLinkFile, sameObject } from '#main/platform/files/paths.ts'
import { assertOrdinaryFilePath } from '#main/platform/files/stable-reads.ts'

export interface PromisedFile {
  readonly sourcePath: string
  /** Device and inode. */
  readonly sourceIdentityKey: string
  readonly byteLength: number | string
  readonly sha256: string
}

interface StreamCodes {
  readonly identity: string
  readonly truncated: string
  readonly content: string
}

const CHANGED = 'PORTABLE_SOURCE_CHANGED'

export function writeAll(descriptor: number, bytes: Uint8Array): void {
  for (let offset = 0; offset < bytes.length;) {
    const left = bytes.length - offset
    // writeSync may take fewer bytes than offered, so the loop goes on from where it stopped. A
    // count of zero would otherwise loop forever.
    const count = writeSync(descriptor, bytes, offset, left)
    if (!Number.isInteger(count) || count <= 0 || count > left) throw fileError('PORTABLE_WRITE_INCOMPLETE')
    offset += count
  }
}

/** Streams a file, proving that it is the one that was promised and that it does not change meanwhile. */
export function streamPromisedFile(
  { sourcePath, sourceIdentityKey, byteLength, sha256 }: PromisedFile,
  buffer: Buffer,
  onChunk: (chunk: Buffer) => void,
  codes: StreamCodes = { identity: CHANGED, truncated: CHANGED, content: CHANGED },
): void {
  const { resolved, stat } = assertOrdinaryFilePath(sourcePath)
  const descriptor = openSync(resolved, 'r')
  try {
    const opened = descriptorStatus(descriptor)
    // Checked on the descriptor, not the path, so a file swapped in between the check and the
    // opening is noticed. Sizes are compared as text because the promise may hold a number or a
    // string.
    const isPromised =
      isSingleLinkFile(opened) &&
      sameObject(opened, stat) &&
      `${opened.dev}:${opened.ino}` === sourceIdentityKey &&
      String(opened.size) === String(byteLength)
    if (!isPromised) throw fileError(codes.identity)
    const hash = createHash('sha256')
    const length = Number(opened.size)
    for (let position = 0; position < length;) {
      const count = readSync(descriptor, buffer, 0, Math.min(buffer.length, length - position), position)
      if (count === 0) throw fileError(codes.truncated)
      // A view of the shared buffer, which the next read overwrites: onChunk must use or copy it
      // before it returns.
      const chunk = buffer.subarray(0, count)
      hash.update(chunk)
      onChunk(chunk)
      position += count
    }
    const held = descriptorStatus(descriptor)
    const isUnchanged = held.size === opened.size && held.mtimeNs === opened.mtimeNs && held.nlink === 1n
    if (!isUnchanged) throw fileError(codes.identity)
    if (hash.digest('hex') !== sha256) throw fileError(codes.content)
  } finally {
    closeSync(descriptor)
  }
}

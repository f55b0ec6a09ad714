/*
 * Reads the bytes of the chosen video, from a remote address or from a file inside the root, and
 * answers them with their SHA-256. The format is judged by the bytes, and the hash must agree with
 * the selection when that names one.
 */
import { readFile } from 'node:fs'
import { resolve } from 'node:path'
import { promisify } from 'node:util'
import type { OriginalVideoSelection } from '#shared/canvas/derived/media-source.ts'
import { MEDIA_LIMITS } from '#shared/media/decoding/limits.ts'
import { orNull } from '#shared/kit/records.ts'
import { sha256InTurns } from '#main/platform/files/large-bytes.ts'
import { openStableOwnedFile } from '#main/platform/files/owned-files.ts'
import { isMp4 } from './capture-view.ts'
import { fail } from '../records/video-frames/failures.ts'

export type ReadRemoteMedia = (address: string, signal: AbortSignal) => Promise<Uint8Array>

export interface SourceOrder {
  readonly rootPath: string
  readonly selection: OriginalVideoSelection
  readonly signal: AbortSignal
  readonly readRemoteMedia?: ReadRemoteMedia
}

const readDescriptor = promisify(readFile)

async function readOwnedVideo(rootPath: string, path: string): Promise<Buffer> {
  // A relative path is taken from the root, while an absolute one stays as it is. Failure to open
  // it counts as a changed source.
  const file = orNull(() => openStableOwnedFile(rootPath, resolve(rootPath, path))) ?? fail('SOURCE_CHANGED')
  try {
    // Checked before the read, so an oversized file is not loaded into memory.
    if (file.size > MEDIA_LIMITS.maxBytes) fail('INPUT_LIMIT')
    const bytes = await readDescriptor(file.descriptor)
    // The check follows the read, so a file that changed during it is refused although its bytes
    // were already loaded.
    return orNull(file.verify) ? bytes : fail('SOURCE_CHANGED')
  } finally {
    // Closes the descriptor after success, refusal and read failure alike.
    file.close()
  }
}

/** Runs without the root's gate, since a long read would hold up saves: the open file stands for itself. */
export async function readOriginalVideo({ rootPath, selection, signal, readRemoteMedia }: SourceOrder) {
  const { path, expectedSha256 } = selection
  const bytes = /^https?:/i.test(path)
    ? await (readRemoteMedia ?? fail('SOURCE_UNAVAILABLE'))(path, signal)
    : await readOwnedVideo(rootPath, path)
  if (!isMp4(bytes)) fail('SOURCE_TYPE')
  const sha256 = await sha256InTurns(bytes)
  return expectedSha256 === '' || expectedSha256 === sha256 ? { bytes, sha256 } : fail('SOURCE_CHANGED')
}

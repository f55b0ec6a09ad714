/*
 * Supplies the steps that the image and media downloads share: expiry, cache folder, temporary
 * file and verified fetch. A caller resolves the folder, creates the file in it, passes the open
 * handle to the fetch and must call `remove` at the end. The bytes go to disk as they arrive, and
 * the buffer handed back is the one read from the disk, not the one received.
 */
import { createHash, randomUUID } from 'node:crypto'
import { type FileHandle, open, realpath, rm, stat } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { codedError } from '#shared/kit/errors.ts'
import { sha256InTurns } from '#main/platform/files/large-bytes.ts'
import { requestBytes } from '#main/platform/http/guarded-request.ts'

/** The prefix of a download's codes. */
type Family = 'GENERATION_RUN' | 'IMAGE_RUN'

export interface SignedAsset {
  readonly id: string
  readonly mimeType: string
  readonly sizeBytes: number
  readonly sha256: string
  readonly url: string
  readonly expiresAt: string
}

export interface DownloadOptions {
  /** The signed address must lie on it. */
  readonly apiOrigin: string
  /** An existing folder of the caller's, for the temporary file. */
  readonly cacheDirectory: string
  readonly signal?: AbortSignal
  readonly allowLoopback?: boolean
  readonly now?: () => number
}

export interface TemporaryFile {
  readonly handle: FileHandle
  readonly remove: () => Promise<void>
}

export function assertUnexpired(family: Family, { expiresAt }: SignedAsset, { now = Date.now }: DownloadOptions): void {
  // Written as a negated comparison so that an unreadable date is refused too: `Date.parse` gives
  // NaN, and NaN is greater than nothing. An asset that expires at this very millisecond counts as
  // expired.
  if (!(Date.parse(expiresAt) > now())) throw codedError(`${family}_ASSET_EXPIRED`)
}

export async function realCacheFolder(family: Family, cacheDirectory: string): Promise<string> {
  // A relative path is refused without touching the disk. For a missing folder `realpath` rejects
  // with its own error, not with the family's code.
  const folder = isAbsolute(cacheDirectory) ? await realpath(cacheDirectory) : null
  if (folder === null || !(await stat(folder)).isDirectory()) throw codedError(`${family}_CACHE_OWNER`)
  return folder
}

export async function createTemporaryFile(folder: string, prefix: string): Promise<TemporaryFile> {
  const path = join(folder, `${prefix}${randomUUID()}.tmp`)
  // The `x` flag fails if the path already exists, so no other file is overwritten; `+` allows the
  // later read through the same handle. Mode 0o600 limits access to the owner.
  const handle = await open(path, 'wx+', 0o600)
  // A virus scanner may hold a new file for a moment, and a failed removal costs the result. Only a recursive
  // removal is retried.
  const unlink = () => rm(path, { force: true, recursive: true, maxRetries: 5, retryDelay: 50 })
  // The handle is closed first, and the removal still runs if closing fails.
  return { handle, remove: () => handle.close().finally(unlink) }
}

async function writeAll(file: FileHandle, chunk: Buffer, position: number): Promise<void> {
  for (let done = 0; done < chunk.length;) {
    // A write may take only part of the chunk. If 6 of 10 bytes are written at position 100, the
    // next round writes the other 4 at 106. Explicit positions leave the handle's own position at
    // 0, where `readFile` later starts.
    const { bytesWritten } = await file.write(chunk, done, chunk.length - done, position + done)
    // Without this, a write that keeps accepting nothing would loop forever.
    if (bytesWritten === 0) throw new Error('The write made no progress.')
    done += bytesWritten
  }
}

/** The asset's bytes, proved as they arrive and again as they come back from the disk. */
export async function fetchVerified(family: Family, asset: SignedAsset, file: FileHandle, signal: AbortSignal) {
  const { url, mimeType, sizeBytes, sha256 } = asset
  const hash = createHash('sha256')
  let written = 0
  // Asking for the `identity` encoding keeps the body comparable with the announced size and
  // digest, which are those of the file itself.
  const answer = await requestBytes({
    url,
    method: 'GET',
    headers: { Accept: mimeType, 'Accept-Encoding': 'identity' },
    signal,
    maxBytes: sizeBytes,
    async consume(chunk) {
      await writeAll(file, chunk, written)
      hash.update(chunk)
      written += chunk.length
    },
  })
  // Parameters and case are ignored on the answer's side: `Image/PNG; q=1` counts as `image/png`.
  const isAnnouncedType = answer.contentType.split(';')[0]?.trim().toLowerCase() === mimeType
  const isAnnouncedFile = answer.sizeBytes === sizeBytes && written === sizeBytes && hash.digest('hex') === sha256
  if (answer.status !== 200 || !isAnnouncedType || !isAnnouncedFile) throw codedError(`${family}_ASSET_BYTES`)

  await file.sync()
  const stored = await file.readFile()
  if (stored.length !== sizeBytes || (await sha256InTurns(stored)) !== sha256) throw codedError(`${family}_ASSET_BYTES`)
  return stored
}

/*
 * Checks the files that a generation result names: each one checked must open under the given
 * root, hold at least one byte and match the size and SHA-256 that the result states for it.
 * Assets are taken one after another, the first mismatch ends the work, and an error on the way
 * counts as a mismatch.
 */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { asList, asRecord, isOneOf } from '#shared/kit/values.ts'
import { openStableOwnedFile } from '#main/platform/files/owned-files.ts'

const MAX_ASSET_BYTES = 2_147_483_648
const MAX_THUMBNAIL_BYTES = 33_554_432

async function isOwnFile(
  rootPath: string,
  path: unknown,
  maxBytes: number,
  { sizeBytes, contentSha256 }: { readonly sizeBytes?: unknown; readonly contentSha256?: unknown } = {},
): Promise<boolean> {
  if (typeof path !== 'string' || path === '') return false
  const file = openStableOwnedFile(rootPath, path, { maxBytes })
  try {
    const size = Number(file.size)
    // An empty file fails even where the result states no size, as with thumbnails.
    if (size === 0 || (sizeBytes !== undefined && sizeBytes !== size)) return false
    if (contentSha256 !== undefined) {
      // Node ignores the path when a descriptor is given, hence the empty string.
      const hash = createHash('sha256')
      // The open file is what counts, and it is closed here.
      const pieces = createReadStream('', { fd: file.descriptor, autoClose: false, start: 0 })
      for await (const piece of pieces) hash.update(piece as Buffer)
      if (hash.digest('hex') !== contentSha256) return false
    }
    return file.verify()
  } finally {
    file.close()
  }
}

/** Whether every file of a result lies in the canvas's own folder, whole and unchanged. */
export async function verifyAssistantGenerationAssetsV2(rootPath: string, result: unknown): Promise<boolean> {
  try {
    for (const asset of asList(asRecord(result).assets).map(asRecord)) {
      if (!isOneOf(asset.type, ['image', 'video', 'audio'])) continue
      if (!(await isOwnFile(rootPath, asset.path, MAX_ASSET_BYTES, asset))) return false
      const { thumbnailPath } = asset
      if (thumbnailPath && !(await isOwnFile(rootPath, thumbnailPath, MAX_THUMBNAIL_BYTES))) return false
    }
    return true
  } catch {
    return false
  }
}

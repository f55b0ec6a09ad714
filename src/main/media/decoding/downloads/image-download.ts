/*
 * Downloads one announced image and releases it only once its bytes and its decoded size match the
 * announcement. The factory closes over a decoder and returns a function that checks a copy of the
 * asset, resolves the cache folder, then fetches and decodes under a time limit. The temporary
 * file lives only within that last stage, whose failures leave with `IMAGE_RUN_` codes.
 */
import type { PixelSize } from '#shared/media/decoding/jobs.ts'
import { IMAGE_LIMITS } from '#shared/media/decoding/limits.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { exactRecord, hex64, safeInteger } from '#shared/kit/records.ts'
import { withTimeLimit } from '#shared/kit/waiting.ts'
import { guard } from '#main/platform/http/guarded-request.ts'
import { failing } from '../failures.ts'
import { type DecodeImage, isDecodableImageType } from '../images/decode-image.ts'
import { checkSides, isSameSize } from '../images/image-header.ts'
import { signedAssetUrl } from '../signed-asset-url.ts'
import {
  assertUnexpired,
  createTemporaryFile,
  type DownloadOptions,
  fetchVerified,
  realCacheFolder,
  type SignedAsset,
} from './verified-fetch.ts'

const FAMILY = 'IMAGE_RUN'
const ASSET_KEYS = ['id', 'kind', 'mimeType', 'sizeBytes', 'width', 'height', 'sha256', 'url', 'expiresAt']
const DEFAULT_TIMEOUT_MS = 30_000
const MAX_TIMEOUT_MS = 360_000
const STORAGE_CODES = ['ENOSPC', 'EACCES', 'EPERM', 'EROFS', 'EIO', 'EBUSY']

export interface ImageRunAsset extends SignedAsset, PixelSize {
  readonly kind: string
}

export interface ImageDownloadOptions extends DownloadOptions {
  readonly timeoutMs?: number
}

export interface DownloadedImage extends PixelSize {
  readonly buffer: Buffer
  readonly mimeType: string
  readonly sizeBytes: number
  readonly contentSha256: string
}

export type DownloadImageAsset = (asset: ImageRunAsset, options: ImageDownloadOptions) => Promise<DownloadedImage>

function checkAsset(asset: ImageRunAsset, timeoutMs: number): void {
  const fail = failing('IMAGE_RUN_CONTRACT')
  exactRecord(asset, ASSET_KEYS, fail)
  safeInteger(timeoutMs, { min: 1, max: MAX_TIMEOUT_MS }, fail)
  safeInteger(asset.sizeBytes, { min: 1, max: IMAGE_LIMITS.maxBytes }, fail)
  checkSides(asset, IMAGE_LIMITS.maxDimension)
  hex64(asset.sha256, fail)
  const isImage = asset.kind === 'image' && isDecodableImageType(asset.mimeType)
  // The sides are checked first, so the product is taken of bounded integers. A wrong kind or type
  // ends in the same code as too many pixels.
  if (asset.width * asset.height > IMAGE_LIMITS.maxPixels || !isImage) throw codedError('IMAGE_RUN_IMAGE_LIMIT')
}

function translateFailure(failure: unknown): never {
  const code = errorCode(failure) ?? ''
  // Codes of this family pass unchanged. A storage error such as ENOSPC gets a code of its own,
  // and everything else counts as unconfirmed.
  if (code.startsWith('IMAGE_RUN_')) throw failure
  throw codedError(STORAGE_CODES.includes(code) ? 'IMAGE_RUN_LOCAL_STORAGE_UNAVAILABLE' : 'IMAGE_RUN_ASSET_UNCONFIRMED')
}

export function createImageDownload(decodeImage: DecodeImage): DownloadImageAsset {
  async function fetchAndDecode(asset: ImageRunAsset, options: DownloadOptions, folder: string, signal: AbortSignal) {
    const { mimeType, sizeBytes, sha256: contentSha256 } = asset
    // Tested before the file is created, so a call that is already aborted leaves nothing to
    // remove.
    if (signal.aborted) throw codedError('IMAGE_RUN_HTTP_ABORTED')
    const file = await createTemporaryFile(folder, 'image-run-')
    try {
      const buffer = await fetchVerified(FAMILY, asset, file.handle, signal)
      const size = await guard(signal, () => decodeImage(buffer, mimeType, asset, signal))
      if (!isSameSize(size, asset)) throw codedError('IMAGE_RUN_ASSET_DIMENSIONS')
      // The fetch and the decode take time, so expiry is tested again before the result is
      // released.
      assertUnexpired(FAMILY, asset, options)
      return { buffer, mimeType, ...size, sizeBytes, contentSha256 }
    } finally {
      // A rejection inside `finally` replaces the result or the earlier error, so a failed removal
      // fails the whole call.
      await file.remove().catch(() => Promise.reject(codedError('IMAGE_RUN_ASSET_CLEANUP')))
    }
  }

  return async (announced, options) => {
    // The copy keeps a caller that changes its object during the awaits from altering values
    // already checked.
    const asset = { ...announced }
    const { timeoutMs = DEFAULT_TIMEOUT_MS } = options
    checkAsset(asset, timeoutMs)
    signedAssetUrl(asset.url, asset.id, options.apiOrigin, options)
    assertUnexpired(FAMILY, asset, options)
    // A refusal and a raw file system error, such as a missing folder, both end as this code.
    const folder = await realCacheFolder(FAMILY, options.cacheDirectory).catch(failing('IMAGE_RUN_CACHE_OWNER'))
    return withTimeLimit(timeoutMs, options.signal, (signal) =>
      fetchAndDecode(asset, options, folder, signal).catch(translateFailure),
    )
  }
}

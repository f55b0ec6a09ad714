/*
 * Checks announced audio and video and downloads one asset at a time into a verified, decoded
 * buffer. A group check covers the count, each asset's facts and the total size without any
 * request. The download repeats the checks for its asset, then fetches through a temporary file,
 * decodes, and tests expiry once more, all under one time limit and abort signal.
 */
import type { MediaDecodeFacts } from '#shared/media/decoding/jobs.ts'
import { MEDIA_LIMITS } from '#shared/media/decoding/limits.ts'
import { codedError } from '#shared/kit/errors.ts'
import { hex64, orNull } from '#shared/kit/records.ts'
import { withTimeLimit } from '#shared/kit/waiting.ts'
import { guard } from '#main/platform/http/guarded-request.ts'
import { failing } from '../failures.ts'
import { signedAssetUrl } from '../signed-asset-url.ts'
import { type AnnouncedMedia, expectedMedia } from '../views/expected-media.ts'
import type { DecodeMedia } from '../views/media-view.ts'
import {
  assertUnexpired,
  createTemporaryFile,
  type DownloadOptions,
  fetchVerified,
  realCacheFolder,
  type SignedAsset,
} from './verified-fetch.ts'

const FAMILY = 'GENERATION_RUN'
const TIME_LIMIT_MS = 120_000

export type MediaRunAsset = SignedAsset & AnnouncedMedia

export type DownloadedMediaAsset = MediaDecodeFacts & {
  readonly buffer: Buffer
  readonly mimeType: string
  readonly contentSha256: string
  readonly sizeBytes: number
}

/** There is one media decode at a time in the process and no queue: callers take turns. */
export type DownloadMediaAsset = (asset: MediaRunAsset, options: DownloadOptions) => Promise<DownloadedMediaAsset>

/** Refuses a result that could not be decoded here, before anything of it is fetched. */
export function checkGroup({ assets }: { readonly assets: readonly AnnouncedMedia[] }): void {
  if (assets.length < 1 || assets.length > MEDIA_LIMITS.maxAssets) throw codedError('GENERATION_RUN_MEDIA_LIMIT')
  for (const asset of assets) expectedMedia(asset)
  // Each size has passed `expectedMedia` by now, so the sum is of checked integers. Assets that
  // fit one by one can still exceed the group's limit together.
  const groupBytes = assets.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0)
  if (groupBytes > MEDIA_LIMITS.maxGroupBytes) throw codedError('GENERATION_RUN_MEDIA_LIMIT')
}

function checkAsset(asset: MediaRunAsset, options: DownloadOptions): void {
  // Called only for what it throws; the facts it returns are not needed here.
  expectedMedia(asset)
  hex64(asset.sha256, failing('GENERATION_RUN_DIGEST'))
  // The address check throws codes of the image family. Turning its refusal into null lets this
  // download answer with its own code instead.
  const address = orNull(() => signedAssetUrl(asset.url, asset.id, options.apiOrigin, options))
  if (address === null) throw codedError('GENERATION_RUN_ASSET_URL')
  assertUnexpired(FAMILY, asset, options)
}

export function createMediaDownload(decodeMedia: DecodeMedia): DownloadMediaAsset {
  return async (asset, options) => {
    checkAsset(asset, options)
    const folder = await realCacheFolder(FAMILY, options.cacheDirectory)
    return withTimeLimit(TIME_LIMIT_MS, options.signal, async (signal) => {
      if (signal.aborted) throw codedError('GENERATION_RUN_HTTP_ABORTED')
      const file = await createTemporaryFile(folder, 'media-run-')
      try {
        const buffer = await fetchVerified(FAMILY, asset, file.handle, signal)
        const facts = await guard(signal, () => decodeMedia(buffer, asset, signal))
        // An asset may expire while it is fetched and decoded, so passing the check at the start
        // is not enough.
        assertUnexpired(FAMILY, asset, options)
        // The decoded facts are spread first, so the fields named after them win. The announced
        // digest and size can be returned because `fetchVerified` has proved the buffer against
        // both.
        return { ...facts, buffer, mimeType: asset.mimeType, contentSha256: asset.sha256, sizeBytes: asset.sizeBytes }
      } finally {
        // Runs after success and failure alike; if the removal itself rejects, that error replaces
        // the outcome.
        await file.remove()
      }
    })
  }
}

import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { sha256 } from '#primitives'
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, finiteOr, type UnknownRecord } from '#shared/kit/values.ts'
import { writeFileDurable } from '#main/platform/files/atomic-publish.ts'
import type { MediaBytes } from '#main/media/types/mime-types.ts'
import { isWebAddress } from '../runtime-request.ts'

// A quote and the run that follows it prepare the same references: the cache spares the second upload.

const CACHE_FILE_NAME = 'runtime-asset-upload-cache.json'
const DEFAULT_UPLOAD_CACHE_MAX_AGE_MS = 1_200_000

export interface RuntimeAssetUploadCacheEntry {
  readonly filename: string
  readonly kind: string
  readonly mimeType?: string
  readonly uploadedAt: number
  readonly url: string
  readonly cloudAssetId?: string
  readonly sizeBytes?: number
}

export interface UploadCache {
  readonly findFresh: (key: string) => UnknownRecord | undefined
  readonly remember: (key: string, entry: RuntimeAssetUploadCacheEntry) => void
}

/** Changes with the account, the access token and the purpose; the token itself is never stored. */
export function uploadCacheKey(
  cloud: CloudSettings,
  purpose: string,
  kind: string,
  { bytes, mimeType }: MediaBytes,
): string {
  const ownerDigest = sha256(JSON.stringify([cloud.baseUrl, cloud.appId, cloud.accessToken, purpose]))
  return `owner-v2:${ownerDigest}:buffer:${kind}:${mimeType}:${sha256(bytes)}`
}

export function createUploadCache(userDataPath: string, environment: NodeJS.ProcessEnv): UploadCache {
  const filePath = join(userDataPath, CACHE_FILE_NAME)
  const readEntries = () =>
    asRecord(asRecord(orNull((): unknown => JSON.parse(readFileSync(filePath, 'utf8')))).entries)

  function maxAgeMs(): number {
    const configured = finiteOr(Number(environment.TESSARY_RUNTIME_ASSET_UPLOAD_CACHE_MAX_AGE_MS), 0)
    return configured > 0 ? Math.round(configured) : DEFAULT_UPLOAD_CACHE_MAX_AGE_MS
  }

  return Object.freeze<UploadCache>({
    findFresh(key) {
      const entry = asRecord(readEntries()[key])
      const uploadedAt = finiteOr(entry.uploadedAt, 0)
      const ageMs = Date.now() - uploadedAt
      // A clock that was set back would keep an entry long after its address has expired.
      return isWebAddress(entry.url) && uploadedAt > 0 && ageMs >= 0 && ageMs < maxAgeMs() ? entry : undefined
    },
    remember(key, entry) {
      mkdirSync(userDataPath, { recursive: true })
      writeFileDurable(filePath, JSON.stringify({ version: 1, entries: { ...readEntries(), [key]: entry } }, null, 2))
    },
  })
}

/*
 * Cleans stored media assets and answers small questions about them. An entry survives only if it
 * has some path or address; its type, title and MIME type are then filled in from that path where
 * missing. Lists also get position-based ids and lose repeated entries.
 */
import { preserve as preserveMediaOrigin } from '#shared/models/media-origin-wire.ts'
import { asList, isRecord, withoutAbsent } from '#shared/kit/values.ts'
import { isMediaKind } from '../nodes/node-types.ts'
import type { ArtifactContentType, AssetType, MediaAsset } from '../types.ts'
import { choice, finite, nonBlank, nonEmpty, sha256Text } from './fields.ts'
import { assetTypeOfMimeType, fileNameOfPath, mimeTypeOfPath } from './media-paths.ts'

const ASSET_TYPES = ['image', 'video', 'audio', 'text', 'document', 'file'] as const satisfies readonly AssetType[]

export function normalizeMediaAsset(stored: unknown, defaultId = 'asset'): MediaAsset | undefined {
  if (!isRecord(stored)) return undefined
  // `url` stands in for a missing `cloudUrl`, and that in turn for a missing `path`. So `{ url:
  // 'a.png' }` gets path, cloud address and title `'a.png'`.
  const cloudUrl = nonBlank(stored.cloudUrl) ?? nonBlank(stored.url)
  const path = nonBlank(stored.path) ?? cloudUrl
  if (path === undefined) return undefined
  // Derived from the path alone, so a stored `mimeType` is kept but has no say in the type.
  const impliedMimeType = mimeTypeOfPath(path)
  const asyncTaskId = nonBlank(stored.asyncTaskId)
  return withoutAbsent<MediaAsset>({
    id: nonEmpty(stored.id) ?? defaultId,
    type: choice(stored.type, ASSET_TYPES) ?? assetTypeOfMimeType(impliedMimeType) ?? 'file',
    title: nonEmpty(stored.title) ?? fileNameOfPath(path),
    path,
    cloudUrl,
    cloudMediaOriginJson: preserveMediaOrigin(stored.cloudMediaOriginJson),
    contentSha256: sha256Text(stored.contentSha256),
    asyncTaskId,
    candidateIndex: finite(stored.candidateIndex),
    mimeType: nonEmpty(stored.mimeType) ?? impliedMimeType,
    parentTaskId: nonEmpty(stored.parentTaskId) ?? asyncTaskId,
    generationAttemptId: nonEmpty(stored.generationAttemptId),
    thumbnailPath: nonEmpty(stored.thumbnailPath),
    url: nonEmpty(stored.url),
    width: finite(stored.width),
    height: finite(stored.height),
    durationMs: finite(stored.durationMs),
    semanticGroupId: nonEmpty(stored.semanticGroupId),
    semanticRole: nonEmpty(stored.semanticRole),
    sizeBytes: finite(stored.sizeBytes),
  })
}

export function normalizeMediaAssets(stored: unknown): MediaAsset[] {
  const assets: MediaAsset[] = []
  for (const [index, entry] of asList(stored).entries()) {
    const asset = normalizeMediaAsset(entry, `asset-${index + 1}`)
    // The first of two entries with equal path and id wins. Default ids follow the stored
    // position, so two entries with one path and no ids become `asset-1` and `asset-2`, and both
    // stay.
    if (asset && !assets.some((kept) => kept.path === asset.path && kept.id === asset.id)) assets.push(asset)
  }
  return assets
}

export function isMidjourneyAsset(asset: Pick<MediaAsset, 'semanticRole'>): boolean {
  return asset.semanticRole === 'mj-grid' || asset.semanticRole === 'mj-candidate'
}

/** An asset that can be told from others and has bytes somewhere. */
export function isUsableAsset(asset: unknown): boolean {
  // `cloudUrl` alone does not count here; `normalizeMediaAsset` has already copied it into `path`.
  return isRecord(asset) && Boolean(nonBlank(asset.id) && (nonBlank(asset.path) ?? nonBlank(asset.url)))
}

export function contentTypeOfAssets(
  assets: readonly Pick<MediaAsset, 'type'>[],
  fallback: ArtifactContentType = 'text',
): ArtifactContentType {
  // The set keeps each media type once, so two images give `'image'`, an image and a video give
  // `'mixed'`, and a list without media gives the fallback.
  const [first, second] = new Set(assets.map((asset) => asset.type).filter(isMediaKind))
  return second ? 'mixed' : (first ?? fallback)
}

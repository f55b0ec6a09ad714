import {
  asList,
  asRecord,
  finiteOr,
  isRecord,
  trimmedText,
  withoutAbsent,
  type UnknownRecord,
} from '#shared/kit/values.ts'
import { pathKey } from '../draft/media-paths.ts'
import { productionNodeKind, type KindedNode } from '../nodes/node-types.ts'
import type { MediaAsset } from '../types.ts'
import { equalValues } from './freeze.ts'

/** The result fields in which an asset of this file lacks these facts, each with the facts set. */
function patchAssetsOfFile(fields: UnknownRecord, filePath: string, facts: Partial<MediaAsset>) {
  const isProbedFile = (address: unknown) => trimmedText(address) !== '' && pathKey(address) === pathKey(filePath)
  const patchAsset = (asset: unknown) =>
    isRecord(asset) && [asset.path, asset.url].some(isProbedFile) ? { ...asset, ...facts } : asset
  const patchVersion = (version: unknown) =>
    isRecord(version) && version.assets ? { ...version, assets: asList(version.assets).map(patchAsset) } : version
  const patched = withoutAbsent({
    generatedAsset: patchAsset(fields.generatedAsset),
    generatedAssets: fields.generatedAssets && asList(fields.generatedAssets).map(patchAsset),
    artifactVersions: fields.artifactVersions && asList(fields.artifactVersions).map(patchVersion),
  })
  const patch: UnknownRecord = Object.fromEntries(
    Object.entries(patched).filter(([key, value]) => !equalValues(value, fields[key])),
  )
  return { changed: Object.keys(patch).length > 0, patch }
}

/** The assistant proves a delivery by comparing the assets of a run that it still owns, so those are left alone. */
export const isExcludedFromMediaPatching = ({ runOwner, runStatus }: UnknownRecord): boolean =>
  runOwner === 'assistant' && (runStatus === 'running' || runStatus === 'queued')

/** The content patch for the size that a player found in a video node's file; nothing when it is already known. */
export function patchVideoDimensions(
  node: KindedNode | null | undefined,
  filePath: string,
  width: number,
  height: number,
): UnknownRecord | null {
  const content = asRecord(node?.content)
  const size = { width: Math.round(finiteOr(width, 0)), height: Math.round(finiteOr(height, 0)) }
  if (productionNodeKind(node) !== 'video' || content.kind !== 'video' || isExcludedFromMediaPatching(content))
    return null
  if (!trimmedText(filePath) || size.width <= 0 || size.height <= 0) return null
  return patchResultAssets(content, filePath, size)
}

/** The content patch that notes facts about one file on its assets, also in a pending video; nothing when they are known. */
export function patchResultAssets(
  content: UnknownRecord,
  filePath: string,
  facts: Partial<MediaAsset>,
): UnknownRecord | null {
  const pendingArtifact = asRecord(content.pendingGeneratedArtifact)
  const own = patchAssetsOfFile(content, filePath, facts)
  const pending = patchAssetsOfFile(pendingArtifact, filePath, facts)
  if (pending.changed) return { ...own.patch, pendingGeneratedArtifact: { ...pendingArtifact, ...pending.patch } }
  return own.changed ? own.patch : null
}

/*
 * Forms text keys for media and reads the cloud origin stored with an asset. A valid content
 * digest makes an identity independent of where the picture sits; without one, the identity is
 * tied to workflow, node and paths. The origin reader accepts a record only if it is well formed
 * and agrees with the asset that carries it.
 */
import { MAX_BYTES as MAX_CLOUD_MEDIA_ORIGIN_LENGTH } from '#shared/models/media-origin-wire.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { asRecord, asText, trimmedText } from '#shared/kit/values.ts'
import { NODE_TYPES } from '../constants.ts'
import { parseJson, sha256Text } from '../draft/fields.ts'
import { lastingAddress } from '../draft/media-paths.ts'
import { isGenerationNode } from '../nodes/node-types.ts'
import type { CanvasDraftNode, MediaAsset } from '../types.ts'

// The keys by which textures, media sessions and presentation reports recognise the same picture.

export interface CloudMediaOrigin {
  readonly appId: string
  readonly taskId: string
  readonly assetId: string
  readonly sha256: string
  readonly accountDigest: string
}

/** The main process forms the identity that it expects of a delivered image in the same way. */
export function joinIdentity(parts: readonly (string | number | undefined)[]): string {
  // The length before each part keeps borders unambiguous: ['a', 'b'] gives "1:a|1:b", but
  // ['a|1:b'] gives "5:a|1:b". An absent part counts as empty, "0:", and so keeps its position.
  return parts
    .map((part) => String(part ?? ''))
    .map((part) => `${part.length}:${part}`)
    .join('|')
}

export function computePresentationSourceIdentity(source: {
  readonly asset: Partial<MediaAsset> | undefined
  readonly nodeId: string
  readonly workflowScopeKey?: string
  readonly representation?: string
}): string {
  const { asset = {}, nodeId } = source
  const representation = trimmedText(source.representation) || 'image-preview-v1'
  const digest = sha256Text(asset.contentSha256)
  // Node and scope are left out on purpose of this key: the same bytes in two nodes share one
  // identity for each representation.
  if (digest) return joinIdentity(['verified', digest, representation])
  const scope = trimmedText(source.workflowScopeKey) || 'local-workflow'
  const place = [nodeId, asset.id, asset.path, asset.thumbnailPath].map(trimmedText)
  return joinIdentity(['legacy-isolated', scope, ...place, representation])
}

const ORIGIN_ID = /^[A-Za-z0-9._:-]{1,80}$/

export function readCloudMediaOrigin(asset: Partial<MediaAsset> | undefined): CloudMediaOrigin | undefined {
  const json = asText(asset?.cloudMediaOriginJson)
  // The length is checked before parsing, so oversized text is never parsed.
  if (!asset || !json || json.length > MAX_CLOUD_MEDIA_ORIGIN_LENGTH) return undefined
  const { schema, kind, appId, taskId, assetId, sha256, accountDigest } = asRecord(parseJson(json))
  if (schema !== 'runtime-generation-media-origin-v1' || kind !== 'image') return undefined
  if (!matches(sha256, HEX64_PATTERN) || !matches(accountDigest, HEX64_PATTERN)) return undefined
  if (!matches(appId, ORIGIN_ID) || !matches(taskId, ORIGIN_ID) || !matches(assetId, ORIGIN_ID)) return undefined
  // The comparison is exact, without trimming or change of case. An origin copied from another
  // asset fails here even when it is well formed.
  if (taskId !== asset.parentTaskId || sha256 !== asset.contentSha256) return undefined
  return Object.freeze({ appId, taskId, assetId, sha256, accountDigest })
}

function mediaKey(asset: Partial<MediaAsset>): string {
  const { id, type, path, thumbnailPath, contentSha256, width, height, durationMs } = asset
  // Join writes absent fields as empty text, so the remaining ones keep their positions.
  return [id, type, path, trimmedText(thumbnailPath), sha256Text(contentSha256), width, height, durationMs, ''].join(
    '|',
  )
}

/** Changes whenever the medium that a node shows changes; empty when it shows none. */
export function buildMaterialSourceKey(node: CanvasDraftNode): string {
  if (isGenerationNode(node)) return node.data.generatedAsset ? mediaKey(node.data.generatedAsset) : ''
  if (node.type !== NODE_TYPES.material || node.data.kind === 'audio') return ''
  const { data } = node
  const path = trimmedText(data.filePath) || lastingAddress(data.objectUrl)
  const size = { width: data.imageWidth ?? data.previewWidth, height: data.imageHeight ?? data.previewHeight }
  // Without a path the key is empty. The fields after the spreads win, so the id comes from the
  // node and the size from the values chosen above.
  return path && mediaKey({ ...data, ...size, id: `${node.id}-source-asset`, type: data.kind, path })
}

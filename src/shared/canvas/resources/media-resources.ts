/*
 * Turns the media shown by nodes, together with a stored list of unchecked shape, into frozen
 * records with one entry per file path. createMediaResource builds each record from loosely typed
 * input and notes its path key in a WeakMap; the merge reads the key back from there, so only
 * records built here may reach it. The module's WeakMaps recognise objects by identity, which lets
 * a repeated merge reuse earlier results without keeping dropped objects alive.
 */
import { asList, asRecord, trimmedText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { NODE_TYPES } from '../constants.ts'
import { finite, nonEmpty, positive } from '../draft/fields.ts'
import { fileNameOfPath, isAbsolutePath, pathKey } from '../draft/media-paths.ts'
import { isGenerationNode, isMediaKind } from '../nodes/node-types.ts'
import type { CanvasDraftNode, DraftNodeOf, GenerationDraftNode, MediaResource, MediaResourceAsset } from '../types.ts'

// A canvas remembers every media file it has used, so that a file outlives the node that showed it.

// The list is merged again at every save. Frozen inputs never change, so what follows from them is worked out once.
const pathKeysOfCleanResources = new WeakMap<object, string>()
/**
 * Maps a later record to the record that already holds all it could add, so the same pair need not
 * be compared again.
 */
const coveringResources = new WeakMap<MediaResource, MediaResource>()
const resourcesByNodeData = new WeakMap<object, { readonly nodeId: string; readonly resources: FoundResources }>()

type FoundResources = readonly (MediaResource | undefined)[]

/**
 * Accepts an absolute path, or one below the artifacts folder: `.tessary/artifacts/a/b.png` leaves
 * `a` and `b.png` as the rest and passes, while `.tessary/artifacts` alone leaves nothing and
 * fails.
 */
function isResourcePath(path: string): boolean {
  if (isAbsolutePath(path)) return true
  const [first, second, ...rest] = path.split(/[\\/]/)
  return first === '.tessary' && second === 'artifacts' && rest.length > 0 && !rest.includes('..')
}

export function createMediaResource(
  sourceNodeId: unknown,
  storedAsset: unknown,
  details: { readonly [Key in 'id' | 'source' | 'createdAt' | 'prompt' | 'modelTitle']?: unknown } = {},
): MediaResource | undefined {
  const asset = asRecord(storedAsset)
  const nodeId = trimmedText(sourceNodeId)
  const path = trimmedText(asset.path)
  // Node id, path and media kind are the minimum; without any one of them the result is undefined,
  // which the merge skips.
  if (!nodeId || !isResourcePath(path) || !isMediaKind(asset.type)) return undefined
  const resource = withoutAbsent<MediaResource>({
    id: nonEmpty(details.id) ?? `canvas:${nodeId}`,
    sourceNodeId: nodeId,
    asset: withoutAbsent<MediaResourceAsset>({
      id: nonEmpty(asset.id) ?? `canvas-material:${nodeId}`,
      type: asset.type,
      path,
      title: nonEmpty(asset.title) ?? (fileNameOfPath(path) || '素材'),
      mimeType: nonEmpty(asset.mimeType),
      thumbnailPath: trimmedText(asset.thumbnailPath) || undefined,
      width: positive(asset.width),
      height: positive(asset.height),
      durationMs: positive(asset.durationMs),
      sizeBytes: positive(asset.sizeBytes),
    }),
    source: details.source === 'generated' ? 'generated' : 'imported',
    createdAt: finite(details.createdAt),
    prompt: nonEmpty(details.prompt),
    modelTitle: nonEmpty(details.modelTitle),
  })
  // Object.freeze is shallow, so the asset needs its own call. The path key noted next holds only
  // as long as the path cannot change.
  Object.freeze(resource.asset)
  pathKeysOfCleanResources.set(resource, pathKey(path))
  return Object.freeze(resource)
}

function cleanResource(value: unknown): MediaResource | undefined {
  const stored = asRecord(value)
  // Recognised by identity: a copy or a freshly loaded record is not in the map and is checked and
  // rebuilt. Passing the stored value as the details keeps its id, source, time, prompt and model
  // title.
  if (pathKeysOfCleanResources.has(stored)) return value as MediaResource
  return createMediaResource(stored.sourceNodeId, stored.asset, stored)
}

/** One entry per file, in order of first mention; a later mention only fills what the first one lacks. */
function mergeByPath(resources: FoundResources): MediaResource[] {
  const byPath = new Map<string | undefined, MediaResource>()
  for (const resource of resources) {
    if (!resource) continue
    const key = pathKeysOfCleanResources.get(resource)
    const kept = byPath.get(key)
    // Setting an existing key keeps its place in a Map, so a filled record stays where the file
    // was first mentioned.
    if (kept !== resource) byPath.set(key, kept ? fillGaps(kept, resource) : resource)
  }
  return [...byPath.values()]
}

function fillGaps(kept: MediaResource, later: MediaResource): MediaResource {
  if (coveringResources.get(later) === kept) return kept
  const lacks = (record: object, other: object) => Object.keys(other).some((key) => !(key in record))
  const hasGaps = lacks(kept, later) || lacks(kept.asset, later.asset)
  // The kept record is spread last, so its values win: kept with width 100 and no prompt, later
  // with width 200 and a prompt, gives width 100 and that prompt. The spread is a new object, so
  // cleanResource builds and registers it anew; if that fails, the kept record stands.
  const merged = (hasGaps && cleanResource({ ...later, ...kept, asset: { ...later.asset, ...kept.asset } })) || kept
  coveringResources.set(later, merged)
  return merged
}

export function normalizeMediaResources(stored: unknown): MediaResource[] {
  return mergeByPath(asList(stored).map(cleanResource))
}

export function mergeMediaResources(nodes: readonly CanvasDraftNode[], stored?: unknown): MediaResource[] {
  // Stored records go first, so their ids and order win over what the nodes yield now.
  return mergeByPath([...asList(stored).map(cleanResource), ...nodes.flatMap(resourcesOfNode)])
}

/** Found once for the data of a frozen node. */
export function resourcesOfNode(node: CanvasDraftNode): FoundResources {
  if (node.type !== NODE_TYPES.material && !isGenerationNode(node)) return []
  const known = resourcesByNodeData.get(node.data)
  // The node id is part of the records, so a data object shared with another node must not reuse
  // them.
  if (known?.nodeId === node.id) return known.resources
  const resources = node.type === NODE_TYPES.material ? [materialResource(node)] : mergeByPath(generatedResources(node))
  // Data that is not frozen could change in place and leave a stale result, so it is worked out on
  // each call.
  if (Object.isFrozen(node.data)) resourcesByNodeData.set(node.data, { nodeId: node.id, resources })
  return resources
}

function materialResource({ id, data }: DraftNodeOf<'material'>): MediaResource | undefined {
  return createMediaResource(id, {
    path: data.filePath,
    type: data.kind,
    title: data.displayName || data.fileName,
    mimeType: data.mimeType,
    thumbnailPath: data.thumbnailPath,
    width: data.imageWidth ?? data.previewWidth,
    height: data.imageHeight ?? data.previewHeight,
    durationMs: data.durationMs,
  })
}

function generatedResources({ id, data }: GenerationDraftNode): FoundResources {
  const current: UnknownRecord = {
    assets: [data.generatedAsset, ...asList(data.generatedAssets)],
    createdAt: data.generatedAt,
    prompt: data.prompt,
    modelTitle: data.runModelTitle,
  }
  // Versions come before the current result, so a file found in both keeps its version record. For
  // node n1, version v2 gives `version:n1:v2`, and a current result without a time gives
  // `current:n1:0`. All assets of one entry share that id; their paths tell them apart.
  return [...asList(data.artifactVersions).map(asRecord), current].flatMap((entry) => {
    const versionId = nonEmpty(entry.id)
    const resourceId = versionId ? `version:${id}:${versionId}` : `current:${id}:${finite(entry.createdAt) ?? 0}`
    const details = { ...entry, id: resourceId, source: 'generated' }
    return asList(entry.assets).map((asset) => createMediaResource(id, asset, details))
  })
}

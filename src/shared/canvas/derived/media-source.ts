/*
 * Finds the image or video that a node shows and reduces it to a small selection of node type,
 * address, asset id and digest. Imported material keeps these in its own data, generated nodes in
 * an asset, and both are brought to one form before the checks. A stored selection can later be
 * cleaned and compared with the node to see whether the source has changed.
 */
import { exactRecord, hex64, oneOf, refuse, text, type Fail } from '#shared/kit/records.ts'
import { asList, asRecord, asText, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { NODE_TYPES } from '../constants.ts'
import { hasFields, holds, PATH_BOUNDS } from './proofs.ts'

// Which medium a node shows and where its bytes are. Selecting a source never grants access to it.

export interface OriginalSelection<NodeType extends string> {
  readonly nodeType: NodeType
  readonly path: string
  /** Empty for an imported file. */
  readonly assetId: string
  /** Empty when the node records no digest. */
  readonly expectedSha256: string
}

type SourceNodeType<Kind extends 'image' | 'video'> = (typeof NODE_TYPES)[Kind] | typeof NODE_TYPES.material
export type OriginalVideoSelection = OriginalSelection<SourceNodeType<'video'>>

/**
 * A non-empty single asset wins; otherwise the last entry of the list is taken.
 */
export function generatedArtifact(data: unknown): UnknownRecord {
  const { generatedAsset, generatedAssets } = asRecord(data)
  const primary = asRecord(generatedAsset)
  return Object.keys(primary).length > 0 ? primary : asRecord(asList(generatedAssets).at(-1))
}

export function originalMediaSource(artifact: unknown): string {
  const { path, dataUrl, b64Json, cloudUrl, url } = asRecord(artifact)
  // Either field counts only when it is a full data address; bare Base64 text is passed over.
  const inline = [dataUrl, b64Json].map(trimmedText).find((address) => /^data:/i.test(address))
  // A file path comes first, then inline data, and web addresses only when neither exists.
  return trimmedText(path) || inline || trimmedText(cloudUrl) || trimmedText(url)
}

export function showsMedium(node: unknown, kind: 'image' | 'video'): boolean {
  const { type, data } = asRecord(node)
  return type === NODE_TYPES[kind] || (type === NODE_TYPES.material && asRecord(data).kind === kind)
}

/** For a node that `showsMedium` of the kind. */
export function selectOriginal<Kind extends 'image' | 'video'>(
  node: unknown,
  kind: Kind,
  fail: Fail,
): OriginalSelection<SourceNodeType<Kind>> {
  const data = asRecord(asRecord(node).data)
  const isMaterial = asRecord(node).type === NODE_TYPES.material
  // Material has no asset id or type in this form, so the id ends up empty and the type check
  // below passes.
  const artifact: UnknownRecord = isMaterial
    ? { path: data.filePath, url: data.objectUrl, contentSha256: data.contentSha256 }
    : generatedArtifact(data)
  if (artifact.type && artifact.type !== kind) return fail()
  // Lowercasing lets a digest stored in capitals equal the same digest in lowercase. An empty one
  // skips the check and stays empty.
  const digest = trimmedText(artifact.contentSha256).toLowerCase()
  return Object.freeze({
    nodeType: isMaterial ? NODE_TYPES.material : NODE_TYPES[kind],
    path: text(originalMediaSource(artifact), PATH_BOUNDS, fail),
    assetId: asText(artifact.id),
    expectedSha256: digest && hex64(digest, fail),
  })
}

const failVideo = () => refuse('CANVAS_FRAME_SOURCE_INVALID')()

export const isVideoSource = (node: unknown): boolean => showsMedium(node, 'video')

export function selectOriginalVideo(node: unknown): OriginalVideoSelection {
  return isVideoSource(node) ? selectOriginal(node, 'video', failVideo) : failVideo()
}

/**
 * For selections read back from storage: exactly these four fields, with an empty asset id or
 * digest allowed.
 */
export function cleanOriginalVideoSelection(value: unknown): OriginalVideoSelection {
  const stored = exactRecord(value, ['nodeType', 'path', 'assetId', 'expectedSha256'], failVideo)
  return Object.freeze({
    nodeType: oneOf(stored.nodeType, [NODE_TYPES.video, NODE_TYPES.material], failVideo),
    path: text(stored.path, PATH_BOUNDS, failVideo),
    assetId: text(stored.assetId, { maxLength: 160, allowEmpty: true }, failVideo),
    expectedSha256: stored.expectedSha256 === '' ? '' : hex64(stored.expectedSha256, failVideo),
  })
}

/** Whether a node still shows the selected video, and the decoded bytes are the ones it records. */
export function originalVideoMatches(node: unknown, selection: unknown, sha256: string): boolean {
  return holds(() => {
    const expected = cleanOriginalVideoSelection(selection)
    // All four fields must still agree, so a node moved from "/v.mp4" to "/w.mp4" no longer
    // matches. The given digest is compared only when the selection has one.
    return hasFields(selectOriginalVideo(node), expected) && ['', sha256].includes(expected.expectedSha256)
  })
}

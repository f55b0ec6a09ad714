/*
 * Answers questions about one loosely typed reference: its kind, public address, bytes, size, MIME
 * type and identity. The functions keep no state and leave the reference unchanged. The size and
 * type readers both build on localReferenceMetadata, and a caller that needs both can compute it
 * once and pass it in.
 */
import { firstText, asText, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { cleanMimeType } from '#main/media/types/generated-media-validation.ts'
import {
  inferMimeTypeFromUrl,
  isGenericMimeType,
  measureDataUrl,
  preferredMimeType,
} from '#main/media/types/mime-types.ts'
import { firstWebAddress, isWebAddress, lowerText } from '../runtime-request.ts'

/** A reference of a run, with one source: a public address, a data URL, or bytes that the main process read. */
export type RuntimeReferenceAsset = UnknownRecord

interface LocalSource {
  /** A local path that the main process did not read itself. */
  readonly isMissing?: true
  readonly mimeType?: string
  readonly sizeBytes?: number
}

const MP3_OR_WAV_TYPES = ['audio/mpeg', 'audio/mp3', 'audio/wav', 'audio/wave', 'audio/x-wav']

export const referenceKind = (reference: RuntimeReferenceAsset): string => lowerText(reference.type)

export const publicAssetUrl = ({ cloudUrl, url, path }: RuntimeReferenceAsset): string =>
  firstWebAddress(cloudUrl, url, path)

/**
 * The Buffer shares memory with the reference, so writing to it changes the reference's bytes.
 * Offset and length are needed because the array may be a view of part of a larger buffer.
 */
export function ownedBytesOf({ __mainOwnedBytes: bytes }: RuntimeReferenceAsset): Buffer | undefined {
  return bytes instanceof Uint8Array ? Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length) : undefined
}

export function safeReferenceTitle(reference: RuntimeReferenceAsset, index: number): string {
  return trimmedText(reference.referenceLabel || reference.title).slice(0, 80) || `参考图${index + 1}`
}

export function positiveSizeBytes(value: unknown): number | undefined {
  // Objects, arrays and null become NaN, since Number([5]) would otherwise pass as 5. A numeric
  // string such as '2048' counts.
  const size = typeof value === 'object' ? NaN : Number(value)
  return Number.isFinite(size) && size > 0 ? Math.round(size) : undefined
}

export function localReferenceMetadata(reference: RuntimeReferenceAsset): LocalSource | undefined {
  if (reference.runtimeUploadComplete === true) return undefined
  const declaredType = cleanMimeType(reference.mimeType)
  const bytes = ownedBytesOf(reference)
  if (bytes) return { mimeType: declaredType, sizeBytes: bytes.length }
  const { path, dataUrl, b64Json, url } = reference
  // Web addresses are dropped first, so a reference with nothing but a public url has no local
  // source. A path such as '/a.png' is not a data URL and ends as isMissing.
  const locator = firstText(...[path, dataUrl, b64Json, url].filter((value) => !isWebAddress(value)))
  if (!locator) return undefined
  const inline = measureDataUrl(locator)
  return inline ? { ...inline, mimeType: inline.mimeType || declaredType } : { isMissing: true }
}

export function referenceSizeBytes(
  reference: RuntimeReferenceAsset,
  local = localReferenceMetadata(reference),
): number | undefined {
  // A missing file has no size even when the reference declares one. Otherwise a measured size
  // wins over the declared one.
  return local?.isMissing ? undefined : (positiveSizeBytes(local?.sizeBytes) ?? positiveSizeBytes(reference.sizeBytes))
}

export function runtimeReferenceMimeType(
  reference: RuntimeReferenceAsset,
  local = localReferenceMetadata(reference),
): string {
  const inferred = [publicAssetUrl(reference), firstText(reference.path, reference.title)].map(inferMimeTypeFromUrl)
  return preferredMimeType(local?.mimeType, reference.mimeType, ...inferred)
}

export function isMp3OrWavAudioReference(
  { mimeType, title, path, url }: RuntimeReferenceAsset,
  address: string,
): boolean {
  const declaredType = cleanMimeType(mimeType)
  // A specific declared type decides alone: 'video/mp4' is refused even if the title ends in .mp3.
  if (!isGenericMimeType(declaredType)) return MP3_OR_WAV_TYPES.includes(declaredType)
  // The texts are joined by spaces, so an extension may end at whitespace as well as at a query or
  // fragment.
  return /\.(?:mp3|wav)(?:[?#\s]|$)/i.test([title, path, url, address].map((value) => asText(value)).join(' '))
}

/** Two references with the same identity are duplicates. */
export function referenceIdentity(reference: RuntimeReferenceAsset, index: number): string {
  const { sourceNodeId, id, path, dataUrl, b64Json, url } = reference
  const namings = {
    node: trimmedText(sourceNodeId),
    asset: trimmedText(id),
    source: firstText(publicAssetUrl(reference), path, dataUrl, b64Json, url),
    index: String(index),
  }
  // The order of namings is the priority: an image from node 'n' becomes 'image:node:n' whatever
  // its id. The index is never empty, so find has a result.
  return [referenceKind(reference), ...Object.entries(namings).find(([, name]) => name !== '')!].join(':')
}

/*
 * Turns a request's references into assets that can be sent inside the request itself, without
 * uploading anything. The shared checks first settle kinds, duplicates and counts; each remaining
 * reference is then read on its own and ends as an asset, an error or nothing. Images may travel
 * as compacted data URLs, while video and audio need a public address. A single error empties the
 * whole asset list, so a request isn't sent with some of its references left out.
 */
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import {
  AUDIO_PRODUCTION_REFERENCE_MAX_BYTES,
  LEGACY_IMAGE_REFERENCE_LIMIT,
} from '#shared/models/references/reference-limits.ts'
import {
  REFERENCE_MEDIA_KINDS,
  resolveModelReferencePolicy,
  type ModelReferencePolicy,
  type ReferencePolicyInput,
} from '#shared/models/references/reference-policy.ts'
import { asText, isRecord, trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import {
  dataUrlOf,
  FALLBACK_MIME_TYPES,
  inferMimeTypeFromUrl,
  preferredMimeType,
} from '#main/media/types/mime-types.ts'
import { isWebAddress, type RuntimeRequest } from '../runtime-request.ts'
import { compactReferenceDataUrl, type ImageCodec } from './image-compaction.ts'
import {
  assistantNeedsAddress,
  validateRuntimeReferenceAssets,
  type ReferenceValidationResult,
} from './reference-checks.ts'
import {
  isMp3OrWavAudioReference,
  ownedBytesOf,
  publicAssetUrl,
  referenceSizeBytes,
  safeReferenceTitle,
  type RuntimeReferenceAsset,
} from './reference-facts.ts'

// The older reading of references, without uploads: local images travel inside the request.

/** Nothing for a reference that is skipped. */
type Reading = { readonly asset?: RuntimeReferenceAsset; readonly error?: string } | undefined

/**
 * Stand in for a model's own reference rules when the caller passes no policy. For the assistant
 * the same limit applies to each kind and to the total.
 */
const LEGACY_POLICIES: Readonly<Record<string, ReferencePolicyInput>> = {
  assistant: {
    capability: 'assistant',
    inputCapabilities: { audio: true, image: true, video: true },
    inputLimits: Object.fromEntries(
      [...REFERENCE_MEDIA_KINDS, 'totalLimit'].map((name) => [name, LEGACY_IMAGE_REFERENCE_LIMIT]),
    ),
  },
  video: {
    capability: 'video',
    capabilityProfile: { inputSlots: [{ id: 'legacy_runtime_compatibility', accepts: REFERENCE_MEDIA_KINDS }] },
  },
  audio: { capability: 'audio', selectedSpec: { inputTypes: ['audio'] } },
}

export function legacyRuntimeReferencePolicy(capability: string): ModelReferencePolicy {
  // A capability without an entry is treated as image.
  return resolveModelReferencePolicy(LEGACY_POLICIES[capability] ?? { capability: 'image' })
}

/**
 * Builds the asset field by field, so a local path or raw bytes on the reference don't travel on.
 * A reference without an id at index 0 becomes reference-1, and longer ids are cut to 80
 * characters.
 */
function assetOf(reference: RuntimeReferenceAsset, index: number, source: object): Reading {
  const id = (asText(reference.id) || `reference-${index + 1}`).slice(0, 80)
  const sourceNodeId = typeof reference.sourceNodeId === 'string' ? reference.sourceNodeId : undefined
  return {
    asset: withoutAbsent({
      id,
      ...source,
      sourceNodeId,
      title: safeReferenceTitle(reference, index),
      type: reference.type,
    }),
  }
}

function addressedAsset(reference: RuntimeReferenceAsset, index: number, kind: MediaKind, url: string): Reading {
  // The type candidates are given in order: the declared one, the one guessed from the address,
  // then the fallback for the kind.
  return assetOf(reference, index, {
    mimeType: preferredMimeType(reference.mimeType, inferMimeTypeFromUrl(url), FALLBACK_MIME_TYPES[kind]),
    url,
    sizeBytes: referenceSizeBytes(reference),
    cloudAssetId: asText(reference.cloudAssetId) || undefined,
  })
}

/**
 * Undefined means skipped without a word, while an error stops the whole request. A clip isn't
 * read from disk here, so one without an address can't be sent.
 */
function readClip(
  reference: RuntimeReferenceAsset,
  index: number,
  kind: 'video' | 'audio',
  capability: string,
): Reading {
  const url = publicAssetUrl(reference)
  if (capability === 'audio') {
    // For audio production, a video or a clip without an address is skipped instead of refused.
    if (kind !== 'audio' || !url) return undefined
    if (!isMp3OrWavAudioReference(reference, url)) return { error: '当前仅支持 mp3 / wav 音频。' }
    // An unknown size counts as 0 and passes.
    if ((referenceSizeBytes(reference) ?? 0) > AUDIO_PRODUCTION_REFERENCE_MAX_BYTES)
      return { error: '音频文件过大，请压缩到 7MB 以内后重试。' }
  } else if (capability !== 'video' && capability !== 'assistant') return undefined
  if (url) return addressedAsset(reference, index, kind, url)
  const title = safeReferenceTitle(reference, index)
  if (capability === 'assistant') return { error: assistantNeedsAddress(title, kind) }
  return { error: `${title} 是本地${CONTENT_KIND_LABELS[kind]}，Nimbrel视频参考目前需要公网 URL。` }
}

/**
 * Tries the sources in a fixed order: bytes already held, then an image data URL, then a web
 * address. The first two are compacted; an address is passed on as it is.
 */
async function readImage(images: ImageCodec, reference: RuntimeReferenceAsset, index: number): Promise<Reading> {
  const bytes = ownedBytesOf(reference)
  if (bytes) {
    const mimeType = preferredMimeType(reference.mimeType, FALLBACK_MIME_TYPES.image)
    return assetOf(reference, index, await compactReferenceDataUrl(images, dataUrlOf({ bytes, mimeType }), mimeType))
  }
  const source = publicAssetUrl(reference) || trimmedText(reference.dataUrl)
  if (/^data:image\//i.test(source))
    return assetOf(reference, index, await compactReferenceDataUrl(images, source, trimmedText(reference.mimeType)))
  if (isWebAddress(source)) return addressedAsset(reference, index, 'image', source)
  // A reference with no source at all is skipped. One that has just a local path is an error,
  // because this function doesn't open files by path.
  if (!source && !reference.path && !reference.thumbnailPath) return undefined
  return { error: `${safeReferenceTitle(reference, index)} 的参考素材没有经过受控读取，请重新选择素材后再试。` }
}

async function readReferenceAsset(
  images: ImageCodec,
  reference: RuntimeReferenceAsset,
  index: number,
  capability: string,
): Promise<Reading> {
  const { type } = reference
  if (type === 'video' || type === 'audio') return readClip(reference, index, type, capability)
  return type === 'image' ? readImage(images, reference, index) : undefined
}

export async function referenceAssetsForRuntime(
  images: ImageCodec,
  request: RuntimeRequest,
  capability: string,
  policy = legacyRuntimeReferencePolicy(capability),
): Promise<ReferenceValidationResult> {
  // Source checks are skipped because they would judge files and addresses that the readers below
  // handle with their own messages.
  const checked = validateRuntimeReferenceAssets(request, capability, policy, { skipSourceValidation: true })
  if (checked.issues.length > 0) return checked
  // Reads run side by side, yet Promise.all keeps the order, so the index still matches the
  // position of the reference in the checked list.
  const readings = await Promise.all(
    checked.assets.map((reference, index) => readReferenceAsset(images, reference, index, capability)),
  )
  // Skipped references and good assets add nothing here. Two images and one local video for a
  // video model give one error and, below, no assets.
  const errors = readings.flatMap((reading) => reading?.error ?? [])
  // The spread brings in an empty issues list, so a reading error shows up in errors alone and
  // callers have to look there too.
  return {
    ...checked,
    assets: errors.length > 0 ? [] : readings.map((reading) => reading?.asset).filter(isRecord),
    errors,
  }
}

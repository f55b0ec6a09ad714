/*
 * Gives the references of a run request public addresses before the request goes to the service.
 * The list is first checked for count and total bytes, then handled one reference at a time: find
 * its bytes, check their size, compact a picture, and reuse a cached upload or send a new one. A
 * reference without bytes of its own keeps its web address or is refused if it has just a local
 * path. The upload cache is the state that outlives a call, and the first failure rejects the
 * whole request.
 */
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import {
  describeUploadLimit,
  PUBLIC_UPLOAD_MAX_BYTES,
  RUNTIME_REFERENCE_MATERIALIZE_TOTAL_MAX_BYTES,
  RUNTIME_REFERENCE_MAX_COUNT,
} from '#shared/models/references/reference-limits.ts'
import { firstText, trimmedText } from '#shared/kit/values.ts'
import { cloudFailure } from '#main/account/cloud/failures.ts'
import { measureDataUrl, parseDataUrl, UNKNOWN_MIME_TYPE, type MediaBytes } from '#main/media/types/mime-types.ts'
import {
  firstWebAddress,
  isWebAddress,
  referencesOf,
  type Cancellable,
  type RuntimeRequest,
} from '../runtime-request.ts'
import { compactReferenceImage, type ImageCodec } from './image-compaction.ts'
import { REFERENCE_ERROR_CODES } from './reference-checks.ts'
import { ownedBytesOf, referenceKind, type RuntimeReferenceAsset } from './reference-facts.ts'
import { uploadCacheKey, type UploadCache } from './upload-cache.ts'
import {
  filenameForAsset,
  sendUpload,
  uploadedAssetMetadata,
  type Upload,
  type UploadedAsset,
} from './upload-request.ts'

export interface UploadServices {
  readonly images: ImageCodec
  readonly uploadCache: UploadCache
}

export interface UploadOptions extends Cancellable {
  /**
   * Part of the cache key, so an upload made for one purpose is not reused for the other.
   */
  readonly purpose?: 'runtime_reference' | 'assistant_reference'
}

const addressesOf = ({ cloudUrl, url, path, thumbnailPath }: RuntimeReferenceAsset) => [
  cloudUrl,
  url,
  path,
  thumbnailPath,
]
const inlineTextsOf = ({ dataUrl, b64Json }: RuntimeReferenceAsset) => [dataUrl, b64Json].map(trimmedText)

function localByteCount(reference: RuntimeReferenceAsset): number {
  if (addressesOf(reference).some(isWebAddress)) return 0
  // Bytes that the main process read win over inline text, and a reference with neither counts as
  // 0.
  return ownedBytesOf(reference)?.length ?? inlineTextsOf(reference).map(measureDataUrl).find(Boolean)?.sizeBytes ?? 0
}

function assertPublicUploadSize(kind: string, sizeBytes = 0): void {
  // The limit is inclusive, and an unknown size counts as 0 and passes. A kind that is not a media
  // kind has no limit here.
  if (!isMediaKind(kind) || sizeBytes <= PUBLIC_UPLOAD_MAX_BYTES[kind]) return
  throw cloudFailure(REFERENCE_ERROR_CODES.fileTooLarge, describeUploadLimit(kind))
}

function uploadSourceOf(reference: RuntimeReferenceAsset, kind: string): MediaBytes | undefined {
  const declaredType = trimmedText(reference.mimeType)
  const bytes = ownedBytesOf(reference)
  if (bytes) return { bytes, mimeType: declaredType || UNKNOWN_MIME_TYPE }
  const inline = inlineTextsOf(reference).map(parseDataUrl).find(Boolean)
  if (!inline) return undefined
  // For a picture the type inside the data URL wins; for other kinds the declared type does. An
  // image declared as image/png whose data URL says image/jpeg is therefore sent as image/jpeg.
  const mimeTypes = kind === 'image' ? [inline.mimeType, declaredType] : [declaredType, inline.mimeType]
  return { bytes: inline.bytes, mimeType: firstText(...mimeTypes, UNKNOWN_MIME_TYPE) }
}

function withoutUpload(reference: RuntimeReferenceAsset): RuntimeReferenceAsset {
  // The first web address in the order cloudUrl, url, path, thumbnailPath becomes the one url. The
  // fields that may hold local data are then dropped, so none of them travels on.
  const url = firstWebAddress(...addressesOf(reference))
  const localFields = ['__mainOwnedBytes', 'path', 'thumbnailPath', 'dataUrl', 'b64Json', 'cloudUrl']
  if (url)
    return { ...Object.fromEntries(Object.entries(reference).filter(([key]) => !localFields.includes(key))), url }
  // With no address at all there is nothing to resolve, and the reference passes through
  // unchanged. A local path that came without bytes falls through to the error.
  if (!firstText(...addressesOf(reference))) return reference
  throw cloudFailure(REFERENCE_ERROR_CODES.fileMissing, '参考素材没有经过受控读取，请重新选择素材后再生成。')
}

async function uploadOnce(
  cache: UploadCache,
  cloud: CloudSettings,
  upload: Upload,
  signal?: AbortSignal,
): Promise<UploadedAsset> {
  const { filename, kind } = upload
  const sent = { mimeType: upload.mimeType, sizeBytes: upload.bytes.length }
  // The key is built from the bytes that will be sent, after compaction. The filename is not part
  // of it, so renaming a reference does not cause a second upload.
  const key = uploadCacheKey(cloud, upload.purpose, kind, upload)
  const cached = cache.findFresh(key)
  // Run through the same reader as a fresh reply, which leaves out cache fields such as uploadedAt
  // and fills a missing type or size from what would have been sent.
  if (cached) return uploadedAssetMetadata(cached, sent)
  const uploaded = uploadedAssetMetadata(await sendUpload(cloud, upload, signal), sent)
  if (!isWebAddress(uploaded.url))
    throw cloudFailure('CLIENT_REFERENCE_UPLOAD_FAILED', 'Nimbrel素材上传成功，但没有返回可用素材地址。')
  // The service may report another size than was sent. Checking before remember keeps a refused
  // upload out of the cache.
  assertPublicUploadSize(kind, uploaded.sizeBytes)
  try {
    cache.remember(key, { filename, kind, uploadedAt: Date.now(), ...uploaded })
  } catch {
    // A failed cache write fails the reference too, even though the service already has the file.
    throw cloudFailure(
      'CLIENT_REFERENCE_UPLOAD_CACHE_FAILED',
      '参考素材已上传，但本地准备状态保存失败，请重试后再生成。',
    )
  }
  return uploaded
}

export async function uploadRuntimeAsset(
  { images, uploadCache }: UploadServices,
  cloud: CloudSettings,
  reference: RuntimeReferenceAsset,
  request: RuntimeRequest,
  { purpose = 'runtime_reference', signal }: UploadOptions = {},
): Promise<RuntimeReferenceAsset> {
  const kind = isMediaKind(referenceKind(reference)) ? referenceKind(reference) : 'document'
  const original = uploadSourceOf(reference, kind)
  if (!original) return withoutUpload(reference)
  // Compaction never makes a picture larger, so this one test covers the bytes that are sent, too.
  assertPublicUploadSize(kind, original.bytes.length)
  const source = kind === 'image' ? await compactReferenceImage(images, original) : original
  // Title, then filename, then id names the file. The extension follows the type after compaction,
  // not the type of the original.
  const upload = {
    ...source,
    kind,
    purpose,
    filename: filenameForAsset(firstText(reference.title, reference.filename, reference.id), source.mimeType),
    projectId: trimmedText(request.projectId),
    workflowId: trimmedText(request.workflowId),
    nodeId: trimmedText(reference.sourceNodeId),
  }
  const uploaded = await uploadOnce(uploadCache, cloud, upload, signal)
  // Only the bytes are removed here; path and dataUrl may stay on the result. The
  // runtimeUploadComplete mark makes localReferenceMetadata ignore them, so it must be set
  // together with the new address.
  const { __mainOwnedBytes: _bytes, ...rest } = reference
  return { ...rest, ...uploaded, cloudUrl: uploaded.url, runtimeUploadComplete: true }
}

/** Nothing is uploaded before the whole list has passed the limits. */
export async function ensureRuntimeReferenceAssetUrls(
  services: UploadServices,
  cloud: CloudSettings,
  request: RuntimeRequest,
  options?: UploadOptions,
): Promise<RuntimeRequest> {
  const references = referencesOf(request)
  if (references.length === 0) return request
  if (references.length > RUNTIME_REFERENCE_MAX_COUNT) {
    throw cloudFailure(
      'CLIENT_REFERENCE_COUNT_EXCEEDED',
      `单次生成最多允许 ${RUNTIME_REFERENCE_MAX_COUNT} 个参考素材。`,
    )
  }
  // Four videos of 49 MiB may each pass their own limit and still fail here, since together they
  // hold 196 MiB.
  if (
    references.reduce((total, reference) => total + localByteCount(reference), 0) >
    RUNTIME_REFERENCE_MATERIALIZE_TOTAL_MAX_BYTES
  ) {
    throw cloudFailure('CLIENT_REFERENCE_TOTAL_TOO_LARGE', '单次生成参考素材累计大小超过安全上限。')
  }
  // Uploads run one after another, which keeps the order of the list. If the third fails, the
  // first two are already in the cache, and a prompt retry with the same token can reuse them.
  const referenceAssets: RuntimeReferenceAsset[] = []
  for (const reference of references)
    referenceAssets.push(await uploadRuntimeAsset(services, cloud, reference, request, options))
  return { ...request, referenceAssets }
}

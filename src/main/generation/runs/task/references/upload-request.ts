/*
 * Sends one file to the cloud service as a multipart form and reads the asset out of the reply.
 * sendUpload puts a time limit around postUpload, and what fails inside passes through
 * safeUploadFailure, which keeps cloud errors and replaces others with fixed messages. The helpers
 * for filenames and asset metadata serve the caller before and after the request. Nothing is
 * stored or retried here.
 */
import { posix } from 'node:path'
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { scalarText } from '#shared/models/cloud/texts.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, withoutAbsent } from '#shared/kit/values.ts'
import { type BoundedEnd, withTimeLimit } from '#shared/kit/waiting.ts'
import { cloudUrl, withQuery } from '#main/account/cloud/cloud-request.ts'
import { cloudFailure, requestCancelled, statusCodeOf } from '#main/account/cloud/failures.ts'
import { sendHttp } from '#main/platform/http/transport.ts'
import type { MediaBytes } from '#main/media/types/mime-types.ts'
import { cloudRuntimeErrorFromPayload } from '#main/account/cloud/runtime-errors.ts'
import { positiveSizeBytes } from './reference-facts.ts'

/**
 * Three minutes for the whole exchange, from encoding the form to reading the reply.
 */
const UPLOAD_TIMEOUT_MS = 180_000

/** The first word that the MIME type contains decides. */
const EXTENSION_OF_WORD = {
  jpeg: '.jpg',
  png: '.png',
  webp: '.webp',
  quicktime: '.mov',
  video: '.mp4',
  mpeg: '.mp3',
  audio: '.wav',
  markdown: '.md',
  plain: '.txt',
}

/**
 * The ids are empty strings when unknown, and multipartOf then leaves their fields out of the
 * form.
 */
export interface Upload extends MediaBytes {
  readonly kind: string
  readonly purpose: string
  readonly filename: string
  readonly projectId: string
  readonly workflowId: string
  readonly nodeId: string
}

/**
 * The url is an empty string when the reply names none, so the caller has to check it before use.
 */
export interface UploadedAsset {
  readonly url: string
  readonly mimeType?: string
  readonly sizeBytes?: number
  readonly cloudAssetId?: string
}

export function filenameForAsset(name: string, mimeType: string): string {
  const { name: stem, ext: ownExtension } = posix.parse(name)
  // The order of the words matters: 'audio/mpeg' also contains 'audio' and must meet 'mpeg' first
  // to become .mp3, and 'video/quicktime' must meet 'quicktime' before 'video'.
  const extension = Object.entries(EXTENSION_OF_WORD).find(([word]) => mimeType.toLowerCase().includes(word))?.[1]
  // The stem is cut before the extension is added, so a long name cannot lose it. 'cat.png'
  // compacted to image/jpeg becomes 'cat.jpg', while a type that matches no word keeps the name's
  // own extension.
  return (stem.replace(/[<>:"/\\|?*\u0000-\u001f]+/g, '_').slice(0, 80) || 'reference') + (extension ?? ownExtension)
}

export function uploadedAssetMetadata(answer: unknown, fallback: Partial<UploadedAsset> = {}): UploadedAsset {
  const reply = asRecord(answer)
  const asset = asRecord(reply.asset)
  const first = (...values: unknown[]) => scalarText(values.find(Boolean)).trim()
  // The nested asset wins over the top level of the reply, and that over the fallback. Absent
  // fields are left out, so spreading the result over a reference does not replace its values with
  // undefined.
  return withoutAbsent({
    url: first(asset.url, reply.url, fallback.url),
    mimeType: first(asset.mimeType, reply.mimeType, fallback.mimeType) || undefined,
    sizeBytes: [asset.sizeBytes, reply.sizeBytes, fallback.sizeBytes].map(positiveSizeBytes).find(Boolean),
    cloudAssetId: first(asset.id, reply.assetId, reply.cloudAssetId, fallback.cloudAssetId).slice(0, 200) || undefined,
  })
}

async function multipartOf({ bytes, mimeType, filename, kind, purpose, projectId, workflowId, nodeId }: Upload) {
  const form = new FormData()
  form.append('file', new Blob([new Uint8Array(bytes)], { type: mimeType }), filename)
  for (const [name, value] of Object.entries({ kind, purpose, mimeType, filename, projectId, workflowId, nodeId })) {
    if (value) form.append(name, value)
  }
  // Response encodes the form and picks the boundary between its parts. Header and body must come
  // from the same Response, or the boundary in the header would not match the body.
  const encoded = new Response(form)
  return { contentType: encoded.headers.get('content-type')!, body: new Uint8Array(await encoded.arrayBuffer()) }
}

async function postUpload(cloud: CloudSettings, upload: Upload, signal: AbortSignal): Promise<unknown> {
  const url = cloudUrl(cloud, withQuery('/runtime/assets/upload', { appId: cloud.appId }))
  const { contentType, body } = await multipartOf(upload)
  const headers = {
    Accept: 'application/json',
    Authorization: `Bearer ${cloud.accessToken}`,
    'Content-Type': contentType,
  }
  const response = await sendHttp(url, { method: 'POST', headers, body, signal })
  const text = await response.text()
  // A body that is not JSON becomes null instead of throwing. After a success that leads to the
  // caller's error about a missing address; after a failure the status still supplies a code such
  // as HTTP_502.
  const reply = orNull((): unknown => JSON.parse(text))
  if (response.ok) return reply
  const statusCode = response.status
  throw cloudRuntimeErrorFromPayload(reply, { code: `HTTP_${statusCode}`, message: `HTTP ${statusCode}`, statusCode })
}

function safeUploadFailure(failure: unknown, { isStopped, isTimeUp }: BoundedEnd): unknown {
  const code = errorCode(failure)?.trim().toUpperCase() ?? ''
  // Tested first, so an answer that the service did give is kept even if the caller stopped or the
  // time ran out meanwhile.
  if (code.startsWith('CLIENT_') || statusCodeOf(failure) !== undefined) return failure
  if (isStopped) return requestCancelled()
  if (isTimeUp) return cloudFailure('CLIENT_REFERENCE_UPLOAD_TIMEOUT', '参考素材上传超时，请检查网络后重试。')
  return ['ENOENT', 'EACCES', 'EPERM'].includes(code)
    ? cloudFailure('CLIENT_REFERENCE_FILE_MISSING', '参考素材文件已失效，请重新选择素材后再生成。')
    : cloudFailure('CLIENT_REFERENCE_UPLOAD_FAILED', '参考素材上传准备失败，请稍后重试。')
}

/** Sent once; answers the service's reply. */
export function sendUpload(cloud: CloudSettings, upload: Upload, signal?: AbortSignal): Promise<unknown> {
  // postUpload must receive the bounded signal and not the caller's own, or the time limit could
  // not abort the request.
  return withTimeLimit(UPLOAD_TIMEOUT_MS, signal, (bounded) => postUpload(cloud, upload, bounded), safeUploadFailure)
}

/*
 * Packs one reference media file into a multipart/form-data body and judges the service's answer
 * to it. buildMediaUpload does no sending: it checks the input and returns path, content type and
 * body, which the HTTP client sends before it passes status and parsed body to uploadReceipt.
 * Failures are thrown as codes that tell bad input, a rejection and an unclear answer apart.
 */
import { randomBytes } from 'node:crypto'
import { extensionsByMimeType } from '#shared/media/media-types.ts'
import { codedError } from '#shared/kit/errors.ts'
import {
  PUBLIC_UPLOAD_MAX_BYTES,
  RUNTIME_REFERENCE_MATERIALIZE_TOTAL_MAX_BYTES,
} from '#shared/models/references/reference-limits.ts'
import { REFERENCE_MEDIA_KINDS, type ReferenceMediaKind } from '#shared/models/references/reference-policy.ts'
import { matches } from '#shared/kit/records.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'

const EXTENSIONS = new Map([
  ...extensionsByMimeType(['png', 'jpg', 'webp', 'gif', 'mp4', 'mov', 'webm', 'mp3', 'm4a', 'wav', 'flac', 'ogg']),
  ['audio/x-wav', 'wav'],
])

export interface MediaUploadInput {
  readonly appId: string
  readonly type: ReferenceMediaKind
  readonly mimeType: string
  readonly bytes: Uint8Array
}

export interface MediaUpload {
  readonly appId: string
  readonly path: string
  readonly contentType: string
  readonly body: Buffer
}

export interface UploadReceipt {
  readonly assetId: string
}

function isUploadable({ appId, type, mimeType, bytes }: MediaUploadInput): boolean {
  // The kind is checked before it becomes part of the pattern and the key of the size table. The
  // MIME type must belong to it, so image/png passes only for the kind image, and the pattern
  // leaves no room for a quote or line break that would disturb the part headers.
  return (
    matches(appId, /^[A-Za-z0-9._:-]{1,128}$/) &&
    isOneOf(type, REFERENCE_MEDIA_KINDS) &&
    matches(mimeType, new RegExp(`^${type}/[a-z0-9.+-]+$`)) &&
    bytes instanceof Uint8Array &&
    bytes.length >= 1 &&
    bytes.length <= Math.min(PUBLIC_UPLOAD_MAX_BYTES[type], RUNTIME_REFERENCE_MATERIALIZE_TOTAL_MAX_BYTES)
  )
}

export function buildMediaUpload(input: MediaUploadInput): MediaUpload {
  if (!isUploadable(input)) throw codedError('MODEL_TURN_MEDIA_UPLOAD_INPUT')
  const { appId, type, mimeType, bytes } = input
  // 24 random bytes give 48 hex digits, so the bytes of the file need not be searched for the
  // boundary. With the prefix it has 62 characters, within the 70 that multipart allows.
  const boundary = `tessary-media-${randomBytes(24).toString('hex')}`
  const filename = `reference.${EXTENSIONS.get(mimeType) ?? 'bin'}`
  // Leaves the header line open, because the file part still appends its filename to it.
  const partOf = (name: string) => `--${boundary}\r\nContent-Disposition: form-data; name="${name}"`
  const textParts = Object.entries({ kind: type, mimeType, filename, purpose: 'assistant_reference' }).map(
    ([name, value]) => `${partOf(name)}\r\n\r\n${value}\r\n`,
  )
  return Object.freeze({
    appId,
    path: `/runtime/assets/upload?appId=${encodeURIComponent(appId)}`,
    contentType: `multipart/form-data; boundary=${boundary}`,
    body: Buffer.concat([
      Buffer.from(`${partOf('file')}; filename="${filename}"\r\nContent-Type: ${mimeType}\r\n\r\n`),
      bytes,
      Buffer.from(`\r\n${textParts.join('')}--${boundary}--\r\n`),
    ]),
  })
}

export function uploadReceipt({ status, body }: { readonly status: number; readonly body: unknown }): UploadReceipt {
  if (status !== 200 && status !== 201) throw codedError('MODEL_TURN_MEDIA_UPLOAD_REJECTED')
  const { ok, asset } = asRecord(body)
  const { id } = asRecord(asset)
  // A good status alone proves nothing: without ok: true and a well-formed id the upload counts as
  // unconfirmed.
  if (ok !== true || !matches(id, /^[A-Za-z0-9._:-]{1,80}$/)) throw codedError('MODEL_TURN_MEDIA_UPLOAD_UNCONFIRMED')
  return Object.freeze({ assetId: id })
}

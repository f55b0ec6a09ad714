/*
 * Turns a video frame, sent by the page as a base64 data URL, into an image file in the canvas
 * folder. Decoding and all checks come before the canvas root is requested, so bad input never
 * occupies the gate.
 */
import { extensionsByMimeType } from '#shared/media/media-types.ts'
import { asText } from '#shared/kit/values.ts'
import { writeImportedArtifactBuffer } from '../projects/artifacts/artifact-writes.ts'
import type { MaterialRequest } from './canvas-root.ts'

/**
 * 32 MiB, counted on the decoded bytes and not on the longer base64 text.
 */
export const MAX_CAPTURED_FRAME_BYTES = 33_554_432

const SUPPORTED_FRAME_CAPTURE_MIME_TYPES = extensionsByMimeType(['jpg', 'png', 'webp'])

export function decodeCapturedFrameDataUrl(dataUrl: string): { readonly bytes: Buffer; readonly extension: string } {
  // Without a match `head` is empty and `mediaType` undefined, which the check below refuses.
  // Extra parameters, as in `data:image/png;name=a;base64,`, do not match either.
  const [head = '', mediaType] = /^data:([^;,]+);base64,/i.exec(dataUrl) ?? []
  const payload = dataUrl.slice(head.length)
  // `Buffer.from` skips characters outside base64 without an error, so they have to be caught
  // here.
  if (!mediaType || /[^A-Za-z0-9+/=\s]/.test(payload)) throw new Error('截帧图片数据无效。')
  const extension = SUPPORTED_FRAME_CAPTURE_MIME_TYPES.get(mediaType.toLowerCase())
  if (!extension) throw new Error('不支持的截帧图片格式。')
  const bytes = Buffer.from(payload.replace(/\s/g, ''), 'base64')
  if (bytes.length === 0) throw new Error('截帧图片为空。')
  if (bytes.length > MAX_CAPTURED_FRAME_BYTES) throw new Error('截帧图片过大。')
  return { bytes, extension }
}

export async function saveCapturedFrame({ fields, withOwnedCanvasRoot }: MaterialRequest) {
  const { bytes, extension } = decodeCapturedFrameDataUrl(asText(fields.dataUrl))
  const displayName = asText(fields.fileName) || 'video-frame.png'
  const filePath = await withOwnedCanvasRoot('write', ({ rootPath }) =>
    writeImportedArtifactBuffer({ projectFolderPath: rootPath }, bytes, 'image', extension, displayName),
  )
  return { filePath, fileSize: bytes.length }
}

/*
 * Loads the pictures that a run refers to, whether they are data URLs, web addresses or local
 * files, into one form: bytes, type and file name. The kind is decided by the start of the path,
 * and whatever is neither a picture data URL nor an HTTP address is treated as a local file. The
 * caller supplies the error texts and the fallback name, so image edits and video frames can share
 * this code. Loaded pictures can then be appended to a multipart form.
 */
import { existsSync, readFileSync } from 'node:fs'
import { basename, isAbsolute, posix } from 'node:path'
import type { ReferenceAsset } from '#shared/generation/requests/types.ts'
import { orNull } from '#shared/kit/records.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { inferMimeTypeFromUrl, type MediaBytes, parseDataUrl } from '#main/media/types/mime-types.ts'
import type { DirectRunRequest } from './direct-run.ts'
import { exchange, isHttpAddress } from './http.ts'

const PICTURE_DOWNLOAD_TIMEOUT_MS = 120_000

export interface SourceImage extends MediaBytes {
  readonly fileName: string
}

/** What differs between the source images of an edit and the first frame of a video. */
export interface ReferenceWording {
  readonly downloadFailed: string
  readonly fileMissing: string
  readonly fallbackFileName: string
}

export const isImageDataUrl = (path: string): boolean => /^data:image\//i.test(path)

export const imageReferences = ({ referenceAssets = [] }: DirectRunRequest): ReferenceAsset[] =>
  referenceAssets.filter(({ type, path }) => type === 'image' && trimmedText(path) !== '')

export const decodeDataUrl = (value: string, fallbackMimeType: string): MediaBytes =>
  parseDataUrl(value) ?? { bytes: Buffer.from(value, 'base64'), mimeType: fallbackMimeType }

export function normalizeLocalPath(path: string): string {
  if (!/^file:\/\//i.test(path)) return path
  return orNull(() => decodeURIComponent(new URL(path).pathname).replace(/^\/(?=[A-Za-z]:\/)/, '')) ?? path
}

function inferImageMimeType(fileName: string): string {
  // A local name may contain "?" or "#", which in an address would begin a query or a fragment;
  // encoding keeps them part of the name.
  const mimeType = inferMimeTypeFromUrl(encodeURIComponent(fileName))
  return mimeType.startsWith('image/') ? mimeType : 'image/png'
}

/** Without the API key: the address may be anyone's. */
export async function downloadImage(url: string, failedText: string, fallbackMimeType?: string): Promise<MediaBytes> {
  const { ok, status, bytes, contentType } = await exchange({ url, timeoutMs: PICTURE_DOWNLOAD_TIMEOUT_MS })
  if (!ok) throw new Error(`${failedText}：HTTP ${status}`)
  return { bytes, mimeType: contentType || fallbackMimeType || 'image/png' }
}

export function readLocalImage({ path, mimeType }: ReferenceAsset, fileMissing: string): SourceImage {
  const localPath = normalizeLocalPath(path.trim())
  // A relative path would depend on the working directory of the process, so it counts as missing
  // too.
  if (!isAbsolute(localPath) || !existsSync(localPath)) throw new Error(fileMissing)
  const fileName = basename(localPath)
  return { bytes: readFileSync(localPath), fileName, mimeType: mimeType || inferImageMimeType(fileName) }
}

export async function readReferenceImage(asset: ReferenceAsset, wording: ReferenceWording): Promise<SourceImage> {
  const path = asset.path.trim()
  const { fallbackFileName } = wording
  if (isImageDataUrl(path)) return { ...decodeDataUrl(path, asset.mimeType || 'image/png'), fileName: fallbackFileName }
  if (!isHttpAddress(path)) return readLocalImage(asset, wording.fileMissing)
  const fileName = posix.basename(URL.parse(path)?.pathname ?? '') || fallbackFileName
  return { ...(await downloadImage(path, wording.downloadFailed, asset.mimeType)), fileName }
}

export function appendImage(form: FormData, field: string, { bytes, mimeType, fileName }: SourceImage): void {
  form.append(field, new Blob([new Uint8Array(bytes)], { type: mimeType }), fileName)
}

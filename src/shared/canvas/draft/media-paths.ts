import { orNull } from '#shared/kit/records.ts'
import { asRecord, isFiniteNumber, trimmedText } from '#shared/kit/values.ts'
import { mimeTypesOf } from '#shared/media/media-types.ts'
import type { AssetType } from '../types.ts'

const MIME_TYPES = mimeTypesOf([
  ...(['png', 'jpg', 'jpeg', 'webp', 'gif', 'bmp', 'avif', 'svg'] as const),
  ...(['mp4', 'm4v', 'mov', 'webm', 'mkv', 'avi'] as const),
  ...(['mp3', 'wav', 'm4a', 'aac', 'flac', 'ogg', 'opus'] as const),
  ...(['txt', 'md', 'srt', 'vtt'] as const),
])

const ABSOLUTE_PATH = /^(?:[A-Za-z]:[\\/]|\/|\\\\)/
const WINDOWS_PATH = /^(?:[A-Za-z]:[\\/]|\\\\)/
const LASTING_ADDRESS = /^(?:data|file|https?):/i

export const isAbsolutePath = (path: string): boolean => ABSOLUTE_PATH.test(path)

/** The last component of a path or address; a data address has none. */
export function fileNameOfPath(path: unknown): string {
  const text = trimmedText(path)
  if (/^data:/i.test(text)) return ''
  const bare = LASTING_ADDRESS.test(text) ? text.replace(/[?#].*$/s, '') : text
  return bare.split(/[\\/]/).findLast((part) => part !== '') ?? ''
}

/** Lower case, without the dot. */
export function extensionOfPath(path: unknown): string {
  return /\.([^.\s]+)$/.exec(fileNameOfPath(path))?.[1]?.toLowerCase() ?? ''
}

export function mimeTypeOfPath(path: string): string | undefined {
  return /^data:([\w.+-]+\/[\w.+-]+)/i.exec(path)?.[1]?.toLowerCase() ?? MIME_TYPES.get(extensionOfPath(path))
}

export function assetTypeOfMimeType(mimeType: string | undefined): AssetType | undefined {
  return (['image', 'video', 'audio', 'text'] as const).find((type) => mimeType?.startsWith(`${type}/`))
}

/** The form in which two spellings of one path compare equal. Only Windows paths ignore letter case. */
export function pathKey(path: unknown): string {
  const text = trimmedText(path)
  const key = text.replaceAll('\\', '/')
  return WINDOWS_PATH.test(text) ? key.toLowerCase() : key
}

/** The address under which a page shows a local file. */
export function localFileUrl(path: string): string {
  const slashed = WINDOWS_PATH.test(path) ? path.replace(/^\\\\\?\\(?=[A-Za-z]:)/, '').replaceAll('\\', '/') : path
  const encoded = encodeURI(slashed.replace(/\p{Surrogate}/gu, '\ufffd')).replace(/[?#]/g, encodeURIComponent)
  if (!WINDOWS_PATH.test(path)) return `file://${encoded}`
  return slashed.startsWith('//') ? `file:${encoded}` : `file:///${encoded}`
}

/** The path behind an address of `localFileUrl`; empty for any other address. */
export function localFilePath(address: string): string {
  const path = orNull(() => decodeURIComponent(/^file:\/\/(.+)$/s.exec(address)?.[1] ?? '')) ?? ''
  if (/^\/[A-Za-z]:\//.test(path)) return path.slice(1)
  return path === '' || path.startsWith('/') ? path : `//${path}`
}

/** A stored address that still works when the canvas is opened again; a blob address dies with its page. */
export function lastingAddress(address: unknown): string {
  const text = trimmedText(address)
  return LASTING_ADDRESS.test(text) ? text : ''
}

/** What a page loads for a path or address; empty when it can load nothing. */
export function displayUrl(pathOrAddress: unknown): string {
  const text = trimmedText(pathOrAddress)
  if (isAbsolutePath(text)) return localFileUrl(text)
  return /^blob:/i.test(text) ? text : lastingAddress(text)
}

export function assetDisplayUrl(asset: unknown): string {
  const { path, url, cloudUrl } = asRecord(asset)
  return displayUrl(path) || displayUrl(url) || displayUrl(cloudUrl)
}

export function materialDisplayUrl(data: unknown): string {
  const { filePath, objectUrl } = asRecord(data)
  return displayUrl(trimmedText(filePath) || objectUrl)
}

const SIZE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

export function formatFileSize(bytes: unknown): string {
  if (!isFiniteNumber(bytes) || bytes < 0) return ''
  const unit = Math.max(
    0,
    SIZE_UNITS.findLastIndex((_, power) => bytes >= 1024 ** power),
  )
  return `${Number((bytes / 1024 ** unit).toFixed(unit === 0 ? 0 : 1))} ${SIZE_UNITS[unit]}`
}

import { posix } from 'node:path'
import { cleanMimeType } from './generated-media-validation.ts'

export const UNKNOWN_MIME_TYPE = 'application/octet-stream'

const MIME_TYPE_OF_EXTENSION: Readonly<Record<string, string>> = {
  '.aac': 'audio/aac',
  '.avif': 'image/avif',
  '.flac': 'audio/flac',
  '.gif': 'image/gif',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.m4a': 'audio/mp4',
  '.m4v': 'video/mp4',
  '.mov': 'video/quicktime',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.ogg': 'audio/ogg',
  '.opus': 'audio/ogg',
  '.pcm': 'audio/L16',
  '.png': 'image/png',
  '.wav': 'audio/wav',
  '.webm': 'video/webm',
  '.webp': 'image/webp',
}

export const FALLBACK_MIME_TYPES = Object.freeze({ image: 'image/png', video: 'video/mp4', audio: 'audio/mpeg' })

export const isGenericMimeType = (mimeType: string): boolean =>
  ['', UNKNOWN_MIME_TYPE, 'binary/octet-stream'].includes(mimeType)

export function preferredMimeType(...candidates: unknown[]): string {
  const cleaned = candidates.map(cleanMimeType)
  return cleaned.find((mimeType) => !isGenericMimeType(mimeType)) ?? cleaned.find(Boolean) ?? UNKNOWN_MIME_TYPE
}

export function inferMimeTypeFromUrl(address: string): string {
  const path = URL.canParse(address) ? new URL(address).pathname : address.split(/[?#]/)[0]!
  return MIME_TYPE_OF_EXTENSION[posix.extname(path).toLowerCase()] ?? ''
}

export interface MediaBytes {
  readonly bytes: Buffer
  readonly mimeType: string
}

export const dataUrlOf = ({ bytes, mimeType }: MediaBytes): string =>
  `data:${mimeType};base64,${bytes.toString('base64')}`

/** Only a data URL on one line and without parameters. */
export function parseDataUrl(text: string): MediaBytes | undefined {
  const [head, mimeType = ''] = /^data:([^;]+);base64,/i.exec(text) ?? []
  const payload = head && text.slice(head.length)
  return payload && !/[\r\n]/.test(payload)
    ? { bytes: Buffer.from(payload, 'base64'), mimeType: mimeType.trim() }
    : undefined
}

export function decodeBase64Payload(text: string, fallbackMimeType: string): MediaBytes {
  const [head = '', mimeType = fallbackMimeType] = /^data:([^;]+);base64,/i.exec(text) ?? []
  return { bytes: Buffer.from(text.slice(head.length), 'base64'), mimeType }
}

/** The type and decoded size of a base64 data URL, without decoding it. */
export function measureDataUrl(text: string): { readonly mimeType: string; readonly sizeBytes: number } | undefined {
  const [head, mimeType] = /^data:([^;,]*)(?:;[^,]*)?;base64,/i.exec(text) ?? []
  const payload = head && text.slice(head.length).replace(/\s/g, '')
  return payload ? { mimeType: cleanMimeType(mimeType), sizeBytes: Buffer.byteLength(payload, 'base64') } : undefined
}

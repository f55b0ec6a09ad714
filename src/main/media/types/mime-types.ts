/*
 * Settles which media type an address or some bytes have, and moves bytes into and out of base64
 * data URLs. Types are found by file extension or picked from candidates, and an empty or generic
 * type counts as no real answer. The two decoders differ in strictness: one answers undefined for
 * text that is no data URL, the other takes such text as plain base64.
 */
import { posix } from 'node:path'
import { mimeTypesOf } from '#shared/media/media-types.ts'
import { cleanMimeType } from './generated-media-validation.ts'

export const UNKNOWN_MIME_TYPE = 'application/octet-stream'

const MIME_TYPES = mimeTypesOf([
  ...(['png', 'jpg', 'jpeg', 'webp', 'gif', 'avif'] as const),
  ...(['mp4', 'm4v', 'mov', 'webm'] as const),
  ...(['mp3', 'wav', 'm4a', 'aac', 'flac', 'ogg', 'opus', 'pcm'] as const),
])

export const FALLBACK_MIME_TYPES = Object.freeze({ image: 'image/png', video: 'video/mp4', audio: 'audio/mpeg' })

export const isGenericMimeType = (mimeType: string): boolean =>
  ['', UNKNOWN_MIME_TYPE, 'binary/octet-stream'].includes(mimeType)

export function preferredMimeType(...candidates: unknown[]): string {
  const cleaned = candidates.map(cleanMimeType)
  // The first specific type wins; failing that, the first that is not empty, and then the unknown
  // type. Of '', 'binary/octet-stream' and 'image/png' the last is chosen; without it the answer
  // is 'binary/octet-stream'.
  return cleaned.find((mimeType) => !isGenericMimeType(mimeType)) ?? cleaned.find(Boolean) ?? UNKNOWN_MIME_TYPE
}

export function inferMimeTypeFromUrl(address: string): string {
  const path = URL.canParse(address) ? new URL(address).pathname : address.split(/[?#]/)[0]!
  return MIME_TYPES.get(posix.extname(path).slice(1).toLowerCase()) ?? ''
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
  // White space must go first, because byteLength computes from the character count and the
  // padding: 'QUI=' gives 2.
  const payload = head && text.slice(head.length).replace(/\s/g, '')
  return payload ? { mimeType: cleanMimeType(mimeType), sizeBytes: Buffer.byteLength(payload, 'base64') } : undefined
}

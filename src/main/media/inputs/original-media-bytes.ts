import { codedError } from '#shared/kit/errors.ts'

const MAX_LIMIT_BYTES = 268_435_456
const DATA_URL_HEAD = /^data:[a-z0-9.+-]+\/[a-z0-9.+-]+;base64,/i

/** The two private forms in which the storage authority hands out a reference. */
export interface OwnedMediaSource {
  readonly __mainOwnedBytes?: unknown
  readonly dataUrl?: unknown
}

function fail(): never {
  throw codedError('HARNESS_MESSAGE_MEDIA_ORIGINAL_BYTES_UNAVAILABLE')
}

function decodeDataUrl(dataUrl: unknown, maxBytes: number): Buffer {
  if (typeof dataUrl !== 'string' || dataUrl.length > maxBytes * 2 + 512) return fail()
  const head = DATA_URL_HEAD.exec(dataUrl)?.[0] ?? fail()
  const payload = dataUrl.slice(head.length).replace(/[\t\r\n ]/g, '')
  const paddingAt = payload.indexOf('=')
  const digits = paddingAt < 0 ? payload.length : paddingAt
  if (Math.floor((digits * 3) / 4) > maxBytes) fail()
  const bytes = Buffer.from(payload, 'base64')
  // The decoder skips what it does not understand: only the way back shows that the text was canonical.
  const canonical = bytes.toString('base64')
  return payload === canonical || payload === canonical.replace(/={1,2}$/, '') ? bytes : fail()
}

/** Never opens a path or fetches an address. Owned bytes are answered as they are, without a copy. */
export function originalMediaBytes(asset: OwnedMediaSource, maxBytes: number): Buffer {
  if (!Number.isSafeInteger(maxBytes) || maxBytes < 1 || maxBytes > MAX_LIMIT_BYTES) fail()
  const isOwned = Object.hasOwn(asset, '__mainOwnedBytes')
  if (isOwned && Object.hasOwn(asset, 'dataUrl')) fail()
  const bytes = isOwned ? asset.__mainOwnedBytes : decodeDataUrl(asset.dataUrl, maxBytes)
  return Buffer.isBuffer(bytes) && bytes.length > 0 && bytes.length <= maxBytes ? bytes : fail()
}

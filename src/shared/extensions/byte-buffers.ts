import { isPlainObject } from '../kit/records.ts'

// The bridge carries bytes as `Uint8Array`s, and what an extension's frame sends and gets are `ArrayBuffer`s. Each end of
// the session's channel converts, and nothing behind it does.

/** The bytes of a view as a buffer of their own; copied only when the view shows a part of a larger one. */
export function arrayBufferOf({ buffer, byteOffset, byteLength }: Uint8Array): ArrayBuffer {
  const isWhole = buffer instanceof ArrayBuffer && byteLength === buffer.byteLength
  return isWhole ? buffer : new Uint8Array(new Uint8Array(buffer, byteOffset, byteLength)).buffer
}

export function withArrayBuffers(value: unknown): unknown {
  if (value instanceof Uint8Array) return arrayBufferOf(value)
  if (Array.isArray(value)) return value.map(withArrayBuffers)
  if (!isPlainObject(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, withArrayBuffers(member)]))
}

/** All buffers in a message, so that it can move them instead of copying. */
export function buffersIn(value: unknown): ArrayBuffer[] {
  if (value instanceof ArrayBuffer) return [value]
  if (Array.isArray(value)) return value.flatMap(buffersIn)
  return isPlainObject(value) ? Object.values(value).flatMap(buffersIn) : []
}

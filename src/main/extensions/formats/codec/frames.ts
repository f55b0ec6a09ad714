// What the codec and its caller send each other: the length of a header, the header as JSON, and a payload.

export const MAX_HEADER_BYTES = 8_192
const LENGTH_BYTES = 4

export interface Frame {
  readonly header: unknown
  readonly payload: Buffer
}

export function frameOf(header: object, payload: Uint8Array): readonly Uint8Array[] {
  const text = Buffer.from(JSON.stringify(header))
  const length = Buffer.alloc(LENGTH_BYTES)
  length.writeUInt32LE(text.length)
  return [length, text, payload]
}

/** Null for anything but a frame. */
export function readFrame(bytes: Buffer): Frame | null {
  if (bytes.length < LENGTH_BYTES) return null
  const length = bytes.readUInt32LE()
  const start = LENGTH_BYTES + length
  if (length === 0 || length > MAX_HEADER_BYTES || bytes.length < start) return null
  try {
    return { header: JSON.parse(bytes.toString('utf8', LENGTH_BYTES, start)), payload: bytes.subarray(start) }
  } catch {
    return null
  }
}

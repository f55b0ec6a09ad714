// What the main process and the programs for documents tell each other: a record as JSON, then the buffers in it. The
// channel that Node offers would copy them all at once, and hold the application for as long as that takes.

import type { Readable } from 'node:stream'
import { isPlainObject } from '#shared/kit/records.ts'

interface Outline {
  /** Each buffer is replaced by its place in `lengths`. */
  readonly value: unknown
  readonly lengths: readonly number[]
}

const PLACE = '$buffer'
const MAX_OUTLINE_BYTES = 1_048_576

/** The pieces of a message, to be written one after the other. */
export function messageOf(value: object): readonly Uint8Array[] {
  const buffers: Uint8Array[] = []
  const marked = (_key: string, member: unknown) =>
    member instanceof ArrayBuffer ? { [PLACE]: buffers.push(new Uint8Array(member)) - 1 } : member
  const text = JSON.stringify(value, marked)
  const lengths = buffers.map(({ length }) => length)
  const outline = Buffer.from(`{"value":${text},"lengths":${JSON.stringify(lengths)}}`)
  const size = Buffer.alloc(4)
  size.writeUInt32LE(outline.length)
  return [size, outline, ...buffers]
}

function withBuffers(value: unknown, buffers: readonly ArrayBuffer[]): unknown {
  if (Array.isArray(value)) return value.map((member) => withBuffers(member, buffers))
  if (!isPlainObject(value)) return value
  if (PLACE in value) return buffers[value[PLACE] as number]
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, withBuffers(member, buffers)]))
}

/** Asks for one piece after the other to be filled, and gives the message. */
function* pieces(maxBytes: number): Generator<Uint8Array, unknown, void> {
  const size = Buffer.alloc(4)
  yield size
  const outlineLength = size.readUInt32LE()
  if (outlineLength > MAX_OUTLINE_BYTES) throw new Error('the message is too long')
  const outline = Buffer.alloc(outlineLength)
  yield outline
  const { value, lengths } = JSON.parse(outline.toString('utf8')) as Outline
  if (lengths.reduce((sum, length) => sum + length, 0) > maxBytes) throw new Error('the message is too large')
  const buffers: ArrayBuffer[] = []
  for (const length of lengths) {
    const buffer = new ArrayBuffer(length)
    buffers.push(buffer)
    yield new Uint8Array(buffer)
  }
  return withBuffers(value, buffers)
}

/** The stream's first message. Fails when the stream ends before it. */
export async function readMessage(stream: Readable, maxBytes: number): Promise<unknown> {
  const wanted = pieces(maxBytes)
  let piece = wanted.next()
  let filled = 0
  for await (const chunk of stream as AsyncIterable<Buffer>) {
    let rest = chunk
    while (!piece.done && (rest.length > 0 || filled === piece.value.length)) {
      const part = rest.subarray(0, piece.value.length - filled)
      piece.value.set(part, filled)
      rest = rest.subarray(part.length)
      filled += part.length
      if (filled < piece.value.length) break
      piece = wanted.next()
      filled = 0
    }
    if (piece.done) return piece.value
  }
  throw new Error('the message is incomplete')
}

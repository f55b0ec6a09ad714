// The wire format of D-Bus. Arrays, structures and dictionary entries are lists here, a byte array is read as a
// buffer, and a variant is a pair of signature and value.

export type Variant = readonly [signature: string, value: unknown]

export const MESSAGE_TYPE = { call: 1, answer: 2, error: 3, signal: 4 } as const

export interface BusHeaders {
  readonly path?: string
  readonly interface?: string
  readonly member?: string
  readonly errorName?: string
  readonly replySerial?: number
  readonly destination?: string
  readonly sender?: string
  readonly signature?: string
}

export interface BusMessage extends BusHeaders {
  readonly type: number
  readonly serial: number
  readonly body: readonly unknown[]
}

/** In the order of their codes, which begin at 1. */
const HEADER_FIELDS = [
  ['path', 'o'],
  ['interface', 's'],
  ['member', 's'],
  ['errorName', 's'],
  ['replySerial', 'u'],
  ['destination', 's'],
  ['sender', 's'],
  ['signature', 'g'],
] as const
const HEADER_SIGNATURE = 'yyyyuua(yv)'
const LITTLE_ENDIAN = 0x6c
/**
 * Four single bytes, two words and the length of the field array: 4 + 8 + 4.
 */
const FIXED_HEADER_BYTES = 16

/**
 * Strings, object paths and arrays align to 4 because they begin with a four-byte length; a
 * signature and a variant begin with a one-byte length.
 */
const alignmentOf = (type: string) => (/^[ygv]/.test(type) ? 1 : /^[nq]/.test(type) ? 2 : /^[({xtd]/.test(type) ? 8 : 4)
const alignUp = (offset: number, alignment: number) => Math.ceil(offset / alignment) * alignment

/** "sa{sv}" is "s" and "a{sv}". */
function completeTypes(signature: string): string[] {
  const types: string[] = []
  let [start, depth] = [0, 0]
  for (const [index, code] of Array.from(signature).entries()) {
    depth += Number('({'.includes(code)) - Number(')}'.includes(code))
    // An "a" is no type by itself, so `start` stays on it until its item type is complete. The old
    // `start` is read before the assignment in the second argument moves it.
    if (depth === 0 && code !== 'a') types.push(signature.slice(start, (start = index + 1)))
  }
  return types
}

/**
 * Padding is counted from the start of this buffer, so a body marshalled apart from its header
 * fits only where it begins at a multiple of 8.
 */
function marshal(signature: string, values: readonly unknown[]): Buffer {
  const chunks: Buffer[] = []
  let length = 0

  function put(bytes: Buffer): Buffer {
    chunks.push(bytes)
    length += bytes.length
    return bytes
  }
  const align = (type: string) => put(Buffer.alloc(alignUp(length, alignmentOf(type)) - length))
  const writeAll = (types: string, items: unknown) =>
    completeTypes(types).forEach((type, index) => write(type, (items as unknown[])[index]))

  function writeArray(itemType: string, items: unknown): void {
    // Holds the place of the size, which is filled in once the items are written; `put` returns
    // the same buffer that `concat` copies at the end.
    const size = put(Buffer.alloc(4))
    align(itemType)
    // Taken after the padding, since the size counts the items alone. Even an empty array keeps
    // that padding.
    const start = length
    if (itemType === 'y') put(Buffer.from(items as Uint8Array))
    else for (const item of items as unknown[]) write(itemType, item)
    size.writeUInt32LE(length - start)
  }

  function write(type: string, value: unknown): void {
    align(type)
    if (type === 'y') put(Buffer.of(Number(value)))
    else if ('bui'.includes(type)) put(Buffer.alloc(4)).writeUInt32LE(Number(value) >>> 0)
    else if ('sog'.includes(type)) {
      // The length leaves out the closing zero byte: "ab" as "s" becomes 2, 0, 0, 0, "a", "b", 0.
      write(type === 'g' ? 'y' : 'u', Buffer.byteLength(value as string))
      put(Buffer.from(`${value as string}\0`))
    } else if (type === 'v') writeAll(`g${(value as Variant)[0]}`, value)
    else if (type.startsWith('a')) writeArray(type.slice(1), value)
    else writeAll(type.slice(1, -1), value)
  }

  writeAll(signature, values)
  return Buffer.concat(chunks)
}

/**
 * Offsets are relative to `bytes`, which must therefore start at a multiple of 8 within the
 * message.
 */
function unmarshal(bytes: Buffer, signature: string, littleEndian: boolean): unknown[] {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
  let offset = 0
  const take = (count: number) => bytes.subarray(offset, (offset += count))

  function readArray(itemType: string): unknown {
    const size = read('u') as number
    offset = alignUp(offset, alignmentOf(itemType))
    // A view of the message's memory, not a copy.
    if (itemType === 'y') return take(size)
    const items: unknown[] = []
    for (const end = offset + size; offset < end;) items.push(read(itemType))
    return items
  }

  function read(type: string): unknown {
    offset = alignUp(offset, alignmentOf(type))
    if (type === 'y') return view.getUint8(offset++)
    // The offset moves on first, and subtracting 4 gives back where the number starts.
    if (type === 'i') return view.getInt32((offset += 4) - 4, littleEndian)
    if (type === 'u') return view.getUint32((offset += 4) - 4, littleEndian)
    if (type === 'b') return read('u') === 1
    if ('sog'.includes(type))
      return take((read(type === 'g' ? 'y' : 'u') as number) + 1)
        .subarray(0, -1)
        .toString()
    if (type === 'v') {
      const inner = read('g') as string
      return [inner, read(inner)]
    }
    if (type.startsWith('a')) return readArray(type.slice(1))
    // No message that we read has a number of another width that matters.
    return type.length === 1 ? take(alignmentOf(type)) : completeTypes(type.slice(1, -1)).map(read)
  }

  return completeTypes(signature).map(read)
}

export function encodeMessage(message: BusMessage): Buffer {
  // Marshalled first, because the header carries the body's length.
  const body = marshal(message.signature ?? '', message.body)
  // Codes are positions plus one, so a reply serial of 7 becomes [5, ["u", 7]]. Absent, empty and
  // zero values are left out.
  const fields = HEADER_FIELDS.flatMap(([name, type], index) =>
    message[name] ? [[index + 1, [type, message[name]]]] : [],
  )
  const header = marshal(HEADER_SIGNATURE, [LITTLE_ENDIAN, message.type, 0, 1, body.length, message.serial, fields])
  return Buffer.concat([header, Buffer.alloc(alignUp(header.length, 8) - header.length), body])
}

/** The first message of the bytes with its length; null while it is incomplete. */
export function decodeMessage(bytes: Buffer): { message: BusMessage; length: number } | null {
  if (bytes.length < FIXED_HEADER_BYTES) return null
  const littleEndian = bytes[0] === LITTLE_ENDIAN
  const word = (offset: number) => (littleEndian ? bytes.readUInt32LE(offset) : bytes.readUInt32BE(offset))
  // The word at 12 is the size of the field array. With 61 bytes of fields the header ends at 77
  // and the body starts at 80.
  const bodyStart = alignUp(FIXED_HEADER_BYTES + word(12), 8)
  const length = bodyStart + word(4)
  // The caller can try again with more bytes; any beyond `length` belong to the next message and
  // are not read here.
  if (bytes.length < length) return null
  const fields = unmarshal(bytes, HEADER_SIGNATURE, littleEndian)[6] as [number, Variant][]
  const headers: BusHeaders = Object.fromEntries(
    fields.map(([code, [, value]]) => [HEADER_FIELDS[code - 1]?.[0] ?? 'other', value]),
  )
  // Without a signature there are no types to read, and the body is an empty list.
  const body = unmarshal(bytes.subarray(bodyStart, length), headers.signature ?? '', littleEndian)
  return { message: { ...headers, type: bytes.readUInt8(1), serial: word(8), body }, length }
}

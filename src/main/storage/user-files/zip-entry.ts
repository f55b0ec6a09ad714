/*
 * Pulls one named entry out of a ZIP container that is held whole in memory. The reader looks for
 * the end record from the back of the buffer, follows it to the central directory and walks that
 * lazily, so it stops at the first name that matches byte for byte. The entry's local header then
 * leads to its data, which is inflated when needed.
 */
import { inflateRawSync } from 'node:zlib'

const END_SIGNATURE = 0x06054b50
const DIRECTORY_SIGNATURE = 0x02014b50
const LOCAL_SIGNATURE = 0x04034b50
const END_RECORD_BYTES = 22
const MAX_COMMENT_BYTES = 65_535
const STORED = 0
const DEFLATED = 8

interface DirectoryEntry {
  readonly name: Buffer
  readonly method: number
  readonly compressedSize: number
  readonly localHeader: number
}

/** One entry of the ZIP container of a Word document. No ZIP64, no decryption and no check of the CRC. */
export function readZipEntry(bytes: Buffer, name: string, maxBytes: number): Buffer {
  const wanted = Buffer.from(name)
  for (const entry of directoryEntries(bytes)) {
    if (entry.name.equals(wanted)) return unpack(bytes, entry, maxBytes)
  }
  throw new Error(`DOCX 内没有找到 ${name}。`)
}

function findEndRecord(bytes: Buffer): number {
  const last = bytes.length - END_RECORD_BYTES
  // A comment of up to 65,535 bytes may follow the end record, hence the search backwards from the
  // last possible place. A buffer under 22 bytes makes `last` negative, so nothing is read and the
  // error below is thrown.
  for (let offset = last; offset >= Math.max(0, last - MAX_COMMENT_BYTES); offset -= 1) {
    if (bytes.readUInt32LE(offset) === END_SIGNATURE) return offset
  }
  throw new Error('DOCX 文件结构不完整：没有找到 ZIP 目录。')
}

function* directoryEntries(bytes: Buffer): Generator<DirectoryEntry> {
  const end = findEndRecord(bytes)
  let offset = bytes.readUInt32LE(end + 16)
  for (let left = bytes.readUInt16LE(end + 10); left > 0; left -= 1) {
    if (!hasHeader(bytes, offset, 46, DIRECTORY_SIGNATURE)) throw new Error('DOCX 文件结构不完整：中央目录损坏。')
    const nameEnd = offset + 46 + bytes.readUInt16LE(offset + 28)
    yield {
      name: bytes.subarray(offset + 46, nameEnd),
      method: bytes.readUInt16LE(offset + 10),
      compressedSize: bytes.readUInt32LE(offset + 20),
      localHeader: bytes.readUInt32LE(offset + 42),
    }
    offset = nameEnd + bytes.readUInt16LE(offset + 30) + bytes.readUInt16LE(offset + 32)
  }
}

function unpack(bytes: Buffer, { method, compressedSize, localHeader }: DirectoryEntry, maxBytes: number): Buffer {
  if (!hasHeader(bytes, localHeader, 30, LOCAL_SIGNATURE)) throw new Error('DOCX 文件结构不完整：本地文件头损坏。')
  // The local header has its own name and extra lengths, and its extra field may differ in size
  // from the directory's.
  const start = localHeader + 30 + bytes.readUInt16LE(localHeader + 26) + bytes.readUInt16LE(localHeader + 28)
  const data = bytes.subarray(start, start + compressedSize)
  if (method === STORED) return data
  if (method !== DEFLATED) throw new Error(`DOCX 压缩方式暂不支持：${method}`)
  try {
    // Output beyond `maxBytes` makes zlib throw, so damaged and oversized data end in the same
    // error.
    return inflateRawSync(data, { maxOutputLength: maxBytes })
  } catch (cause) {
    throw new Error('DOCX 正文已损坏或过大，无法读取。', { cause })
  }
}

function hasHeader(bytes: Buffer, offset: number, length: number, signature: number): boolean {
  return offset + length <= bytes.length && bytes.readUInt32LE(offset) === signature
}

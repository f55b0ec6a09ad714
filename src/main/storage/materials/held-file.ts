import { fsync, read, write } from 'node:fs'
import { promisify } from 'node:util'
import type { StableFileHandle } from '#main/platform/files/owned-files.ts'
import { STREAM_CHUNK_BYTES } from '#main/platform/files/stable-reads.ts'

// A material can be gigabytes: it moves in pieces, each on a system thread, so that no window stands still.

const readAt = promisify(read)
const writeAt = promisify(write)
const flush = promisify(fsync)

/** A piece is valid until the next one is asked for. The file is proved unchanged after the last. */
async function* piecesOf(source: StableFileHandle, whenShort: string): AsyncGenerator<[Buffer, position: number]> {
  const size = Number(source.size)
  const piece = Buffer.allocUnsafe(Math.min(size, STREAM_CHUNK_BYTES))
  for (let position = 0; position < size;) {
    const { bytesRead } = await readAt(source.descriptor, piece, 0, Math.min(piece.length, size - position), position)
    if (bytesRead === 0) throw new Error(whenShort)
    yield [piece.subarray(0, bytesRead), position]
    position += bytesRead
  }
  source.verify()
}

/** Answers bytes that share their memory with nothing else, and closes the file. */
export async function readHeldFile(source: StableFileHandle, onPiece?: (piece: Buffer) => void): Promise<Uint8Array> {
  try {
    const bytes = new Uint8Array(Number(source.size))
    for await (const [piece, position] of piecesOf(source, '受控文件读取不完整。')) {
      bytes.set(piece, position)
      onPiece?.(piece)
    }
    return bytes
  } finally {
    source.close()
  }
}

export interface CopyTerms {
  readonly whenReadShort: string
  readonly whenWriteShort: string
  /** Throwing stops the copy. */
  readonly beforePiece: () => void
}

/** Fills the open target and flushes it. */
export async function copyHeldFile(source: StableFileHandle, target: number, terms: CopyTerms): Promise<void> {
  for await (const [piece, position] of piecesOf(source, terms.whenReadShort)) {
    terms.beforePiece()
    for (let offset = 0; offset < piece.length;) {
      const { bytesWritten } = await writeAt(target, piece, offset, piece.length - offset, position + offset)
      if (bytesWritten === 0) throw new Error(terms.whenWriteShort)
      offset += bytesWritten
    }
  }
  await flush(target)
}

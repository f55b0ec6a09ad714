import { createHash } from 'node:crypto'
import { withOpenFile } from './atomic-publish.ts'
import { STREAM_CHUNK_BYTES } from './stable-reads.ts'

export interface FileDigest {
  readonly byteLength: number
  readonly digest: string
}

/** Reads a file of any size in pieces, beside the event loop. A piece is valid only until `onPiece` has settled. */
export function digestFile(path: string, onPiece?: (piece: Buffer) => unknown): Promise<FileDigest> {
  return withOpenFile(path, 'r', async (file) => {
    const hash = createHash('sha256')
    const buffer = Buffer.allocUnsafe(Math.min(STREAM_CHUNK_BYTES, (await file.stat()).size + 1))
    for (let byteLength = 0; ;) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length, byteLength)
      if (bytesRead === 0) return { byteLength, digest: hash.digest('hex') }
      const piece = buffer.subarray(0, bytesRead)
      hash.update(piece)
      await onPiece?.(piece)
      byteLength += bytesRead
    }
  })
}

export const sameDigest = (left: FileDigest, right: FileDigest | undefined): boolean =>
  left.byteLength === right?.byteLength && left.digest === right.digest

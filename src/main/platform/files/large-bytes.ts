import { createHash } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'

const BYTES_PER_TURN = 1_048_576

/** Copies the chunks into a buffer of its own, a little in each turn: a large video would hold the event loop. */
export async function joinInPieces(chunks: readonly Uint8Array[]): Promise<Buffer<ArrayBuffer>> {
  const joined = Buffer.allocUnsafeSlow(chunks.reduce((sum, chunk) => sum + chunk.length, 0))
  let filled = 0
  let filledAtLastTurn = 0
  for (const chunk of chunks) {
    for (let offset = 0; offset < chunk.length; offset += BYTES_PER_TURN) {
      if (filled - filledAtLastTurn >= BYTES_PER_TURN) {
        filledAtLastTurn = filled
        await nextTurn()
      }
      const piece = chunk.subarray(offset, offset + BYTES_PER_TURN)
      joined.set(piece, filled)
      filled += piece.length
    }
  }
  return joined
}

/** All of a stream, a little in each turn: a fast connection always has the next chunk ready. */
export async function readInTurns(stream: AsyncIterable<Uint8Array> | Iterable<Uint8Array>): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let readInThisTurn = 0
  for await (const chunk of stream) {
    chunks.push(chunk)
    readInThisTurn += chunk.length
    if (readInThisTurn < BYTES_PER_TURN) continue
    readInThisTurn = 0
    await nextTurn()
  }
  return joinInPieces(chunks)
}

/** The hex SHA-256, a little in each turn. */
export async function sha256InTurns(bytes: Uint8Array): Promise<string> {
  const hash = createHash('sha256')
  for (let offset = 0; offset < bytes.length; offset += BYTES_PER_TURN) {
    if (offset > 0) await nextTurn()
    hash.update(bytes.subarray(offset, offset + BYTES_PER_TURN))
  }
  return hash.digest('hex')
}

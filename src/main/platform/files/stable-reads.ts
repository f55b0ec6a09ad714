/*
 * Reads a file through one descriptor while hashing it with SHA-256, and answers its identity
 * together with, on request, its bytes. The path is proven ordinary before the open, the
 * descriptor is matched to that proof, and both are compared again after the last byte. A caller
 * therefore gets a result only if path and object still agree at the end. The two shorter readers
 * are thin calls of the streaming one.
 */
import { createHash } from 'node:crypto'
import { type BigIntStats, closeSync, openSync, readSync, realpathSync } from 'node:fs'
import { resolve } from 'node:path'
import { fileError, type StageHook } from './failures.ts'
import { descriptorStatus, isSingleLinkFile, linkStatus, pathPrefixes, sameObject, samePath } from './paths.ts'

export const STREAM_CHUNK_BYTES = 1_048_576
/**
 * 16 MiB, applied when the caller gives no `maxBytes`.
 */
export const DEFAULT_MATERIALIZE_BYTES = 16_777_216

export interface ContentFileIdentity {
  /**
   * Decimal strings of the bigint stat values, so no digit is lost and the record can go into
   * JSON.
   */
  readonly dev: string
  readonly ino: string
  readonly size: string
  readonly sha256: string
}

export interface StableReadOptions {
  /** Bounds only reads that answer the content. */
  readonly maxBytes?: number
  readonly inject?: StageHook<'stable-read-opened', { readonly filePath: string }>
}

/** A single-link regular file reached through ordinary folders. The refusals carry their code as the message. */
export function assertOrdinaryFilePath(filePath: string): { readonly resolved: string; readonly stat: BigIntStats } {
  const resolved = resolve(filePath)
  let stat: BigIntStats | undefined
  // Walks the prefixes of the path. Whatever precedes another prefix must be a directory; the last
  // one leaves the loop unjudged and must be a single-link file below.
  for (const prefix of pathPrefixes(resolved)) {
    if (stat && !stat.isDirectory()) throw new Error('PORTABLE_SOURCE_PATH_INVALID')
    stat = linkStatus(prefix)
    if (stat.isSymbolicLink()) throw new Error('PORTABLE_SOURCE_REPARSE_INVALID')
  }
  if (!stat || !isSingleLinkFile(stat)) throw new Error('PORTABLE_SOURCE_NOT_ORDINARY')
  // Compares the whole path with what the system resolves it to, which catches a redirection that
  // no prefix showed as a symbolic link.
  if (!samePath(realpathSync.native(resolved), resolved)) throw new Error('PORTABLE_SOURCE_REPARSE_INVALID')
  return { resolved, stat }
}

function hashInPieces(descriptor: number, size: number, content: Buffer | undefined): string {
  const hash = createHash('sha256')
  // One buffer serves all pieces, so memory stays at 1 MiB however large the file is. A size of
  // 2,500,000 takes two full pieces and one of 402,848 bytes, if no read comes up short.
  const piece = Buffer.allocUnsafe(Math.min(size, STREAM_CHUNK_BYTES))
  for (let position = 0; position < size;) {
    const count = readSync(descriptor, piece, 0, Math.min(piece.length, size - position), position)
    // No bytes before the expected size means that the file shrank after it was opened.
    if (count === 0) throw fileError('PORTABLE_SOURCE_CHANGED')
    // A read may fill only part of the buffer; the rest holds old or uninitialised memory and must
    // stay out of the hash.
    hash.update(piece.subarray(0, count))
    if (content) piece.copy(content, position, 0, count)
    position += count
  }
  return hash.digest('hex')
}

/**
 * `opened` must date from before the first read. Size and modification time reveal a rewrite in
 * place, the object at the path reveals a swap.
 */
function assertUnchanged(descriptor: number, filePath: string, opened: BigIntStats): void {
  const held = descriptorStatus(descriptor)
  const atPath = assertOrdinaryFilePath(filePath).stat
  const sameContent = held.size === opened.size && held.mtimeNs === opened.mtimeNs && held.nlink === 1n
  if (!sameObject(held, opened) || !sameObject(atPath, opened) || !sameContent) {
    throw fileError('PORTABLE_SOURCE_CHANGED', '项目文件读取期间发生变化。 ')
  }
}

/** Reads the file once, hashing it, and proves that it stayed one unchanged ordinary file meanwhile. */
export function stableStreamFile(
  filePath: string,
  options: StableReadOptions & { readonly materialize?: boolean } = {},
): { readonly identity: ContentFileIdentity; readonly bytes?: Buffer } {
  const { materialize = false, maxBytes = DEFAULT_MATERIALIZE_BYTES, inject } = options
  const { resolved, stat: proven } = assertOrdinaryFilePath(filePath)
  const descriptor = openSync(resolved, 'r')
  try {
    const opened = descriptorStatus(descriptor)
    // Another file may have taken the name between the path check and the open.
    if (!isSingleLinkFile(opened) || !sameObject(opened, proven)) throw fileError('PORTABLE_SOURCE_CHANGED')
    // Checked before the buffer is allocated. A file of exactly `maxBytes` passes.
    if (materialize && opened.size > maxBytes) {
      throw fileError('PORTABLE_MATERIALIZE_LIMIT_EXCEEDED', '项目文件超过读取上限。 ')
    }
    // Runs after the opening status is recorded and before the first byte is read, so a change
    // made here falls within the span that `assertUnchanged` compares.
    inject?.('stable-read-opened', { filePath: resolved })
    const bytes = materialize ? Buffer.alloc(Number(opened.size)) : undefined
    const sha256 = hashInPieces(descriptor, Number(opened.size), bytes)
    assertUnchanged(descriptor, resolved, opened)
    const identity = { dev: String(opened.dev), ino: String(opened.ino), size: String(opened.size), sha256 }
    return { identity: Object.freeze(identity), ...(bytes && { bytes }) }
  } finally {
    closeSync(descriptor)
  }
}

export function stableReadFile(
  filePath: string,
  options?: StableReadOptions,
): { readonly identity: ContentFileIdentity; readonly bytes: Buffer } {
  const { identity, bytes } = stableStreamFile(filePath, { ...options, materialize: true })
  return { identity, bytes: bytes! }
}

export function stableFileIdentity(filePath: string, options?: Pick<StableReadOptions, 'inject'>): ContentFileIdentity {
  return stableStreamFile(filePath, { inject: options?.inject }).identity
}

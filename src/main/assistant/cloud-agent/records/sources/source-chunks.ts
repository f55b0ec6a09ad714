/*
 * Cuts a canvas file into base64 pieces, checks single pieces, and joins a full set back into
 * text. Each piece carries its own digest plus facts about the whole file, so it can be checked
 * alone and also matched with its neighbours. `cutSource` and `joinSource` are inverses for UTF-8
 * text: the first splits by a fixed chunk size, the second demands the full order, length and file
 * digest before it decodes. `assertNextChunk` guards the order while pieces arrive one at a time.
 */
import { sha256 } from '#primitives'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { matches } from '#shared/kit/records.ts'
import { type AcceptedToolIdentity } from '../../../records/tools/accepted-identity.ts'
import type { QueryStorageBinding } from '../../../context/saved-canvas/storage-binding.ts'
import { toolIdentityOf } from '../../plans/plan-fields.ts'
import { DIGEST, exact, fail } from '../../schema/fields.ts'
import { misfit } from '../../schema/run-records.ts'
import { cleanImmutableQueryData } from '../../wire/verified-queries.ts'
import { cleanSealedReference } from '../queries/openings.ts'
import type { SealedReference } from '../queries/read-records.ts'
import { countOf, isWithin, LIMITS, ownIfFrozen } from '../queries/slices.ts'

// A canvas file byte for byte, in pieces that fit into a line of the journal.

const CHUNK_SCHEMA = 'assistant-provider-mutation-source-chunk-v2'
const FIELDS = [
  'schema',
  'identity',
  'queryReference',
  'fileDigest',
  'index',
  'count',
  'totalBytes',
  'contentBase64',
  'chunkDigest',
] as const

/** What the pieces of one file have in common. */
export interface SavedSource {
  readonly identity: AcceptedToolIdentity
  readonly queryReference: SealedReference
  /**
   * SHA-256 of the whole file, not of one piece; `joinSource` compares it with the joined bytes.
   */
  readonly fileDigest: string
  /** Under which the file was read. */
  readonly storageBinding?: QueryStorageBinding
}

export interface SourceChunk extends SavedSource {
  readonly schema: typeof CHUNK_SCHEMA
  readonly index: number
  readonly count: number
  readonly totalBytes: number
  readonly contentBase64: string
  readonly chunkDigest: string
}

const bytesOf = ({ contentBase64 }: Pick<SourceChunk, 'contentBase64'>): Buffer => Buffer.from(contentBase64, 'base64')

export const cleanSourceChunk = (value: unknown): SourceChunk =>
  cleanImmutableQueryData(CHUNK_SCHEMA, value, (given) => {
    const chunk = exact(given, FIELDS, ['storageBinding'], 'mutation source chunk') as SourceChunk
    toolIdentityOf(chunk.identity)
    cleanSealedReference(chunk.queryReference)
    const { chunkDigest, contentBase64, count, fileDigest, index, schema, totalBytes } = chunk
    // These checks need no decoding. The length limit on the base64 text comes first, so an
    // oversized string is refused before a buffer is made from it.
    const isPlanned =
      schema === CHUNK_SCHEMA &&
      matches(fileDigest, DIGEST) &&
      matches(chunkDigest, DIGEST) &&
      isWithin(totalBytes, 1, LIMITS.totalBytes) &&
      count === countOf(totalBytes) &&
      isWithin(index, 0, count - 1) &&
      typeof contentBase64 === 'string' &&
      contentBase64.length <= LIMITS.base64Bytes
    if (!isPlanned) fail('INVALID', 'mutation source chunk is outside its plan')
    const bytes = bytesOf(chunk)
    const { chunkDigest: _own, ...body } = chunk
    // Each piece but the last must be full. If a chunk held 100 bytes, a file of 250 would need
    // lengths 100, 100 and 50, the last from min(100, 250 - 200). Encoding the bytes again catches
    // text that Node's lenient base64 decoder would accept though it isn't the canonical form. The
    // digest covers every field except itself.
    const isWhole =
      bytes.length === Math.min(LIMITS.chunkBytes, totalBytes - index * LIMITS.chunkBytes) &&
      bytes.toString('base64') === contentBase64 &&
      digest(CHUNK_SCHEMA, body) === chunkDigest
    return isWhole
      ? (ownIfFrozen(given, chunk) as SourceChunk)
      : misfit('mutation source chunk differs from its digest')
  })

/** The same file always gives the same pieces. */
export function cutSource(source: SavedSource, bytes: Buffer): readonly SourceChunk[] {
  const totalBytes = bytes.length
  const count = countOf(totalBytes)
  return Array.from({ length: count }, (_, index) => {
    // `subarray` stops at the end of the buffer, so the last piece is simply shorter, without
    // padding.
    const slice = bytes.subarray(index * LIMITS.chunkBytes, (index + 1) * LIMITS.chunkBytes)
    const plan = { index, count, totalBytes, contentBase64: slice.toString('base64') }
    const body = { schema: CHUNK_SCHEMA, ...source, ...plan }
    // Fresh pieces go through the same check as given ones, so a file beyond the limits fails here
    // and yields no pieces.
    return cleanSourceChunk(deepFreeze({ ...body, chunkDigest: digest(CHUNK_SCHEMA, body) }))
  })
}

/** What all pieces of one file say alike. */
const fileOf = ({ chunkDigest: _own, contentBase64: _bytes, index: _place, ...file }: SourceChunk): string =>
  canonicalJson(file)

export const assertNextChunk = (earlier: readonly SourceChunk[], chunk: SourceChunk): void => {
  // The index must equal the number of pieces held: after two pieces, only index 2 fits. With none
  // held, the piece is compared with itself, so the index alone decides and must be 0.
  const isNext = chunk.index === earlier.length && fileOf(earlier[0] ?? chunk) === fileOf(chunk)
  if (!isNext) misfit('mutation source chunk is out of order')
}

/** The text of the file that cleaned pieces make up. */
export function joinSource(chunks: readonly SourceChunk[]): string {
  // Callers must pass at least one piece; an empty list has no first one to compare with.
  const first = chunks[0]!
  const file = fileOf(first)
  const isWhole = chunks.every((chunk, index) => chunk.index === index && fileOf(chunk) === file)
  const bytes = Buffer.concat(chunks.map(bytesOf))
  // Matching pieces alone aren't enough: a set that lacks its tail has correct indexes but too few
  // bytes. The digest then ties the joined bytes to the file that the pieces name.
  if (!isWhole || bytes.length !== first.totalBytes || sha256(bytes) !== first.fileDigest) {
    return misfit('mutation source differs from its file digest')
  }
  try {
    // `fatal` turns malformed UTF-8 into an error where the default would put in replacement
    // characters. `ignoreBOM: true` keeps a leading byte order mark in the text, so no byte of the
    // file is lost.
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch (error) {
    return fail('TAIL_INVALID', 'mutation source is no text', error)
  }
}

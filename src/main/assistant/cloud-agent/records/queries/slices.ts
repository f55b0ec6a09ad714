import { createHash } from 'node:crypto'
import { canonicalJson, deepFreeze, digest, isFrozenJson } from '#shared/kit/canonical-json.ts'
import { matches } from '#shared/kit/records.ts'
import type { Steps } from '#shared/kit/steps.ts'
import { compareCodeUnits } from '#shared/kit/values.ts'
import { sameCanonical, DIGEST, fail, type RunStoreFault } from '../../schema/fields.ts'
import { misfit } from '../../schema/run-records.ts'
import type { Slice } from './read-records.ts'

// A capture is larger than a line of the journal may be. Its canonical bytes are cut into pieces, always in the same way,
// and put together again only when every byte is there.

export const LIMITS = Object.freeze({
  chunkBytes: 32_768,
  base64Bytes: 65_536,
  chunks: 256,
  totalBytes: 8_388_608,
})

/** A plain digest over bytes, not over a record. */
export const byteDigest = (domain: string, bytes: Buffer): string =>
  createHash('sha256').update(`${domain}\0`).update(bytes).digest('hex')

/** The canonical text of plain data that nobody else holds, in parts that are written quickly. */
function* canonicalParts(value: unknown, depth = 3): Generator<string, void, undefined> {
  if (depth === 0 || typeof value !== 'object' || value === null) {
    yield canonicalJson(deepFreeze(value))
    return
  }
  const isList = Array.isArray(value)
  const members = Object.entries(value)
  if (!isList) members.sort(([a], [b]) => compareCodeUnits(a, b))
  yield isList ? '[' : '{'
  for (const [index, [key, member]] of members.entries()) {
    yield `${index === 0 ? '' : ','}${isList ? '' : `${JSON.stringify(key)}:`}`
    yield* canonicalParts(member, depth - 1)
  }
  yield isList ? ']' : '}'
}

/** The canonical bytes of a record, if they fit into a journal. */
export function* canonicalBytes(value: unknown): Steps<Buffer> {
  const parts: Buffer[] = []
  for (const part of canonicalParts(value)) {
    parts.push(Buffer.from(part))
    yield
  }
  const bytes = Buffer.concat(parts)
  return bytes.length <= LIMITS.totalBytes ? bytes : fail('INVALID', 'captured canvas data is too large')
}

export const countOf = (totalBytes: number): number => Math.ceil(totalBytes / LIMITS.chunkBytes)

type SliceOf<Own> = Own & Slice & { readonly schema: string }

export function* cutIntoSlices<Own extends object>(
  schema: string,
  own: Own,
  bytes: Buffer,
  bundleDigest: string,
): Steps<readonly SliceOf<Own>[]> {
  const totalBytes = bytes.length
  const count = countOf(totalBytes)
  const slices: SliceOf<Own>[] = []
  for (let index = 0; index < count; index += 1) {
    const start = index * LIMITS.chunkBytes
    const slice = bytes.subarray(start, start + LIMITS.chunkBytes)
    const plan = { index, count, totalBytes, byteLength: slice.length, contentBase64: slice.toString('base64') }
    const body = { schema, ...own, bundleDigest, ...plan }
    slices.push(deepFreeze({ ...body, chunkDigest: digest(schema, body) }))
    yield
  }
  return slices
}

export const isWithin = (value: unknown, min: number, max: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max

/** Checks everything of a piece but whose it is. `fault` tells bytes that say something else than their plan. */
export function assertSlice(
  given: Readonly<Record<keyof Slice | 'schema', unknown>>,
  schema: string,
  fault: RunStoreFault,
): void {
  const { bundleDigest, byteLength, chunkDigest, contentBase64, count, index, totalBytes } = given
  const isPlanned =
    given.schema === schema &&
    matches(bundleDigest, DIGEST) &&
    matches(chunkDigest, DIGEST) &&
    isWithin(totalBytes, 1, LIMITS.totalBytes) &&
    count === countOf(totalBytes) &&
    isWithin(index, 0, count - 1) &&
    byteLength === Math.min(LIMITS.chunkBytes, totalBytes - index * LIMITS.chunkBytes) &&
    typeof contentBase64 === 'string' &&
    contentBase64.length <= LIMITS.base64Bytes
  if (!isPlanned) return fail('INVALID', 'provider query chunk is outside its plan')
  const bytes = Buffer.from(contentBase64, 'base64')
  if (bytes.length !== byteLength || bytes.toString('base64') !== contentBase64) {
    fail(fault, 'provider query chunk is not what its plan says')
  }
  const { chunkDigest: _own, ...body } = given
  if (digest(schema, body) !== chunkDigest) fail('IDENTITY_CONFLICT', 'provider query chunk digest differs')
}

/** The cleaned piece. One that nothing can change is kept as it is, so that it is known when it is met again. */
export const ownIfFrozen = (given: unknown, cleaned: object): object =>
  isFrozenJson(given as object) ? (given as object) : deepFreeze(cleaned)

/** What all pieces of one record have in common. */
export const isSameWhole = <Piece extends Slice>(
  first: Piece,
  next: Piece,
  facts: readonly (keyof Piece)[] = [],
): boolean =>
  [...facts, 'count' as const, 'totalBytes' as const, 'bundleDigest' as const].every((fact) =>
    sameCanonical(first[fact], next[fact]),
  )

/** The bytes of cleaned pieces, proved by the digest that all of them carry. */
export function joinSlices<Piece extends Slice>(
  domain: string,
  pieces: readonly Piece[],
  facts: readonly (keyof Piece)[],
): Buffer {
  const [first] = pieces
  const isWhole =
    first !== undefined &&
    pieces.length === first.count &&
    pieces.every((piece, index) => piece.index === index && isSameWhole(first, piece, facts))
  if (!isWhole) return misfit('captured canvas data is incomplete')
  const bytes = Buffer.concat(pieces.map(({ contentBase64 }) => Buffer.from(contentBase64, 'base64')))
  const isSame = bytes.length === first.totalBytes && byteDigest(domain, bytes) === first.bundleDigest
  return isSame ? bytes : misfit('captured canvas data differs from its digest')
}

/** The record that the bytes are the one canonical form of. */
export function* parseCanonicalBytes(bytes: Buffer): Steps<unknown> {
  let text: string
  let value: unknown
  try {
    text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
    value = JSON.parse(text)
  } catch (error) {
    return fail('TAIL_INVALID', 'captured canvas data is not JSON', error)
  }
  let end = 0
  for (const part of canonicalParts(value)) {
    if (!text.startsWith(part, end)) misfit('captured canvas data is not canonical')
    end += part.length
    yield
  }
  return end === text.length ? value : misfit('captured canvas data is not canonical')
}

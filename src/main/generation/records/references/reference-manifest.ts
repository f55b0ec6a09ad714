/*
 * Validates the list of reference files that one node hands to a run, and holds a stored list
 * against a new request. cleanManifest works on a clone, checks the account fields, passes each
 * source through cleanSource, and then compares every decoded origin with the manifest's own
 * account and app. sameSources validates the stored manifest again before it compares anything.
 */
import { sha256 } from '#primitives'
import type { MediaKind } from '#shared/canvas/types.ts'
import { KINDS } from '#shared/models/cloud/model-preferences.ts'
import type { ImageFacts } from '#shared/models/inputs/input-constraints.ts'
import { MAX_REFERENCES } from '#shared/models/inputs/input-profile.ts'
import { canonical, clone, exact, fail, id, integer, oneOf, sha } from '#shared/models/protocols/run-v2/core.ts'
import { list, text } from '#shared/kit/records.ts'
import { isMimeTypeOf } from '#main/media/inputs/media-metadata.ts'
import { cleanImageFacts } from './image-facts.ts'
import { decode, type MediaOrigin } from './media-origin.ts'
import type { ResolvedReference, RunRequest } from './types.ts'

/**
 * 256 MiB, that is 256 × 1024 × 1024. The lower bound in cleanSource is 1, so an empty file is
 * refused.
 */
export const MAX_SOURCE_BYTES = 268_435_456

export interface ReferenceSource {
  readonly sourceIndex: number
  readonly sourceAssetId: string
  readonly kind: MediaKind
  readonly sha256: string
  /** Detected from the bytes. */
  readonly mimeType: string
  readonly sizeBytes: number
  /** The media origin text of a generated file. */
  readonly origin: string | null
  readonly imageFacts?: ImageFacts
}

/** The reference files of one node, as they were read for one account. */
export interface ReferenceManifest {
  readonly accountDigest: string
  readonly appId: string
  readonly contextDigest: string
  readonly sources: readonly ReferenceSource[]
}

/**
 * Used twice: as required members of a source, and as the facts on which a source and its origin
 * must agree. A key added here takes effect in both places.
 */
const FILE_KEYS = ['kind', 'sha256', 'mimeType', 'sizeBytes'] as const

/**
 * The ids of stored preparation records come from this hash. Changing the prefix or the canonical
 * form would make clean refuse every record stored before.
 */
export const referenceHash = (value: unknown): string => sha256(`tessary-generation-reference-v1\n${canonical(value)}`)

export const originOf = ({ origin }: ReferenceSource): MediaOrigin | null => (origin === null ? null : decode(origin))

/** An invalid text counts too: it must be refused, never mistaken for a fresh local file. */
export const claimedOrigin = (asset: ResolvedReference): string | null => asset.cloudMediaOriginJson ?? null

export function cleanSource(value: unknown, index: number): ReferenceSource {
  const record = exact(clone(value), ['sourceIndex', 'sourceAssetId', ...FILE_KEYS, 'origin'], ['imageFacts'])
  // A source carries its own position, so a reordered list or one with a gap is refused: the third
  // source must say 2.
  if (record.sourceIndex !== index) fail('REFERENCE_IDENTITY')
  text(record.sourceAssetId, { maxLength: 512 }, () => fail('REFERENCE_IDENTITY'))
  const kind = oneOf(record.kind, KINDS)
  sha(record.sha256)
  if (!isMimeTypeOf(kind, record.mimeType)) fail('REFERENCE_MIME')
  integer(record.sizeBytes, 1, MAX_SOURCE_BYTES)
  if ('imageFacts' in record) {
    if (kind !== 'image') fail('REFERENCE_IDENTITY')
    cleanImageFacts(record.imageFacts)
  }
  const source = record as ReferenceSource
  const origin = originOf(source)
  return origin && FILE_KEYS.some((key) => origin[key] !== source[key]) ? fail('REFERENCE_ORIGIN') : source
}

export function cleanManifest(value: unknown): ReferenceManifest {
  const record = exact(clone(value), ['accountDigest', 'appId', 'contextDigest', 'sources'])
  sha(record.accountDigest)
  id(record.appId)
  sha(record.contextDigest)
  const sources = list(record.sources, { min: 1, max: MAX_REFERENCES }, cleanSource, () => fail('REFERENCE_LIMIT'))
  // This has to wait until here, because a single source does not know which account it was read
  // for.
  for (const origin of sources.map(originOf)) {
    if (origin && (origin.accountDigest !== record.accountDigest || origin.appId !== record.appId)) {
      fail('REFERENCE_ACCOUNT')
    }
  }
  return record as ReferenceManifest
}

/** Refuses a stored manifest that no longer describes the request's references. */
export function sameSources(manifest: ReferenceManifest, { referenceAssets = [] }: RunRequest): void {
  const { sources } = cleanManifest(manifest)
  // An asset without a content hash passes the hash test, since the source's own hash stands in
  // for it. Id, type and origin text must still match.
  const isSame = (asset: ResolvedReference, source: ReferenceSource) =>
    asset.id === source.sourceAssetId &&
    asset.type === source.kind &&
    (asset.contentSha256 ?? source.sha256) === source.sha256 &&
    claimedOrigin(asset) === source.origin
  // Order counts, and the length test comes first so that every index has a source. A request
  // without references never matches, as a manifest holds at least one.
  const areSame =
    referenceAssets.length === sources.length && referenceAssets.every((asset, index) => isSame(asset, sources[index]!))
  if (!areSame) fail('REFERENCE_CHANGED')
}

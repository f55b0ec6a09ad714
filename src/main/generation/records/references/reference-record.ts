/*
 * Tracks how far each reference file of a manifest has come on its way to the service, and turns a
 * finished record into pinned references. The entry at an index belongs to the manifest source at
 * the same index. initial builds the record, advance applies one event to one entry and returns a
 * new record, and pinned reads the confirmed files out. All three run clean, so a broken record or
 * an impossible step fails before anything is returned.
 */
import { clone, exact, fail, id, integer } from '#shared/models/protocols/run-v2/core.ts'
import { list, oneOf } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import { cleanRuntimeMediaMetadata, type RuntimeMediaMetadata } from '#main/media/inputs/media-metadata.ts'
import {
  cleanManifest,
  originOf,
  referenceHash,
  type ReferenceManifest,
  type ReferenceSource,
} from './reference-manifest.ts'
import type { PinnedReference } from './types.ts'

// How far the uploads of one manifest have come. "requested" is a dead end: an upload is never sent twice.

export const SCHEMA = 'generation-reference-preparation-v1'
/**
 * One record more makes cleanList fail; it does not drop the oldest.
 */
export const MAX_RECORDS = 128

/**
 * The asset id is null until the upload is acknowledged, and the metadata is null until it is
 * verified. nextEntry relies on the first rule, checkEntry enforces both.
 */
export type PreparationEntry =
  | { readonly phase: 'captured' | 'requested'; readonly assetId: null; readonly metadata: null }
  | { readonly phase: 'acknowledged'; readonly assetId: string; readonly metadata: null }
  | { readonly phase: 'verified'; readonly assetId: string; readonly metadata: RuntimeMediaMetadata }

export interface ReferencePreparation {
  readonly schema: typeof SCHEMA
  /** The hash of the manifest: the same files for the same context find the same record again. */
  readonly id: string
  /**
   * Starts at 0 and grows by one with each advance, whichever entry changed.
   */
  readonly version: number
  readonly manifest: ReferenceManifest
  readonly entries: readonly PreparationEntry[]
}

export type PreparationEvent =
  | { readonly type: 'requested'; readonly index: number }
  | { readonly type: 'acknowledged'; readonly index: number; readonly assetId: string }
  | { readonly type: 'metadata'; readonly index: number; readonly metadata: unknown }

const PHASES = ['captured', 'requested', 'acknowledged', 'verified'] as const

const malformed = () => fail('REFERENCE_PREPARATION')

/** The service must confirm exactly the bytes that were read. */
function checkMetadata(value: unknown, assetId: unknown, source: ReferenceSource): void {
  const { asset } = cleanRuntimeMediaMetadata(value)
  const origin = originOf(source)
  const hasSizeOf = (other: Pick<typeof asset, 'width' | 'height'>) =>
    other.width === asset.width && other.height === asset.height
  // Sides must be null for audio and set for the other kinds; the duration must be null for an
  // image and set for the others. So an 800 by 600 image passes only without a duration. Image
  // facts and an origin, where the source has them, must agree as well.
  const isConfirmed =
    asset.id === assetId &&
    asset.type === source.kind &&
    asset.sha256 === source.sha256 &&
    asset.mimeType === source.mimeType &&
    asset.sizeBytes === source.sizeBytes &&
    [asset.width, asset.height].every((side) => (side === null) === (source.kind === 'audio')) &&
    (asset.durationMs === null) === (source.kind === 'image') &&
    (!source.imageFacts || hasSizeOf(source.imageFacts)) &&
    (!origin || (origin.assetId === asset.id && hasSizeOf(origin) && origin.durationMs === asset.durationMs))
  if (!isConfirmed) fail('REFERENCE_METADATA')
}

/**
 * A source with an origin already has an asset id at the service, so it may never be in one of the
 * two phases before acknowledgement. Later its id must be the one the origin names; without an
 * origin only the form of the id is checked.
 */
function checkEntry(value: unknown, source: ReferenceSource): void {
  const entry = exact(value, ['phase', 'assetId', 'metadata'])
  const phase = oneOf(entry.phase, PHASES, malformed)
  const origin = originOf(source)
  if (phase === 'captured' || phase === 'requested') {
    if (entry.assetId !== null || origin) malformed()
  } else if (id(entry.assetId) !== (origin?.assetId ?? entry.assetId)) {
    malformed()
  }
  if (phase === 'verified') checkMetadata(entry.metadata, entry.assetId, source)
  else if (entry.metadata !== null) malformed()
}

export function clean(value: unknown): ReferencePreparation {
  const record = exact(clone(value), ['schema', 'id', 'version', 'manifest', 'entries'])
  if (record.schema !== SCHEMA) malformed()
  integer(record.version)
  const { sources } = cleanManifest(record.manifest)
  // Recomputed from the manifest, so a record whose manifest was changed after it was stored is
  // refused.
  if (record.id !== referenceHash(record.manifest)) malformed()
  const count = { min: sources.length, max: sources.length }
  list(record.entries, count, (entry, index) => checkEntry(entry, sources[index]!), malformed)
  return record as ReferencePreparation
}

export function cleanList(value: unknown): readonly ReferencePreparation[] {
  const records = list(value, { max: MAX_RECORDS }, clean, () => fail('REFERENCE_RECORD_LIMIT'))
  const ids = new Set(records.map((record) => record.id))
  // Equal ids mean two records for the same manifest. They are refused, not merged, because their
  // progress may differ.
  return ids.size === records.length ? records : fail('REFERENCE_RECORD_DUPLICATE')
}

export function initial(given: unknown): ReferencePreparation {
  const manifest = cleanManifest(given)
  // A generated file with an origin skips the upload and starts as acknowledged, waiting only for
  // its metadata.
  const entries = manifest.sources.map(originOf).map((origin) => ({
    phase: origin ? 'acknowledged' : 'captured',
    assetId: origin?.assetId ?? null,
    metadata: null,
  }))
  return clean({ schema: SCHEMA, id: referenceHash(manifest), version: 0, manifest, entries })
}

/**
 * Gives the replacement for one entry. New metadata is passed on unchecked here; the final clean
 * in advance compares it with the source.
 */
function nextEntry({ phase, assetId }: PreparationEntry, event: unknown): object {
  const outOfOrder = () => fail('REFERENCE_UPLOAD_STATE')
  switch (asRecord(event).type) {
    case 'requested':
      exact(event, ['type', 'index'])
      // Any phase but "captured" fails, including "requested" itself, whose upload may have
      // reached the service without an answer.
      return phase === 'captured' ? { phase: 'requested', assetId, metadata: null } : fail('REFERENCE_UPLOAD_UNKNOWN')
    case 'acknowledged': {
      const named = exact(event, ['type', 'index', 'assetId']).assetId
      return phase === 'requested' ? { phase: 'acknowledged', assetId: id(named), metadata: null } : outOfOrder()
    }
    case 'metadata': {
      const { metadata } = exact(event, ['type', 'index', 'metadata'])
      // Allowed for a verified entry too, so later metadata can replace the earlier, for example
      // with a new expiry.
      return assetId === null ? outOfOrder() : { phase: 'verified', assetId, metadata }
    }
    default:
      return outOfOrder()
  }
}

export function advance(value: unknown, event: unknown): ReferencePreparation {
  const record = clean(value)
  const changed = integer(asRecord(event).index, 0, record.entries.length - 1)
  const entries = record.entries.map((entry, index) => (index === changed ? nextEntry(entry, event) : entry))
  return clean({ ...record, version: record.version + 1, entries })
}

/** The references of a finished record, each of which the service keeps beyond `minimumExpiresAt`. */
export function pinned(value: unknown, minimumExpiresAt: number): readonly PinnedReference[] {
  const { manifest, entries } = clean(value)
  integer(minimumExpiresAt)
  // A single entry without metadata fails the whole call; there is no partial result.
  const assets = entries.map(({ metadata }) => metadata?.asset ?? fail('REFERENCE_NOT_READY'))
  return manifest.sources.map((source, index) => {
    const { id: assetId, type: kind, expiresAt, ...file } = assets[index]!
    // The earlier of the two expiries decides. Without an origin the file's own expiry simply
    // appears twice. An expiry equal to the minimum already counts as too early.
    const expiries = [expiresAt, originOf(source)?.expiresAt ?? expiresAt]
    if (expiries.some((expiry) => Date.parse(expiry) <= minimumExpiresAt)) fail('REFERENCE_EXPIRED')
    const { sourceIndex, sourceAssetId, imageFacts } = source
    return Object.freeze({ sourceIndex, sourceAssetId, assetId, kind, ...file, ...(imageFacts && { imageFacts }) })
  })
}

/** Whether the service will have dropped one of the record's own uploads by this time. */
export function hasExpired({ manifest, entries }: ReferencePreparation, time: number): boolean {
  // Entries without metadata never count as expired, and files with an origin are passed over
  // because they were not uploaded for this record.
  return entries.some(
    ({ metadata }, index) =>
      metadata && manifest.sources[index]!.origin === null && Date.parse(metadata.asset.expiresAt) <= time,
  )
}

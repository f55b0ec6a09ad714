/*
 * Turns a captured canvas into chunks and a seal for the journal, and rebuilds the capture from
 * those chunks. makeChunks cleans a copy, turns it into canonical bytes and cuts them;
 * rebuildCapture joins and parses them and cleans the result by the same rules. Bundles and first
 * pages are kept in shared stores under keys made from digests, so the seal and later reads can
 * find work that is already done. Long work is written as generators that yield between steps,
 * which a caller can run in pieces or at once. The folds at the end admit chunks in order and
 * accept just the seal that they can make again themselves.
 */
import { utf8Length } from '#primitives'
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import type { CapabilityDescriptor } from '#shared/assistant/facades/types.ts'
import { QUERY_SCHEMA } from '#shared/assistant/query/query-request.ts'
import { openQuerySession } from '#shared/assistant/query/query-session.ts'
import type { QueryPage, QueryRequest } from '#shared/assistant/query/types.ts'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { exactRecord, matches } from '#shared/kit/records.ts'
import { atOnce, type Steps } from '#shared/kit/steps.ts'
import { pickMembers } from '#shared/kit/values.ts'
import { restoreAssistantCanvasQueryInventoryReferencesV2 } from '../../../context/cloud-captures/capture-inventory.ts'
import type { CapturedBundle } from '../../../context/cloud-captures/capture-owner.ts'
import {
  captureLifetimeForPreparation,
  cleanAssistantCanvasQueryCaptureResultV2,
  copyAssistantCanvasQueryDataV2,
  publicScopeOf,
} from '../../../context/cloud-captures/capture-rules.ts'
import {
  type CanvasQueryReferences,
  restoreAssistantCanvasQueryReferencesV2,
  restoreQueryReferences,
} from '../../../context/query-references.ts'
import { DIGEST, exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import { misfit } from '../../schema/run-records.ts'
import type { FoldRecord, ProviderStartDescriptor } from '../../types.ts'
import {
  bundleIdentity,
  bundles,
  cleanImmutableQueryData,
  projections,
  queryPayloadValue,
  rememberBundleIdentity,
} from '../../wire/verified-queries.ts'
import { callEntryOf } from '../call-entry.ts'
import { frozenStartDigest } from '../frozen-start.ts'
import { assertDescriptor, bindReference, cleanReference, payloadInvalid, referenceFor } from './openings.ts'
import { isNodeQuery, type NodeQueryPreparation, type ReadPreparation } from './preparation.ts'
import {
  assertUnsealed,
  CAPTURE_SEAL,
  type CaptureChunk,
  type CaptureSeal,
  type OpenedRead,
  type QueryCursors,
  readRecordsOf,
} from './read-records.ts'
import {
  assertSlice,
  byteDigest,
  canonicalBytes,
  cutIntoSlices,
  isSameWhole,
  joinSlices,
  ownIfFrozen,
  parseCanonicalBytes,
} from './slices.ts'
import { storageBinding } from './storage-binding.ts'

// What a query saw of the canvas, kept with the run. From these records alone it can be read again after a restart, with
// no page and no canvas, and every byte of it is proved on the way.

export const CHUNK_KIND = 'provider-process-tool-query-chunk-v2'
export const SEALED_KIND = 'provider-process-tool-query-sealed-v2'

const CHUNK_SCHEMA = 'assistant-provider-canvas-query-chunk-v2'
const BUNDLE_SCHEMA = 'assistant-canvas-query-captured-bundle-v2'
/**
 * Goes into the digest of the whole when the bytes are cut and again when they are joined. With
 * two different values no stored capture could be joined any more.
 */
const BYTES_DOMAIN = 'assistant-query-captured-bytes-v2'
const CHUNK_FIELDS = [
  'schema',
  'reference',
  'bundleDigest',
  'referenceRecordDigest',
  'index',
  'count',
  'totalBytes',
  'byteLength',
  'contentBase64',
  'chunkDigest',
] as const
/**
 * Given to the slice helpers both for joining and for folding, so that chunks with different
 * reference records are not taken for parts of one capture.
 */
const SAME_CAPTURE = ['referenceRecordDigest'] as const
const BUNDLE_FIELDS = [
  'schema',
  'identity',
  'captureId',
  'openedDigest',
  'readAt',
  'expiresAt',
  'descriptor',
  'inventory',
  'references',
  'source',
  'safeSummary',
  'creationContext',
  'storageBinding',
] as const

const conflict = (reason: string): never => fail('IDENTITY_CONFLICT', reason)

function assertOfOpening(bundle: CapturedBundle, { captureId, openedAt, openedDigest, preparation }: OpenedRead): void {
  // The end is worked out from the opening and has to match exactly: opened at 1,000 with a
  // lifetime of 500, a bundle must say 1,500. A capture therefore cannot bring a longer life with
  // it. The test for a whole number in range covers a sum that grows too large.
  const expiresAt = openedAt + captureLifetimeForPreparation(preparation)
  const isOwn =
    bundle.schema === BUNDLE_SCHEMA &&
    sameCanonical(bundle.identity, preparation.identity) &&
    bundle.captureId === captureId &&
    bundle.openedDigest === openedDigest &&
    bundle.readAt === openedAt &&
    bundle.expiresAt === expiresAt &&
    Number.isSafeInteger(expiresAt)
  if (!isOwn) conflict('captured canvas belongs to another opening')
}

interface CheckedCapture {
  readonly bundle: CapturedBundle
  /** As the capture left them: good for one page. */
  readonly references: CanvasQueryReferences
}

/**
 * Works out every reference of the capture again, and checks the capture as it was checked when the page gave it. Takes
 * plain data that nobody else holds.
 */
function* cleanBundle(
  value: unknown,
  opened: OpenedRead,
  start: ProviderStartDescriptor | undefined,
  referenceRecordDigest: string,
): Steps<CheckedCapture> {
  const { safeCanvasSummary } = assertDescriptor(opened.preparation, start)
  const invalid = () => fail('INVALID', 'captured canvas is invalid')
  const bundle = exactRecord(value, BUNDLE_FIELDS, invalid, ['mediaCatalogFacts']) as unknown as CapturedBundle
  assertOfOpening(bundle, opened)
  const startSummary = cleanAssistantSafeCanvasSummaryV1(safeCanvasSummary)
  const descriptor = readAssistantNodeCapabilityDescriptorV2(startSummary) as unknown as CapabilityDescriptor
  // The catalogue is derived from the summary in the frozen start, and the bundle's copy has to
  // equal it. What the bundle says about itself decides nothing here.
  if (!sameCanonical(bundle.descriptor, descriptor)) conflict('captured canvas has a catalogue of its own')
  const { captureId, expiresAt, identity, readAt } = bundle
  const scope = publicScopeOf(identity.scope)
  const { catalogRevision, descriptorDigest } = descriptor as { catalogRevision: string; descriptorDigest: string }
  const capture = { identity, captureId, scope, readAt, expiresAt }
  yield
  // Yields the owner of the inventory, which the check of the result below needs and whose
  // references are handed back with the bundle.
  const inventoryOwner = yield* restoreAssistantCanvasQueryInventoryReferencesV2(
    bundle.inventory,
    { ...capture, catalogRevision, descriptorDigest },
    bundle.references,
    referenceRecordDigest,
  )
  yield
  // Puts the bundle back into the shape of a capture result, so that the rules for a result apply
  // to stored data as well. Absent media facts are left out instead of being passed as undefined.
  const result = {
    schema: 'assistant-canvas-query-capture-v2',
    ...pickMembers(bundle, ['identity', 'captureId', 'source', 'safeSummary', 'creationContext']),
    ...(bundle.mediaCatalogFacts !== undefined && { mediaCatalogFacts: bundle.mediaCatalogFacts }),
  }
  const request = { ...capture, workflowScopeKey: identity.scope.workflowScopeKey, descriptor }
  const { safeSummary } = yield* cleanAssistantCanvasQueryCaptureResultV2(result, {
    request,
    inventoryOwner,
    summaryScopeDigest: startSummary.scopeDigest,
  })
  yield
  // Called as a check; what it returns is not used.
  storageBinding(bundle.storageBinding, identity.scope)
  // The summary has to be clean already. If cleaning changes anything, the bundle is refused and
  // not mended, since its bytes are what the chunk digests stand for.
  if (!sameCanonical(safeSummary, bundle.safeSummary)) conflict('captured canvas summary is not clean')
  // Frozen because the same object is afterwards shared with whoever finds it under its key.
  return { bundle: deepFreeze(bundle), references: inventoryOwner.references }
}

const cleanChunk = (value: unknown): CaptureChunk =>
  cleanImmutableQueryData(CHUNK_SCHEMA, value, (given) => {
    const chunk = exact(given, CHUNK_FIELDS, [], 'provider query chunk')
    const reference = cleanReference(chunk.reference)
    if (!matches(chunk.referenceRecordDigest, DIGEST)) fail('INVALID', 'provider query chunk is invalid')
    // Checks the piece itself. Whether it belongs to this opening and comes in the right place is
    // left to proveChunks and foldChunk.
    assertSlice(chunk, CHUNK_SCHEMA, 'INVALID')
    return ownIfFrozen(given, { ...chunk, reference }) as CaptureChunk
  })

/** Of bytes that were hashed, never of a digest that somebody gave. */
const verificationKeyOf = (
  opened: OpenedRead,
  start: ProviderStartDescriptor,
  [first, ...others]: readonly CaptureChunk[],
): string =>
  digest('assistant-query-bundle-verification-v2', {
    opened,
    start: frozenStartDigest(start),
    bundleDigest: first!.bundleDigest,
    referenceRecordDigest: first!.referenceRecordDigest,
    chunkDigests: [first!, ...others].map(({ chunkDigest }) => chunkDigest),
  })

function keep(bundle: CapturedBundle, key: string, byteLength: number): CapturedBundle {
  // Ties the key to the object too, so that readFirstPage can name the bundle by this short key
  // instead of hashing all of it again.
  rememberBundleIdentity(bundle, key)
  return bundles.set(key, bundle, 2 * byteLength)
}

/** The same capture always gives the same pieces. */
export function* makeChunks(
  captured: CapturedBundle,
  opened: OpenedRead,
  start: ProviderStartDescriptor,
): Steps<readonly CaptureChunk[]> {
  if (!isNodeQuery(opened.preparation)) conflict('only a query captures the canvas')
  const { recordDigest } = captured.references
  // cleanBundle freezes what it is given, and the capture still belongs to its owner, so it works
  // on a copy.
  const copy = copyAssistantCanvasQueryDataV2(captured)
  yield
  const { bundle, references } = yield* cleanBundle(copy, opened, start, recordDigest)
  yield
  // The bytes come from the cleaned bundle, in canonical form. The same content therefore gives
  // the same chunks on a second attempt, which the sealing relies on when it finds some of them
  // stored.
  const bytes = yield* canonicalBytes(bundle)
  yield
  const own = { reference: referenceFor(opened), referenceRecordDigest: recordDigest }
  const slices = yield* cutIntoSlices(CHUNK_SCHEMA, own, bytes, byteDigest(BYTES_DOMAIN, bytes))
  const chunks: CaptureChunk[] = []
  // They are known when the journal checks them, while its lock is held.
  for (const slice of slices) {
    chunks.push(cleanChunk(slice))
    yield
  }
  // The key is built just as rebuildCapture builds it, from the opening, the start and the chunk
  // digests. The seal made later finds the bundle under it as long as it is still kept.
  keep(bundle, verificationKeyOf(opened, start, chunks), bytes.length)
  yield
  // Kept for the seal, which is made while nothing else can write.
  yield* readFirstPage(bundle, opened.preparation, references)
  return chunks
}

function proveChunks(chunks: readonly CaptureChunk[], opened: OpenedRead): readonly CaptureChunk[] {
  // All chunks are cleaned before their references are compared with the opening, because a
  // reference can be relied on only after that.
  const cleaned = chunks.map(cleanChunk)
  for (const { reference } of cleaned) bindReference(reference, opened)
  return cleaned
}

export const reconstruct = (
  chunks: readonly CaptureChunk[],
  opened: OpenedRead,
  start: ProviderStartDescriptor | undefined,
): CapturedBundle => atOnce(rebuildCapture(chunks, opened, start))

/** Found proved by whoever asks for the same capture next. */
export function* rebuildCapture(
  chunks: readonly CaptureChunk[],
  opened: OpenedRead,
  given: ProviderStartDescriptor | undefined,
): Steps<CapturedBundle> {
  const start = assertDescriptor(opened.preparation, given)
  // Filled only if prove really runs. When the key for this list is remembered from before, it
  // stays undefined and the bytes are joined further down if they are needed.
  let joined: Buffer | undefined
  const prove = () => {
    const cleaned = proveChunks(chunks, opened)
    joined = joinSlices(BYTES_DOMAIN, cleaned, SAME_CAPTURE)
    return verificationKeyOf(opened, start, cleaned)
  }
  // The list of a folded journal never changes, and is asked for at every step.
  const context = `${opened.openedDigest} ${frozenStartDigest(start)}`
  // The opening and the start are part of the context, so a key remembered for this list is not
  // reused under another start.
  const key = cleanImmutableQueryData('assistant-query-captured-chunks', chunks, prove, context)
  // A key can be known while its bundle is no longer kept. The capture is then built again from
  // the chunks.
  const known = bundles.get(key) as CapturedBundle | undefined
  if (known) return known
  yield
  // Reuses the bytes that prove has joined, so that a first reading does not join them twice.
  const bytes = joined ?? joinSlices(BYTES_DOMAIN, proveChunks(chunks, opened), SAME_CAPTURE)
  yield
  const value = yield* parseCanonicalBytes(bytes)
  yield
  // The digest of the reference record comes from the chunks and not from the parsed bundle, so
  // the restored references are measured against something outside the bundle.
  const { bundle } = yield* cleanBundle(value, opened, start, chunks[0]!.referenceRecordDigest)
  return keep(bundle, key, bytes.length)
}

const heldBy = ({ captureId, identity, references }: CapturedBundle) =>
  [references, { scope: identity.scope, captureId, recordDigest: references.recordDigest }] as const

/** The references of a capture, ready to issue more. */
export const restoreReferences = (bundle: CapturedBundle): CanvasQueryReferences =>
  restoreAssistantCanvasQueryReferencesV2(...heldBy(bundle))

/** A page issues one cursor at most: the one that leads on from it. */
export function cursorsOf(page: QueryPage, references: CanvasQueryReferences): QueryCursors {
  const { nextCursor: cursor } = page
  // The cursor alone is not enough for the journal: the facts behind it are stored with it. A last
  // page without a next cursor gives an empty list.
  const facts = references.resolveCursor(cursor)
  return cursor === undefined || !facts ? [] : [{ cursor, ...facts }]
}

export const pageRequestOf = (bundle: CapturedBundle, { request }: NodeQueryPreparation): QueryRequest => ({
  schema: QUERY_SCHEMA,
  scope: bundle.source.binding.scope,
  ...request,
})

type FirstPage = Pick<CaptureSeal, 'page' | 'cursors'>

function* readFirstPage(
  bundle: CapturedBundle,
  preparation: ReadPreparation,
  restored?: CanvasQueryReferences,
): Steps<FirstPage> {
  // Also narrows the type: from here on the preparation holds a request for a page.
  if (!isNodeQuery(preparation)) return conflict('details are no page of a query')
  // The remembered key stands in for the bundle where there is one. A bundle that was not kept
  // goes into the digest whole, which gives the same page under another key.
  const capture = bundleIdentity(bundle) ?? bundle
  const key = digest('assistant-query-page-verification-v2', { capture, preparation })
  const known = projections.get(key) as FirstPage | undefined
  if (known) return known
  // makeChunks passes the references that its cleaning has just restored. Without them they are
  // restored from the bundle, which is slower but starts from the same record.
  const references = restored ?? (yield* restoreQueryReferences(...heldBy(bundle)))
  yield
  const session = yield* openQuerySession(bundle.source, references)
  yield
  const page = session.read(pageRequestOf(bundle, preparation), bundle.source.binding)
  // A cursor that the bundle holds already is not listed again. If it holds c1 and the page issues
  // c1, the seal lists c1 once; if the page issues c2, it lists c1 and then c2.
  const issued = cursorsOf(page, references).filter(
    ({ cursor }) => !bundle.references.cursors.some((known) => known.cursor === cursor),
  )
  const first = deepFreeze({ page, cursors: [...bundle.references.cursors, ...issued] })
  return projections.set(key, first, 2 * utf8Length(canonicalJson(first)))
}

export function* makeSeal(
  chunks: readonly CaptureChunk[],
  opened: OpenedRead,
  start: ProviderStartDescriptor | undefined,
  sealedAt: number,
): Steps<CaptureSeal> {
  // Starts from the chunks and not from a bundle in memory, so the same chunks, opening, start and
  // time give an equal seal whether it is being written or folded.
  const bundle = yield* rebuildCapture(chunks, opened, start)
  yield
  const body = {
    schema: CAPTURE_SEAL,
    reference: referenceFor(opened),
    ...pickMembers(chunks[0]!, ['bundleDigest', 'referenceRecordDigest', 'totalBytes']),
    chunkDigests: chunks.map(({ chunkDigest }) => chunkDigest),
    ...(yield* readFirstPage(bundle, opened.preparation)),
    sealedAt: safeTime(sealedAt),
  } as const
  // The start of the lifetime counts and its end does not: read at 1,000 and expiring at 1,500, a
  // capture can be sealed at 1,000 or 1,499 but not at 1,500.
  if (sealedAt < bundle.readAt || sealedAt >= bundle.expiresAt) misfit('captured canvas is sealed outside its lifetime')
  // The digest covers the body without itself, and is added afterwards.
  return deepFreeze({ ...body, sealedDigest: digest(CAPTURE_SEAL, body) })
}

const foldChunk: FoldRecord = (state, { occurredAt, payload }) => {
  const chunk = cleanChunk(queryPayloadValue(payload, 'chunk', payloadInvalid))
  const tool = callEntryOf(state, chunk.reference)
  const opened = assertUnsealed(state, tool, occurredAt)
  if (!isNodeQuery(opened.preparation)) misfit('only a query captures the canvas')
  bindReference(chunk.reference, opened)
  const { chunks } = readRecordsOf(tool)
  // With two chunks folded, only index 2 fits: a repeated 1 and a skipped 3 are both refused. The
  // first chunk has none to be measured against and is compared with itself.
  const isNext = chunk.index === chunks.length && isSameWhole(chunks[0] ?? chunk, chunk, SAME_CAPTURE)
  if (!isNext) misfit('provider query chunk is out of order')
  // A new frozen list takes the place of the old one. rebuildCapture remembers its proof by the
  // list, so adding to the old list would leave a proof that no longer fits its content.
  tool.queryChunksV2 = Object.freeze([...chunks, chunk])
  return true
}

/**
 * The start is the fifth argument, and the two before it are passed over. Without the start the
 * capture could not be checked against its catalogue.
 */
function* foldSeal(...[state, { occurredAt, payload }, , , start]: Parameters<FoldRecord>): Steps<true> {
  const sealed = queryPayloadValue(payload, 'sealed', payloadInvalid) as CaptureSeal
  const reference = cleanReference(sealed?.reference)
  const tool = callEntryOf(state, reference)
  const opened = assertUnsealed(state, tool, occurredAt)
  if (!isNodeQuery(opened.preparation)) misfit('only a query captures the canvas')
  bindReference(reference, opened)
  const { chunks } = readRecordsOf(tool)
  // Made again with the time of the record itself, so a seal that carries another time than its
  // record does not match.
  const made = yield* makeSeal(chunks, opened, start, occurredAt)
  if (!sameCanonical(made, sealed)) misfit('provider query seal differs from what was captured')
  // Stores the seal that was made here, not the one from the payload, and moves the owner's state
  // on in the same step.
  Object.assign(tool, { querySealedV2: made, ownerState: 'query-sealed' })
  return true
}

/**
 * The two differ in kind: foldChunk has done its work when it returns, while foldSeal gives back
 * steps that change nothing until they are run to the end.
 */
export const CAPTURE_RECORDS = { [CHUNK_KIND]: foldChunk, [SEALED_KIND]: foldSeal } as const

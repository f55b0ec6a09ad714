/*
 * Turns the facts of one node into chunks, joins them again and works out the page that a call is
 * sealed with. The facts are kept as canonical JSON bytes under the call that stored them, the
 * owner, and other calls for the same node and capture reach them through findFacts. From those
 * facts and the cursors of earlier detail seals, project rebuilds a session and reads the
 * requested page. The store prepares its records with makeDetailChunks and makeDetailSeal, and the
 * two folds at the end test a record against the state before they add it.
 */
import { rebuildCanvasV3AssistantConfigurationBundleV2 } from '#shared/assistant/catalogue/bundle.ts'
import { detailFacade } from '#shared/assistant/facades/detail.ts'
import type { NodeDetailFacts } from '#shared/assistant/facades/types.ts'
import { QUERY_SCHEMA } from '#shared/assistant/query/query-request.ts'
import type { NodeDetailSession, NodeDetailState } from '#shared/assistant/query/node-detail.ts'
import { queryDigest } from '#shared/assistant/query/query-data.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { atOnce, type Steps } from '#shared/kit/steps.ts'
import type { CapturedBundle } from '../../../context/cloud-captures/capture-owner.ts'
import { copyAssistantCanvasQueryDataV2 } from '../../../context/cloud-captures/capture-rules.ts'
import { createAssistantCanvasDetailReferencesV2, type DetailReferences } from '../../../context/detail-references.ts'
import { exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import { misfit } from '../../schema/run-records.ts'
import type { FoldRecord, ProviderStartDescriptor } from '../../types.ts'
import { bundleIdentity, bundles, cleanImmutableQueryData, queryPayloadValue } from '../../wire/verified-queries.ts'
import { callEntryOf } from '../call-entry.ts'
import { bindReference, cleanReference, cleanSealedReference, payloadInvalid, referenceFor } from './openings.ts'
import { collectCursors, findSource, findSourceInSteps, type QuerySourceOfRead, sealedReferenceOf } from './pages.ts'
import { type DetailsPreparation, isDetailsQuery } from './preparation.ts'
import {
  allReads,
  assertUnsealed,
  DETAIL_SEAL,
  type DetailChunk,
  type DetailSeal,
  type FactsReference,
  isCaptureSeal,
  isDetailSeal,
  type OpenedRead,
  readRecordsOf,
  type RunView,
  type SealedReference,
} from './read-records.ts'
import {
  assertSlice,
  byteDigest,
  canonicalBytes,
  cutIntoSlices,
  isSameWhole,
  joinSlices,
  LIMITS,
  ownIfFrozen,
  parseCanonicalBytes,
} from './slices.ts'

// One node of an earlier capture, page by page. The page that shows the canvas is asked for it once; every later read of
// the same node is answered from what was kept then.

export const DETAIL_CHUNK_KIND = 'provider-process-tool-query-detail-chunk-v2'
export const DETAIL_SEALED_KIND = 'provider-process-tool-query-detail-sealed-v2'

const CHUNK_SCHEMA = 'assistant-provider-canvas-detail-chunk-v2'
const BYTES_DOMAIN = 'assistant-canvas-detail-bytes-v2'
const STATE_DOMAIN = 'canvas-node-detail-private-state-v1'
const CHUNK_FIELDS = [
  'schema',
  'reference',
  'sourceReference',
  'bundleDigest',
  'index',
  'count',
  'totalBytes',
  'byteLength',
  'contentBase64',
  'chunkDigest',
] as const
const SAME_SOURCE = ['sourceReference'] as const

type Start = ProviderStartDescriptor | undefined
type OpenedDetails = OpenedRead<DetailsPreparation>

/**
 * Comes in three forms: only a source when nobody keeps the node, an owner and a reference without
 * facts while chunks are lacking, and all four once the last chunk is stored.
 */
export interface FoundFacts {
  readonly source: QuerySourceOfRead
  /** The call that keeps the node's facts; it may have been stopped before it had them all. */
  readonly owner?: OpenedRead
  readonly factsReference?: FactsReference
  readonly facts?: NodeDetailFacts
}

type WholeFacts = Required<FoundFacts>

const conflict = (reason: string): never => fail('IDENTITY_CONFLICT', reason)

const isDetails = (opened: OpenedRead): opened is OpenedDetails => isDetailsQuery(opened.preparation)

export const assertDetails = (opened: OpenedRead): OpenedDetails =>
  isDetails(opened) ? opened : conflict('provider query reads no details')

const mediaBundleOf = ({ descriptor, mediaCatalogFacts }: CapturedBundle) =>
  mediaCatalogFacts && descriptor.mediaConfiguration
    ? rebuildCanvasV3AssistantConfigurationBundleV2(mediaCatalogFacts, descriptor.mediaConfiguration)
    : undefined

/** Fails when the facts are not those of the node that was captured. */
function openNode(
  facts: NodeDetailFacts,
  bundle: CapturedBundle,
  referenceOwner: DetailReferences,
  prior?: NodeDetailState,
): NodeDetailSession {
  const mediaBundle = mediaBundleOf(bundle)
  return detailFacade.createAssistantCanvasNodeDetailFromFactsV2({
    facts,
    querySource: bundle.source,
    referenceOwner,
    ...(mediaBundle && { mediaBundle }),
    ...(prior && { prior }),
  })
}

function cleanFacts(value: unknown, owner: OpenedRead, { bundle }: QuerySourceOfRead): NodeDetailFacts {
  const facts = detailFacade.cleanAssistantCanvasNodeDetailFactsV2(copyAssistantCanvasQueryDataV2(value))
  // detailId is the capture id of the call that asked the page, so kept facts must be checked
  // against their owner and not against the call that reads them now.
  const isAsked =
    sameCanonical(facts.identity, bundle.identity) &&
    facts.captureId === bundle.captureId &&
    facts.detailId === owner.captureId &&
    facts.nodeRef === assertDetails(owner).preparation.request.nodeRef
  if (!isAsked) conflict('node details belong to another capture or node')
  // The session is thrown away; opening it only tests that the facts fit the captured bundle.
  openNode(facts, bundle, createAssistantCanvasDetailReferencesV2(bundle, facts.nodeRef))
  return deepFreeze(facts)
}

const cleanChunk = (value: unknown): DetailChunk =>
  cleanImmutableQueryData(CHUNK_SCHEMA, value, (given) => {
    const chunk = exact(given, CHUNK_FIELDS, [], 'provider detail chunk')
    const reference = cleanReference(chunk.reference)
    const sourceReference = cleanSealedReference(chunk.sourceReference)
    assertSlice(chunk, CHUNK_SCHEMA, 'IDENTITY_CONFLICT')
    return ownIfFrozen(given, { ...chunk, reference, sourceReference }) as DetailChunk
  })

/**
 * Written as steps so that the caller can let other work run between cleaning, encoding and
 * cutting. The digest handed to the slices is taken over the whole bytes, not over a single slice.
 */
export function* makeDetailChunks(
  raw: unknown,
  opened: OpenedRead,
  source: QuerySourceOfRead,
): Steps<readonly DetailChunk[]> {
  assertDetails(opened)
  const facts = cleanFacts(raw, opened, source)
  yield
  const bytes = yield* canonicalBytes(facts)
  const own = { reference: referenceFor(opened), sourceReference: source.sourceReference }
  return yield* cutIntoSlices(CHUNK_SCHEMA, own, bytes, byteDigest(BYTES_DOMAIN, bytes))
}

function restoreFacts(chunks: readonly DetailChunk[], owner: OpenedRead, source: QuerySourceOfRead): NodeDetailFacts {
  const { bundle, sourceReference } = source
  const cleaned = chunks.map(cleanChunk)
  for (const { reference } of cleaned) bindReference(reference, owner)
  const bytes = joinSlices(BYTES_DOMAIN, cleaned, SAME_SOURCE)
  if (!sameCanonical(cleaned[0]!.sourceReference, sourceReference)) misfit('node details belong to another capture')
  // The key covers the digest of the bytes, the owner and the capture, so a change in one of them
  // misses the cache and the facts are parsed and checked anew. The chunks are cleaned and joined
  // before each lookup, even when it hits.
  const key = digest('assistant-detail-facts-verification-v2', {
    actualDigest: cleaned[0]!.bundleDigest,
    opened: owner,
    sourceReference,
    sourceIdentity: bundleIdentity(bundle) ?? bundle,
  })
  const known = bundles.get(key) as NodeDetailFacts | undefined
  return known ?? bundles.set(key, cleanFacts(atOnce(parseCanonicalBytes(bytes)), owner, source), 2 * bytes.length)
}

export function findFacts(state: RunView, opened: OpenedRead, start: Start): FoundFacts {
  const { nodeRef } = assertDetails(opened).preparation.request
  const source = findSource(state, opened, start)
  // The asking call is scanned too, so one that was stopped midway finds itself as owner. Its
  // first chunk is enough to tell, as later ones must name the same source.
  const [owner, ...others] = allReads(state).flatMap(({ detailChunks, opened: by }) => {
    const [first] = detailChunks
    const isOfNode =
      first &&
      by &&
      isDetails(by) &&
      by.preparation.request.nodeRef === nodeRef &&
      sameCanonical(first.sourceReference, source.sourceReference)
    return isOfNode ? [{ opened: by, chunks: detailChunks, first }] : []
  })
  if (others.length > 0) misfit('node details have several owners')
  if (!owner) return { source }
  const { bundleDigest, count } = owner.first
  // Names the owner and not the asking call, so each call for this node gets the same reference,
  // by which project collects their cursors.
  const factsReference = { ...referenceFor(owner.opened), bundleDigest }
  const found = { source, owner: owner.opened, factsReference }
  // With a count of 4 and 3 chunks stored, the owner is returned without facts.
  return owner.chunks.length === count ? { ...found, facts: restoreFacts(owner.chunks, owner.opened, source) } : found
}

/** What a capture and all details of its nodes take up together. */
export function cumulativeBytes(state: RunView, sourceReference: SealedReference): number {
  const isSource = (reference: SealedReference) => sameCanonical(reference, sourceReference)
  // A first chunk states the size of its whole, so details count in full even while chunks are
  // lacking. A capture of 600 bytes with details of 50 and 30 gives 680.
  return allReads(state).reduce((total, { detailChunks: [first], sealed }) => {
    const captured = isCaptureSeal(sealed) && isSource(sealedReferenceOf(sealed)) ? sealed.totalBytes : 0
    return total + captured + (first && isSource(first.sourceReference) ? first.totalBytes : 0)
  }, 0)
}

/** The page that a details call asked for, read on from wherever earlier calls have come. */
export function project(state: RunView, opened: OpenedRead, start: Start) {
  const bound = findFacts(state, opened, start) as WholeFacts
  const { facts, factsReference, source } = bound
  if (!facts) return misfit('node details are incomplete')
  const { bundle } = source
  const references = createAssistantCanvasDetailReferencesV2(bundle, facts.nodeRef)
  // A session without prior state gives the starting values. Its digest is dropped because putting
  // in the cursors changes the body that the digest covers.
  const { stateDigest: _initial, ...initial } = openNode(facts, bundle, references).exportState()
  // Cursors come from seals on the same facts whichever call made them, so reading begun in one
  // call can go on in another.
  const issued = allReads(state).flatMap(({ sealed }) =>
    isDetailSeal(sealed) && sameCanonical(sealed.factsReference, factsReference) ? sealed.cursors : [],
  )
  const cursors = collectCursors(issued)
  const body = { ...initial, cursors }
  const session = openNode(facts, bundle, references, { ...body, stateDigest: queryDigest(STATE_DOMAIN, body) })
  const { request } = assertDetails(opened).preparation
  // A request without an expected digest gets that of the facts themselves. The field stands after
  // the spread, so it also replaces one that is undefined.
  const page = session.read({
    schema: QUERY_SCHEMA,
    scope: bundle.source.binding.scope,
    ...request,
    expectedNodeDigest: request.expectedNodeDigest ?? initial.nodeDigest,
  })
  // With cursors a and b held before and a, b and c after the read, only c is new and goes into
  // the seal.
  const newCursors = session
    .exportState()
    .cursors.filter(({ cursor }) => !cursors.some((held) => held.cursor === cursor))
  return { bound, page, newCursors, localReferences: references.exportLocalReferences() }
}

/**
 * The store and foldSeal both call this, and their results must be the same, so it takes the time
 * as an argument and reads no clock.
 */
export function makeDetailSeal(state: RunView, opened: OpenedRead, start: Start, sealedAt: number): DetailSeal {
  const { bound, newCursors, page } = project(state, opened, start)
  const { bundle, sourceReference } = bound.source
  // Sealing at openedAt is allowed, at expiresAt it is not, and a total of exactly the limit still
  // fits. One read may issue one new cursor at most.
  const isDue =
    newCursors.length <= 1 &&
    safeTime(sealedAt) >= opened.openedAt &&
    sealedAt < bundle.expiresAt &&
    cumulativeBytes(state, sourceReference) <= LIMITS.totalBytes
  if (!isDue) misfit('node details are sealed outside the bounds of their capture')
  const body = {
    schema: DETAIL_SEAL,
    reference: referenceFor(opened),
    sourceReference,
    factsReference: bound.factsReference,
    page,
    cursors: newCursors,
    sealedAt,
  }
  return deepFreeze({ ...body, sealedDigest: digest(DETAIL_SEAL, body) }) as DetailSeal
}

/** Whether a node's details may still be written: nobody else keeps them, and the capture has room. */
function assertRoom(state: RunView, found: FoundFacts, { totalBytes }: DetailChunk): void {
  // The new chunk is not in the state yet, so the size of its whole is added here.
  const isFree = !found.owner && cumulativeBytes(state, found.source.sourceReference) + totalBytes <= LIMITS.totalBytes
  if (!isFree) misfit('node details are kept already or exceed their capture')
}

function* foldChunk(...[state, { occurredAt, payload }, , , start]: Parameters<FoldRecord>): Steps<true> {
  const given = queryPayloadValue(payload, 'chunk', payloadInvalid) as DetailChunk
  const reference = cleanReference(given?.reference)
  const tool = callEntryOf(state, reference)
  const opened = assertUnsealed(state, tool, occurredAt)
  const { chunks, detailChunks } = readRecordsOf(tool)
  if (!isDetails(opened) || chunks.length > 0) misfit('provider query reads no details')
  bindReference(reference, opened)
  const chunk = cleanChunk(given)
  const [first] = detailChunks
  // Owner and room are checked once, with the first chunk, whose totalBytes speaks for the whole.
  // Later chunks are held to that first one by isSameWhole.
  if (!first) {
    yield* findSourceInSteps(state, opened, start)
    const found = findFacts(state, opened, start)
    if (!sameCanonical(chunk.sourceReference, found.source.sourceReference)) misfit('node details of another capture')
    assertRoom(state, found, chunk)
  }
  // With 2 chunks stored only index 2 passes, so a repeated 1 or an early 3 is refused. A first
  // chunk is compared with itself.
  const isNext = chunk.index === detailChunks.length && isSameWhole(first ?? chunk, chunk, SAME_SOURCE)
  if (!isNext) misfit('provider detail chunk is out of order')
  tool.queryDetailChunksV2 = Object.freeze([...detailChunks, chunk])
  return true
}

function* foldSeal(...[state, { occurredAt, payload }, , , start]: Parameters<FoldRecord>): Steps<true> {
  const sealed = queryPayloadValue(payload, 'sealed', payloadInvalid) as DetailSeal
  const reference = cleanReference(sealed?.reference)
  const tool = callEntryOf(state, reference)
  const opened = assertUnsealed(state, tool, occurredAt)
  if (!isDetails(opened) || readRecordsOf(tool).chunks.length > 0) misfit('provider query reads no details')
  bindReference(reference, opened)
  yield* findSourceInSteps(state, opened, start)
  // The seal is not in the state yet, so its cursor still comes out as new, as it did when the
  // store made it. The record's time goes in, so a seal with another sealedAt is refused.
  const made = makeDetailSeal(state, opened, start, occurredAt)
  if (!sameCanonical(made, sealed)) misfit('provider detail seal differs from its facts')
  Object.assign(tool, { querySealedV2: made, ownerState: 'query-sealed' })
  return true
}

export const DETAIL_RECORDS = { [DETAIL_CHUNK_KIND]: foldChunk, [DETAIL_SEALED_KIND]: foldSeal } as const

/*
 * Ties a change to the saved canvas file that it was planned on, and rebuilds that file from
 * journal records. When a source is written, the raw file is checked against the captured query
 * and cut into chunks. The fold then checks each chunk as it comes, and at the seal joins them all
 * and compares the outcome with the sealed reference. Later reads gather the same records and go
 * through the same rebuild. Both the fold and the rebuild first bind the source to its query in
 * the run's state, and parsed files are shared between them through one cache.
 */
import { sha256, utf8Length } from '#primitives'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import { assertStrictWorkflowPayload } from '#main/storage/projects/canvases/canvas-file.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { atOnce, type Steps } from '#shared/kit/steps.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import type { CapturedBundle } from '../../../context/cloud-captures/capture-owner.ts'
import {
  assistantCanvasQueryStorageBindingCurrentV2,
  canvasFactsInSteps,
  type QueryStorageBinding,
} from '../../../context/saved-canvas/storage-binding.ts'
import type { AcceptedToolIdentity } from '../../../records/tools/accepted-identity.ts'
import { RUN_GENERATION_TOOL_NAME } from '../../catalogue/tool-names.ts'
import { FOCUS_PLAN_SCHEMA } from '../../plans/focus-plan.ts'
import { MUTATION_TOOLS } from '../../plans/mutation-arguments.ts'
import type { MutationSource, MutationSourceReference } from '../../plans/mutation-plan.ts'
import { toolIdentityOf } from '../../plans/plan-fields.ts'
import { fail, sameCanonical } from '../../schema/fields.ts'
import { misfit } from '../../schema/run-records.ts'
import type { FoldRecord, ProviderStartDescriptor } from '../../types.ts'
import { bundleIdentity, createVerifiedValues, queryPayloadValue } from '../../wire/verified-queries.ts'
import { callEntryOf, isUnanswered } from '../call-entry.ts'
import { actionOf } from '../owners/owner-types.ts'
import { reconstruct as rebuildCapture } from '../queries/captures.ts'
import { bindReference, cleanSealedReference, payloadInvalid } from '../queries/openings.ts'
import { isNodeQuery } from '../queries/preparation.ts'
import {
  isCaptureSeal,
  readRecordsOf,
  type RunView,
  type SealedReference,
  type ToolView,
  toolsOf,
} from '../queries/read-records.ts'
import { LIMITS } from '../queries/slices.ts'
import { storageBinding } from '../queries/storage-binding.ts'
import { toolNameDigest } from '../tool-families.ts'
import {
  assertNextChunk,
  cleanSourceChunk,
  cutSource,
  joinSource,
  type SavedSource,
  type SourceChunk,
} from './source-chunks.ts'

// The saved canvas that a change was planned on, kept with the run. The plan is worked out from it again at every read, so
// neither the page nor the plan itself has to be believed.

export const CHUNK_KIND = 'provider-process-mutation-source-chunk-v2'
export const SEALED_KIND = 'provider-process-mutation-source-sealed-v2'
export const SOURCE_SCHEMA = 'assistant-provider-mutation-source-v2'

/**
 * Tool views carry the digest of a tool's name, so the set holds digests too.
 */
const SOURCED = new Set([...MUTATION_TOOLS, RUN_GENERATION_TOOL_NAME].map(toolNameDigest))

type Start = ProviderStartDescriptor | undefined

/**
 * What a seal records: the description of the file without its bytes, its length, and a digest
 * over all of that.
 */
export interface SourceReference extends MutationSourceReference, SavedSource {
  readonly schema: typeof SOURCE_SCHEMA
  readonly queryReference: SealedReference & MutationSourceReference['queryReference']
  readonly byteLength: number
  readonly sourceDigest: string
}

export interface RebuiltSource extends MutationSource {
  readonly reference: SourceReference
}

/** The query behind a change, and the entry of the call that asks for the change. */
export interface BoundSource {
  readonly bundle: CapturedBundle
  readonly target: ToolView
}

/**
 * Used where calls do not belong together; records or files that contradict each other go through
 * misfit instead.
 */
const conflict = (reason: string): never => fail('IDENTITY_CONFLICT', reason)

const entryOf = (state: RunView | null, identity: AcceptedToolIdentity): ToolView =>
  callEntryOf(state as Parameters<typeof callEntryOf>[0], identity)

/** A call after which the canvas surely is as the query has seen it. */
function hasChangedNothing(tool: ToolView): boolean {
  // A call for which no action is found passes at once; the checks below are for calls that have
  // one.
  const action = actionOf(tool)
  if (!action) return true
  const { acknowledgement, preparation, report } = action
  const isFocus = preparation.canonicalPlan.schema === FOCUS_PLAN_SCHEMA
  // A focus may end as verified, because its success need not mean a mutation. For other plans
  // only an unsuccessful ending counts: a verified edit is refused here even if it reports a
  // mutationCount of 0. A failed focus is not in its list either.
  const endings = isFocus ? (['verified', 'cancelled'] as const) : (['failed', 'rejected', 'cancelled'] as const)
  // Without a report the count is undefined, not 0, so a call that is still under way counts as
  // one that may have changed the canvas.
  return (
    report?.report.mutationCount === 0 &&
    isOneOf(report.report.status, endings) &&
    acknowledgement !== undefined &&
    tool.submissionState === 'submitted'
  )
}

/** Fails unless the service has taken the answer of the query, and nothing has touched the canvas since. */
export function bindSource(
  state: RunView | null,
  identity: AcceptedToolIdentity,
  queryReference: SealedReference,
  start: Start,
): BoundSource {
  // The state is asked for the query's own call; what the reference says about it is only
  // compared.
  const query = entryOf(state, toolIdentityOf(queryReference))
  const { acknowledgement, chunks, opened, sealed } = readRecordsOf(query)
  const { sealedDigest, ...reference } = queryReference
  // Submitting the answer is not enough, the acknowledgement must be there as well. The seal must
  // be the very one that the reference names, so a change cannot lean on another capture of the
  // same call.
  const isAnswered =
    opened &&
    isNodeQuery(opened.preparation) &&
    isCaptureSeal(sealed) &&
    sealed.sealedDigest === sealedDigest &&
    query.executionState === 'succeeded' &&
    query.submissionState === 'submitted' &&
    acknowledgement
  if (!isAnswered) return conflict('change rests on no acknowledged query')
  bindReference(reference, opened)
  // The bundle is put together from the recorded chunks, so callers get the captured canvas from
  // the journal and not from the reference.
  const bundle = rebuildCapture(chunks, opened, start)
  const target = entryOf(state, identity)
  // The comparison is strict, so a call can never serve as its own query.
  if (!SOURCED.has(target.nameDigest) || target.requestSequence <= query.requestSequence) {
    conflict('call is no change after its query')
  }
  // Both ends are left out. With the query at sequence 3 and the change at 6, the calls at 4 and 5
  // must have changed nothing.
  const between = toolsOf(state!).filter(
    ({ requestSequence }) => requestSequence > query.requestSequence && requestSequence < target.requestSequence,
  )
  if (!between.every(hasChangedNothing)) conflict('canvas may have changed between query and change')
  return { bundle, target }
}

/** A save between query and change may have touched the file, but not the canvas in it. */
function assertSavedFile(
  { fileDigest, identity, storageBinding: current }: SavedSource,
  { storageBinding: captured }: CapturedBundle,
): QueryStorageBinding | undefined {
  // Without a stored binding the file must have exactly the digest that the query captured. With
  // one, the digest may differ from the captured one, but the binding must be current for the
  // capture and must name this file's digest.
  const binding = current && storageBinding(current, identity.scope)
  const isOwn = binding
    ? assistantCanvasQueryStorageBindingCurrentV2(captured, binding) && binding.storage.primaryDigest === fileDigest
    : captured.storage.primaryDigest === fileDigest
  return isOwn ? binding : misfit('saved canvas is not the one that the query has seen')
}

/**
 * Used both before chunks are made and when they are read back, so a source that could not be
 * rebuilt for these reasons is never cut in the first place.
 */
function* parseSource(source: SavedSource, raw: string, bundle: CapturedBundle) {
  const { fileDigest } = source
  const { payload } = assertStrictWorkflowPayload(raw, fileDigest)
  yield
  const binding = assertSavedFile(source, bundle)
  // Only a binding that carries a facts digest calls for this second look, in which the facts are
  // worked out again from the parsed payload.
  if (!binding?.canvasFactsDigest) return payload
  const factsDigest = yield* canvasFactsInSteps({ fileDigest, payload })
  if (factsDigest !== binding.canvasFactsDigest) misfit('saved canvas differs from its facts')
  return payload
}

export function* makeSourceChunks(
  raw: unknown,
  source: Omit<SavedSource, 'fileDigest'>,
  bundle: CapturedBundle,
): Steps<readonly SourceChunk[]> {
  // The limit is in bytes, not characters: '海' has a string length of 1 but takes 3 bytes.
  if (typeof raw !== 'string' || utf8Length(raw) > LIMITS.totalBytes) {
    return fail('INVALID', 'saved canvas is too large for a change')
  }
  const bytes = Buffer.from(raw)
  // The digest is taken from the bytes here, and the parameter type leaves it out, so a caller has
  // no place to supply one.
  const saved = { ...source, fileDigest: sha256(bytes) }
  // Run for its checks alone; the payload is dropped. A file that does not fit the query fails
  // here, before any chunk exists.
  yield* parseSource(saved, raw, bundle)
  yield
  return cutSource(saved, bytes)
}

type ParsedSource = Pick<RebuiltSource, 'reference' | 'draft'>

/** By the digests of all pieces: the same source is asked for at every read of its run. */
const parsedSources = createVerifiedValues(16_777_216, 4)

function* parseChunks(chunks: readonly SourceChunk[], bundle: CapturedBundle): Steps<ParsedSource> {
  // Part of the key because the same bytes are checked against the query's bundle: a file that
  // fits one capture need not fit another.
  const capture = bundleIdentity(bundle) ?? bundle
  const chunkDigests = chunks.map(({ chunkDigest }) => chunkDigest)
  const key = digest('assistant-mutation-source-verification-v2', { capture, chunkDigests })
  const known = parsedSources.get(key) as ParsedSource | undefined
  // Entries are set only after every check below has passed, so a hit can skip the joining and
  // parsing.
  if (known) return known
  // Takes off what belongs to a single piece; the rest of the first chunk describes the whole
  // file.
  const { contentBase64: _bytes, count: _count, chunkDigest: _own, index: _index, ...file } = chunks[0]!
  const { schema: _schema, totalBytes: byteLength, ...source } = file
  const raw = joinSource(chunks)
  yield
  const payload = yield* parseSource(source, raw, bundle)
  yield
  const draft = asRecord(payload.draft).v2Canvas as CanvasDraft | undefined
  // Also catches a missing draft, which is why the draft can be taken as present below.
  if (!Array.isArray(draft?.nodes)) misfit('saved file holds no canvas')
  // The digest is worked out over this body before it is added, so a change in any field gives
  // another sourceDigest.
  const body = { schema: SOURCE_SCHEMA, ...source, byteLength }
  const reference = { ...body, sourceDigest: digest(SOURCE_SCHEMA, body) } as SourceReference
  // Frozen all the way down because several reads may share the cached value.
  return parsedSources.set(key, deepFreeze({ reference, draft: draft! }), 2 * byteLength)
}

/**
 * For callers that cannot pause: the same steps, run through without a break.
 */
export const rebuildSource = (state: RunView | null, chunks: readonly unknown[], start: Start): RebuiltSource =>
  atOnce(rebuildInSteps(state, chunks, start))

function* rebuildInSteps(state: RunView | null, given: readonly unknown[], start: Start): Steps<RebuiltSource> {
  const chunks = given.map(cleanSourceChunk)
  const [first] = chunks
  // The first chunk says how many there must be. With a count of 3, two chunks are refused, and so
  // is an empty list.
  if (!first || chunks.length !== first.count) return misfit('mutation source is incomplete')
  const { bundle } = bindSource(state, first.identity, first.queryReference, start)
  // The bundle is bound anew at every call and added here, so the cache never vouches for the
  // state of the run.
  return Object.freeze({ ...(yield* parseChunks(chunks, bundle)), bundle })
}

/**
 * Seals stay unparsed, because they are only counted and compared with a reference that was built
 * from the chunks.
 */
interface SourceRecords {
  readonly chunks: readonly SourceChunk[]
  readonly seals: readonly unknown[]
}

/** Every record was bound to its run when it was folded, so a call's own id tells its records from all others. */
function sourceRecordsOf(records: readonly JournalRecord[], { toolCallId }: AcceptedToolIdentity): SourceRecords {
  const find = (wanted: string, member: string) =>
    records
      .filter(({ kind }) => kind === wanted)
      .map(({ payload }) => asRecord(payload)[member])
      .filter((value) => asRecord(asRecord(value).identity).toolCallId === toolCallId)
  return { chunks: find(CHUNK_KIND, 'chunk').map(cleanSourceChunk), seals: find(SEALED_KIND, 'reference') }
}

export type FoundSource =
  | { readonly status: 'missing' | 'partial'; readonly chunks: readonly SourceChunk[] }
  | { readonly status: 'sealed'; readonly chunks: readonly SourceChunk[]; readonly source: RebuiltSource }

/** What the journal holds for a call. */
export function findSource(
  state: RunView | null,
  records: readonly JournalRecord[],
  identity: AcceptedToolIdentity,
  start: Start,
): FoundSource {
  const { chunks, seals } = sourceRecordsOf(records, identity)
  if (seals.length > 1) misfit('mutation source is sealed twice')
  // Without a seal the chunks are returned as they were found. They are not bound to the query
  // here; that happens only for a sealed source.
  if (seals.length === 0) return { status: chunks.length === 0 ? 'missing' : 'partial', chunks }
  const source = rebuildSource(state, chunks, start)
  // The rebuilt reference is the one returned; the seal merely has to equal it.
  if (!sameCanonical(source.reference, seals[0])) misfit('mutation source differs from its seal')
  return { status: 'sealed', chunks, source }
}

/** Keeps nothing in the state: the records are the only copy of the file. */
export const foldSource: FoldRecord = (state, record, ...context) =>
  isOneOf(record.kind, [CHUNK_KIND, SEALED_KIND]) && foldInSteps(state, record, ...context)

/**
 * Ends in true or throws. The state is read for the checks and never written.
 */
function* foldInSteps(...[state, record, scope, prior, start]: Parameters<FoldRecord>): Steps<true> {
  const { kind, occurredAt, payload } = record
  const isChunk = kind === CHUNK_KIND
  const value = queryPayloadValue(payload, isChunk ? 'chunk' : 'reference', payloadInvalid)
  const { identity: given, queryReference } = asRecord(value)
  const identity = toolIdentityOf(given as AcceptedToolIdentity)
  // Done for every chunk and again for the seal, so the query and the calls after it are judged by
  // the state at each record.
  const { bundle, target } = bindSource(state, identity, cleanSealedReference(queryReference), start)
  const { chunks, seals } = sourceRecordsOf(prior(), identity)
  // The change must still be unanswered and without an owner, so the source is on record before
  // anything acts on it. The time window includes its start but not its end: with readAt 100 and
  // expiresAt 400, a record at 100 or 399 fits and one at 400 does not. Nothing may follow a seal.
  const isDue =
    sameCanonical(identity.scope, scope) &&
    isUnanswered(state, target) &&
    callEntryOf(state, identity).ownerState === 'none' &&
    occurredAt >= bundle.readAt &&
    occurredAt < bundle.expiresAt &&
    seals.length === 0
  if (!isDue) misfit('mutation source follows its call or its query')
  // A chunk is only checked for its file and its place in the row. The canvas is parsed at the
  // seal, when all the bytes are there.
  if (isChunk) {
    const chunk = cleanSourceChunk(value)
    assertSavedFile(chunk, bundle)
    assertNextChunk(chunks, chunk)
  } else {
    // A seal that comes too early fails in the rebuild, since fewer chunks are there than the
    // first one counts.
    const { reference } = yield* rebuildInSteps(state, chunks, start)
    if (!sameCanonical(reference, value)) misfit('mutation source differs from its seal')
  }
  return true
}

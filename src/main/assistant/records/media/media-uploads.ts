/*
 * Follows each media source on its way to the service, one recorded event at a time. A requested
 * event opens an entry, which becomes acknowledged or unknown; metadata then turns an acknowledged
 * entry into a verified one. A source may instead open as reused and borrow the asset of a
 * verified entry with the same content. applyMediaUpload checks the event and passes it to claim
 * when it opens an entry, or to advance when it moves one on, and then stores the new entry
 * together with the event's text.
 */
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { cleanRuntimeMediaMetadata } from '#main/media/inputs/media-metadata.ts'
import type { ProcessMediaCapability } from '#shared/assistant/model/wire-records.ts'
import { isHarnessRun } from '../harness/owned-run.ts'
import { replayHarnessJournal } from '../journal/replay.ts'
import type { HarnessModelSession } from '../model/types.ts'
import { harnessUsesNativeMediaReads } from '../registry/revisions.ts'
import type { DerivedRunState, RunReducer } from '../runs/types.ts'
import { sourcesOf, taskMediaCapability, toolRulesOf } from './media-sources.ts'
import { ASSET_ID, assertMediaMetadataMode, sameContent } from './turn-media.ts'
import type {
  HarnessMediaSource,
  HarnessMediaUploadEntry,
  MediaUploadEvent,
  MediaUploads,
  MessageMediaSource,
  ToolMediaSource,
} from './types.ts'

// Each medium goes to the service once. What was claimed and never confirmed is not sent again.

const MAX_EVENT_BYTES = 16_384
const MAX_EVENTS = 512

/**
 * entries holds the present state under each source id, and events the JSON text of every event in
 * order. Each event adds one to the version, so the version equals the length of events.
 */
export const NO_UPLOADS: MediaUploads = Object.freeze({
  version: 0,
  entries: Object.freeze({}),
  events: Object.freeze([]),
})

export const uploadsOf = ({ mainMediaUploads }: Pick<DerivedRunState, 'mainMediaUploads'>): MediaUploads =>
  mainMediaUploads ?? NO_UPLOADS

function fail(): never {
  throw new Error('HARNESS_MEDIA_UPLOAD_RECORD_UNCONFIRMED')
}
/**
 * Throws on any falsy value, undefined included, so an optional chain that finds nothing counts as
 * a refusal.
 */
const demand = (holds: unknown): void => (holds ? undefined : fail())
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/** Whether the same content need not be sent twice. */
export const reuseEnabled = (
  { budgetOffer }: Pick<HarnessModelSession, 'budgetOffer'>,
  { schema }: HarnessMediaSource,
): boolean => schema === 'main-tool-media-source-v1' || harnessUsesNativeMediaReads(budgetOffer?.registryRevision)

type Sources = Readonly<Record<string, HarnessMediaSource>>

/** The entry that carries a source's asset: its own, or the one that it reuses. */
export function resolveUpload({
  sources,
  uploads: { entries },
  sourceId,
}: {
  readonly sources: Sources
  readonly uploads: Pick<MediaUploads, 'entries'>
  readonly sourceId: string
}): { readonly sourceId: string; readonly entry?: HarnessMediaUploadEntry } {
  // Anything but a reused entry comes back as it is, also when the source has no entry yet.
  const own = entries[sourceId]
  if (own?.state !== 'reused') return { sourceId, entry: own }
  const original = entries[own.originalSourceId!]
  // The original must itself be verified, so it cannot be another reused entry and there is no
  // chain to follow. Asset, mode, account, app and content are compared on each lookup, not only
  // when the reuse was recorded.
  const holds =
    original?.state === 'metadata-verified' &&
    original.sourceId === own.originalSourceId &&
    original.sourceId !== sourceId &&
    (['assetId', 'mode', 'accountDigest', 'appId'] as const).every((fact) => original[fact] === own[fact]) &&
    sameContent(sources[sourceId], sources[original.sourceId])
  if (!holds) throw new Error('HARNESS_MEDIA_REUSE_UNCONFIRMED')
  return { sourceId: original.sourceId, entry: original }
}

/** Entries that were really sent, of the same content in the same mode. */
export const matchingUploads = (
  sources: Sources,
  { entries }: Pick<MediaUploads, 'entries'>,
  source: HarnessMediaSource,
  { mode, accountDigest }: Pick<HarnessMediaUploadEntry, 'mode' | 'accountDigest'>,
): readonly HarnessMediaUploadEntry[] =>
  Object.values(entries).filter(
    (entry) =>
      entry.state !== 'reused' &&
      entry.mode === mode &&
      entry.accountDigest === accountDigest &&
      sameContent(sources[entry.sourceId], source),
  )

/** A medium of a message that steers the run counts once that message has become the goal. */
export function assertApplied(state: DerivedRunState, source: MessageMediaSource): void {
  // Only media that came with a steering message need this proof; other schemas pass at once.
  if (source.schema !== 'main-goal-media-source-v1') return
  const { origin } = source
  const { applications = [], requests = [] } = state.mainGoalInputs ?? {}
  // The application must name this message with this digest, and the request it points to must
  // list this very source. Matching the message alone would let in a source that the request never
  // took.
  const isApplied = applications.some(
    ({ nextGoal, sourceMessageDigest, requestIndex }) =>
      nextGoal.sourceMessageId === origin.messageId &&
      sourceMessageDigest === origin.messageDigest &&
      requests[requestIndex]?.mediaSources?.some((taken) => same(taken, source)),
  )
  if (!isApplied) throw codedError('HARNESS_SUBMISSION_MEDIA_UNCONFIRMED')
}

/** A tool's medium is sent only once the journal holds what the tool answered. */
function assertAnswered(state: DerivedRunState, source: ToolMediaSource): void {
  const rules = toolRulesOf(source.schema) ?? fail()
  // At admission the call had to be active. Here it must have been answered, so the origin is
  // checked without that demand.
  rules.assertOrigin(state, source)
  const kernel = replayHarnessJournal(state.harness!, state.record.scope.runId)
  const call = kernel.toolCalls[source.origin.toolCallId]
  // The journaled result is compared with one computed afresh from the source. A call that has
  // started but has no result yet is refused.
  demand(call?.started && call.result && same(call.result, rules.outcome(source)))
}

interface Claim {
  readonly state: DerivedRunState
  readonly source: HarnessMediaSource
  readonly capability: ProcessMediaCapability
}

function assertClaim({ state, source, capability }: Claim, event: MediaUploadEvent & { type: 'requested' | 'reused' }) {
  const { record, harness, modelSession } = state
  const kernel = replayHarnessJournal(harness ?? { version: 0, events: [] }, record.scope.runId)
  // The mode must exist for this type of medium under the name in the event. If there is none, the
  // demand on MIME type and size below fails.
  const mode = capability.modes.find(({ type, mode: name }) => type === source.type && name === event.mode)
  demand(!record.stopIntent && !record.terminal && !kernel.stopped && !kernel.terminal)
  // Any entry blocks a new claim, whatever its state. A source whose upload ended as unknown
  // therefore cannot be requested a second time.
  demand(!uploadsOf(state).entries[source.sourceId])
  demand(event.accountDigest === modelSession!.authorization!.accountDigest)
  demand(mode?.mimeTypes.includes(source.mimeType) && mode.maxSourceBytes >= source.sizeBytes)
  if (source.origin.kind === 'tool') assertAnswered(state, source as ToolMediaSource)
  else assertApplied(state, source as MessageMediaSource)
}

/**
 * Opens the entry of a source, either for an upload of its own or as a reuse. appId is taken from
 * the authorization and not from the event, so an event cannot choose it.
 */
function claim(found: Claim, event: MediaUploadEvent & { type: 'requested' | 'reused' }): HarnessMediaUploadEntry {
  assertClaim(found, event)
  const { state, source, capability } = found
  const { sourceId, accountDigest, mode } = event
  const { appId } = state.modelSession!.authorization!.create
  const entry = { sourceId, accountDigest, appId, mode }
  const uploads = uploadsOf(state)
  // Matches are found by content, mode and account, and include entries that are only requested or
  // unknown. What state they have reached is judged below.
  const matching = matchingUploads(sourcesOf(state).sources, uploads, source, event)
  const mayReuse = reuseEnabled(state.modelSession!, source)
  if (event.type === 'reused') {
    const [original] = matching
    // There must be exactly one match, it must be the one that the event names, and it must be
    // verified for the same app. With two matches the reuse is refused, even if the named one is
    // fine.
    const isReusable =
      mayReuse &&
      matching.length === 1 &&
      original!.sourceId === event.originalSourceId &&
      original!.state === 'metadata-verified' &&
      original!.appId === appId
    if (!isReusable) return fail()
    return { ...entry, state: 'reused', originalSourceId: original!.sourceId, assetId: original!.assetId }
  }
  // Reused entries bring no new asset and are left out of the count, while unknown ones stay in.
  // With a limit of 8, seven entries sent and three reused leave room for one more.
  const sent = Object.values(uploads.entries).filter(({ state: reached }) => reached !== 'reused').length
  // Where reuse is enabled, a match in any state bars a fresh upload. While the first upload is
  // still pending, a second source with the same content can be neither requested nor reused; it
  // becomes reusable once the first is verified.
  demand(!(mayReuse && matching.length > 0) && sent < capability.limits.maxUniqueAssetsPerRun)
  return { ...entry, state: 'requested' }
}

/**
 * An event must carry exactly the keys of its type. The mapped type forces a list for each event
 * type but does not check the names in it, so a new event field has to be added here by hand.
 */
const KEYS: { readonly [Type in MediaUploadEvent['type']]: readonly string[] } = {
  requested: ['type', 'sourceId', 'accountDigest', 'mode'],
  reused: ['type', 'sourceId', 'accountDigest', 'mode', 'originalSourceId'],
  acknowledged: ['type', 'sourceId', 'assetId'],
  unknown: ['type', 'sourceId'],
  metadata: ['type', 'sourceId', 'metadata'],
}

function advance(
  { state, source, capability }: Claim,
  event: Exclude<MediaUploadEvent, { type: 'requested' | 'reused' }>,
): HarnessMediaUploadEntry {
  const entry = uploadsOf(state).entries[source.sourceId]
  const { accountDigest, create } = state.modelSession!.authorization!
  // The entry must have been opened under the account and app of the present authorization. An
  // event for a source that was never claimed ends here too.
  if (!entry || entry.accountDigest !== accountDigest || entry.appId !== create.appId) return fail()
  if (event.type === 'metadata') {
    // Metadata may come again for a verified entry and then replaces what was held. A requested,
    // unknown or reused entry cannot take any.
    demand(isOneOf(entry.state, ['acknowledged', 'metadata-verified']))
    const metadata = cleanRuntimeMediaMetadata(event.metadata)
    const { type, sha256 } = source
    // The metadata is held against the entry's asset id and mode and the source's type and hash.
    // The size is compared separately on the next line.
    assertMediaMetadataMode(metadata, { id: entry.assetId, type, sha256, mode: entry.mode }, capability)
    demand(metadata.asset.sizeBytes === source.sizeBytes)
    return { ...entry, state: 'metadata-verified', metadata }
  }
  // Both remaining events start from requested only. An acknowledgement that comes after unknown
  // is therefore refused, and so is a second one that would change the asset id.
  demand(entry.state === 'requested')
  if (event.type === 'unknown') return { ...entry, state: 'unknown' }
  demand(matches(event.assetId, ASSET_ID))
  return { ...entry, state: 'acknowledged', assetId: event.assetId }
}

/** The reducer of `harness-media-upload-recorded`. */
export const applyMediaUpload: RunReducer = (draft, payload) => {
  const { version, eventJson, now } = snapshotExact(payload, ['version', 'eventJson', 'now'])
  const uploads = uploadsOf(draft)
  // The version must be the next one, which refuses a repeated event. At 512 events the run takes
  // no more, whatever their type.
  const isNext =
    isHarnessRun(draft) &&
    version === uploads.version + 1 &&
    uploads.version < MAX_EVENTS &&
    Number.isSafeInteger(now) &&
    (now as number) >= 1 &&
    typeof eventJson === 'string' &&
    Buffer.byteLength(eventJson) <= MAX_EVENT_BYTES
  if (!isNext) return fail()
  const event = JSON.parse(eventJson) as MediaUploadEvent
  // The type is tested as an own key before it is used to look up KEYS, and the text must be
  // canonical because it is stored as it came.
  demand(canonicalJson(event) === eventJson && Object.hasOwn(KEYS, event.type))
  snapshotExact(event, KEYS[event.type])
  // An upload can only concern a source that was admitted before, so the source event has to come
  // ahead of any upload event.
  const source = sourcesOf(draft).sources[event.sourceId]
  const capability = taskMediaCapability(draft)
  if (!source || !capability) return fail()
  const found = { state: draft, source, capability }
  const entry = event.type === 'requested' || event.type === 'reused' ? claim(found, event) : advance(found, event)
  // The former record is copied, not altered, and only the entry of this source is replaced.
  // Nothing is written to the draft if any check above has thrown.
  draft.mainMediaUploads = Object.freeze({
    version: uploads.version + 1,
    entries: Object.freeze({ ...uploads.entries, [event.sourceId]: Object.freeze(entry) }),
    events: Object.freeze([...uploads.events, eventJson]),
  })
}

/*
 * Keeps a run's list of media sources and decides what may join it. applyMediaSource checks the
 * event and the run, has cleanSource pick the checks that fit the schema, and then sends the
 * source one of three ways: the goal's own message, a copy from an earlier run, or a tool's read.
 * Each way adds its own proof of origin, and the last two also hold the source against the task's
 * media capability. TOOL_SOURCES is the table of tool sources that media-uploads.ts consults as
 * well, through toolRulesOf.
 */
import { cleanModelTurnMediaCapability } from '#shared/assistant/model/process-media.ts'
import type { ProcessMediaCapability } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import { isHarnessRun } from '../harness/owned-run.ts'
import { replayHarnessJournal } from '../journal/replay.ts'
import type { DerivedRunState, RunReducer } from '../runs/types.ts'
import type { MediaPresentationSource } from '../presentation/types.ts'
import type { HarnessToolOutcome } from '../tools/types.ts'
import {
  assertOrigin as assertHistoryRead,
  cleanSource as cleanHistoryRead,
  outcome as historyReadOutcome,
  receiptOf as historyReceiptOf,
  SCHEMA as HISTORY_READ_SCHEMA,
} from './history-reads.ts'
import { assertAdmission, cleanSource as cleanHistory, SCHEMA as HISTORY_SCHEMA } from './history-sources.ts'
import { assertCapture } from './message-preparation.ts'
import { cleanMessageSource, failSource } from './message-sources.ts'
import {
  assertOrigin as assertNativeRead,
  cleanSource as cleanNativeRead,
  describe as describeNativeRead,
  outcome as nativeReadOutcome,
} from './native-read.ts'
import { fitsOneInput, nativeMode } from './turn-media.ts'
import {
  type HarnessMediaSource,
  type HistoricalMediaSource,
  MAX_MEDIA_SOURCES,
  type MediaSources,
  type MessageMediaOrigin,
  type MessageMediaSource,
  type ToolMediaSource,
} from './types.ts'

// Every medium that a run may show to its model, with the proof of where it came from. The list only grows.

const MAX_SOURCE_BYTES = 8_192

export const NO_SOURCES: MediaSources = Object.freeze({ version: 0, sources: Object.freeze({}) })

export const sourcesOf = ({ mainMediaSources }: Pick<DerivedRunState, 'mainMediaSources'>): MediaSources =>
  mainMediaSources ?? NO_SOURCES

/**
 * assertOrigin refuses by throwing, and its callers ignore what it returns. outcome must give the
 * same answer for the same source each time, since it is compared with the result in the journal
 * before an upload.
 */
export interface ToolSourceRules {
  readonly clean: (value: unknown) => ToolMediaSource
  readonly assertOrigin: (
    state: DerivedRunState,
    source: ToolMediaSource,
    mode?: { readonly active?: boolean },
  ) => unknown
  readonly outcome: (source: ToolMediaSource) => HarnessToolOutcome
  /** As the user knows it. */
  readonly describe: (
    source: ToolMediaSource,
  ) => Pick<MediaPresentationSource, 'label' | 'nodeId' | 'userInteractionRevision'>
  /** Given when the medium is an attachment: it may be shown only as long as the message carries it. */
  readonly attachmentOf?: (source: ToolMediaSource) => MessageMediaOrigin
}

/** The rules of each source that a tool brought. */
export const TOOL_SOURCES: Readonly<Record<string, ToolSourceRules>> = {
  'main-tool-media-source-v1': {
    clean: cleanNativeRead,
    assertOrigin: assertNativeRead,
    outcome: nativeReadOutcome,
    describe: describeNativeRead,
  },
  [HISTORY_READ_SCHEMA]: {
    clean: cleanHistoryRead,
    assertOrigin: assertHistoryRead,
    outcome: historyReadOutcome,
    describe: (source) => ({ label: historyReceiptOf(source).label, nodeId: '' }),
    attachmentOf: (source) => historyReceiptOf(source).history.origin,
  },
}

/**
 * The own-property test keeps a schema such as "constructor" from finding something inherited from
 * Object.prototype.
 */
export const toolRulesOf = (schema: string): ToolSourceRules | undefined =>
  Object.hasOwn(TOOL_SOURCES, schema) ? TOOL_SOURCES[schema] : undefined

/**
 * The schema is read from the unchecked value only to choose a cleaner, which then checks the
 * value itself. A schema that is neither historical nor in the table goes to cleanMessageSource.
 */
export function cleanSource(value: unknown): HarnessMediaSource {
  const schema = String(asRecord(value).schema)
  if (schema === HISTORY_SCHEMA) return cleanHistory(value)
  return (toolRulesOf(schema)?.clean ?? cleanMessageSource)(value)
}

/** All that the run has, and one more: what one input may hold, and what the run may keep. */
function assertWithin(
  state: DerivedRunState,
  source: HarnessMediaSource,
  capability: ProcessMediaCapability,
  refusal: string,
  maxAssets = Infinity,
): void {
  const all = [...Object.values(sourcesOf(state).sources), source]
  // Sources with the same hash count once. Two of 3 MB that share a hash and one of 2 MB make 2
  // distinct assets and 5 MB pinned. fitsOneInput is given the full list, repeats included.
  const distinct = new Map(all.map(({ sha256, sizeBytes }) => [sha256, sizeBytes]))
  const pinned = [...distinct.values()].reduce((sum, sizeBytes) => sum + sizeBytes, 0)
  const isWithin =
    fitsOneInput(all, capability) && distinct.size <= maxAssets && pinned <= capability.limits.maxPinnedBytesPerRun
  if (!isWithin) throw new Error(refusal)
}

/** What the run's task was authorized to show. */
export function taskMediaCapability({ modelSession, record }: DerivedRunState): ProcessMediaCapability | undefined {
  // Undefined means that the run has no acknowledged task, or that the authorization belongs to
  // another run digest. Both admission paths treat this as a refusal.
  const { authorization, ack } = modelSession ?? {}
  if (authorization?.runDigest !== record.runDigest || !ack) return undefined
  return cleanModelTurnMediaCapability(authorization.processInput, authorization.capability)
}

function admitToolSource(state: DerivedRunState, source: ToolMediaSource): void {
  const rules = toolRulesOf(source.schema) ?? failSource()
  // Admission asks for an active call; the later check before an upload leaves the flag out.
  rules.assertOrigin(state, source, { active: true })
  const capability = taskMediaCapability(state)
  // Without support for media in tool results the mode stays undefined, and the next line then
  // refuses the source.
  const mode = capability?.toolResultMedia ? nativeMode(capability, source.type) : undefined
  if (!mode?.mimeTypes.includes(source.mimeType) || mode.maxSourceBytes < source.sizeBytes) return failSource()
  // Other tool sources are done here. Only a read of an earlier message is also measured together
  // with all that the run already holds.
  if (source.schema !== HISTORY_READ_SCHEMA) return
  const { maxUniqueAssetsPerRun } = capability!.limits
  assertWithin(state, source, capability!, 'HARNESS_HISTORY_SOURCE_LIMIT', maxUniqueAssetsPerRun)
}

function admitHistory(state: DerivedRunState, source: HistoricalMediaSource): void {
  assertAdmission(state, source)
  const capability = taskMediaCapability(state) ?? failSource()
  // No asset limit is passed, so the count of distinct hashes is not tested here, while the input
  // check and the pinned bytes are.
  assertWithin(state, source, capability, 'HARNESS_TOOL_MEDIA_BINDING_UNCONFIRMED')
}

/** The reducer of `harness-media-source-recorded`. */
export const applyMediaSource: RunReducer = (draft, payload) => {
  const { version, sourceJson, now } = snapshotExact(payload, ['version', 'sourceJson', 'now'])
  const { record, harness } = draft
  const { sources, version: known } = sourcesOf(draft)
  // Each event adds exactly one source, so the version is also the number of sources, and known
  // can be held against the maximum directly. With 3 sources the next event must carry 4, which
  // makes a second use of the same event fail.
  const mayGrow =
    isHarnessRun(draft) &&
    !record.stopIntent &&
    !record.terminal &&
    version === known + 1 &&
    known < MAX_MEDIA_SOURCES &&
    Number.isSafeInteger(now) &&
    (now as number) >= 1 &&
    typeof sourceJson === 'string' &&
    Buffer.byteLength(sourceJson) <= MAX_SOURCE_BYTES
  if (!mayGrow) return failSource()
  const kernel = replayHarnessJournal(harness ?? { version: 0, events: [] }, record.scope.runId)
  const source = cleanSource(JSON.parse(sourceJson))
  // The source must belong to this run and to the goal's current revision. The text must already
  // be canonical, and an id that is in the list is refused, never overwritten.
  const isOwn =
    !kernel.stopped &&
    !kernel.terminal &&
    canonicalJson(source) === sourceJson &&
    source.runDigest === record.runDigest &&
    source.goalRevision === record.goal.revision &&
    !Object.hasOwn(sources, source.sourceId)
  if (!isOwn) return failSource()
  // A medium under the ordinary schema must come from the message that set the goal; one from an
  // earlier message has to come as a historical copy. Whatever schema is neither of these goes to
  // admitToolSource, which refuses what its table does not list.
  if (source.schema === 'main-media-source-v1') {
    const { origin } = source as MessageMediaSource
    if (origin.messageId !== record.goal.sourceMessageId) failSource()
    assertCapture(draft, source as MessageMediaSource)
  } else if (source.schema === HISTORY_SCHEMA) admitHistory(draft, source as HistoricalMediaSource)
  else admitToolSource(draft, source as ToolMediaSource)
  // A new frozen object takes the place of the old one. Anyone who still holds the former list
  // sees no change, and applyBatch relies on this for its trial copy.
  draft.mainMediaSources = Object.freeze({
    version: known + 1,
    sources: Object.freeze({ ...sources, [source.sourceId]: source }),
  })
}

/*
 * Tracks whether the media of a run's starting message are prepared, as a small state machine fed
 * by recorded events. applyPreparation accepts a first event that fixes the intent and, where the
 * intent names sources, a second that ends it as ready or failed. Between the two, assertCapture
 * admits the named sources; assertReady later demands the ready phase and full coverage.
 * assertFailureSettlement guards the failing way out. The assert functions read the state and
 * throw; only applyPreparation writes to it.
 */
import { cleanModelTurnMediaCapability } from '#shared/assistant/model/process-media.ts'
import type { ProcessMediaCapability, ProcessMediaMode } from '#shared/assistant/model/wire-records.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { isHarnessRun } from '../harness/owned-run.ts'
import { harnessUsesMessageMediaPreparation } from '../registry/revisions.ts'
import type { DerivedRunState, RunReducer, RunTerminal } from '../runs/types.ts'
import { cleanMessageSource, isMessageId, messageSourceId } from './message-sources.ts'
import {
  type HarnessMediaSource,
  MEDIA_PREPARATION_FAILURES,
  type MessageMediaIntent,
  type MessageMediaPreparation,
  type MessageMediaSource,
} from './types.ts'

// The media of the message that began a task are all in place before its first turn, or there is no such turn.

export const NO_PREPARATION: MessageMediaPreparation = Object.freeze({
  version: 0,
  intent: null,
  phase: 'none',
  failure: null,
})

const SCHEMA = 'main-message-media-preparation-v1'
const MAX_EVENT_BYTES = 8_192
const MAX_SOURCES = 4
/**
 * While the harness journal holds one of these, applyPreparation refuses every event; the failure
 * settlement looks for turn-started alone and tests stopIntent itself.
 */
const BEFORE_ANY_WORK = ['turn-started', 'stop-requested', 'task-ended'] as const
const PREPARATION_REASONS = [
  'main-task-preparation-failed',
  'main-message-media-source-limit',
  'main-message-media-source-timeout',
  'main-message-media-source-changed',
  'main-message-media-source-unavailable',
] as const

export function failPreparation(reason: string): never {
  throw codedError(`HARNESS_MESSAGE_MEDIA_PREPARATION_${reason}`, 'Original message media preparation is unconfirmed')
}
/**
 * This returns void and is no type assertion, so the compiler narrows nothing after it; hence the
 * intent! in callers that have already demanded a phase.
 */
const demand = (holds: unknown, reason: string): void => (holds ? undefined : failPreparation(reason))

export const preparationOf = ({
  mainMessageMediaPreparation,
}: Pick<DerivedRunState, 'mainMessageMediaPreparation'>): MessageMediaPreparation =>
  mainMessageMediaPreparation ?? NO_PREPARATION

export const uses = ({ modelSession }: Pick<DerivedRunState, 'modelSession'>): boolean =>
  harnessUsesMessageMediaPreparation(modelSession?.budgetOffer?.registryRevision)

const isHash = (value: unknown): boolean => matches(value, HEX64_PATTERN)

export function cleanIntent(value: unknown): MessageMediaIntent {
  const keys = ['schema', 'runDigest', 'goalRevision', 'registryRevision', 'budgetOfferId'] as const
  const intent = snapshotExact(value, [
    ...keys,
    'messageId',
    'messageDigest',
    'sources',
  ]) as unknown as MessageMediaIntent
  const { runDigest, messageId, messageDigest, sources, budgetOfferId, goalRevision } = intent
  // The tests stop at the first false one, so sources.length is read only once Array.isArray
  // holds. An empty list is valid, and four entries are the most.
  const isIntent =
    intent.schema === SCHEMA &&
    isHash(runDigest) &&
    Number.isSafeInteger(goalRevision) &&
    goalRevision >= 1 &&
    harnessUsesMessageMediaPreparation(intent.registryRevision) &&
    typeof budgetOfferId === 'string' &&
    budgetOfferId !== '' &&
    budgetOfferId.length <= 160 &&
    isMessageId(messageId) &&
    isHash(messageDigest) &&
    Array.isArray(sources) &&
    sources.length <= MAX_SOURCES
  demand(isIntent, 'INTENT')
  for (const source of sources) {
    const entry = snapshotExact(source, ['sourceId', 'attachmentRefDigest', 'type', 'remote'])
    const { attachmentRefDigest } = source
    const origin = { kind: 'message', messageId, messageDigest, attachmentRefDigest } as const
    // The id is computed afresh from the run digest and the intent's own message, so an entry
    // whose id was made for another run, message or attachment does not match.
    const isEntry =
      isHash(attachmentRefDigest) &&
      entry.sourceId === messageSourceId(runDigest, origin) &&
      isOneOf(entry.type, ['image', 'video', 'audio']) &&
      typeof entry.remote === 'boolean'
    demand(isEntry, 'INTENT')
  }
  // Two entries for one attachment share a sourceId: the set then has size 1 against a list of 2.
  // Without this, assertCoverage would count the same bytes twice.
  demand(new Set(sources.map(({ sourceId }) => sourceId)).size === sources.length, 'INTENT')
  return intent
}

function capabilityOf({ modelSession }: DerivedRunState): ProcessMediaCapability {
  const { processInput, capability } = modelSession?.budgetOffer ?? {}
  return cleanModelTurnMediaCapability(processInput, capability) ?? failPreparation('CAPABILITY')
}

const nativeMode = ({ modes }: ProcessMediaCapability, type: MediaKind): ProcessMediaMode | undefined =>
  modes.find((mode) => mode.type === type && mode.mode === `native-${type}`)

const sourcesOf = ({ mainMediaSources }: DerivedRunState): Readonly<Record<string, HarnessMediaSource>> =>
  mainMediaSources?.sources ?? {}

/** Every source of the intent stands in the run's own store, and the model takes them all. */
function assertCoverage(state: DerivedRunState, intent: MessageMediaIntent): void {
  if (intent.sources.length === 0) return
  const capability = capabilityOf(state)
  const known = sourcesOf(state)
  const counts = new Map<MediaKind, number>()
  let totalBytes = 0
  for (const { sourceId, attachmentRefDigest, type } of intent.sources) {
    // A source that is not stored yet fails as INCOMPLETE; one that is stored but carries another
    // run, goal revision, message or type fails below as SOURCE.
    const { origin, ...source } = cleanMessageSource(known[sourceId] ?? failPreparation('INCOMPLETE'))
    const isOwn =
      source.schema === 'main-media-source-v1' &&
      source.runDigest === intent.runDigest &&
      source.goalRevision === intent.goalRevision &&
      source.type === type &&
      origin.messageId === intent.messageId &&
      origin.messageDigest === intent.messageDigest &&
      origin.attachmentRefDigest === attachmentRefDigest
    demand(isOwn, 'SOURCE')
    // Counts are kept per type and include the current source: with maxCount 2 a third image makes
    // 3 and fails, while a video beside two images is still count 1.
    const count = (counts.get(type) ?? 0) + 1
    counts.set(type, count)
    totalBytes += source.sizeBytes
    const mode = nativeMode(capability, type) ?? failPreparation('CAPABILITY')
    const fits = mode.mimeTypes.includes(source.mimeType) && source.sizeBytes <= mode.maxSourceBytes
    demand(fits && count <= mode.maxCount, 'CAPABILITY')
  }
  const { maxReferencesPerInput, maxSourceBytesPerInput, maxPinnedBytesPerRun } = capability.limits
  // The smaller byte limit rules: with 30 per input and 20 per run, sources of 12 and 9 make 21
  // and are refused, though the input limit alone would admit them.
  const isWithin =
    intent.sources.length <= maxReferencesPerInput &&
    totalBytes <= Math.min(maxSourceBytesPerInput, maxPinnedBytesPerRun)
  demand(isWithin, 'CAPABILITY')
}

/** No turn starts before the media of the user's message are in place. */
export function assertReady(state: DerivedRunState): void {
  if (!uses(state)) return
  const { phase, intent } = preparationOf(state)
  const isReady =
    phase === 'ready' &&
    intent?.budgetOfferId === state.modelSession!.budgetOffer!.confirmationId &&
    intent.runDigest === state.record.runDigest
  demand(isReady, 'NOT_READY')
  // Coverage is tested here as well as when ready is recorded, against the sources and capability
  // the state holds now. An intent without sources passes without its capability being read.
  assertCoverage(state, intent!)
}

/** Only the media that the preparation names are captured, and only while it lasts. */
export function assertCapture(
  state: DerivedRunState,
  { sourceId, type, mimeType, sizeBytes, origin }: MessageMediaSource,
) {
  if (!uses(state)) return
  const { phase, intent } = preparationOf(state)
  const entry = intent?.sources.find((source) => source.sourceId === sourceId)
  // With no intent recorded the phase is none, so the chain stops at its first test and the
  // intent! reads further down are not reached.
  const isNamed =
    phase === 'preparing' &&
    entry?.type === type &&
    intent!.messageId === origin.messageId &&
    intent!.messageDigest === origin.messageDigest &&
    entry.attachmentRefDigest === origin.attachmentRefDigest
  demand(isNamed, 'SOURCE')
  const capability = capabilityOf(state)
  const mode = nativeMode(capability, type)
  if (!mode?.mimeTypes.includes(mimeType)) return failPreparation('CAPABILITY')
  const known = sourcesOf(state)
  // The sum starts at the incoming size and adds what is stored for the named sources, with 0 for
  // those outstanding: 200 incoming, 300 stored and one outstanding give 500. Counts per type are
  // left to assertCoverage.
  const captured = intent!.sources.reduce((sum, source) => sum + (known[source.sourceId]?.sizeBytes ?? 0), sizeBytes)
  const { maxSourceBytesPerInput, maxPinnedBytesPerRun } = capability.limits
  const isWithin =
    sizeBytes <= mode.maxSourceBytes && captured <= Math.min(maxSourceBytesPerInput, maxPinnedBytesPerRun)
  demand(isWithin, 'SOURCE_LIMIT')
}

const hasBegun = ({ harness }: DerivedRunState, types: readonly string[]): boolean =>
  harness?.events.some(({ type }) => types.includes(type)) ?? false

/** A run fails for its preparation only while it is certain that nothing was sent. */
export function assertFailureSettlement(
  state: DerivedRunState,
  { status, reasonCode }: RunTerminal,
  { replay = false }: { readonly replay?: boolean } = {},
): void {
  const { runtimeProtocol, stopIntent, executionTruthRefs } = state.record
  const isPreparation = status === 'failed' && isOneOf(reasonCode, PREPARATION_REASONS)
  // In replay, runs whose registry revision does not use preparation are let through; outside
  // replay these reason codes are checked for them too.
  if (!runtimeProtocol || !isPreparation || (replay && !uses(state))) return
  demand(!stopIntent, 'STOPPED')
  // One trace of sending is enough to block the settlement: a dispatched session, an execution
  // truth reference or a started turn. A missing harness counts as no started turn.
  const mayHaveSent =
    state.modelSession?.dispatched || executionTruthRefs.length > 0 || hasBegun(state, ['turn-started'])
  demand(!mayHaveSent, 'DISPATCH_UNCONFIRMED')
}

type PreparationEvent =
  | { readonly type: 'begun'; readonly intent: MessageMediaIntent }
  | { readonly type: 'ready' }
  | { readonly type: 'failed'; readonly reason: NonNullable<MessageMediaPreparation['failure']> }

function readEvent(eventJson: unknown): PreparationEvent {
  let event: PreparationEvent | undefined
  try {
    event = JSON.parse(eventJson as string) as PreparationEvent
  } catch {
    return failPreparation('EVENT')
  }
  // Writing the parsed event back must give the identical text, so JSON that parses but is spelled
  // otherwise, for instance with a repeated key, is refused.
  if (canonicalJson(event) !== eventJson) failPreparation('EVENT')
  return event
}

function begin(state: DerivedRunState, value: unknown): Omit<MessageMediaPreparation, 'version'> {
  const intent = cleanIntent(value)
  const { runDigest, goal } = state.record
  const { registryRevision, confirmationId } = state.modelSession!.budgetOffer!
  // A second begun is refused even after a failure, because the intent stays recorded. The source
  // store must still be empty, so no capture can come before the intent that names it.
  const isOfRun =
    !preparationOf(state).intent &&
    intent.runDigest === runDigest &&
    intent.goalRevision === goal.revision &&
    intent.messageId === goal.sourceMessageId &&
    intent.registryRevision === registryRevision &&
    intent.budgetOfferId === confirmationId &&
    Object.keys(sourcesOf(state)).length === 0
  demand(isOfRun, 'IDENTITY')
  // With no sources the run is ready at version 1, and a later ready or failed event is refused
  // because the phase is not preparing.
  return { intent, phase: intent.sources.length > 0 ? 'preparing' : 'ready', failure: null }
}

function nextPhase(state: DerivedRunState, event: PreparationEvent): Omit<MessageMediaPreparation, 'version'> {
  const { intent, phase } = preparationOf(state)
  if (event.type === 'begun') return begin(state, snapshotExact(event, ['type', 'intent']).intent)
  if (!isOneOf(event.type, ['ready', 'failed'])) return failPreparation('EVENT')
  demand(phase === 'preparing', 'TRANSITION')
  if (event.type === 'ready') {
    snapshotExact(event, ['type'])
    assertCoverage(state, intent!)
    return { intent, phase: 'ready', failure: null }
  }
  const { reason } = snapshotExact(event, ['type', 'reason'])
  return isOneOf(reason, MEDIA_PREPARATION_FAILURES)
    ? { intent, phase: 'failed', failure: reason }
    : failPreparation('EVENT')
}

/** The reducer of `harness-message-media-preparation-recorded`. */
export const applyPreparation: RunReducer = (draft, payload) => {
  const { version, eventJson, now } = snapshotExact(payload, ['version', 'eventJson', 'now'])
  const { terminal, stopIntent } = draft.record
  // Version 1 can only be begun, since ready and failed need the preparing phase; version 2 can
  // only be ready or failed, since an intent is already there. Sending version 1 again is compared
  // with 2 and refused, and a third event fails at next <= 2.
  const next = preparationOf(draft).version + 1
  const mayPrepare =
    uses(draft) &&
    isHarnessRun(draft) &&
    !terminal &&
    !stopIntent &&
    version === next &&
    next <= 2 &&
    Number.isSafeInteger(now) &&
    (now as number) >= 1 &&
    typeof eventJson === 'string' &&
    Buffer.byteLength(eventJson) <= MAX_EVENT_BYTES &&
    !draft.modelSession!.dispatched &&
    !hasBegun(draft, BEFORE_ANY_WORK)
  demand(mayPrepare, 'OWNER')
  // The field is assigned after the event has been read and its phase worked out, so a throw in
  // either step leaves the former preparation in place.
  draft.mainMessageMediaPreparation = Object.freeze({ version: next, ...nextPhase(draft, readEvent(eventJson)) })
}

/*
 * Makes and checks a run's own copy of a media source that another run took from its message.
 * fromOriginal binds the original to the new run and goal revision and names the parent in
 * history; cleanSource then checks the result just as it checks any value handed to it.
 * assertAdmission holds the rules that depend on the state of the run.
 */
import { canonicalJson, digest, snapshotExact } from '#shared/kit/canonical-json.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { replayHarnessJournal } from '../journal/replay.ts'
import { harnessRegistryPolicy } from '../registry/revisions.ts'
import type { AssistantRun, DerivedRunState } from '../runs/types.ts'
import { cleanMessageSource, messageSourceId } from './message-sources.ts'
import type { HistoricalMediaSource, MessageMediaSource } from './types.ts'

// A run that shows the media of earlier messages keeps a copy of its own, which names the run that took them first.

export const SCHEMA = 'main-historical-media-source-v1'

function fail(): never {
  throw new Error('HARNESS_MEDIA_HISTORY_SOURCE_INVALID')
}

/**
 * history takes part in the digest, so the same attachment copied from two different parents gets
 * two ids within one run.
 */
export const sourceId = (
  runDigest: string,
  origin: HistoricalMediaSource['origin'],
  history: HistoricalMediaSource['history'],
): string => `media-source-${digest(SCHEMA, { runDigest, origin, history }).slice(0, 56)}`

export function cleanSource(value: unknown): HistoricalMediaSource {
  const source = snapshotExact(value, [
    'schema',
    'sourceId',
    'runDigest',
    'goalRevision',
    'origin',
    'history',
    'type',
    'mimeType',
    'sha256',
    'sizeBytes',
  ]) as unknown as HistoricalMediaSource
  const { history, runDigest, origin, ...rest } = source
  const parent = snapshotExact(history, ['runId', 'runDigest', 'sourceId', 'sourceDigest'])
  const baseId = messageSourceId(runDigest, origin)
  // The fields shared with an ordinary message source are checked by dressing the copy as one: it
  // gets that schema and the id such a source would have, and history is left out. The result is
  // dropped, as only a throw matters.
  cleanMessageSource({ ...rest, runDigest, origin, schema: 'main-media-source-v1', sourceId: baseId })
  const isCopy =
    source.schema === SCHEMA &&
    source.sourceId === sourceId(runDigest, origin, history) &&
    matches(parent.runId, /^[A-Za-z0-9._:-]{1,128}$/) &&
    matches(parent.runDigest, HEX64_PATTERN) &&
    matches(parent.sourceId, /^media-source-[a-f0-9]{56}$/) &&
    matches(parent.sourceDigest, HEX64_PATTERN)
  return isCopy ? source : fail()
}

export function fromOriginal(
  { runDigest, goal }: AssistantRun,
  original: MessageMediaSource,
  parent: AssistantRun,
): HistoricalMediaSource {
  const history = {
    runId: parent.scope.runId,
    runDigest: parent.runDigest,
    sourceId: original.sourceId,
    sourceDigest: digest('main-media-history-original-v1', original),
  }
  const { origin } = original
  const id = sourceId(runDigest, origin, history)
  // The spread comes first so that the later fields replace the original's schema, id, run digest
  // and goal revision. Origin, type, MIME type, hash and size carry over unchanged.
  return cleanSource({ ...original, schema: SCHEMA, sourceId: id, runDigest, goalRevision: goal.revision, history })
}

export const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/** Earlier media are taken only before the model has said anything. */
export function assertAdmission(
  { record, modelSession, harness }: DerivedRunState,
  { runDigest, origin, history }: HistoricalMediaSource,
): void {
  const { authorization, ack, budgetOffer } = modelSession ?? {}
  // A run without a harness journal is replayed as one with no events.
  const kernel = replayHarnessJournal(harness ?? { version: 0, events: [] }, record.scope.runId)
  const revision = budgetOffer?.registryRevision
  // The message must not be the goal's own, and the parent must be another run. The goal's own
  // message goes in under the ordinary schema, where applyMediaSource demands the opposite. A
  // single journaled response in any turn closes this way.
  const isAdmitted =
    revision !== undefined &&
    harnessRegistryPolicy(revision).historicalMedia &&
    authorization?.runDigest === runDigest &&
    ack &&
    origin.messageId !== record.goal.sourceMessageId &&
    history.runId !== record.scope.runId &&
    !kernel.turns.some(({ response }) => response)
  if (!isAdmitted) fail()
}

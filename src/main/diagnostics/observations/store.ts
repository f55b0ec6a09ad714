/*
 * Keeps a bounded record of what happened to generation attempts, in memory and in one JSON file.
 * The file is read once, when the store is created; from then on the document in memory leads, and
 * change replaces it and marks it for writing. record makes its checks before it changes the
 * document, then trims it and has flush write it, at once or after a short delay. Later reports of
 * a page or of a file read pass through sealedRow and recordOnce, which admit them only for a
 * sealed attempt with the same task. snapshot flushes first and then shows one account's rows.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { asRecord, isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import { PROTOCOL } from '#shared/models/protocols/run-v2/core.ts'
import type { BuildMetadata } from '#main/platform/build-metadata.ts'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { prettyJson, writeScopedBytesDurable } from '#main/platform/files/scoped-files.ts'
import { stableReadFile } from '#main/platform/files/stable-reads.ts'
import { sha256 } from '#primitives'
import { countEvents, withEvent } from './attempt-events.ts'
import {
  attempt,
  correlation,
  digest,
  event,
  exact,
  fail,
  type GenerationAttemptObservation,
  type GenerationObservationEvent,
  type GenerationObservationRow,
  type GenerationObservationSet,
  type GenerationServiceCorrelation,
  id,
  MAX_ATTEMPTS,
  MAX_COUNT,
  type ObservationDocument,
  observationDocument,
  observationRow,
  observations,
  type ResourceReadFailure,
  resourceReadFailure as readFailureKind,
} from './schema.ts'

/**
 * Holds for reading and writing alike: flush trims the document to it before each write, so the
 * next start does not turn the file away for its size.
 */
const MAX_BYTES = 524_288
export const FILE_NAME = 'generation-observations-v3.json'

const FLUSH_DELAY_MS = 1_000
/**
 * record holds a binding against this list, so a field added to GenerationObservationBinding
 * belongs here as well.
 */
const BINDING_KEYS = [
  'accountDigest',
  'generationAttemptId',
  'mediaKind',
  'protocol',
  'appId',
  'clientRunId',
  'taskId',
] as const

type MediaKind = GenerationAttemptObservation['mediaKind']

export interface GenerationObservationBinding {
  readonly accountDigest: string
  readonly generationAttemptId: string
  readonly mediaKind?: MediaKind
  readonly protocol?: string
  readonly appId?: string
  readonly clientRunId?: string
  readonly taskId?: string
}

/** The store puts its own time on it. */
export type NewObservation = Omit<GenerationObservationEvent, 'at'>

export interface GenerationCollectionStatus {
  /**
   * One word for the whole state: a missing account comes first, then a failure to read, write or
   * record, and only then whether the account has rows.
   */
  readonly availability: 'account-unavailable' | 'partial' | 'recorded' | 'empty'
  readonly durableReadFailure: boolean
  readonly durableWriteFailure: boolean
  readonly recordFailure: boolean
  readonly resourceReadFailure?: ResourceReadFailure
  readonly olderRecordsUnavailable: true
  readonly canvasSnapshotIncluded: false
}

export interface GenerationObservationSnapshot {
  /**
   * The attempts in it are of one account, the dropped counts of all accounts together.
   */
  readonly observations: GenerationObservationSet
  readonly correlations: readonly GenerationServiceCorrelation[]
  readonly collection: GenerationCollectionStatus
}

export interface StoreOptions {
  readonly rootPath: string
  readonly now?: () => number
  readonly build?: BuildMetadata
}

export type GenerationObservationStore = ReturnType<typeof createStore>

/**
 * Stores without a readable file all start from this one object; change copies it and does not
 * write into it.
 */
const EMPTY: ObservationDocument = { schemaVersion: 1, droppedAttemptCount: 0, droppedEventCount: 0, rows: [] }

/**
 * Stops at MAX_COUNT: a full count stays full, whatever is added.
 */
const counted = (count: number, more: number): number => Math.min(MAX_COUNT, count + more)

/**
 * The zero character keeps the two parts apart. Without it, 'ab' with 'c' and 'a' with 'bc' would
 * give the same hash.
 */
function identityHash({ accountDigest, generationAttemptId }: GenerationObservationBinding): string {
  return sha256(`${accountDigest}\0${generationAttemptId}`)
}

/** The service's ids of an attempt are added as they become known, and never replaced. */
function correlated(
  { observation, correlation: known }: GenerationObservationRow,
  { protocol, appId, clientRunId, taskId }: GenerationObservationBinding,
): GenerationServiceCorrelation | undefined {
  // Without this protocol, an appId and at least one of the two other ids there is nothing to add,
  // and what is known stays as it was.
  if (protocol !== PROTOCOL || !appId || !(clientRunId || taskId)) return known
  const found = withoutAbsent({ appId, clientRunId, taskId })
  // An id that is not known yet counts as agreeing. With app and run known, a binding with the
  // same app and a task adds the task, while one with another run fails.
  const isOther = Object.entries(found).some(([key, value]) => (asRecord(known)[key] ?? value) !== value)
  return isOther ? fail() : correlation({ attemptRef: observation.attemptRef, protocol, ...known, ...found })
}

/** Has led to nothing at the service yet, so that it is the first to go. */
function isExpendable({ observation: { facts, events }, correlation: ids }: GenerationObservationRow): boolean {
  const hasBegun = facts.approvalObserved || facts.createAttemptObserved
  return !ids?.taskId && !hasBegun && events.every(({ operation }) => operation !== 'create')
}

/** A row never changes: a new event makes a new one. So each is checked and written out once, not with every event. */
const rowBytes = new WeakMap<GenerationObservationRow, Buffer>()

function bytesOf(row: GenerationObservationRow): Buffer {
  // The row is checked when its bytes are first made. Each line is set in by four spaces, the
  // depth of an entry of rows in the whole file, so the bytes can be joined in as they are.
  const bytes = rowBytes.get(row) ?? Buffer.from(JSON.stringify(observationRow(row), null, 2).replace(/^/gm, '    '))
  rowBytes.set(row, bytes)
  return bytes
}

/** The file as every state file is written, in pieces. */
function piecesOf({ rows, ...counts }: ObservationDocument): Buffer[] {
  const { schemaVersion, droppedAttemptCount, droppedEventCount, recordFailure = false, resourceReadFailure } = counts
  const head = { schemaVersion, droppedAttemptCount, droppedEventCount, recordFailure, resourceReadFailure }
  const text = prettyJson(observationDocument({ ...head, rows: [] }))
  if (rows.length === 0) return [Buffer.from(text)]
  // The split relies on rows being the only empty list in this text. Another one in the head would
  // cut it in the wrong place.
  const [before = '', after = ''] = text.split('[]')
  const between = (index: number) => Buffer.from(index === 0 ? `${before}[\n` : ',\n')
  // Two rows give five pieces: the head with the open bracket, the first row, a comma, the second
  // row, and the closing bracket with what follows it.
  return [...rows.flatMap((row, index) => [between(index), bytesOf(row)]), Buffer.from(`\n  ]${after}`)]
}

/**
 * Measures the same pieces that flush writes, in bytes and not in characters.
 */
const sizeOf = (document: ObservationDocument): number =>
  piecesOf(document).reduce((sum, { length }) => sum + length, 0)

/** What was observed of the generations of this computer's accounts, in one bounded file. All of it is synchronous. */
export function createStore({ rootPath, now = Date.now, build }: StoreOptions) {
  const filePath = join(rootPath, 'diagnostics', FILE_NAME)
  /** By identity hash: the tasks of runs for which the service has no id that could be looked up. */
  const taskIds = new Map<string, string>()
  let document = EMPTY
  // Nothing sets this back. Once it is true, flush writes nothing more, and what this store
  // records lives in memory only.
  let hasReadFailed = false
  let hasWriteFailed = false
  let isDirty = false
  let timer: NodeJS.Timeout | undefined

  try {
    // A file that is not there is an ordinary first start and no failure.
    if (linkStatusIfPresent(filePath)) {
      const { bytes } = stableReadFile(filePath, { maxBytes: MAX_BYTES })
      // When parsing or the schema check throws, the assignment is not reached and the document
      // stays EMPTY.
      document = observationDocument(JSON.parse(bytes.toString('utf8')))
    }
  } catch {
    // The file stays as it is: it may tell somebody what went wrong.
    hasReadFailed = true
  }

  // Each later change of the document has to come through here; one assigned directly would not be
  // marked for writing.
  function change(changes: Partial<ObservationDocument>): void {
    document = { ...document, ...changes }
    isDirty = true
  }

  function trim(): void {
    // The number of rows is looked at first, so the pieces are only put together when that limit
    // holds.
    const isTooLarge = () => document.rows.length > MAX_ATTEMPTS || sizeOf(document) > MAX_BYTES
    while (document.rows.length > 0 && isTooLarge()) {
      const { rows, droppedAttemptCount, droppedEventCount } = document
      // The newest row is no exception: when 40 others have begun and it holds only a quote, it is
      // the one that goes. If no row is expendable, the first and so the oldest goes.
      const removed = rows.find(isExpendable) ?? rows[0]!
      change({
        rows: rows.filter((row) => row !== removed),
        droppedAttemptCount: counted(droppedAttemptCount, 1),
        droppedEventCount: counted(droppedEventCount, countEvents(removed.observation.events)),
      })
    }
  }

  function flush(): void {
    clearTimeout(timer)
    // record starts a timer only when there is none, so this must be emptied or no later event
    // would get one.
    timer = undefined
    if (!isDirty || hasReadFailed) return
    try {
      trim()
      writeScopedBytesDurable(rootPath, filePath, Buffer.concat(piecesOf(document)))
      isDirty = false
      hasWriteFailed = false
    } catch {
      // isDirty is still true, so the next flush tries again. No timer is started for it here.
      hasWriteFailed = true
    }
  }

  function newRow(binding: GenerationObservationBinding, at: string): GenerationObservationRow {
    // The reference is random and not made from the attempt's id, so an attempt that was trimmed
    // and comes back gets a new one.
    const observation = attempt({
      attemptRef: `attempt_${randomUUID().replaceAll('-', '')}`,
      mediaKind: binding.mediaKind,
      firstObservedAt: at,
      lastObservedAt: at,
      evidenceTruncated: false,
      facts: {},
      ...build,
      events: [],
    })
    return { accountDigest: binding.accountDigest, identityHash: identityHash(binding), observation }
  }

  const rowOf = (binding: GenerationObservationBinding) => {
    const hash = identityHash(binding)
    return document.rows.find((row) => row.identityHash === hash && row.accountDigest === binding.accountDigest)
  }

  // Setting a hash again keeps its place in the map, so the first key is the one added longest
  // ago. The map is not written to the file: after a restart, sealedRow finds no task for these
  // attempts.
  function rememberTask({ identityHash: hash }: GenerationObservationRow, taskId: string): void {
    taskIds.set(hash, taskId)
    const [oldest = ''] = taskIds.keys()
    if (taskIds.size > MAX_ATTEMPTS) taskIds.delete(oldest)
  }

  /** A refused event leaves nothing behind, not even its attempt. */
  function record(binding: GenerationObservationBinding, given: NewObservation): void {
    // The checks of binding, event, kind and ids all stand before change. Moved below it, a
    // refusal would leave its row in the document.
    exact(binding, BINDING_KEYS)
    digest(binding.accountDigest)
    id(binding.generationAttemptId)
    // The store's time is spread in last, so it wins over one that comes with the event.
    const observed = event({ ...given, at: new Date(now()).toISOString() })
    const known = rowOf(binding)
    const row = known ?? newRow(binding, observed.at)
    // This matters for a known attempt, as a new row takes its kind from the same binding.
    if (row.observation.mediaKind !== binding.mediaKind) fail()
    const ids = correlated(row, binding)
    const { observation, dropped } = withEvent(row.observation, observed)
    const next = { ...row, observation, ...(ids && { correlation: ids }) }
    // Without a correlation the row has no place for the task, so it is kept beside the document
    // for sealedRow.
    if (binding.taskId && !ids) rememberTask(next, binding.taskId)
    const { rows, droppedEventCount } = document
    // A known row is replaced where it stands. This keeps rows in the order of their first record,
    // which trim needs to find the oldest.
    change({
      rows: known ? rows.map((each) => (each === known ? next : each)) : [...rows, next],
      droppedEventCount: counted(droppedEventCount, dropped),
    })
    trim()
    // Milestones and bad endings are written at once. The others share one timer: a running one is
    // kept, so a steady stream of events cannot put the write off. As the timer is unref'd, the
    // process may end before it fires, and what still waits is lost unless flush is called.
    const isMilestone = isOneOf(observed.operation, ['task-ack', 'sealed', 'saved'])
    if (isMilestone || isOneOf(observed.phase, ['interrupted', 'rejected'])) flush()
    else timer ??= setTimeout(flush, FLUSH_DELAY_MS).unref()
  }

  // recordFailure is part of the document and nothing here sets it back, so the loss still shows
  // as partial after a restart.
  function noteLoss(changes: Partial<ObservationDocument>): void {
    change({ ...changes, recordFailure: true, droppedEventCount: counted(document.droppedEventCount, 1) })
    flush()
  }

  function snapshot(accountDigest?: string): GenerationObservationSnapshot {
    // Goes first, so that hasWriteFailed and the counts below are of this moment.
    flush()
    const { droppedAttemptCount, droppedEventCount, recordFailure = false, resourceReadFailure: gap } = document
    const rows = document.rows.filter((row) => row.accountDigest === accountDigest)
    // Dropped attempts and events do not make a collection partial; they show in evidenceTruncated
    // only.
    const isPartial = hasReadFailed || hasWriteFailed || recordFailure
    const recorded = rows.length > 0 ? 'recorded' : 'empty'
    return {
      observations: observations({
        schemaVersion: 1,
        evidenceTruncated: isPartial || droppedAttemptCount > 0 || droppedEventCount > 0,
        droppedAttemptCount,
        droppedEventCount,
        attempts: rows.map(({ observation }) => observation),
      }),
      correlations: rows.flatMap(({ correlation: ids }) => (ids ? [correlation(ids)] : [])),
      collection: {
        availability: accountDigest ? (isPartial ? 'partial' : recorded) : 'account-unavailable',
        durableReadFailure: hasReadFailed,
        durableWriteFailure: hasWriteFailed,
        recordFailure,
        ...(gap && { resourceReadFailure: gap }),
        olderRecordsUnavailable: true,
        canvasSnapshotIncluded: false,
      },
    }
  }

  /** The sealed attempt that a later observation of its files belongs to. */
  function sealedRow(accountDigest: string, generationAttemptId: string, taskId: string, kind: MediaKind) {
    const row = rowOf({ accountDigest, generationAttemptId })
    if (!row || row.observation.mediaKind !== kind || !row.observation.facts.sealObserved) return undefined
    // Once a row has a correlation, that alone decides, even when it has no task yet. The map is
    // asked only for rows without one.
    const knownTask = row.correlation ? row.correlation.taskId : taskIds.get(row.identityHash)
    return knownTask === taskId ? row : undefined
  }

  /** False when the attempt is not known; true without a new record when the last one says the same. */
  function recordOnce(
    target: Parameters<typeof sealedRow>,
    given: NewObservation,
    sameKeys: readonly (keyof NewObservation)[],
    isPossible = (_last: NewObservation | undefined, _attempt: GenerationAttemptObservation) => true,
  ): boolean {
    const row = sealedRow(...target)
    if (!row) return false
    // Only the last event of the same operation is compared, so A, B, A are three events and A, A
    // is one.
    const last = row.observation.events.findLast(({ operation }) => operation === given.operation)
    // Asked before the comparison, so that a report which is not possible now gets false even if
    // it repeats the last one.
    if (!isPossible(last, row.observation)) return false
    if (last && sameKeys.every((key) => last[key] === given[key])) return true
    const [accountDigest, generationAttemptId, taskId, mediaKind] = target
    // The row's own ids go back in, so that correlated finds nothing that differs.
    const { protocol, appId, clientRunId } = row.correlation ?? {}
    record({ accountDigest, generationAttemptId, mediaKind, protocol, appId, clientRunId, taskId }, given)
    return true
  }

  return Object.freeze({
    record,
    snapshot,
    flush,
    // Looks at memory only, so it also knows of a seal that is not written yet.
    hasSealed: (accountDigest: string): boolean =>
      document.rows.some((row) => row.accountDigest === accountDigest && row.observation.facts.sealObserved),
    canObservePresentation: (...target: Parameters<typeof sealedRow>): boolean => sealedRow(...target) !== undefined,

    recordPresentation(...given: [...Parameters<typeof sealedRow>, NewObservation]): boolean {
      const [accountDigest, generationAttemptId, taskId, kind, observed] = given
      // Only a success of media other than an image needs more: its source must have been ready,
      // and the last report must not be an interruption. Ready, shown, failed, shown thus give
      // true, true, true, false.
      const isShownMedia = kind !== 'image' && observed.phase === 'succeeded'
      return recordOnce(
        [accountDigest, generationAttemptId, taskId, kind],
        observed,
        ['phase', 'presentationEvidence', 'category'],
        (last, { facts }) =>
          !isShownMedia || (facts.mediaSourceReadyObserved === true && last?.phase !== 'interrupted'),
      )
    },

    recordResourceRead(...given: [...Parameters<typeof sealedRow>, NewObservation]): boolean {
      const [accountDigest, generationAttemptId, taskId, kind, observed] = given
      const target: Parameters<typeof sealedRow> = [accountDigest, generationAttemptId, taskId, kind]
      // The index is compared too: two equal reads of asset 0 in a row make one event, a read of 0
      // and then of 1 makes two.
      return recordOnce(target, observed, ['phase', 'category', 'assetIndex', 'assetCount'])
    },

    noteResourceReadFailure(kind: ResourceReadFailure): void {
      // The same kind again is no new loss. Another kind takes its place and counts one more.
      if (readFailureKind(kind) !== document.resourceReadFailure) noteLoss({ resourceReadFailure: kind })
    },
    noteRecordFailure: () => noteLoss({}),
  })
}

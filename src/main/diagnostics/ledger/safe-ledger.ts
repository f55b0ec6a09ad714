/*
 * Records generation events in one JSON file per workflow, numbered in a single row for the whole
 * root. An event is normalized with the reference key, compared with what its attempt already
 * holds, given the next number, admitted within the limits and then published. A batch takes the
 * same path, but its ledger stays in memory until a single write at the end. The last number and
 * the last ledger are kept in `rootStates`, so all objects of a root must share one map.
 * Everything runs synchronously, which is what keeps `batch` and the numbers consistent.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { diagnosticsFailure } from '#shared/diagnostics/failures.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import { isSingleLinkFile, linkStatus, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import {
  assertSameDirectories,
  directoryEvidence,
  ensureScopedDirectory,
} from '#main/platform/files/scoped-directories.ts'
import { writeScopedJsonDurable } from '#main/platform/files/scoped-files.ts'
import { stableReadFile } from '#main/platform/files/stable-reads.ts'
import { METADATA_FOLDER } from '#main/storage/projects/layout.ts'
import { admitEvent, assertSameAttempt, type LedgerLimits } from './admission.ts'
import { type NormalizedInput, normalizeInput, validateHighWatermark, validateLedger } from './ledger-format.ts'
import { openReferenceKey } from './reference-key.ts'
import type {
  LedgerEventPayload,
  RecordedEvent,
  SafeDiagnosticsRef,
  SafeGenerationDiagnostics,
  SafeGenerationLedger,
  SafeGenerationLedgerEvent,
} from './types.ts'

/** Beside the developer's files, and never part of an export, a package or a clearing. */
export const SAFE_DIAGNOSTICS_FOLDER = [METADATA_FOLDER, 'diagnostics', 'safe'] as const
const LEDGER_FOLDER = [...SAFE_DIAGNOSTICS_FOLDER, 'ledgers'] as const
/**
 * Must match what `ledgerPath` builds. The captured reference is the one that the content of the
 * file has to name.
 */
const LEDGER_FILE = /^ledger-(workflow_[0-9a-f]{32})\.json$/
const HIGH_WATERMARK_FILE = 'high-watermark.json'
const MAX_WATERMARK_BYTES = 1_024
const MAX_LEDGER_ATTEMPTS = 40
const MAX_LEDGER_BYTES = 262_144
const MIN_LEDGER_BYTES = 1_024
const MAX_BATCH = 8

export const ledgerPath = (rootPath: string, workflowRef: string): string =>
  join(rootPath, ...LEDGER_FOLDER, `ledger-${workflowRef}.json`)

interface RootState {
  highWatermark: number
  /** The ledger that was read or written last, by the digest of its file: it need not be checked again. */
  latest?: { readonly workflowRef: string; readonly sha256: string; readonly ledger: SafeGenerationLedger }
}

/** Shared by all ledger objects of the process, by the device and inode of their root. */
export type RootStates = Map<string, RootState>

export interface SafeLedgerOptions extends Partial<LedgerLimits> {
  readonly rootPath: string
  readonly rootStates: RootStates
  /** Device and inode that the root must have; without it, any ordinary folder will do. */
  readonly rootIdentityKey?: string
  readonly now?: () => number
  readonly randomBytes?: (count: number) => Uint8Array
}

/**
 * `ledger` is absent until an event of the batch is published, so a batch of mere duplicates
 * writes nothing.
 */
interface Batch {
  readonly workflowRef: SafeDiagnosticsRef<'workflow'>
  ledger?: SafeGenerationLedger
}

/**
 * One object serves every workflow without a file, so it is frozen in depth.
 */
const EMPTY_LEDGER: SafeGenerationLedger = deepFreeze({
  schemaVersion: 1,
  evidenceTruncated: false,
  droppedAttemptCount: 0,
  droppedEventCount: 0,
  updatedAt: new Date(0).toISOString(),
  attempts: [],
})

function limitsOf({ maxAttempts, maxBytes }: Partial<LedgerLimits>): LedgerLimits {
  // A limit can be lowered but not raised, and what is no whole number counts as not given: for
  // attempts, 100 and 2.5 both give 40, while 2 gives 2. A 0 passes here and is refused below.
  const lower = (ceiling: number, given = ceiling) => (Number.isSafeInteger(given) ? Math.min(ceiling, given) : ceiling)
  const limits = {
    maxAttempts: lower(MAX_LEDGER_ATTEMPTS, maxAttempts),
    maxBytes: lower(MAX_LEDGER_BYTES, maxBytes),
  }
  if (limits.maxAttempts < 1 || limits.maxBytes < MIN_LEDGER_BYTES) {
    throw diagnosticsFailure('SAFE_DIAGNOSTICS_LIMIT_INVALID')
  }
  return limits
}

function samePayload(event: SafeGenerationLedgerEvent, payload: LedgerEventPayload): boolean {
  const { sequence: _sequence, at: _at, ...stored } = event
  const keys = Object.keys(stored) as (keyof LedgerEventPayload)[]
  // The number of keys is compared first, so a fact that only one side has makes them differ.
  // Number and time are left out because the ledger adds them itself.
  return keys.length === Object.keys(payload).length && keys.every((key) => stored[key] === payload[key])
}

/** Whatever keeps a file from being read or understood, its ledger is unusable. */
function readingLedger<Value>(read: () => Value): Value {
  try {
    return read()
  } catch {
    throw diagnosticsFailure('SAFE_DIAGNOSTICS_LEDGER_INVALID')
  }
}

/**
 * Within an attempt the last event has the highest number, but the attempts are not sorted among
 * themselves. An empty ledger gives 0.
 */
const lastSequenceOf = ({ attempts }: SafeGenerationLedger): number =>
  attempts.reduce((highest, { events }) => Math.max(highest, events.at(-1)!.sequence), 0)

const parseJson = (bytes: Buffer): unknown => JSON.parse(bytes.toString('utf8'))

export function createSafeGenerationDiagnostics(options: SafeLedgerOptions): SafeGenerationDiagnostics {
  if (!options.rootPath) throw diagnosticsFailure('SAFE_DIAGNOSTICS_ROOT_REQUIRED')
  const { rootStates, now = Date.now } = options
  const root = directoryEvidence(options.rootPath)
  const limits = limitsOf(options)
  const rootIdentityKey = `${root.stat.dev}:${root.stat.ino}`
  // Comes before the first folder is made, so a wrong root is left untouched.
  if ((options.rootIdentityKey ?? rootIdentityKey) !== rootIdentityKey) {
    throw diagnosticsFailure('SAFE_DIAGNOSTICS_ROOT_CHANGED')
  }
  const safeFolder = join(root.resolved, ...SAFE_DIAGNOSTICS_FOLDER)
  // Runs before the key is opened, since this also makes `safeFolder`, the parent folder in which
  // the key file goes.
  const folder = ensureScopedDirectory(root.resolved, join(root.resolved, ...LEDGER_FOLDER)).resolved
  const watermarkPath = join(folder, HIGH_WATERMARK_FILE)
  const key = openReferenceKey(root.resolved, safeFolder, options.randomBytes)
  let batch: Batch | undefined

  const partitionPath = (workflowRef: string) => ledgerPath(root.resolved, workflowRef)

  function readLedgerFile(workflowRef: string, latest?: RootState['latest']) {
    return readingLedger(() => {
      const { bytes, identity } = stableReadFile(partitionPath(workflowRef), { maxBytes: limits.maxBytes })
      // The file is read each time, as only its digest shows whether another process has changed
      // it. What is saved is the parsing and checking.
      if (latest?.workflowRef === workflowRef && latest.sha256 === identity.sha256) return latest
      const ledger = validateLedger(parseJson(bytes), workflowRef, limits.maxAttempts)
      return { workflowRef, sha256: identity.sha256, ledger }
    })
  }

  /**
   * The number is written after each ledger, so it covers all that are older than its file. Only the others are read: a
   * project with many canvases must not hold up the main loop, nor a damaged ledger do so with each event.
   */
  function findHighWatermark(): number {
    const written = linkStatusIfPresent(watermarkPath)
    let highest = written
      ? readingLedger(() =>
          validateHighWatermark(parseJson(stableReadFile(watermarkPath, { maxBytes: MAX_WATERMARK_BYTES }).bytes)),
        )
      : 0
    for (const name of readdirSync(folder)) {
      const workflowRef = LEDGER_FILE.exec(name)?.[1]
      if (!workflowRef) continue
      const stat = linkStatus(join(folder, name))
      if (!isSingleLinkFile(stat)) throw diagnosticsFailure('SAFE_DIAGNOSTICS_STORAGE_UNSAFE')
      // With equal times the ledger is read, as the clock of the file system may be too coarse to
      // tell which came first.
      if (written && stat.mtimeNs < written.mtimeNs) continue
      // Covers a stop between the two writes: if the file says 5 and a newer ledger ends with 7,
      // the count goes on from 7.
      highest = Math.max(highest, lastSequenceOf(readLedgerFile(workflowRef).ledger))
    }
    return highest
  }

  // The search runs once for each root and map. If it throws, no state is stored, and the next
  // opening searches again.
  const state: RootState = rootStates.get(rootIdentityKey) ?? { highWatermark: findHighWatermark() }
  rootStates.set(rootIdentityKey, state)

  function assertBatchOf(workflowRef: string): void {
    if (batch && batch.workflowRef !== workflowRef) throw diagnosticsFailure('SAFE_DIAGNOSTICS_BATCH_INVALID')
  }

  function loadLedger(workflowRef: string): SafeGenerationLedger {
    assertBatchOf(workflowRef)
    // Holds the earlier events of the batch, which no file has yet. Without this, each event would
    // start again from the disk and replace the one before.
    if (batch?.ledger) return batch.ledger
    if (!linkStatusIfPresent(partitionPath(workflowRef))) return EMPTY_LEDGER
    state.latest = readLedgerFile(workflowRef, state.latest)
    const { ledger } = state.latest
    // After a copy of the folder, the times of its files may have hidden this ledger from the search.
    state.highWatermark = Math.max(state.highWatermark, lastSequenceOf(ledger))
    return ledger
  }

  /** The numbers are spent before the first byte is written: what may have reached the disk is never given out again. */
  function publish(workflowRef: string, ledger: SafeGenerationLedger, highWatermark: number): void {
    // The writes below would make a missing root again, or write into the folder that took its place.
    assertSameDirectories(root)
    state.highWatermark = highWatermark
    // In a batch nothing is written yet. The ledger waits here for the next event, or for the
    // write at the end.
    if (batch) {
      batch.ledger = ledger
      return
    }
    // The ledger goes first, so that the number's file is not the older one and the next search
    // can pass over this ledger. If the second write fails, the ledger is newer and will be read.
    const { identity } = writeScopedJsonDurable(root.resolved, partitionPath(workflowRef), ledger)
    // Set between the two writes: the ledger is on the disk now, even if the next line fails.
    state.latest = { workflowRef, sha256: identity.sha256, ledger }
    writeScopedJsonDurable(root.resolved, watermarkPath, { schemaVersion: 1, highWatermark })
  }

  function record(input: NormalizedInput): RecordedEvent {
    const { refs, payload } = input
    const loaded = loadLedger(refs.workflowRef)
    const known = loaded.attempts.find(({ attemptRef }) => attemptRef === refs.attemptRef)
    if (known) {
      // Must come before `admitEvent`, which keeps the older references without a word when the
      // new event names others.
      assertSameAttempt(known, input)
      const event = known.events.find(({ stage }) => stage === payload.stage)
      if (event && !samePayload(event, payload)) throw diagnosticsFailure('SAFE_DIAGNOSTICS_EVENT_CONFLICT')
      if (event) {
        // Returned before a number is taken. `highWatermark` is the present one of the root, not
        // that of the event found.
        return { recorded: false, status: 'duplicate', event, attempt: known, highWatermark: state.highWatermark }
      }
    }
    if (state.highWatermark >= Number.MAX_SAFE_INTEGER) throw diagnosticsFailure('SAFE_DIAGNOSTICS_SEQUENCE_EXHAUSTED')
    const highWatermark = state.highWatermark + 1
    const event = { sequence: highWatermark, at: new Date(now()).toISOString(), ...payload }
    const { ledger, attempt } = admitEvent(loaded, input, event, limits)
    // A refused event is published as well: its number is spent, and the raised counts have to be
    // kept.
    publish(refs.workflowRef, ledger, highWatermark)
    return attempt
      ? { recorded: true, status: 'recorded', event, attempt, highWatermark }
      : { recorded: false, status: 'dropped-capacity', highWatermark }
  }

  function recordGenerationEvent(input: unknown): RecordedEvent {
    // Comes before any reference is made, or those of a replaced key would get into a ledger
    // beside those of the new one.
    key.assertCurrent()
    return deepFreeze(record(normalizeInput(input, key.refFor)))
  }

  function recordGenerationEvents(given: unknown): RecordedEvent[] {
    const inputs = asList(given)
    const workflowId = asRecord(inputs[0]).workflowId as string
    const isOneCanvas = inputs.every((input) => isPlainObject(input) && input.workflowId === workflowId)
    // `batch` is set only while another batch is running, so this also refuses one inside the
    // other.
    if (batch || inputs.length === 0 || inputs.length > MAX_BATCH || !isOneCanvas) {
      throw diagnosticsFailure('SAFE_DIAGNOSTICS_BATCH_INVALID')
    }
    // If an event fails, this number is put back. That is allowed because nothing of the batch has
    // been written, so no number can have reached the disk.
    const { highWatermark } = state
    const open: Batch = { workflowRef: key.refFor('workflow', workflowId) }
    batch = open
    let recorded: RecordedEvent[]
    try {
      recorded = inputs.map(recordGenerationEvent)
      // Each event has checked the key before its own references. This covers the time since then,
      // while the whole batch can still be dropped.
      key.assertCurrent()
    } catch (error) {
      state.highWatermark = highWatermark
      throw error
    } finally {
      // Must be cleared before `publish` below, which would otherwise keep the ledger in memory
      // once more and write nothing.
      batch = undefined
    }
    // Outside the `try` on purpose: if this write fails, part of it may be on the disk, so the
    // numbers stay spent.
    if (open.ledger) publish(open.workflowRef, open.ledger, state.highWatermark)
    return recorded
  }

  // Checks the key once before and once after, where `refFor` of the object reads its file for
  // each reference. The last check throws before the value is returned, so references made while
  // the key was replaced do not get out.
  function withReferenceBatch<Value>(project: (refFor: typeof key.refFor) => Value): Value {
    let isOpen = true
    key.assertCurrent()
    try {
      const value = project((kind, identity) => {
        if (!isOpen) throw diagnosticsFailure('SAFE_DIAGNOSTICS_BATCH_CLOSED')
        return key.refFor(kind, identity)
      })
      // A promise would go on after the `finally` below has closed the references, so it is
      // refused at once.
      if (typeof asRecord(value).then === 'function') throw diagnosticsFailure('SAFE_DIAGNOSTICS_BATCH_ASYNC')
      key.assertCurrent()
      return value
    } finally {
      isOpen = false
    }
  }

  return Object.freeze<SafeGenerationDiagnostics>({
    recordGenerationEvent,
    recordGenerationEvents,
    readLedger({ workflowId }) {
      key.assertCurrent()
      // This can freeze the very ledger that is held in memory. That does no harm, because
      // admission builds a new one for each event.
      return deepFreeze(loadLedger(key.refFor('workflow', workflowId)))
    },
    refFor(kind, identity) {
      key.assertCurrent()
      return key.refFor(kind, identity)
    },
    withReferenceBatch,
    getHighWatermark: () => state.highWatermark,
    // Works out the path only: the file need not exist, and the key is not checked again.
    getPartitionPath: ({ workflowId }) => partitionPath(key.refFor('workflow', workflowId)),
    rootIdentityKey,
    secretPath: key.path,
  })
}

export type OpenSafeLedger = (rootPath: string, rootIdentityKey?: string) => SafeGenerationDiagnostics

/** One for the process. Opening is cheap after the first time, and takes up a key that was replaced meanwhile. */
export function createLedgerAccess(): OpenSafeLedger {
  // All who open a root in this process need the same access. With two maps, each would count on
  // from its own memory, and a number could be given out twice.
  const rootStates: RootStates = new Map()
  return (rootPath, rootIdentityKey) => createSafeGenerationDiagnostics({ rootPath, rootIdentityKey, rootStates })
}

/*
 * Keeps each provider stream as a file of JSON lines, chained by the digest of the event before.
 * An append checks its envelopes alone, then against the state of the file, and writes only when
 * all have passed. A read loads the file, verifies the lines that are not yet known and reports a
 * status with the records. Two memories save work: `recent`, shared by the whole module, holds
 * verified bytes and records by path, while each journal's `states` holds what an append needs to
 * judge the next event without reading the file.
 */
import { closeSync, fsyncSync, openSync, readFileSync, writeSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { sha256 } from '#primitives'
import {
  assistantProviderStreamGenesisDigest,
  bindAssistantProviderStreamV1Event,
  type BoundProviderStreamEvent,
  type GivenStreamIdentity,
  type ProviderStreamIdentity,
} from '#shared/assistant/provider/stream-binding.ts'
import { isStreamEnd } from '#shared/assistant/provider/stream-events.ts'
import { PROVIDER_STREAM_V1_LIMITS } from '#shared/assistant/provider/stream-types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { orNull, plainRecord, refuseBare } from '#shared/kit/records.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { makeFolder } from '#main/platform/files/folders.ts'
import { linkStatus, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'

// What the service said in a cloud run, event by event: each is on the disk before anything is done with it. A file is
// only ever added to, and one that does not verify is never repaired.

const MAX_FILE_BYTES = 8_388_608
/**
 * An append counts the line feed and a read does not, so a line that was accepted for writing also
 * fits when it is read.
 */
const MAX_LINE_BYTES = 393_216
const LINE_FEED = 0x0a
/**
 * Compared with the joined keys of an envelope, so the order of the names counts as well as their
 * presence.
 */
const ENVELOPE_KEYS = 'protocol,scope,requestId,providerRunId,sequence,previousDigest,eventDigest,type,payload'

type Fault =
  | 'ROOT_INVALID'
  | 'IDENTITY_INVALID'
  | 'EVENT_INVALID'
  | 'CORRUPT'
  | 'SEQUENCE_INVALID'
  | 'LIMIT_EXCEEDED'
  | 'APPEND_FAILED'

function fail(fault: Fault, cause?: unknown): never {
  throw codedError(`ASSISTANT_PROVIDER_JOURNAL_${fault}`, undefined, cause === undefined ? undefined : { cause })
}

type Records = readonly BoundProviderStreamEvent[]

export type ProviderStreamReading = { readonly records: Records } & (
  | { readonly status: 'ok'; readonly lastEventDigest: string; readonly terminal: boolean }
  | { readonly status: 'missing' | 'invalid' | 'corrupt' }
)

export interface ProviderStreamReceipt {
  readonly eventDigest: string
  readonly sequence: number
  /** The stream has ended; nothing can follow. */
  readonly terminal: boolean
}

export interface ProviderStreamJournal {
  /** All or none, with one flush however many came together. Answers for the last of them. */
  readonly append: (...envelopes: readonly BoundProviderStreamEvent[]) => ProviderStreamReceipt
  /** Verifies a long file in parts and gives way between them: the next read finds little left to do. Never throws. */
  readonly prepare: (identity: GivenStreamIdentity) => Promise<void>
  /** Never throws for a bad file. */
  readonly read: (identity: GivenStreamIdentity) => ProviderStreamReading
}

interface State {
  readonly fileSize: number
  readonly lastDigest: string
  readonly recordCount: number
  readonly terminal: boolean
}

/**
 * Stands for a stream that has no file yet. Its `lastDigest` is not compared with anything, since
 * a count of 0 skips that test in `append`.
 */
const EMPTY: State = { fileSize: 0, lastDigest: '', recordCount: 0, terminal: false }
const NO_RECORDS: Records = Object.freeze([])

/** Bytes that were verified, and what they hold. */
interface Verified {
  /**
   * These end with a line feed, so whatever follows them in the file starts a new line.
   */
  readonly bytes: Buffer
  readonly records: Records
}

/** Of the files read last: a run's file is read again after every few events, and then only what is new is verified. */
const recent = new Map<string, Verified>()
const MAX_RECENT = 4

/**
 * A Map keeps the order of insertion. Deleting first moves a known path to the end, so the first
 * key is the one remembered longest ago, and a fifth path drops it.
 */
function remember(path: string, verified: Verified): void {
  recent.delete(path)
  recent.set(path, verified)
  if (recent.size > MAX_RECENT) recent.delete(recent.keys().next().value!)
}

/**
 * The name is derived from the stream's identity alone: the same identity finds the same file
 * again, and `readLine` can tell whether a file holds the stream that its name promises.
 */
function fileIdOf(identity: GivenStreamIdentity): string {
  const genesis = orNull(() => assistantProviderStreamGenesisDigest(identity)) ?? fail('IDENTITY_INVALID')
  return sha256(JSON.stringify(['tessary-assistant-provider-stream-journal-path-v1', genesis]))
}

const identityOf = ({ scope, requestId, providerRunId }: ProviderStreamIdentity) => ({
  scope,
  requestId,
  providerRunId,
})

/** Binds the event anew: an envelope is good when it comes out the same to the last character. */
function checkEnvelope(value: unknown, before?: BoundProviderStreamEvent): BoundProviderStreamEvent {
  const envelope = plainRecord(value, refuseBare('ASSISTANT_PROVIDER_JOURNAL_EVENT_INVALID'))
  if (Object.keys(envelope).join() !== ENVELOPE_KEYS) fail('EVENT_INVALID')
  const { protocol, requestId, providerRunId, sequence, type, payload } = envelope
  // All lines of a file hold the same scope, and one that was checked before is not checked again.
  const isSameScope = before !== undefined && JSON.stringify(envelope.scope) === JSON.stringify(before.scope)
  const scope = isSameScope ? before.scope : envelope.scope
  const event = { version: protocol, runId: providerRunId, sequence, type, payload }
  // The first event has no predecessor, so the digest it claims is not used for the binding. The
  // comparison at the end still holds that claim to what the binding gives.
  const previousDigest = sequence === 1 ? '' : envelope.previousDigest
  const binding = { event, previousDigest, requestId, scope }
  const bound = orNull(() => bindAssistantProviderStreamV1Event(binding)) ?? fail('EVENT_INVALID')
  return JSON.stringify(bound) === JSON.stringify(value) ? bound : fail('EVENT_INVALID')
}

const isSameRun = (a: ProviderStreamIdentity, b: ProviderStreamIdentity): boolean =>
  a.requestId === b.requestId && a.providerRunId === b.providerRunId && scopeDigest(a.scope) === scopeDigest(b.scope)

function readLine(line: string, fileId: string, before: Records): BoundProviderStreamEvent {
  const last = before.at(-1)
  // A line after the event that ended the stream makes the file corrupt, however well formed it
  // is.
  const isPossible = line !== '' && Buffer.byteLength(line) <= MAX_LINE_BYTES && !isStreamEnd(last?.type)
  const value = isPossible ? orNull((): unknown => JSON.parse(line)) : null
  const record = value === null ? fail('CORRUPT') : checkEnvelope(value, last)
  // The first record has to lead back to the file's own name, and each later one to the record
  // before it. A file under another stream's name therefore fails at its first line.
  const follows = last
    ? isSameRun(record, last) && record.previousDigest === last.eventDigest
    : fileIdOf(identityOf(record)) === fileId
  return follows && record.sequence === before.length + 1 ? record : fail('CORRUPT')
}

/**
 * Reuses the known records only if the file still begins with exactly their bytes. With 1,000
 * known bytes in a file of 1,300, the last 300 are parsed; if the beginning differs or the file is
 * now shorter, everything is verified from the start.
 */
function verify(bytes: Buffer, fileId: string, known: Verified | undefined): Records {
  const isLonger = known !== undefined && known.bytes.equals(bytes.subarray(0, known.bytes.length))
  const records = isLonger ? [...known.records] : []
  const rest = bytes.subarray(isLonger ? known.bytes.length : 0)
  // Both callers pass at least one byte, so nothing can be left over only when the known bytes
  // matched the whole.
  if (rest.length === 0) return known!.records
  // Invalid UTF-8 throws instead of turning into replacement characters, and a byte order mark
  // stays in the text, where JSON.parse rejects it.
  const text = orNull(() => new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(rest)) ?? fail('CORRUPT')
  // The last line feed is cut off first, or the split would end with an empty line, which
  // `readLine` refuses.
  const lines = text.slice(0, -1).split('\n')
  if (records.length + lines.length > PROVIDER_STREAM_V1_LIMITS.eventsPerRun) fail('CORRUPT')
  for (const line of lines) records.push(readLine(line, fileId, records))
  return Object.freeze(records)
}

function loadJournalFile(path: string, fileId: string): Records {
  const status = linkStatus(path)
  if (!status.isFile() || status.size < 1n || status.size > MAX_FILE_BYTES) fail('CORRUPT')
  const bytes = readFileSync(path)
  // A length other than the status reported means that the file changed in between. A missing line
  // feed at the end is the mark of an append that was cut short.
  if (BigInt(bytes.length) !== status.size || bytes.at(-1) !== LINE_FEED) fail('CORRUPT')
  const records = verify(bytes, fileId, recent.get(path))
  remember(path, { bytes, records })
  return records
}

const PART_BYTES = 131_072

async function verifyInParts(path: string, fileId: string): Promise<void> {
  const size = Number(linkStatusIfPresent(path)?.size ?? 0)
  let known = recent.get(path)
  // What is at most one part long is left to the next read.
  if (size > MAX_FILE_BYTES || size - (known?.bytes.length ?? 0) <= PART_BYTES) return
  const bytes = readFileSync(path)
  for (;;) {
    // Each part ends at the first line feed found at least PART_BYTES beyond the known bytes, so
    // no line is split, not even one longer than a part. When there is none, the remainder is left
    // to the read.
    const end = bytes.indexOf(LINE_FEED, (known?.bytes.length ?? 0) + PART_BYTES) + 1
    if (end === 0) return
    const part = bytes.subarray(0, end)
    known = { bytes: part, records: verify(part, fileId, known) }
    // Remembered after every part, so that a read which comes during the pause, or after a later
    // part has failed, can build on it.
    remember(path, known)
    await nextTurn()
  }
}

function writeLines(path: string, lines: Buffer): void {
  const descriptor = openSync(path, 'a', 0o600)
  try {
    // A short write counts as a failure. The bytes that did get written stay, and the next append
    // sees the changed size and verifies the file again.
    if (writeSync(descriptor, lines) !== lines.length) fail('APPEND_FAILED')
    fsyncSync(descriptor)
  } finally {
    closeSync(descriptor)
  }
}

function ordinaryRoot(given: unknown): string {
  const path = typeof given === 'string' ? given.trim() : ''
  if (path === '' || path.includes('\0')) return fail('ROOT_INVALID')
  const root = resolve(path)
  try {
    makeFolder(root)
  } catch (error) {
    fail('ROOT_INVALID', error)
  }
  return linkStatus(root).isDirectory() ? root : fail('ROOT_INVALID')
}

/** The streams of one folder, a file for each run. Everything happens at once: no two writers of a file can meet. */
export function createAssistantProviderStreamJournal(options: {
  readonly rootDirectory: string
}): ProviderStreamJournal {
  const root = ordinaryRoot(options.rootDirectory)
  const states = new Map<string, State>()
  const pathOf = (fileId: string) => join(root, `${fileId}.jsonl`)

  function load(fileId: string): Records {
    const path = pathOf(fileId)
    const records = loadJournalFile(path, fileId)
    const { eventDigest: lastDigest, type } = records.at(-1)!
    // The load above has just remembered this path, and nothing can run in between, so the entry
    // is there.
    const fileSize = recent.get(path)!.bytes.length
    states.set(fileId, { fileSize, lastDigest, recordCount: records.length, terminal: isStreamEnd(type) })
    return records
  }

  function currentState(fileId: string): State {
    const status = linkStatusIfPresent(pathOf(fileId))
    const cached = states.get(fileId)
    // A cached state means that events were on the disk. Their file being gone is corruption and
    // must not start the stream afresh.
    if (!status) return cached ? fail('CORRUPT') : EMPTY
    // An unchanged size is enough to go on from the cached state, which spares a run of appends
    // from reading the file each time.
    if (cached && status.isFile() && Number(status.size) === cached.fileSize) return cached
    load(fileId)
    return states.get(fileId)!
  }

  return Object.freeze<ProviderStreamJournal>({
    append(...given) {
      const envelopes: BoundProviderStreamEvent[] = []
      for (const envelope of given) envelopes.push(checkEnvelope(envelope, envelopes.at(-1)))
      const [first] = envelopes
      if (!first) return fail('EVENT_INVALID')
      const fileId = fileIdOf(identityOf(first))
      const before = currentState(fileId)
      let after = before
      // Carries `after` from envelope to envelope, so each is judged as if those before it were
      // already written. Nothing is on the disk until the last has passed, and a throw leaves file
      // and state as they were.
      const lines = envelopes.map((envelope) => {
        const { sequence, previousDigest, eventDigest: lastDigest, type } = envelope
        const { recordCount } = after
        // After 3 records the next must have sequence 4 and name the digest of the third. For a
        // first event `checkEnvelope` has already settled the previous digest.
        const follows = sequence === recordCount + 1 && (recordCount === 0 || previousDigest === after.lastDigest)
        if (after.terminal || !follows || !isSameRun(envelope, first)) fail('SEQUENCE_INVALID')
        const line = Buffer.from(`${JSON.stringify(envelope)}\n`)
        const fileSize = after.fileSize + line.length
        if (line.length > MAX_LINE_BYTES || fileSize > MAX_FILE_BYTES) fail('LIMIT_EXCEEDED')
        after = { fileSize, lastDigest, recordCount: sequence, terminal: isStreamEnd(type) }
        return line
      })
      try {
        writeLines(pathOf(fileId), Buffer.concat(lines))
        // A new file also needs its folder entry flushed, or a crash could lose the file although
        // its content was synced.
        if (before.recordCount === 0) fsyncDirectory(root)
      } catch (error) {
        fail('APPEND_FAILED', error)
      }
      // Set only after the flush, so the state does not run ahead of what is on the disk.
      states.set(fileId, after)
      const { lastDigest: eventDigest, recordCount: sequence, terminal } = after
      return Object.freeze({ eventDigest, sequence, terminal })
    },
    async prepare(identity) {
      const fileId = orNull(() => fileIdOf(identity))
      // What is wrong with the file is for the read to say.
      if (fileId !== null) await verifyInParts(pathOf(fileId), fileId).catch(() => {})
    },
    read(identity) {
      const fileId = orNull(() => fileIdOf(identity))
      if (fileId === null) return Object.freeze({ status: 'invalid', records: NO_RECORDS })
      if (!linkStatusIfPresent(pathOf(fileId))) return Object.freeze({ status: 'missing', records: NO_RECORDS })
      const records = orNull(() => load(fileId))
      if (!records) {
        // Without this a cached state of the same size would let the next append go on; now it has
        // to load the file and meets the fault itself.
        states.delete(fileId)
        return Object.freeze({ status: 'corrupt', records: NO_RECORDS })
      }
      const { eventDigest: lastEventDigest, type } = records.at(-1)!
      return Object.freeze({ status: 'ok', records, lastEventDigest, terminal: isStreamEnd(type) })
    },
  })
}

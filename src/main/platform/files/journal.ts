/*
 * Keeps a journal in a file of lines and a manifest that names its last record. Operations take
 * turns under a lock, verify what is on disk and only then answer or write. An append writes its
 * lines, publishes the manifest and reads both back, so a crash in between can leave the manifest
 * behind but not ahead. Strict reads refuse that state, while recovery proves that the manifest
 * names an earlier record and moves it forward. Two kinds of append build on this: one demands the
 * caller's cursor, the other recovers first and goes on from the end it finds.
 */
import { isProxy } from '#primitives'
import { plainObjectKeys, RECORD_INVALID, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord } from '#shared/kit/values.ts'
import { createKeyedLock } from '#shared/kit/waiting.ts'
import {
  copyVerifiedJournalRecords,
  type JournalVerifier,
  markVerifiedJournalRecords,
  readVerifiedJournalBytes,
  readVerifiedJournalCursor,
  verifiedPrefixOf,
} from './journal-byte-cache.ts'
import { type JournalLocation, openJournalFiles } from './journal-files.ts'
import {
  buildRecord,
  BYTES_PER_TURN,
  CURSOR_CONFLICT,
  cursorAt,
  cursorOf,
  GENESIS_CURSOR,
  type JournalCursor,
  type JournalRecord,
  readCursor,
  RECORD_SCHEMA,
  sameCursor,
  tailInvalid,
  verifyJournalBytes,
  verifyJournalInTurns,
} from './journal-records.ts'

/**
 * Also the furthest that recovery moves a manifest, so the largest batch can still be recovered
 * when a crash kept its manifest from being published.
 */
export const MAX_APPEND_BATCH = 20_000

type Records = readonly JournalRecord[]
export type RecoveryStatus = 'ready' | 'advanced-stale-manifest'

export interface JournalEntry {
  readonly kind: string
  readonly payload: unknown
  readonly occurredAt: number
}

export interface GuardedEntry extends JournalEntry {
  /** Runs under the lock and is not awaited. It may veto by throwing, finish the payload, or answer `occurredAt`. */
  readonly beforeAppend?: () => number | void
}

/** Sees the new records as they would be written, runs under the lock and is not awaited. Throwing refuses them. */
export type RecordCheck = (before: Records, added: Records) => void

/** A hook must not call an operation of the same journal: the lock is not re-entrant. */
export interface JournalOptions extends JournalLocation {
  readonly faults?: {
    /**
     * Is awaited after the lines are written and before the manifest is. A failure here leaves the
     * same state as a crash at that point.
     */
    readonly beforeManifestPublish?: (written: { record: JournalRecord } | { records: Records }) => unknown
  }
  /** Sees all records before a stale manifest is moved forward; its failure stops the move. */
  readonly validateRecoveryRecords?: (records: Records) => unknown
}

interface AtCursor {
  readonly cursor: JournalCursor
}

export interface GuardedAppend extends AtCursor {
  /** All records of the journal. */
  readonly records: Records
  /**
   * Tells what recovery found before this append, not the state after it.
   */
  readonly recoveryStatus: RecoveryStatus
}

export interface RuntimeJournal {
  readonly open: () => Promise<AtCursor>
  /** Like `open`, but null where there is no journal; none is made. */
  readonly openExisting: () => Promise<AtCursor | null>
  /**
   * Goes through the records themselves, where `open` is content with the cursor at their end.
   */
  readonly verifyTail: () => Promise<AtCursor>
  /**
   * Fails when manifest and lines differ; `readAllRecovered` first tries to move the manifest
   * forward.
   */
  readonly readAll: () => Promise<Records>
  readonly readAllRecovered: () => Promise<Records>
  readonly recover: () => Promise<AtCursor & { readonly status: RecoveryStatus }>
  /**
   * Repeating an append that was already stored is no error: `duplicate` is true and `cursor` is
   * that of the stored record, which may lie before the end.
   */
  readonly append: (
    input: JournalEntry & { readonly expected: JournalCursor },
  ) => Promise<AtCursor & { readonly duplicate: boolean; readonly record: JournalRecord }>
  /**
   * Unlike `append` it does not recognise a repeat: a cursor that is not the end is refused.
   */
  readonly appendMany: (input: {
    readonly expected: JournalCursor
    readonly entries: readonly JournalEntry[]
  }) => Promise<AtCursor & { readonly records: Records }>
  /**
   * Takes no cursor, as the end is found under the lock, and a manifest left behind by a crash is
   * moved forward first.
   */
  readonly appendCurrentVerified: (input: GuardedEntry, check?: RecordCheck) => Promise<GuardedAppend>
  readonly appendManyCurrentVerified: (
    input: { readonly entries: readonly JournalEntry[] },
    check?: RecordCheck,
  ) => Promise<GuardedAppend>
}

interface JournalEnd extends AtCursor {
  /**
   * The length of the bytes that were verified, which `commit` hands on as the place where new
   * lines belong.
   */
  readonly byteLength: number
}

interface VerifiedState extends JournalEnd {
  readonly records: Records
}

/** Shared by all journal objects, so that two made for the same files take turns. */
const appendLocks = createKeyedLock()

const ENTRY_KEYS = ['kind', 'occurredAt', 'payload']
const invalidInput = (text: string) => codedError(RECORD_INVALID, text)

function readBatch<const Key extends string>(input: unknown, keys: readonly Key[], operation: string) {
  return snapshotExact(input, keys, { code: RECORD_INVALID, label: `${operation} input` })
}

function boundedEntries(entries: unknown, operation: string): readonly unknown[] {
  // An empty batch must not get through: `commit` takes its cursor from the new records, and
  // without any it would publish the genesis cursor over a filled journal.
  if (Array.isArray(entries) && entries.length >= 1 && entries.length <= MAX_APPEND_BATCH) return entries
  throw invalidInput(`${operation} entries are invalid or unbounded`)
}

/** The payload stays the caller's live value: the guard may still finish it. */
function readGuardedEntry(input: GuardedEntry): GuardedEntry {
  // The keys are checked by hand because `beforeAppend` may be absent, while the other three are
  // required.
  const keys = plainObjectKeys(input, RECORD_INVALID, 'appendCurrentVerified input')
  if (keys.some((key) => key !== 'beforeAppend' && !ENTRY_KEYS.includes(key))) {
    throw invalidInput('appendCurrentVerified input contains unknown keys')
  }
  if (ENTRY_KEYS.some((key) => !keys.includes(key))) {
    throw invalidInput('appendCurrentVerified input is missing required keys')
  }
  if (input.beforeAppend !== undefined && (typeof input.beforeAppend !== 'function' || isProxy(input.beforeAppend))) {
    throw invalidInput('appendCurrentVerified guard is invalid')
  }
  // A shallow copy: replacing a property of the input later has no effect, but changes inside the
  // payload do.
  return { ...input }
}

/** The records are verified as a chain, so a manifest that names one of them leads to their end. */
function canAdvance(manifest: JournalCursor, records: Records): boolean {
  // With 5 records and a manifest at 3 the lag is 2, and `records[2]`, the third, must have the
  // manifest's digest. A manifest at 0 reads index -1, finds nothing and is compared with the
  // genesis cursor. One ahead of the lines gives a negative lag and is refused.
  const lag = records.length - manifest.sequence
  return lag > 0 && lag <= MAX_APPEND_BATCH && sameCursor(manifest, cursorAt(records[manifest.sequence - 1]))
}

/** An append-only, hash-chained journal. Every access verifies the whole file; recovery only moves the manifest. */
export function createJournal(options: JournalOptions): RuntimeJournal {
  const files = openJournalFiles(options)
  // Beside what is checked, the journal's own name: a run has several that grow in turns.
  const contract = JSON.stringify([RECORD_SCHEMA, options.store, options.scopeDigest, options.journal])
  const verifier: JournalVerifier = (bytes, prefix) => verifyJournalBytes(bytes, options, prefix)
  // The result is frozen on its outer level only, so lists of records need their own protection.
  const locked = <Result>(operation: () => Promise<Result>) =>
    appendLocks(files.lockKey, async () => Object.freeze(await operation()))

  /** What is new of a long journal is verified in turns, and then only taken over. */
  async function verifierFor(bytes: Buffer, isEndEnough: boolean): Promise<JournalVerifier> {
    // Short journals, and long ones of which little is new, are verified in one go. A journal of 4
    // MiB that grew by 4 KB behind a known prefix has just those 4 KB to check, far below the
    // 262,144 bytes of a turn.
    if (bytes.length <= BYTES_PER_TURN) return verifier
    const known = verifiedPrefixOf(bytes, contract, isEndEnough)
    if (bytes.length - known.byteLength <= BYTES_PER_TURN) return verifier
    // These records include those of the prefix known now, so they are handed over only if the
    // cache later asks from the same length. If it asks from another, the plain verifier does the
    // work.
    const records = await verifyJournalInTurns(bytes, options, known)
    // The cache may have moved on meanwhile.
    return (given, prefix) => ((prefix?.byteLength ?? 0) === known.byteLength ? records : verifier(given, prefix))
  }

  /** Of a long journal this costs far less than its records. */
  async function verifyEnd(bytes: Buffer): Promise<JournalEnd> {
    const check = await verifierFor(bytes, true)
    return { cursor: readVerifiedJournalCursor(bytes, contract, check), byteLength: bytes.length }
  }

  async function verify(bytes: Buffer): Promise<VerifiedState> {
    const check = await verifierFor(bytes, false)
    // The mark is what lets `isVerifiedJournalRecords` recognise this list later.
    const records = markVerifiedJournalRecords(readVerifiedJournalBytes(bytes, contract, check))
    return { records, cursor: cursorOf(records), byteLength: bytes.length }
  }

  /** A manifest is never made up beside a journal that holds records. */
  async function manifestBeside(journalBytes: Buffer): Promise<JournalCursor | null> {
    const manifest = await files.readManifest()
    // Null comes back for a journal with bytes but no manifest, and the callers turn it into an
    // error. Only beside an empty file is a manifest made, and it is read back from disk before it
    // counts.
    if (manifest || journalBytes.length > 0) return manifest
    await files.publishManifest(GENESIS_CURSOR)
    return files.readManifest()
  }

  async function readExisting<State extends AtCursor>(read: (bytes: Buffer) => Promise<State>): Promise<State | null> {
    const [bytes, saved] = await Promise.all([files.readExistingJournal(), files.readManifest()])
    // No file of lines means no journal, whatever the manifest says.
    if (!bytes) return null
    // An empty file without a manifest is a journal whose making was cut short, and is completed
    // here, even for `openExisting`.
    const manifest = saved ?? (await manifestBeside(bytes))
    if (!manifest) throw tailInvalid('manifest is missing')
    const state = await read(bytes)
    // Both must name the same record. A manifest that merely lags is refused too, since only
    // `recover` may move it.
    if (!sameCursor(manifest, state.cursor)) throw tailInvalid('manifest and journal tail differ')
    return state
  }

  async function readStrictly<State extends AtCursor>(read: (bytes: Buffer) => Promise<State>): Promise<State> {
    const state = await readExisting(read)
    if (state) return state
    // The second read is taken to find a journal, so this call must leave a file behind where
    // there was none.
    await files.readJournal()
    return (await readExisting(read))!
  }

  async function recover(): Promise<VerifiedState & { readonly status: RecoveryStatus }> {
    const bytes = await files.readJournal()
    // The chain is verified before the manifest is looked at, so damaged lines fail here and no
    // manifest is touched.
    const state = await verify(bytes)
    const manifest = await manifestBeside(bytes)
    if (!manifest) throw tailInvalid('manifest is missing for nonempty journal')
    if (sameCursor(manifest, state.cursor)) return { ...state, status: 'ready' }
    if (!canAdvance(manifest, state.records)) throw tailInvalid('journal cannot be reconciled without ambiguity')
    // Awaited before the manifest moves, so a failure leaves the files as they were and recovery
    // can be tried again.
    await options.validateRecoveryRecords?.(copyVerifiedJournalRecords(state.records))
    await files.publishManifest(state.cursor)
    // What is returned is read again under the strict rule, which proves that the published
    // manifest and the lines now agree.
    return { ...(await readStrictly(verify)), status: 'advanced-stale-manifest' }
  }

  function buildChain(entries: readonly unknown[], start: JournalCursor): Records {
    let expected = start
    const records = entries.map((entry) => {
      // `expected` comes after the spread, so an entry cannot bring a cursor of its own. From a
      // start at sequence 3 two entries become records 4 and 5. A bad entry throws here, before
      // anything is written.
      const record = buildRecord({ ...asRecord(entry), expected }, options)
      expected = cursorAt(record)
      return record
    })
    return Object.freeze(records)
  }

  async function commit(before: JournalEnd, records: Records, operation: 'append' | 'appendMany') {
    const cursor = cursorOf(records)
    // The guarded appends come with the name 'append' too, so a single record from them reaches
    // the hook as `record`, while a batch of one from `appendMany` comes as `records`.
    const isSingle = operation === 'append' && records.length === 1
    // Lines come before the manifest. A crash in between leaves a manifest that names an earlier
    // record, which `canAdvance` accepts. The other way round it would name a record that does not
    // exist, and recovery would refuse.
    await files.appendLines(records, before.byteLength)
    await options.faults?.beforeManifestPublish?.(isSingle ? { record: records[0]! } : { records })
    await files.publishManifest(cursor)
    const after = await readStrictly(verifyEnd)
    if (!sameCursor(after.cursor, cursor)) throw tailInvalid(`${operation} readback did not match publication`)
    return { cursor }
  }

  async function append(input: unknown) {
    const before = await readStrictly(verifyEnd)
    const record = buildRecord(input, options)
    // The new record holds the caller's cursor as its predecessor, already checked by
    // `buildRecord`, so it is compared from there.
    if (sameCursor({ sequence: record.sequence - 1, lastDigest: record.previousDigest }, before.cursor)) {
      const { cursor } = await commit(before, [record], 'append')
      return { duplicate: false, record, cursor }
    }
    // Record 1 lies at index 0. If the journal is at 5 and the caller still expects 0, the rebuilt
    // record 1 is compared with the stored one: the same digest means a repeat, another a
    // conflict. A sequence past the end finds nothing and is a conflict too.
    const stored = (await readStrictly(verify)).records[record.sequence - 1]
    if (stored?.eventDigest !== record.eventDigest) {
      throw codedError(CURSOR_CONFLICT, 'expected cursor is stale or foreign')
    }
    return { duplicate: true, record: stored, cursor: cursorAt(stored) }
  }

  async function appendMany(input: unknown) {
    const batch = readBatch(input, ['expected', 'entries'], 'appendMany')
    // Cursor and entries are checked before the first read, so bad input fails without touching
    // the files.
    const expected = readCursor(batch.expected)
    const entries = boundedEntries(batch.entries, 'appendMany')
    const before = await readStrictly(verifyEnd)
    if (!sameCursor(expected, before.cursor)) {
      throw codedError(CURSOR_CONFLICT, 'appendMany expected cursor is stale or foreign')
    }
    const records = buildChain(entries, expected)
    const { cursor } = await commit(before, records, 'appendMany')
    return { records, cursor }
  }

  function appendAtEnd(finishEntries: () => readonly unknown[], check?: RecordCheck): Promise<GuardedAppend> {
    return locked(async () => {
      const before = await recover()
      // The entries are asked for only now, under the lock and after recovery, so a guard decides
      // as late as possible. If it or the check throws, no line of this append is written, though
      // recovery may already have moved the manifest.
      const added = buildChain(finishEntries(), before.cursor)
      check?.(before.records, added)
      const { cursor } = await commit(before, added, 'append')
      // `commit` has verified only the end, while the caller is promised all records.
      const { records } = await readStrictly(verify)
      return { cursor, records: copyVerifiedJournalRecords(records), recoveryStatus: before.status }
    })
  }

  async function appendCurrentVerified(input: GuardedEntry, check?: RecordCheck): Promise<GuardedAppend> {
    const { beforeAppend, ...entry } = readGuardedEntry(input)
    const finishEntries = () => {
      // No answer keeps the entry's own time, and 0 counts as an answer. A promise from an async
      // guard is not undefined either, so it is taken as the time and the append is refused.
      const occurredAt = beforeAppend?.()
      return [occurredAt === undefined ? entry : { ...entry, occurredAt }]
    }
    return appendAtEnd(finishEntries, check)
  }

  async function appendManyCurrentVerified(input: unknown, check?: RecordCheck): Promise<GuardedAppend> {
    const operation = 'appendManyCurrentVerified'
    const entries = boundedEntries(readBatch(input, ['entries'], operation).entries, operation)
    return appendAtEnd(() => entries, check)
  }

  // Leaves out the byte length, which is of use only inside.
  const cursorOnly = async (bytes: Buffer): Promise<AtCursor> => ({ cursor: (await verifyEnd(bytes)).cursor })

  // The two guarded appends stand here bare because `appendAtEnd` takes the lock for them. A
  // second `locked` around them would wait for itself forever.
  return Object.freeze<RuntimeJournal>({
    open: () => locked(() => readStrictly(cursorOnly)),
    openExisting: () => locked(() => readExisting(cursorOnly)),
    verifyTail: () => locked(async () => ({ cursor: (await readStrictly(verify)).cursor })),
    readAll: () => locked(async () => copyVerifiedJournalRecords((await readStrictly(verify)).records)),
    readAllRecovered: () => locked(async () => copyVerifiedJournalRecords((await recover()).records)),
    // Drops the records and the length, so this answer stays small however long the journal is.
    recover: () => locked(() => recover().then(({ status, cursor }) => ({ status, cursor }))),
    append: (input) => locked(() => append(input)),
    appendMany: (input) => locked(() => appendMany(input)),
    appendCurrentVerified,
    appendManyCurrentVerified,
  })
}

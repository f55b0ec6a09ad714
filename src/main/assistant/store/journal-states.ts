/*
 * Keeps append-only journals under a folder for runs or threads and folds their records into
 * states held in a small cache. Loading first asks the journal for its cursor and reuses a cached
 * state when that cursor still matches, else it folds all records again. Appending builds the
 * record, folds it onto the given state, then writes it, and caches the new state after the write
 * has succeeded. The set of settled keys decides whether a journal must be recovered before its
 * cursor is read. Failures pass through one translator into the codes of the owning store.
 */
import { access, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { HEX64_PATTERN } from '#shared/kit/records.ts'
import { createJournal, type RuntimeJournal } from '#main/platform/files/journal.ts'
import {
  buildRecord,
  CURSOR_CONFLICT,
  GENESIS_CURSOR,
  type JournalCursor,
  type JournalRecord,
  sameCursor,
  TAIL_INVALID,
} from '#main/platform/files/journal-records.ts'

// One journal for each run or thread of a folder, and the states that their records add up to.

const MAX_BUSY_MS = 8

/**
 * One use only: records are applied in journal order, then finish is called once. A null from
 * finish means that the records add up to no state.
 */
export interface Fold<State> {
  readonly apply: (record: JournalRecord) => void
  readonly finish: () => State | null
}

export interface JournalStatesOptions<State> {
  readonly ownedRoot: string
  readonly store: 'run' | 'thread'
  /** Continues a state, or begins one; `records` are all that will be applied then. */
  readonly openFold: (state: State | null, records: readonly JournalRecord[]) => Fold<State>
  /**
   * Must give the cursor of the last record folded in: load compares it with the journal to spot a
   * stale state, and an append expects the journal to stand exactly there.
   */
  readonly cursorOf: (state: State) => JournalCursor
  /** How many states are kept, the last used ones. */
  readonly maxStates: number
}

export interface Appended<State> {
  readonly state: State
  /** The very same record stood there already. */
  readonly duplicate: boolean
}

export interface JournalStates<State> {
  /** Of every journal in the folder. */
  readonly keys: () => Promise<readonly string[]>
  /** Null when there is no journal; none is made. */
  readonly cursor: (key: string) => Promise<JournalCursor | null>
  readonly load: (key: string) => Promise<State | null>
  /** Folds anew and keeps nothing. */
  readonly fold: (key: string) => Promise<State | null>
  readonly begin: (key: string, kind: string, payload: unknown, occurredAt: number) => Promise<Appended<State>>
  /** Folds the record first: one that does not fit is never written. */
  readonly append: (
    key: string,
    state: State,
    kind: string,
    payload: unknown,
    occurredAt: number,
  ) => Promise<Appended<State>>
  /**
   * The entries are folded as one batch before any is written, so a misfit in the last one keeps
   * the earlier ones out of the journal too.
   */
  readonly appendMany: (
    key: string,
    state: State,
    entries: readonly { readonly kind: string; readonly payload: unknown; readonly occurredAt: number }[],
  ) => Promise<State>
  /**
   * Errors of this raw journal are not translated; a caller that works on it directly wraps the
   * work in mapped to get the store's codes.
   */
  readonly journal: (key: string) => RuntimeJournal
  readonly mapped: <Result>(work: () => Promise<Result>) => Promise<Result>
}

/** A journal's failure in the words of the store that owns it. */
function mapFileError(error: unknown, store: 'run' | 'thread'): unknown {
  // The store name becomes the prefix: a cursor conflict in the run store turns into
  // RUN_STORE_CURSOR_CONFLICT, with the journal's error as its cause. Errors with an unrelated
  // code, or none, come back unchanged.
  const code = errorCode(error) ?? ''
  const mapped = (reason: string, text: string) =>
    codedError(`${store.toUpperCase()}_STORE_${reason}`, text, { cause: error })
  if (code === CURSOR_CONFLICT) return mapped('CURSOR_CONFLICT', `the ${store} cursor changed`)
  if (code === TAIL_INVALID) return mapped('TAIL_INVALID', `the ${store} journal tail is invalid`)
  return code.startsWith('ASSISTANT_RUNTIME_FILE_')
    ? mapped('IO_FAILED', `the ${store} journal operation failed`)
    : error
}

export function createJournalStates<State>(options: JournalStatesOptions<State>): JournalStates<State> {
  const { ownedRoot, store, openFold, cursorOf, maxStates } = options
  const folder = `${store}s`
  const journals = new Map<string, RuntimeJournal>()
  /** In order of last use. */
  const states = new Map<string, State>()
  /** Journals whose manifest is known to have caught up; one that failed to append may lag again. */
  const settled = new Set<string>()

  async function mapped<Result>(work: () => Promise<Result>): Promise<Result> {
    try {
      // The await matters: without it a rejected promise would leave this function before the
      // catch could translate it.
      return await work()
    } catch (error) {
      throw mapFileError(error, store)
    }
  }

  function journal(key: string): RuntimeJournal {
    const location = { ownedRoot, relativeDirectory: `${folder}/${key}`, journal: 'events', scopeDigest: key, store }
    // One journal object per key is created and then shared by later calls.
    const known = journals.get(key) ?? createJournal(location)
    journals.set(key, known)
    return known
  }

  async function isPresent(path: string): Promise<boolean> {
    return access(path).then(
      () => true,
      (error) => {
        // Only a missing path means absent. Any other failure, such as a denied access, is thrown,
        // so an unreadable journal is not taken for one that does not exist.
        if (errorCode(error) === 'ENOENT') return false
        throw error
      },
    )
  }

  async function namesIn(directory: string): Promise<readonly string[]> {
    try {
      return await readdir(directory)
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return []
      throw error
    }
  }

  async function cursor(key: string): Promise<JournalCursor | null> {
    // Once settled, the journal is merely opened. The full recovery below runs at the first use of
    // a key and again after a failed write.
    if (settled.has(key)) return (await journal(key).openExisting())?.cursor ?? null
    // Recovering a journal makes it.
    if (!(await isPresent(join(ownedRoot, folder, key, 'events-000001.jsonl')))) return null
    // A crash between a record and its manifest would otherwise shut the journal for good.
    const recovered = await journal(key).recover()
    settled.add(key)
    return recovered.cursor
  }

  function keep(key: string, state: State): State {
    // A Map keeps insertion order, so deleting and setting again moves the key to the end and
    // leaves the least recently used one in front. With room for 2 and the order a, b, keeping a
    // gives b, a; keeping c then drops b.
    states.delete(key)
    states.set(key, state)
    if (states.size > maxStates) states.delete(states.keys().next().value!)
    return state
  }

  async function foldAll(key: string): Promise<State | null> {
    const records = await journal(key).readAll()
    const fold = openFold(null, records)
    let began = performance.now()
    for (const record of records) {
      // A long journal is folded in slices: after about 8 ms of work the loop lets other events
      // run, then starts a new slice. Others may therefore append meanwhile, but the records
      // folded here are those already read.
      fold.apply(record)
      if (performance.now() - began < MAX_BUSY_MS) continue
      await nextTurn()
      began = performance.now()
    }
    return fold.finish()
  }

  async function load(key: string): Promise<State | null> {
    const current = await cursor(key)
    if (!current) return null
    const known = states.get(key)
    // Another writer may have moved the journal on since the state was cached; equal cursors prove
    // that nothing was added, so the fold can be skipped.
    if (known && sameCursor(cursorOf(known), current)) return keep(key, known)
    const state = await foldAll(key)
    return state && keep(key, state)
  }

  /** A write whose end is unknown leaves a manifest that may lag behind. */
  async function write<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    try {
      return await work()
    } catch (error) {
      // The next cursor call then recovers the journal instead of trusting its manifest.
      settled.delete(key)
      throw error
    }
  }

  function foldOnto(state: State | null, records: readonly JournalRecord[]): State {
    const fold = openFold(state, records)
    for (const record of records) fold.apply(record)
    return fold.finish()!
  }

  async function add(key: string, state: State | null, kind: string, payload: unknown, occurredAt: number) {
    // Without a state the record must be the very first one, so it expects the genesis cursor.
    const expected = state ? cursorOf(state) : GENESIS_CURSOR
    const began = performance.now()
    const record = buildRecord({ expected, kind, payload, occurredAt }, { journal: 'events', store, scopeDigest: key })
    // Building a large record can use up the whole slice, so other events get a turn before the
    // folding starts.
    if (performance.now() - began >= MAX_BUSY_MS) await nextTurn()
    const next = foldOnto(state, [record])
    // Recovers a lagging manifest before the append; the returned cursor is not needed, since the
    // append itself is given the expected one.
    if (state && !settled.has(key)) await cursor(key)
    const entry = { expected, kind, payload: record.payload, occurredAt }
    const { duplicate } = await write(key, () => journal(key).append(entry))
    settled.add(key)
    // For a duplicate the journal may already hold later records than this one, so the state is
    // loaded from it; the state folded above would end at this record and be too old.
    return duplicate ? { state: (await load(key))!, duplicate } : { state: keep(key, next), duplicate }
  }

  return Object.freeze<JournalStates<State>>({
    // Names that are not 64 hex digits are left out, as they cannot be scope digests; a missing
    // folder gives an empty list.
    keys: () => mapped(async () => (await namesIn(join(ownedRoot, folder))).filter((name) => HEX64_PATTERN.test(name))),
    cursor: (key) => mapped(() => cursor(key)),
    load: (key) => mapped(() => load(key)),
    fold: (key) => mapped(() => foldAll(key)),
    begin: (key, kind, payload, occurredAt) => mapped(() => add(key, null, kind, payload, occurredAt)),
    append: (key, state, kind, payload, occurredAt) => mapped(() => add(key, state, kind, payload, occurredAt)),
    appendMany: (key, state, entries) =>
      mapped(async () => {
        let expected = cursorOf(state)
        const records = entries.map((entry) => {
          const record = buildRecord({ ...entry, expected }, { journal: 'events', store, scopeDigest: key })
          // Each record expects the one before it, so the batch forms the same chain that single
          // appends would, although nothing is on disk yet.
          expected = { sequence: record.sequence, lastDigest: record.eventDigest }
          return record
        })
        const next = foldOnto(state, records)
        // The journal gets the cursor from before the batch, not the running one, which by now
        // stands behind the last entry.
        await write(key, () => journal(key).appendMany({ expected: cursorOf(state), entries }))
        return keep(key, next)
      }),
    journal,
    mapped,
  })
}

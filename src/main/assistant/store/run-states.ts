/*
 * Loads, lists and writes runs over a set of journals, one journal for each run, keyed by the
 * digest of the run's scope. Appends first pass `admit`, which compares the caller's cursor and
 * honours a settlement reservation, and then go to the journal with the state they build on.
 * Listing takes another path: it compares cursors with a bounded memory of records and folds a
 * journal only when that memory does not match. Reservations, listed records and known threads
 * live in memory and belong to one `createRunStates` call.
 */
import { utf8Length } from '#primitives'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { type RunScope, runScope, scopeDigest, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import {
  GENESIS_CURSOR,
  type JournalCursor,
  type JournalRecord,
  sameCursor,
} from '#main/platform/files/journal-records.ts'
import type { JournalEntry } from '#main/platform/files/journal.ts'
import { runStoreError } from '../records/runs/fields.ts'
import { openRunFold } from '../records/runs/run-fold.ts'
import type { AssistantRun, DerivedRunState, RunCreation, RuntimeEvent } from '../records/runs/types.ts'
import { createJournalStates, type JournalStates } from './journal-states.ts'
import { readOriginalDrafts } from './original-drafts.ts'
import { threadScopeOf } from './thread-of-run.ts'
import type { RunStorePorts } from './types.ts'

const MAX_STATES = 8
const MAX_LISTED = 64
/**
 * Count and bytes bound the memory together: eight records of the largest size, 1 MiB each,
 * already fill the 8 MiB, long before 64 are held.
 */
const MAX_LISTED_BYTES = 8_388_608
const MAX_LISTED_RECORD_BYTES = 1_048_576

/** What may still be written while a run is being settled. */
const KINDS_OF_SETTLEMENT = ['stop-requested', 'terminal-settled']

export interface RunStates extends Pick<RunStorePorts, 'load' | 'appendMutation'> {
  /** Several records with one flush, or none. */
  readonly appendMutations: (
    state: DerivedRunState,
    expected: JournalCursor,
    entries: readonly JournalEntry[],
  ) => Promise<DerivedRunState>
  readonly create: (run: RunCreation, runDigest: string, event: RuntimeEvent) => Promise<DerivedRunState>
  /** Every run of the thread. */
  readonly list: (thread: ThreadScope) => Promise<readonly AssistantRun[]>
  readonly journals: JournalStates<DerivedRunState>
  /**
   * While `operation` runs, single and batched appends to this run are limited to the kinds in
   * `KINDS_OF_SETTLEMENT`.
   */
  readonly withSettlementReservation: <Result>(scope: RunScope, operation: () => Promise<Result>) => Promise<Result>
}

interface ListedRun {
  readonly record: AssistantRun
  readonly bytes: number
}

/** The records of runs that were only listed, so that a long list costs no replay of quiet runs. */
function createListedRuns() {
  const listed = new Map<string, ListedRun>()
  let bytes = 0

  // Subtracts before it deletes, since the size is read from the entry. An unknown key subtracts
  // 0.
  function forget(key: string): void {
    bytes -= listed.get(key)?.bytes ?? 0
    listed.delete(key)
  }

  return {
    // A record counts only at the exact cursor of its journal. After an append the cursors differ,
    // the answer is null, and `readListed` folds anew.
    at: (key: string, cursor: JournalCursor) => {
      const record = listed.get(key)?.record
      return record && sameCursor(record.cursor, cursor) ? record : null
    },
    // Forgets the old entry first, so its bytes are not counted twice and the key moves to the end
    // of the map's order. A record over the limit is still returned, just not held.
    keep(key: string, record: AssistantRun): AssistantRun {
      forget(key)
      const entry = { record, bytes: utf8Length(canonicalJson(record)) }
      if (entry.bytes > MAX_LISTED_RECORD_BYTES) return record
      listed.set(key, entry)
      bytes += entry.bytes
      // A `Map` iterates in insertion order, so the entries kept longest ago go first. With 65
      // small records one is dropped, and the next pass breaks at 64.
      for (const oldest of listed.keys()) {
        if (listed.size <= MAX_LISTED && bytes <= MAX_LISTED_BYTES) break
        forget(oldest)
      }
      return record
    },
  }
}

/**
 * Finds the scope in the journal itself, because a fold that starts from nothing has no state to
 * take it from. An empty list or another first kind gives null.
 */
const scopeOfFirst = ([first]: readonly JournalRecord[]): RunScope | null => {
  const created = first?.kind === 'run-created' ? (first.payload as unknown as { readonly run: RunCreation }) : null
  return created && created.run.scope
}

export function createRunStates(ownedRoot: string): RunStates {
  const listed = createListedRuns()
  const reserved = new Set<string>()
  /** The thread of each run that was ever listed. It never changes, so the runs of other threads are not read again. */
  const threads = new Map<string, string>()
  const journals = createJournalStates<DerivedRunState>({
    ownedRoot,
    store: 'run',
    maxStates: MAX_STATES,
    cursorOf: ({ record }) => record.cursor,
    // Only a fold without a state looks for original drafts; one that continues from a state
    // already began with its first record.
    openFold(state, records) {
      const scope = state ? null : scopeOfFirst(records)
      return openRunFold(state, scope ? readOriginalDrafts(ownedRoot, scope) : undefined)
    },
  })

  // Null passes through, as a missing run is no mismatch. A state found under a key that is not
  // its own scope's digest is refused.
  function assertOwner(state: DerivedRunState | null, key: string, text: string): DerivedRunState | null {
    if (state && scopeDigest(state.record.scope) !== key) throw runStoreError('SCOPE_INVALID', text)
    return state
  }

  /** Answers the key of the journal, if it may be written now. */
  function admit(
    { record }: DerivedRunState,
    expected: JournalCursor,
    entries: readonly Pick<JournalEntry, 'kind'>[],
  ): string {
    const key = scopeDigest(record.scope)
    if (reserved.has(key) && !entries.every(({ kind }) => KINDS_OF_SETTLEMENT.includes(kind))) {
      throw runStoreError('TRANSITION_INVALID', 'run settlement already owns the next mutation')
    }
    if (!sameCursor(expected, record.cursor)) {
      throw runStoreError('CURSOR_CONFLICT', 'expected run cursor is stale')
    }
    return key
  }

  // Reads the cursor before anything else, so an unchanged run is answered from memory. No cursor,
  // or the genesis cursor, means there is no run to list.
  async function readListed(key: string): Promise<AssistantRun | null> {
    const cursor = await journals.cursor(key)
    if (!cursor || sameCursor(cursor, GENESIS_CURSOR)) return null
    const known = listed.at(key, cursor)
    if (known) return known
    const state = assertOwner(await journals.fold(key), key, 'listed run scope does not match its directory')
    return state && listed.keep(key, state.record)
  }

  return Object.freeze<RunStates>({
    journals,
    async load(scope) {
      const key = scopeDigest(runScope(scope))
      return assertOwner(await journals.load(key), key, 'scope does not match the run owner')
    },
    // `admit` is evaluated as an argument, so a refused write throws before the journal is called,
    // and `async` turns that throw into a rejection.
    appendMutation: async (state, expected, kind, payload, occurredAt) =>
      journals.append(admit(state, expected, [{ kind }]), state, kind, payload, occurredAt),
    appendMutations: async (state, expected, entries) =>
      journals.appendMany(admit(state, expected, entries), state, entries),
    async create(run, runDigest, event) {
      const key = scopeDigest(run.scope)
      const { state } = await journals.begin(key, 'run-created', { run, runDigest, event }, run.createdAt)
      return state
    },
    async list(thread) {
      const owner = scopeDigest(thread)
      const runs: AssistantRun[] = []
      for (const key of await journals.keys()) {
        // An unknown run is treated as a candidate and read once. Afterwards its thread is known,
        // and listings of other threads skip it here.
        if ((threads.get(key) ?? owner) !== owner) continue
        const run = await readListed(key)
        if (!run) continue
        // Noted before the comparison, so runs of other threads are remembered too; that is what
        // spares the next listing their reading.
        threads.set(key, scopeDigest(threadScopeOf(run.scope)))
        if (threads.get(key) === owner) runs.push(run)
      }
      return runs
    },
    async withSettlementReservation(scope, operation) {
      const key = scopeDigest(runScope(scope))
      reserved.add(key)
      try {
        // The `await` matters: returning the bare promise would run `finally` at once and release
        // the run while the operation is still going.
        return await operation()
      } finally {
        reserved.delete(key)
      }
    },
  })
}

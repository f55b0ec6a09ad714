/*
 * Builds an inventory of one canvas from disk and, separately, derives a business state from such
 * an inventory and a snapshot. Threads and runs go through the same generic code, steered by a
 * small description of each kind: list the folder, read the first record of each journal, check
 * its scope against the folder name, keep what belongs to the canvas. Migrations are told by
 * folder name alone. The classifier touches no files; it accepts the snapshot only where its
 * counts agree with the inventory.
 */
import { closeSync, type Dirent, openSync, readdirSync, readSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { HEX64_PATTERN, isPlainObject, orNull } from '#shared/kit/records.ts'
import {
  type CanvasScope,
  canvasScope,
  type RunScope,
  runScope,
  scopeDigest,
  type ThreadScope,
  threadScope,
} from '#shared/kit/runtime-scopes.ts'
import { asRecord, compareTexts } from '#shared/kit/values.ts'
import { isSingleLinkFile, linkStatus, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { isOwnName } from '#main/storage/personal/journal/durable-json.ts'
import { canvasScopeOf } from '../thread-of-run.ts'
import type { CanvasBusinessSnapshot } from './business-snapshot.ts'

// Which data of one canvas a runtime folder holds, told by the first line of each journal. It writes nothing, and what
// it cannot attribute with certainty it calls ambiguous.

export const FIRST_JOURNAL_FILE = 'events-000001.jsonl'

const MAX_JOURNAL_BYTES = 67_108_864
const MAX_FIRST_EVENT_BYTES = 1_048_576
const LINE_FEED = 0x0a

export interface ExactRuntimeInventory {
  readonly exactThreadCount: number
  readonly exactRunCount: number
  readonly hasExactMigration: boolean
  readonly hasAmbiguousData: boolean
  readonly hasExactData: boolean
}

/**
 * What differs between thread and run journals: the folder, the place of the scope in the first
 * record, how that scope is checked, and the id that orders the result.
 */
interface JournalKind<Scope extends CanvasScope> {
  readonly folder: 'threads' | 'runs'
  /** Of the first record's payload. */
  readonly member: 'record' | 'run'
  readonly clean: (value: unknown) => Scope
  readonly nameOf: (scope: Scope) => string
}

const THREADS: JournalKind<ThreadScope> = {
  folder: 'threads',
  member: 'record',
  clean: threadScope,
  nameOf: ({ threadId }) => threadId,
}
const RUNS: JournalKind<RunScope> = { folder: 'runs', member: 'run', clean: runScope, nameOf: ({ runId }) => runId }

interface Listing {
  readonly isAmbiguous: boolean
  readonly entries: readonly Dirent[]
}

/** A missing folder holds nothing; anything that is no plain folder is ambiguous. */
function listFolder(path: string): Listing {
  // A failure while listing becomes null and ends as ambiguous, so an unreadable folder is not
  // mistaken for an empty one.
  const listed = orNull<Listing>(() => {
    const stat = linkStatusIfPresent(path)
    if (!stat) return { isAmbiguous: false, entries: [] }
    const entries = readdirSync(path, { withFileTypes: true }).filter(({ name }) => isOwnName(name))
    // For a symbolic link readdir would list the target, but the status is that of the link
    // itself. The entries are then dropped below.
    return { isAmbiguous: !stat.isDirectory(), entries }
  })
  return listed && !listed.isAmbiguous ? listed : { isAmbiguous: true, entries: [] }
}

const isJournalFolder = (entry: Dirent): boolean => entry.isDirectory() && HEX64_PATTERN.test(entry.name)

function readFirstLine(path: string, size: number): string {
  // A first line that does not end within this many bytes counts as missing, however long the file
  // is.
  const bytes = Buffer.alloc(Math.min(size, MAX_FIRST_EVENT_BYTES))
  const descriptor = openSync(path, 'r')
  try {
    const count = readSync(descriptor, bytes, 0, bytes.length, 0)
    // Only the bytes actually read are searched, since the read may return fewer than the buffer
    // holds. The result is -1 without a line feed and 0 for an empty line, and both are refused.
    const end = bytes.subarray(0, count).indexOf(LINE_FEED)
    if (end < 1) throw new Error('the first line is missing')
    return bytes.toString('utf8', 0, end)
  } finally {
    closeSync(descriptor)
  }
}

/** Throws for a journal that does not say whose it is. */
function readOwner<Scope extends CanvasScope>(folder: string, name: string, kind: JournalKind<Scope>): Scope {
  const path = join(folder, name, FIRST_JOURNAL_FILE)
  const stat = linkStatus(path)
  // The size is a bigint. Once it is known to lie between 1 and 67,108,864, its conversion to a
  // number below is exact.
  const isReadable = isSingleLinkFile(stat) && stat.size >= 1n && stat.size <= MAX_JOURNAL_BYTES
  if (!isReadable) throw new Error('the journal is not an ordinary file')
  const { payload } = asRecord(JSON.parse(readFirstLine(path, Number(stat.size))))
  const scope = kind.clean(asRecord(asRecord(payload)[kind.member]).scope)
  // The folder name must be the digest of the scope inside. A journal copied or moved into another
  // folder would otherwise be counted for its owner a second time.
  if (scopeDigest(scope) !== name) throw new Error('the journal stands in a foreign folder')
  return scope
}

function inspectJournalScopes<Scope extends CanvasScope>(
  runtimeRoot: string,
  canvas: CanvasScope,
  kind: JournalKind<Scope>,
): { readonly isAmbiguous: boolean; readonly scopes: readonly Scope[] } {
  const owner = scopeDigest(canvasScope(canvas))
  const folder = join(resolve(runtimeRoot), kind.folder)
  const { isAmbiguous, entries } = listFolder(folder)
  // A null stands for any entry that could not be attributed. It might belong to the canvas asked
  // for, so a single one makes the result ambiguous for every canvas.
  const scopes = entries.map((entry) =>
    isJournalFolder(entry) ? orNull(() => readOwner(folder, entry.name, kind)) : null,
  )
  // Journals of other canvases drop out here without causing ambiguity. Each scope is first
  // reduced to its canvas part, so that its digest can be compared with the owner's.
  const own = scopes.filter((scope) => scope !== null && scopeDigest(canvasScopeOf(scope)) === owner) as Scope[]
  return {
    isAmbiguous: isAmbiguous || scopes.includes(null),
    scopes: Object.freeze(own.sort((a, b) => compareTexts(kind.nameOf(a), kind.nameOf(b)))),
  }
}

/**
 * Takes the digest of the scope as it is given, so the caller passes one that has gone through
 * canvasScope.
 */
function inspectExactMigration(runtimeRoot: string, canvas: CanvasScope) {
  const folder = join(resolve(runtimeRoot), 'migrations')
  const { isAmbiguous, entries } = listFolder(folder)
  const own = entries.find(({ name }) => name === scopeDigest(canvas))
  const content = own?.isDirectory() ? listFolder(join(folder, own.name)) : { isAmbiguous: false, entries: [] }
  return {
    isAmbiguous: isAmbiguous || content.isAmbiguous || !entries.every(isJournalFolder),
    isPresent: content.entries.length > 0,
  }
}

/**
 * Gives the scopes without the ambiguity flag, so an empty list does not prove that the canvas has
 * no data.
 */
export const discoverExactRuntimeThreadScopes = (runtimeRoot: string, canvas: CanvasScope): readonly ThreadScope[] =>
  inspectJournalScopes(runtimeRoot, canvas, THREADS).scopes
export const discoverExactRuntimeRunScopes = (runtimeRoot: string, canvas: CanvasScope): readonly RunScope[] =>
  inspectJournalScopes(runtimeRoot, canvas, RUNS).scopes

/**
 * The three folders are read one after another without a lock, so a write in between can show in
 * one count and not in another.
 */
export function inspectExactAssistantRuntimeData(runtimeRoot: string, scope: CanvasScope): ExactRuntimeInventory {
  const canvas = canvasScope(scope)
  const threads = inspectJournalScopes(runtimeRoot, canvas, THREADS)
  const runs = inspectJournalScopes(runtimeRoot, canvas, RUNS)
  const migration = inspectExactMigration(runtimeRoot, canvas)
  const exactThreadCount = threads.scopes.length
  const exactRunCount = runs.scopes.length
  return Object.freeze({
    exactThreadCount,
    exactRunCount,
    hasExactMigration: migration.isPresent,
    hasAmbiguousData: threads.isAmbiguous || runs.isAmbiguous || migration.isAmbiguous,
    hasExactData: exactThreadCount > 0 || exactRunCount > 0 || migration.isPresent,
  })
}

export type BusinessState = 'ambiguous' | 'migration-proven' | 'empty' | 'deleted-only' | 'active-business-data'

const TERMINAL_RUN_STATES: readonly unknown[] = ['succeeded', 'failed', 'canceled', 'recovery-required']

interface ThreadState {
  readonly isActive: boolean
  readonly runCount: number
}

/**
 * Null means that the entry cannot be judged, and the classifier then gives up on the whole
 * canvas. This includes thread states other than 'active' and 'deleted', such as 'archived'.
 */
function readThreadState(value: unknown): ThreadState | null {
  const { threadId, threadState, runStates } = asRecord(value)
  if (typeof threadId !== 'string' || (threadState !== 'active' && threadState !== 'deleted')) return null
  if (!Array.isArray(runStates)) return null
  const runs: readonly unknown[] = runStates
  // Joins the member types into one text: ['r', 'failed', true] gives 'string,string,boolean',
  // while a missing or swapped member gives something else.
  const isTriple = (run: unknown): run is [string, string, boolean] =>
    Array.isArray(run) && run.length === 3 && run.map((member) => typeof member).join() === 'string,string,boolean'
  if (!runs.every(isTriple)) return null
  // A run has ended only if the flag and the status both say so; a contradiction between them
  // counts as open.
  const isOpen = runs.some(([, status, isTerminal]) => !isTerminal || !TERMINAL_RUN_STATES.includes(status))
  // A deleted thread with an open run still counts as active, so its canvas cannot pass as
  // 'deleted-only'.
  return { isActive: threadState !== 'deleted' || isOpen, runCount: runs.length }
}

export function classifyExactAssistantRuntimeBusinessState(input: {
  readonly inventory: ExactRuntimeInventory | null
  readonly businessSnapshot?: Pick<CanvasBusinessSnapshot, 'value'> | null
  readonly migrationProven: boolean
}): BusinessState {
  if (!isPlainObject(input)) throw new Error('ASSISTANT_RUNTIME_INVENTORY_CLASSIFICATION_INVALID')
  const { inventory, businessSnapshot, migrationProven } = input
  // The order of these checks decides. Ambiguity on disk outweighs even a proven migration, and a
  // migration without proof is ambiguous whatever the threads say.
  if (!inventory || inventory.hasAmbiguousData) return 'ambiguous'
  if (migrationProven) return 'migration-proven'
  if (inventory.hasExactMigration) return 'ambiguous'
  const threads: unknown = asRecord(businessSnapshot?.value).threads
  // A missing snapshot arrives here as undefined and fails the array test. A differing count means
  // that disk and store do not describe the same data.
  if (!Array.isArray(threads) || threads.length !== inventory.exactThreadCount) return 'ambiguous'
  // Runs without a thread cannot be explained, so one leftover run turns 'empty' into 'ambiguous'.
  if (threads.length === 0) return inventory.exactRunCount === 0 ? 'empty' : 'ambiguous'
  const states = threads.map(readThreadState)
  // An unreadable state adds 0 to the sum; the null itself is caught on the next line, even if the
  // counts happen to agree.
  const runCount = states.reduce((sum, state) => sum + (state?.runCount ?? 0), 0)
  if (states.includes(null) || runCount !== inventory.exactRunCount) return 'ambiguous'
  return states.some((state) => state!.isActive) ? 'active-business-data' : 'deleted-only'
}

/*
 * Reads the threads of a canvas with their messages, submissions, latest checkpoint and runs, and
 * reduces them to one digest. `businessSnapshot` goes thread by thread: it checks that the thread
 * and its runs belong to the canvas, refuses open work if asked to, and summarises once all are
 * read. Threads and runs are sorted by id before hashing, so the order in which they were listed
 * does not count. Messages and submissions are hashed in the order their pages arrive.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import {
  type CanvasScope,
  canvasScope,
  type RunScope,
  scopeDigest,
  type ThreadScope,
} from '#shared/kit/runtime-scopes.ts'
import { compareCodeUnits, compareTexts, isOneOf } from '#shared/kit/values.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import type { AssistantThread } from '../../records/threads/types.ts'
import { canvasScopeOf } from '../thread-of-run.ts'
import type { Page, RuntimeStore } from '../types.ts'

// Everything that a user would miss of a canvas's conversations, as one digest: two folders that give the same digest
// hold the same business.

const THREAD_PAGE = 200
/**
 * The size of one page, not a limit: `readAll` goes on until no cursor is left.
 */
const MESSAGE_PAGE = 2_000
const OPEN_SUBMISSIONS = ['received', 'waiting-choice', 'queued', 'starting'] as const
/**
 * `recovery-required` is missing on purpose of the check in `isSettled`, which treats it by the
 * state of the thread.
 */
const SETTLED_RUNS = ['succeeded', 'failed', 'canceled'] as const

/**
 * All of this goes into the business digest, so a field added, dropped or renamed changes the
 * digest of every canvas that has threads.
 */
export interface ThreadBusinessSummary {
  readonly threadId: string
  readonly threadState: AssistantThread['state']
  readonly messageCount: number
  readonly messageDigest: string
  readonly submissionCount: number
  readonly submissionDigest: string
  /** Empty for a thread without a checkpoint. */
  readonly checkpointDigest: string
  readonly runIds: readonly string[]
  /** Id, status, and whether the run has ended. */
  readonly runStates: readonly (readonly [string, AssistantRun['status'], boolean])[]
}

/**
 * Only `value` is hashed. The scopes are handed out beside it, in the order they were read.
 */
export interface CanvasBusinessSnapshot {
  readonly businessDigest: string
  readonly runScopes: readonly RunScope[]
  readonly threadScopes: readonly ThreadScope[]
  readonly value: { readonly canvasScope: CanvasScope; readonly threads: readonly ThreadBusinessSummary[] }
}

export interface BusinessSnapshotOptions {
  /** Fails while work is open. */
  readonly requireTerminal?: boolean
  /** Read instead of the canvas's own list. */
  readonly threadScopes?: readonly ThreadScope[]
}

type Stores = Pick<RuntimeStore, 'threadStore' | 'runStore'>

const migrationError = (reason: 'ACTIVE_WORK' | 'SCOPE_MISMATCH', text: string) =>
  codedError(`ASSISTANT_OWNED_MIGRATION_${reason}`, text)

/**
 * The first page is asked for without a cursor. With pages of 200, 450 runs take three calls: 200,
 * 200 and 50. A page that fails rejects the whole read, so no partial list is ever returned.
 */
async function readAll<Item>(readPage: (cursor?: string) => Promise<Page<Item>>): Promise<readonly Item[]> {
  const items: Item[] = []
  let cursor: string | undefined
  do {
    const page = await readPage(cursor)
    items.push(...page.items)
    cursor = page.nextCursor
  } while (cursor)
  return items
}

/**
 * A run that ended without a proven outcome goes on blocking only while its thread is active: the user who has put the
 * thread away has settled it.
 */
function isSettled({ terminal, status }: AssistantRun, thread: AssistantThread): boolean {
  // Take a run with a terminal record and `recovery-required`: it is unsettled in an active thread
  // and settled in any other. Without a terminal record no status is enough.
  const isPutAway = status === 'recovery-required' && thread.state !== 'active'
  return terminal !== undefined && (isPutAway || isOneOf(status, SETTLED_RUNS))
}

async function readThread({ threadStore, runStore }: Stores, thread: AssistantThread) {
  const { scope } = thread
  // `before` is added only once there is a cursor, so the first request does not carry the key at
  // all.
  const messages = await readAll((before) =>
    threadStore.readMessages({ scope, limit: MESSAGE_PAGE, ...(before && { before }) }),
  )
  const submissions = await readAll((before) =>
    threadStore.readSubmissions({ scope, limit: THREAD_PAGE, ...(before && { before }) }),
  )
  const checkpoint = await threadStore.getLatestContextCheckpoint({ scope })
  const runs = await readAll((before) =>
    runStore.listRuns({ threadScope: scope, limit: THREAD_PAGE, ...(before && { before }) }),
  )
  return { thread, messages, submissions, checkpoint, runs }
}

type ThreadBusiness = Awaited<ReturnType<typeof readThread>>

/**
 * Three places can hold open work: the thread's own run and queue, submissions that have not
 * become a run or ended, and runs that are not settled. The first one found is the one reported.
 */
function assertTerminal({ thread, submissions, runs }: ThreadBusiness): void {
  const refuse = (text: string) => migrationError('ACTIVE_WORK', text)
  if (thread.activeRunId || thread.queueOrder.length > 0) throw refuse('Canvas has active or queued work')
  if (submissions.some(({ state }) => isOneOf(state, OPEN_SUBMISSIONS))) {
    throw refuse('Canvas has an unresolved submission')
  }
  if (!runs.every((run) => isSettled(run, thread))) throw refuse('Canvas has an unsettled run')
}

/**
 * Sorting in place is harmless here, because `map` has just made the arrays; the list of runs
 * keeps its order for `runScopes`.
 */
function summarise({ thread, messages, submissions, checkpoint, runs }: ThreadBusiness): ThreadBusinessSummary {
  const runStates = runs.map((run) => [run.scope.runId, run.status, run.terminal !== undefined] as const)
  return {
    threadId: thread.scope.threadId,
    threadState: thread.state,
    messageCount: messages.length,
    messageDigest: digest('assistant-owned-migration-messages-v1', messages),
    submissionCount: submissions.length,
    submissionDigest: digest('assistant-owned-migration-submissions-v1', submissions),
    checkpointDigest: checkpoint ? digest('assistant-owned-migration-checkpoint-v1', checkpoint) : '',
    runIds: runs.map(({ scope }) => scope.runId).sort(compareCodeUnits),
    runStates: runStates.sort(([a], [b]) => compareTexts(a, b)),
  }
}

async function findThreads({ threadStore }: Stores, canvas: CanvasScope, threadScopes?: readonly ThreadScope[]) {
  // An empty list is still a list: it gives no threads, not those of the whole canvas.
  if (!threadScopes) {
    return readAll((cursor) =>
      threadStore.listThreads({ canvasScope: canvas, limit: THREAD_PAGE, ...(cursor && { cursor }) }),
    )
  }
  const found = await Promise.all(threadScopes.map((scope) => threadStore.getThread({ scope })))
  // A scope whose thread does not exist drops out without an error.
  return found.filter((thread) => thread !== null)
}

export async function businessSnapshot(
  stores: Stores,
  scope: CanvasScope,
  { requireTerminal = false, threadScopes }: BusinessSnapshotOptions = {},
): Promise<CanvasBusinessSnapshot> {
  const canvas = canvasScope(scope)
  const owner = scopeDigest(canvas)
  // Thread and run scopes are cut down to their canvas first, so their digests can be compared
  // with the owner's.
  const isOwn = (other: CanvasScope) => scopeDigest(canvasScopeOf(other)) === owner
  const read: ThreadBusiness[] = []
  for (const thread of await findThreads(stores, canvas, threadScopes)) {
    // Checked before the thread's content is read, since the caller may have supplied the scopes.
    if (!isOwn(thread.scope)) throw migrationError('SCOPE_MISMATCH', 'central thread crossed Canvas scope')
    const business = await readThread(stores, thread)
    if (!business.runs.every((run) => isOwn(run.scope))) {
      throw migrationError('SCOPE_MISMATCH', 'central run crossed Canvas scope')
    }
    // Stops at the first thread with open work; no snapshot is given for the threads read before
    // it.
    if (requireTerminal) assertTerminal(business)
    read.push(business)
  }
  // `read` itself stays unsorted, as `map` returns a new array.
  const threads = read.map(summarise).sort((a, b) => compareTexts(a.threadId, b.threadId))
  const value = { canvasScope: canvas, threads }
  return deepFreeze({
    businessDigest: digest('assistant-owned-migration-business-v1', value),
    runScopes: read.flatMap(({ runs }) => runs.map((run) => run.scope)),
    threadScopes: read.map(({ thread }) => thread.scope),
    value,
  })
}

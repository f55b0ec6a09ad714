/*
 * Turns the run store saved with a canvas back into one whose maps agree, and applies later
 * changes without mutating it. normalizeRunStore checks the whole value first, then each run,
 * thins the runs with keptRuns and rebuilds the maps through addRun, so the stored order lists are
 * never copied. Afterwards upsertStoredRun swaps in a newer copy of a known run. It does not call
 * canReplaceStoredRun, so a caller that needs the rule about final runs has to ask that first.
 * runTargetContextMatches stands apart and compares a planned move with the live canvas.
 */
import { isPlainObject, orNull } from '#shared/kit/records.ts'
import { canvasScope, type CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { compareTexts, isFiniteNumber } from '#shared/kit/values.ts'
import { hasEnded, isWithin, validateStoredRun } from './run-rules.ts'
import type { AssistantRunStoreV2, MoveTarget, ThreadKernelRun } from './types.ts'

const MAX_STORED_ENTRIES = 256
const MAX_RUNS = 64
const MAX_RUNS_OF_THREAD = 16

const emptyStore = (scope: CanvasScope, now: number): AssistantRunStoreV2 => ({
  version: 2,
  scope,
  runsById: {},
  activeRunIdByThread: {},
  runOrderByThread: {},
  updatedAt: now,
})

/**
 * The runId breaks ties between runs created at the same time, so their order does not depend on
 * the key order of the stored object.
 */
const newestFirst = (a: ThreadKernelRun, b: ThreadKernelRun) =>
  b.createdAt - a.createdAt || compareTexts(b.runId, a.runId)

function sameCanvas(stored: unknown, scope: CanvasScope): boolean {
  const read = orNull(() => canvasScope(stored))
  return read !== null && isWithin({ ...read, threadId: '', runId: '' }, scope)
}

/** A canvas keeps all that still run and the newest of those that have ended. */
function keptRuns(runs: readonly ThreadKernelRun[]): ThreadKernelRun[] | null {
  const active = runs.filter(({ status }) => !hasEnded(status))
  const threads = active.map(({ scope }) => scope.threadId)
  if (active.length > MAX_RUNS || new Set(threads).size !== threads.length) return null

  // A thread's active run takes one of its 16 places, so such a thread keeps at most 15 ended
  // runs. The sort must come before the counting filter, or older runs could use up the places.
  const countOfThread = new Map(threads.map((threadId) => [threadId, 1]))
  const ended = runs
    .filter(({ status }) => hasEnded(status))
    .sort(newestFirst)
    .filter(({ scope: { threadId } }) => {
      const count = (countOfThread.get(threadId) ?? 0) + 1
      countOfThread.set(threadId, count)
      return count <= MAX_RUNS_OF_THREAD
    })
  // Active runs are never cut: with 3 of them, at most 61 ended runs stay. The swapped arguments
  // turn the result oldest first, the order in which addRun must receive it.
  return [...active, ...ended.slice(0, MAX_RUNS - active.length)].sort((a, b) => newestFirst(b, a))
}

/** A store that cannot be trusted as a whole is replaced by an empty one; a damaged run only drops out. */
export function normalizeRunStore(
  value: unknown,
  options: { readonly canvasScope: unknown; readonly now?: number },
): AssistantRunStoreV2 {
  const scope = canvasScope(options.canvasScope)
  const now = isFiniteNumber(options.now) ? options.now : Date.now()
  const empty = emptyStore(scope, now)
  if (!isPlainObject(value) || value.version !== 2 || !sameCanvas(value.scope, scope)) return empty
  const { activeRunIdByThread, runOrderByThread, runsById } = value
  if (!isPlainObject(runsById) || !isPlainObject(activeRunIdByThread) || !isPlainObject(runOrderByThread)) return empty
  const maps = [runsById, activeRunIdByThread, runOrderByThread]
  // Exactly 256 entries still pass. The limit applies to each map before any run is validated, and
  // exceeding it discards the whole store.
  if (maps.some((map) => Object.keys(map).length > MAX_STORED_ENTRIES)) return empty

  const runs = Object.entries(runsById).flatMap(([runId, stored]) => {
    const run = orNull(() => validateStoredRun(stored, runId, scope))
    // A run that has not ended survives only if its thread names it as active, which leaves at
    // most one such run for each thread.
    return run && (hasEnded(run.status) || activeRunIdByThread[run.scope.threadId] === runId) ? [run] : []
  })
  return keptRuns(runs)?.reduce(addRun, empty) ?? empty
}

/**
 * Appends the id without looking for a duplicate, so each run may be added only once. The store's
 * updatedAt stays at the time of normalizing.
 */
function addRun(store: AssistantRunStoreV2, run: ThreadKernelRun): AssistantRunStoreV2 {
  const { runId, status } = run
  const { threadId } = run.scope
  const order = store.runOrderByThread[threadId] ?? []
  return {
    ...store,
    runsById: { ...store.runsById, [runId]: run },
    runOrderByThread: { ...store.runOrderByThread, [threadId]: [...order, runId] },
    activeRunIdByThread: hasEnded(status)
      ? store.activeRunIdByThread
      : { ...store.activeRunIdByThread, [threadId]: runId },
  }
}

/**
 * Despite its name it inserts nothing: a run with an unknown id or from another canvas gives back
 * the same store object. The order lists need no change because the id is already in them.
 */
export function upsertStoredRun(store: AssistantRunStoreV2, run: ThreadKernelRun): AssistantRunStoreV2 {
  const { runId, scope, status } = run
  if (!Object.hasOwn(store.runsById, runId) || !isWithin(scope, store.scope)) return store
  const { [scope.threadId]: activeRunId, ...others } = store.activeRunIdByThread
  // When r1 ends while the thread points to r1, the pointer is dropped; if it already points to
  // r2, it stays. A run that has not ended takes the pointer over.
  const stillActive = hasEnded(status) ? activeRunId !== runId && activeRunId : runId
  return {
    ...store,
    runsById: { ...store.runsById, [runId]: run },
    activeRunIdByThread: stillActive ? { ...others, [scope.threadId]: stillActive } : others,
    updatedAt: Math.max(store.updatedAt, run.updatedAt),
  }
}

/**
 * Key order counts, so equal fields in another order differ. Two missing values are equal, which
 * lets runs without a receipt or terminal agree.
 */
const sameRecord = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/** An ended run is final, except that a success may gain later events and its undo. */
export function canReplaceStoredRun(stored: ThreadKernelRun, next: ThreadKernelRun): boolean {
  if (next.updatedAt < stored.updatedAt) return false
  // Once a stop is stored, a later copy must carry the same stopId; it can neither drop the stop
  // nor exchange it.
  if (stored.stopIntent && next.stopIntent?.stopId !== stored.stopIntent.stopId) return false
  if (!hasEnded(stored.status)) return true
  const agrees =
    stored.status === 'succeeded' &&
    next.status === stored.status &&
    sameRecord(next.terminal, stored.terminal) &&
    next.receiptRef?.receiptId === stored.receiptRef?.receiptId
  const nextEvents = new Map(next.events.map((event) => [event.eventId, event]))
  // A stored event that is missing from the next copy is looked up as undefined and fails here.
  // Extra events pass, and undo is not compared at all.
  return agrees && stored.events.every((event) => sameRecord(nextEvents.get(event.eventId), event))
}

export interface LiveCanvasContext {
  readonly workflowScopeKey: string
  readonly selectedNodeIds: readonly string[]
  readonly nodes: readonly { readonly id: string; readonly type: string; readonly x: number; readonly y: number }[]
}

/** Whether the target of a move still stands exactly as it was captured. */
export function runTargetContextMatches(run: ThreadKernelRun, live: LiveCanvasContext | null | undefined): boolean {
  const target: MoveTarget | undefined = run.context.target
  // A missing live context yields undefined here, which cannot equal the key, so live is present
  // in the lines below.
  if (!target || live?.workflowScopeKey !== run.scope.workflowScopeKey) return false
  const node = live.nodes.find(({ id }) => id === target.nodeId)
  return (
    live.selectedNodeIds.length === 1 &&
    live.selectedNodeIds[0] === target.nodeId &&
    node?.type === target.nodeType &&
    node.x === target.beforeX &&
    node.y === target.beforeY
  )
}

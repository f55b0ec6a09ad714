/*
 * Keeps, for each thread, the recoveries that its runs still hold open, and answers reads from
 * that with few calls to the store. A view of the thread first updates which runs are known; then
 * the live and pending runs are looked at, a few at a time, and their recoveries are joined into
 * one frozen list. All reads of a thread share one cache, which a single scan at a time may
 * change.
 */
import {
  cleanAssistantProviderCanvasRecoveryV2,
  type ProviderCanvasRecovery,
} from '#shared/assistant/undo/canvas-action-references.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { runScope, type RunScope, scopeDigest, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { unique } from '#shared/kit/values.ts'
import { mapBounded } from '#shared/kit/waiting.ts'
import type { CoreRunStore } from '../../store/types.ts'

// Actions that some page has claimed and nobody has reported, by thread. Runs that have ended without one are read once
// and never again.

const READERS = 4
/**
 * Holds twice: for what one run reports, and for the joined list of a thread. Exactly 2000 passes
 * in both places.
 */
const MAX_RECOVERIES = 2000

export type RunRecovery = ProviderCanvasRecovery & { readonly runId: string }

export interface ThreadView {
  readonly scope: ThreadScope
  /** Oldest first. */
  readonly runIds: readonly string[]
}

export interface RecoveryProjectionNeeds {
  readonly runtime: { readonly runStore: Pick<CoreRunStore, 'getRun'> }
  readonly product: { readonly readRecoveries?: (scope: RunScope) => Promise<unknown> }
}

/**
 * A run is in `live` while it must be read again, in `pending` while it has recoveries, and in
 * `settled` once it needs no further read. `order` gives each known run its index in the last view
 * taken, so a higher number is a newer run.
 */
interface ThreadCache {
  readonly canvasOwner: string
  order: ReadonlyMap<string, number>
  readonly live: Set<string>
  readonly pending: Map<string, readonly RunRecovery[]>
  readonly settled: Set<string>
  scan: { readonly version: string; readonly result: Promise<readonly RunRecovery[]> } | null
}

const fail = (reason: 'INVALID' | 'SCOPE_INVALID' | 'LIMIT'): never => {
  throw new Error(`ASSISTANT_PROVIDER_CANVAS_RECOVERIES_V2_${reason}`)
}

function cleanRecoveries(value: unknown, scope: RunScope): readonly RunRecovery[] {
  if (!Array.isArray(value) || value.length > MAX_RECOVERIES) return fail('INVALID')
  const recoveries = value.map(cleanAssistantProviderCanvasRecoveryV2)
  const actions = recoveries.map(({ reference }) => reference.actionRef)
  // A single recovery of another scope, or an action named twice, refuses the whole answer rather
  // than just that entry.
  const areOwn = recoveries.every(({ reference }) => scopeDigest(reference.scope) === scopeDigest(scope))
  if (!areOwn || unique(actions).length !== actions.length) fail('SCOPE_INVALID')
  return recoveries.map((recovery) => Object.freeze({ runId: scope.runId, ...recovery }))
}

/** The newest run's first. */
function listOf({ order, pending }: ThreadCache): readonly RunRecovery[] {
  // With an order of a=0 and b=1 this puts b first. The lookups cannot miss, because `takeView`
  // removes from `pending` the runs that it removes from the order.
  const runs = [...pending.keys()].toSorted((left, right) => order.get(right)! - order.get(left)!)
  const list = runs.flatMap((runId) => pending.get(runId)!)
  return list.length > MAX_RECOVERIES ? fail('LIMIT') : Object.freeze(list)
}

export function createAssistantProviderCanvasRecoveryProjectionV2({ product, runtime }: RecoveryProjectionNeeds) {
  const caches = new Map<string, ThreadCache>()

  function cacheOf(scope: ThreadScope, canvasOwner: string): ThreadCache {
    const key = scopeDigest(scope)
    const made = { canvasOwner, order: new Map(), live: new Set<string>(), settled: new Set<string>() }
    // An existing cache wins, and then keeps the canvas owner it was made with.
    const cache = caches.get(key) ?? { ...made, pending: new Map(), scan: null }
    caches.set(key, cache)
    return cache
  }

  function takeView(
    { live, pending, settled, ...cache }: ThreadCache,
    runIds: readonly string[],
  ): ThreadCache['order'] {
    // Only runs new to the order become live; a settled run is in the order already and so stays
    // settled.
    for (const runId of runIds) if (!cache.order.has(runId)) live.add(runId)
    const order = new Map(runIds.map((runId, index) => [runId, index]))
    // After the order [a, b], a view of [b, c] makes c live and clears a from all three
    // collections. They are changed in place, but `cache` here is a copy made by the rest pattern,
    // so the caller has to store the returned order itself.
    for (const runId of cache.order.keys()) {
      if (!order.has(runId)) for (const runs of [live, pending, settled]) runs.delete(runId)
    }
    return order
  }

  async function look({ live, pending, settled }: ThreadCache, scope: RunScope): Promise<void> {
    const { runId } = scope
    if (settled.has(runId)) return
    // Read before the recoveries. The other way round, a claim made between the two reads could be
    // missed: an empty list, then an ended run, and the run would be settled for good.
    const run = await runtime.runStore.getRun({ scope })
    // The run stays live, so the next scan asks for it again.
    if (!run) return
    const settle = () => {
      settled.add(runId)
      live.delete(runId)
    }
    // The agent loop tells of its own recoveries.
    if (run.runtimeProtocol === MAIN_HARNESS_PROTOCOL) {
      pending.delete(runId)
      return settle()
    }
    const recoveries = cleanRecoveries(await product.readRecoveries!(scope), scope)
    if (recoveries.length > 0) pending.set(runId, recoveries)
    else pending.delete(runId)
    // An ended run that still has recoveries stays live, since they may yet be reported. It
    // settles on the first later look that finds none.
    if (run.terminal && recoveries.length === 0) settle()
    else live.add(runId)
  }

  async function scan(cache: ThreadCache, { runIds, scope }: ThreadView): Promise<readonly RunRecovery[]> {
    // Has to come before the candidates are gathered, as it is what makes new runs live. If a look
    // then fails, the run is still live and the next scan retries it.
    cache.order = takeView(cache, runIds)
    const candidates = unique([...cache.live, ...cache.pending.keys()])
    await mapBounded(candidates, READERS, (runId) => look(cache, runScope({ ...scope, runId })))
    return listOf(cache)
  }

  return Object.freeze({
    async read(thread: ThreadView, canvasOwner: string): Promise<readonly RunRecovery[]> {
      const { runIds, scope } = thread
      if (typeof product.readRecoveries !== 'function' || runIds.length === 0) return Object.freeze([])
      const cache = cacheOf(scope, canvasOwner)
      // Length and last run stand for the whole view: three runs ending in r3 give "3:r3".
      const version = `${runIds.length}:${runIds.at(-1)}`
      // A loop and not a single check, because another waiting reader may have started the next
      // scan by the time this one resumes.
      while (cache.scan) {
        if (cache.scan.version === version) return cache.scan.result
        // A failed scan of another view is reported to its own readers and only ends the wait
        // here.
        await cache.scan.result.catch(() => {})
      }
      // An older view of the thread.
      if (runIds.length < cache.order.size) return listOf(cache)
      // Nothing is awaited between leaving the loop and setting `cache.scan`, so two readers
      // cannot both start a scan. The `finally` callback runs later than the assignment below,
      // even if the scan fails at once, and so clears the right scan.
      const result = scan(cache, thread).finally(() => (cache.scan = null))
      cache.scan = { version, result }
      return result
    },

    /** Forgets the threads that a canvas no longer shows. */
    prune(canvasOwner: string, activeKeys: ReadonlySet<string>): void {
      for (const [key, cache] of caches) {
        // A scan under way keeps its detached cache and still answers its readers; the next read
        // of that thread starts from nothing.
        if (cache.canvasOwner === canvasOwner && !activeKeys.has(key)) caches.delete(key)
      }
    },
  })
}

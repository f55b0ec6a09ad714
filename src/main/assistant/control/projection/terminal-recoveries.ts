import type { CanvasRecovery } from '#shared/bridge/assistant-projection.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { scopeDigest, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { mapBounded } from '#shared/kit/waiting.ts'
import type { AssistantThread } from '../../records/threads/types.ts'
import type { RuntimeStore } from '../../store/types.ts'
import type { ProviderCanvasOwner, TerminalCanvasRecovery } from '../actions/provider-canvas.ts'

// Runs of the cloud service that ended with a canvas change on which the page has not yet said its word. A run without
// one is looked at once and never again.

const READERS = 4

interface RecoveryCache {
  version: string
  /** In the order of the thread's runs. */
  runIds: readonly string[]
  readonly pending: Map<string, TerminalCanvasRecovery>
  readonly settled: Set<string>
  scan: { readonly version: string; readonly result: Promise<readonly CanvasRecovery[]> } | null
}

export interface RecoveryReaderNeeds {
  readonly runStore: Pick<RuntimeStore['runStore'], 'getRun'>
  readonly readRecovery: ProviderCanvasOwner['readTerminalProviderCanvasRecovery'] | undefined
}

export type ReadTerminalRecoveries = (
  thread: Pick<AssistantThread, 'scope' | 'runIds'>,
) => Promise<readonly CanvasRecovery[]>

/** The newest run's first, and each action once. */
function listOf({ pending, runIds }: RecoveryCache): readonly CanvasRecovery[] {
  const actions = new Set<string>()
  const listed = runIds.toReversed().flatMap((runId) => {
    const recovery = pending.get(runId)
    const actionRef = recovery?.reference.actionRef
    if (!recovery || !actionRef || actions.has(actionRef)) return []
    actions.add(actionRef)
    return [{ runId, ...recovery }]
  })
  return deepFreeze(listed)
}

export function createTerminalRecoveryReader({ runStore, readRecovery }: RecoveryReaderNeeds): ReadTerminalRecoveries {
  const caches = new Map<string, RecoveryCache>()

  function cacheOf(scope: ThreadScope): RecoveryCache {
    const key = scopeDigest(scope)
    const cache = caches.get(key) ?? { version: '', runIds: [], pending: new Map(), settled: new Set(), scan: null }
    caches.set(key, cache)
    return cache
  }

  async function look({ pending, settled }: RecoveryCache, thread: ThreadScope, runId: string): Promise<void> {
    const scope = { ...thread, runId }
    if (!pending.has(runId)) {
      const run = await runStore.getRun({ scope })
      // The agent loop tells of its own recoveries, and a run never changes its protocol.
      if (run?.runtimeProtocol === MAIN_HARNESS_PROTOCOL) return void settled.add(runId)
      if (!run?.terminal) return
    }
    const recovery = await readRecovery!(scope)
    if (recovery) return void pending.set(runId, recovery)
    pending.delete(runId)
    settled.add(runId)
  }

  async function scan(cache: RecoveryCache, thread: ThreadScope): Promise<readonly CanvasRecovery[]> {
    const open = cache.runIds.filter((runId) => !cache.settled.has(runId))
    // A run that cannot be read is looked at again the next time, and hides none of the others.
    await mapBounded(open, READERS, (runId) => look(cache, thread, runId).catch(() => {}))
    return listOf(cache)
  }

  return async ({ scope, runIds }) => {
    if (!readRecovery || runIds.length === 0) return []
    const cache = cacheOf(scope)
    const thread = { runCount: runIds.length, lastRunId: runIds.at(-1)! }
    const version = digest('assistant-terminal-recovery-thread-version-v1', thread)
    while (cache.scan) {
      if (cache.scan.version === version) return cache.scan.result
      await cache.scan.result
    }
    // An older view of a thread that only grows.
    if (runIds.length < cache.runIds.length) return listOf(cache)
    Object.assign(cache, { version, runIds })
    const result = scan(cache, scope).finally(() => (cache.scan = null))
    cache.scan = { version, result }
    return result
  }
}

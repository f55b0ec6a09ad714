import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { defer } from '#shared/kit/waiting.ts'
import type { RunStorageOwner } from '../store/router-types.ts'
import { type CapturingRuntime, captureAssistantRunStorageV1 } from '../store/router/run-storage.ts'

/** One run's work with a model. Whoever stops or steers it meets the same folder that accepted the run. */
export interface ModelRunActivity {
  readonly scope: RunScope
  readonly controller: AbortController
  readonly storageOwner: RunStorageOwner
  /** Resolves, never rejects, once the work has ended either way. */
  readonly settled: Promise<void>
  /** Set while a new goal is being written down. */
  superseded: boolean
  readonly run: <Result>(active: ActiveModelRuns, key: string, operation: () => Promise<Result>) => Promise<Result>
}

/** By thread: one works at a time. */
export type ActiveModelRuns = Map<string, ModelRunActivity>

export function createAssistantModelRunActivityV1(
  runtimeStore: CapturingRuntime | undefined,
  scope: RunScope,
): ModelRunActivity {
  const storageOwner = captureAssistantRunStorageV1(runtimeStore, scope)
  const { promise: settled, resolve: settle } = defer()
  let hasStarted = false

  const activity: ModelRunActivity = {
    scope,
    controller: new AbortController(),
    storageOwner,
    settled,
    superseded: false,
    async run(active, key, operation) {
      if (hasStarted || active.has(key)) {
        if (!hasStarted) storageOwner.release()
        throw new Error('ASSISTANT_MODEL_ACTIVITY_ALREADY_ACTIVE')
      }
      hasStarted = true
      active.set(key, activity)
      try {
        // The caller gets its promise before any of the work runs.
        await Promise.resolve()
        return await storageOwner.run(operation)
      } finally {
        if (active.get(key) === activity) active.delete(key)
        storageOwner.release()
        settle()
      }
    },
  }
  return activity
}

/** For a request that reaches the run from elsewhere while it works. */
export async function withRetainedModelRunStorageV1<Result>(
  { storageOwner }: Pick<ModelRunActivity, 'storageOwner'>,
  operation: () => Promise<Result>,
): Promise<Result> {
  const retained = storageOwner.retain()
  try {
    return await retained.run(operation)
  } finally {
    retained.release()
  }
}

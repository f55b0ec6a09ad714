import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { VerifiedBinding } from '#main/assistant/store/router/bindings.ts'

// Onlookers of the assistant's stores. They hear of each call after it has ended, and can neither change nor delay it.

export interface AssistantStoreObservation {
  /** "runtime" for calls about both stores. */
  readonly storeName: string
  readonly method: string
  readonly input: unknown
  readonly result?: unknown
  readonly error?: unknown
  readonly binding: Pick<VerifiedBinding, 'ownerRootPath' | 'canvasId'>
}

export type StoreObserver = (observation: AssistantStoreObservation) => unknown

/** What an onlooker does with it, and how that ends, is its own affair. */
function tell(observer: StoreObserver, observation: AssistantStoreObservation): void {
  try {
    void Promise.resolve(observer(observation)).catch(() => {})
  } catch {
    // The observed work goes on.
  }
}

export interface ObservedOperation<Result> extends Omit<AssistantStoreObservation, 'result' | 'error'> {
  readonly observer: StoreObserver | undefined
  readonly operation: () => Promise<Result>
  /** The run of the call, as it is stored. */
  readonly readRun?: () => Promise<unknown>
}

export async function observeOwnedOperation<Result>(call: ObservedOperation<Result>): Promise<Result> {
  const { observer, operation, readRun, ...observation } = call
  if (typeof observer !== 'function') return operation()
  let result: Result
  try {
    result = await operation()
  } catch (error) {
    const isSettlement = observation.method === 'settleRunAndThread'
    const run = isSettlement ? await readRun?.().catch(() => undefined) : undefined
    tell(observer, { ...observation, error, ...(run !== undefined && run !== null && { result: { run } }) })
    throw error
  }
  tell(observer, { ...observation, result })
  return result
}

export interface ModelFailure {
  readonly scope: RunScope
  readonly turnId: string
  readonly error: unknown
}

export interface ModelFailureNeeds {
  readonly routeContext: (scope: RunScope) => {
    readonly input: unknown
    readonly binding: AssistantStoreObservation['binding']
  }
  readonly observer: StoreObserver
}

/** For requests to the model that failed before the stores heard of them. */
export function createModelFailureObserver({ routeContext, observer }: ModelFailureNeeds) {
  return ({ scope, turnId, error }: ModelFailure): void => {
    try {
      const { input, binding } = routeContext(scope)
      const method = 'modelObservationFailure'
      tell(observer, { storeName: 'runtime', method, input: { scope: input, turnId }, error, binding })
    } catch {
      // A canvas that is no longer bound has no timeline.
    }
  }
}

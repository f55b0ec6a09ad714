import type { RetainedGenerationResource, RetainedResourcesAnswer } from '#shared/bridge/generation.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'

export interface RetainedState {
  readonly resources: readonly RetainedGenerationResource[]
  readonly unavailableCount: number
  readonly truncated: boolean
  readonly failed: boolean
}

/** Paid results that are safe on disk but not on the canvas. */
export interface RetainedResults extends ReadableStore<RetainedState> {
  /** The main process takes one listing at a time, so a wish during one is met after it. */
  readonly refresh: () => Promise<void>
}

export function createRetainedResults(list: () => Promise<RetainedResourcesAnswer>): RetainedResults {
  const { getSnapshot, subscribe, set } = createStore<RetainedState>({
    resources: [],
    unavailableCount: 0,
    truncated: false,
    failed: false,
  })
  let isListing = false
  let isWanted = false

  async function refresh(): Promise<void> {
    isWanted = true
    if (isListing) return
    isListing = true
    while (isWanted) {
      isWanted = false
      const answer = await list().catch(() => null)
      set(answer?.ok ? { ...answer, failed: false } : { ...getSnapshot(), failed: true })
    }
    isListing = false
  }

  return Object.freeze({ getSnapshot, subscribe, refresh })
}

/*
 * Shares out a limited number of places among requests and publishes the node ids that hold one. A
 * request is recorded, arbitrated at once and answered synchronously, either with a release
 * function or with null. Grants reach the snapshot through each request's `onGrantChange`.
 */
import type { Release } from '#shared/kit/disposal.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'

export const RESIDENCY_CAPACITY = 4

export interface ResidencyRequest {
  readonly requested: boolean
  readonly priority: number
  /** Between equal priorities the smaller wins. */
  readonly sequence: number
  granted: boolean
  readonly onGrantChange: (granted: boolean) => void
}

/**
 * Ranks the requested entries, grants the first `capacity` and calls back only those whose grant
 * flips. With four places and five requests of equal priority, sequences 1 to 4 win and 5 is
 * refused.
 */
export function arbitrateResidencyGrants(requests: Iterable<ResidencyRequest>, capacity = RESIDENCY_CAPACITY): void {
  const open = [...requests]
  const winners = open
    .filter(({ requested }) => requested)
    .sort((a, b) => b.priority - a.priority || a.sequence - b.sequence)
    .slice(0, capacity)
  for (const request of open) {
    if (request.granted === winners.includes(request)) continue
    // The flag must change before the callback, because `publish` reads it to build the set.
    request.granted = !request.granted
    request.onGrantChange(request.granted)
  }
}

/** The snapshot holds the nodes that get an element, as if they were selected, because a command waits for one. */
export interface ResidencyGrants extends ReadableStore<ReadonlySet<string>> {
  /** Null when every place is taken. */
  readonly request: (nodeId: string) => Release | null
}

export function createResidencyGrants(): ResidencyGrants {
  const nodeIds = new Map<ResidencyRequest, string>()
  const granted = createStore<ReadonlySet<string>>(new Set())
  let sequence = 0

  const publish = () => granted.set(new Set([...nodeIds].filter(([each]) => each.granted).map(([, id]) => id)))

  function request(nodeId: string): Release | null {
    const opened = { requested: true, priority: 0, sequence: (sequence += 1), granted: false, onGrantChange: publish }
    nodeIds.set(opened, nodeId)
    arbitrateResidencyGrants(nodeIds.keys())
    const withdraw = () => {
      // Deleting succeeds once, so releasing twice publishes once. No new arbitration is needed,
      // since refused requests are withdrawn at once and none is left waiting.
      if (nodeIds.delete(opened)) publish()
    }
    if (opened.granted) return withdraw
    withdraw()
    return null
  }

  return Object.freeze({ request, getSnapshot: granted.getSnapshot, subscribe: granted.subscribe })
}

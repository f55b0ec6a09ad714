/** What `useSyncExternalStore` reads: immutable snapshots and a notice after each change. */
export interface ReadableStore<Snapshot> {
  readonly getSnapshot: () => Snapshot
  readonly subscribe: (listener: () => void) => () => void
}

export interface Store<Snapshot> extends ReadableStore<Snapshot> {
  /** Listeners hear only of a snapshot that is not the current one. */
  readonly set: (next: Snapshot) => void
}

export function createStore<Snapshot>(initial: Snapshot): Store<Snapshot> {
  const listeners = new Set<() => void>()
  let snapshot = initial
  return Object.freeze<Store<Snapshot>>({
    getSnapshot: () => snapshot,
    subscribe(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    set(next) {
      if (Object.is(next, snapshot)) return
      snapshot = next
      for (const listener of Array.from(listeners)) listener()
    },
  })
}

/*
 * Rerenders a component when its store changes and returns the current snapshot.
 */
import { useSyncExternalStore } from 'react'
import type { ReadableStore } from '#shared/kit/store.ts'

export function useStore<Snapshot>(store: ReadableStore<Snapshot>): Snapshot {
  return useSyncExternalStore(store.subscribe, store.getSnapshot)
}

/*
 * Stores the promise of a discovery before it settles, so callers that ask for the same key
 * meanwhile join the running read.
 */
import type { AssetDiscovery } from '../../runs/v2/actions/action-http.ts'

const MAX_ENTRIES = 64
const LIFETIME_MS = 30_000

interface Entry {
  expiresAt: number
  readonly reading: Promise<AssetDiscovery>
}

/** Reads of one picture share one discovery. Only an available one is kept, and never past its own expiry. */
export function createDiscoveryCache(clock: () => number) {
  const entries = new Map<string, Entry>()

  function add(key: string, reading: Promise<AssetDiscovery>): Entry {
    const entry = { expiresAt: clock() + LIFETIME_MS, reading }
    // The identity check spares a newer entry that took over the key before this read settled.
    function settle(expiresAt: string | null): void {
      // The 30 seconds run from the start of the read: started at 0, an expiry of 5000 ends the
      // entry at 5000, one of 60000 at 30000.
      if (expiresAt !== null) entry.expiresAt = Math.min(entry.expiresAt, Date.parse(expiresAt))
      else if (entries.get(key) === entry) entries.delete(key)
    }
    reading.then(
      ({ discovery }) => settle(discovery.expiresAt),
      () => settle(null),
    )
    // A Map iterates in order of insertion, so its first key is the oldest entry.
    if (entries.size >= MAX_ENTRIES) entries.delete(entries.keys().next().value!)
    entries.set(key, entry)
    return entry
  }

  return (key: string, discover: () => Promise<AssetDiscovery>): Promise<AssetDiscovery> => {
    for (const [each, { expiresAt }] of entries) if (expiresAt <= clock()) entries.delete(each)
    return (entries.get(key) ?? add(key, discover())).reading
  }
}

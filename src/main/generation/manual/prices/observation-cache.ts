/*
 * Caches the promise of a load under a string key, so that readers who ask at the same time await
 * one call. A read first sweeps the rows that are over, then joins or inserts a row, and checks
 * its deadline again once the value is there.
 */
import { codedError } from '#shared/kit/errors.ts'

export interface ObservationCacheOptions {
  readonly now: () => number
  readonly limit?: number
  readonly ttlMs?: number
}

interface Row<Value> {
  readonly since: number
  deadline: number
  readonly value: Promise<Value>
}

/** Only remembers answers, and lets concurrent readers share one load: every check stays with the caller. */
export function createReadonlyObservationCache<Value>({ now, limit = 64, ttlMs = 30_000 }: ObservationCacheOptions) {
  const rows = new Map<string, Row<Value>>()

  /** A clock that was set back would otherwise keep a row far too long. */
  const isOver = ({ since, deadline }: Row<Value>) => deadline <= now() || now() < since

  function forget(key: string, row: Row<Value>): void {
    if (rows.get(key) === row) rows.delete(key)
  }

  function insert(key: string, load: () => Promise<Value>, expiryOf: (value: Value) => number): Row<Value> {
    // Map order is insertion order and a read does not move a row, so the row inserted first goes
    // first, even if it was just used.
    for (const oldest of rows.keys()) if (rows.size >= limit) rows.delete(oldest)
    function shortenLife(value: Value): Value {
      const expiry = expiryOf(value)
      if (typeof expiry !== 'number' || Number.isNaN(expiry)) throw codedError('READONLY_OBSERVATION_DEADLINE_INVALID')
      row.deadline = Math.min(row.deadline, expiry)
      return value
    }
    const since = now()
    const row: Row<Value> = { since, deadline: since + ttlMs, value: Promise.resolve().then(load).then(shortenLife) }
    // A rejected load removes its own row, so the next read tries again; the waiting readers still
    // get the rejection.
    row.value.catch(() => forget(key, row))
    rows.set(key, row)
    return row
  }

  async function read(key: string, load: () => Promise<Value>, expiryOf: (value: Value) => number = () => Infinity) {
    for (const [other, row] of rows) if (isOver(row)) rows.delete(other)
    const row = rows.get(key) ?? insert(key, load, expiryOf)
    const value = await row.value
    // The deadline counts from the start of the load, so a load slower than ttlMs ends here as
    // expired. A null is returned but not kept.
    const hasExpired = row.deadline <= now()
    if (hasExpired || value === null) forget(key, row)
    if (hasExpired) throw codedError('READONLY_OBSERVATION_EXPIRED')
    return value
  }

  return Object.freeze({ read, clear: () => rows.clear() })
}

/*
 * Stores the dismissals of one workflow scope as a JSON list of pairs, bounded in number.
 * Oversized text reads as empty, and malformed pairs are left out.
 */
import { matches, orNull } from '#shared/kit/records.ts'
import { asList } from '#shared/kit/values.ts'

/** From node id to the source key of the feedback that was closed there, the oldest first. */
export type Dismissals = Map<string, string>

const MOST_REMEMBERED = 256
const LONGEST_STORED = 262_144

export function createDismissedFeedbackStorage(
  workflowScopeKey: string,
  storage: Pick<Storage, 'getItem' | 'setItem'> = localStorage,
) {
  const scope = workflowScopeKey.trim()
  const key = `tessary.canvas-v3.dismissed-feedback.v1:${encodeURIComponent(scope)}`

  function read(): Dismissals {
    // A blank scope never touches the storage, so its dismissals last only as long as the caller's
    // map.
    const stored = (scope && orNull(() => storage.getItem(key))) || '[]'
    const pairs = stored.length > LONGEST_STORED ? [] : asList(orNull((): unknown => JSON.parse(stored)))
    const isSound = (pair: readonly unknown[]): pair is [string, string] =>
      pair.length === 2 && matches(pair[0], /^.{1,512}$/s) && matches(pair[1], /^[0-9a-f]{1,8}$/)
    return new Map(pairs.slice(-MOST_REMEMBERED).map(asList).filter(isSound))
  }

  function write(dismissals: Dismissals): void {
    // A map keeps insertion order: of 258 entries, the slice yields the two oldest. The caller's
    // own map is trimmed.
    for (const nodeId of [...dismissals.keys()].slice(0, -MOST_REMEMBERED)) dismissals.delete(nodeId)
    if (scope) orNull(() => storage.setItem(key, JSON.stringify([...dismissals])))
  }

  return Object.freeze({ read, write })
}

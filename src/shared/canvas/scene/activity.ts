/*
 * Condenses the outcome of a scene dispatch into a small frozen record for observers.
 * `describeTransactionActivity` combines the transaction, which supplies the source, base revision
 * and touched ids, with the result, which supplies status and revision. Change flags come from the
 * receipt of a commit and are false for other outcomes.
 */
import { asList, asRecord, asText } from '#shared/kit/values.ts'
import type { DispatchResult, SceneTransaction, TransactionActivity } from './types.ts'

const MAX_ACTIVITY_IDS = 32

function activityCode(result: DispatchResult): TransactionActivity['code'] {
  if (result.status === 'committed') return 'NONE'
  if (result.status === 'busy') return 'CANVAS_BUSY'
  // A stale base revision arrives as a rejection but means the same as a conflict, so both get one
  // code.
  return result.status === 'conflict' || result.reason === 'stale-base-revision' ? 'CANVAS_REVISION_CHANGED' : 'UNKNOWN'
}

/** Reads leniently: the commands of a rejected transaction may be anything. */
function firstChangedIds(commands: unknown): string[] {
  const ids = new Set<string>()
  for (const command of asList(commands)) {
    for (const id of asList(asRecord(command).changedIds)) {
      if (asText(id)) ids.add(asText(id))
      // Checked after each id, so the list stops at exactly 32 distinct ids; a repeated id does
      // not use up a place.
      if (ids.size === MAX_ACTIVITY_IDS) return [...ids]
    }
  }
  return [...ids]
}

/** The summary of one dispatch for observers; a duplicate has none. */
export function describeTransactionActivity(
  transaction: SceneTransaction,
  result: DispatchResult,
): TransactionActivity | null {
  if (result.status === 'duplicate') return null
  const receipt = result.status === 'committed' ? result.receipt : undefined
  return Object.freeze({
    source: transaction.source,
    status: receipt ? 'completed' : result.status === 'busy' ? 'busy' : 'rejected',
    code: activityCode(result),
    sceneRevisionBefore: transaction.baseRevision,
    sceneRevisionAfter: result.status === 'committed' ? result.receipt.nextRevision : result.currentRevision,
    contentChanged: receipt?.contentChanged ?? false,
    geometryChanged: receipt?.geometryChanged ?? false,
    selectionChanged: receipt?.selectionChanged ?? false,
    nodeIds: Object.freeze(firstChangedIds(transaction.commands)),
  })
}

import { asRecord } from '#shared/kit/values.ts'
import { busy, refusal } from '../answers.ts'
import { isPresent } from '../journal/durable-json.ts'
import {
  type DeleteTombstoneReceipt,
  readUniqueDeleteTombstones,
  removeDeleteTombstone,
  verifyCurrentTombstone,
} from '../journal/tombstones.ts'
import type { CompletionAnswer } from '../lifecycle/acknowledgement.ts'
import { verifyDeleteIndexRepaired } from '../lifecycle/canvas-roots.ts'
import type { RecoveryItem } from '../recovery/transaction-recovery.ts'
import { type PersonalStore, withRootLease } from '../store.ts'
import { findTombstone } from './delete.ts'
import { AWAITING_ACKNOWLEDGEMENT, blockedDeleteEvidence, finishDeletedRoot, isRootStillThere } from './recycle.ts'
import { captureDeleteSnapshot } from './snapshot.ts'

const LABEL = 'managed-canvas-transaction'

function removeFinishedDelete(store: PersonalStore, tombstone: DeleteTombstoneReceipt, receipt: unknown) {
  const { transactionId, canvasId, rootPath } = tombstone
  const isThere = isPresent(rootPath)
  if (isThere) captureDeleteSnapshot(store, rootPath, tombstone)
  if (asRecord(receipt).canvasId !== canvasId) return refusal('blocked', '删除确认身份不匹配。', transactionId)
  if (isThere || tombstone.phase !== AWAITING_ACKNOWLEDGEMENT) {
    return refusal('recovery-required', '删除事务尚未完成根缺失与索引持久修复。', transactionId)
  }
  verifyCurrentTombstone(store.personalParentPath, tombstone, AWAITING_ACKNOWLEDGEMENT)
  verifyDeleteIndexRepaired(store, canvasId)
  removeDeleteTombstone(store.personalParentPath, tombstone, AWAITING_ACKNOWLEDGEMENT)
  return { ok: true, status: 'acknowledged' } as const
}

export function acknowledgeDelete(store: PersonalStore, receipt: unknown, transactionId: string): CompletionAnswer {
  try {
    const tombstone = findTombstone(store, transactionId)
    if (!tombstone) return { ok: true, status: 'already-acknowledged' }
    return withRootLease(tombstone.rootPath, LABEL, busy(transactionId), () =>
      removeFinishedDelete(store, tombstone, receipt),
    )
  } catch (error) {
    return blockedDeleteEvidence(transactionId, error)
  }
}

function settle(store: PersonalStore, tombstone: DeleteTombstoneReceipt): RecoveryItem {
  if (isRootStillThere(store, tombstone)) return { status: 'user-decision-required' }
  const finished = finishDeletedRoot(store, tombstone)
  return finished.ok
    ? { status: 'recycled-awaiting-ack', phase: AWAITING_ACKNOWLEDGEMENT }
    : { status: 'recovery-required', phase: 'recycled-awaiting-index-repair', error: finished.error }
}

function orBlocked<Items>(work: () => Items): Items | RecoveryItem {
  try {
    return work()
  } catch (error) {
    return { status: 'blocked-evidence', error: blockedDeleteEvidence(undefined, error).error }
  }
}

/** Finishes every delete whose root is gone, and answers one item for each tombstone. Never throws. */
export function recoverDeleteTransactions(store: PersonalStore): RecoveryItem[] {
  const recover = (tombstone: DeleteTombstoneReceipt): RecoveryItem => {
    const { transactionId: recoveryId, canvasId, phase, rootPath } = tombstone
    const whenBusy = { status: 'busy' } as const
    const outcome = orBlocked(() => withRootLease(rootPath, LABEL, whenBusy, () => settle(store, tombstone)))
    return { recoveryId, canvasId, phase, ...outcome }
  }
  return [orBlocked(() => readUniqueDeleteTombstones(store.personalParentPath).map(recover))].flat()
}

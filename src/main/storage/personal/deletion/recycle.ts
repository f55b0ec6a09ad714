import { errorMessage } from '#shared/kit/errors.ts'
import { asRecord } from '#shared/kit/values.ts'
import { type Answer, demand, type Refusal, refusal } from '../answers.ts'
import { isPresent } from '../journal/durable-json.ts'
import {
  type DeleteTombstoneReceipt,
  removeDeleteTombstone,
  transitionDeleteTombstone,
  verifyCurrentTombstone,
} from '../journal/tombstones.ts'
import { located, type LocatedCanvas } from '../lifecycle/canvas-record.ts'
import { compactManagedIndex } from '../lifecycle/canvas-roots.ts'
import type { PersonalStore } from '../store.ts'
import { captureDeleteSnapshot } from './snapshot.ts'

// The steps that touch the root under a tombstone. The caller holds the root's lease across every wait, and whatever
// was learned before a wait is proven again after it.

export const AWAITING_ACKNOWLEDGEMENT = 'recycled-index-repaired-awaiting-ack'
export const COMPLETION_PROOF_KIND = 'trash-item-completion-v1'

export interface CompletionEvidence {
  readonly transactionId: string
  readonly canvasId: string
  readonly rootPath: string
  /** Device and inode of the root alone. */
  readonly rootIdentityKey: string
}

export type CompletionProof = CompletionEvidence & {
  readonly kind: typeof COMPLETION_PROOF_KIND
  readonly operationComplete: true
}

export interface RecycleBin {
  readonly trashItem: (path: string) => Promise<void>
  /** Null while a move of this root may still be under way. */
  readonly proveComplete?: (evidence: CompletionEvidence) => Promise<CompletionProof | null>
}

export type DeleteAnswer = Answer<'recycled', { readonly canvasId: string; readonly recoveryId: string }>

export function blockedDeleteEvidence(transactionId: string | undefined, error: unknown): Refusal {
  return refusal('blocked-evidence', errorMessage(error, '删除恢复证据无效。'), transactionId)
}

/**
 * False when the root is gone. A canvas that is there must be readable, and its delete not yet committed. It may have
 * changed since: a page that showed it when the recycle bin failed goes on saving, and the user can still keep it.
 */
export function isRootStillThere(store: PersonalStore, tombstone: DeleteTombstoneReceipt): boolean {
  if (!isPresent(tombstone.rootPath)) return false
  captureDeleteSnapshot(store, tombstone.rootPath)
  demand(tombstone.phase === 'prepared' || tombstone.phase === 'cancel-pending', '已提交删除事务的原画布根重新出现。')
  return true
}

/** For a root that is gone: takes the canvas out of the index, and leaves the tombstone to the page. */
export function finishDeletedRoot(store: PersonalStore, receipt: DeleteTombstoneReceipt): DeleteAnswer {
  const parent = store.personalParentPath
  const { canvasId, transactionId: recoveryId } = receipt
  const current = verifyCurrentTombstone(parent, receipt)
  if (current.phase !== AWAITING_ACKNOWLEDGEMENT) {
    const repairing = transitionDeleteTombstone(parent, current, 'recycled-awaiting-index-repair', store.now)
    try {
      compactManagedIndex(store)
    } catch {
      return refusal('recovery-required', '画布已进入回收站，列表持久修复尚未完成。', recoveryId)
    }
    transitionDeleteTombstone(parent, repairing, AWAITING_ACKNOWLEDGEMENT, store.now)
  }
  return { ok: true, status: 'recycled', canvasId, recoveryId }
}

/** The disk decides the outcome, not what the recycle bin says. */
export async function recyclePreparedDelete(
  store: PersonalStore,
  recycleBin: RecycleBin,
  tombstone: DeleteTombstoneReceipt,
): Promise<DeleteAnswer> {
  const { rootPath, transactionId } = tombstone
  verifyCurrentTombstone(store.personalParentPath, tombstone, 'prepared')
  captureDeleteSnapshot(store, rootPath, tombstone)
  const failure = await recycleBin.trashItem(rootPath).then(
    () => null,
    (error: unknown) => errorMessage(error, '回收站结果无法安全确认，删除意图已保留。'),
  )
  verifyCurrentTombstone(store.personalParentPath, tombstone, 'prepared')
  if (!isRootStillThere(store, tombstone)) return finishDeletedRoot(store, tombstone)
  captureDeleteSnapshot(store, rootPath, tombstone)
  return failure === null
    ? refusal('recovery-required', '回收站返回后原画布根仍在，已保留删除墓碑。', transactionId)
    : refusal('user-decision-required', failure, transactionId)
}

function assertProves(proof: unknown, evidence: CompletionEvidence): void {
  const expected = Object.entries({ ...evidence, kind: COMPLETION_PROOF_KIND, operationComplete: true })
  const given = asRecord(proof)
  const fits = Object.keys(given).length === expected.length && expected.every(([key, value]) => given[key] === value)
  demand(fits, '回收站操作完成凭据无效或不属于当前删除事务。')
}

/** A canvas is given back only when no move can still take it. */
export async function settleDeleteCancellation(
  store: PersonalStore,
  recycleBin: RecycleBin,
  receipt: DeleteTombstoneReceipt,
): Promise<DeleteAnswer | Answer<'opened', LocatedCanvas>> {
  const parent = store.personalParentPath
  const tombstone = transitionDeleteTombstone(parent, receipt, 'cancel-pending', store.now)
  const { transactionId, canvasId, rootPath, rootIdentity } = tombstone
  const isStillThere = () => isRootStillThere(store, verifyCurrentTombstone(parent, tombstone, 'cancel-pending'))
  if (!isStillThere()) return finishDeletedRoot(store, tombstone)

  const evidence = { transactionId, canvasId, rootPath, rootIdentityKey: rootIdentity.identityKey }
  const proof = await recycleBin.proveComplete?.(evidence)
  if (!proof) {
    return refusal('recovery-required', '回收站操作没有可验证的完成凭据；取消意图与恢复墓碑已保留。', transactionId)
  }
  assertProves(proof, evidence)
  if (!isStillThere()) return finishDeletedRoot(store, tombstone)
  const { record } = captureDeleteSnapshot(store, rootPath)
  removeDeleteTombstone(parent, tombstone, 'cancel-pending')
  return { ok: true, status: 'opened', ...located(record) }
}

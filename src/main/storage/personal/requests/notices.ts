/*
 * Reduces what the recovery checks found to what a page may be told: fixed sentences, a kind, a
 * status and the ids. Transactions and deletes arrive as separate lists, are mapped by their own
 * rules and end up in one list with the damaged canvases last. A refused recovery goes through the
 * same wording, so the text of an internal error is dropped on both paths.
 */
import type { PersonalCanvasRecovery } from '#shared/bridge/personal-canvases.ts'
import { BUSY_TRY_LATER, EVIDENCE_UNCONFIRMED, type Refusal, refusal, type RefusalStatus } from '../answers.ts'
import { PRIMARY_RECOVERY_KIND } from '../journal/record-shapes.ts'
import { isUserPhase } from '../recovery/primary-record.ts'
import type { RecoveryItem } from '../recovery/transaction-recovery.ts'

// What the page hears of a recovery. The sentences of the checks themselves never reach it.

const NOT_FINISHED = '画布恢复尚未完成，请重试。'

/**
 * A status without an entry here, such as `recovery-required`, falls back to NOT_FINISHED.
 */
const SENTENCES: Partial<Record<RefusalStatus, string>> = {
  busy: BUSY_TRY_LATER,
  'blocked-evidence': EVIDENCE_UNCONFIRMED,
  blocked: '恢复选择无法安全执行。',
}

/**
 * Any other status of a delete becomes `deleted-awaiting-ack`.
 */
const DELETE_KINDS: Partial<Record<RecoveryItem['status'], PersonalCanvasRecovery['kind']>> = {
  'user-decision-required': 'prepared-delete',
  'blocked-evidence': 'blocked-delete',
}

export function sanitizeManagedCanvasRecoveryResult({ status, recoveryId }: Omit<Refusal, 'ok' | 'error'>): Refusal {
  return refusal(status, SENTENCES[status] ?? NOT_FINISHED, recoveryId)
}

/**
 * The item's own error decides only whether there is a sentence, not what it says.
 */
function standing({ status, error }: RecoveryItem) {
  return { status, ...(error && { error: status === 'blocked-evidence' ? EVIDENCE_UNCONFIRMED : NOT_FINISHED }) }
}

function transactionNotices(item: RecoveryItem): PersonalCanvasRecovery[] {
  const { recoveryId, canvasId, kind, phase, status } = item
  const isSaveInProgress = kind === 'personal-save' && status === 'busy'
  // A save that is still busy needs no choice by the user, while a busy transaction of another
  // kind is still shown. Without both ids the page could not name the item in its answer.
  if (status === 'recovered' || isSaveInProgress || !recoveryId || !canvasId) return []
  const isDamaged = kind === PRIMARY_RECOVERY_KIND && isUserPhase(phase)
  return [{ recoveryId, canvasId, kind: isDamaged ? 'damaged-primary' : 'post-commit', ...standing(item) }]
}

function deleteNotice(item: RecoveryItem): PersonalCanvasRecovery {
  // Unlike a transaction, a delete without ids is kept under placeholders, so that blocked
  // evidence stays visible.
  const { recoveryId = 'blocked-delete-evidence', canvasId = 'unknown' } = item
  return { recoveryId, canvasId, kind: DELETE_KINDS[item.status] ?? 'deleted-awaiting-ack', ...standing(item) }
}

/** A damaged canvas may stay for long, so it comes after whatever can be finished now. */
export function recoveryNotices(
  transactions: readonly RecoveryItem[],
  deletes: readonly RecoveryItem[],
): PersonalCanvasRecovery[] {
  // Ranks are 0 or 1 and the sort is stable, so within each group transactions stay ahead of
  // deletes.
  const rank = ({ kind }: PersonalCanvasRecovery) => Number(kind === 'damaged-primary')
  return [...transactions.flatMap(transactionNotices), ...deletes.map(deleteNotice)].sort((a, b) => rank(a) - rank(b))
}

/*
 * Closes a damaged canvas's recovery in two calls, once the recovery has reached main-registered.
 * prepareAcknowledge moves it to the authorized phase, and completeAcknowledge moves it on to
 * renderer-committed and removes its records. Each call takes the root's lease, validates both
 * records afresh and compares the receipt with the canvas on disk. While the records exist, either
 * call can be repeated after a cut-off, because each accepts the phase it writes itself as well as
 * the one before.
 */
import { join } from 'node:path'
import { errorMessage } from '#shared/kit/errors.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { type Answer, busy, demand, orRecoveryRequired, type Refusal, refusal } from '../answers.ts'
import { isPresent } from '../journal/durable-json.ts'
import {
  getCentralLedgerPath,
  getRootAnchorPath,
  readUniqueCanonicalLedger,
  removeTransactionRecords,
} from '../journal/ledger.ts'
import { type ManagedCanvasLedgerRecord, type RecoveryCopyRecord, targetOf } from '../journal/record-shapes.ts'
import { recordFromRoot } from '../lifecycle/canvas-roots.ts'
import { type PersonalStore, withRootLease } from '../store.ts'
import { copyLinkOf } from './copy-links.ts'
import { recoveryRoot, validateRecovery, writeRecoveryPhase } from './primary-record.ts'

const AUTHORIZED = 'storage-commit-authorized'

/** Runs one step of a damaged canvas's recovery under its root's lease. */
export function recoveryStep<Outcome>(
  store: PersonalStore,
  record: ManagedCanvasLedgerRecord,
  fallback: string,
  step: () => Outcome,
): Outcome | Refusal {
  const { transactionId } = record
  // recoveryRoot runs inside the try, so an unusable canvas id comes back as a blocked-evidence
  // refusal and not as an exception.
  try {
    return withRootLease(recoveryRoot(store, record), 'managed-canvas-transaction', busy(transactionId), () =>
      orRecoveryRequired(fallback, transactionId, step),
    )
  } catch (error) {
    return refusal('blocked-evidence', errorMessage(error, fallback), transactionId)
  }
}

function assertShown(store: PersonalStore, rootPath: string, receipt: unknown): void {
  const canvas = recordFromRoot(store, rootPath)
  const { canvasId, primaryDigest } = asRecord(receipt)
  demand(canvas.canvasId === canvasId && canvas.primaryDigest === primaryDigest, '恢复后的渲染确认身份不匹配。')
}

/**
 * The recovery's record is what lets its copy be acknowledged, so it must outlive the copy's create. The copy's
 * content is not compared: by then it is an ordinary canvas, and working on it must not lock the original.
 */
function assertCopySettled(store: PersonalStore, link: RecoveryCopyRecord): void {
  const { userDataPath } = store
  // The second test catches a file at the ledger's path that the first lookup does not return as a
  // record.
  const isOpen =
    readUniqueCanonicalLedger(userDataPath, link.transactionId) ??
    isPresent(getCentralLedgerPath(userDataPath, link.transactionId))
  demand(!isOpen, '恢复副本尚未完成渲染确认，原画布恢复记录不能清理。')
  const copyRoot = join(store.personalParentPath, link.canvasId)
  // A copy whose folder is gone has nothing left to compare and does not hold up the original.
  if (!isPresent(copyRoot)) return
  demand(!isPresent(getRootAnchorPath(copyRoot, link.transactionId)), '恢复副本根确认锚点尚未清理。')
  const found = copyLinkOf(link.transactionId, recordFromRoot(store, copyRoot))
  // primaryDigest is left out: if the link was made at digest A and the copy has since been saved
  // as B, it still matches.
  const isSame = (['canvasId', 'workflowFileName', 'rootIdentityKey'] as const).every((key) => found[key] === link[key])
  demand(isSame, '恢复副本最终身份与原画布映射不匹配。')
}

export function prepareAcknowledge(
  store: PersonalStore,
  receipt: unknown,
  record: ManagedCanvasLedgerRecord,
): Answer<typeof AUTHORIZED> {
  return recoveryStep(store, record, '主文件恢复存储确认失败。', () => {
    const recovery = validateRecovery(store, record.transactionId)
    const { phase } = recovery.record
    demand(isOneOf(phase, ['main-registered', AUTHORIZED]), '恢复事务尚未完成主进程持久登记。')
    assertShown(store, recovery.rootPath, receipt)
    if (phase !== AUTHORIZED) writeRecoveryPhase(store, recovery, AUTHORIZED)
    return { ok: true, status: AUTHORIZED } as const
  })
}

export function completeAcknowledge(
  store: PersonalStore,
  receipt: unknown,
  record: ManagedCanvasLedgerRecord,
): Answer<'acknowledged'> {
  const { transactionId } = record
  return recoveryStep(store, record, '主文件恢复确认失败。', () => {
    const recovery = validateRecovery(store, transactionId)
    const { phase } = recovery.record
    demand(isOneOf(phase, [AUTHORIZED, 'renderer-committed']), '恢复事务尚未收到存储提交授权。')
    assertShown(store, recovery.rootPath, receipt)
    const { recoveryCopy } = targetOf(recovery.record)
    if (recoveryCopy) assertCopySettled(store, recoveryCopy)
    // A run that was cut off after renderer-committed skips this write and goes straight to the
    // removal. After the write both records are read again, so they are removed only once they
    // agree on disk.
    if (phase === AUTHORIZED) {
      writeRecoveryPhase(store, recovery, 'renderer-committed')
      validateRecovery(store, transactionId)
    }
    removeTransactionRecords(store.userDataPath, recovery.rootPath, transactionId)
    return { ok: true, status: 'acknowledged' } as const
  })
}

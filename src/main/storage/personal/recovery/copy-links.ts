import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import { orNull } from '#shared/kit/records.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { canonicalObjectIdentity } from '#main/platform/files/file-gate.ts'
import { demand } from '../answers.ts'
import { getCentralLedgerPath, ledgersOfCanvas, type ListedLedger, readLedgerRecords } from '../journal/ledger.ts'
import {
  CREATE_KIND,
  type ManagedCanvasLedgerRecord,
  persistedRecoveryCopy,
  PRIMARY_RECOVERY_KIND,
  type RecoveryCopyRecord,
  targetCanvasId,
  targetOf,
} from '../journal/record-shapes.ts'
import { isUuidV4, type PersonalStore } from '../store.ts'
import { recoveryCopyIdentity } from './copy-identity.ts'
import { validateRecovery } from './primary-record.ts'

// What saves, deletes and creates ask about damaged canvases and their copies. These checks decide nothing for the user.

const ORIGIN_INVALID = '恢复副本来源事务身份无效。'
const ORIGIN_CONTRADICTS = '恢复副本来源事务字段矛盾。'

const isCanonical = (store: PersonalStore, { ledgerPath, transactionId }: ListedLedger) =>
  samePath(ledgerPath, getCentralLedgerPath(store.userDataPath, transactionId))

/** Throws while the canvas is being recovered, or its create is not acknowledged. */
export function assertCanvasMutationSafe(store: PersonalStore, canvasId: string): void {
  const open = ledgersOfCanvas(store.userDataPath, canvasId, [PRIMARY_RECOVERY_KIND, CREATE_KIND])
  demand(!open.some(({ kind }) => kind === PRIMARY_RECOVERY_KIND), '原画布恢复事务尚未完成确认，不能修改或删除。')
  const [create, another] = open
  demand(!another, '画布存在多个未完成的建立事务，不能删除。')
  demand(!create || isCanonical(store, create), '画布建立事务清单不是唯一规范证据。')
  demand(!create, '画布建立事务尚未完成确认，不能删除。')
}

function isCopyOf(recoveryId: string, create: ManagedCanvasLedgerRecord): boolean {
  const { transactionId, canvasId } = recoveryCopyIdentity(recoveryId)
  return transactionId === create.transactionId && canvasId === targetCanvasId(create)
}

function recoveriesClaiming(store: PersonalStore, create: ManagedCanvasLedgerRecord): ListedLedger[] {
  return readLedgerRecords(store.userDataPath).filter(
    ({ kind, transactionId }) =>
      kind === PRIMARY_RECOVERY_KIND && isUuidV4(transactionId) && isCopyOf(transactionId, create),
  )
}

export function copyLinkOf(transactionId: string, copy: ManagedCanvasRecord): RecoveryCopyRecord {
  const rootIdentityKey = canonicalObjectIdentity(copy.rootPath).identityKey
  return persistedRecoveryCopy({ ...copy, transactionId, rootIdentityKey, created: true })
}

/** A copy is acknowledged only once its recovery links it; any other create must be claimed by none. */
export function assertCopyChildLinked(
  store: PersonalStore,
  create: ManagedCanvasLedgerRecord,
  canvas: ManagedCanvasRecord,
): void {
  const [origin, another] = recoveriesClaiming(store, create).filter(
    ({ transactionId }) =>
      recoveryCopyIdentity(transactionId).workflowId + WORKFLOW_FILE_SUFFIX === canvas.workflowFileName,
  )
  const { originRecoveryId } = targetOf(create)
  if (originRecoveryId === undefined) return demand(!origin, '恢复副本来源事务字段缺失。')
  demand(isUuidV4(originRecoveryId), ORIGIN_INVALID)
  demand(origin?.transactionId === originRecoveryId && !another, ORIGIN_CONTRADICTS)
  demand(isCanonical(store, origin), '恢复副本来源中央事务路径不匹配。')
  // Whatever has become of the damaged canvas since, its record may link the copy.
  const { recoveryCopy } = targetOf(orNull(() => validateRecovery(store, originRecoveryId).record) ?? origin)
  const isLinked = JSON.stringify(recoveryCopy) === JSON.stringify(copyLinkOf(create.transactionId, canvas))
  demand(isLinked, '恢复副本尚未与原损坏画布形成持久映射。')
}

/** True for the create of a recovery copy, whose commit must have been proven. */
export function requiresCopyCommitValidation(store: PersonalStore, create: ManagedCanvasLedgerRecord): boolean {
  const { originRecoveryId } = targetOf(create)
  if (originRecoveryId !== undefined) {
    demand(isUuidV4(originRecoveryId), ORIGIN_INVALID)
    demand(isCopyOf(originRecoveryId, create), ORIGIN_CONTRADICTS)
    return true
  }
  const claims = recoveriesClaiming(store, create).length
  demand(claims <= 1, '恢复副本来源事务证据不唯一。')
  return claims === 1
}

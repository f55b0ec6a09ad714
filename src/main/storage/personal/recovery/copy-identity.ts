import { createHash } from 'node:crypto'
import { exactRecord, uuidV4 } from '#shared/kit/records.ts'
import { unique } from '#shared/kit/values.ts'
import { demand } from '../answers.ts'

/** The ids that a create may be given beforehand. */
export interface CreateIdentity {
  readonly transactionId: string
  readonly canvasId: string
  readonly workflowId: string
  /** For the copy of a damaged canvas: the recovery that made it. */
  readonly originRecoveryId?: string
}

const IDENTITY_INVALID = '画布事务预分配身份无效。'

export function deterministicUuid(recoveryId: string, purpose: string): string {
  const bytes = createHash('sha256').update(`primary-recovery-copy-v1\0${purpose}\0${recoveryId}`).digest()
  bytes[6] = (bytes[6]! & 0x0f) | 0x40
  bytes[8] = (bytes[8]! & 0x3f) | 0x80
  return bytes.toString('hex', 0, 16).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}

/** Derived, so that a repeated choice or a restart finds the same copy instead of making a second. */
export function recoveryCopyIdentity(recoveryId: string): CreateIdentity {
  return Object.freeze({
    transactionId: deterministicUuid(recoveryId, 'transaction'),
    canvasId: deterministicUuid(recoveryId, 'canvas'),
    workflowId: deterministicUuid(recoveryId, 'workflow'),
  })
}

export function assertManagedCanvasCreateIdentity(value: unknown): CreateIdentity | null {
  if (value === undefined || value === null) return null
  const fail = (): never => {
    throw new Error(IDENTITY_INVALID)
  }
  const record = exactRecord(value, ['transactionId', 'canvasId', 'workflowId'], fail, ['originRecoveryId'])
  const ids = {
    transactionId: uuidV4(record.transactionId, fail),
    canvasId: uuidV4(record.canvasId, fail),
    workflowId: uuidV4(record.workflowId, fail),
  }
  demand(unique(Object.values(ids)).length === 3, IDENTITY_INVALID)
  const { originRecoveryId } = record
  return Object.freeze(originRecoveryId ? { ...ids, originRecoveryId: uuidV4(originRecoveryId, fail) } : ids)
}

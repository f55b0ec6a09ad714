import { errorMessage } from '#shared/kit/errors.ts'

// A failed check throws its sentence; the operation that was asked for turns it into a refusal.

export type RefusalStatus =
  | 'blocked'
  | 'blocked-evidence'
  | 'busy'
  | 'cancelled'
  | 'conflict'
  | 'location-required'
  | 'not-supported'
  | 'recovery-required'
  | 'running-task'
  | 'state-unverified'
  | 'unsafe-path'
  | 'user-decision-required'
  | 'write-failed'

export interface Refusal {
  readonly ok: false
  readonly status: RefusalStatus
  readonly error: string
  readonly recoveryId?: string
}

export type Answer<Status extends string, Fields = object> =
  | ({ readonly ok: true; readonly status: Status } & Fields)
  | Refusal

export const BUSY_TRY_LATER = '画布正在执行另一项操作，请稍后重试。'
export const CANVAS_UNREADABLE = '画布不存在或无法严格复读。'
export const EVIDENCE_UNCONFIRMED = '恢复证据无法安全确认，请保留现有文件并重试。'
export const ROOT_MISSING = '找不到“我的画布”的文件夹。请接上它所在的磁盘后重试；如果它被移走了，请选择它现在的位置。'
export const ROOT_UNCLAIMED = '程序的默认位置里已有画布。选择这个文件夹就能继续使用它们，也可以直接新建画布。'
export const MOVED_UNUSABLE = '有些移过来的画布还不能使用，因为它们的文件夹无法写入。请检查磁盘空间和写入权限，再重试。'
export const EVIDENCE_INVALID = '画布恢复证据无效。'

export function demand(condition: unknown, sentence: string): asserts condition {
  if (!condition) throw new Error(sentence)
}

export function refusal(status: RefusalStatus, error: string, recoveryId?: string): Refusal {
  return { ok: false, status, error, ...(recoveryId ? { recoveryId } : {}) }
}

export const busy = (recoveryId?: string): Refusal => refusal('busy', '画布正在执行另一项操作。', recoveryId)

/** Whatever `work` throws is answered "recovery-required". */
export function orRecoveryRequired<Outcome>(fallback: string, recoveryId: string, work: () => Outcome) {
  try {
    return work()
  } catch (error) {
    return refusal('recovery-required', errorMessage(error, fallback), recoveryId)
  }
}

import { CONFIRMATION_V2_EXPIRED } from '#shared/assistant/undo/canvas-action-references.ts'
import type { FailureStatus, RuntimeFailure } from '#shared/bridge/assistant-runtime.ts'

const FAILURES: Readonly<Record<FailureStatus, string>> = Object.freeze({
  'recovery-required': '助手的记录需要先核对，请稍等片刻再试；其他对话和画布不受影响。',
  'scope-mismatch': '画布刚刚切换过，请在当前画布上再试一次。',
  conflict: '任务的状态刚刚变化，已显示最新状态，请再试一次。',
  unavailable: '助手暂时无法处理，请稍后再试。',
  invalid: '这次操作没有被接受，请检查内容后再试。',
})

const DISK_FULL = '磁盘空间不足，请清理空间后再试。'
const NOT_WRITABLE = '画布所在的文件夹暂时无法写入，请检查权限后再试。'

const BUSY = 'ASSISTANT_OWNED_ROUTER_OWNER_BUSY'

/** Codes that no status tells apart. */
const CODES: Readonly<Record<string, string>> = {
  ENOSPC: DISK_FULL,
  EDQUOT: DISK_FULL,
  EACCES: NOT_WRITABLE,
  EPERM: NOT_WRITABLE,
  EROFS: NOT_WRITABLE,
  [BUSY]: '画布正在保存，请稍等片刻再试。',
  [CONFIRMATION_V2_EXPIRED]: '这次确认已失效，画布没有修改。请重新发送要求。',
}

/** Null for an answer that was lost. */
type Failure = RuntimeFailure | { readonly ok: true } | null

/** Something else wrote at the same moment or holds the canvas's folder: the same command may pass a little later. */
export const isPassing = (failure: Failure): boolean =>
  failure?.ok === false && (failure.status === 'conflict' || failure.reasonClass === BUSY)

export function failureSentence(failure: Failure): string {
  if (!failure || failure.ok) return FAILURES.unavailable
  return CODES[failure.reasonClass] ?? FAILURES[failure.status]
}

export const unsentSentence = (failure: Failure): string =>
  `消息没有发出，内容已留在输入框。${failureSentence(failure)}`

export const CHOOSE_FIRST = '请先选择上一条消息怎么处理，再发送这一条。'

export const TOO_LONG = '消息最长 100,000 字，请删减后再发送。'

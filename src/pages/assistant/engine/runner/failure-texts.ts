import type { TransitionResult } from '../../gateway/types.ts'

const FAILURES: Partial<Record<TransitionResult['status'], string>> = {
  'committed-sync-failed':
    '画布场景已经提交，但客户端同步结果不完整。为避免重复修改，本次不会自动重试，请先核对当前画布。',
  busy: '你正在操作画布，这一步没有插队修改。请结束当前拖动或编辑后再试。',
  'scope-mismatch': '当前画布已经切换，这一步没有修改画布。请在当前画布重新发起。',
}

/** Why a batch that was ready did not reach the canvas. */
export const commitFailureMessage = (status: TransitionResult['status']): string =>
  FAILURES[status] ?? '这一步没有通过当前画布的提交校验，因此没有修改画布。请重新发起当前操作。'

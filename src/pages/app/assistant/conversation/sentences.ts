import type { FailureStatus } from '#shared/bridge/assistant-runtime.ts'

const FAILURES: Readonly<Record<FailureStatus, string>> = Object.freeze({
  'recovery-required': '助手的记录需要先核对，请稍等片刻再试；其他对话和画布不受影响。',
  'scope-mismatch': '画布刚刚切换过，请在当前画布上再试一次。',
  conflict: '任务的状态刚刚变化，已显示最新状态，请再试一次。',
  unavailable: '助手暂时无法处理，请稍后再试。',
  invalid: '这次操作没有被接受，请检查内容后再试。',
})

export const failureSentence = (status: FailureStatus | undefined): string =>
  (status && FAILURES[status]) || FAILURES.unavailable

export const unsentSentence = (status: FailureStatus | undefined): string =>
  `消息没有发出，内容已留在输入框。${failureSentence(status)}`

export const TOO_LONG = '消息最长 100,000 字，请删减后再发送。'

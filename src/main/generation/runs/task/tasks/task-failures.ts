/*
 * Turns what goes wrong while a cloud task is awaited into errors that say whether the task can
 * still be picked up. The watch loop calls taskWatchDetachedError when it gives up waiting,
 * assertTaskNotFailed on an answer it received, and assertTransientPollFailure on a request that
 * failed. The two assertions return quietly when the wait may go on and throw otherwise.
 */
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { generationFailureMessage } from '#shared/models/failure-copy.ts'
import { firstText, asRecord, isOneOf } from '#shared/kit/values.ts'
import { cloudFailure, statusCodeOf } from '#main/account/cloud/failures.ts'
import { CODE_OF_TERMINAL_STATUS } from '../failure-results.ts'
import { cloudRuntimeErrorFromPayload } from '#main/account/cloud/runtime-errors.ts'
import { runtimeTerminalTaskStatus } from './task-answers.ts'

/** The task's id stays valid: it is read back later and never submitted again. */
export const RECOVERABLE = Object.freeze({ taskDisposition: 'recoverable', recoverable: true })

const DETACH_MESSAGES = {
  'caller-stop': '已停止本地等待，已保留原任务编号。可稍后核对结果，不会重复提交。',
  'transient-errors': '云端任务仍在运行，但本地连续多次无法同步进度。请稍后重试接回，不会重复提交。',
  'watch-timeout': '云端任务仍在运行，本地已暂停等待。请稍后重试接回，不会重复提交。',
}

const GONE_TASKS = [
  {
    code: 'TASK_EXPIRED',
    status: 410,
    codes: ['RUNTIME_TASK_EXPIRED', 'TASK_EXPIRED'],
    copy: 'LOCAL_GENERATION_TASK_EXPIRED',
  },
  {
    code: 'TASK_NOT_FOUND',
    status: 404,
    codes: ['RUNTIME_TASK_NOT_FOUND', 'TASK_NOT_FOUND', 'HTTP_404'],
    copy: 'LOCAL_GENERATION_TASK_NOT_FOUND',
  },
]

const BALANCE_CODES = ['INSUFFICIENT_BALANCE', 'USER_API_KEY_LIMIT_EXCEEDED']
const BALANCE_WORDS = /余额|额度|balance|quota|insufficient/i
const TRANSIENT_STATUSES = [408, 502, 503, 504]
const TRANSIENT_WORDS =
  /请求超过\s*\d+\s*秒未完成|timeout|timed out|fetch failed|network|econnreset|econnrefused|etimedout|enotfound|socket hang up/i

export function taskWatchDetachedError(reason: keyof typeof DETACH_MESSAGES): Error {
  return Object.assign(cloudFailure('CLIENT_TASK_WATCH_DETACHED', DETACH_MESSAGES[reason]), RECOVERABLE)
}

/**
 * An answer without a terminal status passes, so pending and unknown states are left to the
 * caller.
 */
export function assertTaskNotFailed(answer: unknown): void {
  const status = runtimeTerminalTaskStatus(answer)
  if (!status) return
  const fields = asRecord(answer)
  const error = cloudRuntimeErrorFromPayload(answer, {
    code: firstText(fields.code, fields.errorCode, CODE_OF_TERMINAL_STATUS[status]),
    message: firstText(fields.errorMessage, fields.failureHint, fields.output, 'Nimbrel异步任务失败。'),
  })
  // Terminal statuses other than these two get RECOVERABLE, since the task did not end for good
  // and its id is kept for a later read.
  const isOver = status === 'failed' || status === 'canceled'
  throw Object.assign(
    error,
    isOver ? { taskDisposition: 'terminal', recoverable: false, terminalTaskStatus: status } : RECOVERABLE,
  )
}

/** Returns when the next poll may well succeed; otherwise throws what ends the wait. */
export function assertTransientPollFailure(failure: unknown): void {
  const code = errorCode(failure)?.trim().toUpperCase() ?? ''
  const statusCode = statusCodeOf(failure)
  const message = errorMessage(failure)
  // Status or code is enough: a 404 with an unfamiliar code still counts as TASK_NOT_FOUND.
  const gone = GONE_TASKS.find(({ status, codes }) => statusCode === status || codes.includes(code))
  if (gone)
    throw Object.assign(cloudFailure(gone.code, generationFailureMessage(gone.copy)), { statusCode }, RECOVERABLE)
  // Tested ahead of the transient statuses, so a 503 whose message mentions "quota" ends the wait
  // instead of being polled again.
  if (statusCode === 402 || BALANCE_CODES.includes(code) || BALANCE_WORDS.test(message)) {
    throw new Error('任务已提交，但本地没有取回生成结果。请稍后重试；如果后台显示已成功，请联系管理员同步结果。')
  }
  // Either sign is enough to go on: a bare 500 is rethrown unchanged, while a 500 whose message
  // says "timeout" is polled again.
  if (!isOneOf(statusCode, TRANSIENT_STATUSES) && !TRANSIENT_WORDS.test(message)) throw failure
}

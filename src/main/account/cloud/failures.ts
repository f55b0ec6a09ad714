/*
 * Builds the coded errors of cloud requests and sorts an unknown failure into one category. Errors
 * made here carry a code beside their sentence, and failureCategory later reads that code, or a
 * status, back from whatever was thrown.
 */
import type { FailureCategory } from '#shared/bridge/account.ts'
import { type CodedError, errorCode, errorMessage } from '#shared/kit/errors.ts'
import { asRecord, finiteOr, isOneOf } from '#shared/kit/values.ts'

export const SIGN_IN_FIRST = '请先登录Nimbrel。'
export const SESSION_EXPIRED = '登录状态已失效，请重新登录。'
export const SESSION_SUPERSEDED = 'CLOUD_SESSION_SUPERSEDED'

const FAILURE_CATEGORIES: readonly FailureCategory[] = [
  'auth',
  'permission',
  'rate-limit',
  'server',
  'superseded',
  'timeout',
  'network',
  'request',
]

const CATEGORY_OF_STATUS: Readonly<Record<number, FailureCategory>> = {
  401: 'auth',
  403: 'permission',
  429: 'rate-limit',
}

/** Its message is the user's sentence alone, because pages are shown it. */
export function cloudFailure<Code extends string>(code: Code, sentence: string): CodedError<Code> {
  return Object.assign(new Error(sentence), { code })
}

export const requestCancelled = (): Error => cloudFailure('CLIENT_REQUEST_CANCELLED', '请求已取消。')
export const sessionSuperseded = (): Error => cloudFailure(SESSION_SUPERSEDED, '登录会话已切换。')

export const statusCodeOf = (failure: unknown): number | undefined => finiteOr(asRecord(failure).statusCode, undefined)
export const isUnauthorized = (failure: unknown): boolean => statusCodeOf(failure) === 401

/**
 * The most explicit sign wins: a category the failure carries, then its status, then its code,
 * then its wording. A 503 is 'server'; a 404 has no entry, so it goes on to the code and ends as
 * 'request' if nothing matches.
 */
export function failureCategory(failure: unknown): FailureCategory {
  const own = asRecord(failure).failureCategory
  if (isOneOf(own, FAILURE_CATEGORIES)) return own
  const status = statusCodeOf(failure) ?? 0
  const byStatus = status >= 500 ? 'server' : CATEGORY_OF_STATUS[status]
  if (byStatus) return byStatus
  const code = errorCode(failure) ?? ''
  if (code === SESSION_SUPERSEDED) return 'superseded'
  if (/timeout|timedout/i.test(code)) return 'timeout'
  // The message is searched too, because fetch reports a lost connection as "fetch failed" and
  // leaves the code on the cause.
  const isNetwork = /fetch failed|network|socket|ENOTFOUND|ECONN|EAI_AGAIN/i.test(`${errorMessage(failure)} ${code}`)
  return isNetwork ? 'network' : 'request'
}

/*
 * Builds the answers that session operations give to a page: success, superseded, failed, or
 * storage failed. A cloud block enters an answer only through `publicCloudSession`, and the text
 * of a failed operation has the known credentials replaced first.
 */
import type { CloudErrorResult, SessionAnswer } from '#shared/bridge/account.ts'
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { asRecord, asText, trimmedText } from '#shared/kit/values.ts'
import { failureCategory, SESSION_SUPERSEDED } from './failures.ts'
import { publicCloudSession } from './session-projection.ts'

/**
 * Codes of any other form are replaced by `CLOUD_SESSION_FAILED` in `failureAnswer`; the limit is
 * 81 characters.
 */
const PUBLIC_CODE = /^[A-Z][A-Z0-9_]{0,80}$/

export interface FailureContext {
  /** The block from which the operation started. */
  readonly startedFrom?: CloudSettings
  /** The block as it is stored now; null when it cannot be read. */
  readonly stored: CloudSettings | null
  readonly request?: unknown
}

export const successAnswer = (stored: CloudSettings): SessionAnswer => ({ ok: true, cloud: publicCloudSession(stored) })

export function supersededAnswer(stored: CloudSettings): CloudErrorResult {
  return { ok: false, cloud: publicCloudSession(stored), superseded: true, code: SESSION_SUPERSEDED }
}

/** One pass, longest secret first: no secret is left in part, and no placeholder is taken for a secret. */
function hideSecrets(message: string, { startedFrom, stored, request }: FailureContext): string {
  const { password, inviteCode } = asRecord(request)
  // Both blocks are needed: after a renewal or a rejected one, the tokens the operation used are
  // no longer in the stored block.
  const tokens = [startedFrom, stored].flatMap((cloud) => (cloud ? [cloud.accessToken, cloud.refreshToken] : []))
  // An empty secret must go, as it would match between all characters. With `abc` and `abcdef`,
  // the shorter one first would turn `abcdef` into `[hidden]def`. Escaping makes special
  // characters in a password match literally.
  const patterns = [...tokens, asText(password), trimmedText(inviteCode)]
    .filter((secret) => secret !== '')
    .sort((a, b) => b.length - a.length)
    .map((secret) => secret.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'))
  return patterns.length === 0 ? message : message.replace(new RegExp(patterns.join('|'), 'g'), '[hidden]')
}

export function failureAnswer(failure: unknown, context: FailureContext): CloudErrorResult {
  // The raw code decides on `superseded`; the answer carries it only when it fits `PUBLIC_CODE`.
  const code = errorCode(failure)
  return {
    ok: false,
    ...(context.stored && { cloud: publicCloudSession(context.stored) }),
    error: hideSecrets(errorMessage(failure), context),
    code: matches(code, PUBLIC_CODE) ? code : 'CLOUD_SESSION_FAILED',
    ...(code === SESSION_SUPERSEDED && { superseded: true }),
    failureCategory: failureCategory(failure),
    observedAt: new Date().toISOString(),
  }
}

/**
 * Carries neither a cloud block nor the failure's message: the settings may be unreadable, so
 * nothing is read from them here.
 */
export function storageFailureAnswer(failure: unknown): CloudErrorResult {
  return {
    ok: false,
    code: errorCode(failure) ?? 'CLOUD_SESSION_STORAGE_FAILED',
    error: '登录状态未能安全保存或读取，请检查系统安全存储后重试。',
  }
}

/*
 * Decides to which address credentials may go and keeps a session tied to it.
 * credentialServiceBase gives the checked address that the functions returning a block put into
 * it. bindCloudSession does its work before a request is sent, assertNoCredentialRedirect once the
 * response is there, and both throw on a breach.
 */
import { normalizeCloudBaseUrl } from '#shared/models/cloud/base-address.ts'
import { type CloudSettings, signedOutFields } from '#shared/models/cloud/cloud-settings.ts'
import { asRecord } from '#shared/kit/values.ts'
import { cloudFailure } from './failures.ts'

/**
 * URL.hostname gives an IPv6 address in brackets, hence the form of the last entry.
 */
const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]']
const REDIRECT_STATUSES = [301, 302, 303, 307, 308]

function isSafeServiceUrl(url: URL): boolean {
  const isSecure = url.protocol === 'https:' || (url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname))
  // An empty query or fragment shows only in the whole address, and would swallow the path that follows it.
  return isSecure && !url.username && !url.password && !/[?#]/.test(url.href)
}

/** The only form of address to which credentials may go. */
export function credentialServiceBase(address: unknown): string {
  const base = normalizeCloudBaseUrl(address)
  const url = URL.canParse(base) ? new URL(base) : undefined
  if (url && isSafeServiceUrl(url)) return url.href.replace(/\/+$/, '')
  throw cloudFailure('CLOUD_CREDENTIAL_SERVICE_INVALID', 'Nimbrel服务地址不安全或无效，请检查连接设置。')
}

export function bindCloudSession(cloud: CloudSettings, request?: unknown): CloudSettings {
  const baseUrl = credentialServiceBase(cloud.baseUrl)
  const { baseUrl: address, appId } = asRecord(request)
  // Both sides take the same form first, so a difference only in trailing slashes is no mismatch.
  // An empty or missing address names nothing and passes.
  const isOtherAddress = address && (typeof address !== 'string' || credentialServiceBase(address) !== baseUrl)
  const isOtherApp = appId && (typeof appId !== 'string' || appId.trim() !== cloud.appId)
  if (isOtherAddress || isOtherApp) {
    throw cloudFailure('CLOUD_SESSION_AUTHORITY_MISMATCH', '请求与当前登录连接不一致，请重新登录后再试。')
  }
  return { ...cloud, baseUrl }
}

export function withoutCloudCredentials(cloud: CloudSettings): CloudSettings {
  return { ...cloud, baseUrl: credentialServiceBase(cloud.baseUrl), ...signedOutFields() }
}

export function assertNoCredentialRedirect(response: Response): void {
  if (!REDIRECT_STATUSES.includes(response.status)) return
  // Releases the unread body; a failure in doing so must not hide the error thrown next.
  response.body?.cancel().catch(() => {})
  throw cloudFailure('CLOUD_CREDENTIAL_REDIRECT_FORBIDDEN', '登录连接发生跳转，已停止请求，请检查服务地址。')
}

/*
 * Asks for an installer and reads the head of the answer. Redirects are followed by hand, so each
 * address passes the URL check before it is contacted; length, range and entity tag are parsed
 * strictly and raise an AppUpdateDownloadError when malformed. friendlyDownloadError brings other
 * failures into that same form. The body is not read here: whoever receives the response from
 * fetchInstallerResponse must read or destroy it.
 */
import type { IncomingHttpHeaders } from 'node:http'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { asRecord } from '#shared/kit/values.ts'
import {
  AppUpdateDownloadError,
  assertStrongEtag,
  assertTrustedUpdateDownloadUrl,
  normalizeExpectedBytes,
} from '#shared/updates/installer-checks.ts'

// How an installer is asked for, and what the head of an answer says.

export const MAX_INSTALLER_REDIRECTS = 8
/**
 * Other statuses of the 300s, such as 304, are returned as final answers even if they carry a
 * location.
 */
const REDIRECT_STATUSES = [301, 302, 303, 307, 308]
/**
 * Searched for in the message, not the code, and without regard to case.
 */
const INTERRUPTED =
  /abort|timeout|timed out|fetch failed|terminated|network|enotfound|econnreset|econnrefused|etimedout/i

/** What an HTTP client answers at the response's head. Reading begins later, or never. */
export interface InstallerResponse extends AsyncIterable<Uint8Array> {
  readonly statusCode?: number
  readonly headers: IncomingHttpHeaders
  /** Where the answer came from, if the client says so. */
  readonly url?: string
  readonly destroy: () => unknown
}

export interface InstallerRequest {
  readonly headers: Readonly<Record<string, string>>
  readonly signal?: AbortSignal
}

/** Sends one GET and follows no redirect. */
export type InstallerClient<Response extends InstallerResponse> = (
  address: string,
  request: InstallerRequest,
) => Promise<Response>

/** What has arrived is kept for a later download. */
export const networkFailure = (cause: unknown): AppUpdateDownloadError =>
  new AppUpdateDownloadError('UPDATE_DOWNLOAD_NETWORK', '更新包下载超时或网络中断，请检查网络后重试。', {
    preservePartial: true,
    cause,
  })

/** Every failure of a download, as the user is told of it. */
export function friendlyDownloadError(failure: unknown): AppUpdateDownloadError {
  // Passed through as it is, so calling this twice wraps nothing twice.
  if (failure instanceof AppUpdateDownloadError) return failure
  const code = errorCode(failure) ?? ''
  const message = errorMessage(failure)
  if (code.startsWith('UPDATE_')) {
    const { retryable, preservePartial } = asRecord(failure)
    // The defaults differ: a failure counts as retryable unless it says exactly false, but keeps
    // its partial file only if it says exactly true.
    const terms = { retryable: retryable !== false, preservePartial: preservePartial === true, cause: failure }
    return new AppUpdateDownloadError(code, message || '更新包处理失败，请稍后重试。', terms)
  }
  // Told by its code, before the message is searched for signs of a broken connection.
  if (code === 'ENOSPC') {
    const text = '磁盘空间不足，当前版本没有退出。请清理空间后重试。'
    return new AppUpdateDownloadError('UPDATE_DISK_SPACE_INSUFFICIENT', text, { cause: failure })
  }
  if (INTERRUPTED.test(message)) return networkFailure(failure)
  return new AppUpdateDownloadError('UPDATE_DOWNLOAD_FAILED', message || '更新包下载失败，请稍后重试。', {
    cause: failure,
  })
}

export function parseContentLength(headers: IncomingHttpHeaders): number | undefined {
  const length = headers['content-length']?.trim() ?? ''
  // Digits only, so '-1', '7.5' and '1e3' are refused although Number would accept them. A missing
  // or blank header also passes and comes back as undefined.
  if (/^\d*$/.test(length)) return normalizeExpectedBytes(length)
  throw new AppUpdateDownloadError('UPDATE_DOWNLOAD_SIZE_MISMATCH', '服务器返回了无效的更新包长度。')
}

export const rangeFailure = (message: string): AppUpdateDownloadError =>
  new AppUpdateDownloadError('UPDATE_DOWNLOAD_RANGE_INVALID', message)

export function parseContentRange(headers: IncomingHttpHeaders) {
  const parts = /^bytes (\d+)-(\d+)\/(\d+)$/.exec(headers['content-range']?.trim() ?? '')
  if (!parts) throw rangeFailure('服务器返回了无效的续传区间。')
  const [start, end, total] = parts.slice(1).map(Number) as [number, number, number]
  // Positions count from 0, so 'bytes 0-99/100' is the whole file and 'bytes 0-100/100' is
  // refused. Checking total alone for a safe integer is enough, since start and end must lie below
  // it.
  if (!Number.isSafeInteger(total) || end < start || total <= end) throw rangeFailure('服务器返回的续传区间不完整。')
  return { start, end, total }
}

export function responseEtag({ headers }: Pick<InstallerResponse, 'headers'>): string | undefined {
  const tag = headers.etag?.trim() ?? ''
  return tag === '' ? undefined : assertStrongEtag(tag, '服务器更新包实体标识')
}

const redirectRefusal = (message: string) =>
  new AppUpdateDownloadError('UPDATE_URL_UNTRUSTED', message, { retryable: false })

export interface InstallerRequestOptions extends InstallerRequest {
  readonly allowedHosts?: readonly string[]
}

/** The final answer, whatever its status. No address is contacted before it has been checked. */
export async function fetchInstallerResponse<Response extends InstallerResponse>(
  client: InstallerClient<Response>,
  firstUrl: string,
  { allowedHosts, headers, signal }: InstallerRequestOptions,
): Promise<{ readonly finalUrl: string; readonly response: Response }> {
  let current = assertTrustedUpdateDownloadUrl(firstUrl, '更新包地址', allowedHosts)
  // The loop has no condition and ends by return or throw. With redirects running from 0 to 8, at
  // most nine requests are sent.
  for (let redirects = 0; ; redirects += 1) {
    const response = await client(current, { headers, signal })
    try {
      if (!REDIRECT_STATUSES.includes(response.statusCode ?? 0)) {
        // A client that reports its own address may have ended up elsewhere, so that address is
        // checked as well. If it fails, the catch below closes the response.
        const finalUrl = assertTrustedUpdateDownloadUrl(response.url || current, '更新包最终下载地址', allowedHosts)
        return { finalUrl, response }
      }
      if (redirects === MAX_INSTALLER_REDIRECTS) throw redirectRefusal('更新包重定向次数超过 8 次，已停止下载。')
      const location = response.headers.location?.trim()
      if (!location) throw redirectRefusal('更新包重定向响应缺少地址，已停止下载。')
      // A relative location is resolved against the address just asked: '../b/setup.exe' from
      // /a/setup.exe gives /b/setup.exe. Text that cannot be parsed goes to the check unchanged.
      const next = URL.parse(location, current)?.href ?? location
      current = assertTrustedUpdateDownloadUrl(next, '更新包重定向地址', allowedHosts)
    } catch (refusal) {
      response.destroy()
      throw refusal
    }
    // Reached only after an accepted redirect, whose body nobody reads; without this its
    // connection could stay occupied.
    response.destroy()
  }
}

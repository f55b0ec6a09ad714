/*
 * Sends a single request to the account service and turns the response into a parsed answer or an
 * error. sendCloudRequest first builds the address, which throws for one that may not receive
 * credentials, and then runs exchangeJson under the time limit and the caller's signal. Failures
 * of the exchange go through explain, which tells a passed time limit, a stop by the caller and a
 * broken connection apart.
 */
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { clamp, isFiniteNumber } from '#shared/kit/values.ts'
import { type BoundedEnd, withTimeLimit } from '#shared/kit/waiting.ts'
import { cloudRuntimeErrorFromPayload } from './runtime-errors.ts'
import { assertNoCredentialRedirect, credentialServiceBase } from './credential-boundary.ts'
import { cloudFailure, requestCancelled } from './failures.ts'
import { sendHttp } from '#main/platform/http/transport.ts'

const MIN_TIMEOUT_MS = 1000
const MAX_TIMEOUT_MS = 300_000
const EXCERPT_LENGTH = 140

export const NO_CACHE_HEADERS = Object.freeze({ 'Cache-Control': 'no-cache', Pragma: 'no-cache' })

export interface CloudFetchOptions {
  readonly method?: string
  /** A record is sent as JSON, a text as it is. */
  readonly body?: object | string
  readonly headers?: Readonly<Record<string, string>>
  /** Without it the request ends only by the signal or the connection. */
  readonly timeoutMs?: number
  readonly signal?: AbortSignal
}

export type CloudFetch = (cloud: CloudSettings, path: string, options?: CloudFetchOptions) => Promise<unknown>

export function withQuery(path: string, query: Readonly<Record<string, string | undefined>>): string {
  // Undefined would otherwise be sent as the word undefined; an empty text is kept as a parameter.
  const given = Object.entries(query).filter((entry): entry is [string, string] => entry[1] !== undefined)
  return `${path}?${new URLSearchParams(given).toString()}`
}

export function cloudUrl(cloud: Pick<CloudSettings, 'baseUrl'>, path: string): string {
  return credentialServiceBase(cloud.baseUrl) + (path.startsWith('/') ? path : `/${path}`)
}

export function clampTimeout(timeoutMs: unknown): number | undefined {
  // Anything but a finite number means no limit at all, while 200 is raised to 1000 and 400,000
  // lowered to 300,000.
  return isFiniteNumber(timeoutMs) ? clamp(Math.round(timeoutMs), MIN_TIMEOUT_MS, MAX_TIMEOUT_MS) : undefined
}

export function bodyExcerpt(body: string, status: number): string {
  return body.replace(/\s+/g, ' ').trim().slice(0, EXCERPT_LENGTH) || `HTTP ${status}`
}

function parseAnswer(body: string, { ok, status }: Response): unknown {
  try {
    return body === '' ? {} : JSON.parse(body)
  } catch {
    // The unreadable body of a failed response gives an empty record instead, so exchangeJson can
    // still throw an error with the status.
    if (ok) throw new Error(bodyExcerpt(body, status))
    return {}
  }
}

async function exchangeJson(url: string, accessToken: string, options: CloudFetchOptions): Promise<unknown> {
  const { method = 'GET', body, signal } = options
  const headers = {
    Accept: 'application/json',
    ...(body !== undefined && { 'Content-Type': 'application/json' }),
    ...(accessToken && { Authorization: `Bearer ${accessToken}` }),
    ...options.headers,
  }
  const text = typeof body === 'object' ? JSON.stringify(body) : body
  const response = await sendHttp(url, { method, headers, body: text, signal })
  // Comes before the body is read, so a redirect is refused whatever its body says.
  assertNoCredentialRedirect(response)
  const answer = parseAnswer(await response.text(), response)
  if (response.ok) return answer
  throw cloudRuntimeErrorFromPayload(answer, {
    code: `HTTP_${response.status}`,
    message: `HTTP ${response.status}`,
    statusCode: response.status,
    retryAfterHeader: response.headers.get('retry-after'),
  })
}

/** One attempt with the credentials of this very block. */
export async function sendCloudRequest(cloud: CloudSettings, path: string, options: CloudFetchOptions) {
  const url = cloudUrl(cloud, path)
  const timeoutMs = clampTimeout(options.timeoutMs)

  function explain(failure: unknown, { isTimeUp, isStopped }: BoundedEnd): unknown {
    // Asked first, because a request ended by the time limit can also look like an aborted one.
    // The text names the limit in seconds, 12 for 12,000 ms.
    if (timeoutMs !== undefined && isTimeUp) {
      const seconds = Math.round(timeoutMs / 1000)
      return cloudFailure('CLOUD_REQUEST_TIMEOUT', `请求超过 ${seconds} 秒未完成，请稍后重试。`)
    }
    if (isStopped) return requestCancelled()
    return /aborted|aborterror/i.test(errorMessage(failure)) ? new Error('请求被中断，请重试。') : failure
  }

  // The signal from withTimeLimit replaces the caller's, which is handed to withTimeLimit instead.
  const exchange = (signal: AbortSignal) => exchangeJson(url, cloud.accessToken, { ...options, signal })
  return withTimeLimit(timeoutMs, options.signal, exchange, explain)
}

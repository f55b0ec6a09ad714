/*
 * Sends authorised requests to one base address and ties each to the root signal. `send` sets a
 * deadline over the fetch and the handling of its answer, while `checkedFetch` and `headers` also
 * serve callers that bring their own deadline.
 */
import { withProviderControlDeadlineV1 } from '#main/account/cloud/model-http/control-deadline.ts'
import type { FetchInit, FetchResponse, ProviderFetch } from '#main/platform/http/node-fetch.ts'
import { CONFIG_INVALID, failClient, ProcessStreamClientError } from './client-error.ts'

/**
 * The IPv6 host keeps its brackets because `URL.hostname` reports it that way.
 */
const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]']

/**
 * Plain HTTP is accepted for loopback hosts only. Query, fragment and any user name or password
 * are dropped, and trailing slashes are cut: a path of `/api//` becomes `/api`, ready for request
 * paths that start with a slash.
 */
export function cleanBaseAddress(address: unknown): string {
  const url = typeof address === 'string' ? URL.parse(address) : null
  const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname))
  return url && isSafe ? `${url.origin}${url.pathname}`.replace(/\/+$/, '') : failClient(CONFIG_INVALID)
}

export interface RequestOptions {
  readonly baseUrl: string
  readonly accessToken: string
  readonly fetchImpl: ProviderFetch
  /** Ends everything that the client does. */
  readonly root: AbortSignal
  /** Why the root signal has fired. */
  readonly whyStopped: () => ProcessStreamClientError
}

export interface ServiceRequest {
  readonly method: 'GET' | 'POST'
  readonly path: string
  readonly body?: string
  readonly accept?: 'application/json' | 'text/event-stream'
  /** Beside the root signal; it also ends the reading of a body. */
  readonly signal?: AbortSignal
}

export function createServiceRequests({ baseUrl, accessToken, fetchImpl, root, whyStopped }: RequestOptions) {
  const headers = (accept: ServiceRequest['accept'] = 'application/json') => ({
    accept,
    authorization: `Bearer ${accessToken}`,
    'content-type': 'application/json',
  })

  async function checkedFetch(address: string, init: FetchInit): Promise<FetchResponse> {
    const signal = init.signal ? AbortSignal.any([root, init.signal]) : root
    try {
      return await fetchImpl(address, { ...init, signal })
    } catch (error) {
      // Once the root signal has fired, the fetch error is only its echo, so the reason for the
      // stop is thrown instead.
      throw root.aborted ? whyStopped() : error
    }
  }

  /** What `read` does with the answer has to end in time, too. */
  function send<Result>(
    { method, path, body, accept, signal }: ServiceRequest,
    read: (response: FetchResponse) => Result | Promise<Result>,
  ): Promise<Result> {
    return withProviderControlDeadlineV1(root, async (deadline) => {
      // Either signal ends the request: the deadline or the caller's own.
      const bounded = signal ? AbortSignal.any([deadline, signal]) : deadline
      const init = { method, headers: headers(accept), ...(body !== undefined && { body }), signal: bounded }
      return read(await checkedFetch(`${baseUrl}${path}`, init))
    })
  }

  return Object.freeze({ headers, checkedFetch, send })
}

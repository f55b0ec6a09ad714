import * as http from 'node:http'
import * as https from 'node:https'
import { errorCode } from '#shared/kit/errors.ts'

// The built-in fetch ends a body that stays silent for five minutes, and a model may think for longer. This one has
// no time limit of its own and follows no redirect.

export const PROVIDER_NODE_FETCH_LIMITS = Object.freeze({ maxResponseTextBytes: 1_048_576, maxHeaderPairs: 128 })

const MAX_IDLE_TIMEOUT_MS = 30_000
const MAX_IDLE_CONNECTIONS = 2

export type FetchAddress = string | { readonly url?: string; readonly href?: string }

export interface FetchInit {
  readonly method?: string
  readonly headers?: Readonly<Record<string, string | string[] | null | undefined>>
  readonly body?: string | Uint8Array
  readonly signal?: AbortSignal
}

export interface FetchResponse {
  readonly body: (AsyncIterable<Uint8Array> & { readonly destroy: () => unknown }) | null
  readonly headers: { readonly get: (name: string) => string | null; readonly has: (name: string) => boolean }
  readonly ok: boolean
  readonly status: number
  readonly statusText: string
  readonly url: ''
  /** For JSON answers and error bodies, never for streams. */
  readonly text: () => Promise<string>
  readonly json: () => Promise<unknown>
}

export type ProviderFetch = (address: FetchAddress, init?: FetchInit) => Promise<FetchResponse>

export interface ProviderFetchOptions {
  readonly keepAlive?: boolean
  readonly idleTimeoutMs?: number
}

function fetchError(code: string, options?: ErrorOptions): TypeError {
  return Object.assign(new TypeError(`provider node fetch failed: ${code}`, options), { code })
}

const abortError = () => new DOMException('This operation was aborted', 'AbortError')

function readAddress(address: FetchAddress): URL {
  const url = URL.parse(typeof address === 'string' ? address : (address.url ?? address.href ?? ''))
  if (!url) throw fetchError('ERR_INVALID_URL')
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw fetchError('ERR_INVALID_URL_PROTOCOL')
  return url
}

function requestHeaders(given: FetchInit['headers'] = {}, body?: Buffer): http.OutgoingHttpHeaders {
  const entries = Object.entries(given).filter(([, value]) => value !== null && value !== undefined)
  if (entries.length > PROVIDER_NODE_FETCH_LIMITS.maxHeaderPairs) throw fetchError('ERR_TOO_MANY_HEADERS')
  return {
    ...(Object.fromEntries(entries) as http.OutgoingHttpHeaders),
    ...(body && { 'content-length': body.length }),
  }
}

function responseOf(incoming: http.IncomingMessage): FetchResponse {
  const status = incoming.statusCode ?? 0
  const get = (name: string) => incoming.headersDistinct[name.toLowerCase()]?.join(', ') ?? null
  let isBodyUsed = false

  async function text(): Promise<string> {
    if (isBodyUsed) throw fetchError('ERR_BODY_ALREADY_USED')
    isBodyUsed = true
    const chunks: Buffer[] = []
    let size = 0
    // Leaving the loop early destroys the answer, and its connection with it.
    for await (const chunk of incoming as AsyncIterable<Buffer>) {
      size += chunk.length
      if (size > PROVIDER_NODE_FETCH_LIMITS.maxResponseTextBytes) throw fetchError('ERR_RESPONSE_TEXT_TOO_LARGE')
      chunks.push(chunk)
    }
    return Buffer.concat(chunks).toString('utf8')
  }

  return Object.freeze<FetchResponse>({
    body: incoming,
    headers: Object.freeze({ get, has: (name: string) => get(name) !== null }),
    ok: status >= 200 && status < 300,
    status,
    statusText: incoming.statusMessage ?? '',
    url: '',
    text,
    json: async (): Promise<unknown> => JSON.parse(await text()),
  })
}

function exchange(outgoing: http.ClientRequest, body?: Buffer, signal?: AbortSignal): Promise<FetchResponse> {
  return new Promise((resolve, reject) => {
    let answer: http.IncomingMessage | undefined
    const release = () => signal?.removeEventListener('abort', abort)
    function abort(): void {
      reject(abortError())
      answer?.destroy(abortError())
      outgoing.destroy()
    }
    signal?.addEventListener('abort', abort, { once: true })
    outgoing.on('error', (cause) => {
      release()
      reject(fetchError(`ERR_REQUEST_FAILED:${errorCode(cause) ?? 'UNKNOWN'}`, { cause }))
    })
    outgoing.on('response', (incoming) => {
      answer = incoming.on('close', release).on('error', release)
      resolve(responseOf(incoming))
    })
    outgoing.setTimeout(0).end(body)
  })
}

export function createProviderNodeFetchV1(options: ProviderFetchOptions = {}): ProviderFetch {
  const { keepAlive = false, idleTimeoutMs = MAX_IDLE_TIMEOUT_MS } = options
  const isTimeout = Number.isInteger(idleTimeoutMs) && idleTimeoutMs >= 1 && idleTimeoutMs <= MAX_IDLE_TIMEOUT_MS
  if (typeof keepAlive !== 'boolean' || !isTimeout) throw fetchError('ERR_TRANSPORT_OPTIONS')
  const poolOptions = keepAlive ? { keepAlive, maxFreeSockets: MAX_IDLE_CONNECTIONS, timeout: idleTimeoutMs } : {}
  const pools = new Map<string, http.Agent>()

  return async (address, { method = 'GET', headers, body, signal } = {}) => {
    const url = readAddress(address)
    if (signal?.aborted) throw abortError()
    const bytes = body === undefined ? undefined : Buffer.from(body)
    const client = url.protocol === 'https:' ? https : http
    const agent = pools.get(url.protocol) ?? new client.Agent(poolOptions)
    pools.set(url.protocol, agent)
    const terms = { method: method.toUpperCase(), headers: requestHeaders(headers, bytes), agent, timeout: 0 }
    return exchange(client.request(url, terms), bytes, signal)
  }
}

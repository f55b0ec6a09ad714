/*
 * Builds a fetch-like function on Node's own HTTP client. The factory checks its options once and
 * returns a closure whose calls share one agent per protocol. Each call checks the address, the
 * signal and the headers in that order, opens the exchange and wraps the incoming message in a
 * frozen response. The body is then either iterated by the caller or collected by `text` and
 * `json`, which share one single-use read.
 */
import type http from 'node:http'
import { errorCode } from '#shared/kit/errors.ts'
import { abortError, clientFor, openExchange, readBounded } from './exchange.ts'

// The built-in fetch ends a body that stays silent for five minutes, and a model may think for longer.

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

/**
 * Takes `url` before `href`, so both a Request and a URL object will do. A relative address is
 * refused, as there is no base to resolve it against.
 */
function readAddress(address: FetchAddress): URL {
  const url = URL.parse(typeof address === 'string' ? address : (address.url ?? address.href ?? ''))
  if (!url) throw fetchError('ERR_INVALID_URL')
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw fetchError('ERR_INVALID_URL_PROTOCOL')
  return url
}

/**
 * Null and undefined values are dropped before the count, and a name with an array of values
 * counts once: 128 names pass, 129 fail.
 */
function requestHeaders(given: FetchInit['headers'] = {}): http.OutgoingHttpHeaders {
  const entries = Object.entries(given).filter(([, value]) => value !== null && value !== undefined)
  if (entries.length > PROVIDER_NODE_FETCH_LIMITS.maxHeaderPairs) throw fetchError('ERR_TOO_MANY_HEADERS')
  return Object.fromEntries(entries) as http.OutgoingHttpHeaders
}

function responseOf(incoming: http.IncomingMessage): FetchResponse {
  const status = incoming.statusCode ?? 0
  // `headersDistinct` keeps lower-case names with a list of values each, so two `Vary` lines `a`
  // and `b` read as `a, b`.
  const get = (name: string) => incoming.headersDistinct[name.toLowerCase()]?.join(', ') ?? null
  let isBodyUsed = false

  async function text(): Promise<string> {
    if (isBodyUsed) throw fetchError('ERR_BODY_ALREADY_USED')
    // Set before the await, so a second call fails even while the first is still reading. `json`
    // goes through here too.
    isBodyUsed = true
    const maxBytes = PROVIDER_NODE_FETCH_LIMITS.maxResponseTextBytes
    const tooLong = () => fetchError('ERR_RESPONSE_TEXT_TOO_LARGE')
    return (await readBounded(incoming, { maxBytes, tooLong })).bytes.toString('utf8')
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

export function createProviderNodeFetchV1(options: ProviderFetchOptions = {}): ProviderFetch {
  const { keepAlive = false, idleTimeoutMs = MAX_IDLE_TIMEOUT_MS } = options
  // Checked even when `keepAlive` is off: 1 and 30,000 pass, while 0, 1.5 and 30,001 throw here
  // and not at the first request.
  const isTimeout = Number.isInteger(idleTimeoutMs) && idleTimeoutMs >= 1 && idleTimeoutMs <= MAX_IDLE_TIMEOUT_MS
  if (typeof keepAlive !== 'boolean' || !isTimeout) throw fetchError('ERR_TRANSPORT_OPTIONS')
  const poolOptions = keepAlive ? { keepAlive, maxFreeSockets: MAX_IDLE_CONNECTIONS, timeout: idleTimeoutMs } : {}
  const pools = new Map<string, http.Agent>()

  return async (address, { method = 'GET', headers, body, signal } = {}) => {
    const url = readAddress(address)
    if (signal?.aborted) throw abortError()
    const bytes = body === undefined ? undefined : Buffer.from(body)
    // No await stands between lookup and storing, so concurrent calls for one protocol get the
    // same agent.
    const agent = pools.get(url.protocol) ?? new (clientFor(url).Agent)(poolOptions)
    pools.set(url.protocol, agent)
    const terms = { method: method.toUpperCase(), headers: requestHeaders(headers), agent }
    const incoming = await openExchange(url, { ...terms, body: bytes, signal }).catch((cause: unknown) => {
      // An abort can surface as a failed exchange, so the signal is asked first; otherwise a
      // cancelled call would look like a broken connection.
      if (signal?.aborted) throw abortError()
      throw fetchError(`ERR_REQUEST_FAILED:${errorCode(cause) ?? 'UNKNOWN'}`, { cause })
    })
    return responseOf(incoming)
  }
}

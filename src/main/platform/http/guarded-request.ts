import type { IncomingMessage } from 'node:http'
import { sha256 } from '#primitives'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { untilAborted } from '#shared/kit/waiting.ts'
import { fitsAnnouncedLength, isWhole, openExchange, readBounded } from './exchange.ts'

// One exchange for each call: never repeated, never redirected, with a cap on the answer and no content coding.

const LOOPBACK_HOSTS = ['127.0.0.1', '[::1]']
export const ID_PATTERN = /^(?!\.\.?$)[A-Za-z0-9._:-]{1,128}$/

export interface HeaderFacts {
  readonly status: number
  readonly contentType: string
  readonly cacheControl: string
  readonly date: string
}

export interface GuardedRequest {
  readonly url: string
  readonly method: string
  readonly headers: Readonly<Record<string, string>>
  readonly body?: string
  /** The only time limit that the exchange has. */
  readonly signal: AbortSignal
  readonly maxBytes: number
  /** Takes the chunks in place of `buffer`; the next one waits for it. */
  readonly consume?: (chunk: Buffer) => unknown
  /** What it throws ends the exchange as unconfirmed: its own code is not passed on. */
  readonly inspectHeaders?: (facts: HeaderFacts) => unknown
}

export interface GuardedAnswer {
  readonly status: number
  readonly contentType: string
  readonly sizeBytes: number
  /** Null when `consume` took the body. */
  readonly buffer: Buffer | null
}

/** The request may or may not have reached the service. */
class TransportFailure extends Error {
  readonly code: string
  readonly requestState = 'unknown'

  constructor(reason: 'ABORTED' | 'REDIRECT' | 'LIMIT' | 'UNCONFIRMED') {
    super(`IMAGE_RUN_HTTP_${reason}`)
    this.code = this.message
  }
}

/** The origin of a bare HTTPS address (or of plain HTTP on loopback, where allowed); null for anything else. */
export function bareOrigin(baseUrl: string, allowLoopback = false): string | null {
  const url = URL.parse(baseUrl)
  if (!url || url.href !== `${url.origin}/`) return null
  const isLoopback = allowLoopback && url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname)
  return url.protocol === 'https:' || isLoopback ? url.origin : null
}

export function checkOrigin(baseUrl: string, allowLoopback = false): string {
  const origin = bareOrigin(baseUrl, allowLoopback)
  if (origin === null) throw codedError('IMAGE_RUN_ORIGIN')
  return origin
}

function screenHead({ statusCode: status = 0, headers }: IncomingMessage, maxBytes: number): HeaderFacts {
  if (status >= 300 && status < 400) throw new TransportFailure('REDIRECT')
  const isPlain = (headers['content-encoding'] || 'identity') === 'identity'
  if (!isPlain || !fitsAnnouncedLength(headers['content-length'], maxBytes)) throw new TransportFailure('LIMIT')
  const { 'content-type': contentType = '', 'cache-control': cacheControl = '', date = '' } = headers
  return { status, contentType, cacheControl, date }
}

const aborted = () => new TransportFailure('ABORTED')

/** The request is on its way when the call returns. Every status but a redirect goes back to the caller. */
export async function requestBytes(request: GuardedRequest): Promise<GuardedAnswer> {
  const { url, method, headers, body, signal, maxBytes, consume, inspectHeaders } = request
  let incoming: IncomingMessage | undefined

  async function exchange(): Promise<GuardedAnswer> {
    incoming = await openExchange(url, { method, headers, body, signal })
    const facts = screenHead(incoming, maxBytes)
    inspectHeaders?.(facts)
    const tooLong = () => new TransportFailure('LIMIT')
    const { sizeBytes, bytes } = await readBounded(incoming, { maxBytes, tooLong, consume })
    if (!isWhole(incoming, sizeBytes)) throw new TransportFailure('UNCONFIRMED')
    return { status: facts.status, contentType: facts.contentType, sizeBytes, buffer: consume ? null : bytes }
  }

  try {
    signal.throwIfAborted()
    return await untilAborted(signal, exchange(), aborted)
  } catch (failure) {
    incoming?.destroy()
    if (signal.aborted) throw aborted()
    throw failure instanceof TransportFailure ? failure : new TransportFailure('UNCONFIRMED')
  }
}

/** Bounds the wait, not the action: after an abort it runs on, and what it yields is dropped. */
export function guard<Value>(signal: AbortSignal, action: () => Value | Promise<Value>): Promise<Value> {
  if (signal.aborted) return Promise.reject(aborted())
  return untilAborted(signal, Promise.resolve().then(action), aborted)
}

/** Names an account for the image run protocols. It never stands for `modelAccountDigest`. */
export function accountDigest({ baseUrl, appId, accountId }: Record<'baseUrl' | 'appId' | 'accountId', string>) {
  if (!matches(appId, ID_PATTERN) || !matches(accountId, ID_PATTERN)) throw codedError('IMAGE_RUN_CONTRACT')
  const origin = URL.parse(baseUrl)?.origin
  if (origin === undefined) throw codedError('IMAGE_RUN_ACCOUNT')
  return sha256(`tessary.image-account.v1\n${canonicalJson({ origin, appId, accountId })}`)
}

import { matches } from '#shared/kit/records.ts'
import { type ModelConnection, modelAccountDigest } from '#main/account/cloud/model-http/model-account.ts'
import { type HeaderFacts, requestBytes } from '#main/platform/http/guarded-request.ts'

// What all clients of the protocol share: the account rule, the headers, and the form that a reply must have.

export interface JsonExchange {
  readonly url: string
  readonly method: string
  readonly accessToken: string
  readonly body?: string
  readonly headers?: Readonly<Record<string, string>>
  readonly maxBytes: number
  readonly signal: AbortSignal
  /** Accepts a reply that does not forbid caching. */
  readonly mayBeCached?: boolean
  /** Throws the caller's own failure for a reply that is not uncached JSON. Its body is not read. */
  readonly refuseReply: (facts: HeaderFacts) => never
}

export interface JsonReply {
  readonly status: number
  readonly date: string
  readonly bytes: Uint8Array
}

export function isOwnConnection(connection: ModelConnection, appId: string, expectedAccountDigest: string): boolean {
  const hasToken = matches(connection.accessToken, /^[^\r\n]+$/)
  return (
    hasToken &&
    !!connection.accountId &&
    connection.appId === appId &&
    modelAccountDigest(connection) === expectedAccountDigest
  )
}

export const isJsonContentType = (contentType: string): boolean => /^application\/json\s*(?:;|$)/i.test(contentType)

export function jsonRequestHeaders(accessToken: string, body: string | undefined): Record<string, string> {
  return {
    Accept: 'application/json',
    'Accept-Encoding': 'identity',
    'Cache-Control': 'no-store',
    Authorization: `Bearer ${accessToken}`,
    ...(body !== undefined && { 'Content-Type': 'application/json' }),
  }
}

/** The request is on its way when the call returns. */
export async function exchangeJson(exchange: JsonExchange): Promise<JsonReply> {
  const { url, method, body, maxBytes, signal } = exchange
  const headers = { ...jsonRequestHeaders(exchange.accessToken, body), ...exchange.headers }
  // The transport reports every failure of the inspection as unconfirmed, which a read would retry.
  let refused: HeaderFacts | undefined
  let date = ''
  function inspectHeaders(facts: HeaderFacts): void {
    date = facts.date
    const isFresh = exchange.mayBeCached || facts.cacheControl === 'no-store'
    if (isFresh && isJsonContentType(facts.contentType)) return
    refused = facts
    throw new Error('the reply is not uncached JSON')
  }
  try {
    const { status, buffer } = await requestBytes({ url, method, headers, body, signal, maxBytes, inspectHeaders })
    return { status, date, bytes: buffer ?? new Uint8Array() }
  } catch (failure) {
    if (refused) exchange.refuseReply(refused)
    throw failure
  }
}

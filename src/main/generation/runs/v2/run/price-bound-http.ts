/*
 * Asks the service for a price bound and returns the answer as a validated observation with its
 * timing. The request is cleaned first, then sent under a time limit, with the account checked
 * before sending, on the connection used for sending, and once more after the reply. Failures
 * leave with price-bound codes. The read method runs the same exchange and keeps only the
 * response.
 */
import { errorCode } from '#shared/kit/errors.ts'
import { canonical, integer, parse, sha } from '#shared/models/protocols/run-v2/core.ts'
import {
  cleanError,
  cleanRequest,
  fail,
  MAX_WINDOW_MS,
  PATH,
  type PriceBoundRequest,
  type PriceBoundResponse,
} from '#shared/models/protocols/run-v2/price-bound.ts'
import { withTimeLimit } from '#shared/kit/waiting.ts'
import { type AccountAccess, type ModelConnection, sendOnce } from '#main/account/cloud/model-http/model-account.ts'
import { checkOrigin, guard } from '#main/platform/http/guarded-request.ts'
import * as priceObservation from '#main/generation/records/run-v2/price-observation.ts'
import type { PriceBoundObservation } from '#main/generation/records/run-v2/price-observation.ts'
import { exchangeJson, isOwnConnection, type JsonReply } from './json-exchange.ts'

const MAX_REPLY_BYTES = 8192

export interface PriceBoundHttpOptions extends AccountAccess {
  readonly timeoutMs?: number
  readonly now?: () => number
}

export interface PriceBoundHttp {
  readonly observe: (request: PriceBoundRequest, signal?: AbortSignal) => Promise<PriceBoundObservation>
  readonly read: (request: PriceBoundRequest, signal?: AbortSignal) => Promise<PriceBoundResponse>
}

function successOf({ status, bytes }: JsonReply): unknown {
  // Decided on the status alone, before parsing, because a 404 need not carry a body in the
  // protocol's form.
  if (status === 404) fail('UNSUPPORTED')
  const body = parse(bytes, MAX_REPLY_BYTES)
  // An explicit refusal is reduced to two outcomes: a stale capability, or unavailable for the
  // other service codes. A body without ok set to false counts only with status 200, so the same
  // body under 500 ends as RESPONSE.
  if (body.ok === false)
    fail(cleanError(body, status).code === 'GENERATION_CAPABILITY_STALE' ? 'CAPABILITY_STALE' : 'UNAVAILABLE')
  return status === 200 ? body : fail('RESPONSE')
}

export function createPriceBoundHttp(options: PriceBoundHttpOptions): PriceBoundHttp {
  const { readConnection, allowLoopback = false, readHttpQuery = sendOnce, now = Date.now } = options
  if (typeof readConnection !== 'function' || typeof now !== 'function') fail('OPTIONS')
  const accountDigest = sha(options.expectedAccountDigest)
  const timeoutMs = integer(options.timeoutMs ?? 30_000, 1, MAX_WINDOW_MS)

  async function exchange(request: PriceBoundRequest, signal: AbortSignal): Promise<PriceBoundObservation> {
    // Gives the checked origin, and throws if the connection no longer belongs to the expected
    // account and app. Some calls below use it for that check alone.
    function originOf(connection: ModelConnection): string {
      if (!isOwnConnection(connection, request.appId, accountDigest)) fail('ACCOUNT_CHANGED')
      return checkOrigin(connection.baseUrl, allowLoopback)
    }
    const send = (current: ModelConnection) =>
      exchangeJson({
        url: originOf(current) + PATH,
        method: 'POST',
        accessToken: current.accessToken,
        body: canonical(request),
        maxBytes: MAX_REPLY_BYTES,
        signal,
        refuseReply: () => fail('RESPONSE'),
      })

    const connection = await guard(signal, readConnection)
    originOf(connection)
    // The two clock readings enclose the whole query, so the true moment of the answer lies
    // between them.
    const startedAt = now()
    const reply = await readHttpQuery(connection, PATH, 'POST', send, signal)
    const receivedAt = now()
    // If the account changed while the request was under way, the reply is dropped before its
    // content is interpreted.
    originOf(await guard(signal, readConnection))
    return priceObservation.clean(
      { request, response: successOf(reply), timing: { startedAt, receivedAt, serverDate: reply.date } },
      now(),
    )
  }

  const observe: PriceBoundHttp['observe'] = async (value, signal) => {
    // Cleaning happens outside the catch below, so a malformed request keeps its own error and is
    // never sent.
    const request = cleanRequest(value)
    return withTimeLimit(timeoutMs, signal, (bounded) =>
      exchange(request, bounded).catch((failure: unknown) => {
        // Codes with this prefix already say what went wrong and pass unchanged. Other failures
        // become ABORTED if the bounded signal has fired, otherwise UNCONFIRMED, since the request
        // may have reached the service.
        if (errorCode(failure)?.startsWith('GENERATION_PRICE_BOUND_')) throw failure
        return fail(bounded.aborted ? 'ABORTED' : 'UNCONFIRMED')
      }),
    )
  }

  return Object.freeze<PriceBoundHttp>({
    observe,
    read: async (request, signal) => (await observe(request, signal)).response,
  })
}

/*
 * Answers a POST with the highest price that a request for a profile can reach, stated for a
 * limited time. The handler checks the body, finds the profile and prices it, then ties the amount
 * to the request and the account through digests.
 */
import {
  cleanRequest,
  COVERAGE,
  digest,
  ERROR_CODES,
  errorReply,
  MAX_REQUEST_BYTES,
  MAX_WINDOW_MS,
  PATH,
  type PriceBoundResponse,
} from '#shared/models/protocols/run-v2/price-bound.ts'
import { HTTP } from '#shared/models/protocols/run-v2/error-replies.ts'
import type { Account } from '../accounts/accounts.ts'
import { amountText } from '../accounts/billing.ts'
import { assertKnownApp, type Sessions } from '../accounts/sessions.ts'
import { json, type Route, type ServiceRequest } from '../http/route.ts'
import { sha256Hex } from '../ids.ts'
import { isoTime, pricingRevision } from './pricing.ts'
import { checked, type RefusalForm, refusingAs, strictBody } from './refusals.ts'
import { findProfile, highestPrice } from './run-plan.ts'

/**
 * The reply is chosen by HTTP status, so codes that share a status look the same to the client.
 */
const refusalForm: RefusalForm = ({ code }) => json(errorReply(HTTP[code] as keyof typeof ERROR_CODES), HTTP[code])

export function priceBoundRoutes({
  sessions,
  now,
}: {
  readonly sessions: Sessions
  readonly now: () => number
}): Route[] {
  function priceBound(incoming: ServiceRequest, account: Account) {
    const request = checked(() => cleanRequest(strictBody(incoming, MAX_REQUEST_BYTES)))
    assertKnownApp(request.appId)
    const offer = findProfile(request)
    const limit = amountText(highestPrice(offer))
    // Clients hold `observedAt` against the Date header, so both come from one reading of the clock.
    const time = now()
    // The protocol stands at the top of the reply and is left out of the binding, but the request
    // digest still covers it.
    const { protocol, ...named } = request
    const requestDigest = digest('request', request)
    const binding = { ...named, accountDigest: sha256Hex(account.id) }
    const bound = {
      currency: 'points',
      coverage: COVERAGE,
      chargeMode: 'wallet',
      publicChargeLimitPoints: limit,
      userChargeLimitPoints: limit,
      pricingRevision: pricingRevision(offer.spec),
      observedAt: isoTime(time),
      expiresAt: isoTime(time + MAX_WINDOW_MS),
    } as const
    // Taken before boundDigest joins the object, so a recomputation has to leave that field out.
    const boundDigest = digest('bound', { requestDigest, binding, bound })
    const reply: PriceBoundResponse = { ok: true, protocol, requestDigest, binding, bound: { ...bound, boundDigest } }
    // The header holds whole seconds: for a time of 1500 ms, observedAt ends in 01.500Z and the
    // header says 00:00:01.
    return json(reply, 200, { date: new Date(time).toUTCString() })
  }

  return [{ method: 'POST', path: PATH, answer: refusingAs(refusalForm, sessions.signedIn(priceBound)) }]
}

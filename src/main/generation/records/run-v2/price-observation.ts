/*
 * Validates a price bound together with its request and works out when it stops holding. If timing
 * was recorded, the bound's duration is applied to the local send time and its observation time is
 * checked against the reply's date. Otherwise the service's own times are used.
 */
import { clone, exact, integer, utc } from '#shared/models/protocols/run-v2/core.ts'
import {
  cleanResponse,
  fail,
  MAX_WINDOW_MS,
  type PriceBoundRequest,
  type PriceBoundResponse,
} from '#shared/models/protocols/run-v2/price-bound.ts'

// A price bound with the timing of its exchange. The local clock and the service's are never compared.

const DATE_HEADER_STEP_MS = 1000

interface Timing {
  readonly startedAt: number
  readonly receivedAt: number
  readonly serverDate: string
}

export interface PriceBoundObservation {
  readonly request: PriceBoundRequest
  readonly response: PriceBoundResponse
  readonly timing?: Timing
}

/** The bound's own window, counted from the moment the request was sent. */
function localDeadline({ bound }: PriceBoundResponse, { startedAt }: Timing): number {
  // Sent at 1,000 with a 60,000 ms window, the bound holds until 61,000, whenever the reply
  // arrived.
  return startedAt + utc(bound.expiresAt) - utc(bound.observedAt)
}

export function clean(value: unknown, now?: number): PriceBoundObservation {
  const observation = exact(clone(value), ['request', 'response'], ['timing']) as PriceBoundObservation
  const { request, response, timing } = observation
  const observedAt = utc(response?.bound?.observedAt)
  if (timing === undefined) {
    cleanResponse(response, request, now ?? observedAt)
    return observation
  }

  const { startedAt, receivedAt, serverDate } = exact(timing, ['startedAt', 'receivedAt', 'serverDate'])
  const elapsed = integer(integer(receivedAt) - integer(startedAt), 0, MAX_WINDOW_MS)
  const serverTime = typeof serverDate === 'string' ? Date.parse(serverDate) : Number.NaN
  if (!Number.isFinite(serverTime) || new Date(serverTime).toUTCString() !== serverDate) fail('OBSERVATION')
  cleanResponse(response, request, observedAt)
  // A date header has whole seconds, hence the extra step. With 10,000 ms elapsed, an observation
  // may precede the header by up to 10,000 ms or follow it by up to 999.
  if (observedAt < serverTime - elapsed || observedAt >= serverTime + DATE_HEADER_STEP_MS) fail('OBSERVATION')
  // Without a given time, the bound is judged as of its receipt.
  const time = integer(now ?? timing.receivedAt)
  return time >= timing.receivedAt && time < localDeadline(response, timing) ? observation : fail('EXPIRED')
}

/** The local time at which the observation stops holding. */
export function expiresAt(value: unknown): number {
  const { response, timing } = clean(value)
  return timing ? localDeadline(response, timing) : utc(response.bound.expiresAt)
}

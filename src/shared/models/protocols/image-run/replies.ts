/*
 * Validates what the image-run service answers to a quote, create or stop request, and defines the
 * types of the accepted answers. A quote or acknowledgement is compared with the prepared request,
 * which is rebuilt first through assertPrepared. An acknowledgement can then be cut down to a
 * handle, the three values that name a task in later calls.
 */
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { canonical } from '#shared/kit/plain-json.ts'
import { assertOfRequest, checkQuoteDigest, checkStop, type ExpectedStop, quotedTerms } from '../run-checks.ts'
import type { StopAcknowledgement } from '../run-v2/replies.ts'
import { type RunState, STATES } from '../value-rules.ts'
import { fail, type ImageCore, type ImageRunProtocol } from './core.ts'
import { assertPrepared, type PreparedImageRun } from './request.ts'

export const ACK_KEYS = Object.freeze([
  'ok',
  'protocol',
  'clientRunId',
  'taskId',
  'requestDigest',
  'state',
  'createdAt',
] as const)
export const QUOTED_BILLING_KEYS = ['currency', 'publicSalePoints', 'userChargePoints', 'chargeMode'] as const

const QUOTE_KEYS = [
  ...QUOTED_BILLING_KEYS,
  'id',
  'expiresAt',
  'pricingRevision',
  'quoteDigest',
  'billingMode',
  'quoteKind',
  'maxCreateRequests',
  'maxPollRequests',
] as const

export interface ImageQuoteTerms {
  readonly id: string
  readonly expiresAt: string
  readonly pricingRevision: string
  readonly quoteDigest: string
  readonly currency: 'points'
  readonly billingMode: 'fixed'
  readonly quoteKind: 'exact'
  readonly publicSalePoints: string
  readonly userChargePoints: string
  readonly chargeMode: 'wallet' | 'exempt'
  readonly maxCreateRequests: 1
  readonly maxPollRequests: number
}

export interface ImageRunQuote {
  readonly ok: true
  readonly protocol: ImageRunProtocol
  readonly clientRunId: string
  readonly requestDigest: string
  readonly quote: ImageQuoteTerms
}

export interface ImageRunHandle {
  readonly protocol: ImageRunProtocol
  readonly taskId: string
  readonly clientRunId: string
}

export interface ImageRunAck extends ImageRunHandle {
  readonly ok: true
  readonly requestDigest: string
  readonly state: RunState
  readonly createdAt: string
}

export interface ImageRunStopAck extends Omit<StopAcknowledgement, 'protocol'> {
  readonly protocol: ImageRunProtocol
}

/**
 * The poll allowance must equal the one in the selected capability; a smaller number is refused as
 * well.
 */
function isFixedPrice(terms: UnknownRecord, { selection }: PreparedImageRun): boolean {
  return (
    terms.currency === 'points' &&
    terms.billingMode === 'fixed' &&
    terms.quoteKind === 'exact' &&
    isOneOf(terms.chargeMode, ['wallet', 'exempt']) &&
    terms.maxCreateRequests === 1 &&
    terms.maxPollRequests === selection.capability.limits.maxPollRequests
  )
}

export function cleanQuote(core: ImageCore, value: unknown, request: PreparedImageRun, now: number): ImageRunQuote {
  // From here on the rebuilt request is used, not the one passed in, so its digest is known to
  // match its body.
  const prepared = assertPrepared(core, request)
  const reply = core.clone(value)
  core.integer(now)
  const terms = core.exact(quotedTerms(core, reply, prepared), QUOTE_KEYS)
  core.id(terms.id)
  core.id(terms.pricingRevision)
  core.sha(terms.quoteDigest)
  // The expiry must lie strictly after now, so a quote that expires at this very millisecond is
  // refused.
  if (core.utc(terms.expiresAt) <= now || !isFixedPrice(terms, prepared)) fail('QUOTE')
  core.points(terms.publicSalePoints)
  // An exempt user may be charged nothing, whatever the budget says. For a wallet with a budget of
  // 50, a charge of 50 passes and 51 fails; for an exempt user even 1 fails.
  const mostAllowed = terms.chargeMode === 'exempt' ? 0n : core.points(prepared.body.budget.maxUserChargePoints)
  if (core.points(terms.userChargePoints) > mostAllowed) fail('QUOTE')
  // Comes last and binds the terms to this request, because the digest also covers the request's
  // own digest.
  checkQuoteDigest(core, terms, prepared)
  return reply as ImageRunQuote
}

export function assertConfirmedQuote(
  core: ImageCore,
  current: unknown,
  approved: unknown,
  prepared: PreparedImageRun,
  now: number,
): ImageRunQuote {
  // Both quotes are checked against the same now, so an approved quote that has expired fails with
  // QUOTE and not with CONFIRMATION_CHANGED.
  const quote = cleanQuote(core, current, prepared, now)
  // The whole answers are compared, not just the price: a new quote id at the same price needs a
  // new confirmation.
  return canonical(quote) === canonical(cleanQuote(core, approved, prepared, now))
    ? quote
    : fail('CONFIRMATION_CHANGED')
}

/** The acknowledgement's fields, alone or inside a status. */
export function ackFields(core: ImageCore, record: UnknownRecord, prepared: PreparedImageRun): void {
  // Does not check the set of keys, because a status passes a record here that holds more than an
  // acknowledgement. Each caller runs exact first.
  assertOfRequest(core, record, prepared)
  if (!isOneOf(record.state, STATES)) fail('IDENTITY')
  core.id(record.taskId)
  core.utc(record.createdAt)
}

export function cleanAck(core: ImageCore, value: unknown, request: PreparedImageRun): ImageRunAck {
  const prepared = assertPrepared(core, request)
  const reply = core.exact(core.clone(value), ACK_KEYS)
  ackFields(core, reply, prepared)
  return reply as ImageRunAck
}

export function cleanHandle(core: ImageCore, value: unknown): ImageRunHandle {
  const handle = core.exact(core.clone(value), ['protocol', 'taskId', 'clientRunId'])
  if (handle.protocol !== core.PROTOCOL) fail('IDENTITY')
  core.id(handle.taskId)
  core.id(handle.clientRunId)
  return handle as ImageRunHandle
}

export function taskHandle(core: ImageCore, { protocol, taskId, clientRunId }: ImageRunAck): ImageRunHandle {
  // Picks the three members by hand, since cleanHandle names just these keys and an
  // acknowledgement has more.
  return cleanHandle(core, { protocol, taskId, clientRunId })
}

export function cleanStop(core: ImageCore, value: unknown, expected: ExpectedStop): ImageRunStopAck {
  const reply = core.clone(value)
  // With this reason an unknown stop state fails like every other mismatch in the stop answer, not
  // with the default CONTRACT.
  checkStop(core, reply, expected, 'STOP')
  return reply as ImageRunStopAck
}

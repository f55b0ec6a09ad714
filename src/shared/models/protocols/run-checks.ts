/*
 * Holds the checks that several run protocols share; each caller passes its core, which supplies
 * the value rules, the protocol name and the way to fail. Quotes and stop answers are checked
 * alone against what was asked. A status is checked in two steps: checkProgress compares its parts
 * with each other and with the quote, and checkAdvance compares it with the status read before.
 * Nothing is stored here, so the caller has to keep the previous status.
 */
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { canonical } from '#shared/kit/plain-json.ts'
import {
  BILLING_MODES,
  type GenerationRunStatus,
  QUOTED_BILLING_KEYS,
  type QuoteTerms,
  type RunBilling,
  type RunRequests,
  STOP_STATES,
} from './run-v2/replies.ts'
import { type createValueRules, type RunState, terminal } from './value-rules.ts'

// The rules for quotes, stops and statuses that the run protocols have in common. Each fails with its own codes.

/** What a status says beyond its acknowledgement. */
export const PROGRESS_KEYS = [
  'revision',
  'stopRequested',
  'completedAt',
  'requests',
  'billing',
  'resultReady',
  'resultDigest',
  'resultExpiresAt',
  'statusExpiresAt',
] as const

const QUOTE_KEYS = [
  ...QUOTED_BILLING_KEYS,
  'id',
  'expiresAt',
  'pricingRevision',
  'quoteDigest',
  'billingMode',
  'exactPublicSalePoints',
  'exactUserChargePoints',
  'maxCreateRequests',
  'maxPollRequests',
]
const STOP_KEYS = ['ok', 'protocol', 'clientRunId', 'clientCancelId', 'taskId', 'creationFenced', 'stopState'] as const
const REQUEST_KEYS = ['createLimit', 'createClaims', 'createResponses', 'createUncertain', 'pollLimit', 'pollClaims']
const BILLING_KEYS = [
  ...QUOTED_BILLING_KEYS,
  'maxUserChargePoints',
  'reservedPoints',
  'chargedPoints',
  'releasedPoints',
  'heldPoints',
  'state',
]
/**
 * What may not change once a run has ended. Billing is left out because it can still be settled
 * after a review.
 */
const FINAL_KEYS = ['state', 'completedAt', 'resultDigest', 'resultExpiresAt', 'statusExpiresAt'] as const

export const BILLING_STATES = ['reserved', 'review_required', 'captured', 'released'] as const

export type RunProgressRecord = Pick<
  GenerationRunStatus,
  (typeof PROGRESS_KEYS)[number] | 'state' | 'createdAt' | 'observedAt'
>

/**
 * Without a task id, or with null, the caller does not know the task yet, and checkStop accepts
 * whichever one the answer names.
 */
export interface ExpectedStop {
  readonly clientRunId: string
  readonly clientCancelId: string
  readonly taskId?: string | null
}

/**
 * The few members of a prepared request that these checks read, so that the prepared types of
 * different protocols fit.
 */
interface Budgeted {
  readonly requestDigest: string
  readonly body: { readonly clientRunId: string; readonly budget: { readonly maxUserChargePoints: string } }
}

export interface QuoteExpectation {
  readonly quoteKinds: readonly QuoteTerms['quoteKind'][]
  readonly maxPollRequests: number
  readonly now: number
}

export interface ProtocolCore extends Omit<ReturnType<typeof createValueRules<'quote'>>, 'parse'> {
  readonly PROTOCOL: string
  readonly fail: (reason: string) => never
}

interface StateRule {
  readonly requests: (requests: RunRequests) => boolean
  /**
   * The order matters: the image status check accepts just the first entry, while checkProgress
   * accepts each of them.
   */
  readonly billing: readonly RunBilling['state'][]
}

/**
 * The create request got its response and no doubt about it remains.
 */
const isAnswered = ({ createResponses, createUncertain }: RunRequests) => createResponses === 1 && createUncertain === 0

/** For counts that `checkRequests` has accepted: a response implies a claim, and a poll a response. */
export const STATE_RULES: Readonly<Record<RunState, StateRule>> = {
  queued: { requests: ({ createClaims }) => createClaims === 0, billing: ['reserved'] },
  dispatching: {
    // The create request is claimed but its outcome may still be open, so the response and
    // uncertain counts are left free.
    requests: ({ createClaims, pollClaims }) => createClaims === 1 && pollClaims === 0,
    billing: ['reserved'],
  },
  running: { requests: isAnswered, billing: ['reserved'] },
  delivering: { requests: isAnswered, billing: ['reserved'] },
  review_required: {
    // A review needs a reason: either a response came or the outcome of the create request is
    // uncertain.
    requests: ({ createResponses, createUncertain }) => createResponses === 1 || createUncertain === 1,
    billing: ['review_required'],
  },
  succeeded: { requests: isAnswered, billing: ['captured', 'review_required'] },
  failed: { requests: ({ createUncertain }) => createUncertain === 0, billing: ['released'] },
  canceled: {
    // A claim alone does not prevent a cancel, but a response or an uncertain outcome does. A
    // failed run, in contrast, may have had a response.
    requests: ({ createResponses, createUncertain }) => createResponses === 0 && createUncertain === 0,
    billing: ['released'],
  },
}

/**
 * Compares the request digest as well as the run id, so an answer for the same id with another
 * body is refused.
 */
export function assertOfRequest(core: ProtocolCore, reply: UnknownRecord, { body, requestDigest }: Budgeted): void {
  const isOwn = reply.clientRunId === body.clientRunId && reply.requestDigest === requestDigest
  if (reply.ok !== true || reply.protocol !== core.PROTOCOL || !isOwn) core.fail('IDENTITY')
}

/** The terms of a quote answer that belongs to the request. They are not checked yet. */
export function quotedTerms(core: ProtocolCore, value: unknown, prepared: Budgeted): unknown {
  const reply = core.exact(value, ['ok', 'protocol', 'clientRunId', 'requestDigest', 'quote'])
  assertOfRequest(core, reply, prepared)
  return reply.quote
}

/**
 * Takes the digest out of the terms and recomputes it over the rest together with the request's
 * digest. The same terms quoted for another request therefore give another digest.
 */
export function checkQuoteDigest(
  core: ProtocolCore,
  { quoteDigest, ...quote }: { readonly quoteDigest: unknown },
  { requestDigest }: Budgeted,
): void {
  if (quoteDigest !== core.digest('quote', { requestDigest, quote })) core.fail('DIGEST')
}

/**
 * With a public limit of 40, a wallet user's limit must be 40 too, and an exempt user's must be 0.
 * A budget of 50 allows that wallet quote and a budget of 30 refuses it. An exact quote repeats
 * both limits as its exact amounts; for another kind, both exact amounts must be null.
 */
function amountsAgree({ points }: ProtocolCore, terms: QuoteTerms, { body }: Budgeted): boolean {
  const publicLimit = points(terms.publicChargeLimitPoints)
  const userLimit = points(terms.userChargeLimitPoints)
  if (userLimit > points(body.budget.maxUserChargePoints)) return false
  if (userLimit !== (terms.chargeMode === 'wallet' ? publicLimit : 0n)) return false
  return terms.quoteKind === 'exact'
    ? points(terms.exactPublicSalePoints) === publicLimit && points(terms.exactUserChargePoints) === userLimit
    : terms.exactPublicSalePoints === null && terms.exactUserChargePoints === null
}

/**
 * Checks the form of the single terms first, then the limits and amounts, and the digest last.
 * Which kinds of quote are allowed, and the number of polls, come from the caller, because they
 * differ by protocol.
 */
export function checkQuote(core: ProtocolCore, reply: unknown, prepared: Budgeted, expected: QuoteExpectation): void {
  const terms = core.exact(quotedTerms(core, reply, prepared), QUOTE_KEYS) as unknown as QuoteTerms
  core.id(terms.id)
  core.id(terms.pricingRevision)
  core.sha(terms.quoteDigest)
  core.oneOf(terms.billingMode, BILLING_MODES)
  core.oneOf(terms.chargeMode, ['wallet', 'exempt'])
  core.oneOf(terms.quoteKind, expected.quoteKinds)
  const hasLimits = terms.maxCreateRequests === 1 && terms.maxPollRequests === expected.maxPollRequests
  // The expiry must be later than now; a quote that expires exactly now is refused.
  const isValid = core.utc(terms.expiresAt) > core.integer(expected.now) && terms.currency === 'points' && hasLimits
  if (!isValid || !amountsAgree(core, terms, prepared)) core.fail('QUOTE')
  checkQuoteDigest(core, terms, prepared)
}

/** `unknownState` is the reason with which the protocol refuses a stop state that it does not know. */
export function checkStop(core: ProtocolCore, value: unknown, expected: ExpectedStop, unknownState = 'CONTRACT'): void {
  const reply = core.exact(value, STOP_KEYS)
  // The expected ids are validated too, so a caller that passes a malformed id fails here instead
  // of matching a malformed answer.
  const [clientRunId, clientCancelId] = [core.id(expected.clientRunId), core.id(expected.clientCancelId)]
  const isOwn = reply.clientRunId === clientRunId && reply.clientCancelId === clientCancelId
  // An answer that does not confirm creationFenced is refused even when all its ids match.
  if (reply.ok !== true || reply.protocol !== core.PROTOCOL || !isOwn || reply.creationFenced !== true)
    core.fail('STOP')
  if (!isOneOf(reply.stopState, STOP_STATES)) core.fail(unknownState)
  const taskId = reply.taskId === null ? null : core.id(reply.taskId)
  // A task id must be null for no_task and present for the other known states, while unknown
  // allows both. For example, no_task with a task id compares true with false and fails.
  const fitsState = reply.stopState === 'unknown' || (reply.stopState === 'no_task') === (taskId === null)
  // Without an expected task, the answer's id is compared with itself and passes. With one, a null
  // in the answer fails, so no_task is refused for a task that is already known.
  if (!fitsState || taskId !== (expected.taskId ?? taskId)) core.fail('STOP')
}

/** `wrongLimit` is the protocol's reason for limits that differ from the quote's. */
export function checkRequests(
  core: ProtocolCore,
  requests: RunRequests,
  maxPollRequests: number,
  wrongLimit: string,
): void {
  core.exact(requests, REQUEST_KEYS)
  // The limits must repeat the quote's exactly, and they are checked before pollLimit serves as a
  // bound below.
  if (requests.createLimit !== 1 || requests.pollLimit !== maxPollRequests) core.fail(wrongLimit)
  // The claim count becomes the upper bound of the next two: with 0 claims both must be 0. With 1
  // claim, a response and an uncertain outcome may both be 1 here; the state rules then decide
  // whether that fits.
  const claims = core.integer(requests.createClaims, 0, 1)
  core.integer(requests.createResponses, 0, claims)
  core.integer(requests.createUncertain, 0, claims)
  core.integer(requests.pollClaims, 0, requests.pollLimit)
}

function billingAgrees(
  { exact, oneOf, points }: ProtocolCore,
  billing: RunBilling,
  terms: QuoteTerms,
  { body }: Budgeted,
): boolean {
  exact(billing, BILLING_KEYS)
  const state = oneOf(billing.state, BILLING_STATES)
  const reserved = points(billing.reservedPoints)
  const released = points(billing.releasedPoints)
  const held = points(billing.heldPoints)
  // The reservation must equal the user's quoted limit, so the sums below are measured against
  // what was approved.
  const isAsApproved =
    QUOTED_BILLING_KEYS.every((key) => billing[key] === terms[key]) &&
    billing.maxUserChargePoints === body.budget.maxUserChargePoints &&
    reserved === points(terms.userChargeLimitPoints)
  if (!isAsApproved) return false
  // Nothing was charged and everything went back: of 40 reserved, 40 are released and none are
  // held.
  if (state === 'released') return billing.chargedPoints === '0' && released === reserved && held === 0n
  // While reserved or under review, the charge is still null and not zero, and the whole
  // reservation is held.
  if (state !== 'captured') return billing.chargedPoints === null && released === 0n && held === reserved
  const charged = points(billing.chargedPoints)
  const isQuotedCharge = terms.quoteKind !== 'exact' || charged === points(terms.exactUserChargePoints)
  // A capture splits the reservation with nothing left over: of 40 reserved, 30 charged leaves 10
  // released. An exact quote also fixes the charge, and since that equals the user's limit,
  // nothing is released then.
  return charged + released === reserved && held === 0n && isQuotedCharge
}

function resultAgrees({ utc }: ProtocolCore, status: RunProgressRecord): boolean {
  const { state, resultDigest, resultReady } = status
  if (state !== 'succeeded') return resultDigest === null && !resultReady
  // The comparison of times is evaluated before the equality, so resultReady must be true before
  // the expiry and false from that moment on, judged by the status's own observedAt and not by the
  // local clock.
  return matches(resultDigest, HEX64_PATTERN) && resultReady === utc(status.observedAt) < utc(status.resultExpiresAt)
}

/** The counts, billing and result of a status whose identity and times have passed. */
export function checkProgress(
  core: ProtocolCore,
  status: RunProgressRecord,
  terms: QuoteTerms,
  prepared: Budgeted,
): void {
  const { fail } = core
  const { state, requests, billing } = status
  // An open run may show no trace of a result. This is checked first, so such a status fails with
  // STATUS before its counts or billing are looked at.
  if (!terminal(state) && (status.resultExpiresAt !== null || !resultAgrees(core, status))) fail('STATUS')
  checkRequests(core, requests, terms.maxPollRequests, 'REQUESTS')
  // Stricter than the bounds in checkRequests: a poll needs a response whose outcome is no longer
  // uncertain.
  if (requests.pollClaims > 0 && !isAnswered(requests)) fail('REQUESTS')
  if (!billingAgrees(core, billing, terms, prepared)) fail('BILLING')
  if (!resultAgrees(core, status) || !STATE_RULES[state].billing.includes(billing.state)) fail('STATUS')
  // Follows checkRequests because the state rules describe only counts that have passed it.
  if (!STATE_RULES[state].requests(requests)) fail('REQUESTS')
}

function movesBack(previous: RunProgressRecord, next: RunProgressRecord): boolean {
  // The uncertain count is not in this list because it may fall from 1 to 0 once the outcome is
  // known. It is checked apart: after running, delivering or succeeded it must be 0.
  const counts = ['createClaims', 'createResponses', 'pollClaims'] as const
  return (
    next.revision < previous.revision ||
    next.createdAt !== previous.createdAt ||
    (previous.stopRequested && !next.stopRequested) ||
    counts.some((count) => next.requests[count] < previous.requests[count]) ||
    (['running', 'delivering', 'succeeded'].includes(previous.state) && next.requests.createUncertain !== 0)
  )
}

/** A read may cross the result's expiry without a new revision. */
const ofRevision = ({ observedAt: _observedAt, resultReady: _resultReady, ...rest }: RunProgressRecord) =>
  canonical(rest)

/**
 * Call it with two statuses that have each been checked, in the order in which they were read. It
 * assumes that both belong to the same run, since no ids are compared here.
 */
export function checkAdvance({ fail }: ProtocolCore, previous: RunProgressRecord, next: RunProgressRecord): void {
  if (movesBack(previous, next)) fail('STATUS_REGRESSION')
  if (terminal(previous.state)) {
    if (FINAL_KEYS.some((key) => next[key] !== previous[key])) fail('TERMINAL_CHANGED')
    // Billing under review may still move to its outcome after the run has ended; in the other
    // billing states it must stay the same in every member.
    const isSettled = previous.billing.state !== 'review_required'
    if (isSettled && canonical(previous.billing) !== canonical(next.billing)) fail('BILLING_CHANGED')
  }
  // An unchanged revision promises unchanged content, apart from the two members that depend on
  // the time of reading. A higher revision may bring changes within the rules above.
  if (next.revision === previous.revision && ofRevision(previous) !== ofRevision(next)) fail('STATUS_REVISION')
}

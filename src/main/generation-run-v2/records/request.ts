/*
 * Turns a raw body and its selection context into one prepared request, then holds what the
 * service answers about that run against it. prepareRequest derives the JSON text and the digests;
 * cleanQuote and cleanAck first pass the request through assertPrepared, which rebuilds those
 * derived values unless the object is already in the shared checkedRequests set. Quote and task
 * replies are cloned, held to a fixed key list and compared with the request's run id and digest.
 * Stop replies carry no request digest, so they are compared with the ids that the caller expects.
 */
import {
  cleanCapability,
  type GenerationRunCapability,
  inputProfile,
  outputKind,
  type RunInputProfile,
} from '../../../shared/generation/run-v2/capability.ts'
import {
  canonical,
  clone,
  digest,
  exact,
  fail,
  id,
  integer,
  oneOf,
  points,
  PROTOCOL,
  sha,
  STATES,
  utc,
} from '../../../shared/generation/run-v2/core.ts'
import {
  BILLING_MODES,
  type GenerationRunQuote,
  type GenerationTaskHandle,
  quoteDigest,
  type QuoteTerms,
  STOP_STATES,
  type StopAcknowledgement,
  type TaskAcknowledgement,
} from '../../../shared/generation/run-v2/replies.ts'
import { input, match, type RequestBody } from '../../../shared/generation/run-v2/request-body.ts'
import type { UnknownRecord } from '../../../shared/values.ts'

// The prepared request of a run, and the checks of what the service says about it: quote, task and stop.

const NAMING_KEYS = ['appId', 'modelId', 'specId', 'profileId', 'selection'] as const
const PREPARED_KEYS = ['body', 'bodyJson', 'requestDigest', 'resultProfileDigest', 'selection'] as const
const HANDLE_KEYS = ['protocol', 'taskId', 'clientRunId', 'outputKind'] as const
const STOP_KEYS = ['ok', 'protocol', 'clientRunId', 'clientCancelId', 'taskId', 'creationFenced', 'stopState'] as const
const QUOTE_KEYS = [
  'id',
  'expiresAt',
  'quoteDigest',
  'pricingRevision',
  'billingMode',
  'currency',
  'quoteKind',
  'chargeMode',
  'publicChargeLimitPoints',
  'userChargeLimitPoints',
  'exactPublicSalePoints',
  'exactUserChargePoints',
  'maxCreateRequests',
  'maxPollRequests',
] as const

/**
 * The status check spreads this list into its own keys and runs ackFields on the result, so a key
 * added here changes the form of statuses too.
 */
export const ACK_KEYS = Object.freeze(['ok', ...HANDLE_KEYS, 'requestDigest', 'state', 'createdAt'] as const)

export interface SelectionContext extends Pick<RequestBody, (typeof NAMING_KEYS)[number]> {
  readonly capability: GenerationRunCapability
}

export interface PreparedRequest {
  readonly body: RequestBody
  /** The very bytes of the quote and of the create. */
  readonly bodyJson: string
  /**
   * Derived from body, as bodyJson is; assertPrepared recomputes both, and resultProfileDigest
   * with them, so none of the three can be edited alone.
   */
  readonly requestDigest: string
  readonly resultProfileDigest: string
  readonly selection: SelectionContext
}

export interface ExpectedStop {
  readonly clientRunId: string
  readonly clientCancelId: string
  /**
   * When left out, cleanStop takes the reply's own task id, null included, as long as it fits the
   * stop state.
   */
  readonly taskId?: string
}

/** Every record of a run rechecks its request; one that is frozen and has passed cannot fail later. */
const checkedRequests = new WeakSet<object>()

export const sameJson = (a: unknown, b: unknown): boolean => canonical(a) === canonical(b)

export const profileOf = ({ selection, body }: PreparedRequest): RunInputProfile =>
  inputProfile(selection.capability, body)

/**
 * Covers the result rules and limits alone; a change elsewhere in the profile leaves this digest
 * as it is.
 */
export function resultProfileDigest(profile: Pick<RunInputProfile, 'resultProfile' | 'resultLimits'>): string {
  return digest('profile', { rules: profile.resultProfile, limits: profile.resultLimits })
}

export function prepareRequest(rawBody: unknown, context: unknown): PreparedRequest {
  const selection = exact(clone(context), [...NAMING_KEYS, 'capability'])
  const capability = cleanCapability(selection.capability)
  const body = input(rawBody)
  // Body and context both carry these fields. They have to agree, or the capability checked here
  // would belong to another choice than the one the body sends.
  if (!NAMING_KEYS.every((key) => sameJson(body[key], selection[key]))) fail('IDENTITY')
  const profile = inputProfile(capability, body)
  if (!profile.fundingContexts.includes(body.fundingContext.protocol)) fail('CAPABILITY')
  match(body, profile, profile.capabilityRevision)
  const prepared = clone({
    body,
    bodyJson: canonical(body),
    requestDigest: digest('request', body),
    resultProfileDigest: resultProfileDigest(profile),
    selection: selection as SelectionContext,
  })
  // The clone is registered and not the inputs, because the set works by object identity and the
  // clone is what callers hold.
  checkedRequests.add(prepared)
  return prepared
}

export function assertPrepared(value: unknown): PreparedRequest {
  const stored = exact(clone(value), PREPARED_KEYS)
  // The lookup succeeds when clone hands back the very object registered before; an equal copy,
  // such as one parsed from stored JSON, takes the full rebuild below.
  if (!checkedRequests.has(stored)) {
    const rebuilt = prepareRequest(stored.body, stored.selection)
    const derivedKeys = ['bodyJson', 'requestDigest', 'resultProfileDigest'] as const
    if (derivedKeys.some((key) => stored[key] !== rebuilt[key])) fail('IDENTITY')
    checkedRequests.add(stored)
  }
  return stored as PreparedRequest
}

function assertOfRequest(reply: UnknownRecord, { body, requestDigest }: PreparedRequest): void {
  const isOwn = reply.clientRunId === body.clientRunId && reply.requestDigest === requestDigest
  if (reply.ok !== true || reply.protocol !== PROTOCOL || !isOwn) fail('IDENTITY')
}

/**
 * Compares amounts as bigints. With a public limit of 120 and a budget of 150, a wallet quote must
 * put the user limit at 120 and an exempt one at 0; with a budget of 100 the wallet quote fails.
 * An exact quote repeats both limits as its exact amounts, while an upper bound must leave both
 * exact amounts null.
 */
function amountsAgree(terms: QuoteTerms, { budget }: RequestBody): boolean {
  const publicLimit = points(terms.publicChargeLimitPoints)
  const userLimit = points(terms.userChargeLimitPoints)
  if (userLimit > points(budget.maxUserChargePoints)) return false
  if (userLimit !== (terms.chargeMode === 'wallet' ? publicLimit : 0n)) return false
  return terms.quoteKind === 'exact'
    ? points(terms.exactPublicSalePoints) === publicLimit && points(terms.exactUserChargePoints) === userLimit
    : terms.exactPublicSalePoints === null && terms.exactUserChargePoints === null
}

export function cleanQuote(value: unknown, request: PreparedRequest, now: number): GenerationRunQuote {
  const prepared = assertPrepared(request)
  const reply = exact(clone(value), ['ok', 'protocol', 'clientRunId', 'requestDigest', 'quote'])
  assertOfRequest(reply, prepared)
  const terms = exact(reply.quote, QUOTE_KEYS) as QuoteTerms
  id(terms.id)
  id(terms.pricingRevision)
  sha(terms.quoteDigest)
  oneOf(terms.billingMode, BILLING_MODES)
  oneOf(terms.chargeMode, ['wallet', 'exempt'])
  oneOf(terms.quoteKind, ['exact', 'upper_bound'])
  const { maxPollRequests } = profileOf(prepared).limits
  const hasLimits = terms.maxCreateRequests === 1 && terms.maxPollRequests === maxPollRequests
  // Expiry has to lie strictly after now: a quote that ends at this very millisecond is already
  // refused.
  if (utc(terms.expiresAt) <= integer(now) || terms.currency !== 'points' || !hasLimits) fail('QUOTE')
  if (!amountsAgree(terms, prepared.body)) fail('QUOTE')
  // The claimed digest cannot be part of its own input, so it is split off. Hashing the other
  // terms together with requestDigest ties them to this request.
  const { quoteDigest: claimed, ...digested } = terms
  return claimed === quoteDigest(prepared.requestDigest, digested) ? (reply as GenerationRunQuote) : fail('DIGEST')
}

/** A quote stays the terms of the task that it created, long after it has expired. */
export function cleanAcceptedQuote(value: GenerationRunQuote, prepared: PreparedRequest): GenerationRunQuote {
  // Passing one millisecond before the quote's own expiry as now satisfies the expiry check while
  // the others still run: an expiry of 10000 is compared with 9999.
  return cleanQuote(value, prepared, utc(value?.quote?.expiresAt) - 1)
}

/** The acknowledgement's fields inside a larger record. */
export function ackFields(
  record: Readonly<Record<(typeof ACK_KEYS)[number], unknown>>,
  prepared: PreparedRequest,
): void {
  assertOfRequest(record, prepared)
  if (record.outputKind !== outputKind(profileOf(prepared))) fail('IDENTITY')
  id(record.taskId)
  oneOf(record.state, STATES)
  utc(record.createdAt)
}

export function cleanAck(value: unknown, prepared: PreparedRequest): TaskAcknowledgement {
  const reply = exact(clone(value), ACK_KEYS)
  // ackFields takes its request as given and does not look for extra keys, so both checks are made
  // here first.
  ackFields(reply, assertPrepared(prepared))
  return reply as TaskAcknowledgement
}

export function cleanHandle(value: unknown): GenerationTaskHandle {
  const handle = exact(clone(value), HANDLE_KEYS)
  if (handle.protocol !== PROTOCOL) fail('IDENTITY')
  id(handle.taskId)
  id(handle.clientRunId)
  oneOf(handle.outputKind, ['image', 'audio', 'video', 'text'])
  return handle as GenerationTaskHandle
}

export function taskHandle(ack: TaskAcknowledgement): GenerationTaskHandle {
  // An acknowledgement has more fields than a handle, so the handle's keys are picked out before
  // cleanHandle holds the value to that list.
  return cleanHandle(Object.fromEntries(HANDLE_KEYS.map((key) => [key, ack[key]])))
}

export function cleanStop(value: unknown, expected: ExpectedStop): StopAcknowledgement {
  const reply = exact(clone(value), STOP_KEYS)
  const isOwn = reply.clientRunId === expected.clientRunId && reply.clientCancelId === expected.clientCancelId
  if (reply.ok !== true || reply.protocol !== PROTOCOL || !isOwn || reply.creationFenced !== true) fail('STOP')
  const stopState = oneOf(reply.stopState, STOP_STATES)
  const taskId = reply.taskId === null ? null : id(reply.taskId)
  // Outside 'unknown', a null task id and 'no_task' must come together. The next line adds the
  // expected id: if 't1' is expected, a null id fails even under 'unknown', and so does any
  // 'no_task' reply.
  const fitsState = stopState === 'unknown' || (stopState === 'no_task') === (taskId === null)
  return fitsState && taskId === (expected.taskId ?? taskId) ? (reply as StopAcknowledgement) : fail('STOP')
}

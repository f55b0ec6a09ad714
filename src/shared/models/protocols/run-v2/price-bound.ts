/*
 * Asks for and verifies a short-lived upper limit on the price of a run. requestFor builds the
 * request, and cleanResponse accepts an answer only if it repeats the digest and the fields of
 * that same request, states consistent limits, is current, and carries a digest over its own
 * content. cleanError accepts a refusal only in the exact form that errorReply gives for its
 * status. Faults found by this file's own fail carry the GENERATION_PRICE_BOUND_ prefix, while the
 * value rules taken from core.ts throw with theirs.
 */
import { sha256, utf8Length } from '#primitives'
import { codedError } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { RunInputProfile } from './capability.ts'
import { canonical, clone, exact, id, integer, oneOf, points, sha, utc } from './core.ts'
import type { RouteSelection } from './profile.ts'

// The most that any run of one profile can charge, as the service states it for a short time.

export const PROTOCOL = 'generation-run-price-bound-v1'
export const PATH = '/runtime/v2/generation-price-bounds'
export const MAX_REQUEST_BYTES = 4096
export const MAX_WINDOW_MS = 60_000
export const COVERAGE = 'qualified-profile-v1'

/**
 * 400 and 413 share one code, so the code alone does not tell which status came.
 */
export const ERROR_CODES = Object.freeze({
  400: 'GENERATION_PRICE_BOUND_INPUT_INVALID',
  401: 'AUTH_REQUIRED',
  403: 'ACCESS_DENIED',
  409: 'GENERATION_CAPABILITY_STALE',
  413: 'GENERATION_PRICE_BOUND_INPUT_INVALID',
  429: 'RATE_LIMITED',
  503: 'GENERATION_PRICE_BOUND_UNAVAILABLE',
})

const STANDALONE = 'standalone-generation-v1'
const ID_KEYS = ['appId', 'modelId', 'specId', 'profileId', 'capabilityRevision'] as const
/**
 * The fields that the service must repeat in its binding; cleanResponse compares them one by one.
 */
const BINDING_KEYS = [...ID_KEYS, 'selection', 'fundingContext'] as const
const BOUND_KEYS = [
  'currency',
  'coverage',
  'chargeMode',
  'publicChargeLimitPoints',
  'userChargeLimitPoints',
  'pricingRevision',
  'observedAt',
  'expiresAt',
  'boundDigest',
] as const

export interface PriceBoundRequest extends Readonly<Record<(typeof ID_KEYS)[number], string>> {
  readonly protocol: typeof PROTOCOL
  readonly selection: RouteSelection
  readonly fundingContext: { readonly protocol: typeof STANDALONE }
}

export interface PriceBound {
  readonly currency: 'points'
  readonly coverage: typeof COVERAGE
  readonly chargeMode: 'wallet' | 'exempt'
  readonly publicChargeLimitPoints: string
  readonly userChargeLimitPoints: string
  readonly pricingRevision: string
  readonly observedAt: string
  readonly expiresAt: string
  readonly boundDigest: string
}

export interface PriceBoundResponse {
  readonly ok: true
  readonly protocol: typeof PROTOCOL
  readonly requestDigest: string
  /** Its `accountDigest` is the service's own, never to be compared with the local one. */
  readonly binding: Omit<PriceBoundRequest, 'protocol'> & { readonly accountDigest: string }
  readonly bound: PriceBound
}

export function fail(reason: string): never {
  throw codedError(`GENERATION_PRICE_BOUND_${reason}`)
}

/**
 * The domain line keeps the two uses apart: one value hashed as 'request' and as 'bound' gives two
 * different digests.
 */
export const digest = (domain: 'request' | 'bound', value: unknown): string =>
  sha256(`${PROTOCOL}\n${domain}\n${canonical(value)}`)

export function cleanRequest(value: unknown): PriceBoundRequest {
  const request = exact(clone(value), ['protocol', ...BINDING_KEYS])
  if (request.protocol !== PROTOCOL) fail('INPUT_INVALID')
  for (const key of ID_KEYS) id(request[key])
  // With 'auto' a lineId is an extra key and fails; with 'user_select' it is required and must be
  // a valid id.
  if (oneOf(asRecord(request.selection).mode, ['auto', 'user_select']) === 'auto') exact(request.selection, ['mode'])
  else id(exact(request.selection, ['mode', 'lineId']).lineId)
  const isStandalone = exact(request.fundingContext, ['protocol']).protocol === STANDALONE
  // The size is taken in UTF-8 bytes of the canonical text, so a character outside ASCII counts
  // more than once. Exactly 4096 bytes still pass.
  if (!isStandalone || utf8Length(canonical(request)) > MAX_REQUEST_BYTES) fail('INPUT_INVALID')
  return request as PriceBoundRequest
}

export interface PriceBoundSubject {
  readonly binding: { readonly appId: string; readonly modelId: string }
  readonly profile: Pick<RunInputProfile, 'id' | 'specId' | 'capabilityRevision' | 'selection'>
}

/** Always asked for a run that is paid on its own, also when a model task will pay for it. */
export function requestFor({ binding: { appId, modelId }, profile }: PriceBoundSubject): PriceBoundRequest {
  const { id: profileId, specId, capabilityRevision, selection } = profile
  const fundingContext = { protocol: STANDALONE }
  // A request built here goes through the same checks as a foreign one, so a bad id throws before
  // there is anything to send.
  return cleanRequest({
    protocol: PROTOCOL,
    appId,
    modelId,
    specId,
    profileId,
    capabilityRevision,
    selection,
    fundingContext,
  })
}

function checkBound(bound: PriceBound, now: number): void {
  exact(bound, BOUND_KEYS)
  const isPriced = bound.currency === 'points' && bound.coverage === COVERAGE
  if (!isPriced || !matches(bound.pricingRevision, /^gpb1-[0-9a-f]{40}$/)) fail('RESPONSE')
  const chargeMode = oneOf(bound.chargeMode, ['wallet', 'exempt'])
  const publicLimit = points(bound.publicChargeLimitPoints)
  // A 'wallet' run has equal limits, such as 5 and 5 points; an 'exempt' run keeps the public
  // limit but must state 0 for the user.
  if (points(bound.userChargeLimitPoints) !== (chargeMode === 'wallet' ? publicLimit : 0n)) fail('CHARGE')
  const [from, until] = [utc(bound.observedAt), utc(bound.expiresAt)]
  // The bound holds from observedAt up to, but not including, expiresAt. With a window from 0 to
  // 60000 ms, a now of 59999 passes and 60000 does not; a window of 60001 ms is refused at
  // whatever time.
  if (from > now || until <= now || until - from > MAX_WINDOW_MS) fail('EXPIRED')
}

export function cleanResponse(value: unknown, sent: unknown, now: number): PriceBoundResponse {
  // What was sent is cleaned again, so the digest and the comparison below work on a request of
  // known shape.
  const request = cleanRequest(sent)
  integer(now)
  const reply = exact(clone(value), ['ok', 'protocol', 'requestDigest', 'binding', 'bound']) as PriceBoundResponse
  const { requestDigest, binding } = reply
  if (reply.ok !== true || reply.protocol !== PROTOCOL || requestDigest !== digest('request', request)) fail('RESPONSE')
  sha(exact(binding, [...BINDING_KEYS, 'accountDigest']).accountDigest)
  // Compared as canonical text because selection and fundingContext are objects, which === would
  // compare by reference.
  if (BINDING_KEYS.some((key) => canonical(binding[key]) !== canonical(request[key]))) fail('BINDING')
  checkBound(reply.bound, now)
  // The digest cannot cover itself, so it is taken out first. The rest is hashed with the request
  // digest and the binding, which ties these limits to this one request and account.
  const { boundDigest, ...bound } = reply.bound
  return boundDigest === digest('bound', { requestDigest, binding, bound }) ? reply : fail('DIGEST')
}

export function errorReply(status: keyof typeof ERROR_CODES) {
  // Only a rate limit and an unavailable service are worth another try; the other statuses would
  // meet the same refusal.
  const retryable = status === 429 || status === 503
  return Object.freeze({ ok: false, protocol: PROTOCOL, code: ERROR_CODES[status], retryable, retryAfterMs: null })
}

export function cleanError(value: unknown, httpStatus: number): ReturnType<typeof errorReply> {
  const expected = Object.hasOwn(ERROR_CODES, httpStatus)
    ? errorReply(httpStatus as keyof typeof ERROR_CODES)
    : fail('RESPONSE')
  // The whole reply must equal the expected one, so an extra key or a different retryable flag
  // fails. Returned is the frozen local object, not the service's.
  return canonical(clone(value)) === canonical(expected) ? expected : fail('RESPONSE')
}

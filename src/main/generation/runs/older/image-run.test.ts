/*
 * Exercises the image run contract and its result checks through imageCodec, without any network.
 * A chain of valid records is built once at module level: request, quote, status and result, each
 * made from the one before. Most tests then change one member of a valid record and expect a
 * particular failure code, so a case shows which rule caught it. Because the fixtures pass through
 * the real checks, a rule that wrongly refuses them fails the file while it loads.
 */
import { expect, it } from 'vitest'
import { DELIVERY } from '#shared/models/run-terms.ts'
import {
  ANSWERED,
  at,
  BUDGET,
  FUNDING,
  POLL_LIMITS,
  REFUSAL,
  RETENTION,
} from '#shared/models/protocols/run-v1/testing.ts'
import { changed } from '#shared/models/protocols/testing.ts'
import { imageCodec } from './image-http.ts'

const protocol = 'image-run-v2'
const { contract, results } = imageCodec(protocol)
/**
 * Anchored at both ends, so that ASSET does not also accept ASSET_URL.
 */
const failure = (reason: string) => new RegExp(`^IMAGE_RUN_${reason}$`)

/**
 * Used both in the request and in the selection it is prepared against, so the two agree.
 */
const naming = { appId: 'app', modelId: 'model', specId: '1k' }
const capability = {
  protocol,
  revision: 'r1',
  quoteRequired: true,
  identity: 'owner-app-version-clientRunId',
  fundingContext: 'model-task-v2',
  delivery: DELIVERY,
  limits: { ...POLL_LIMITS, imageCount: 1 },
  retention: RETENTION,
}
const input = { prompt: '雪山', aspectRatio: '1:1', imageCount: 1 }
const prepared = contract.prepareRequest(
  {
    protocol,
    ...naming,
    clientRunId: 'run:1',
    capabilityRevision: 'r1',
    input,
    budget: BUDGET,
    fundingContext: FUNDING,
  },
  { ...naming, aspectRatios: ['1:1'], capability },
)
const { requestDigest } = prepared
const envelope = { ok: true, protocol, clientRunId: 'run:1', requestDigest }
const price = { currency: 'points', publicSalePoints: '2', userChargePoints: '2', chargeMode: 'wallet' }

/**
 * The digest is taken over the quote before quoteDigest is added. Two quotes made here with
 * different ids therefore differ in id and digest but in nothing else.
 */
function quoteNamed(id: string) {
  const quote = {
    ...price,
    id,
    expiresAt: at(10),
    pricingRevision: 'p1',
    billingMode: 'fixed',
    quoteKind: 'exact',
    maxCreateRequests: 1,
    maxPollRequests: 9,
  }
  return contract.cleanQuote(
    { ...envelope, quote: { ...quote, quoteDigest: contract.digest('quote', { requestDigest, quote }) } },
    prepared,
    0,
  )
}

const quote = quoteNamed('quote')
/**
 * Fixes the request, the quote and the handle, so that each case varies the status alone.
 */
const cleanStatus = (value: unknown) =>
  results.cleanStatus(value, prepared, quote, { protocol, taskId: 'task', clientRunId: 'run:1' })
/**
 * Has neither url nor expiresAt. The digest in outcome is made from this bare form and still has
 * to match the full asset in result.
 */
const picture = {
  id: 'a',
  kind: 'image',
  mimeType: 'image/png',
  sizeBytes: 9,
  width: 1,
  height: 1,
  sha256: 'a'.repeat(64),
}
const outcome = {
  taskId: 'task',
  state: 'succeeded',
  resultDigest: contract.digest('result', { taskId: 'task', assets: [picture] }),
}
/**
 * The times depend on each other: the status is kept until at(1020), which is 1000 after
 * completion at(20).
 */
const status = cleanStatus({
  ...envelope,
  ...outcome,
  createdAt: at(5),
  revision: 3,
  stopRequested: false,
  completedAt: at(20),
  requests: ANSWERED,
  billing: { ...price, maxUserChargePoints: '5', state: 'captured' },
  resultReady: true,
  resultExpiresAt: at(50),
  statusExpiresAt: at(1020),
})
const live = { apiOrigin: 'https://api.example', now: 30_000 }
/**
 * The path holds the asset id 'a', which a later case swaps for 'b'.
 */
const url = `${live.apiOrigin}/runtime/assets/a/image.png?token=1`
const result = { ok: true, protocol, ...outcome, assets: [{ ...picture, url, expiresAt: at(50) }], expiresAt: at(50) }

it('keeps the two versions apart', () => {
  // The fixed digest pins how version one hashes a value that includes a non-ASCII character. The
  // other cases show that a capability and an error code accepted by version two are refused by
  // version one.
  const first = imageCodec('image-run-v1').contract
  expect(first.digest('request', { b: 1, a: '山' })).toBe(
    'e99d47922e41aa03073307a7689d00f7a8a9d3bd52dccdf44fc05bf0921005d2',
  )
  expect(() => first.cleanCapability(capability)).toThrow(failure('CONTRACT'))
  expect(() => imageCodec(undefined)).toThrow(failure('PROTOCOL'))
  const closed = { ...REFUSAL, protocol, code: 'MODEL_TASK_CLOSED' }
  const expected = { httpStatus: 409, clientRunId: 'run:1' }
  expect(contract.cleanError(closed, expected)).toEqual(closed)
  expect(() => first.cleanError({ ...closed, protocol: 'image-run-v1' }, expected)).toThrow(failure('RESPONSE'))
})

it.each([
  ['selection.capability.limits.imageCount', 2, 'CAPABILITY'],
  ['body.fundingContext.protocol', 'manual', 'FUNDING_CONTEXT'],
  ['body.clientRunId', '..', 'CONTRACT'],
  ['body.input.prompt', ' ', 'CONTRACT'],
  ['body.input.prompt', '雪山!', 'CONTRACT'],
  ['body.input.aspectRatio', '16:9', 'CONTRACT'],
  ['body.input.prompt', '大海', 'IDENTITY'],
])('refuses a stored request with %s %j', (path, member, reason) => {
  // Each row alters a prepared request after its digest was made. The prompt '大海' is valid and as
  // long as the original, so it fails as IDENTITY, while the longer '雪山!' fails earlier as
  // CONTRACT.
  expect(() => contract.assertPrepared(changed(prepared, path, member))).toThrow(failure(reason))
})

it.each([
  ['userChargePoints', '0.50', 'CONTRACT'],
  ['userChargePoints', '5.1', 'QUOTE'],
  ['chargeMode', 'exempt', 'QUOTE'],
  ['expiresAt', at(0), 'QUOTE'],
  ['publicSalePoints', '3', 'DIGEST'],
])('refuses a quote with %s %j', (key, member, reason) => {
  // The clock is 0, so an expiry of at(0) shows that a quote ending right now is already too late.
  // A sale price of '3' is well formed and fails only because the digest was made with '2'.
  expect(() => contract.cleanQuote(changed(quote, `quote.${key}`, member), prepared, 0)).toThrow(failure(reason))
})

it('confirms only the very quote that was approved', () => {
  // The first quote is built afresh, so equality of content is what counts, not the same object.
  // The second differs by its id.
  expect(contract.assertConfirmedQuote(quoteNamed('quote'), quote, prepared, 0)).toEqual(quote)
  expect(() => contract.assertConfirmedQuote(quoteNamed('other'), quote, prepared, 0)).toThrow(
    failure('CONFIRMATION_CHANGED'),
  )
})

it.each([
  [
    { code: 'IMAGE_RESULT_NOT_READY', requestState: 'existing', taskId: 'task', retryable: true, retryAfterMs: 500 },
    202,
    'RESPONSE',
  ],
  [{ code: 'IMAGE_RUN_EXPIRED', retryable: true }, 410, 'RESPONSE'],
  [{ code: 'AUTH_REQUIRED' }, 401, 'RESPONSE'],
  [{ code: 'IMAGE_RUN_CONFLICT', requestState: 'existing', taskId: 'other' }, 409, 'IDENTITY'],
])('does not believe the refusal %j', (changes, httpStatus, reason) => {
  // The expected task is 'task', so the last row fails on identity although its code and HTTP
  // status are plausible.
  const expected = { httpStatus, clientRunId: 'run:1', taskId: 'task' }
  expect(() => contract.cleanError({ ...REFUSAL, protocol, ...changes }, expected)).toThrow(failure(reason))
})

// One less than at(1020) already breaks the retention rule, and a charge of '3' disagrees with the
// quoted '2'.
it.each([
  ['statusExpiresAt', at(1019), 'STATUS_RETENTION'],
  ['resultExpiresAt', null, 'STATUS'],
  ['requests.pollLimit', 8, 'LIMIT'],
  ['requests.createResponses', 0, 'STATUS'],
  ['billing.userChargePoints', '3', 'BILLING'],
  ['billing.state', 'review_required', 'STATUS'],
])('refuses a status with %s %j', (path, member, reason) => {
  expect(() => cleanStatus(changed(status, path, member))).toThrow(failure(reason))
})

// The rows follow the order of the checks: number of assets, media type, address, digest. A width
// of 2 passes the first three and is caught by the digest.
it.each([
  ['assets', [], 'RESULT'],
  ['assets.0.mimeType', 'image/gif', 'ASSET'],
  ['assets.0.url', url.replace('/a/', '/b/'), 'ASSET_URL'],
  ['assets.0.width', 2, 'DIGEST'],
])('refuses a result with %s %j', (path, member, reason) => {
  expect(() => results.cleanResult(changed(result, path, member), status, live)).toThrow(failure(reason))
})

// At 50,000 the live check refuses the result, while the stored form passes even with resultReady
// false. The changed width now fails as RESULT instead of DIGEST, because stored results report
// every mismatch under one code.
it('keeps a stable result valid after the live one has expired', () => {
  const stable = results.stableResult(results.cleanResult(result, status, live))
  expect(() => results.cleanResult(result, status, { ...live, now: 50_000 })).toThrow(failure('RESULT'))
  expect(results.cleanStableResult(stable, { ...status, resultReady: false })).toEqual(stable)
  expect(() => results.cleanStableResult(changed(stable, 'assets.0.width', 2), status)).toThrow(failure('RESULT'))
})

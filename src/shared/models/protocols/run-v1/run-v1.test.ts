/*
 * Exercises the protocol's checks from the request to the final status, mostly by spoiling one
 * member of a valid fixture and expecting one exact failure code. Requests, quotes, stops,
 * statuses, refusals and catalogue models each have their own cases. Because the code is compared,
 * a case also shows which check catches the fault first, so reordering checks in the modules can
 * break these tests.
 */
import { describe, expect, it } from 'vitest'
import { changed } from '../testing.ts'
import { freezeGenerationCatalogModel } from './catalog.ts'
import { digest } from './core.ts'
import { cleanCreateRejection, cleanError } from './errors.ts'
import { cleanQuote, cleanStop } from './replies.ts'
import { assertPrepared } from './request.ts'
import { assertStatusAdvance, cleanStatus } from './status.ts'
import { at, AUDIO_CAPABILITY, PREPARED, QUOTE, REFUSAL, SUCCEEDED, TASK } from './testing.ts'

/**
 * Anchored at both ends, so that `STATUS` does not also match `STATUS_TIME` or `STATUS_REVISION`.
 */
const failure = (reason: string) => new RegExp(`^GENERATION_RUN_${reason}$`)

// The fixed digest pins label, domain and serialisation together; a change to one of them would
// part client and service. The sample has its keys out of alphabetical order and a character
// beyond ASCII.
it('digests as the service does', () => {
  expect(digest('request', { b: 1, a: '山' })).toBe('93bedee2fddefa0930329e6bce7c62070c6db4995807c633e69d7c5473a2ee79')
})

// `r0` is a well-formed id but not the capability's revision. `你好!` has three characters but seven
// UTF-8 bytes, which shows that bytes are counted.
it.each([
  ['body.protocol', 'generation-run-v2', 'PROTOCOL'],
  ['body.modelId', 'other', 'IDENTITY'],
  ['body.fundingContext.protocol', 'manual', 'FUNDING'],
  ['body.budget.maxCreateRequests', 2, 'BUDGET'],
  ['body.budget.maxUserChargePoints', '1.50', 'POINTS'],
  ['body.capabilityRevision', 'r0', 'CAPABILITY'],
  ['body.input.prompt', '你好!', 'INPUT'],
  ['body.input.speed', 2, 'INPUT'],
  ['body.input.pitch', 0, 'CONTRACT'],
  ['bodyJson', ` ${PREPARED.bodyJson}`, 'IDENTITY'],
])('refuses a request with %s changed', (path, member, reason) => {
  // The stored text and digest stay as they were, yet the rows that spoil the body get the reason
  // of their own field, because the rebuild throws before anything is compared.
  expect(() => assertPrepared(changed(PREPARED, path, member))).toThrow(failure(reason))
})

// `p2` breaks no rule of its own; only the digest gives the changed pricing revision away.
it.each([
  ['clientRunId', 'other', 'IDENTITY'],
  ['quote.expiresAt', at(0), 'QUOTE'],
  ['quote.userChargeLimitPoints', '6', 'QUOTE'],
  ['quote.chargeMode', 'exempt', 'QUOTE'],
  ['quote.exactUserChargePoints', '5', 'QUOTE'],
  ['quote.quoteKind', 'exact', 'POINTS'],
  ['quote.pricingRevision', 'p2', 'DIGEST'],
])('refuses a quote with %s %j', (path, member, reason) => {
  // The last argument is the current time, fixed at 0 so that expiry does not depend on the clock.
  expect(() => cleanQuote(changed(QUOTE, path, member), PREPARED, 0)).toThrow(failure(reason))
})

// The same reply is accepted or refused depending on `taskId`: once the caller names a task, a
// null one no longer answers the question. Without a task, the state `in_flight` is refused too.
it('takes a stop without a task only when none was named', () => {
  const ids = { clientRunId: 'run:1', clientCancelId: 'cancel' }
  const stop = { ok: true, protocol: QUOTE.protocol, ...ids, taskId: null, creationFenced: true, stopState: 'unknown' }
  expect(cleanStop(stop, ids)).toEqual(stop)
  expect(() => cleanStop(stop, { ...ids, taskId: 'task' })).toThrow(failure('STOP'))
  expect(() => cleanStop({ ...stop, stopState: 'in_flight' }, ids)).toThrow(failure('STOP'))
})

describe('a status', () => {
  // The `observedAt` row moves the observation to the expiry of the result while the status still
  // calls it ready, which is contradictory. The last test of this group shows the consistent form.
  it.each([
    ['taskId', 'other', 'IDENTITY'],
    ['completedAt', null, 'STATUS_TIME'],
    ['resultExpiresAt', at(119), 'STATUS_TIME'],
    ['observedAt', at(120), 'STATUS'],
    ['requests.createUncertain', 1, 'REQUESTS'],
    ['billing.chargedPoints', '6', 'BILLING'],
    ['state', 'failed', 'STATUS'],
  ])('is refused with %s %j', (path, member, reason) => {
    expect(() => cleanStatus(changed(SUCCEEDED, path, member), ...TASK)).toThrow(failure(reason))
  })

  // Revision 4 is newer than the stored one, yet a finished run may change neither its result
  // digest nor its billing. The last row keeps the revision, under which `stopRequested` may not
  // change.
  it.each([
    [{ revision: 2 }, 'STATUS_REGRESSION'],
    [{ revision: 4, resultDigest: 'b'.repeat(64) }, 'TERMINAL_CHANGED'],
    [{ revision: 4, billing: { ...SUCCEEDED.billing, chargedPoints: '4', releasedPoints: '1' } }, 'BILLING_CHANGED'],
    [{ stopRequested: true }, 'STATUS_REVISION'],
  ])('does not advance by %j', (changes, reason) => {
    expect(() => assertStatusAdvance(SUCCEEDED, { ...SUCCEEDED, ...changes }, ...TASK)).toThrow(failure(reason))
  })

  // Expiry comes from time passing and not from a new event, so `observedAt` and `resultReady` may
  // differ without a higher revision.
  it('may cross the expiry of its result under the same revision', () => {
    const late = { ...SUCCEEDED, observedAt: at(120), resultReady: false }
    expect(assertStatusAdvance(SUCCEEDED, late, ...TASK)).toEqual(late)
  })
})

describe('a refusal', () => {
  // The unchanged refusal belongs to 409, so 400 alone discredits it. `RATE_LIMITED` must come
  // with a delay of 1000, not 2000. The already-created code needs the state `existing`, and a
  // not-found answer about a named task may not repeat the run's id.
  it.each([
    [{}, 400, 'ERROR_RESPONSE'],
    [{ clientRunId: 'other' }, 409, 'IDENTITY'],
    [{ requestState: 'existing', taskId: 'other' }, 409, 'IDENTITY'],
    [{ code: 'RATE_LIMITED', retryable: true, retryAfterMs: 2000 }, 429, 'ERROR_RESPONSE'],
    [{ code: 'GENERATION_RUN_ALREADY_CREATED' }, 409, 'ERROR_RESPONSE'],
    [{ code: 'GENERATION_RUN_NOT_FOUND' }, 404, 'ERROR_RESPONSE'],
  ])('about a task is not believed with %j and status %i', (changes, httpStatus, reason) => {
    expect(() => cleanError({ ...REFUSAL, ...changes }, { httpStatus, clientRunId: 'run:1', taskId: 'task' })).toThrow(
      failure(reason),
    )
  })

  it('proves that nothing was created only when it says so of this run', () => {
    expect(cleanCreateRejection(REFUSAL, PREPARED)).toEqual(REFUSAL)
    // The first two changes still make a valid error reply but prove nothing about this run. The
    // conflict code is not among the create rejections, so it stops at the first check.
    for (const changes of [{ clientRunId: null }, { requestState: 'unknown' }, { code: 'GENERATION_RUN_CONFLICT' }]) {
      expect(() => cleanCreateRejection({ ...REFUSAL, ...changes }, PREPARED)).toThrow(failure('CREATE_REJECTION'))
    }
  })
})

// Members such as `endpoint`, `voiceOptions` and `unit` must vanish, and spec `a` loses
// `audioControls` altogether because no range is left in it.
it('freezes a catalogue model to what a plan needs, once', () => {
  const pitchRange = { min: -1, max: 1 }
  const model = {
    id: 'model',
    capability: 'audio',
    title: '配音',
    routingMode: 'auto',
    runtime: { appId: 'app', modelId: 'model', defaultSpecId: 'a', endpoint: '/runtime/run' },
    specs: [
      { id: 'a', label: '甲', audioControls: { voiceOptions: [] } },
      { id: 'b', label: '乙', audioControls: { pitchRange: { ...pitchRange, unit: 'st' } } },
    ],
    generationRun: AUDIO_CAPABILITY,
  }
  const frozen = freezeGenerationCatalogModel(model)
  expect(frozen.specs).toEqual([
    { id: 'a', label: '甲' },
    { id: 'b', label: '乙', audioControls: { pitchRange } },
  ])
  // A plan's stored model can pass through again unchanged, so a caller need not know whether a
  // model was already reduced.
  expect(freezeGenerationCatalogModel(frozen)).toEqual(frozen)
  // A `min` of 1 equals the range's `max`, and an empty range is refused; the second row gives
  // both specs the id `a`.
  for (const [path, member] of [
    ['specs.1.audioControls.pitchRange.min', 1],
    ['specs.1.id', 'a'],
    ['routingMode', 'user_select'],
  ] as const) {
    expect(() => freezeGenerationCatalogModel(changed(model, path, member))).toThrow(failure('CATALOG'))
  }
})

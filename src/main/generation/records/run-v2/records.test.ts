/*
 * Exercises the checks on requests, quotes, statuses, observations, submission states, price
 * bounds and catalogue models. Most cases take a valid fixture, change one thing and expect a
 * particular failure reason, so the fixture must stay valid for the reason to mean anything.
 * States are built by replaying events through stateAfter, and a few cases add a successful call
 * as a control.
 */
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { digest as boundDigest, PROTOCOL, requestFor } from '#shared/models/protocols/run-v2/price-bound.ts'
import { capabilityOf, changed, HEX, IMAGE_PROFILE, IMAGINE_PROFILE } from '#shared/models/protocols/testing.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { putFile } from '#main/storage/projects/testing.ts'
import {
  ACK,
  APPROVAL,
  at,
  FAILED,
  FAILURE_OBSERVATION,
  PREPARED,
  QUOTE,
  quoteFor,
  RUNNING,
  START,
  stateAfter,
  SUCCEEDED,
  TARGET,
  TASK,
  TO_APPROVAL,
  TO_TASK,
  UNDER_REVIEW,
} from '../../runs/v2/testing.ts'
import { freezeGenerationCatalogModel, freezeNegotiatedGenerationCatalogModel } from './catalog-freeze.ts'
import * as observations from './observation.ts'
import * as observationFile from './observation-file.ts'
import * as priceObservations from './price-observation.ts'
import { assertPrepared, cleanQuote } from './request.ts'
import { assertStatusAdvance, cleanObservationStatus, cleanStatus } from './status.ts'
import * as submissionEvents from './submission-events.ts'
import type { SubmissionEvent } from './submission-events.ts'
import * as submissionState from './submission-state.ts'

/**
 * Anchored at both ends, so a longer reason that merely contains the expected one does not match.
 * Either protocol prefix is accepted.
 */
const failing = (reason: string) => new RegExp(`^GENERATION_(?:RUN_V2|PRICE_BOUND)_${reason}$`)

describe('a request and its quote', () => {
  it('refuses a stored request whose text or body was changed', () => {
    // The text and the parsed body are altered one at a time, so each case leaves the two in
    // disagreement.
    expect(() => assertPrepared(changed(PREPARED, 'bodyJson', '{}'))).toThrow(failing('IDENTITY'))
    expect(() => assertPrepared(changed(PREPARED, 'body.input.prompt', '山'))).toThrow(failing('IDENTITY'))
  })

  // The last column is the time in milliseconds since START. Only the first row relies on it, with
  // an unchanged quote; the others use 0, so their refusal comes from the altered content.
  it.each<[string, unknown, number]>([
    ['QUOTE', QUOTE, 60_000],
    [
      'QUOTE',
      quoteFor(PREPARED, {
        publicChargeLimitPoints: '2',
        userChargeLimitPoints: '2',
        exactPublicSalePoints: '2',
        exactUserChargePoints: '2',
      }),
      0,
    ],
    ['QUOTE', quoteFor(PREPARED, { quoteKind: 'upper_bound' }), 0],
    ['QUOTE', quoteFor(PREPARED, { chargeMode: 'exempt' }), 0],
    ['DIGEST', changed(QUOTE, 'quote.id', 'other'), 0],
    ['IDENTITY', changed(QUOTE, 'requestDigest', HEX), 0],
  ])('refuses a quote as %s (%#)', (reason, quote, elapsed) => {
    // One millisecond before the first row's time the same quote is accepted, which puts the
    // exclusive end of its window at 60,000.
    expect(cleanQuote(QUOTE, PREPARED, START + 59_999)).toEqual(QUOTE)
    expect(() => cleanQuote(quote, PREPARED, START + elapsed)).toThrow(failing(reason))
  })
})

describe('a status', () => {
  it.each<[string, unknown]>([
    ['IDENTITY', changed(RUNNING, 'taskId', 'other')],
    ['REQUESTS', changed(RUNNING, 'requests.createUncertain', 1)],
    ['REQUESTS', { ...UNDER_REVIEW, requests: { ...RUNNING.requests, createResponses: 0, pollClaims: 0 } }],
    ['REQUESTS', changed(FAILED, 'state', 'canceled')],
    ['STATUS', changed(RUNNING, 'resultDigest', HEX)],
    ['STATUS', changed(SUCCEEDED, 'resultReady', false)],
    ['STATUS', { ...FAILED, billing: SUCCEEDED.billing }],
    ['BILLING', { ...SUCCEEDED, billing: { ...SUCCEEDED.billing, chargedPoints: '1', releasedPoints: '0.5' } }],
    ['BILLING', changed(FAILED, 'billing.chargedPoints', null)],
    ['STATUS_TIME', changed(FAILED, 'statusExpiresAt', at(611))],
  ])('is refused as %s (%#)', (reason, status) => {
    expect(() => cleanStatus(status, ...TASK)).toThrow(failing(reason))
  })

  it('may expire early only under the newer overviews', () => {
    // The result expires at 11 seconds while the status expires at 600, and the result is no
    // longer ready. The same value is then given to both checkers, so only the overview version
    // explains the different answers.
    const early = { ...SUCCEEDED, statusExpiresAt: at(600), resultExpiresAt: at(11), resultReady: false }
    expect(cleanObservationStatus(early, ...TASK, 'generation-overview-v3')).toEqual(early)
    expect(() => cleanStatus(early, ...TASK)).toThrow(failing('STATUS_TIME'))
  })

  // The third row changes content without raising the revision. The last raises it to 4, yet still
  // may not turn a failure into a success.
  it.each([
    ['STATUS_REGRESSION', RUNNING, changed(RUNNING, 'revision', 1)],
    ['STATUS_REGRESSION', changed(RUNNING, 'stopRequested', true), SUCCEEDED],
    ['STATUS_REVISION', RUNNING, changed(RUNNING, 'requests.pollClaims', 2)],
    ['TERMINAL_CHANGED', FAILED, changed(SUCCEEDED, 'revision', 4)],
  ])('may not follow another: %s', (reason, previous, next) => {
    // A control: the same status seen later is a valid advance, so the refusals come from the
    // changes in each row.
    expect(assertStatusAdvance(previous, { ...previous, observedAt: at(20) }, ...TASK).observedAt).toBe(at(20))
    expect(() => assertStatusAdvance(previous, next, ...TASK)).toThrow(failing(reason))
  })
})

describe('an execution observation', () => {
  // Still carries the failure of its source observation, which a reviewed proof does not allow. It
  // is therefore refused below as EXECUTION_FAILURE, after its proof has passed.
  const reviewed = changed(
    { ...FAILURE_OBSERVATION, status: { ...UNDER_REVIEW, observedAt: at(11) } },
    'execution.proof.basis',
    'reviewed-execution',
  )
  // The accepted form of a reviewed failure, used to build the proven state below.
  const noOutput = changed(reviewed, 'execution.failure', { code: 'NO_OUTPUT', stage: 'generation', subject: null })

  it.each<[string, unknown]>([
    ['EXECUTION_OBSERVATION', changed(FAILURE_OBSERVATION, 'execution.canStartNewAttempt', false)],
    ['EXECUTION_PROOF', changed(FAILURE_OBSERVATION, 'execution.proof.statusRevision', 2)],
    ['EXECUTION_PROOF', changed(reviewed, 'execution.proof.basis', 'task-terminal')],
    ['EXECUTION_FAILURE', changed(FAILURE_OBSERVATION, 'execution.failure.subject', null)],
    ['EXECUTION_FAILURE', reviewed],
    ['EXECUTION_RECOVERY', changed(FAILURE_OBSERVATION, 'recovery.mode', 'needs-review')],
  ])('is refused as %s (%#)', (reason, observation) => {
    expect(() => observations.clean(observation, ...TASK)).toThrow(failing(reason))
  })

  it('keeps a proven failure against whatever the service says later', () => {
    const proven = stateAfter([...TO_TASK, { type: 'execution-observed', observation: noOutput }])
    const execution = {
      outcome: 'pending',
      terminalAt: null,
      failure: null,
      proof: null,
      canStartNewAttempt: false,
    } as const
    // A higher revision than the proven observation's, so the refusal comes from the lost proof
    // and not from staleness.
    const status = { ...RUNNING, revision: 4 }
    const observation = {
      ...noOutput,
      status,
      execution,
      recovery: { mode: 'observe-original', retryAfterMs: 2000 },
    } as const
    // These expectations are plain strings, which match any part of the message, unlike the
    // anchored patterns of failing().
    expect(() => stateAfter([{ type: 'execution-observed', observation }], proven)).toThrow('OBSERVATION_CONFLICT')
    expect(() => stateAfter([{ type: 'status', status }], proven)).toThrow('SUBMISSION_EVENT')
  })

  it("is read from an older run's file only when it is of the stored status", () => {
    const root = temporaryFolder()
    const row = {
      target: TARGET,
      approval: APPROVAL,
      state: stateAfter([...TO_TASK, { type: 'status', status: FAILED }]),
    }
    // Everything passed in is stored under the binding of the one row, so two arguments produce a
    // duplicate key.
    function readWith(...stored: unknown[]) {
      const entries = stored.map((observation) => ({ binding: observationFile.binding(row), observation }))
      putFile(join(root, '.tessary', 'generation-execution-observations-v1.json'), {
        schema: 'generation-execution-observations-v1',
        entries,
      })
      return observationFile.open(root, () => true).get(row)
    }
    // Must run before the first readWith call, while the folder has no such file.
    expect(observationFile.open(root, () => true).get(row)).toBeNull()
    // The stored time of 30 seconds is replaced by that of the state's status, so the result
    // equals the unchanged fixture.
    expect(readWith(changed(FAILURE_OBSERVATION, 'status.observedAt', at(30)))).toEqual(FAILURE_OBSERVATION)
    expect(readWith(changed(FAILURE_OBSERVATION, 'status.revision', 2))).toBeNull()
    // The revision still agrees here, so the differing content is an error, whereas the older
    // revision above simply gives null.
    expect(() => readWith(changed(FAILURE_OBSERVATION, 'status.stopRequested', true))).toThrow('OBSERVATION_STALE')
    expect(() => readWith(FAILURE_OBSERVATION, FAILURE_OBSERVATION)).toThrow('OBSERVATION_STORE')
  })
})

describe('a submission state', () => {
  // Each row sets one member of a valid state to a value that contradicts the rest, such as a
  // download claim with no result or a task that was not dispatched.
  it.each<[string, string, unknown]>([
    ['SUBMISSION_STATE', 'approvedQuoteDigest', null],
    ['SUBMISSION_STATE', 'dispatched', false],
    ['SUBMISSION_STATE', 'downloadClaims', 1],
    ['SUBMISSION_STATE', 'resultReadFailure', 'GENERATION_RUN_EXPIRED'],
    ['STOP', 'stop', { clientCancelId: 'other', ack: null }],
    ['RECOVERY_OWNER', 'recovery', { id: 'recovery', active: true, source: 'assistant' }],
  ])('is refused as %s for its %s', (reason, path, member) => {
    expect(() => submissionState.clean(changed(stateAfter(TO_TASK), path, member))).toThrow(failing(reason))
  })

  it.each<[string, readonly SubmissionEvent[], SubmissionEvent]>([
    ['a dispatch without approval', TO_APPROVAL.slice(0, 2), { type: 'dispatch-requested' }],
    ['a second dispatch', TO_TASK, { type: 'dispatch-requested' }],
    ['a dispatch after a stop', [...TO_APPROVAL, { type: 'stop-requested' }], { type: 'dispatch-requested' }],
    ['the approval of another quote', TO_APPROVAL.slice(0, 2), { type: 'approved', quoteDigest: HEX }],
    ['a second task', TO_TASK, { type: 'task-ack', ack: { ...ACK, taskId: 'other' } }],
    ['an outcome that was never delivered', TO_TASK, { type: 'saved', outcomeDigest: HEX }],
  ])('refuses %s', (_name, events, event) => {
    // Built outside the expectation, so an error in the preparatory events fails the test and
    // cannot pass for the expected refusal.
    const state = stateAfter(events)
    expect(() => stateAfter([event], state)).toThrow(/^GENERATION_RUN_V2_/)
  })

  it('is not dispatched with an expired quote, or unless its guard admits it at once', () => {
    // Returns a function, so that the throw happens inside expect. The clock and the guard's
    // answer are the only things that vary.
    const dispatch = (now: number, answer: unknown) => () =>
      submissionEvents.advance(stateAfter(TO_APPROVAL), { type: 'dispatch-requested' }, { now, guard: () => answer })
    // The guard agrees here, so the expired quote is the only ground for refusal.
    expect(dispatch(START + 60_000, true)).toThrow(failing('QUOTE'))
    expect(dispatch(START, false)).toThrow(failing('SUBMISSION_OWNER'))
    // A promise is truthy even though it has not been awaited, so the guard's answer has to be
    // true itself.
    expect(dispatch(START, Promise.resolve(true))).toThrow(failing('SUBMISSION_OWNER'))
  })
})

describe('a price bound', () => {
  const request = requestFor({ binding: { appId: 'app', modelId: 'painter' }, profile: IMAGE_PROFILE })

  /** Asked at 1,000 on the local clock, which knows nothing of the service's, and answered ten seconds later. */
  function observation(changes: object = {}, serverDate = new Date(START).toUTCString()) {
    // The protocol is left out because the response's binding repeats the other fields of the
    // request without it.
    const { protocol: _protocol, ...named } = request
    const limits = { chargeMode: 'wallet', publicChargeLimitPoints: '2', userChargeLimitPoints: '2' }
    const bound = {
      currency: 'points',
      coverage: 'qualified-profile-v1',
      pricingRevision: `gpb1-${HEX.slice(0, 40)}`,
      observedAt: at(0),
      expiresAt: at(60),
      ...limits,
      ...changes,
    }
    // The digest is computed after the changes are applied, so an altered bound still has a
    // matching digest and is refused for the rule it breaks. Changes made later with changed()
    // leave the digest behind, as the DIGEST row needs.
    const digested = {
      requestDigest: boundDigest('request', request),
      binding: { ...named, accountDigest: HEX },
      bound,
    }
    const response = {
      ok: true,
      protocol: PROTOCOL,
      ...digested,
      bound: { ...bound, boundDigest: boundDigest('bound', digested) },
    }
    return { request, response, timing: { startedAt: 1000, receivedAt: 11_000, serverDate } }
  }

  it('holds for its window from the moment it was asked for', () => {
    // 1,000 plus the window of 60,000. Counting from receipt would give 71,000.
    expect(priceObservations.expiresAt(observation())).toBe(61_000)
    // The deadline itself is already too late.
    expect(() => priceObservations.clean(observation(), 61_000)).toThrow(failing('EXPIRED'))
  })

  // No time is given to clean, so each row is judged at its receipt, 11,000. The first window is
  // one millisecond over 60 seconds. An observation at 1 second is just too late for the header,
  // and one at -10.001 just too early for the ten seconds elapsed; its earlier expiry keeps that
  // window under 60 seconds. The at(0) row fails because its date is not written as a UTC header
  // string.
  it.each([
    ['EXPIRED', observation({ expiresAt: at(60.001) })],
    ['CHARGE', observation({ chargeMode: 'exempt' })],
    ['OBSERVATION', observation({ observedAt: at(1) })],
    ['OBSERVATION', observation({ observedAt: at(-10.001), expiresAt: at(40) })],
    ['OBSERVATION', observation({}, at(0))],
    ['BINDING', changed(observation(), 'response.binding.specId', 'other')],
    ['DIGEST', changed(observation(), 'response.bound.expiresAt', at(59))],
  ])('is refused as %s (%#)', (reason, value) => {
    expect(() => priceObservations.clean(value)).toThrow(failing(reason))
  })
})

describe('freezing a catalogue model', () => {
  const specs = [{ id: 'standard', label: '标准' }]
  const runtime = { appId: 'app', modelId: 'painter', defaultSpecId: null }
  const model = {
    id: 'painter',
    title: '画师',
    capability: 'image',
    routingMode: 'auto',
    runtime,
    specs,
    generationRun: capabilityOf(IMAGE_PROFILE),
  }

  it('keeps only what a run needs', () => {
    // The provider is dropped and the line options are emptied, while the remaining members come
    // through unchanged.
    const entry = { ...model, provider: 'any', lineOptions: [{ id: 'unused' }] }
    expect(freezeGenerationCatalogModel(entry)).toEqual({ ...model, lineOptions: [] })
  })

  it('refuses a profile whose spec is on another line', () => {
    const generationRun = capabilityOf({ ...IMAGE_PROFILE, selection: { mode: 'user_select', lineId: 'a' } })
    // The profile selects line a, which has no specs; the only spec is listed under b.
    const lineOptions = [
      { id: 'a', name: '甲', specs: [] },
      { id: 'b', name: '乙', specs },
    ]
    expect(() =>
      freezeGenerationCatalogModel({ ...model, routingMode: 'user_select', generationRun, lineOptions }),
    ).toThrow(failing('CATALOG'))
  })

  it("trusts the answer's envelope, never a stamp in the model", () => {
    const stamp = { generationImageProtocol: 'mj-imagine-v4' }
    // The stamp is present in the model for all three calls, so their different results depend on
    // the envelope and the protocol asked for.
    const entry = { ...model, ...stamp, generationRun: capabilityOf(IMAGINE_PROFILE) }
    const freeze = (envelope: object, asked: string) => () =>
      freezeNegotiatedGenerationCatalogModel(entry, envelope, undefined, asked)
    expect(freeze(stamp, 'mj-imagine-v4')()).toMatchObject(stamp)
    expect(freeze({}, 'mj-imagine-v4')).toThrow(failing('IMAGE_NEGOTIATION'))
    // The envelope and the question agree on v3, but that is not enough for a model whose stamp is
    // v4 and whose profile is the imagine one.
    expect(freeze({ generationImageProtocol: 'mj-imagine-v3' }, 'mj-imagine-v3')).toThrow(failing('IMAGE_NEGOTIATION'))
  })
})

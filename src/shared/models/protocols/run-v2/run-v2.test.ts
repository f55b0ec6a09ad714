/*
 * Pins the protocol's behavior from single values up to the messages shown for failures. Most
 * tests start from a valid sample, change one member by its path and expect one particular error,
 * so a case shows which check refuses it. The samples are shared between cases, and several groups
 * also pass them unchanged, to show that a refusal comes from the change.
 */
import { describe, expect, it } from 'vitest'
import {
  ACTION_PROFILE,
  capabilityOf,
  changed,
  HEX,
  IMAGE_BODY,
  IMAGE_PROFILE,
  IMAGINE_PROFILE,
  imageResult,
} from '../testing.ts'
import { cleanCapability, inputProfile } from './capability.ts'
import { digest, parse, points, utc } from './core.ts'
import { cleanCreateRejection, cleanError, cleanFailureDetail } from './error-replies.ts'
import { category, interruptionMessage, message } from './failure-texts.ts'
import { match } from './request-body.ts'

/**
 * Anchored at both ends, so `PROFILE` does not pass for `PROFILE_AMBIGUOUS`. The prefix is
 * optional because some errors are thrown without it.
 */
const code = (reason: string) => new RegExp(`^(GENERATION_RUN_V2_)?${reason}$`)

describe('values', () => {
  it('have their fixed forms', () => {
    // The keys are given out of order and one value is not ASCII, so the fixed hash guards key
    // order and encoding together. A changed hash means that digests computed earlier no longer
    // agree.
    expect(digest('request', { b: '海', a: 1 })).toBe(
      'd9b64baaebfb9f67258daf718b683c4c256351a4ff91c8e18de7a1a34b7dfc9a',
    )
    // Points become whole millionths as bigint: 1.5 gives 1,500,000, and the largest value has
    // nine digits before the point and six after it.
    expect(['0', '1.5', '999999999.999999'].map(points)).toEqual([0n, 1_500_000n, 999_999_999_999_999n])
    expect(utc('1970-01-01T00:00:01.000Z')).toBe(1000)
  })

  // The refused amounts include a leading zero, a trailing zero, a seventh decimal and a number in
  // place of a text. The times lack milliseconds, name a day that does not exist or write the zone
  // as an offset. Among the JSON cases, 43,700 signs take 131,100 bytes in UTF-8, and the byte 255
  // never occurs in UTF-8.
  it.each<[string, (value: never) => unknown, unknown[]]>([
    ['POINTS', points, ['01', '1.', '1.50', '0.0000001', '-1', '1e3', '1000000000', 1]],
    ['TIME', utc, ['2026-01-01T00:00:00Z', '2026-02-30T00:00:00.000Z', '2026-01-01T00:00:00.000+00:00']],
    ['JSON', parse, ['[]', '{', `{"a":"${'海'.repeat(43_700)}"}`, Uint8Array.of(123, 34, 255, 34, 58, 49, 125)]],
  ])('are refused with %s', (reason, rule, values) => {
    for (const value of values) expect(() => rule(value as never)).toThrow(code(reason))
  })
})

describe('a capability', () => {
  // The paths in the refusals below count these profiles from 0: image, imagine, action.
  const capability = capabilityOf(IMAGE_PROFILE, IMAGINE_PROFILE, ACTION_PROFILE)

  it('passes whole and finds the profile of a body only at its revision', () => {
    expect(cleanCapability(capability)).toEqual(capability)
    // `toBe` asks for the very object held by the capability, not an equal copy.
    expect(inputProfile(capability, IMAGE_BODY)).toBe(IMAGE_PROFILE)
    expect(() => inputProfile(capability, { ...IMAGE_BODY, capabilityRevision: 'r0' })).toThrow(code('CAPABILITY'))
  })

  it('takes the first Midjourney protocols with a grid and no pixel minimum', () => {
    // One grid and four candidates make five outputs, hence `maxAssets: 5`. The results are built
    // without the flag for a pixel minimum, which the older protocols must not carry.
    const result = {
      resultProfile: [imageResult('grid', 1), imageResult('candidate', 4)],
      resultLimits: { ...IMAGE_PROFILE.resultLimits, maxAssets: 5 },
    }
    const older = capabilityOf(
      { ...IMAGINE_PROFILE, ...result, imageControls: { protocol: 'mj-imagine-v2' } },
      { ...ACTION_PROFILE, ...result, imageActions: { protocol: 'mj-actions-v1', action: 'reroll' } },
    )
    expect(cleanCapability(older)).toEqual(older)
  })

  // Each row gives a path, the value put there and the expected error. `CONTRACT` marks a wrong
  // set of members or a broken run limit, while `PROFILE` marks rules that do not fit the profile.
  // In the ambiguous case the second profile repeats the first under another revision.
  it.each([
    ['delivery.redirects', 'follow', 'CAPABILITY'],
    ['inputProfiles', [], 'CAPABILITY'],
    ['inputProfiles.1', { ...IMAGE_PROFILE, capabilityRevision: 'r2' }, 'PROFILE_AMBIGUOUS'],
    ['inputProfiles.0.extra', 1, 'CONTRACT'],
    ['inputProfiles.0.limits.maxPollRequests', 121, 'CONTRACT'],
    ['inputProfiles.0.retention.statusSeconds', 599, 'CAPABILITY'],
    ['inputProfiles.0.fundingContexts', ['model-task-v2', 'model-task-v2'], 'CAPABILITY'],
    ['inputProfiles.0.parameterSchema.imageCount', { type: 'enum', values: [true], default: null }, 'PROFILE'],
    ['inputProfiles.0.parameterSchema.voice', { type: 'enum', values: ['a'], default: 'a' }, 'PROFILE'],
    ['inputProfiles.0.resultProfile.0.min', 0, 'PROFILE'],
    ['inputProfiles.0.resultProfile.0.role', 'transcript', 'PROFILE'],
    ['inputProfiles.0.resultProfile.0.limits.minPixels', 1, 'PROFILE'],
    ['inputProfiles.1.resultProfile.0.limits.minPixels', 899_999, 'PROFILE'],
    ['inputProfiles.1.imageControls.protocol', 'mj-imagine-v3', 'PROFILE'],
    ['inputProfiles.2.resultProfile.0.limits.width.max', 4097, 'PROFILE'],
    ['inputProfiles.2.inputLimits.allowEmptyPrompt', false, 'PROFILE'],
  ])('is refused for %s %j', (path, member, reason) => {
    expect(() => cleanCapability(changed(capability, path, member))).toThrow(code(reason))
  })
})

describe('a request body', () => {
  // The id is in lower case, as `referenceKey` requires.
  const reference = { assetId: '00000000-0000-4000-8000-000000000000', sha256: HEX, role: 'image_reference' }
  const body = changed(IMAGE_BODY, 'input.references', [reference])

  it('passes as text, as bytes and as an object', () => {
    const text = JSON.stringify(body)
    // All three forms must give the same body, so the way a request arrives has no effect on what
    // is checked.
    for (const raw of [text, new TextEncoder().encode(text), body])
      expect(match(raw, IMAGE_PROFILE, 'r1')).toEqual(body)
  })

  // The second reference shows two stages: repeated in the same role it fails as a duplicate in
  // `input`, while as a `first_frame` it gets past that and fails on the profile's roles. An
  // undefined parameter stands for one left out, and eleven signs of three bytes make a prompt of
  // 33 bytes.
  it.each([
    ['budget.maxCreateRequests', 2, 'GENERATION_RUN_INPUT_INVALID'],
    ['budget.maxUserChargePoints', '1.50', 'POINTS'],
    ['input.references.1', reference, 'GENERATION_RUN_INPUT_INVALID'],
    ['input.references.1', { ...reference, role: 'first_frame' }, 'GENERATION_PROFILE_UNSUPPORTED'],
    ['input.parameters.imageCount', undefined, 'CONTRACT'],
    ['input.parameters.imageCount', 2, 'GENERATION_RUN_INPUT_INVALID'],
    ['input.prompt', '海'.repeat(11), 'GENERATION_INPUT_LIMIT_EXCEEDED'],
    ['capabilityRevision', 'r0', 'GENERATION_CAPABILITY_STALE'],
    ['selection', { mode: 'user_select', lineId: 'fast' }, 'GENERATION_PROFILE_UNSUPPORTED'],
    ['actionContext', {}, 'GENERATION_IMAGE_ACTION_INVALID'],
  ])('is refused for %s %j', (path, member, reason) => {
    expect(() => match(changed(body, path, member), IMAGE_PROFILE, 'r1')).toThrow(code(reason))
  })

  // The body has one reference, and each rule is set to clash with it: an exact count of two, a
  // pool that needs two, and an exclusion whose two sides both hold.
  it.each([
    [
      'combinations',
      { when: { parameter: 'imageCount', equals: 1 }, counts: { image_reference: 2 } },
      'GENERATION_INPUT_LIMIT_EXCEEDED',
    ],
    ['capacityPools', { roles: ['image_reference', 'first_frame'], min: 2, max: 2 }, 'GENERATION_INPUT_LIMIT_EXCEEDED'],
    [
      'exclusions',
      {
        left: { kind: 'role', role: 'image_reference' },
        right: { kind: 'parameter', key: 'aspectRatio', equals: '1:1' },
      },
      'GENERATION_PROFILE_UNSUPPORTED',
    ],
  ])('is held to the %s of its profile', (key, rule, reason) => {
    expect(() => match(body, changed(IMAGE_PROFILE, key, [rule]), 'r1')).toThrow(code(reason))
  })

  // A complete, valid remix. Its candidate index of 3 is accepted, while 4 is refused below, so
  // the index counts from 0 over four candidates.
  const action = {
    ...IMAGE_BODY,
    profileId: 'remix',
    actionContext: {
      protocol: 'mj-actions-v3',
      action: 'remix_strong',
      source: { taskId: 'task', resultDigest: HEX, role: 'candidate', candidateIndex: 3 },
      discoveryRevision: `mja3-${'0'.repeat(40)}`,
      promptMode: 'replace',
    },
  }

  // Even the prompt case ends in the action's error, because `match` calls `assertRequest` before
  // its own prompt check.
  it.each([
    ['actionContext.promptMode', 'inherit'],
    ['actionContext.source.candidateIndex', 4],
    ['actionContext.discoveryRevision', `mja4-${'0'.repeat(40)}`],
    ['actionContext.action', 'remix_subtle'],
    ['input.prompt', 'cat --ar 2'],
  ])('of an action is refused for %s %j', (path, member) => {
    // The unchanged action has to pass first; otherwise the refusal below could have some other
    // cause.
    expect(match(action, ACTION_PROFILE, 'r1')).toEqual(action)
    expect(() => match(changed(action, path, member), ACTION_PROFILE, 'r1')).toThrow('GENERATION_IMAGE_ACTION_INVALID')
  })
})

describe('an error reply', () => {
  // Valid as it stands for a refused create: no task exists, so `taskId` is null, and no retry is
  // offered, so `retryAfterMs` is null too.
  const reply = {
    ok: false,
    protocol: 'generation-run-v2',
    clientRunId: 'run-1',
    code: 'GENERATION_QUOTE_STALE',
    requestState: 'not_created',
    taskId: null,
    retryable: false,
    retryAfterMs: null,
  }

  // The first row changes nothing but the status, which shows that code and HTTP status must
  // agree. The identity rows clash with the expected `run-1` and `task`: another run, an existing
  // task without an id, and an existing task with a different one.
  it.each([
    [{}, 400, 'ERROR_RESPONSE'],
    [{ clientRunId: 'run-2' }, 409, 'IDENTITY'],
    [{ requestState: 'existing' }, 409, 'IDENTITY'],
    [{ requestState: 'existing', taskId: 'other' }, 409, 'IDENTITY'],
    [{ code: 'AUTH_REQUIRED', requestState: 'unknown' }, 401, 'ERROR_RESPONSE'],
    [{ code: 'RATE_LIMITED', retryable: true, retryAfterMs: 500 }, 429, 'ERROR_RESPONSE'],
    [{ code: 'GENERATION_RUN_ALREADY_CREATED' }, 409, 'ERROR_RESPONSE'],
  ])('is refused as %j with status %i', (fields, httpStatus, reason) => {
    expect(() => cleanError({ ...reply, ...fields }, { httpStatus, clientRunId: 'run-1', taskId: 'task' })).toThrow(
      code(reason),
    )
  })

  // A caller may treat the create as undone only if both parts are definite: a state of `unknown`
  // is not enough, and neither is a conflict code.
  it('proves that nothing was created only with a definite code and state', () => {
    const rejection = (fields: object) => () => cleanCreateRejection({ ...reply, ...fields }, { body: IMAGE_BODY })
    expect(rejection({})()).toEqual(reply)
    expect(rejection({ code: 'GENERATION_RUN_CONFLICT' })).toThrow(code('CREATE_REJECTION'))
    expect(rejection({ requestState: 'unknown' })).toThrow(code('CREATE_REJECTION'))
  })

  it('gives a failure detail only for the held state and revision', () => {
    const status = { taskId: 'task', state: 'failed', revision: 2 } as const
    // Spreading `status` makes the detail agree with the held task, state and revision, so each
    // change below breaks one agreement.
    const detail = { ok: true, protocol: 'generation-failure-v1', ...status, reasonCode: 'CONTENT_POLICY_VIOLATION' }
    const clean = (value: object, httpStatus = 200) => cleanFailureDetail(value, { httpStatus, status })
    expect(clean(detail)).toEqual(detail)
    // A well-formed error answer gives null and does not throw, so a missing detail stays apart
    // from a contradictory one.
    expect(clean({ ok: false, protocol: detail.protocol, code: 'RATE_LIMITED' }, 429)).toBeNull()
    // Revision 1 is not the held 2, and a reason for canceling does not fit the state `failed`.
    for (const fields of [{ revision: 1 }, { reasonCode: null }, { reasonCode: 'GENERATION_CANCELED' }]) {
      expect(() => clean({ ...detail, ...fields })).toThrow(code('FAILURE_DETAIL'))
    }
  })
})

describe('a failure', () => {
  // The operation matters as much as the code: `EACCES` is told as a failed save of the material
  // during a download but of the task record during a status call. An aborted create is told as
  // not yet confirmed, since the request may have reached the service.
  it.each([
    ['ENOSPC', 'download', '存储空间不足'],
    ['EACCES', 'download', '素材保存失败'],
    ['EACCES', 'status', '任务记录保存失败'],
    ['GENERATION_RUN_V2_EXECUTION_OBSERVATION_CONFLICT', 'status', '任务记录校验失败'],
    ['MANUAL_GENERATION_ACCOUNT_CHANGED', 'result', '账号状态已变化'],
    ['GENERATION_RUN_V2_HTTP_ABORTED', 'download', '素材下载失败'],
    ['GENERATION_RUN_V2_HTTP_ABORTED', 'create', '结果尚未确认'],
  ])('%s during %s is told as %s', (localCode, operation, title) => {
    expect(interruptionMessage({ operation, localCode, category: category({ code: localCode }) })).toContain(title)
  })

  it('is a stop when the caller stopped, and an expiry when a success can be tried again', () => {
    // The same code without `aborted` is an ordinary interruption in the table above; the flag
    // alone turns it into a stop.
    expect(category({ code: 'GENERATION_RUN_V2_HTTP_ABORTED' }, { aborted: true })).toBe('stopped')
    // The outcome is a success, yet the failure is `NO_OUTPUT` and a new attempt is allowed.
    // Together these are told as an expired result.
    expect(message({ outcome: 'succeeded', canStartNewAttempt: true, failure: { code: 'NO_OUTPUT' } })).toContain(
      '原结果已过期',
    )
  })
})

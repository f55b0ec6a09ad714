/*
 * Checks two kinds of evidence: what is derived from the stored state of tool calls, and the
 * numbers of an input that was too large. The tool cases start from one executing call, override
 * the members that matter and compare the three evidence fields in order. The input cases share
 * one valid failure and the event built from it, and then spoil single fields.
 */
import { describe, expect, it } from 'vitest'
import {
  assistantInputLimitFailureFromProviderResultV1,
  assistantInputLimitRunEventExtrasV1,
  INPUT_LIMIT_CODE,
  validateAssistantInputLimitRunEventV1,
} from './input-limit.ts'
import {
  assistantToolFailureEvidenceFromProviderStateV1,
  assistantToolNameDigestV1,
  cleanAssistantToolFailureEvidenceV1,
} from './tool-failure.ts'

/**
 * A name missing here, such as `other` below, comes out with the risk `unknown`.
 */
const RISKS = { read: 'read-only', title: 'metadata', move: 'reversible-canvas' } as const
type ToolName = keyof typeof RISKS
const findRisk = (name: string) => RISKS[name as ToolName]

/**
 * By default a call that is executing, unclaimed and not yet submitted, which gives the stage
 * `execute`. `members` replaces whole fields, so an `owner` given there is not merged with the
 * default one.
 */
const tool = (name: string, members: object = {}) => ({
  nameDigest: assistantToolNameDigestV1(name),
  executionState: 'executing',
  submissionState: 'not-ready',
  owner: { state: 'prepared' },
  ...members,
})

function evidenceOf(...tools: object[]) {
  const input = { state: { tools }, toolNames: Object.keys(RISKS) }
  const { riskClass, stage, sideEffectBoundaryCrossed } = assistantToolFailureEvidenceFromProviderStateV1(
    input,
    findRisk,
  )
  return [riskClass, stage, sideEffectBoundaryCrossed]
}

describe('the evidence of a failed tool call', () => {
  // A report of no change: the status is an ending without effect and the count is zero. A receipt
  // beside it overrules the report.
  const rejected = { state: 'reported', result: { status: 'rejected', mutationCount: 0 } }

  // In the receipt case `read` sets the stage, since `submit-result` weighs 30 against 22 for
  // `move`, while the receipt on `move` sets the risk and the flag. In the case of the unknown
  // tool both calls are executing, and `other` wins with 13 against 10.
  it.each([
    ['no call was under way', [tool('move', { executionState: 'requested' })], ['unknown', 'continuation', false]],
    ['a page held the canvas', [tool('move', { owner: { state: 'claimed' } })], ['reversible-canvas', 'execute', true]],
    ['the page changed nothing', [tool('move', { owner: rejected })], ['reversible-canvas', 'persist-result', false]],
    [
      'a receipt proves the change',
      [tool('move', { owner: { ...rejected, receipt: {} } }), tool('read', { submissionState: 'submitting' })],
      ['reversible-canvas', 'submit-result', true],
    ],
    ['the tool is not known', [tool('read'), tool('other')], ['unknown', 'execute', false]],
    ['a title was being written', [tool('title')], ['metadata', 'execute', true]],
  ])('says so when %s', (_case, tools, evidence) => expect(evidenceOf(...tools)).toEqual(evidence))

  it('is refused with more than it may hold', () => {
    const evidence = { riskClass: 'metadata', stage: 'execute', sideEffectBoundaryCrossed: true }
    expect(cleanAssistantToolFailureEvidenceV1(evidence)).toEqual(evidence)
    for (const wrong of [{ more: 1 }, { stage: 'submitted' }, { sideEffectBoundaryCrossed: 'true' }]) {
      expect(() => cleanAssistantToolFailureEvidenceV1({ ...evidence, ...wrong })).toThrow('EVIDENCE_INVALID')
    }
    // One call more than the 64 that are accepted.
    expect(() => evidenceOf(...Array.from({ length: 65 }, () => tool('read')))).toThrow('EVIDENCE_INVALID')
  })
})

describe('an input that is too large', () => {
  // Both numbers sit on their lowest accepted values, so 2047 below falls just under the bound.
  const failure = { code: INPUT_LIMIT_CODE, admissionTokens: 0, maxInputTokens: 2048, retryable: false, stage: 'start' }
  const event = {
    kind: 'model-request-failed',
    reasonCode: INPUT_LIMIT_CODE,
    ...assistantInputLimitRunEventExtrasV1(failure),
  }
  // Passes the reason on in the error, so that a test can look for it in the message.
  const invalid = (reason = '') => {
    throw new Error(reason)
  }

  it('keeps its numbers from the service to the event and back', () => {
    // Other fields of a provider's result, here `output`, are tolerated and dropped.
    expect(assistantInputLimitFailureFromProviderResultV1({ ...failure, output: '' })).toEqual(failure)
    expect(validateAssistantInputLimitRunEventV1(event, invalid)).toEqual(failure)
    for (const wrong of [{ maxInputTokens: 2047 }, { retryable: true }, { stage: 'stream' }]) {
      expect(assistantInputLimitRunEventExtrasV1({ ...failure, ...wrong })).toBeNull()
    }
  })

  it('cannot be claimed by another event', () => {
    // The event still carries the numbers and the stage, so it claims evidence that its reason
    // code does not support.
    expect(() => validateAssistantInputLimitRunEventV1({ ...event, reasonCode: 'OTHER' }, invalid)).toThrow('evidence')
    // Nothing is claimed here, so the answer is null and `invalid` is not called.
    expect(validateAssistantInputLimitRunEventV1({ kind: 'model-request-failed' }, invalid)).toBeNull()
  })
})

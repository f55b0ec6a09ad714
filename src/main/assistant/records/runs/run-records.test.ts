/*
 * Pins down what the record cleaners of a run accept and refuse, how events move a run's status
 * and which records may follow its end. Accepted cases expect the output to equal the input, which
 * shows that no given member is lost or altered. Refusals mostly change one part of a valid
 * record; `toThrow` with a string matches a substring, so they name just the telling piece of the
 * error.
 */
import { describe, expect, it } from 'vitest'
import { changed, HEX } from '#shared/models/protocols/testing.ts'
import { cleanExecutionReference } from './clean-execution.ts'
import { cleanUsage } from './clean-item.ts'
import { cleanGoalRevisionTransition, cleanLateEvidence, cleanRunCreate } from './clean-run.ts'
import { assistantRunStatusForEventV1, cleanRuntimeEvent, validReplayedTerminalTail } from './run-event.ts'
import { CREATION, RUN } from './testing.ts'

describe('the facts of a run', () => {
  it('hold a goal of 2,000 characters, however many units those take', () => {
    // Each emoji takes two UTF-16 units, so the summary has length 4000 but 2000 code points, just
    // at the limit. The table below goes one over it with 2001 plain letters.
    const goal = { ...CREATION.goal, summary: '😀'.repeat(2000) }
    expect(cleanRunCreate({ ...CREATION, goal })).toEqual({ ...CREATION, goal })
  })

  // A row gives a path into the valid creation, the value put there and the expected error. `more`
  // is a key the record doesn't know, and the bad `runId` fails with a code of the scope, not of
  // the run store.
  it.each([
    ['goal.revision', 2, 'RUN_STORE_TRANSITION_INVALID: new run goal revision must be 1'],
    ['goal.summary', 'a'.repeat(2001), 'RUN_STORE_TRANSITION_INVALID: run goal summary is invalid or too long'],
    ['runtimeProtocol', 'main-harness-v2', 'RUN_STORE_HARNESS_PROTOCOL_INVALID'],
    ['more', 1, 'RUN_STORE_TRANSITION_INVALID: run creation contains unknown keys'],
    ['scope.runId', 'a/b', 'ASSISTANT_RUNTIME_SCOPE_INVALID'],
  ])('are refused with %s %s', (path, member, error) => {
    expect(() => cleanRunCreate(changed(CREATION, path, member))).toThrow(error)
  })

  it('never invent what a model used', () => {
    // Usage without counts stays without them, and an unknown usage may not bring a count, not
    // even 0.
    expect(cleanUsage({ status: 'reported' })).toEqual({ status: 'reported' })
    expect(() => cleanUsage({ status: 'unknown', totalTokens: 0 })).toThrow('invented counts')
  })

  // Seventeen entries or a capital letter fail on the keys, -1 on the values.
  it.each([
    [Object.fromEntries(Array.from({ length: 17 }, (_, index) => [`n${index}`, 1])), 'keys'],
    [{ Tokens: 1 }, 'keys'],
    [{ tokens: -1 }, 'values'],
  ])('hold only counts as numbers: %o', (numericEvidence, part) => {
    const late = { lateEventId: 'e', goalRevision: 1, reason: 'stop', eventDigest: HEX, numericEvidence, occurredAt: 1 }
    expect(() => cleanLateEvidence(late)).toThrow(`late numeric evidence ${part} are invalid`)
  })
})

describe('a revised goal', () => {
  // Valid as it stands: revision 3 is followed by 4, and the preserved reference is committed.
  // Below, 5 leaves a gap, and `authorized` tells of something not yet carried out.
  const transition = {
    schema: 'assistant-goal-revision-transition-v1',
    scope: RUN,
    supersededRevision: 3,
    nextGoal: { revision: 4, summary: '更亮', sourceMessageId: 'm2' },
    invalidated: { grantRefs: [], actionIntentRefs: [], itemIds: [] },
    preservedExecutionTruthRefs: [{ owner: 'generation-task', state: 'committed' }],
    requiresAbort: true,
    transitionedAt: 1,
  }

  it('keeps what was carried out, and nothing that was only intended', () => {
    expect(cleanGoalRevisionTransition(transition)).toEqual(transition)
    expect(() => cleanGoalRevisionTransition(changed(transition, 'nextGoal.revision', 5))).toThrow('not contiguous')
    const intended = changed(transition, 'preservedExecutionTruthRefs.0.state', 'authorized')
    expect(() => cleanGoalRevisionTransition(intended)).toThrow('uncommitted execution intent')
  })
})

describe('an execution reference', () => {
  // The state is left out so that each case can add its own.
  const media = { owner: 'local-media-task', actionId: 'a', executionKey: 'e', receiptId: 'r', readbackDigest: HEX }

  it('of a local medium stands complete and alone', () => {
    expect(cleanExecutionReference({ ...media, state: 'verified' })).toEqual({ ...media, state: 'verified' })
    for (const wrong of [{ state: 'committed' }, { state: 'verified', undoTransactionId: 'u' }]) {
      expect(() => cleanExecutionReference({ ...media, ...wrong })).toThrow('RUN_STORE_EXECUTION_EVIDENCE_MISSING')
    }
  })
})

describe('an event of a run', () => {
  // Each case spreads its members over this event, so a row with a `kind` replaces
  // `model-request-failed`.
  const event = { eventId: 'e1', scope: RUN, goalRevision: 1, kind: 'model-request-failed', at: 1 }
  const toolFailureEvidence = { riskClass: 'metadata', stage: 'execute', sideEffectBoundaryCrossed: false }
  // A limit of 2048 is kept and 2047 refused, so the two tables meet at the boundary.
  const inputLimit = (maxInputTokens: number) => ({
    reasonCode: 'PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED',
    inputLimitStage: 'start',
    numericEvidence: { admissionTokens: 9000, maxInputTokens },
  })

  it.each([
    inputLimit(2048),
    { toolFailureEvidence, reasonCode: 'PROVIDER_STREAM_TOOL_RESULT_UNCERTAIN' },
    { toolFailureEvidence, reasonCode: 'PROVIDER_TOOL_RECOVERY_REQUIRED' },
    { kind: 'clarification-answered', sourceMessageId: 'm2', itemId: 'i1' },
  ])('is kept whole %#', (members) => {
    expect(cleanRuntimeEvent({ ...event, ...members })).toEqual({ ...event, ...members })
  })

  // Rows without a `kind` keep the failed request, where a timeout doesn't count as a tool
  // failure. `run-paused` stands in neither status table.
  it.each([
    [inputLimit(2047), 'input limit event evidence is invalid'],
    [{ toolFailureEvidence, reasonCode: 'PROVIDER_STREAM_TIMEOUT' }, 'not bound to a tool failure event'],
    [{ kind: 'route-frozen', sourceMessageId: 'm2' }, 'only valid on a user-input process boundary'],
    [{ kind: 'clarification-answered' }, 'requires one source message id'],
    [{ kind: 'context-assembly-finalized' }, 'durable safe projection'],
    [{ kind: 'confirmation-required', actionIntent: {} }, 'deterministic move intent'],
    [{ kind: 'run-paused' }, 'event kind is invalid'],
  ])('%# is refused: %s', (members, text) => {
    expect(() => cleanRuntimeEvent({ ...event, ...members })).toThrow(text)
  })

  it('moves the status, or leaves it', () => {
    const after = (kind: Parameters<typeof assistantRunStatusForEventV1>[1]['kind']) =>
      assistantRunStatusForEventV1('planning', { kind })
    // These three kinds bring no status of their own, so `planning` stays; the two checked after
    // them move it.
    expect(['thread-bound', 'item-delta', 'goal-revised'].map((kind) => after(kind as 'item-delta'))).toEqual(
      Array(3).fill('planning'),
    )
    expect(after('provider-start-confirmation-waiting')).toBe('waiting-recovery')
    expect(after('execution-reference-added')).toBe('verifying')
  })

  it('ends the journal but for what may come late', () => {
    // The outer kind may follow the end, but the event it wraps is not an
    // `execution-reference-added`, so the record is refused.
    const evidence = { kind: 'terminal-execution-reference-added', payload: { event: { kind: 'run-failed' } } }
    expect(validReplayedTerminalTail({ kind: 'harness-media-upload-recorded', payload: null })).toBe(true)
    expect(validReplayedTerminalTail({ kind: 'runtime-event', payload: null })).toBe(false)
    expect(validReplayedTerminalTail(evidence)).toBe(false)
  })
})

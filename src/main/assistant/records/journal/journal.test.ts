/*
 * Pins down how a list of journal events adds up to a phase or is refused, and which further event
 * a run in a given state takes. Small builders make the events as loosely typed objects, so that a
 * broken one can be written as easily as a good one. The list then goes one of two ways: `replay`
 * wraps it in a snapshot and reads the whole of it, while `aRun` puts it into a partial run state
 * to which `apply` offers one more event.
 */
import { describe, expect, test } from 'vitest'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { DerivedRunState, RunDraft } from '../runs/types.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { applyHarnessEvent, runtimeProtocol } from './apply-event.ts'
import { replayHarnessJournal } from './replay.ts'

const RUN_ID = 'run-1'
/**
 * Must be the prefix and 48 lower-case hex digits: with any other shape `asks` is refused as
 * malformed, before its effect on the phase can be tested.
 */
const CONFIRMATION_ID = `model-turn-${'a'.repeat(48)}`
const event = (type: string, payload: object = {}) => ({ taskId: RUN_ID, type, payload })
const started = event('task-started', { messages: [] })
const turn = (index = 1) => event('turn-started', { id: `turn-${index}`, index })
const answer = (...callIds: string[]) =>
  event('turn-result', {
    id: 'turn-1',
    message: { text: '', toolCalls: callIds.map((id) => ({ id, name: 'read', args: {} })) },
  })
const ready = { status: 'ready', executionRef: 'plan' }
/**
 * Serves both as a preparation and as a result, since a call that never began may end just when
 * both are rejections without effect.
 */
const refusal = { status: 'rejected', effects: 'none', content: 'no' }
const prepared = (preparation: object, callId = 'c1') => event('tool-prepared', { callId, prepared: preparation })
const result = (outcome: object, callId = 'c1') => event('tool-result', { callId, result: outcome })
const begun = event('tool-started', { callId: 'c1', prepared: ready })
const ended = event('task-ended', { status: 'completed', reason: null })
const asks = event('model-confirmation-required', { id: 'turn-1', confirmationId: CONFIRMATION_ID })
const paused = event('model-response-paused', { id: 'turn-1' })
const goal = (revision: number) =>
  event('goal-input-applied', {
    revision,
    sourceMessageId: `m${revision}`,
    body: 'more',
    sourceMessageDigest: 'd',
    afterTurnId: 'turn-1',
  })

/**
 * `more` is spread last, so a case can override the version that otherwise matches the number of
 * events.
 */
const replay = (events: readonly object[], more: object = {}) =>
  replayHarnessJournal({ version: events.length, events, ...more }, RUN_ID)

// The rows with a stop intent show the precedence: it hides a turn at work, but an end that the
// journal records hides the intent, so `started, ended` gives 'completed'.
test.each<[string, readonly object[], string, object?]>([
  ['nothing', [], 'idle'],
  ['a turn at work', [started, turn()], 'working'],
  ['a turn that waits for the user', [started, turn(), asks], 'waiting-confirmation'],
  ['the same turn, answered', [started, turn(), asks, answer('c1')], 'working'],
  ['a turn that nobody can observe', [started, turn(), paused], 'waiting-recovery'],
  [
    'a call that waits for the user',
    [started, turn(), answer('c1'), prepared({ status: 'confirmation-required' })],
    'waiting-confirmation',
  ],
  [
    'the same call, prepared again',
    [started, turn(), answer('c1'), prepared({ status: 'confirmation-required' }), prepared(ready)],
    'working',
  ],
  ['a run with a stop intent', [started, turn()], 'stopped', { stopRequested: true }],
  ['an ended task of a stopped run', [started, ended], 'completed', { stopRequested: true }],
])('%s is in its phase', (_name, events, phase, more) => {
  expect(replay(events, more).phase).toBe(phase)
})

// Every failure inside the replay leaves with the same code, so a row cannot tell which rule
// refused it. Keep a new journal valid in all but the one respect its name gives, or it may pass
// for another reason.
test.each<[string, readonly object[], object?]>([
  ['a version that is not the number of events', [started], { version: 2 }],
  ['a key too many', [{ ...started, more: 1 }]],
  ['an end without a reason', [started, event('task-ended', { status: 'completed' })]],
  ["another task's event", [{ ...started, taskId: 'run-2' }]],
  ['an event before the start', [turn()]],
  ['an event after the end', [started, ended, turn()]],
  ['a turn before the last one has ended', [started, turn(1), turn(2)]],
  ['a call id that repeats', [started, turn(), answer('c1', 'c1')]],
  ['a start without a ready preparation', [started, turn(), answer('c1'), prepared(refusal), begun]],
  [
    'a result of a call that was ready and never began',
    [started, turn(), answer('c1'), prepared(ready), result(refusal)],
  ],
  ['a second result', [started, turn(), answer('c1'), prepared(refusal), result(refusal), result(refusal)]],
  ['a goal that does not follow the last one', [started, turn(), answer(), goal(3), goal(3)]],
])('a journal with %s is refused', (_name, events, more) => {
  expect(() => replay(events, more)).toThrow('HARNESS_JOURNAL_INVALID')
})

test('refusals count in a row, and a new goal starts the count anew', () => {
  const refused = [started, turn(), answer('c1', 'c2'), prepared(refusal), result(refusal)]
  const again = [...refused, prepared(refusal, 'c2'), result(refusal, 'c2')]
  // c1 brings the count to 1 and c2 to 2; the goal of revision 2 then sets it to 0, though the
  // refused results stay in the journal.
  expect(replay(again).consecutiveRejections).toBe(2)
  expect(replay([...again, goal(2)]).consecutiveRejections).toBe(0)
})

describe('a run takes an event', () => {
  const runDigest = '1'.repeat(64)
  const scope = { runId: RUN_ID }
  const offer = { registryRevision: 'main-canvas-tools-v50', confirmationId: 'offer' }
  const request = { message: { sourceMessageId: 'm2' } }

  // `changes` replaces whole top-level members, while `record` overrides single fields of the
  // record. A fixture that changes `modelSession` must therefore repeat the budget offer.
  function aRun(events: readonly object[], changes: object = {}, record: object = {}): DerivedRunState {
    const state = {
      record: { scope, runtimeProtocol: MAIN_HARNESS_PROTOCOL, runDigest, status: 'executing', ...record },
      bindingDigest: 'b',
      harness: { version: events.length, events },
      modelSession: { budgetOffer: offer, turns: {} },
      mainMessageMediaPreparation: { phase: 'ready', intent: { budgetOfferId: 'offer', runDigest, sources: [] } },
      ...changes,
    }
    // The state holds only what these cases need, so the compiler cannot tell when
    // `applyHarnessEvent` starts to read a member that is absent here.
    return state as unknown as DerivedRunState
  }

  function apply(state: DerivedRunState, next: object, changes: object = {}): RunDraft {
    // A shallow copy: members assigned on the draft leave `state` as it was, but nested objects
    // are shared by both.
    const draft: RunDraft = { ...state }
    const payload = {
      protocol: MAIN_HARNESS_PROTOCOL,
      version: state.harness!.version + 1,
      eventJson: canonicalJson(next),
      now: 1,
      ...changes,
    }
    applyHarnessEvent(draft, payload, { sequence: 9, lastDigest: 'e'.repeat(64) })
    return draft
  }

  const called = [started, turn(), answer('c1')]
  const stopped = { stopIntent: {} }
  const pendingGoal = { mainGoalInputs: { requests: [request], applications: [] } }
  const sent = { modelSession: { budgetOffer: offer, turns: { 'turn-1': { dispatched: true } } } }
  const offered = {
    modelSession: {
      budgetOffer: offer,
      turns: { 'turn-1': { approval: { offer: { confirmationId: CONFIRMATION_ID } } } },
    },
  }
  // The refusal names the message of the goal that displaces the call: 'm2' is the waiting one and
  // is taken, 'm3' is not.
  const superseding = (sourceMessageId: string) => prepared({ ...refusal, supersededBy: sourceMessageId })

  test.each<[string, DerivedRunState, object]>([
    ['a turn once the media are ready', aRun([started]), turn()],
    [
      'the outcome of a tool after the stop',
      aRun([...called, prepared(ready), begun], {}, stopped),
      result({ status: 'uncertain', effects: 'unknown', content: '' }),
    ],
    ['a call that a waiting goal supersedes', aRun(called, pendingGoal), superseding('m2')],
    ['the pause of a turn that was sent', aRun([started, turn()], sent), paused],
    ['the wait for an offered charge', aRun([started, turn()], offered), asks],
  ])('%s', (_name, state, next) => {
    const { harness } = apply(state, next)
    expect(harness!.events.at(-1)).toEqual(next)
    // The state had no `records`, so the list holds just the new entry. Its sequence and digest
    // are those handed to `applyHarnessEvent`; a state of one event gives it version 2.
    expect(harness!.records).toEqual([{ version: harness!.version, sequence: 9, eventDigest: 'e'.repeat(64) }])
  })

  test('and a paused turn shows in its status', () => {
    expect(apply(aRun([started, turn()], sent), paused).record.status).toBe('waiting-recovery')
  })

  // Adding a space after the first colon keeps the JSON value and changes only its text, which is
  // what the canonical check must notice.
  const text = canonicalJson(turn())
  // Several rows are a taken event from the table above with one condition changed: the pause
  // without `dispatched`, the confirmation without an approval offer, the superseding refusal with
  // another message.
  test.each<[string, string, DerivedRunState, object, object?]>([
    ['of a settled run', 'OWNER_INVALID', aRun([started], {}, { terminal: {} }), turn()],
    ['at a version that is taken', 'VERSION_CONFLICT', aRun([started]), turn(), { version: 1 }],
    [
      'that is not written canonically',
      'INPUT_INVALID',
      aRun([started]),
      turn(),
      { eventJson: text.replace(':', ': ') },
    ],
    ['of another run', 'IDENTITY_CONFLICT', aRun([started]), { ...turn(), taskId: 'run-2' }],
    ['that applies a goal by itself', 'GOAL_OWNER_REQUIRED', aRun(called), goal(2)],
    ['that names the wrong goal', 'GOAL_OWNER_REQUIRED', aRun(called, pendingGoal), superseding('m3')],
    ['that ends the task under a new goal', 'GOAL_PENDING', aRun([started], pendingGoal), ended],
    ['that begins a tool after the stop', 'STOPPED', aRun([...called, prepared(ready)], {}, stopped), begun],
    ['that pauses a turn which may still be sent', 'MODEL_RECOVERY_POLICY', aRun([started, turn()]), paused],
    ['that waits for a charge nobody offered', 'MODEL_APPROVAL', aRun([started, turn()], sent), asks],
  ])('but none %s', (_name, reason, state, next, changes) => {
    expect(() => apply(state, next, changes)).toThrow(
      `RUN_STORE_HARNESS_${reason}: Main Harness journal contract failed`,
    )
  })

  test('and no first turn before the media of the message are in place', () => {
    const waiting = aRun([started], { mainMessageMediaPreparation: { phase: 'preparing' } })
    // This refusal has no `RUN_STORE_HARNESS_` prefix, so it cannot be a row of the table above.
    expect(() => apply(waiting, turn())).toThrow('HARNESS_MESSAGE_MEDIA_PREPARATION_NOT_READY')
  })
})

test('only a model task runs in the loop', () => {
  expect(runtimeProtocol(undefined, 'discussion')).toBeUndefined()
  expect(runtimeProtocol(MAIN_HARNESS_PROTOCOL, 'model-task')).toBe(MAIN_HARNESS_PROTOCOL)
  expect(() => runtimeProtocol(MAIN_HARNESS_PROTOCOL, 'discussion')).toThrow('RUN_STORE_HARNESS_PROTOCOL_INVALID')
})

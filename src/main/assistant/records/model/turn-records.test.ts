/*
 * Runs the turn record reducer over a request and its answer, then over records that are
 * malformed, out of order or at odds with each other. The fixtures at the top are shared; each
 * case wraps them in a new draft through aRun, so no case sees the result of another. The last
 * group tests terminal evidence, both by itself and as part of an answer.
 */
import { describe, expect, it } from 'vitest'
import { changed } from '#shared/assistant/model/testing.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { DerivedRunState, RunDraft } from '../runs/types.ts'
import { cleanTerminalEvidence, fromEvent, sameTerminal } from './terminal-evidence.ts'
import { createWire, RUN_DIGEST, type WireOptions } from './testing.ts'
import { applyModelTurnRecord } from './turn-records.ts'
import type { ModelTurnRecords } from './types.ts'

const wire = createWire()
const request = wire.request()
const { status, event, result } = wire.completed(request, {
  toolCalls: [{ id: 'c1', name: 'look', argumentsText: '{"at":1}' }],
})
const snapshot = fromEvent(event, request, wire.turnAck(request))

/**
 * lastDigest is the part that matters here: it comes back as resultEventDigest on the completed
 * turn.
 */
const cursor = { sequence: 5, lastDigest: '5'.repeat(64) }

/**
 * text can be given apart from value, which is how a case feeds in JSON that is not canonical. The
 * reducer writes to the draft, so the new turns are read from there.
 */
function record(draft: RunDraft, phase: 'request' | 'result', value: unknown, text = canonicalJson(value)) {
  applyModelTurnRecord(draft, { protocol: 'main-model-turn-records-v1', phase, dataJson: text, now: 1 }, cursor)
  return draft.modelTurns!
}
/**
 * The cast allows a draft with only a few fields. Without an argument the modelTurns key is
 * absent, and the reducer starts from NO_MODEL_TURNS.
 */
const aRun = (modelTurns?: ModelTurnRecords): RunDraft => {
  const run = { runtimeProtocol: 'main-harness-v1', runDigest: RUN_DIGEST }
  return { record: run, bindingDigest: 'b', ...(modelTurns && { modelTurns }) } as unknown as DerivedRunState
}
const prepared = record(aRun(), 'request', request)
const answer = { localTurnId: 'turn-1', status, result }

it('keeps a turn before it is sent, and its answer with the calls and the record that proved it', () => {
  const { version, turns } = record(aRun(prepared), 'result', answer)
  // The request made version 1 and the result makes version 2.
  expect(version).toBe(2)
  expect(turns).toEqual([
    {
      request,
      requestJson: canonicalJson(request),
      completed: { ...answer, calls: [{ id: 'c1', name: 'look', args: { at: 1 } }] },
      resultJson: canonicalJson(answer),
      resultEventDigest: cursor.lastDigest,
    },
  ])
  // Completing a turn works on a copy of the list, so the earlier records still show it open.
  expect(prepared.turns[0]!.completed).toBeUndefined()
})

// Each value gets past the checks that come before the one it is meant for. The request under the
// other run digest is sound in itself and fails only against the draft's run. With localTurnId
// turn-2 the input still holds the client turn id derived from turn-1, so the binding fails.
it.each<[string, unknown]>([
  ['HARNESS_MODEL_RECORD_INVALID', { ...request, more: 1 }],
  ['HARNESS_MODEL_RECORD_IDENTITY', { ...request, goalRevision: 0 }],
  ['HARNESS_MODEL_RECORD_IDENTITY', createWire({ runDigest: '2'.repeat(64) }).request()],
  ['HARNESS_MODEL_RECORD_TASK_BINDING', { ...request, localTurnId: 'turn-2' }],
  ['HARNESS_MODEL_RECORD_TASK_BINDING', { ...request, taskBinding: wire.ackOf('closed') }],
  ['HARNESS_MODEL_RECORD_INPUT', { ...request, requestDigest: RUN_DIGEST }],
  ['HARNESS_MODEL_RECORD_INPUT', wire.request('turn-1', { turnIndex: 17, previousTurnId: 'x' })],
  ['HARNESS_MODEL_RECORD_INPUT', changed(request, 'capability.toolRequests', false)],
])('refuses a request with %s', (code, value) => {
  expect(() => record(aRun(), 'request', value)).toThrow(`${code}: Private model turn record is invalid`)
})

it('refuses a text that is not canonical, and a second record for what stands', () => {
  // The added space leaves the JSON valid and its value unchanged, so only the comparison with the
  // canonical text can refuse it.
  const text = canonicalJson(request).replace(':', ': ')
  expect(() => record(aRun(), 'request', null, text)).toThrow('HARNESS_MODEL_RECORD_INVALID')
  // Goal revision 2 is valid by itself; the refusal comes from the local turn id, which is already
  // taken.
  expect(() => record(aRun(prepared), 'request', { ...request, goalRevision: 2 })).toThrow('RECORD_IDENTITY')
  const completed = record(aRun(prepared), 'result', answer)
  // The snapshot would be good evidence for an open turn, but this one already has its answer. The
  // next line has no request at all, and both end in the same code.
  expect(() => record(aRun(completed), 'result', { ...answer, status: snapshot })).toThrow('RECORD_RESULT_IDENTITY')
  expect(() => record(aRun(), 'result', answer)).toThrow('RECORD_RESULT_IDENTITY')
})

it.each([
  ['HARNESS_MODEL_RECORD_RESULT_IDENTITY', changed(answer, 'status.completedAt', null)],
  ['HARNESS_MODEL_RECORD_RESULT_IDENTITY', changed(answer, 'status.turnIndex', 2)],
  ['HARNESS_MODEL_RECORD_RESULT_RETENTION', changed(answer, 'status.resultExpiresAt', '2026-01-01T01:00:01Z')],
])('refuses an answer with %s', (code, value) => {
  expect(() => record(aRun(prepared), 'result', value)).toThrow(code)
})
// Retention is compared as parsed time, so written-out milliseconds make no difference, while the
// one second more in the table above is refused.
it('reads the same moment in either form', () => {
  const value = changed(answer, 'status.resultExpiresAt', '2026-01-01T01:00:00.000Z')
  expect(record(aRun(prepared), 'result', value).version).toBe(2)
})

describe("the stream's own terminal event", () => {
  it('stands for a status', () => {
    expect(sameTerminal(snapshot, status)).toBe(true)
    expect(record(aRun(prepared), 'result', { ...answer, status: snapshot }).turns[0]!.completed).toBeDefined()
    expect(cleanTerminalEvidence(status, request)).toEqual(status)
  })
  // The event inside the snapshot is left alone, so the rebuilt copy still says completed and 4
  // and has no extra key. Each edit then shows as a difference in the canonical text.
  it.each([
    ['state', 'failed'],
    ['terminalSequence', 5],
    ['more', 1],
  ])('is refused with another %s', (key, value) => {
    expect(() => cleanTerminalEvidence({ ...snapshot, [key]: value }, request)).toThrow('TERMINAL_UNCONFIRMED')
  })
  // The first case expects a code that fail does not throw: the codec stops that event before
  // fromEvent compares the turn ids.
  it.each<[string, unknown, WireOptions, string]>([
    ['an event of another turn', { ...event, turnId: 'service-2' }, {}, 'MODEL_TURN_V2_UNCONFIRMED'],
    [
      'an event that ends nothing',
      { ...event, type: 'answer_delta', payload: { text: 'a' } },
      {},
      'HARNESS_MODEL_TERMINAL_UNCONFIRMED',
    ],
    [
      'a model whose status must be read',
      event,
      { fundingObservation: 'status-get-v1' },
      'HARNESS_MODEL_TERMINAL_UNCONFIRMED',
    ],
  ])('is not made of %s', (_, value, options, code) => {
    // The acknowledgement may come from the shared request, because these options leave the run
    // digest alone and the client ids match.
    const own = createWire(options)
    expect(() => fromEvent(value, own.request(), own.turnAck(request))).toThrow(code)
  })
})

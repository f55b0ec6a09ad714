/*
 * Tests how a run's model session takes in events: which it records, which it recognises as
 * repeats and which it refuses. Events go in through the port state's write, and the tests look at
 * the session afterwards or at the error. Two helpers bring a turn to a known point, one to its
 * admission and the other through dispatch and ack, because the order of events decides what the
 * session accepts next.
 */
import { describe, expect, it, test } from 'vitest'
import { sha256, utf8Length } from '#primitives'
import { changed } from '#shared/assistant/model/testing.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { grantFor } from '../../records/model/session-facts.ts'
import type { ModelSessionEvent, StreamRecord } from '../../records/model/types.ts'
import { refusalResponse } from '../../records/policy/billing-refusal.ts'
import { SCOPE } from '../run-methods/testing.ts'
import { createModelPortState } from './port-state.ts'
import { createPortRun, type PortRunOptions } from './testing.ts'

const TURN = { localTurnId: 'turn-1' } as const

/** A run whose turn has been admitted. */
async function anAdmittedTurn(options: PortRunOptions = {}) {
  const port = createPortRun(options)
  await port.createTask()
  const request = port.turnRequest()
  await port.state.saveRequest(request)
  await port.state.write({ type: 'turn-admission', ...TURN, admission: port.wire.admissionOf(request) })
  // A function and not a value, so each call shows the turn as it stands after the latest write.
  const turn = () => port.run.state.modelSession!.turns[TURN.localTurnId]!
  return { ...port, request, turn, ...port.wire.completed(request) }
}

/**
 * Takes an admitted turn through dispatch and ack, the point from which stream events and statuses
 * are written for it.
 */
async function aStartedTurn(options: PortRunOptions = {}) {
  const port = await anAdmittedTurn(options)
  await port.state.write({ type: 'turn-dispatched', ...TURN })
  await port.state.write({ type: 'turn-ack', ...TURN, ack: port.wire.turnAck(port.request) })
  return port
}

/**
 * Size and digest are computed from the canonical text of the event, so equal events give equal
 * records, and a record with another digest no longer fits its event.
 */
const recordOf = (event: object, sequence: number, terminal: unknown = null) => {
  const text = canonicalJson(event)
  return { sequence, terminal, bytes: utf8Length(text), sha256: sha256(text) } as StreamRecord
}
/**
 * Sequences start at 1: deltas(3) holds the indexes 0, 1 and 2 under the sequences 1, 2 and 3.
 */
const deltas = (count: number) => Array.from({ length: count }, (_, index) => recordOf({ index }, index + 1))

test('the same event is written once, and no other one takes its place', async () => {
  const { state, run, runtimeStore } = createPortRun()
  expect(await state.session()).toMatchObject({ version: 0, turns: {} })
  // No task has been created in this run yet, so there is nothing to grant a turn under.
  await expect(async () => grantFor(await state.session())).rejects.toThrow('HARNESS_MODEL_SESSION_TASK_UNKNOWN')
  const port = await anAdmittedTurn()
  const { events, version } = await port.state.session()
  // The session keeps its events as JSON text, so the first one can be parsed and written again as
  // it was.
  expect(await port.state.write(JSON.parse(events![0]!) as ModelSessionEvent)).toMatchObject({ duplicate: true })

  const { appendHarnessModelSession } = port.runtimeStore.runStore
  // By now the session is past version 1. With the same outdated version, a repeat of the recorded
  // event is reported as a duplicate, while a different event is refused for its version.
  const old = { scope: SCOPE, expectedVersion: 1, now: 1 }
  expect(await appendHarnessModelSession({ ...old, eventJson: events![1]! })).toMatchObject({ duplicate: true })
  const other = canonicalJson({ type: 'task-dispatched' })
  await expect(appendHarnessModelSession({ ...old, eventJson: other })).rejects.toThrow('HARNESS_MODEL_SESSION_VERSION')
  // Neither the repeats nor the refused event moved the version.
  expect((await port.state.session()).version).toBe(version)

  // This is the first run again, not the one with the admitted turn. Once its binding digest is
  // gone, even reading its session is refused.
  run.state = { ...run.state, bindingDigest: undefined }
  await expect(runtimeStore.runStore.readHarnessModelSession({ scope: SCOPE })).rejects.toThrow('SESSION_OWNER')
})

test('a claim that another port made meanwhile is not made again', async () => {
  const { state, runtimeStore } = await anAdmittedTurn()
  // A second port over the same store and scope, so its writes reach the session without passing
  // through the first port.
  const other = createModelPortState({ scope: SCOPE, runtimeStore, clock: () => 2 })
  const claim = { type: 'turn-dispatched', ...TURN } as const
  expect(await other.write(claim)).toMatchObject({ duplicate: false })
  await other.write({ type: 'cancel-requested', body: { appId: 'app', clientCancelId: 'cancel-1' } })
  // The late claim returns the current session, including the cancel request written after the
  // claim it repeats. The duplicate flag tells the caller that the dispatch is not its own to
  // send.
  expect(await state.write(claim)).toMatchObject({ duplicate: true, session: { cancel: { ack: null } } })
})

describe('no work begins', () => {
  const dispatch = { type: 'turn-dispatched', ...TURN } as const
  test('after a stop, which can still be carried out', async () => {
    const { run, state, wire } = await anAdmittedTurn()
    // Empty objects are enough here, since the test only needs a stop intent and a terminal to be
    // present.
    run.change({ stopIntent: {} as never, terminal: {} as never })
    await expect(state.write(dispatch)).rejects.toThrow('HARNESS_MODEL_SESSION_INACTIVE')
    // These two writes have to succeed on the stopped run: only new work is refused, while the
    // cancel request and the closed status are still recorded.
    await state.write({ type: 'cancel-requested', body: { appId: 'app', clientCancelId: 'cancel-1' } })
    await state.write({ type: 'task-status', status: wire.taskStatus(2, 0, 'closed') })
  })
  test('once the task is being closed', async () => {
    const { state } = await anAdmittedTurn()
    await state.write({ type: 'close-requested', body: { appId: 'app', clientCloseId: 'close-1' } })
    await expect(state.write(dispatch)).rejects.toThrow('HARNESS_MODEL_SESSION_INACTIVE')
  })
  test('for a goal that nobody approved', async () => {
    const { run, state } = await anAdmittedTurn()
    // The goal moves to revision 2 after the task was authorized, so the dispatch no longer stands
    // under an approved goal.
    run.change({ goal: { revision: 2, summary: 'More', sourceMessageId: 'm2' } })
    await expect(state.write(dispatch)).rejects.toThrow('HARNESS_MODEL_SESSION_GOAL')
  })
  test('when the task has no turn left, or may not go on', async () => {
    const full = await anAdmittedTurn()
    await full.state.write({ type: 'task-status', status: full.wire.taskStatus(2, 16) })
    await expect(full.state.write(dispatch)).rejects.toThrow('MODEL_TASK_V4_UNCONFIRMED')
    const held = await anAdmittedTurn()
    // Only the continuation is overridden, so this refusal comes from the demand for a review and
    // not from the number of turns.
    const status = { ...held.wire.taskStatus(2), continuation: 'review_required' } as const
    await held.state.write({ type: 'task-status', status })
    await expect(held.state.write(dispatch)).rejects.toThrow('MODEL_TASK_V4_UNCONFIRMED')
  })
  test('twice', async () => {
    const { state, wire, request } = await aStartedTurn()
    // Repeating the identical dispatch is a duplicate and does no harm. An admission that differs
    // from the recorded one is a conflict, because it would change terms the turn has already
    // started under.
    expect(await state.write(dispatch)).toMatchObject({ duplicate: true })
    const admission = wire.admissionOf(request, '0.7')
    await expect(state.write({ type: 'turn-admission', ...TURN, admission })).rejects.toThrow('SESSION_CONFLICT')
  })
})

describe('the end of a turn', () => {
  test('comes with its stream, each event in its place', async () => {
    const { state, event, turn } = await aStartedTurn()
    await state.write({ type: 'stream-events', ...TURN, records: deltas(3) })
    const end = recordOf(event, 4, event)
    // After sequence 3, each batch is wrong in its own way: the first goes back to sequence 1, the
    // second skips 4, and the third has the right place but a digest that is not its event's.
    for (const records of [deltas(1), [recordOf({ index: 4 }, 5)], [{ ...end, sha256: 'a'.repeat(64) }]]) {
      await expect(state.write({ type: 'stream-events', ...TURN, records })).rejects.toThrow('SESSION_CONFLICT')
    }
    await state.write({ type: 'stream-events', ...TURN, records: [end] })
    // The terminal event also sets the turn's status; no separate turn-status event was written.
    expect(turn()).toMatchObject({ sequence: 4, terminal: event, status: { state: 'completed', phase: 'terminal' } })
  })

  test('stays as it was seen, while an older answer changes nothing', async () => {
    const { state, status, turn } = await aStartedTurn()
    // Each call takes the same completed status and changes the value at one path.
    const write = (path: string, value: unknown) =>
      state.write({ type: 'turn-status', ...TURN, status: changed(status, path, value) as typeof status })
    await write('revision', 3)
    await write('fundingRevision', 1)
    // Both writes were accepted, yet the recorded status equals the unaltered one.
    expect(turn().status).toEqual(status)
    // Another completion time or another service turn id contradicts what was seen, so these are
    // refused instead of passed over.
    await expect(write('completedAt', '2026-01-01T00:59:00Z')).rejects.toThrow()
    await expect(write('turnId', 'service-2')).rejects.toThrow('HARNESS_MODEL_SESSION_CONFLICT')
  })
})

test('a wallet that is empty at the start ends the turn', async () => {
  const { state, turn } = await anAdmittedTurn()
  const error = { ok: false, code: 'MODEL_WALLET_INSUFFICIENT', retryable: false } as const
  const refusal = { type: 'turn-start-wallet-rejected', ...TURN, httpStatus: 409, error } as const
  // A wallet refusal answers a start, so it conflicts while the turn is only admitted. The same
  // event is accepted once the dispatch is recorded.
  await expect(state.write(refusal)).rejects.toThrow('HARNESS_MODEL_SESSION_CONFLICT')
  await state.write({ type: 'turn-dispatched', ...TURN })
  await state.write(refusal)
  // The startRejected mark is what lets a stop readback report such a turn as cancelled without
  // asking for its status.
  expect(turn().rejection).toEqual({ error, httpStatus: 409, startRejected: true })
})

// The request state decides the outcome: a request that was not started leaves the turn not
// started, while one that already exists leaves its fate unknown.
it.each([
  ['not_started', 'not-started'],
  ['existing', 'unknown'],
] as const)('tells of a demand for a newer protocol when its request is %s', async (requestState, status) => {
  const { state, turn, request, wire } = await anAdmittedTurn()
  const error = {
    ok: false,
    protocol: 'model-billing-policy-v1',
    code: 'MODEL_BILLING_PROTOCOL_REQUIRED',
    retryable: false,
    requiredTaskProtocol: 'model-task-v4',
    operation: 'turn_preflight',
    requestState,
    clientTaskId: wire.create.clientTaskId,
    taskId: 'task-1',
    clientTurnId: request.input.clientTurnId,
  } as const
  // Changes one path of the error and writes it. As ok is already false, refuse('ok', false) sends
  // the error unaltered, which lets a call vary the HTTP status alone.
  const refuse = (path: string, value: unknown, httpStatus = 409) =>
    state.write({
      type: 'turn-billing-protocol-rejected',
      ...TURN,
      httpStatus,
      error: changed(error, path, value) as typeof error,
    })
  // Three refusals with one thing wrong in each: the id of another turn, status 400 in place of
  // 409, and an extra field. The unaltered error still goes through after them.
  await expect(refuse('clientTurnId', 'other')).rejects.toThrow('MODEL_BILLING_POLICY_RECORD_UNCONFIRMED')
  await expect(refuse('ok', false, 400)).rejects.toThrow('MODEL_BILLING_POLICY_UNCONFIRMED')
  await expect(refuse('more', 1)).rejects.toThrow('MODEL_TURN_V2_UNCONFIRMED')
  await refuse('ok', false)
  // The response carries the run and turn ids passed in here, not the service's 'task-1' from the
  // error.
  expect(refusalResponse(turn().billingPolicyRejection!, 'run-1', 'turn-1')).toEqual({
    status,
    taskId: 'run-1',
    turnId: 'turn-1',
    reason: 'billing-protocol-required',
  })
})

/*
 * Drives the runner over an in-memory record and a mocked client, with a fixed clock and pauses
 * that are only noted. Each test starts from a record built out of events, and a new runner over
 * the same store plays the part of a restarted process. The counts of client calls carry the main
 * promise, that a create is sent once at most; the outcomes show what the user is told when a
 * task, its result or a reply is missing.
 */
import { describe, expect, it, vi } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import { generationFailureMessage } from '#shared/models/failure-copy.ts'
import type { ErrorReply, ServiceErrorCode } from '#shared/models/protocols/run-v2/error-replies.ts'
import type { SubmissionEvent } from '#main/generation/records/run-v2/submission-events.ts'
import {
  ACK,
  FAILED,
  FAILURE_OBSERVATION,
  memoryPort,
  QUOTE,
  RESULT,
  RUNNING,
  START,
  stateAfter,
  SUCCEEDED,
  TO_APPROVAL,
  TO_TASK,
  UNDER_REVIEW,
} from '../testing.ts'
import type { RunnerHttp } from './run-context.ts'
import { createSubmissionRunner } from './runner.ts'

/**
 * The events up to the task but without the last one: a create has gone out and no acknowledgement
 * is recorded.
 */
const DISPATCHED = TO_TASK.slice(0, -1)
const HOOKS = { onTask: () => {}, deliver: () => 'staged' }
/**
 * Makes a new rejection for each call, with the code that the runner takes for a lost reply.
 */
const lost = () => Promise.reject(codedError('GENERATION_RUN_V2_HTTP_UNCONFIRMED'))

const refusing = (code: ServiceErrorCode) => async (): Promise<ErrorReply> => ({
  ok: false,
  protocol: 'generation-run-v2',
  clientRunId: ACK.clientRunId,
  code,
  requestState: 'not_created',
  taskId: null,
  retryable: false,
  retryAfterMs: null,
})

/**
 * By default everything but a cancel succeeds. There is no `overview` unless a test adds it, so
 * tasks are followed by their bare status.
 */
function setUp(events: readonly SubmissionEvent[], answers: Partial<RunnerHttp> = {}) {
  const statePort = memoryPort(stateAfter(events))
  const pauses: number[] = []
  const http = vi.mockObject<RunnerHttp>(
    {
      quote: async () => QUOTE,
      createOwned: async () => ACK,
      lookup: async () => ACK,
      stop: lost,
      status: async () => SUCCEEDED,
      result: async () => RESULT,
      ...answers,
    },
    { spy: true },
  )
  // Runners share the record but no memory, so what a second one knows it has read from the store.
  const start = (port = statePort) =>
    createSubmissionRunner({ statePort: port, http, now: () => START, wait: async (pause) => pauses.push(pause) })
  return { statePort, http, pauses, start }
}

it('asks for a quote twice at most', async () => {
  const { start, http } = setUp([], { quote: lost })
  // Both requests fall within this first call: it claims one, loses the reply, claims the second
  // and then gives up. The next runner finds the claims used up and sends nothing.
  await expect(start().quote()).rejects.toThrow('HTTP_UNCONFIRMED')
  await expect(start().quote()).rejects.toThrow('QUOTE_LIMIT')
  expect(http.quote).toHaveBeenCalledTimes(2)
})

describe('creates once at most', () => {
  it.each([1, 2, 3, 4, 5])('when the process dies right after write %i', async (lastWrite) => {
    const { start, http, statePort } = setUp(TO_APPROVAL)
    let writes = 0
    const dying = start({
      ...statePort,
      append(version, event) {
        // The event is stored before the error, so the record has moved on although the dying
        // runner never learns of it.
        const state = statePort.append(version, event)
        if (++writes === lastWrite) throw new Error('killed')
        return state
      },
    })
    await expect(dying.run(HOOKS)).rejects.toThrow('killed')
    expect(await start().run(HOOKS)).toEqual({ status: 'materialized', taskId: ACK.taskId, value: 'staged' })
    // Write 1 comes before the create. The second run then finds a record that allows for a create
    // already sent, so it looks the task up and does not create. After the later writes the create
    // had gone out once.
    expect(http.createOwned).toHaveBeenCalledTimes(lastWrite === 1 ? 0 : 1)
  })

  it('when two runners race', async () => {
    const { start, http } = setUp(TO_APPROVAL)
    // One of the two may reject, so both are allowed to settle before the calls are counted.
    await Promise.allSettled([start().run(HOOKS), start().run(HOOKS)])
    expect(http.createOwned).toHaveBeenCalledTimes(1)
  })

  it('and never without an approval or in a recovery', async () => {
    // The first two events stop short of the approval.
    await expect(setUp(TO_APPROVAL.slice(0, 2)).start().run(HOOKS)).rejects.toThrow('SUBMISSION_APPROVAL')
    expect(
      await setUp(TO_APPROVAL)
        .start()
        .run({ ...HOOKS, recoverOnly: true }),
    ).toEqual({ status: 'not-submitted' })
  })
})

// A missing run may only not be visible yet, so the lookup is repeated after 250 and 500 ms. A
// denied access is not asked again.
it.each<[ServiceErrorCode, number[]]>([
  ['GENERATION_RUN_NOT_FOUND', [250, 500]],
  ['ACCESS_DENIED', []],
])('leaves a create uncertain when its lookup answers %s', async (code, expectedPauses) => {
  const { start, pauses } = setUp(DISPATCHED, { lookup: refusing(code) })
  // An empty answer means neither a task nor proof that there is none.
  expect(await start().recoverIdentity(HOOKS.onTask)).toEqual({})
  expect(pauses).toEqual(expectedPauses)
})

// The last column is the code whose message the user should see. A result that is out of reach or
// lacks a part stays pending, while one that is gone ends the run.
it.each<[string, Partial<RunnerHttp>, string, string]>([
  ['a failure', { status: async () => FAILED }, 'terminal', 'FAILURE_REASON_UNAVAILABLE'],
  ['a failure with its reason', { overview: async () => FAILURE_OBSERVATION }, 'terminal', 'CONTENT_POLICY_VIOLATION'],
  ['a review', { status: async () => UNDER_REVIEW }, 'unconfirmed', 'GENERATION_OUTCOME_UNKNOWN'],
  ['a result out of reach', { result: lost }, 'result-pending', 'LOCAL_GENERATION_RESULT_FAILED'],
  [
    'a paid result that lacks a part',
    { result: () => Promise.reject(codedError('GENERATION_RUN_V2_RESULT_COUNT')) },
    'result-pending',
    'LOCAL_GENERATION_RESULT_REFUSED',
  ],
  [
    'a result that is gone',
    { result: refusing('GENERATION_RUN_NOT_FOUND') },
    'terminal',
    'GENERATION_RESULT_UNAVAILABLE',
  ],
])('tells the user of %s', async (_name, answers, status, code) => {
  const outcome = await setUp(TO_APPROVAL, answers).start().run(HOOKS)
  expect(outcome).toMatchObject({ status, taskId: ACK.taskId, failureMessage: generationFailureMessage(code) })
})

it('polls within the limit, and writes an unchanged status once', async () => {
  const { start, http, statePort } = setUp(TO_APPROVAL, { status: async () => RUNNING })
  expect(await start().run(HOOKS)).toEqual({ status: 'unconfirmed', taskId: ACK.taskId })
  // After 120 polls of a running task the run lets go of it and reports it as unconfirmed, not as
  // failed.
  expect(http.status).toHaveBeenCalledTimes(120)
  // Beyond the events up to the task there is one more, for the first status; the 119 equal ones
  // after it write nothing.
  expect(statePort.read().version).toBe(TO_TASK.length + 1)
})

it.each([
  ['goes on watching through a short outage', 17, 'materialized'],
  ['leaves a task to a later recovery when the service stays away', Infinity, 'unconfirmed'],
])('%s', async (_name, lostReads, end) => {
  let reads = 0
  const { start, http } = setUp(TO_APPROVAL, {
    // With 17 lost reads the 18th succeeds. With Infinity none does.
    status: () => ((reads += 1) > lostReads ? Promise.resolve(SUCCEEDED) : lost()),
  })
  expect(await start().run(HOOKS)).toMatchObject({ status: end, taskId: ACK.taskId })
  // Both rows come to 18: in one the last read brings the success, in the other it is where the
  // runner gives up.
  expect(http.status).toHaveBeenCalledTimes(18)
})

it('keeps a stop whose cancel was lost, and sends it again', async () => {
  const { start, http } = setUp(TO_TASK)
  // Resolves although the cancel is lost, because the request to stop is already recorded.
  await start().stop()
  // A stop without an acknowledgement is what makes the second runner send the cancel again.
  expect((await start().stop()).stop).toMatchObject({ ack: null })
  expect(http.stop).toHaveBeenCalledTimes(2)
})

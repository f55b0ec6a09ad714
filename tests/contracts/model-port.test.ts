/*
 * Drives the assistant's model port and its loop against a local service whose model follows a
 * script. A test makes a run on a connection, scripts the turns, starts a process, offers the task
 * and then drives it to its end; the offer has to come first. The run keeps its records when a
 * process ends, so a second process started on it acts as a restart. Most checks weigh the
 * terminal state against asked, which counts the tasks and turns requested, to show that nothing
 * is requested twice.
 */
import { describe, expect, it } from 'vitest'
import type { ModelTurnPortOptions } from '#main/assistant/loop/model/port-context.ts'
import { SCOPE } from '#main/assistant/loop/run-methods/testing.ts'
import { project as projectReply } from '#main/assistant/records/presentation/public-reply.ts'
import { project as projectThoughts } from '#main/assistant/records/presentation/user-thoughts.ts'
import type { FaultKind } from '#service/control/faults.ts'
import type { ScriptedTurn } from '#service/model-turns/scripted-driver.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { defer } from '#shared/kit/waiting.ts'
import { CAPPED, CEILING, connectModel, createRun, LIMITED, type Terms, V4, WALLET } from './assistant-run.ts'

/**
 * The argument is of unknown type so that a test can also script a wrong one, such as the number
 * 5.
 */
const CALL = (at: unknown) => ({ calls: [{ name: 'look', arguments: { at } }] })

it('takes a task through its turns, and tells of each piece as it comes', async () => {
  const { startProcess, script, looked, asked, run } = createRun(await connectModel())
  // Each scripted turn answers one request: the first calls the tool, and the second answers once
  // the tool's result is back. Hence one task created and two turns started.
  script({ thought: '先看看画布。', ...CALL('the door') }, { answer: 'A door.', pieceLength: 1 })
  const notices: string[] = []
  const { offer, drive, port } = startProcess({
    // Notices come in two shapes. One wraps an event, whose type is the telling one; the other has
    // a type of its own.
    notify: (notice) => void notices.push('event' in notice ? notice.event.type : notice.type),
  })
  await offer()
  const { terminal, turns } = await drive()
  expect(terminal).toMatchObject({ status: 'completed' })
  expect(turns.at(-1)!.response!.text).toBe('A door.')
  expect(looked).toEqual(['the door'])
  expect(asked()).toEqual({ created: 1, started: 2 })
  expect(projectThoughts(run.state)).toMatchObject([{ text: '先看看画布。' }])
  expect(projectReply(run.state)).toMatchObject({ text: 'A door.', truncated: false, current: false })
  // The answer has 7 characters sent one by one, so more than 5 deltas shows that it was told in
  // pieces and not at the end.
  expect(notices.filter((type) => type === 'answer_delta').length).toBeGreaterThan(5)
  expect(await port.close()).toMatchObject({ taskId: run.state.modelSession!.ack!.taskId })
})

it('ends as if nothing had happened, killed after any of its records', async () => {
  const connection = await connectModel()
  const turns = [CALL('the door'), { answer: 'A door.', pieceLength: 2 }]
  // Infinity lets the first round run. Each round then sets the bound to the number of records its
  // own run wrote, so the loop goes on until the kill point has passed the last record.
  let records = Infinity
  for (let killAfter = 0; killAfter < records; killAfter += 1) {
    const { run, script, startProcess, asked, looked } = createRun(connection, `run ${killAfter}`)
    script(...turns)
    const killed = startProcess({ killAfter })
    // Depending on the kill point, the offer or the drive rejects, or neither does. The failure is
    // dropped because only the resumed process is judged.
    await killed
      .offer()
      .then(killed.drive)
      .catch(() => {})
    const resumed = startProcess()
    await resumed.offer()
    const { terminal, turns: taken } = await resumed.drive()
    // The kill point stands on both sides only so that a failing comparison names it.
    expect([killAfter, terminal?.status, taken.at(-1)?.response?.text]).toEqual([killAfter, 'completed', 'A door.'])
    // A resumed process must find its task and turns again, and must not run the tool a second
    // time.
    expect([killAfter, asked(), looked]).toEqual([killAfter, { created: 1, started: 2 }, ['the door']])
    records = run.records.length
  }
  expect(records).toBeGreaterThan(20)
})

it('stops in the middle of an answer, and can prove it', async () => {
  const { run, script, startProcess } = createRun(await connectModel())
  // The answer has 1,400 characters at 100 ms each, about 140 seconds, so the stop surely falls
  // inside it. The stop delay keeps the service from finishing the stop for two seconds, which
  // leaves time to see the unconfirmed state.
  script({ answer: 'A long answer.'.repeat(100), pieceLength: 1, pauseMs: 100, stopDelayMs: 2_000 })
  const speaking = defer()
  const { port, kernel, offer, drive } = startProcess({
    notify: (notice) => 'event' in notice && notice.event.type === 'answer_delta' && speaking.resolve(),
  })
  await offer()
  // Not awaited here, as driving lasts as long as the turn does; it is awaited once the stop has
  // been asked for.
  const driven = drive()
  await speaking.promise
  run.change({ stopIntent: {} as never })
  await kernel.stop(SCOPE.runId)
  await driven
  await kernel.waitForStopWork(SCOPE.runId)
  const turn = { taskId: SCOPE.runId, turnId: 'turn-1' }
  // A rejection becomes its error code, so one function serves both the early refusal and the
  // later polling.
  const readBack = () =>
    port.recover({ ...turn, signal: new AbortController().signal, purpose: 'stop-readback' }).catch(errorCode)
  // The kernel's stop work is over by now, yet the port does not claim a cancelled turn until the
  // service confirms it.
  expect(await readBack()).toBe('HARNESS_MODEL_PORT_STOP_UNCONFIRMED')
  await expect.poll(readBack).toEqual({ status: 'cancelled', ...turn })
})

it('writes a fast answer in a few records', async () => {
  const { run, script, startProcess } = createRun(await connectModel())
  script({ answer: 'x'.repeat(2_000), pieceLength: 1 })
  const { offer, drive } = startProcess()
  await offer()
  const begin = performance.now()
  await drive()
  const { hashes } = run.state.modelSession!.turns['turn-1']!
  expect(hashes.length).toBeGreaterThan(2_000)
  const streamed = run.records.filter(({ payload }) => JSON.stringify(payload).includes('stream-events'))
  // The allowance grows with the time taken: a drive of 500 ms may write 3 + 5 = 8 such records
  // for its more than 2,000 events.
  expect(streamed.length).toBeLessThanOrEqual(3 + (performance.now() - begin) / 100)
})

const ROUTES = {
  creation: { method: 'POST', path: '/runtime/v2/model-tasks' },
  admission: { method: 'POST', path: '/runtime/v2/model-turns/input-tokens' },
  start: { method: 'POST', path: '/runtime/v2/model-turns' },
  reading: { method: 'GET', path: '/runtime/v2/*' },
} as const

/** Such a request never reached the service's own work. */
const UNHEARD: readonly FaultKind[] = ['status', 'wrong-shape', 'token-refused', 'close-before']
/**
 * With the two added kinds the request did reach the service's work and only the answer suffered,
 * so the client has to find out what came of it.
 */
const KINDS: readonly FaultKind[] = [...UNHEARD, 'cut-off', 'close-after']

it('never asks twice for what costs, whatever the service does, and can always end', async () => {
  const connection = await connectModel()
  const { service } = connection
  for (const [name, route] of Object.entries(ROUTES)) {
    for (const kind of KINDS) {
      // A task is read many times, so the fault is also placed after one to four earlier reads.
      // The other routes are hit at their first request.
      for (const skip of name === 'reading' ? [0, 1, 2, 3, 4] : [0]) {
        const label = `${name}, ${kind}, ${skip}`
        const { run, script, startProcess, asked } = createRun(connection, label)
        service.clearScript()
        script(CALL('the door'), { answer: 'A door.' })
        service.addFault({ ...route, kind, skip })
        const { port, offer, drive } = startProcess()
        await offer()
        // The chain begins with a rejection so that the first catch starts the first drive. Each
        // further drive runs only if the one before failed: if the second succeeds, its value
        // passes through and the third never starts.
        const attempts = [drive, drive, drive].reduce(
          (before, again) => before.catch(again),
          Promise.reject<Awaited<ReturnType<typeof drive>>>(new Error('not begun')),
        )
        const end = await attempts.catch((failure: Error) => failure)
        // Counted before the stop below, so that only the drives' own requests are in it.
        const counts = asked()
        service.clearFaults()
        // Admissions and reads count as heard even when they fail, because asking again costs
        // nothing. So admission with status must complete, start with close-after too, but start
        // with status must not.
        const wasHeard = !UNHEARD.includes(kind) || (name !== 'creation' && name !== 'start')
        if (wasHeard) {
          expect([label, end]).toMatchObject([label, { terminal: { status: 'completed' } }])
          expect([label, counts]).toEqual([label, { created: 1, started: 2 }])
        } else if (name === 'creation') {
          const terminal = { status: 'failed', reason: 'model-unavailable' }
          expect([label, end]).toMatchObject([label, { terminal }])
          // The refused request still counts as created, so 1 here means that it was not sent
          // again.
          expect([label, counts]).toEqual([label, { created: 1, started: 0 }])
          expect(await port.close()).toEqual({ closed: true, dispatched: false })
        } else {
          // A start without a usable answer leaves the drive failing and not ended. The task must
          // then still be open to a stop that can be proved.
          expect([label, end instanceof Error, counts.created]).toEqual([label, true, 1])
          run.change({ stopIntent: {} as never })
          const turn = { taskId: SCOPE.runId, turnId: 'turn-1' }
          await port.cancel(turn)
          const stopped = await port.recover({
            ...turn,
            signal: new AbortController().signal,
            purpose: 'stop-readback',
          })
          expect([label, stopped]).toEqual([label, { status: 'cancelled', ...turn }])
        }
      }
    }
  }
})

describe('ends a task that its model cannot answer', () => {
  // Fails while the messages are being built, before any turn is asked for, which is why its row
  // scripts no turns.
  const tooLong = async () => {
    throw Object.assign(new Error('long'), { code: 'HARNESS_INITIAL_MESSAGES_LIMIT' })
  }
  it.each<[string, string, readonly ScriptedTurn[], Partial<ModelTurnPortOptions>?]>([
    ['arguments of the wrong shape', 'model-turn-incomplete', [CALL(5)]],
    ['an invented tool', 'model-turn-incomplete', [{ calls: [{ name: 'fly', arguments: {} }] }]],
    ['arguments that are no JSON', 'model-turn-incomplete', [{ calls: [{ name: 'look', arguments: '{' }] }]],
    ['33 calls', 'model-turn-incomplete', [{ calls: Array(33).fill(CALL('x').calls[0]) }]],
    ['an answer that breaks off', 'model-turn-incomplete', [{ answer: 'A do', broken: 'incomplete' }]],
    ['a failed turn', 'model-turn-failed', [{ broken: 'failed' }]],
    ['a conversation that is too long', 'model-context-limit', [], { buildInitialMessages: tooLong }],
  ])('%s', async (_, reason, turns, changes) => {
    const { script, startProcess, looked } = createRun(await connectModel())
    script(...turns)
    const { offer, drive, port } = startProcess(changes)
    await offer()
    expect((await drive()).terminal).toEqual({ status: 'failed', reason })
    // Holds for the 33 well-formed calls too: a turn that is not accepted runs none of its calls,
    // not even the first.
    expect(looked).toEqual([])
    await port.close()
  })

  it('for want of points', async () => {
    const connection = await connectModel()
    const { startProcess, asked } = createRun(connection)
    connection.service.setBalance(0.01)
    const { offer, drive } = startProcess()
    await offer()
    expect((await drive()).terminal).toEqual({ status: 'failed', reason: 'model-wallet-insufficient' })
    expect(asked().started).toBe(0)
  })
})

it.each<Terms>([
  { revision: 'main-canvas-tools-v50', negotiation: V4, budget: WALLET, generationBudget: LIMITED },
  {
    revision: 'main-canvas-tools-v40',
    negotiation: { modelTurnProtocol: 'model-turn-v2' },
    budget: CEILING,
    generationBudget: CAPPED,
  },
  {
    revision: 'main-canvas-tools-v30',
    negotiation: { modelTurnProtocol: 'model-turn-v1' },
    budget: CEILING,
    generationBudget: CAPPED,
  },
  { revision: 'main-canvas-tools-v2', negotiation: {}, budget: CEILING },
])('serves the runs of $revision, which speak an older wire', async (terms) => {
  const { script, startProcess, run } = createRun(await connectModel(terms))
  script(CALL('the door'), { answer: 'A door.' })
  const { offer, drive, port } = startProcess()
  await offer()
  let state = await drive()
  // Some terms may pause for the user's consent, possibly at more than one turn, so approval and
  // driving repeat until the run leaves that phase.
  while (state.phase === 'waiting-confirmation') {
    const { confirmationId } = state.turns.at(-1)!
    await port.confirmTurn({ confirmationId: confirmationId!, decision: 'approve', source: 'user' })
    state = await drive()
  }
  expect(state.terminal).toEqual({ status: 'completed', reason: null })
  const prices = Object.values(run.state.modelSession!.turns).map(({ approval }) => approval?.offer.maxChargePoints)
  // Only the newest revision keeps an approved price, one for each of the two turns; under the
  // older ones the approvals carry none.
  expect(prices).toEqual(terms.revision.endsWith('v50') ? ['0.05', '0.05'] : [undefined, undefined])
})

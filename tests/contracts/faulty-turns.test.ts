/*
 * Checks that a bad model turn or a failing service route harms its own task and not the next one
 * in the thread. The helper runTwo plays a first task with the given turn and fault, waits for it
 * to end or to need recovery, counts its requests, and then runs a second task without a fault.
 * The tables supply the turns and faults together with the end they should lead to.
 */
import { describe, expect, it } from 'vitest'
import { assistantPublicFailureForReasonV1 } from '#main/assistant/records/failures/public-failures.ts'
import type { Fault } from '#service/control/faults.ts'
import type { ScriptedTurn } from '#service/model-turns/scripted-driver.ts'
import { until } from '../support/until.ts'
import { connectRuntime, THREAD } from './assistant-tasks.ts'

const TASKS = '/runtime/v2/model-tasks'
const TURNS = '/runtime/v2/model-turns'
const ANSWER: ScriptedTurn = { answer: 'A door.' }

/** One task with something wrong, and another one after it. */
async function runTwo(turn: ScriptedTurn, fault?: Fault) {
  const { startProcess, service, store, messages } = await connectRuntime()
  const { start, runtime } = startProcess()
  service.script([turn])
  if (fault) service.addFault(fault)
  const { runId } = await start('What is there?')
  const scope = { ...THREAD, runId }
  const readRun = async () => (await store.runStore.getRun({ scope }))!
  const { status } = await until('an end', async () => {
    const run = await readRun()
    // A terminal run counts as ended once the runtime has let go of it, while a run waiting for
    // recovery counts at once. Until then the expression is false and the wait goes on.
    return (run.terminal ? !runtime.ownsRun!({ scope }) : run.status === 'waiting-recovery') && run
  })
  // Such a run is still open, so it is cancelled before the second task starts. The status
  // returned below remains the one from before the cancellation.
  if (status === 'waiting-recovery') await runtime.cancelRun({ scope } as never)
  const sent = (path: string) => service.requests({ method: 'POST', path }).length
  // Counted before the second task, whose own requests would otherwise be added.
  const counts = { tasks: sent(TASKS), turns: sent(TURNS) }
  service.clearFaults()
  // A fault may stop the first task before it uses its scripted turn, and a leftover turn would
  // then answer the second question.
  service.clearScript()
  service.script([{ answer: 'Next.' }])
  await (
    await start('And now?', { sourceMessageId: 'm2' })
  ).completion
  return { status, counts, reasonCode: (await readRun()).terminal?.reasonCode, messages: await messages() }
}

describe('a model that answers badly', () => {
  const look = { name: 'look', arguments: {} }
  it.each<[string, ScriptedTurn, string]>([
    ['with arguments that are no JSON', { calls: [{ ...look, arguments: '{"a' }] }, 'model-turn-incomplete'],
    ['with arguments that are no record', { calls: [{ ...look, arguments: [1] }] }, 'model-turn-incomplete'],
    ['with a tool that does not exist', { calls: [{ ...look, name: 'fly' }] }, 'model-turn-incomplete'],
    ['with too many calls', { calls: Array.from({ length: 33 }, () => look) }, 'model-turn-incomplete'],
    ['with nothing', {}, 'model-turn-incomplete'],
    ['and breaks off', { ...ANSWER, broken: 'incomplete' }, 'model-turn-incomplete'],
    ['and fails', { ...ANSWER, broken: 'failed' }, 'model-turn-failed'],
  ])('%s ends its task alone', async (_name, turn, reason) => {
    const { status, reasonCode, messages } = await runTwo(turn)
    expect({ status, reasonCode }).toEqual({ status: 'failed', reasonCode: reason })
    expect(messages.at(-1)).toBe('assistant: Next.')
  })
})

describe('a service that fails', () => {
  // Creating and closing a task are both POST requests under one prefix, and the trailing star
  // tells them apart.
  const ROUTES: Readonly<Record<string, Omit<Fault, 'kind'>>> = {
    create: { method: 'POST', path: TASKS },
    admission: { method: 'POST', path: `${TURNS}/input-tokens` },
    start: { method: 'POST', path: TURNS },
    events: { method: 'GET', path: `${TURNS}/*` },
    close: { method: 'POST', path: `${TASKS}/*` },
  }
  it.each<[Fault['kind'], string, 'answered' | 'open' | 'failed']>([
    ['status', 'create', 'failed'],
    ['close-before', 'create', 'failed'],
    ['close-after', 'create', 'answered'],
    ['status', 'admission', 'answered'],
    ['close-before', 'admission', 'answered'],
    ['status', 'start', 'open'],
    ['close-before', 'start', 'open'],
    ['close-after', 'start', 'answered'],
    ['status', 'events', 'answered'],
    ['cut-off', 'events', 'answered'],
    ['status', 'close', 'answered'],
    ['close-after', 'close', 'answered'],
  ])('(%s at its route "%s") is asked for one task and one turn at most', async (kind, route, end) => {
    const { status, counts, messages, reasonCode } = await runTwo(ANSWER, { kind, ...ROUTES[route] })
    // A failed creation leads to no turn at all, so the turns may be 0 or 1, but the task is
    // requested exactly once even when that request fails.
    expect(counts.tasks).toBe(1)
    expect(counts.turns).toBeLessThanOrEqual(1)
    // The second message is the reply to the first question. An open run is judged by its status,
    // and a failed one by the public text for its reason code.
    if (end === 'answered') expect(messages[1]).toBe('assistant: A door.')
    else if (end === 'open') expect(status).toMatch(/recovery/)
    else expect(assistantPublicFailureForReasonV1(reasonCode).message).toContain('模型服务暂时不可用')
    expect(messages.at(-1)).toBe('assistant: Next.')
  })
})

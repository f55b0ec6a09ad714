/*
 * Checks what the recovery does with a model turn whose request fails. A port run from the test
 * helpers holds the real saved state, while a small fake model always fails its request and
 * records each attempt to read the turn back. The cases vary whether the turn was sent, whether
 * waiting is on and whether the readback fails too.
 */
import { expect, it, test } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import type { HarnessModelPort } from '../../records/model/port.ts'
import { createPortRun } from '../model/testing.ts'
import { SCOPE } from '../run-methods/testing.ts'
import { createHarnessTaskModelRecovery } from './model-recovery.ts'

const TURN = 'turn-1'
const input = { taskId: 'run-1', turnId: TURN, tools: [], signal: new AbortController().signal }
const answer = { status: 'completed', text: 'Done.', toolCalls: [] } as const

/** A task whose turn was sent, or only saved, and whose stream then breaks. */
async function aBrokenTurn(code: string, { isSent = true, modelWaitRecovery = true, recoverFails = false } = {}) {
  const port = createPortRun()
  await port.createTask()
  const request = port.turnRequest(TURN)
  // A saved request alone leaves the turn undispatched. The admission and dispatch records written
  // next are what make it count as sent.
  await port.state.saveRequest(request)
  if (isSent) {
    const admission = port.wire.admissionOf(request)
    await port.state.write({ type: 'turn-admission', localTurnId: TURN, admission })
    await port.state.write({ type: 'turn-dispatched', localTurnId: TURN })
  }
  // Holds the purpose of each readback, so its length also tells how often the turn was read.
  const reads: unknown[] = []
  const model = {
    request: () => Promise.reject(codedError(code)),
    async recover({ purpose }: { purpose?: string }) {
      reads.push(purpose)
      if (recoverFails) throw codedError('HARNESS_MODEL_PORT_RESULT_PENDING')
      return answer
    },
  } as unknown as HarnessModelPort
  const { runtimeStore, run } = port
  const clock = () => 1
  const recovering = createHarnessTaskModelRecovery({ model, runtimeStore, scope: SCOPE, clock, modelWaitRecovery })
  return { recovering, reads, run }
}

// The expected purposes tell the paths apart: [undefined] is one readback without a purpose, as
// done when waiting is off, and [] means that an unsent turn is not read at all.
it.each([
  ['a sent turn is read back once', {}, answer, ['observe-readback']],
  ['without pauses it is continued', { modelWaitRecovery: false }, answer, [undefined]],
  ['a turn that was only saved waits', { isSent: false }, { status: 'waiting-recovery' }, []],
  ['an outcome that stays open waits', { recoverFails: true }, { status: 'waiting-recovery' }, ['observe-readback']],
])('%s', async (_, options, response, purposes) => {
  const { recovering, reads } = await aBrokenTurn('MODEL_TURN_HTTP_TRUNCATED', options)
  expect(await recovering.request(input)).toMatchObject(response)
  expect(reads).toEqual(purposes)
})

test('other failures, and those of a stopped run, are passed on', async () => {
  // This code is not among those that may be observed later, so it goes through although the turn
  // was sent.
  const refused = await aBrokenTurn('HARNESS_MODEL_PORT_TASK_CLOSED')
  await expect(refused.recovering.request(input)).rejects.toThrow('HARNESS_MODEL_PORT_TASK_CLOSED')
  const stopped = await aBrokenTurn('MODEL_TURN_HTTP_TRUNCATED', { recoverFails: true })
  // With a stop intent on the run, the first error comes back unchanged; a failed readback would
  // have shown the PENDING code instead.
  stopped.run.change({ stopIntent: {} as never })
  await expect(stopped.recovering.request(input)).rejects.toThrow('MODEL_TURN_HTTP_TRUNCATED')
  // A readback made for a stop must report its own failure and not turn into waiting.
  const readback = { ...input, purpose: 'stop-readback' } as const
  await expect(stopped.recovering.recover(readback)).rejects.toThrow('HARNESS_MODEL_PORT_RESULT_PENDING')
})

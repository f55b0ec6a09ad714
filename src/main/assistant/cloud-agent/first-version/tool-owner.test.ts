/*
 * Plays a whole canvas change through the tool owner and its page bridge, with restarts in
 * between. A test creates a call, claims its action and reports on it as the page would; a second
 * `launch()` then works off what the first one left behind. What the model is told must agree
 * across both.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { openFirstRun, reportOf } from './testing.ts'

afterEach(() => void vi.useRealTimers())

it('a change that was reported just before a restart is told to the model all the same', async () => {
  const { create, launch, workOff } = await openFirstRun()
  const app = launch()
  const { action, result } = await create(app)
  const { execution } = await app.bridge.claim(action)
  await app.bridge.report({ ...action, report: reportOf(execution) })
  // The live answer is awaited first, so that its text can be compared with the one told after the
  // restart.
  const { resultText } = await result
  // Reading a stored result back has a time limit of its own, which a busy machine can miss.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  expect(await workOff(launch())).toEqual([{ toolCallId: 'call-1', resultText }])
})

it('a change that its page cannot prove is told to nobody, before a restart and after it', async () => {
  const { create, launch, workOff } = await openFirstRun()
  const app = launch()
  const { action, result } = await create(app)
  const { execution } = await app.bridge.claim(action)
  const { executionKey, intentDigest, protocol, tool } = reportOf(execution)
  // Claims one change, but brings neither a receipt nor a readback for it.
  const report = { protocol, tool, status: 'recovery-required', executionKey, intentDigest, mutationCount: 1 }
  const reported = await app.bridge.report({ ...action, report })
  // The claimed count of 1 is not kept: without proof the number of changes is unknown, which is
  // null and not 0.
  expect(reported.result).toMatchObject({ status: 'recovery-required', mutationCount: null })
  const uncertain = { code: 'ASSISTANT_PROVIDER_TOOL_OWNER_RECOVERY_REQUIRED', toolExecutionRecoveryRequired: true }
  await expect(result).rejects.toMatchObject(uncertain)
  await expect(workOff(launch())).rejects.toMatchObject(uncertain)
})

it('settings of a model that is not on offer are asked for again after a restart, and refused', async () => {
  const { launch, request } = await openFirstRun()
  const choices = { kind: 'image', modelChoiceId: `model-${'0'.repeat(48)}` }
  const given = await request('canvas_read_node_capabilities', choices)
  const { tools } = launch()
  // Resuming is allowed because the call has only begun. The refusal comes from carrying it out,
  // as an answer and not as a thrown error.
  expect(await tools.canResumeExecuting(given)).toBe(true)
  expect(await tools.execute(given)).toMatchObject({ status: 'rejected', resultText: expect.stringContaining('快照') })
})

/*
 * Drives whole runs with a fake model and checks how each one settles. The helper createDrivenRun
 * supplies the driver, the stores, the list of model calls in asked, and the notices. The first
 * tests cover answers, failures and recovery; the stop group uses a model whose turn stays open
 * until its signal is aborted. Deferred promises mark the moment when a turn or tool is really
 * under way, so that a stop does not come too early.
 */
import { describe, expect, it, test } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import { defer, pause } from '#shared/kit/waiting.ts'
import type { KernelModel } from '../../records/model/port.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import { aTool } from '../kernel/testing.ts'
import { SCOPE } from '../run-methods/testing.ts'
import { createDrivenRun } from './testing.ts'
import { createHarnessTaskProjector, finalItemIdOf } from './task-projector.ts'

/**
 * A turn that ends in a tool call and not in an answer, so the run has to go on to the tool.
 */
const callLook = { status: 'completed', text: '', toolCalls: [{ id: 'c1', name: 'look', args: {} }] } as const

test('a finished task answers in its run and in its thread', async () => {
  const { driver, drive, thread, store, asked, handles, notices } = await createDrivenRun()
  const first = drive()
  // While a run is being driven, a recovery gets the very same promise; toBe checks identity, not
  // just an equal result.
  expect(driver.recover({ scope: SCOPE, initialMessages: [] })).toBe(first)
  const result = await first
  expect(result).toMatchObject({ status: 'succeeded', terminal: { finalItemId: finalItemIdOf(SCOPE) } })
  expect(asked).toEqual(['request turn-1', 'close'])
  const { items } = await store.threadStore.readMessages({ scope: threadScopeOf(SCOPE), limit: 9 })
  expect(items).toMatchObject([{ role: 'assistant', body: 'Done.', source: 'run-final-answer', sourceRunId: 'run-1' }])
  expect((await thread()).activeRunId).toBeUndefined()
  // Settled is not yet idle: the handles and the ownership are checked only after this wait.
  await driver.waitForIdle({ scope: SCOPE })
  expect([handles.open, driver.owns(SCOPE)]).toEqual([0, false])

  // Later calls must repeat the stored result without a further notice, so the count is taken
  // first.
  const count = notices.length
  for (const again of [drive(), driver.stop({ scope: SCOPE }), driver.waitForSettlement({ scope: SCOPE })]) {
    expect(await again).toEqual(result)
  }
  expect(notices).toHaveLength(count)
})

test('an answer that was interrupted is continued, not begun anew', async () => {
  // The answer is long enough to take several deltas: 9,000 characters are accepted in three.
  const { drive, runtimeStore, store, run } = await createDrivenRun({
    model: { request: async () => ({ status: 'completed', text: '画'.repeat(9_000), toolCalls: [] }) } as never,
  })
  // The final item is started by hand, as if an earlier drive had broken off after this step. Its
  // start time of 7 must survive, which shows that the item was continued and not made anew.
  const started = { schema: 'assistant-realtime-item-start-v1', scope: SCOPE, itemId: finalItemIdOf(SCOPE) } as const
  const facts = { kind: 'final-answer', source: 'provider-answer', startedAt: 7 } as const
  // The store expects the run's current cursor, so it is read just before the write.
  const { cursor } = await run()
  await store.runStore.startItem({ expected: cursor, goalRevision: 1, item: { ...started, ...facts } })
  expect((await drive()).status).toBe('succeeded')
  const { items } = await store.runStore.readItems({ scope: SCOPE, limit: 9 })
  expect(items).toMatchObject([{ acceptedDeltaCount: 3, startedAt: 7 }])
  const projector = createHarnessTaskProjector({ runtimeStore, scope: SCOPE, clock: () => 1 })
  // The item already holds the full answer, so a different output under the same id is refused.
  await expect(projector.finalize('', { itemId: finalItemIdOf(SCOPE) })).rejects.toThrow('HARNESS_FINAL_ITEM_IDENTITY')
})

test('an answer that is too long for a message, or holds what none may, is kept as far as one can', async () => {
  // Without the NUL this is 2 + 100,000 = 100,002 code points, though the emoji take two UTF-16
  // units each. The text is over the limit by little and must be cut.
  const text = `海\0港${'😀'.repeat(100_000)}`
  const { drive, store } = await createDrivenRun({
    model: { request: async () => ({ status: 'completed', text, toolCalls: [] }) } as never,
  })
  expect((await drive()).status).toBe('succeeded')
  const { items } = await store.threadStore.readMessages({ scope: threadScopeOf(SCOPE), limit: 9 })
  // The NUL between the first two characters has to be gone. With the u flag the pattern matches
  // whole emoji, so one cut in half would fail it.
  expect(items[0]!.body).toMatch(/^海港(?:😀)+\n\n（回复超过 100,000 字，其余部分没有显示。）$/u)
})

// Only a failure that the model itself states ends as 'failed'. An unknown status or a thrown
// error leaves the outcome uncertain and ends as 'recovery-required'.
it.each<[string, Partial<KernelModel>, object]>([
  [
    'a model that ended without an answer',
    { request: async ({ taskId, turnId }) => ({ status: 'failed', taskId, turnId }) },
    { status: 'failed', terminal: { reasonCode: 'model-turn-failed' } },
  ],
  [
    'an answer that nobody knows',
    { request: async () => ({ status: 'strange' }) as never },
    { status: 'recovery-required', terminal: { reasonCode: 'model-response-invalid' } },
  ],
  [
    'a failure of the port',
    { request: () => Promise.reject(new Error('broken')) },
    { status: 'recovery-required', terminal: { reasonCode: 'global-settlement-unconfirmed' } },
  ],
])('settles %s', async (_, model, result) => {
  const { drive } = await createDrivenRun({ model: model as never })
  expect(await drive()).toMatchObject(result)
})

// The empty list shows that the model was not called at all, not even to read something back.
test('a run that never began is not begun by a recovery', async () => {
  const { driver, asked } = await createDrivenRun()
  const recovered = await driver.recover({ scope: SCOPE, initialMessages: [] })
  expect(recovered).toMatchObject({ status: 'recovery-required', terminal: { reasonCode: 'nothing-to-recover' } })
  expect(asked).toEqual([])
})

describe('a stop', () => {
  /** A model whose turn lasts until it is stopped. */
  const endless = (model: Partial<KernelModel> = {}) => {
    // Resolved after the abort listener is attached, so a test that waits for it can stop the run
    // without the abort being missed.
    const isAsked = defer()
    const request: KernelModel['request'] = ({ signal }) =>
      new Promise((_, reject) => {
        signal.addEventListener('abort', () => reject(new Error('stopped')))
        isAsked.resolve()
      })
    // Methods passed in model come last and replace the defaults, which lets a test choose its own
    // cancel or recover.
    return { isAsked: isAsked.promise, options: { model: { request, ...model } as never } }
  }

  test('of an idle run asks nobody', async () => {
    const { driver, asked, run } = await createDrivenRun()
    expect(await driver.stop({ scope: SCOPE })).toMatchObject({
      status: 'canceled',
      terminal: { reasonCode: 'user-stop' },
    })
    // No turn was open, so there is nothing to cancel at the model, yet the intent must still be
    // on the run.
    expect(asked).toEqual([])
    expect((await run()).stopIntent).toMatchObject({ reason: 'user-stop' })
  })

  test('ends the open turn once, and answers whoever drives', async () => {
    const { isAsked, options } = endless()
    const { driver, drive, asked, handles } = await createDrivenRun(options)
    const driven = drive()
    await isAsked
    const stop = driver.stop({ scope: SCOPE })
    // A second stop joins the first and gets the same promise, so the turn is canceled once.
    expect(driver.stop({ scope: SCOPE })).toBe(stop)
    expect(await stop).toMatchObject({ status: 'canceled' })
    expect(await driven).toEqual(await stop)
    await driver.waitForIdle({ scope: SCOPE })
    // Gives late callbacks a chance to run, so that an extra call to the model would show up in
    // the list.
    await pause(0)
    expect(asked).toEqual(['cancel turn-1', 'recover stop-readback'])
    expect(handles.open).toBe(0)
  })

  test('is settled as a stop, also when the run refuses the kernel first', async () => {
    const { driver, drive, run } = await createDrivenRun({
      model: {
        async request() {
          // The stop is not awaited, because this request has to fail before the run can settle.
          // The loop waits until the intent is stored, and the error then comes as from a port
          // that already knows of the stop.
          void driver.stop({ scope: SCOPE })
          while (!(await run()).stopIntent) await pause(0)
          throw codedError('HARNESS_MODEL_PORT_STOPPED')
        },
      } as never,
    })
    expect(await drive()).toMatchObject({ status: 'canceled', terminal: { reasonCode: 'user-stop' } })
  })

  test('looks again while the service is still at it', async () => {
    let reads = 0
    const recover: KernelModel['recover'] = async ({ taskId, turnId }) => {
      reads += 1
      // The first readback fails as unconfirmed and the second reports the turn as cancelled, so
      // the expected count is two.
      if (reads === 1) throw codedError('HARNESS_MODEL_PORT_STOP_UNCONFIRMED')
      return { status: 'cancelled', taskId, turnId }
    }
    const { isAsked, options } = endless({ recover })
    const { driver, drive } = await createDrivenRun(options)
    void drive()
    await isAsked
    expect(await driver.stop({ scope: SCOPE })).toMatchObject({ status: 'canceled' })
    expect(reads).toBe(2)
  })

  // In the first case the cancel never settles. In the second the readback names turn-9 while
  // turn-1 is open, so it confirms nothing about the right turn.
  it.each<[string, Partial<KernelModel>]>([
    ['model-cancel-unconfirmed', { cancel: () => new Promise(() => {}) }],
    [
      'model-stop-readback-unconfirmed',
      { recover: async ({ taskId }) => ({ status: 'cancelled', taskId, turnId: 'turn-9' }) },
    ],
  ])('that is not confirmed stays open as %s', async (reasonCode, model) => {
    const { isAsked, options } = endless(model)
    // A short limit of 300 ms keeps the test from waiting for the default.
    const { driver, drive } = await createDrivenRun({ ...options, stopReadbackMs: 300 })
    void drive()
    await isAsked
    const stopped = await driver.stop({ scope: SCOPE })
    expect(stopped).toMatchObject({ status: 'recovery-required', terminal: { reasonCode } })
  })

  test('waits for a tool at work, and leaves the run open when that does not end', async () => {
    const isAtWork = defer()
    // Signals that the tool has begun and then never settles, not even when the run is stopped.
    const execute = () => {
      isAtWork.resolve()
      return new Promise<never>(() => {})
    }
    const { driver, drive, asked } = await createDrivenRun({
      tools: [aTool('look', { execute })],
      model: { request: async () => callLook } as never,
      stopReadbackMs: 300,
    })
    void drive()
    await isAtWork.promise
    const stopped = await driver.stop({ scope: SCOPE })
    expect(stopped).toMatchObject({ status: 'recovery-required', terminal: { reasonCode: 'tool-stop-unconfirmed' } })
    // Leaves time for a late call. Only the cancel may be listed: with the tool still at work, no
    // stop readback and no further turn follow.
    await pause(10)
    expect(asked).toEqual(['cancel turn-1'])
  })
})

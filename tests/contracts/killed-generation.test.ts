import { expect, it, onTestFinished, vi } from 'vitest'
import { testDraft } from '#shared/canvas/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { ROOT } from '#shared/models/protocols/run-v1/request.ts'
import { RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import { until } from '../support/until.ts'
import { connectGenerating, EARLIER, lake, resultOf } from './generating-tasks.ts'
import { mortal } from './mortal-store.ts'

/** The stage that an event of the generation's journal writes, or the step of its transport. */
function stepOf(eventJson: unknown): unknown {
  const { type, stage, event } = asRecord(JSON.parse(String(eventJson)))
  return asRecord(stage).phase ?? asRecord(event).type ?? type
}

const MINUTES = 60_000

it.each([
  ['decided', 1, 'done'],
  ['reserved', 0, 'error'],
  ['dispatched', 0, 'error'],
  ['dispatch-requested', 0, 'error'],
  ['task-ack', 1, 'done'],
  ['accepted', 1, 'done'],
  ['delivery-claimed', 1, 'done'],
  ['materialized', 1, 'done'],
  ['verified', 1, 'done'],
])('ends, paid for at most once, when the application is killed after "%s"', async (step, orders, end) => {
  const life = { isOver: false }
  const { service, begin, app, launch, saves } = await connectGenerating(testDraft({ nodes: [lake()] }), {
    firstStore: (store) =>
      mortal(store, life, (method, [input]) => {
        return method === 'appendHarnessGeneration' && stepOf(asRecord(input).eventJson) === step
      }),
  })
  const { scope, settled, offered, decide, readRun } = await begin('生成这些草稿')
  await settled()
  void decide((await offered()).confirmationId, 'approve')
  await until('the end of the process', () => life.isOver)
  app.dispose()

  // An order may still arrive for as long as its price holds: later it is known that it never did.
  const { tasks } = launch(undefined, () => Date.now() + (orders === 0 ? 5 * MINUTES : 0))
  await tasks.recoverRun!({ scope, trigger: 'user-resume' } as never)
  await until('the end', async () => (await readRun()).terminal && !tasks.ownsRun!({ scope }))
  expect((await readRun()).status).toBe('succeeded')
  expect(service.requests({ method: 'POST', path: RUN_ROOT })).toHaveLength(orders)
  const { runStatus, runAsyncTaskId } = asRecord(saves.at(-1)!.nodes[0]!.data)
  expect({ runStatus, runAsyncTaskId }).toEqual({ runStatus: end, runAsyncTaskId: undefined })
})

it('asks again for a price that was taken, but had lapsed when the application came back', async () => {
  const { now } = Date
  let passed = 0
  const time = vi.spyOn(Date, 'now').mockImplementation(() => now() + passed)
  onTestFinished(() => time.mockRestore())
  const life = { isOver: false }
  const { service, begin, app, launch } = await connectGenerating(testDraft({ nodes: [lake()] }), {
    firstStore: (store) =>
      mortal(store, life, (method, [input]) => {
        return method === 'appendHarnessGeneration' && stepOf(asRecord(input).eventJson) === 'decided'
      }),
  })
  const { scope, settled, offered, decide, readRun } = await begin('生成这些草稿')
  await settled()
  const { confirmationId } = await offered()
  void decide(confirmationId, 'approve')
  await until('the end of the process', () => life.isOver)
  app.dispose()

  passed = 5 * MINUTES
  const { tasks } = launch()
  await tasks.recoverRun!({ scope, trigger: 'user-resume' } as never)
  const renewed = await until('a new price', async () => {
    const offer = await offered()
    return offer.confirmationId !== confirmationId && offer
  })
  expect(service.requests({ method: 'POST', path: RUN_ROOT })).toHaveLength(0)
  await tasks.confirmAction!({ scope, confirmationId: renewed.confirmationId, decision: 'approve' } as never)
  await until('the end', async () => (await readRun()).terminal && !tasks.ownsRun!({ scope }))
  expect((await readRun()).status).toBe('succeeded')
  expect(service.requests({ method: 'POST', path: RUN_ROOT })).toHaveLength(1)
})

it('knows at once that a clip of an earlier version was never ordered', async () => {
  const life = { isOver: false }
  const { service, begin, app, launch, saves } = await connectGenerating(testDraft(), {
    ...EARLIER,
    firstStore: (store) =>
      mortal(store, life, (method, [input]) => {
        return method === 'appendHarnessGeneration' && stepOf(asRecord(input).eventJson) === 'dispatched'
      }),
  })
  const configurationRef = resultOf('canvas_prepare_configuration', 'configurationRef')
  const nodeRef = resultOf('canvas_create_draft', 'nodeRef')
  service.script([
    { calls: [{ name: 'canvas_prepare_configuration', arguments: { kind: 'video', model: '流光 · 轻量' } }] },
    { calls: [{ name: 'canvas_create_draft', arguments: { kind: 'video', content: '云海', configurationRef } }] },
    { calls: [{ name: 'canvas_generate', arguments: { nodeRef } }] },
    { answer: 'Done.' },
  ])
  const { scope, settled, offered, decide, readRun } = await begin('Film it')
  await settled()
  void decide((await offered()).confirmationId, 'approve')
  await until('the end of the process', () => life.isOver)
  app.dispose()

  const { tasks } = launch()
  await tasks.recoverRun!({ scope, trigger: 'user-resume' } as never)
  await until('the end', async () => (await readRun()).terminal && !tasks.ownsRun!({ scope }))
  expect((await readRun()).status).toBe('succeeded')
  expect(service.requests({ method: 'POST', path: ROOT })).toHaveLength(0)
  expect(asRecord(saves.at(-1)!.nodes[0]!.data).runStatus).toBe('error')
})

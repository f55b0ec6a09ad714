/*
 * Kills the application at a named step of an approved generation, launches it again on the same
 * canvas and recovers the run. What counts is the number of orders that reached the service and
 * the state in which the node is left. The run itself ends as succeeded either way, even when its
 * generation failed.
 */
import { expect, it } from 'vitest'
import { testDraft } from '#shared/canvas/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { ROOT } from '#shared/models/protocols/run-v1/request.ts'
import { RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import { until } from '../support/until.ts'
import { connectGenerating, draftAndGenerate, EARLIER, lake } from './generating-tasks.ts'
import { mortal, stepOf } from './mortal-store.ts'

const MINUTES = 60_000

// Each row names the step, the orders expected over both lives and the node's final status. After
// "decided" the order is still placed on recovery; from "task-ack" on, the one already placed is
// carried to its end. The three steps between end in an error without any order.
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
        return stepOf(method, input) === step
      }),
  })
  const { scope, settled, offered, decide, readRun } = await begin('生成这些草稿')
  await settled()
  // Not awaited, because the decision may never be answered once the process is dead.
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
  // A leftover runAsyncTaskId would tie the node to a task that is already over.
  expect({ runStatus, runAsyncTaskId }).toEqual({ runStatus: end, runAsyncTaskId: undefined })
})

it('knows at once that a clip of an earlier version was never ordered', async () => {
  const life = { isOver: false }
  const { service, begin, app, launch, saves } = await connectGenerating(testDraft(), {
    ...EARLIER,
    firstStore: (store) =>
      mortal(store, life, (method, [input]) => {
        return stepOf(method, input) === 'dispatched'
      }),
  })
  // The canvas starts empty, so the video draft that this script creates is node 0.
  service.script(draftAndGenerate('video', '流光 · 轻量', '云海'))
  const { scope, settled, offered, decide, readRun } = await begin('Film it')
  await settled()
  void decide((await offered()).confirmationId, 'approve')
  await until('the end of the process', () => life.isOver)
  app.dispose()

  // Launched without a shifted clock, unlike above: the error has to be reached without the price
  // running out.
  const { tasks } = launch()
  await tasks.recoverRun!({ scope, trigger: 'user-resume' } as never)
  await until('the end', async () => (await readRun()).terminal && !tasks.ownsRun!({ scope }))
  expect((await readRun()).status).toBe('succeeded')
  // Counted at ROOT of run-v1, where clips under these earlier terms would be ordered, not at
  // RUN_ROOT.
  expect(service.requests({ method: 'POST', path: ROOT })).toHaveLength(0)
  expect(asRecord(saves.at(-1)!.nodes[0]!.data).runStatus).toBe('error')
})

/*
 * Moves the clock past the life of a price at chosen points of a generating task, and checks that
 * nothing is ordered at the lapsed price. `passTime` replaces `Date.now`, and `mortal` lets a test
 * act at a named store step: the first test ends the process there, the second moves the time and
 * lets the process live. Orders are counted as POST requests at the local service.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { testDraft } from '#shared/canvas/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { ROOT } from '#shared/models/protocols/run-v1/request.ts'
import { RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import { until } from '../support/until.ts'
import { connectGenerating, draftAndGenerate, EARLIER, lake } from './generating-tasks.ts'
import { mortal, stepOf } from './mortal-store.ts'

const LAPSE_MS = 5 * 60_000

/** Lets every price lapse when the answer is called. */
function passTime(): () => void {
  // The real function is taken before the spy is set, otherwise the replacement would call itself
  // without end.
  const { now } = Date
  let passed = 0
  const time = vi.spyOn(Date, 'now').mockImplementation(() => now() + passed)
  onTestFinished(() => time.mockRestore())
  // The offset is set and not added, so a second call changes nothing.
  return () => void (passed = LAPSE_MS)
}

it('asks again for a price that was taken, but lapsed before the application came back', async () => {
  const wait = passTime()
  const life = { isOver: false }
  const { service, begin, app, launch } = await connectGenerating(testDraft({ nodes: [lake()] }), {
    firstStore: (store) =>
      mortal(store, life, (method, [input]) => {
        // The process ends at the step that records the user's approval, so the price is taken but
        // not yet used.
        return stepOf(method, input) === 'decided'
      }),
  })
  const { scope, settled, offered, decide, readRun } = await begin('生成这些草稿')
  await settled()
  const { confirmationId } = await offered()
  void decide(confirmationId, 'approve')
  await until('the end of the process', () => life.isOver)
  // The first application is closed before the time moves and before `launch` makes its successor,
  // so the two do not work on the run side by side.
  app.dispose()

  wait()
  const { tasks } = launch()
  await tasks.recoverRun!({ scope, trigger: 'user-resume' } as never)
  const renewed = await until('a new price', async () => {
    const offer = await offered()
    return offer.confirmationId !== confirmationId && offer
  })
  // The old approval must not carry over to the new price: nothing is ordered until the renewed
  // offer is approved.
  expect(service.requests({ method: 'POST', path: RUN_ROOT })).toHaveLength(0)
  await tasks.confirmAction!({ scope, confirmationId: renewed.confirmationId, decision: 'approve' } as never)
  await until('the end', async () => (await readRun()).terminal && !tasks.ownsRun!({ scope }))
  expect((await readRun()).status).toBe('succeeded')
  expect(service.requests({ method: 'POST', path: RUN_ROOT })).toHaveLength(1)
})

it.each([
  ['dispatched', 'image', '云绘 · 通用', {}],
  ['approved', 'image', '云绘 · 通用', {}],
  ['dispatched', 'video', '流光 · 轻量', EARLIER],
] as const)(
  'orders nothing and frees the node when the price lapses after "%s" (%s)',
  async (step, kind, model, terms) => {
    const wait = passTime()
    const { service, begin, saves } = await connectGenerating(testDraft(), {
      ...terms,
      firstStore: (store) =>
        mortal(store, { isOver: false }, (method, [input]) => {
          // The predicate serves as a hook here: it moves the time at the step and returns false,
          // so the process lives on.
          if (stepOf(method, input) === step) wait()
          return false
        }),
    })
    service.script(draftAndGenerate(kind, model, '云海'))
    const { settled, offered, decide, told } = await begin('Make it')
    await settled()
    await decide((await offered()).confirmationId, 'approve')
    // The task itself succeeds, because the lapse reaches the model as a rejected tool result and
    // not as a failure of the run.
    expect(await settled()).toBe('succeeded')
    expect(await told('canvas_generate')).toMatch(/"state":"rejected"/)
    for (const path of [ROOT, RUN_ROOT]) expect(service.requests({ method: 'POST', path })).toHaveLength(0)
    // The last saved canvas shows the node as failed and no longer as running.
    expect(asRecord(saves.at(-1)!.nodes[0]!.data).runStatus).toBe('error')
  },
)

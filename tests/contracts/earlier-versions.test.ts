/*
 * Runs tasks under three further sets of earlier terms and checks which confirmation each asks for
 * and which route its picture is created through. Each test overrides parts of EARLIER, begins a
 * scripted task, approves what it waits for and looks at the last saved node.
 */
import { expect, it } from 'vitest'
import { testDraft } from '#shared/canvas/testing.ts'
import { RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import { connectGenerating, draftAndGenerate, EARLIER } from './generating-tasks.ts'

it('a task without limits for each kind generates within its budget, by the second protocol', async () => {
  const terms = { ...EARLIER, registryRevision: 'main-canvas-tools-v40' }
  const { service, begin, saves } = await connectGenerating(testDraft(), terms)
  service.script(draftAndGenerate('image', '云绘 · 通用', '雪山下的湖'))
  const { settled, offered, decide } = await begin('Paint it')
  expect(await settled()).toBe('waiting-confirmation')
  await decide((await offered()).confirmationId, 'approve')
  expect(await settled()).toBe('succeeded')
  expect(saves.at(-1)!.nodes[0]!.data).toMatchObject({ runStatus: 'done' })
  // The route is the point of this test: the same script under other terms would create its
  // picture elsewhere, as the last test shows.
  expect(service.requests({ method: 'POST', path: RUN_ROOT })).toHaveLength(1)
})

it('a task of the first offers, which name no version, makes a draft once its budget is taken', async () => {
  const { service, begin, saves, store } = await connectGenerating(testDraft(), {
    ...EARLIER,
    registryRevision: 'main-canvas-default-draft-v1',
    modelTurnProtocol: 'model-turn-v1',
  })
  service.script([
    { calls: [{ name: 'canvas_create_draft', arguments: { kind: 'image', content: '雪山下的湖' } }] },
    { answer: 'Done.' },
  ])
  const { settled, decide, scope } = await begin('Prepare it')
  expect(await settled()).toBe('waiting-confirmation')
  // This task waits for its budget, not for a price, so the confirmation id comes from the stored
  // session state.
  const { budgetOffer } = (await store.runStore.readHarnessModelSession({ scope })).state
  await decide(budgetOffer!.confirmationId, 'approve')
  expect(await settled()).toBe('succeeded')
  // An array in toMatchObject must also agree in length, so this proves that exactly one node was
  // made.
  expect(saves.at(-1)!.nodes).toMatchObject([{ data: { prompt: '雪山下的湖' } }])
})

it('a picture of a task whose model pays for nothing but itself is paid from the wallet', async () => {
  // The registry revision stays that of EARLIER and the turn protocol alone changes, which is
  // enough to move the picture to the route counted below.
  const terms = { ...EARLIER, modelTurnProtocol: 'model-turn-v1' } as const
  const { service, begin, saves } = await connectGenerating(testDraft(), terms)
  service.script(draftAndGenerate('image', '绘境 · 速写', '雪山下的湖'))
  const { settled, offered, decide } = await begin('Paint it')
  expect(await settled()).toBe('waiting-confirmation')
  await decide((await offered()).confirmationId, 'approve')
  expect(await settled()).toBe('succeeded')
  expect(saves.at(-1)!.nodes[0]!.data).toMatchObject({ runStatus: 'done' })
  expect(service.requests({ method: 'POST', path: '/runtime/image-runs' })).toHaveLength(1)
})

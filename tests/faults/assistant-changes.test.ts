import { expect, it } from 'vitest'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { testNode } from '#shared/canvas/testing.ts'
import { createAssistantPlace } from '#pages/app/assistant/place.ts'
import { createAssistantCanvas } from '#pages/app/stage/assistant-canvas.ts'
import type { ShownCanvas } from '#pages/app/stage/shown-canvas.ts'
import { createModelCatalog } from '#pages/canvas/core/model-catalog.ts'
import { type HeadlessApplication, startHeadless } from '../support/headless/application.ts'
import { addProject, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

/** Seats the assistant beside a shown canvas. `beforeWrite` runs between the plan of a change and the change. */
async function seatAssistant({ page }: HeadlessApplication, canvas: ShownCanvas, beforeWrite: () => Promise<unknown>) {
  const { assistant, bridge, library, settings, stage } = page
  const projectKey = await until('the key of the project', () => library.getSnapshot().projects[0]?.identityKey)
  const claimAssistantMainCanvasRequest: DesktopBridge['claimAssistantMainCanvasRequest'] = async (claim) => {
    await beforeWrite()
    return bridge.claimAssistantMainCanvasRequest(claim)
  }
  const seat = createAssistantCanvas({
    bridge: { ...bridge, claimAssistantMainCanvasRequest },
    canvas,
    getProjectKey: () => projectKey,
    getModels: createModelCatalog(settings).getSnapshot,
    isShown: () => stage.getSnapshot().shown === canvas,
  })
  seat.listen()
  const { host, undo } = seat
  assistant.conversation.show(createAssistantPlace({ canvas, host, undo, projectKey, getChatCanvas: () => null }))
  await until('the conversation', () => assistant.conversation.getSnapshot().phase === 'ready')
}

it('changes the canvas although an autosave comes between each plan and its change', async () => {
  const app = await startHeadless()
  await signIn(app)
  const canvas = await addProject(app)
  const { autosave, session } = canvas
  session.insertDraftNode(testNode('text', 'theirs', { data: { text: 'Alpha' } }))
  session.insertDraftNode(testNode('text', 'mine', { x: 900 }))
  const textOf = (id: string) => session.readDraft().nodes.find((node) => node.id === id)?.data as { text: string }
  let saves = 0
  await seatAssistant(app, canvas, () => {
    saves += 1
    session.commitNodeEdit('mine', { text: 'typed '.repeat(saves) }, { height: 300 + 40 * saves })
    return autosave.save()
  })

  const nodeRef = { $result: 'canvas_find_nodes', path: 'nodes.0.nodeRef' }
  app.service.script([
    { calls: [{ name: 'canvas_find_nodes', arguments: { query: 'Alpha' } }] },
    { calls: [{ name: 'canvas_append_text', arguments: { nodeRef, text: '1' } }] },
    { calls: [{ name: 'canvas_append_text', arguments: { nodeRef, text: '2' } }] },
    { calls: [{ name: 'canvas_create_draft', arguments: { kind: 'text', title: '新', content: '3' } }] },
    { answer: '写好了。' },
  ])
  const { conversation, sending } = app.page.assistant
  sending.type('写两次')
  await sending.send()
  await until('the answer', () =>
    conversation.getSnapshot().thread?.messages.some(({ body }) => body.includes('写好了。')),
  )
  expect([textOf('theirs').text, textOf('mine').text, saves]).toEqual(['Alpha12', 'typed typed typed ', 3])
  expect(session.readDraft().nodes).toHaveLength(3)
})

/*
 * Checks that a run carried out by the service can read the canvas shown in the page. Each test
 * scripts the model's tool calls, sends one question and reads what the application posted back to
 * paths ending in /result. Those bodies carry a tool's answer as JSON text in resultText, so they
 * are parsed before they are compared.
 */
import { expect, it } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { startHeadless } from '../support/headless/application.ts'
import { addProject, createPersonalCanvas, seatAssistant, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

it.each([
  ['a project', addProject],
  ['the personal canvases', createPersonalCanvas],
])('a run of the service reads a canvas of %s', async (_place, open) => {
  const app = await startHeadless({ env: { TESSARY_ASSISTANT_LOOP: 'off' } })
  await signIn(app)
  const canvas = await open(app)
  canvas.session.insertDraftNode(testNode('text', 'a', { data: { text: '一片海' } }))
  await seatAssistant(app, canvas)

  const query = 'tessary_canvas_query_nodes'
  // The digest and the node reference exist only once the query has run, so the script names where
  // to find them in its result. The path descriptors.0.nodeRef takes the first node, here the text
  // node inserted above.
  const snapshotDigest = { $result: query, path: 'snapshotDigest' }
  const nodeRef = { $result: query, path: 'descriptors.0.nodeRef' }
  app.service.script([
    { calls: [{ name: query, arguments: { limit: 8, order: 'canvas-order' } }] },
    { calls: [{ name: 'tessary_canvas_read_node_details', arguments: { nodeRef, snapshotDigest } }] },
    { answer: '一片海。' },
  ])
  const { conversation, sending } = app.page.assistant
  sending.type('画布上有什么？')
  await sending.send()
  await until('the answer', () => conversation.getSnapshot().thread?.messages.some(({ body }) => body === '一片海。'))
  const posted = app.service.requests({ method: 'POST' }).filter(({ path }) => path.endsWith('/result'))
  expect(posted.map(({ body }) => JSON.parse(asRecord(body).resultText as string))).toMatchObject([
    { complete: true, descriptors: [{ kind: 'text' }] },
    { complete: true, detail: { text: { text: '一片海' } } },
  ])
})

it('a new personal canvas can be read before anything was put on it', async () => {
  const app = await startHeadless({ env: { TESSARY_ASSISTANT_LOOP: 'off' } })
  await signIn(app)
  await seatAssistant(app, await createPersonalCanvas(app))
  const query = { name: 'tessary_canvas_query_nodes', arguments: { limit: 8, order: 'canvas-order' } }
  app.service.script([{ calls: [query] }, { answer: '还是空的。' }])
  app.page.assistant.sending.type('画布上有什么？')
  await app.page.assistant.sending.send()
  const results = () => app.service.requests({ method: 'POST' }).filter(({ path }) => path.endsWith('/result'))
  // Waits for the posted result and not for the final answer, because the result is what the test
  // compares. One scripted call gives one result.
  await until('the result', () => results().length === 1)
  const { resultText } = asRecord(results()[0]!.body)
  expect(JSON.parse(resultText as string)).toMatchObject({ complete: true, descriptors: [] })
})

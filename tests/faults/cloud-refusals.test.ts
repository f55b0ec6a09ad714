import { expect, it } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { startHeadless } from '../support/headless/application.ts'
import { addProject, seatAssistant, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

const QUERY = 'tessary_canvas_query_nodes'
const snapshotDigest = { $result: QUERY, path: 'snapshotDigest' }
const nodeRefs = [{ $result: QUERY, path: 'descriptors.0.nodeRef' }]
const call = (tool: string, given: object) => ({ calls: [{ name: `tessary_canvas_${tool}`, arguments: given }] })

it('a run that asks for each step goes on after every refusal, and does what is approved', async () => {
  const app = await startHeadless({ env: { TESSARY_ASSISTANT_LOOP: 'off' } })
  await signIn(app)
  const canvas = await addProject(app)
  canvas.session.insertDraftNode(testNode('text', 'a', { data: { text: '一片海' } }))
  await seatAssistant(app, canvas)
  const { conversation, sending, tasks } = app.page.assistant
  sending.setAssistantMode('ask-each-step')
  const picture = { kind: 'image', content: '两座山', snapshotDigest }
  app.service.script([
    call('query_nodes', { limit: 8, order: 'canvas-order' }),
    call('focus_nodes', { nodeRefs, snapshotDigest }),
    call('create_node', { ...picture, kind: 'cube' }),
    call('create_node', picture),
    call('create_node', { ...picture, kind: 'text' }),
    { answer: '只留下了文字。' },
  ])
  sending.type('画两座山')
  await sending.send()
  const run = () => {
    const { runs, thread } = conversation.getSnapshot()
    return runs[thread?.runIds.at(-1) ?? '']
  }
  const seen = new Set<unknown>()
  for (const decision of ['reject', 'reject', 'approve'] as const) {
    const id = await until('the next question', () => {
      const { confirmationId } = asRecord(run()?.confirmation)
      return typeof confirmationId === 'string' && !seen.has(confirmationId) && confirmationId
    })
    seen.add(id)
    await tasks.decide(run()!.runId, id, decision)
  }
  const ended = await until('the end', () => conversation.getSnapshot().thread?.activeRunId === null && run()!)
  const results = app.service
    .requests({ method: 'POST' })
    .filter(({ path }) => path.endsWith('/result'))
    .map(({ body }) => JSON.parse(asRecord(body).resultText as string))
  expect(results.slice(1)).toMatchObject([
    { status: 'rejected', reasonCode: 'CONFIRMATION_REJECTED' },
    { status: 'failed', argumentIssue: { rule: 'enum', path: ['kind'] } },
    { status: 'rejected', summary: '用户没有同意这次操作，本次没有修改画布。' },
    { status: 'verified', nodeKind: 'text' },
  ])
  expect(ended).toMatchObject({ status: 'succeeded', undo: 'available' })
  expect(canvas.session.readDraft().nodes).toHaveLength(2)
})

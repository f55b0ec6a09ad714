/*
 * Checks how a run of the service goes on when a tool call is declined or fails. A shared helper
 * opens a project with one node, plays the scripted calls, answers each confirmation in turn and
 * hands back the ended run, the tool results and the canvas nodes. The tests then compare those
 * three, so that a refusal shows in the results while the run itself still succeeds.
 */
import { expect, it } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { generationNode } from '#shared/generation/requests/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { poolItemIdOf } from '#pages/app/state/model-catalog.ts'
import { startHeadless } from '../support/headless/application.ts'
import { addProject, seatAssistant, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

type Decision = 'approve' | 'reject'
type Mode = 'ask-each-step'

const QUERY = 'tessary_canvas_query_nodes'
/**
 * A reference into the result of the query, which the helper puts at the head of each script.
 * Without that first call there would be nothing to refer to.
 */
const snapshotDigest = { $result: QUERY, path: 'snapshotDigest' }
const nodeRefs = [{ $result: QUERY, path: 'descriptors.0.nodeRef' }]
const call = (tool: string, given: object) => ({ calls: [{ name: `tessary_canvas_${tool}`, arguments: given }] })

/** A run of the model's script, whose questions are answered in turn. */
async function follow(node: CanvasDraftNode, script: readonly object[], decisions: readonly Decision[], mode?: Mode) {
  const app = await startHeadless({ env: { TESSARY_ASSISTANT_LOOP: 'off' } })
  await signIn(app)
  const canvas = await addProject(app)
  canvas.session.insertDraftNode(node)
  await seatAssistant(app, canvas)
  const { conversation, sending, tasks } = app.page.assistant
  // Left unset, the assistant keeps its default mode, in which the generation test below is still
  // asked once.
  if (mode) sending.setAssistantMode(mode)
  app.service.script([call('query_nodes', { limit: 8, order: 'canvas-order' }), ...script, { answer: '好了。' }])
  sending.type('画两座山')
  await sending.send()
  // Reads the snapshot anew on each call, since the run changes while the test waits. Without a
  // thread the key is empty and the result is undefined.
  const run = () => {
    const { runs, thread } = conversation.getSnapshot()
    return runs[thread?.runIds.at(-1) ?? '']
  }
  // A question already decided may still stand in the snapshot for a moment. Remembering its id
  // keeps the next decision from going to the same question twice.
  const seen = new Set<unknown>()
  for (const decision of decisions) {
    const id = await until('the next question', () => {
      const { confirmationId } = asRecord(run()?.confirmation)
      return typeof confirmationId === 'string' && !seen.has(confirmationId) && confirmationId
    })
    seen.add(id)
    await tasks.decide(run()!.runId, id, decision)
  }
  const ended = await until('the end', () => conversation.getSnapshot().thread?.activeRunId === null && run()!)
  const posted = app.service.requests({ method: 'POST' }).filter(({ path }) => path.endsWith('/result'))
  // Drops the result of the leading query, so that results[0] belongs to the first call of the
  // caller's own script.
  const [, ...results] = posted.map(({ body }) => JSON.parse(asRecord(body).resultText as string))
  return { ended, results, nodes: canvas.session.readDraft().nodes }
}

const picture = { kind: 'image', content: '两座山', snapshotDigest }

it('a run that asks for each step goes on after every refusal, and does what is approved', async () => {
  const script = [
    call('focus_nodes', { nodeRefs, snapshotDigest }),
    call('create_node', { ...picture, kind: 'cube' }),
    call('create_node', picture),
    call('create_node', { ...picture, kind: 'text' }),
  ]
  // Three decisions serve four calls, because the kind 'cube' fails the argument check without a
  // question. The refusals go to the focus and the picture, the approval to the text node.
  const decisions = ['reject', 'reject', 'approve'] as const
  const { ended, nodes, results } = await follow(testNode('text', 'a'), script, decisions, 'ask-each-step')
  expect(results).toMatchObject([
    { status: 'rejected', reasonCode: 'CONFIRMATION_REJECTED' },
    { status: 'failed', argumentIssue: { rule: 'enum', path: ['kind'] } },
    { status: 'rejected', summary: '用户没有同意这次操作，本次没有修改画布。' },
    { status: 'verified', nodeKind: 'text' },
  ])
  expect(ended).toMatchObject({ status: 'succeeded', undo: 'available' })
  // The node that was there at the start and the approved text node; neither the refused picture
  // nor the cube left anything behind.
  expect(nodes).toHaveLength(2)
})

it('after a generation that was declined the model may still make a node', async () => {
  const settings = { modelId: poolItemIdOf('tessary-image-sketch'), specId: '1k', aspectRatio: '16:9', prompt: '山' }
  const nodeDigest = { $result: QUERY, path: 'descriptors.0.nodeDigest' }
  const script = [
    call('run_generation', { nodeRef: nodeRefs[0], nodeDigest, snapshotDigest }),
    call('create_node', { ...picture, kind: 'text' }),
  ]
  const { ended, results } = await follow(generationNode('lake', 'image', settings), script, ['reject'])
  expect(results).toMatchObject([
    { status: 'rejected', summary: '用户没有同意本次生成，没有提交生成任务。' },
    { status: 'verified', nodeKind: 'text' },
  ])
  expect(ended).toMatchObject({ status: 'succeeded' })
})

it('a model that asks for what is so already hears it, and makes its next change', async () => {
  // A single node is already in a vertical row, so the first layout changes nothing and fails with
  // a mutationCount of 0. The move then gives the one change that can be undone, and the node ends
  // at y 40. No decisions are passed, so a question here would leave the run without an end.
  const layout = (given: object) => call('layout_nodes', { nodeRefs, ...given, snapshotDigest })
  const script = [layout({ layout: 'vertical' }), layout({ layout: 'move', direction: 'down', distance: 40 })]
  const { ended, nodes, results } = await follow(testNode('text', 'a'), script, [])
  expect(results).toMatchObject([
    { status: 'failed', reasonCode: 'INVALID_ARGUMENTS', mutationCount: 0 },
    { mutationCount: 1 },
  ])
  expect(ended).toMatchObject({ status: 'succeeded', undo: 'available' })
  expect(nodes).toMatchObject([{ position: { y: 40 } }])
})

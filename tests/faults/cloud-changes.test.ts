/*
 * Has a scripted model edit, move, group and delete nodes in a cloud run, and checks the reported
 * results, the draft and the undo. Each test opens a canvas with two nodes, plays a script,
 * answers at most one question and waits for the run to end. The arguments refer to the answer of
 * a query, so a script looks again after a change before it names nodes for the next one.
 */
import { expect, it } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { startHeadless } from '../support/headless/application.ts'
import { addProject, seatAssistant, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

const QUERY = 'tessary_canvas_query_nodes'
const snapshotDigest = { $result: QUERY, path: 'snapshotDigest' }
/**
 * Builds a reference into the query's answer: index 1 with "nodeRef" reads
 * "descriptors.1.nodeRef".
 */
const ofNode = (index: number, path: string) => ({ $result: QUERY, path: `descriptors.${index}.${path}` })
const [first, second] = [0, 1].map((index) => ofNode(index, 'nodeRef'))
const call = (tool: string, given: object) => ({ calls: [{ name: `tessary_canvas_${tool}`, arguments: given }] })
const look = call('query_nodes', { limit: 8, order: 'canvas-order' })
/**
 * Deletes whichever node comes first in the canvas order, here the one with id "a".
 */
const remove = call('delete_nodes', { nodeRefs: [first], snapshotDigest })

async function openCanvas(fillers = 0) {
  const app = await startHeadless({ env: { TESSARY_ASSISTANT_LOOP: 'off' } })
  await signIn(app)
  const canvas = await addProject(app)
  const { session } = canvas
  session.insertDraftNode(testNode('text', 'a', { data: { text: '一片海' } }))
  session.insertDraftNode(testNode('text', 'b', { x: 900 }))
  for (let index = 0; index < fillers; index += 1) {
    // Kept in a row of their own at y 900, away from the two nodes that the tests work on.
    session.insertDraftNode(testNode('text', `filler-${index}`, { x: 400 * index, y: 900 }))
  }
  await seatAssistant(app, canvas)
  const { conversation, sending, tasks } = app.page.assistant
  const run = () => {
    const { runs, thread } = conversation.getSnapshot()
    return runs[thread?.runIds.at(-1) ?? '']
  }

  /** Up to the end of the run, which asks one question or none. */
  async function ask(text: string, decision?: 'approve' | 'reject') {
    sending.type(text)
    await sending.send()
    // Without a decision the question is not answered, so a run that asks one would never reach
    // its end below.
    if (decision) {
      const { confirmation, runId } = await until('the question', () => run()?.confirmation && run()!)
      await tasks.decide(runId, asRecord(confirmation).confirmationId as string, decision)
    }
    return until('the end of the run', () => {
      const isOver = conversation.getSnapshot().thread?.activeRunId === null && run()?.status !== 'executing'
      return isOver && run()!
    })
  }
  const results = () =>
    app.service
      .requests({ method: 'POST' })
      .filter(({ path }) => path.endsWith('/result'))
      .map(({ body }) => JSON.parse(asRecord(body).resultText as string))
  return { ask, results, service: app.service, session, tasks }
}

// Ten calls of tools, each saved and proven before the next.
it('a model changes a canvas step by step, and all of it is taken back together', async () => {
  const { ask, results, service, session, tasks } = await openCanvas()
  const nodeRefs = [first, second]
  // An edit of the content carries the digest of the node as well as that of the canvas, both from
  // the same query.
  const text = { nodeRef: first, nodeDigest: ofNode(0, 'nodeDigest'), operation: 'append-text', content: '。' }
  service.script([
    look,
    call('read_node_details', { nodeRef: first, snapshotDigest }),
    call('update_node', { ...text, snapshotDigest }),
    look,
    call('layout_nodes', { nodeRefs, layout: 'move', direction: 'down', distance: 40, snapshotDigest }),
    look,
    call('group_nodes', { nodeRefs, operation: 'create', title: '海', snapshotDigest }),
    look,
    remove,
    { answer: '好了。' },
  ])
  // Taken before the run, as the state that the undo has to restore.
  const { nodes } = session.readDraft()
  const { runId, ...ended } = await ask('整理这两段文字', 'approve')
  expect(ended).toMatchObject({ status: 'succeeded', undo: 'available' })
  const changes = results().filter(({ mutationCount }) => mutationCount === 1)
  // The append affects one node, the move two, the grouping one object, and the deletion two. The
  // group is gone after the deletion, as the draft below shows.
  expect(changes.map(({ affectedObjectCount }) => affectedObjectCount)).toEqual([1, 2, 1, 2])
  // Node "b" was placed without a y and moved down by 40. It keeps that place although its group
  // is gone.
  expect(session.readDraft()).toMatchObject({ nodes: [{ id: 'b', position: { y: 40 } }], groups: [] })

  await tasks.undo(runId)
  await until('the undo', () => session.readDraft().nodes.length === 2)
  expect(session.readDraft()).toMatchObject({ nodes, groups: [] })
})

it('a node that the user wants to keep is kept, and the model goes on', async () => {
  const { ask, results, service, session } = await openCanvas()
  service.script([look, remove, { answer: '那就留着。' }])
  // The refusal changed nothing, so the run succeeds but has nothing to undo.
  expect(await ask('删掉第一段', 'reject')).toMatchObject({ status: 'succeeded', undo: 'none' })
  expect(results().at(-1)).toMatchObject({ status: 'rejected', mutationCount: 0 })
  expect(session.readDraft().nodes).toHaveLength(2)
})

// The record by which a change is taken back names every node of the canvas, up to 1,024.
it('on a canvas too large for taking changes back, nothing is changed, and new nodes are still made', async () => {
  // With the two nodes of the setup this makes 1,025, one more than the record can name.
  const { ask, results, service, session, tasks } = await openCanvas(1_023)
  const { nodes } = session.readDraft()
  const move = { nodeRefs: [first], layout: 'move', direction: 'down', distance: 40, snapshotDigest }
  const note = call('create_node', { kind: 'text', content: '海', snapshotDigest })
  service.script([look, call('layout_nodes', move), remove, note, { answer: '好了。' }])
  // No decision is given although the script deletes a node: that call fails before the user would
  // be asked.
  const { runId, ...ended } = await ask('把第一段往下移')
  expect(ended).toMatchObject({ status: 'succeeded', undo: 'available' })
  // The first result belongs to the query and is skipped. The move and the deletion fail, and the
  // new node is made.
  expect(results().slice(1)).toMatchObject([
    { status: 'failed', reasonCode: 'INVALID_ARGUMENTS', mutationCount: 0 },
    { status: 'failed', reasonCode: 'INVALID_ARGUMENTS', mutationCount: 0 },
    { status: 'verified' },
  ])
  // Without the new node at the end, the draft equals the one from before the run.
  expect(session.readDraft().nodes.slice(0, -1)).toEqual(nodes)
  // Creating a node can be undone even at this size, in contrast to the move and the deletion.
  await tasks.undo(runId)
  await until('the undo', () => session.readDraft().nodes.length === nodes.length)
})

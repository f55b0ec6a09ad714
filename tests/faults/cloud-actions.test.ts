/*
 * Exercises the assistant's cloud runs on a canvas: an exact move, changes of the view, new nodes,
 * confirmations and undo. A script on the service supplies the model's tool calls, and the results
 * that the page posts back are read from the recorded requests. Later tests interrupt a run, by
 * leaving the canvas or by ending the page's reports, and check that it can still be finished or
 * proven from a newly seated assistant.
 */
import { expect, it } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { startHeadless } from '../support/headless/application.ts'
import {
  addProject,
  createPersonalCanvas,
  openCanvas as openAgain,
  seatAssistant,
  signIn,
} from '../support/headless/user.ts'
import { until } from '../support/until.ts'

async function openCanvas() {
  const app = await startHeadless({ env: { TESSARY_ASSISTANT_LOOP: 'off' } })
  await signIn(app)
  const canvas = await addProject(app)
  canvas.session.insertDraftNode(testNode('text', 'a', { data: { text: '一片海' } }))
  // The first test speaks of the selected node, so one has to be selected.
  canvas.session.selectNode('a')
  await seatAssistant(app, canvas)
  const { conversation, sending, tasks } = app.page.assistant
  const state = conversation.getSnapshot
  async function ask(text: string) {
    sending.type(text)
    await sending.send()
    return until(`the end of “${text}”`, () => {
      const { runs, thread } = state()
      // The strict null matters: while no thread is loaded the value is undefined, and the wait
      // goes on. The run itself is returned, so that callers can check its fields.
      const run = thread?.activeRunId === null && runs[thread.runIds.at(-1)!]
      return run && run.status !== 'executing' && run
    })
  }
  // Each result is JSON inside a string field of the posted body, so it is parsed a second time.
  // The order is that of the requests, and the last entry is the latest result.
  const results = () =>
    app.service
      .requests({ method: 'POST' })
      .filter(({ path }) => path.endsWith('/result'))
      .map(({ body }) => JSON.parse(asRecord(body).resultText as string))
  const node = () => canvas.session.readDraft().nodes[0]!
  return { app, ask, results, node, state, tasks }
}

it('the exact move is made without a model, and undone', async () => {
  const { app, ask, node, state, tasks } = await openCanvas()
  const { x } = node().position
  expect(await ask('把选中节点向右移动40px')).toMatchObject({ kind: 'deterministic-action', status: 'succeeded' })
  expect(node().position.x).toBe(x + 40)
  // A run with a model would show up here as a request for a process stream.
  expect(app.service.requests({ method: 'POST' }).filter(({ path }) => path.includes('process-streams'))).toEqual([])

  await tasks.undo(state().thread!.runIds.at(-1)!)
  await until('the undo', () => node().position.x === x)
})

const query = 'tessary_canvas_query_nodes'
/**
 * References into the answer of a query, filled in when the call is played. They stand for
 * whatever canvas that query saw, not for fixed values.
 */
const snapshotDigest = { $result: query, path: 'snapshotDigest' }
const nodeRef = { $result: query, path: 'descriptors.0.nodeRef' }

it('a model leads the view', async () => {
  const { app, ask, results } = await openCanvas()
  app.service.script([
    { calls: [{ name: query, arguments: { limit: 8, order: 'canvas-order' } }] },
    { calls: [{ name: 'tessary_canvas_focus_nodes', arguments: { nodeRefs: [nodeRef], snapshotDigest } }] },
    { answer: '看这里。' },
  ])
  expect(await ask('看看那段文字')).toMatchObject({ status: 'succeeded' })
  // No workspace draws this canvas.
  expect(results().at(-1)).toMatchObject({ action: 'focus', presentation: 'unavailable' })
})

it('a model makes nodes, each on the canvas as it then is, and all are taken back together', async () => {
  const { app, ask, results, state, tasks } = await openCanvas()
  // Played again before the second node, because the first one changes the canvas and a digest
  // taken before it would no longer match.
  const look = { calls: [{ name: query, arguments: { limit: 8, order: 'canvas-order' } }] }
  const make = (fields: object) => ({
    calls: [{ name: 'tessary_canvas_create_node', arguments: { ...fields, snapshotDigest } }],
  })
  app.service.script([
    look,
    make({ kind: 'text', content: '两座山' }),
    look,
    make({ kind: 'text', mode: 'table', title: '镜头', columns: [{ label: '画面' }], rows: [['海']] }),
    { answer: '好了。' },
  ])
  expect(await ask('写一段文字，再做一张表')).toMatchObject({ status: 'succeeded', undo: 'available' })
  expect(results().filter(({ status }) => status === 'verified')).toMatchObject([{ mode: 'text' }, { mode: 'table' }])
  const { session } = app.page.stage.getSnapshot().shown!
  // The node from the setup, the text and the table.
  expect(session.readDraft().nodes).toHaveLength(3)

  await tasks.undo(state().thread!.runIds.at(-1)!)
  // One undo takes back both nodes, since they belong to the same run.
  await until('the undo', () => session.readDraft().nodes.length === 1)
})

// Both canvases start with two nodes: deleting one leaves 1, creating one gives 3.
it.each([
  ['project', addProject, 'delete_nodes', { nodeRefs: [nodeRef] }, 1],
  ['personal', createPersonalCanvas, 'create_node', { kind: 'text', content: '两座山' }, 3],
] as const)(
  'a change of a %s canvas still fits when the user approves it after leaving and coming back',
  async (_kind, makeCanvas, tool, given, count) => {
    const app = await startHeadless({ env: { TESSARY_ASSISTANT_LOOP: 'off' } })
    await signIn(app)
    const canvas = await makeCanvas(app)
    for (const id of ['a', 'b']) canvas.session.insertDraftNode(testNode('text', id))
    await seatAssistant(app, canvas)
    const { conversation, sending, tasks } = app.page.assistant
    // In this mode even the creation of a node waits for an answer, which the second case depends
    // on.
    sending.setAssistantMode('ask-each-step')
    app.service.script([
      { calls: [{ name: query, arguments: { limit: 8, order: 'canvas-order' } }] },
      { calls: [{ name: `tessary_canvas_${tool}`, arguments: { ...given, snapshotDigest } }] },
      { answer: '好了。' },
    ])
    sending.type('改一改画布')
    await sending.send()
    const run = () => Object.values(conversation.getSnapshot().runs)[0]
    // Called before leaving and again after returning, so the approval uses the id that the run
    // holds at that time.
    const asked = () => until('the question', () => asRecord(run()?.confirmation).confirmationId as string | undefined)
    await asked()

    await app.page.stage.leave()
    const shown = await openAgain(app, canvas.title())
    // The canvas was opened anew, so the assistant has to be seated on it before the approval can
    // be carried out there.
    await seatAssistant(app, shown)
    await tasks.decide(run()!.runId, await asked(), 'approve')
    await until('the end', () => conversation.getSnapshot().thread?.activeRunId === null)
    expect(run()).toMatchObject({ status: 'succeeded', undo: 'available' })
    expect(shown.session.readDraft().nodes).toHaveLength(count)
  },
)

// The node is already on the canvas when its report is lost. Both cases must find it there instead
// of making it again, whether or not the run still waits for the report.
it.each(['while its run waits', 'after its run was stopped'])(
  'a node whose page ended before it could report is proven by the next page, %s',
  async (time) => {
    const app = await startHeadless({ env: { TESSARY_ASSISTANT_LOOP: 'off' } })
    await signIn(app)
    const canvas = await addProject(app)
    const { assistant, bridge } = app.page
    let isDead = false
    // A copy of the bridge that dies at the first report of a tool. The flag stays set, so later
    // commands through this method fail too, whatever their type.
    const mortal: typeof bridge = {
      ...bridge,
      async runAssistantProviderCanvasCommandV2(command) {
        isDead ||= command.type === 'report-provider-canvas-tool-v2'
        if (isDead) throw new Error('The page has ended.')
        return bridge.runAssistantProviderCanvasCommandV2(command)
      },
    }
    // The failing bridge is given to this seat alone. The assistant taken from the page above
    // keeps the working one, so the run can still be read and stopped.
    await seatAssistant({ ...app, page: { ...app.page, bridge: mortal } }, canvas)
    const made = { kind: 'text', content: '两座山', snapshotDigest }
    app.service.script([
      { calls: [{ name: query, arguments: { limit: 8, order: 'canvas-order' } }] },
      { calls: [{ name: 'tessary_canvas_create_node', arguments: made }] },
      { answer: '好了。' },
    ])
    const { conversation, sending, tasks } = assistant
    const run = () => Object.values(conversation.getSnapshot().runs)[0]
    sending.type('写一段文字')
    await sending.send()
    await until('the end of the page', () => isDead)
    const isStopped = time.startsWith('after')
    if (isStopped) {
      await tasks.stop(run()!.runId)
      await until('the stop', () => run()?.status === 'recovery-required')
    }

    // This seat has the working bridge and plays the part of the next page.
    await seatAssistant(app, canvas)
    await until('the proof', async () => {
      // Reads the run again on each try, so the wait does not depend on an update being pushed.
      await conversation.readRun(run()?.runId ?? '')
      return run()?.undo === 'available'
    })
    // The proof makes undo available in both cases but does not turn a stopped run into a
    // successful one.
    expect(run()!.status).toBe(isStopped ? 'recovery-required' : 'succeeded')
    expect(canvas.session.readDraft().nodes).toHaveLength(1)
  },
)

/*
 * Lets a scripted model call canvas tools and checks the results sent back to it, the canvas
 * itself, and the user's part in it: undo, approval, refusal and stop. `openCanvas` prepares a
 * signed-in project with its nodes selected and returns helpers that send a message, wait for the
 * run to end and read the posted results. The script has to be in place before `ask`, because the
 * message starts the run that consumes it.
 */
import { expect, it } from 'vitest'
import { selectOnly } from '#shared/canvas/scene/selection.ts'
import { commitEdit } from '#shared/canvas/scene/session/committer.ts'
import { testNode } from '#shared/canvas/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { startHeadless } from '../support/headless/application.ts'
import { addProject, seatAssistant, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

// Runs of the first catalogue: their page has described no capabilities of its nodes.

async function openCanvas(nodeIds: readonly string[]) {
  const app = await startHeadless({ env: { TESSARY_ASSISTANT_LOOP: 'off' } })
  await signIn(app)
  const canvas = await addProject(app)
  // With two nodes the places are (0, 0) and (900, 70). The different heights give the horizontal
  // arrangement in a later test something to level.
  nodeIds.forEach((id, index) =>
    canvas.session.insertDraftNode(testNode('text', id, { x: index * 900, y: index * 70, data: { text: id } })),
  )
  const { selection } = canvas.session.sceneStore.getSnapshot()
  // The tools under test work on the selected nodes, so all of them are selected here. `syncDraft`
  // is replaced by an empty function, which keeps this transient edit from syncing the draft.
  commitEdit({ ...canvas.session, syncDraft: () => {} }, 'select', {
    family: 'interaction',
    persistence: 'transient',
    changedIds: nodeIds,
    geometryChanged: false,
    selectionChanged: true,
    delta: { selection: selectOnly(selection, { nodeIds }) },
  })
  await seatAssistant(app, canvas, undefined, (place) => ({
    ...place,
    // Wraps the summary the page gives of its canvas and drops each key that begins with
    // `nodeCapabilityDescriptor`. The original is called through `place`, because this method
    // takes its place in the spread object.
    summarize(...given) {
      const summary = Object.entries(place.summarize(...given) as object)
      return Object.fromEntries(summary.filter(([key]) => !key.startsWith('nodeCapabilityDescriptor'))) as never
    },
  }))
  const { conversation, sending, tasks } = app.page.assistant
  // This is the function itself and not a snapshot, so each `state()` reads the present state.
  const state = conversation.getSnapshot
  async function ask(text: string) {
    sending.type(text)
    await sending.send()
  }
  // Gives the latest run of the thread, or undefined while there is no thread yet.
  const run = () => {
    const { runs, thread } = state()
    return thread ? runs[thread.runIds.at(-1)!] : undefined
  }
  const end = () =>
    until('the end of the run', () => {
      // Both signs are needed: the thread has let go of its run, and the run itself has left
      // `executing`. The run is the last operand, so `until` hands it on to the caller.
      const last = run()
      return state().thread?.activeRunId === null && last && last.status !== 'executing' && last
    })
  const results = () =>
    app.service
      .requests({ method: 'POST' })
      .filter(({ path }) => path.endsWith('/result'))
      .map(({ body }) => {
        // Results that are JSON objects are parsed; a refusal is plain text and stays a string.
        const text = asRecord(body).resultText as string
        return text.startsWith('{') ? JSON.parse(text) : text
      })
  return { app, ask, canvas, end, results, run, state, tasks }
}

const call = (name: string, given: object = {}) => ({ calls: [{ name: `tessary_${name}`, arguments: given }] })

it('a model reads, names the thread, shows a prompt, moves a node and makes another; one undo takes both back', async () => {
  const { app, ask, canvas, end, results, state, tasks } = await openCanvas(['a'])
  const nodes = () => canvas.session.readDraft().nodes
  const { x } = nodes()[0]!.position
  // Each entry is one reply of the model. The eight calls yield eight results, and the closing
  // answer ends the run.
  app.service.script([
    call('canvas_read_node_capabilities', { kind: 'image' }),
    call('thread_suggest_title', { title: '海边的故事' }),
    call('present_prompt', { kind: 'prompt', content: '一片海' }),
    call('canvas_move_selected', { direction: 'right', distance: 40 }),
    call('canvas_create_node', { kind: 'text', content: '两座山' }),
    call('canvas_read_context'),
    call('canvas_move_selected', { direction: 'down', distance: 400 }),
    call('canvas_move_selected', { direction: 'down', distance: 20 }),
    { answer: '好了。' },
  ])
  await ask('看看画布')
  expect(await end()).toMatchObject({ status: 'succeeded', undo: 'available' })
  // The names follow the order of the script. The move by 400 is refused while those by 40 and 20
  // go through, so a refusal does not end the run.
  const [capabilities, title, prompt, moved, created, read, refused, movedAgain] = results()
  expect(capabilities).toMatchObject({ ok: true, capabilityView: { kind: 'image', available: true } })
  expect([title, prompt]).toMatchObject([{ kind: 'thread-title' }, { kind: 'prompt-presentation' }])
  expect([moved, created, movedAgain]).toMatchObject(Array(3).fill({ status: 'verified', affectedNodeCount: 1 }))
  // The model sees what its own calls have changed.
  expect(read.canvasSummary).toMatchObject({ nodes: [{ nodeRef: 'a', x: x + 40 }], canvasOverview: { nodeCount: 2 } })
  expect(refused).toBe('本地 Harness 拒绝了参数无效或目标范围已经变化的画布工具请求。')
  expect(nodes()).toMatchObject([{ position: { x: x + 40 } }, { data: { text: '两座山' } }])
  // The prompt hangs on the message before the last one.
  expect(state().thread!.messages.at(-2)).toMatchObject({ presentationArtifacts: [{ content: '一片海' }] })
  await until('the title', () => state().canvas!.threads[0]!.title === '海边的故事')

  // A single undo of the run has to remove the created node and also bring the first one back to
  // its old x.
  await tasks.undo(state().thread!.runIds.at(-1)!)
  await until('the undo', () => nodes().length === 1 && nodes()[0]!.position.x === x)
})

it('each change waits for the user, who refuses one and approves the next', async () => {
  const { app, ask, canvas, end, results, run, tasks } = await openCanvas(['a', 'b'])
  const positions = () => canvas.session.readDraft().nodes.map(({ position }) => position.y)
  const before = positions()
  // The same arrangement is asked for three times: the first is refused, the second moves the
  // nodes, and the third, though approved, finds them already in place.
  const arrange = call('canvas_arrange_selected', { layout: 'horizontal' })
  app.service.script([arrange, arrange, arrange, { answer: '好了。' }])
  app.page.assistant.sending.setAssistantMode('ask-each-step')
  await ask('排一排')
  // Holds the questions already answered, so that the loop does not take the previous one, while
  // it is still shown, for the next. At the first two questions its size is 0 and 1 and the nodes
  // must be untouched; at the third it is 2 and the approved move has happened.
  const seen = new Set<string>()
  for (const decision of ['reject', 'approve', 'approve'] as const) {
    const question = await until('the next question', () => {
      const { actionRef } = asRecord(run()?.confirmation)
      return typeof actionRef === 'string' && !seen.has(actionRef) && actionRef
    })
    // Nothing moves before the first leave.
    if (seen.size < 2) expect(positions()).toEqual(before)
    seen.add(question)
    await tasks.decide(run()!.runId, question, decision)
  }
  expect(await end()).toMatchObject({ status: 'succeeded' })
  expect(results()).toMatchObject([{ status: 'rejected' }, { status: 'verified' }, { status: 'already-arranged' }])
  // One distinct y means that all nodes stand at the same height.
  expect(new Set(positions()).size).toBe(1)
})

it('a stop while the user is asked ends the run, and nothing is changed', async () => {
  const { app, ask, canvas, end, results, run, tasks } = await openCanvas(['a'])
  const before = canvas.session.readDraft().nodes
  app.service.script([call('canvas_move_selected', { direction: 'right', distance: 40 }), { answer: '好了。' }])
  app.page.assistant.sending.setAssistantMode('ask-each-step')
  await ask('移一下')
  // The stop has to come while the question is open, so the test waits for it first.
  await until('the question', () => run()?.confirmation)
  await tasks.stop(run()!.runId)
  expect(await end()).toMatchObject({ status: 'canceled', confirmation: null })
  expect(canvas.session.readDraft().nodes).toEqual(before)
  // The call was never decided, so no result for it may reach the service.
  expect(results()).toEqual([])
})

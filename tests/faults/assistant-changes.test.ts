/*
 * Tests that changes by the assistant survive interference: edits by the user that are saved in
 * between, and the death of the application during a save. A script on the service plays the
 * model, and a callback given when the assistant is seated runs before a change is made, which is
 * where the tests step in. The final text of the canvas tells whether a change was lost, made once
 * or made twice.
 */
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import { allEntries } from '#pages/app/library/entries.ts'
import { startHeadless } from '../support/headless/application.ts'
import { addProject, createPersonalCanvas, openCanvas, seatAssistant, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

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
    // Edits and saves the other node at each call, so the canvas is newer than the plan. The three
    // calls set heights of 340, 380 and 420.
    session.commitNodeEdit('mine', { text: 'typed '.repeat(saves) }, { height: 300 + 40 * saves })
    return autosave.save()
  })

  // Both appends use the reference from the one search, so it must still hold after the first
  // append has changed the node.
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
  // "Alpha12" means that each append landed once and in order. The three saves belong to the two
  // appends and the new draft; the search causes none.
  expect([textOf('theirs').text, textOf('mine').text, saves]).toEqual(['Alpha12', 'typed typed typed ', 3])
  expect(session.readDraft().nodes).toHaveLength(3)

  // Its records, whose revisions came apart, do not hold the canvas back.
  app.answerDialog([join(app.folder('导出'), 'a.kelpflow')])
  const [entry] = allEntries(app.page.library.getSnapshot())
  expect(await app.page.canvases.packages.exportCanvas(entry!)).toBe(true)
})

// Before the file is replaced, the old text stands and the resumed run ends as recovery-required,
// without writing again. After it, the text is already there and the run succeeds. The later
// append of "2" thus gives "Alpha2" or "Alpha12", never a doubled "1".
it.each([
  ['canvas file written beside', 'Alpha', 'recovery-required'],
  ['canvas file replaced', 'Alpha1', 'succeeded'],
])('makes a change at most once when the application dies at “%s”, and goes on', async (step, saved, status) => {
  const app = await startHeadless()
  await signIn(app)
  const canvas = await createPersonalCanvas(app)
  canvas.session.insertDraftNode(testNode('text', 'theirs', { data: { text: 'Alpha' } }))
  let death: Promise<void> | undefined
  // The void makes the callback end at once. Handing back the promise could leave the change
  // waiting for a death that its own save has to bring about.
  await seatAssistant(app, canvas, async () => void (death = app.killAfter(step, async () => {})))
  const nodeRef = { $result: 'canvas_find_nodes', path: 'nodes.0.nodeRef' }
  const find = { calls: [{ name: 'canvas_find_nodes', arguments: { query: 'Alpha' } }] }
  const append = (text: string) => ({ calls: [{ name: 'canvas_append_text', arguments: { nodeRef, text } }] })
  const ask = (text: string) => {
    const { sending } = app.page.assistant
    sending.type(text)
    return sending.send()
  }
  app.service.script([find, append('1'), { answer: '写好了。' }])
  // Not awaited, since the application dies while the task is under way.
  void ask('写一次')
  // Awaiting the variable before it is set would go straight on, with the application still alive.
  await until('the change', () => death !== undefined)
  await death

  await app.launch()
  const again = await openCanvas(app, '画布 1')
  const textOf = () => (again.session.readDraft().nodes[0]!.data as { text: string }).text
  await seatAssistant(app, again, async () => {})
  const { conversation, tasks } = app.page.assistant
  // Gives undefined while a run is active, so the waits below see a run once it is over.
  const lastRun = () => {
    const { runs, thread } = conversation.getSnapshot()
    return thread?.activeRunId ? undefined : runs[thread?.runIds.at(-1) ?? '']
  }
  const { runId } = await until('the interrupted task', () =>
    Object.values(conversation.getSnapshot().runs).find(({ interrupted }) => interrupted),
  )
  await tasks.resume(runId)
  expect(await until('its end', () => lastRun()?.status)).toBe(status)
  expect(textOf()).toBe(saved)

  // Drops steps that the dead run may not have reached, which the next task would otherwise be
  // given.
  app.service.clearScript()
  app.service.script([find, append('2'), { answer: '又写好了。' }])
  await ask('再写一次')
  // The id is compared because the resumed run may itself have succeeded and would end this wait
  // too early.
  await until('the next task', () => lastRun()?.runId !== runId && lastRun()?.status === 'succeeded')
  expect(textOf()).toBe(`${saved}2`)
})

/*
 * Checks that conversations stay with their canvas when records, folders or files move. The tests
 * use real folders on disk, and several end the application, change something and launch it again.
 * Objects of the page from before a launch serve only for what they remember, such as a title; the
 * canvas and its conversations are opened anew. Most checks then ask another question, which needs
 * a thread that can be written as well as read.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { CREATION } from '#main/assistant/records/runs/testing.ts'
import { messageOf } from '#main/assistant/records/threads/testing.ts'
import { createAssistantRuntimeStoreV1 } from '#main/assistant/store/runtime-store.ts'
import { succeeded } from '#main/storage/grants/testing.ts'
import { testCanvas } from '#main/storage/projects/testing.ts'
import { writePicture } from '#service/media/picture.ts'
import { WORKFLOW_FILE_SUFFIX, workflowJsonPieces, type WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { pause } from '#shared/kit/waiting.ts'
import { allEntries } from '#pages/app/library/entries.ts'
import { startHeadless } from '../support/headless/application.ts'
import {
  addProject,
  assistantScopeOf,
  createPersonalCanvas,
  openCanvas,
  showConversations,
  signIn,
  untilShown,
} from '../support/headless/user.ts'
import { until } from '../support/until.ts'

/** One ended task in the central folder of earlier versions. */
async function writeCentralThread(ownedRoot: string, canvas: CanvasScope): Promise<void> {
  // Works on the folder directly, without the application. The order matters: the cursor from
  // creating the thread is what the message expects, and the run must be bound to the thread
  // before both can be settled.
  const { threadStore, createAndBindRun, settleRunAndThread } = createAssistantRuntimeStoreV1({ ownedRoot })
  const scope = { ...canvas, threadId: 'central' }
  const { cursor: expected } = await threadStore.createThread({ scope, now: 1, title: '海报' })
  await threadStore.appendMessage({ expected, message: messageOf('m1', '画海', { scope }) })
  const run = { ...CREATION, scope: { ...scope, runId: 'run-1' } }
  await createAndBindRun({ run })
  const terminal = { status: 'failed', reasonCode: 'test', settledAt: 2_000 } as const
  await settleRunAndThread({ scope: run.scope, terminal })
}

/** What still older versions wrote into the canvas file. */
const SESSIONS = { threads: { talk: { title: '片名', messages: [{ id: 'a', speaker: 'user', body: '想三个片名' }] } } }

it('takes the conversations of earlier versions along, and releases their old copy after a restart', async () => {
  const app = await startHeadless()
  await signIn(app)
  const created = await createPersonalCanvas(app)
  const { rootPath, workflowFileName, canvasId } = created.identity
  const title = created.title()
  const payload = JSON.parse(readFileSync(join(rootPath, workflowFileName), 'utf8')) as WorkflowPayload
  // Puts the oldest form of conversation into the draft and leaves the rest of the file as the
  // application wrote it. It is saved through the bridge, so the application itself writes the
  // file.
  const payloadPieces = workflowJsonPieces({ ...payload, draft: { ...payload.draft, agentProjectSessions: SESSIONS } })
  succeeded(await app.page.bridge.savePersonalCanvas({ canvasId, payloadPieces }))
  // The central folder is written only while the application is down, so that the next launch
  // finds it complete.
  await app.kill()
  const central = join(app.userData, 'assistant-runtime-v1')
  await writeCentralThread(central, assistantScopeOf(app, created))

  await app.launch()
  const { ask, state, titles } = await showConversations(app, await openCanvas(app, title))
  // One title comes from the central folder and the other from the canvas file, so both old
  // sources are read before anything is moved.
  expect(await titles(2)).toEqual(['海报', '片名'])
  expect(state().canvas?.migrationRequired).toBe(true)
  await app.page.assistant.moveOldRecords()
  expect(state().problem).toBe('')
  await until('the canvas in its own folder', () => state().canvas?.migrationRequired === false)
  await ask('再想一个')
  // Looks up the proof and the page at each call, so that the same function also works after the
  // relaunch.
  const release = async () => {
    const [proof] = (await app.page.bridge.getStorageOverview()).proofs
    return app.page.bridge.releaseOldStorage({ transactionId: proof!.transactionId, confirmed: true })
  }
  // Refused in the session that made the move. The same request succeeds after the restart below,
  // with nothing left over.
  expect(await release()).toMatchObject({ ok: false })

  await app.kill()
  await app.launch()
  const moved = await showConversations(app, await openCanvas(app, title))
  expect(await moved.titles(2)).toEqual(['海报', '片名'])
  expect(await release()).toMatchObject({ ok: true, preservedCount: 0 })
  expect(existsSync(join(central, 'threads'))).toBe(false)
  // This message was written after the move, so it shows that releasing the old copy took nothing
  // from the new place.
  expect(moved.state().thread?.messages.map(({ body }) => body)).toContain('再想一个')
})

it('shows the model a generated picture, which also remembers where it came from', async () => {
  const app = await startHeadless()
  await signIn(app)
  const path = join(app.folder('短片', '.tessary', 'artifacts', 'images'), '1.png')
  writeFileSync(path, await writePicture({ prompt: '海', seed: '1', width: 16, height: 16 }, 'png'))
  const address = `${app.service.baseUrl}/expired.png`
  // The node has a local file as well as a web address. The turn sent to the model must contain
  // the picture as a media part.
  const generatedAsset = { id: 'a1', type: 'image', title: '海', path, url: address, cloudUrl: address } as const
  const v2Canvas = testDraft({ nodes: [testNode('image', 'sea', { data: { generatedAsset } })] })
  writeFileSync(join(app.folder('短片'), `海${WORKFLOW_FILE_SUFFIX}`), JSON.stringify(testCanvas('海', { v2Canvas })))
  const { ask, state } = await showConversations(app, await addProject(app))
  expect(app.page.assistant.sending.attach(['sea'])).toBe('')
  await ask('看看这张图')
  expect(state().problem).toBe('')
  expect(app.service.turns().at(-1)!.messages.at(-1)).toMatchObject({
    content: expect.arrayContaining([expect.objectContaining({ type: 'media' })]),
  })
})

it('moves with the personal canvases, and goes with its own', async () => {
  const app = await startHeadless()
  await signIn(app)
  const created = await createPersonalCanvas(app)
  const title = created.title()
  await (await showConversations(app, created)).ask('写两个片名')
  // The answer is laid ready first, because the selection on the next line opens the dialog.
  app.answerDialog([app.folder('新位置')])
  const selection = await app.page.bridge.selectStorageLocation({ kind: 'personal' })
  if (!selection.ok) throw new Error(selection.status)
  succeeded(await app.page.bridge.startStorageMove({ kind: 'personal', selectionId: selection.selectionId }))
  // The restart ends the main process before it can reply, so the call is expected to reject. The
  // launch below takes the place of the restart.
  await expect(app.page.bridge.restartApp()).rejects.toThrow('The main process has ended')

  await app.launch()
  const moved = await openCanvas(app, title)
  expect(moved.identity.rootPath).toContain('新位置')
  const { state } = await showConversations(app, moved)
  // The question and its answer, both written before the move.
  await until('the thread', () => state().thread?.messages.length === 2)
  // Taken from the library after the launch, since removing needs the entry of the canvas in its
  // new place.
  const entry = allEntries(app.page.library.getSnapshot()).find((each) => each.title === title)!
  await app.page.canvases.remove(entry)
  expect(existsSync(moved.identity.rootPath)).toBe(false)
})

it('is copied to another canvas of its project, and found again under new names of folder and file', async () => {
  const app = await startHeadless()
  await signIn(app)
  const source = await addProject(app)
  const { rootPath, workflowFileName } = source.identity
  app.page.canvases.createInProject(app.page.library.getSnapshot().projects[0]!)
  const target = await untilShown(app, '画布 2')
  // Taken while the target is shown; the copy needs it later, when the source is the one on the
  // stage.
  const targetScope = assistantScopeOf(app, target)
  // The target starts without a thread, so what is found there later can only be the copy.
  await (await showConversations(app, target)).titles(0)

  const { ask, state } = await showConversations(app, await openCanvas(app, source.title()))
  await ask('写两个片名')
  app.page.assistant.sending.type('还没发出')
  expect(await app.page.assistant.tasks.copyTo(state().threadId, targetScope)).toBe(true)
  // The page keeps an unsent text half a second later.
  await pause(600)
  await app.kill()
  // The file is renamed first, because its path runs through the folder that the next line
  // renames.
  renameSync(join(rootPath, workflowFileName), join(rootPath, `海报${WORKFLOW_FILE_SUFFIX}`))
  renameSync(rootPath, `${rootPath}-新`)

  await app.launch()
  for (const title of [source.title(), target.title()]) {
    const found = await showConversations(app, await openCanvas(app, title))
    await until(`the thread of ${title}`, () => found.state().thread?.messages.length === 2)
    const { drafts, sending } = app.page.assistant
    // The unsent text belongs to the source alone: the copy takes the messages along, not the
    // draft.
    expect(drafts.get(sending.draftKey()).text).toBe(title === source.title() ? '还没发出' : '')
    await found.ask('再写一个')
    expect(found.state().thread?.messages[0]?.body).toBe('写两个片名')
  }
})

it('a task whose project folder is renamed is interrupted, and can go on in the renamed one', async () => {
  const app = await startHeadless()
  await signIn(app)
  const canvas = await addProject(app)
  const before = await showConversations(app, canvas)
  const { conversation, sending, tasks } = app.page.assistant
  const turns = { method: 'POST', path: '/runtime/v2/model-turns' }
  // Keeps the model's turn open, so that the folder can be renamed while the task is in progress.
  app.service.addFault({ ...turns, kind: 'hold-task' })
  sending.type('写两个片名')
  await sending.send()
  const runId = await until('the task', () => before.state().thread?.activeRunId)
  // An active run is not enough. The request must have arrived, or the rename could fall before
  // the task asks the model anything.
  await until('its question to the model', () => app.service.requests(turns).length > 0)
  const { rootPath } = canvas.identity
  renameSync(rootPath, `${rootPath}-新`)
  // Only now may the answer come, when the folder that the task started in is gone.
  app.service.release()
  // The page finds the folder again by itself.
  await until('the canvas from its new place', () => app.page.stage.getSnapshot().shown !== canvas)
  const { state } = await showConversations(app, await untilShown(app))
  conversation.loadRun(runId)
  await until('the task to be interrupted', () => state().runs[runId]?.interrupted)
  // The late answer must not bring the old folder back under its former name.
  expect(existsSync(rootPath)).toBe(false)
  await tasks.resume(runId)
  await until('the answer', () => state().thread?.messages.at(-1)?.role === 'assistant')
})

/*
 * Follows conversations from two older storage places into the folder of their canvas. The test
 * puts one thread into the canvas file and another into a central folder, starts the application
 * again and expects the panel to show both. It then moves them, adds a message, and asks for the
 * old copy to be released: this is refused in the session that moved them and allowed after a
 * restart. The order matters, because the release deletes the central threads, and the last checks
 * show that the conversation no longer needs them.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { CREATION } from '#main/assistant/records/runs/testing.ts'
import { messageOf } from '#main/assistant/records/threads/testing.ts'
import { createAssistantRuntimeStoreV1 } from '#main/assistant/store/runtime-store.ts'
import { succeeded } from '#main/storage/grants/testing.ts'
import { workflowJsonPieces, type WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import type { AssistantPlace } from '#pages/app/assistant/conversation/port.ts'
import { readOldConversations } from '#pages/app/assistant/old-conversations.ts'
import { scopeOfCanvas } from '#pages/app/assistant/place.ts'
import type { ShownCanvas } from '#pages/app/stage/shown-canvas.ts'
import { type HeadlessApplication, startHeadless } from '../support/headless/application.ts'
import { createPersonalCanvas, openCanvas, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

/** One ended task in the central folder of earlier versions. */
async function writeCentralThread(ownedRoot: string, canvas: CanvasScope): Promise<void> {
  // Works on the folder directly, without the application, so the caller stops the application
  // first.
  const { threadStore, createAndBindRun, settleRunAndThread } = createAssistantRuntimeStoreV1({ ownedRoot })
  const scope = { ...canvas, threadId: 'central' }
  // The cursor from creating the thread is what the append expects to find, so the two steps
  // cannot change places.
  const { cursor: expected } = await threadStore.createThread({ scope, now: 1, title: '海报' })
  await threadStore.appendMessage({ expected, message: messageOf('m1', '画海', { scope }) })
  const run = { ...CREATION, scope: { ...scope, runId: 'run-1' } }
  await createAndBindRun({ run })
  // The run is settled, as a failed one, so the thread is not left with a task that seems to be
  // still going on.
  const terminal = { status: 'failed', reasonCode: 'test', settledAt: 2_000 } as const
  await settleRunAndThread({ scope: run.scope, terminal })
}

/** What still older versions wrote into the canvas file. */
const SESSIONS = { threads: { talk: { title: '片名', messages: [{ id: 'a', speaker: 'user', body: '想三个片名' }] } } }

/** Shows the conversations of a canvas as the panel does. */
async function showConversations(app: HeadlessApplication, { scopeKey, identity, storedDraft }: ShownCanvas) {
  const scope = scopeOfCanvas(identity, scopeKey, '')!
  const place: AssistantPlace = {
    scope,
    scopeKey,
    // The canvas answers with nothing, since these tests need only the conversations. The one real
    // function reads the old sessions from the draft as it was stored.
    describe: () => [],
    listIds: () => [],
    selectedIds: () => [],
    summarize: () => ({}),
    revealNode: () => {},
    readOldConversations: () => readOldConversations(storedDraft, undefined, scope),
    importFiles: async () => [],
  }
  const { conversation } = app.page.assistant
  conversation.show(place)
  const canvas = await until('both threads', () => {
    const { canvas: shown } = conversation.getSnapshot()
    // One thread comes from the central folder and one from the canvas file. Waiting for both
    // keeps a half-loaded list from being compared.
    return shown?.threads.length === 2 && shown
  })
  return { ...canvas, titles: canvas.threads.map(({ title }) => title).sort() }
}

it('takes the conversations of earlier versions along, and releases their old copy after a restart', async () => {
  const app = await startHeadless()
  await signIn(app)
  const created = await createPersonalCanvas(app)
  const { rootPath, workflowFileName, canvasId } = created.identity
  const title = created.title()
  const payload = JSON.parse(readFileSync(join(rootPath, workflowFileName), 'utf8')) as WorkflowPayload
  // The rest of the payload is kept as the application wrote it, and only the old sessions are
  // added to its draft.
  const payloadPieces = workflowJsonPieces({ ...payload, draft: { ...payload.draft, agentProjectSessions: SESSIONS } })
  succeeded(await app.page.bridge.savePersonalCanvas({ canvasId, payloadPieces }))
  // The page has already loaded the canvas without the old sessions, so only a new start can show
  // them.
  await app.kill()
  const central = join(app.userData, 'assistant-runtime-v1')
  await writeCentralThread(central, scopeOfCanvas(created.identity, created.scopeKey, '')!)

  await app.launch()
  const old = await showConversations(app, await openCanvas(app, title))
  expect(old).toMatchObject({ migrationRequired: true, titles: ['海报', '片名'] })
  const { assistant } = app.page
  const state = () => assistant.conversation.getSnapshot()
  await assistant.moveOldRecords()
  expect(state().problem).toBe('')
  // The move is finished only when the canvas no longer asks for it; having no problem to report
  // is not enough.
  await until('the canvas in its own folder', () => state().canvas?.migrationRequired === false)

  // This message is written after the move, so it can exist only at the new place and shows later
  // which copy is in use.
  assistant.sending.type('再想一个')
  await assistant.sending.send()
  // Both conditions are needed: the answer must be the last message, and no run may be active when
  // the release is tried.
  await until('the answer', () => state().thread?.messages.at(-1)?.role === 'assistant' && !state().thread?.activeRunId)
  // The proof is read anew on each call, so the second release, after the restart, does not use
  // what the first one saw.
  const release = async () => {
    const [proof] = (await app.page.bridge.getStorageOverview()).proofs
    return app.page.bridge.releaseOldStorage({ transactionId: proof!.transactionId, confirmed: true })
  }
  // Refused while the application that moved the records is still the same one.
  expect(await release()).toMatchObject({ ok: false })

  await app.kill()
  await app.launch()
  const moved = await showConversations(app, await openCanvas(app, title))
  expect(moved).toMatchObject({ migrationRequired: false, titles: ['海报', '片名'] })
  // Nothing had to be held back, and the next check finds the central threads gone from the disk.
  expect(await release()).toMatchObject({ ok: true, preservedCount: 0 })
  expect(existsSync(join(central, 'threads'))).toBe(false)
  const { messages = [] } = app.page.assistant.conversation.getSnapshot().thread ?? {}
  expect(messages.map(({ body }) => body)).toContain('再想一个')
})

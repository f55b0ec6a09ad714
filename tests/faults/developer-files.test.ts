/*
 * Follows the diagnostic records that the application keeps for developers, from the setting that
 * turns them on to export, clearing and deletion. The helpers switch recording on, generate a
 * picture and look into the folders under .tessary/diagnostics of a canvas's root. Records may
 * appear some time after the action that causes them, so the tests wait for files before they
 * export. Three cases are compared: a signed-in project, a session without sign-in, and a personal
 * canvas.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { PROJECT_BUSY } from '#main/storage/projects/sentences.ts'
import { testNode } from '#shared/canvas/testing.ts'
import { compileCanvasV3ManualGenerationFromSaved } from '#shared/generation/requests/from-saved.ts'
import { modelConfigOf } from '#shared/generation/requests/testing.ts'
import type { ShownCanvas } from '#pages/app/stage/shown-canvas.ts'
import { type HeadlessApplication, startHeadless } from '../support/headless/application.ts'
import { addProject, createPersonalCanvas, showConversations, signIn, untilShown } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

const PICTURE = { modelId: 'tessary-image-sketch', specId: '1k', aspectRatio: '16:9', prompt: '雪山下的湖' }
/**
 * Names of folders under .tessary/diagnostics, one for each kind of record.
 */
const KINDS = ['agent-chat', 'canvas-snapshots', 'generation-traces', 'renderer', 'runs'] as const

async function recordForDevelopers({ page }: HeadlessApplication): Promise<void> {
  expect(await page.settings.update(() => ({ developerDiagnosticsEnabled: true }))).toBe(true)
}

/** Generates a picture by hand, as the node's button does. */
async function generate({ page }: HeadlessApplication, canvas: ShownCanvas): Promise<void> {
  const { bridge, settings } = page
  const { models = [] } = await bridge.getModelCatalog()
  const model = modelConfigOf(models)
  await settings.update(() => ({ model }))
  const { session, scopeKey } = canvas
  session.insertDraftNode(testNode('image', 'picture', { data: PICTURE }))
  // The request is compiled from the draft as it is before the node is marked as running; its
  // signature then goes into that mark.
  const saved = { draft: session.flushDraft(), nodeId: 'picture', model, workflowScopeKey: scopeKey }
  const { request, inputSignature } = compileCanvasV3ManualGenerationFromSaved(saved)
  const running = { runStatus: 'running', runExecutionKey: 'attempt', runInputSignature: inputSignature } as const
  session.patchNodeContent('picture', running)
  // The running state has to be on disk before the execution is asked for. Its runExecutionKey is
  // the same 'attempt' that the request gives as generationAttemptId.
  expect(await canvas.saveAll()).toBe(true)
  const executionIdentity = { executionRequestId: 'request', generationAttemptId: 'attempt' }
  expect(await bridge.runNodeExecution({ ...request, executionIdentity })).toMatchObject({ ok: true })
  session.patchNodeContent('picture', { runStatus: 'done', runExecutionKey: undefined, runInputSignature: undefined })
}

const recordsIn = (rootPath: string, kind: string): string[] => {
  const folder = join(rootPath, '.tessary/diagnostics', kind)
  // A folder that does not exist counts as empty, because readdirSync would throw and end the wait
  // for a first record.
  return existsSync(folder) ? readdirSync(folder) : []
}
const untilRecorded = (rootPath: string, kind: string) =>
  until(`a record of ${kind}`, () => recordsIn(rootPath, kind).length > 0)

/** Neither request waits for the folder, and the page may still be saving the canvas. */
const whenFree = <Answer extends { ok: boolean; error?: string }>(request: () => Promise<Answer>) =>
  until('the folder to be free', async () => {
    // Only the busy answer is tried again. Another failure is returned at once, so the caller sees
    // it instead of waiting in vain.
    const answer = await request()
    return answer.error !== PROJECT_BUSY && answer
  })

it('a developer gets records of all kinds, hands them on without a credential, and loses them with the canvas', async () => {
  const app = await startHeadless()
  await signIn(app)
  await recordForDevelopers(app)
  const canvas = await addProject(app)
  const { rootPath, workflowFileName } = canvas.identity
  const { bridge, developerRecords } = app.page
  await generate(app, canvas)
  const { ask } = await showConversations(app, canvas)
  await ask('你好')
  // Plants a token in an error message, to be looked for in the exported archive.
  developerRecords.noteError({ source: 'window-error', error: new Error('token=page-secret') })
  for (const kind of KINDS) await untilRecorded(rootPath, kind)

  const exported = await whenFree(() => bridge.exportProjectDiagnostics(rootPath))
  expect(exported).toMatchObject({ ok: true, generationTraceCount: 1, rendererEventCount: 1 })
  const archive = readFileSync((exported as { zipPath: string }).zipPath, 'utf8')
  // Shows that text can be read in the raw bytes of the archive. Without this the search for
  // credentials below could pass merely because nothing was readable.
  expect(archive).toContain(PICTURE.prompt)
  const { accessToken } = JSON.parse(readFileSync(join(app.userData, 'settings.json'), 'utf8')) as Record<
    string,
    string
  >
  expect(accessToken ?? '').toBe('')
  // Rules out the planted token, a token in a web address, and a Bearer header unless its value
  // reads [redacted].
  expect(archive).not.toMatch(/page-secret|[?&]token=|Bearer (?!\[redacted\])/)

  // The anonymous ones, and the real ids of its runs. Another canvas keeps its own.
  const beside = () => ['safe/ledgers', 'safe/timelines', 'assistant-details'].map((kind) => recordsIn(rootPath, kind))
  const [project] = app.page.library.getSnapshot().projects
  app.page.canvases.createInProject(project!)
  const other = await untilShown(app, '画布 2')
  await (await showConversations(app, other)).ask('你好')
  // Six file names split at '.json' give seven parts: two canvases with one record in each of the
  // three folders.
  await until('the records of both canvases', () => beside().join().split('.json').length === 7)

  const deleted = await whenFree(() => bridge.deleteProjectCanvas(rootPath, workflowFileName))
  expect(deleted).toMatchObject({ ok: true, trashedDiagnostics: 5 })
  // One record is left in each folder, that of the second canvas, so the deletion took only what
  // belonged to the first.
  expect(beside().map(({ length }) => length)).toEqual([1, 1, 1])
})

it('nobody else gets them', async () => {
  const app = await startHeadless()
  const canvas = await addProject(app)
  await recordForDevelopers(app)
  // Nobody has signed in here. Even with the setting on and a snapshot asked for outright, none of
  // the folders may get a file.
  await app.page.developerRecords.takeSnapshot()
  const { rootPath } = canvas.identity
  const { bridge } = app.page
  expect(KINDS.flatMap((kind) => recordsIn(rootPath, kind))).toEqual([])
  expect(await bridge.exportProjectDiagnostics(rootPath)).toMatchObject({
    ok: false,
    error: expect.stringContaining('仅开发者会话') as string,
  })
  expect(await bridge.openCanvasDiagnostics({})).toEqual({ ok: false })
  expect(await bridge.clearCanvasDiagnostics({})).toEqual({ ok: false })
})

it('on a personal canvas a generation is traced, and the trace can be opened and cleared', async () => {
  const app = await startHeadless()
  await signIn(app)
  await recordForDevelopers(app)
  const canvas = await createPersonalCanvas(app)
  const { rootPath } = canvas.identity
  await generate(app, canvas)
  await untilRecorded(rootPath, 'generation-traces')
  // What only a project has.
  expect(existsSync(join(rootPath, '.tessary/memory'))).toBe(false)
  expect(await app.page.bridge.openCanvasDiagnostics({})).toEqual({ ok: true })
  // Lets a save still under way finish first, so that the clearing does not meet a busy folder.
  expect(await canvas.saveAll()).toBe(true)
  expect(await app.page.bridge.clearCanvasDiagnostics({})).toEqual({ ok: true })
  expect(recordsIn(rootPath, 'generation-traces')).toEqual([])
  // Export is for projects only, and so it is refused here even though tracing works.
  expect(await app.page.bridge.exportProjectDiagnostics(rootPath)).toMatchObject({ ok: false })
})

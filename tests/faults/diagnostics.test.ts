/*
 * Exports diagnostics and feedback from the headless application and checks that the archives give
 * away nothing of the canvas, and that broken records hold up neither feedback, saving nor the
 * assistant. The tests that break records export once beforehand, so that the project's folder of
 * records has files to break. One breaks the key while the application runs, the other works
 * between a kill and the next launch, so that a fresh process meets the harm.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import { exportCanvasDiagnostics } from '#pages/app/settings/diagnostics/canvas-diagnostics.ts'
import type { ShownCanvas } from '#pages/app/stage/shown-canvas.ts'
import { type HeadlessApplication, startHeadless } from '../support/headless/application.ts'
import { addProject, createPersonalCanvas, openCanvas, showConversations, signIn } from '../support/headless/user.ts'

const feedback = {
  schemaVersion: 1,
  category: 'generation',
  occurredAt: '',
  description: '图片没有出现在画布上',
  steps: '',
} as const

/**
 * The id and the prompt are marker texts that the first test searches for in the archives. The
 * node goes into the session's draft only; a test that wants it on disk calls `saveAll`
 * afterwards.
 */
function addPicture({ session }: ShownCanvas): void {
  session.insertDraftNode(testNode('image', 'secret-node', { data: { prompt: '秘密提示词' } }))
}

/** The bytes of the only archive in a folder, which others can read. */
function onlyArchive(folder: string): string {
  const names = readdirSync(folder)
  expect(names).toHaveLength(1)
  const path = join(folder, names[0]!)
  // Where `unzip` is not installed, `spawnSync` reports it in `error` and the integrity check is
  // skipped instead of failing the test.
  const { status, error } = spawnSync('unzip', ['-t', path])
  if (!error) expect(status).toBe(0)
  // The archive is searched as raw text, which finds words only in entries stored without
  // compression.
  return readFileSync(path, 'utf8')
}

it.each<[string, (app: HeadlessApplication) => Promise<ShownCanvas>]>([
  ['project', addProject],
  ['personal', createPersonalCanvas],
])('a user of a %s canvas hands on feedback and diagnostics that tell nothing of the work', async (_kind, open) => {
  const app = await startHeadless()
  const canvas = await open(app)
  addPicture(canvas)
  const { rootPath } = canvas.identity

  expect(await exportCanvasDiagnostics(app.page)).toMatchObject({ ok: true, revealFailed: false })
  expect(await exportCanvasDiagnostics(app.page, { feedback })).toMatchObject({ ok: true, diagnosticsIncluded: true })
  const archives = [
    onlyArchive(join(rootPath, '.tessary/diagnostics/exports')),
    onlyArchive(join(app.userData, 'feedback/exports')),
  ]
  expect(archives[1]).toContain(feedback.description)
  for (const archive of archives) {
    // This match shows that the node did reach the archive as a reference. Without it, the search
    // for secrets below could pass on an archive that is empty or compressed.
    expect(archive).toMatch(/"nodeRef": "node_[0-9a-f]{32}"/)
    const secrets = ['secret-node', '秘密', rootPath, canvas.identity.canvasId, canvas.mountKey, canvas.title()]
    // Comparing the filtered list, not a boolean, makes a failure print the texts that leaked.
    expect(secrets.filter((secret) => archive.includes(secret))).toEqual([])
  }
})

it('a damaged key keeps diagnostics away and nothing else', async () => {
  const app = await startHeadless()
  const canvas = await addProject(app)
  expect(await exportCanvasDiagnostics(app.page)).toMatchObject({ ok: true })
  const safeFolder = join(canvas.identity.rootPath, '.tessary/diagnostics/safe')
  // The key is taken to be the first plain file in the folder; subfolders are passed over.
  const key = readdirSync(safeFolder, { withFileTypes: true }).find((entry) => entry.isFile())!
  writeFileSync(join(safeFolder, key.name), 'damaged')
  expect(await exportCanvasDiagnostics(app.page, { feedback })).toEqual({
    ok: false,
    errorCode: 'SAFE_DIAGNOSTICS_SECRET_INVALID',
  })
  addPicture(canvas)
  expect(await canvas.saveAll()).toBe(true)
  // Feedback sent straight over the bridge still goes out, but says that it carries no
  // diagnostics.
  expect(await app.page.bridge.exportFeedback(feedback)).toMatchObject({ ok: true, diagnosticsIncluded: false })
  // The damaged key must stay as it is: neither the exports nor the save may put a new one in its
  // place.
  expect(readFileSync(join(safeFolder, key.name), 'utf8')).toBe('damaged')
})

function damageFiles(folder: string): void {
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (entry.isFile()) writeFileSync(join(entry.parentPath, entry.name), 'damaged')
  }
}

/**
 * An ordinary file at the folder's path makes every attempt to create or open something beneath it
 * fail.
 */
function replaceByFile(folder: string): void {
  rmSync(folder, { recursive: true })
  writeFileSync(folder, '')
}

it.each([
  ['are damaged', damageFiles],
  ['cannot be written', replaceByFile],
])('the assistant answers and the canvas is saved although the records %s', async (_what, harm) => {
  const app = await startHeadless()
  await signIn(app)
  const first = await addProject(app)
  expect(await exportCanvasDiagnostics(app.page)).toMatchObject({ ok: true })
  // Both are read before the kill, because the new process has to find the canvas again by its
  // title.
  const [root, title] = [first.identity.rootPath, first.title()]
  await app.kill()
  harm(join(root, '.tessary/diagnostics/safe'))

  await app.launch()
  const canvas = await openCanvas(app, title)
  const { ask, state } = await showConversations(app, canvas)
  await ask('你好')
  expect(state().thread?.messages.at(-1)).toMatchObject({ role: 'assistant' })
  addPicture(canvas)
  expect(await canvas.saveAll()).toBe(true)
  expect(await exportCanvasDiagnostics(app.page, { feedback })).toMatchObject({ ok: false })
  expect(await app.page.bridge.exportFeedback(feedback)).toMatchObject({ ok: true })
})

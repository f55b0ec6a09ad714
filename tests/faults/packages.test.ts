/*
 * Checks how canvases and projects travel as package files, and how canvases are copied between
 * the personal ones and a project. Some tests call the bridge step by step, others go through the
 * page's own actions, with answers for the file dialogs queued beforehand in the order in which
 * they are asked. What counts is on the disk afterwards: pictures must exist at their new paths,
 * files that were there before must survive a failure, and no half-finished folders may stay
 * behind. Several tests also look into the transaction folder, where a record remains as long as a
 * copy has not been dealt with.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import { succeeded } from '#main/storage/grants/testing.ts'
import type { PackagePathAnswer } from '#shared/bridge/personal-canvases.ts'
import { workflowJsonPieces, type WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { allEntries } from '#pages/app/library/entries.ts'
import { type HeadlessApplication, startHeadless } from '../support/headless/application.ts'
import { addProject, createPersonalCanvas, openCanvas, signIn, untilShown } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

/**
 * Lies in a nested folder on purpose, so that an import has a whole relative path to restore and
 * not just a file name.
 */
const PICTURE = '.tessary/artifacts/images/海.png'

const readCanvas = (root: string, fileName: string) =>
  JSON.parse(readFileSync(join(root, fileName), 'utf8')) as WorkflowPayload

/** A personal canvas that shows a picture of its own. */
async function canvasWithPicture(app: HeadlessApplication) {
  // The user signs in first and the picture is written before the canvas that refers to it. The
  // node holds the absolute path, which is what exports and copies have to translate.
  await signIn(app)
  const { identity } = await createPersonalCanvas(app)
  const { rootPath, canvasId, workflowFileName } = identity
  const filePath = join(rootPath, PICTURE)
  mkdirSync(dirname(filePath), { recursive: true })
  writeFileSync(filePath, 'picture')
  const payload = readCanvas(rootPath, workflowFileName)
  const v2Canvas = testDraft({ nodes: [testNode('material', 'node', { data: { filePath } })] })
  const payloadPieces = workflowJsonPieces({ ...payload, draft: { ...payload.draft, v2Canvas } })
  succeeded(await app.page.bridge.savePersonalCanvas({ canvasId, payloadPieces }))
  return { rootPath, canvasId, workflowFileName, filePath }
}

/**
 * An answer without an error means that the dialog was closed, and that too ends the test, because
 * the later steps need the capability.
 */
function capabilityOf(answer: PackagePathAnswer): string {
  if (!answer.ok) throw new Error(answer.error ?? 'cancelled')
  return answer.capabilityId
}

async function exportTo(app: HeadlessApplication, canvasId: string, target: string) {
  const { bridge } = app.page
  // The answer has to be queued before the dialog is asked for. The path itself is not handed to
  // the export, only the capability that the selection returned.
  app.answerDialog([target])
  const outputCapabilityId = capabilityOf(await bridge.selectExportTarget('canvas', '海港'))
  const at = { state: 'terminal', revision: Date.now() } as const
  // All three reports share one object, so they agree that everything has ended, at the same
  // revision. This comes before the export is requested.
  await bridge.reportPersonalRunEvidence({ canvasId, renderer: at, removal: at, assistant: at })
  return bridge.exportCanvasPackage({
    locator: { storageKind: 'personal', canvasId },
    outputCapabilityId,
  })
}

/**
 * Returns the answer as it is, so that one test can unwrap a success and then compare a refusal.
 * Two dialogs may follow each other: first the source, then the place for personal canvases.
 */
async function importFrom(app: HeadlessApplication, source: string) {
  const { bridge } = app.page
  app.answerDialog([source])
  const sourceCapabilityId = capabilityOf(await bridge.selectPackageSource('canvas'))
  // A new user is asked where personal canvases are to be kept.
  app.answerDialog(0)
  return bridge.importCanvasPackage({ sourceCapabilityId })
}

it('a canvas is handed to somebody else, who has its picture when the original is gone', async () => {
  const app = await startHeadless()
  const { canvasId, rootPath } = await canvasWithPicture(app)
  const target = join(app.folder('导出'), '海港.kelpflow')
  // An older file of the same name stands in the way, and a successful export has to replace it.
  writeFileSync(target, 'an old file')
  const exported = succeeded(await exportTo(app, canvasId, target))
  expect(exported.outputName).toBe('海港.kelpflow')
  const { recoveryId: transactionId, packageId } = exported
  expect(await app.page.bridge.acknowledgeCanvasExport({ transactionId, packageId })).toMatchObject({ ok: true })
  // After the acknowledgement the folder holds the package alone, without temporary files or a
  // backup of the old one.
  expect(readdirSync(dirname(target))).toEqual(['海港.kelpflow'])
  // Searches the raw bytes for the sender's folder, so that the package does not tell where the
  // canvas used to lie.
  expect(readFileSync(target).includes(rootPath)).toBe(false)

  const other = await startHeadless()
  await signIn(other)
  const received = join(other.folder('收到'), 'a.kelpflow')
  // The package is carried over as bytes, and the sender's home is deleted before the import. A
  // picture that was merely linked to could not be read below.
  writeFileSync(received, readFileSync(target))
  await app.kill()
  rmSync(app.home, { recursive: true })
  const { canvas, payload, storageActivationId } = succeeded(await importFrom(other, received))
  const [node] = (payload.draft.v2Canvas as { nodes: { data: { filePath: string } }[] }).nodes
  // The full relative path is kept under `files`, so the picture ends up in
  // `files/.tessary/artifacts/images`.
  expect(node!.data.filePath).toBe(join(canvas.rootPath, 'files', PICTURE))
  expect([readFileSync(node!.data.filePath, 'utf8'), storageActivationId]).toEqual(['picture', expect.any(String)])

  // Cutting off the last byte is enough to make the package invalid. The import must say so and
  // leave no staging folder beside the canvas that was imported before.
  writeFileSync(received, readFileSync(received).subarray(0, -1))
  expect(await importFrom(other, received)).toMatchObject({
    ok: false,
    status: 'invalid-package',
    error: '这个文件已损坏或不完整，无法导入。',
  })
  expect(readdirSync(dirname(canvas.rootPath)).filter((name) => name.includes('staging'))).toEqual([])
})

it('an export that cannot be leaves the file that it would have replaced', async () => {
  const app = await startHeadless()
  const { canvasId, filePath } = await canvasWithPicture(app)
  const target = join(app.folder('导出'), 'a.kelpflow')
  writeFileSync(target, 'an old file')
  // The saved canvas still refers to the picture, so the export can only find out about the loss
  // while it collects the files.
  rmSync(filePath)
  expect(await exportTo(app, canvasId, target)).toMatchObject({
    ok: false,
    error: '节点“node.png”，文件“海.png”：画布使用的文件已经不在原位置。',
  })
  // The old file has its old content and no partial package lies next to it.
  expect([readFileSync(target, 'utf8'), readdirSync(dirname(target))]).toEqual(['an old file', ['a.kelpflow']])
  // The transaction folder exists, yet no recovery is offered for an export that was given up.
  expect(existsSync(join(app.userData, 'managed-canvas-transactions-v1'))).toBe(true)
  expect(await app.page.bridge.listCanvasExportRecoveries()).toEqual({ ok: true, recoveries: [] })
})

it('a canvas of a project is exported and imported as a user does it', async () => {
  const app = await startHeadless()
  await signIn(app)
  const shown = await addProject(app)
  const { packages } = app.page.canvases
  const [entry] = allEntries(app.page.library.getSnapshot())
  const folder = app.folder('导出')
  // No dialog answer is queued, which counts as cancelling: the result is false and not an error.
  expect(await packages.exportCanvas(entry!)).toBe(false)
  // The dialog answers the name as it was typed, and asked about no file of the completed name.
  writeFileSync(join(folder, '初稿 1.2.kelpflow'), 'an old file')
  // The typed name ends in `.2`, which must not be taken for an extension. The completed name `初稿
  // 1.2.kelpflow` is already in use, and nobody agreed to replace it, so the export goes to `初稿
  // 1.2 (2).kelpflow`.
  app.answerDialog([join(folder, '初稿 1.2')])
  expect(await packages.exportCanvas(entry!)).toBe(true)
  const target = join(folder, '初稿 1.2 (2).kelpflow')
  expect(readdirSync(folder).toSorted()).toEqual(['初稿 1.2 (2).kelpflow', '初稿 1.2.kelpflow'])
  expect(readFileSync(join(folder, '初稿 1.2.kelpflow'), 'utf8')).toBe('an old file')
  // Two dialogs are answered in advance: the package to import, then the place for personal
  // canvases.
  app.answerDialog([target])
  app.answerDialog(0)
  expect(await packages.importCanvas()).toBe(true)
  const imported = await until('the imported canvas', () => {
    const { shown: now, entering } = app.page.stage.getSnapshot()
    // The project canvas is still shown at first, so the wait ends only when a different one has
    // been entered completely.
    return entering === null && now !== shown && now
  })
  expect(imported.identity.storageKind).toBe('personal')
  expect(imported.title()).toBe(entry!.title)
  expect(await imported.saveAll()).toBe(true)

  // However often a user tries, the cause is named.
  rmSync(shown.identity.rootPath, { recursive: true })
  // Each attempt queues its own answer and must fail with the same message, so earlier failures
  // may not pile up into another error.
  for (let attempt = 0; attempt < 9; attempt += 1) {
    app.answerDialog([join(folder, 'b.kelpflow')])
    await expect(packages.exportCanvas(entry!)).rejects.toThrow('找不到原项目文件夹')
  }
})

it('a project whose folder was just renamed takes changes, and is handed on with a file that its canvases share', async () => {
  const app = await startHeadless()
  await signIn(app)
  const { identity } = await addProject(app)
  const { canvases, library, bridge } = app.page
  // The picture lies in the project folder itself, and both canvases created below refer to this
  // one path.
  const filePath = join(identity.rootPath, '共用.png')
  writeFileSync(filePath, 'picture')
  const v2Canvas = testDraft({ nodes: [testNode('material', 'node', { data: { filePath } })] })
  for (const name of ['b', 'c']) {
    const workflow = { id: name, title: name, fileName: `${name}.kelpflow.json`, updatedAt: 1 }
    // The identity key is read from the library again for each canvas and not kept from the first
    // round.
    const { identityKey } = library.getSnapshot().projects[0]!
    const draft = { nodes: [], edges: [], v2Canvas }
    succeeded(await bridge.createProjectCanvas(identity.rootPath, { identityKey, workflow, draft }))
  }
  await library.refresh()
  // Looks into the current snapshot on each call, because the rename below changes what the
  // library holds.
  const entryOf = (title: string) => allEntries(library.getSnapshot()).find((entry) => entry.title === title)!
  const parentFolder = dirname(identity.rootPath)
  // The folder is renamed behind the application's back and the library is not refreshed, so the
  // rename of the canvas starts from a path that no longer exists.
  renameSync(identity.rootPath, join(parentFolder, '长片'))
  await canvases.rename(entryOf('b'), '乙')
  expect(entryOf('乙')).toBeDefined()
  // Renamed once more right before the export, which therefore has to find the project again too.
  renameSync(join(parentFolder, '长片'), join(parentFolder, '新片'))
  const target = join(app.folder('导出'), '短片.tessary')
  app.answerDialog([target])
  expect(await canvases.packages.exportProject(library.getSnapshot().projects[0]!)).toBe(true)
  expect(readdirSync(dirname(target))).toEqual(['短片.tessary'])

  const parent = app.folder('收到')
  app.answerDialog([target])
  // The second answer is the folder that receives the project; the project's own folder is created
  // inside it.
  app.answerDialog([parent])
  expect(await canvases.packages.importProject()).toBe(true)
  // The imported folder bears the project's latest name and neither the name of the package nor an
  // earlier one.
  expect(readdirSync(parent)).toEqual(['新片'])
  const project = library.getSnapshot().projects.find(({ folderPath }) => folderPath === join(parent, '新片'))!
  expect(project.canvases).toHaveLength(3)
  // Leaves out the canvas that came with the project and has no picture, which leaves the two that
  // share one.
  const shared = project.canvases
    .filter(({ title }) => title !== '画布 1')
    .map(({ fileName }) => {
      const { draft } = readCanvas(project.folderPath, fileName)
      return (draft.v2Canvas as { nodes: { data: { filePath: string } }[] }).nodes[0]!.data.filePath
    })
  // Both canvases must lead to the same file again; a copy for each would give two paths.
  expect(new Set(shared).size).toBe(1)
  expect(readFileSync(shared[0]!, 'utf8')).toBe('picture')
  expect(readdirSync(join(app.userData, 'managed-canvas-transactions-v1'))).toEqual([])
})

it('a canvas is copied to a project and back, each time with a picture of its own', async () => {
  const app = await startHeadless()
  const { canvasId, filePath } = await canvasWithPicture(app)
  const project = await addProject(app)
  const { canvases, library, stage } = app.page
  const entryOf = (id: string) => allEntries(library.getSnapshot()).find(({ scopeKey }) => scopeKey.includes(id))!
  // Takes the canvas that was shown before, since the stage goes on showing it until the copy has
  // been entered.
  const shownAfter = (earlier: unknown) =>
    until('the copy', () => {
      const { shown, entering } = stage.getSnapshot()
      return entering === null && shown !== earlier && shown
    })
  // Reads the draft as stored with the shown canvas, so it gives the path that the copy really
  // got.
  const pictureOf = ({ storedDraft }: { readonly storedDraft: WorkflowPayload['draft'] }) =>
    (storedDraft.v2Canvas as { nodes: { data: { filePath: string } }[] }).nodes[0]!.data.filePath

  await library.refresh()
  expect(await canvases.packages.copyToProject(entryOf(canvasId), library.getSnapshot().projects[0]!)).toBe(true)
  const inProject = await shownAfter(project)
  expect([inProject.identity.rootPath, await inProject.saveAll()]).toEqual([project.identity.rootPath, true])
  // The second copy is made from the first and not from the original, so the picture has to
  // survive two steps.
  expect(await canvases.packages.copyToPersonal(entryOf(inProject.identity.canvasId))).toBe(true)
  const back = await shownAfter(inProject)
  expect([back.identity.storageKind, await back.saveAll()]).toEqual(['personal', true])
  const pictures = [filePath, pictureOf(inProject), pictureOf(back)]
  // Three different paths with equal content: deleting or changing one canvas's picture leaves the
  // other two alone.
  expect(new Set(pictures).size).toBe(3)
  expect(pictures.map((path) => readFileSync(path, 'utf8'))).toEqual(['picture', 'picture', 'picture'])
  expect(readdirSync(join(app.userData, 'managed-canvas-transactions-v1'))).toEqual([])
})

it('a copy that nobody has opened is offered at the next start, and opens even when it was changed before', async () => {
  const app = await startHeadless()
  const { canvasId } = await canvasWithPicture(app)
  const { identity } = await addProject(app)
  // Copies through the bridge, so the page never opens the result, and kills the application at
  // once. The next launch must offer the copy in a toast; its action is returned but not run, so
  // that each caller decides how to open it.
  async function copyAndStartAgain() {
    const source = { storageKind: 'personal', canvasId } as const
    const request = { source, targetProjectId: identity.rootPath }
    const { locator, recoveryId } = succeeded(await app.page.bridge.copyPersonalCanvasToProject(request))
    await app.kill()
    const { toasts } = await app.launch()
    const offer = await until('the offer', () => toasts.getSnapshot().find(({ action }) => action?.label === '打开'))
    return { copiedId: locator.canvasId, recoveryId, open: offer.action!.run }
  }
  const first = await copyAndStartAgain()
  // The first copy is renamed and opened from the library, without using the offer. It must still
  // be the same canvas and be able to save.
  const entry = allEntries(app.page.library.getSnapshot()).find(({ scopeKey }) => scopeKey.includes(first.copiedId))!
  await app.page.canvases.rename(entry, '改名')
  const renamed = await openCanvas(app, '改名')
  expect([renamed.identity.canvasId, await renamed.saveAll()]).toEqual([first.copiedId, true])

  const second = await copyAndStartAgain()
  // The second copy is opened through the action of its toast.
  second.open()
  const shown = await untilShown(app)
  expect([shown.identity.canvasId, await shown.saveAll()]).toEqual([second.copiedId, true])
  // Opening through the offer settled the second transaction. The first copy was opened another
  // way, and its record is the one that remains.
  expect(readdirSync(join(app.userData, 'managed-canvas-transactions-v1'))).toEqual([`${first.recoveryId}.json`])
})

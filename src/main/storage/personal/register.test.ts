/*
 * Drives the personal canvas requests through a test bridge, with a fake host, real folders on
 * disk, and mocks for settings and packages. Each test calls start() for its own runtime, makes
 * canvases with create, and passes the answer to show, which plays the page's part until the
 * canvas is active and holds a grant. Saves then go out under that grant. The tests check both the
 * answers and what is left on disk, often by moving folders or damaging files between two
 * requests.
 */
import { mkdirSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { withListsRead } from '#desktop/json-list.ts'
import { createFakeHost } from '#desktop/testing/fake-host.ts'
import { CANVAS_STORAGE_CHANNELS as STORAGE } from '#shared/bridge/canvas-storage.ts'
import { type OpenedPersonalCanvas, PERSONAL_CANVAS_CHANNELS as CHANNELS } from '#shared/bridge/personal-canvases.ts'
import { type WorkflowDraft, workflowJsonPieces } from '#shared/bridge/workflow-payload.ts'
import { registerCanvasStorage } from '../grants/register.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createCanvasWorker } from '../projects/canvases/canvas-worker.ts'
import { jsonOf, putFile } from '../projects/testing.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { MOVED_UNUSABLE, ROOT_MISSING } from './answers.ts'
import { createStoragePathAuthority } from './path-authority.ts'
import { resolveStartupStoragePaths } from './startup-paths.ts'
import { getCentralLedgerPath } from './journal/ledger.ts'
import { registerPersonalCanvases } from './register.ts'
import { draftWith, noteOf, stopAfter, succeeded } from './testing.ts'

function start() {
  const root = temporaryFolder()
  const host = createFakeHost({ root })
  const userDataPath = host.application.folder('userData')
  const storageSettings = { personalCanvasRoot: join(root, 'canvases'), personalCanvasRootConfirmed: true }
  // Both folders exist before the startup paths are resolved and the runtime is registered, so the
  // tests begin with a usable location.
  for (const folder of [userDataPath, storageSettings.personalCanvasRoot]) mkdirSync(folder, { recursive: true })
  const { registrar, page } = createTestBridge()
  const storage = registerCanvasStorage({ registrar, assertVerifiedProjectRoot: String })
  // Kept as a spy of its own so that a test can show that a refused request never got as far as
  // the export.
  const exportCanvas = vi.fn()
  registerPersonalCanvases({
    registrar,
    host,
    storage,
    settings: { persistStorage: vi.fn() },
    worker: createCanvasWorker(),
    isRecycleBinIdle: async () => true,
    findProjectRoot: () => null,
    packages: { issueCapability: vi.fn(), releaseCapability: vi.fn(), exportCanvas },
    locations: {
      startup: resolveStartupStoragePaths({ documentsPath: root, userDataPath, storageSettings }),
      defaultBase: root,
      pathAuthority: createStoragePathAuthority(),
    },
  })

  // Goes through the activation in its fixed order: activate gives the switchId that finalize
  // needs, and finalize gives the completionId and the grant that complete needs. Stopping earlier
  // leaves the canvas without a finished activation.
  async function show({ canvas, payload, storageActivationId, recoveryId }: OpenedPersonalCanvas) {
    const { canvasId, primaryDigest } = canvas
    // The same receipt goes to finalize and to complete; it ties both to one transaction, one
    // canvas and one digest of the primary file.
    const receipt = { transactionId: recoveryId, canvasId, primaryDigest }
    const { switchId } = succeeded(await page.request(STORAGE.activate, { activationId: storageActivationId }))
    const { completionId, grantId: rootGrantId } = succeeded(
      await page.request(STORAGE.finalize, { switchId, receipt }),
    )
    succeeded(await page.request(STORAGE.complete, { completionId, receipt, rootGrantId }))
    // Another id changes only the canvas that is named: the grant stays that of the shown canvas,
    // which is how a test makes a save that does not match its grant.
    const saveDraft = (draft: WorkflowDraft, id = canvasId) => {
      const payloadPieces = workflowJsonPieces({ ...payload, draft })
      return page.request(CHANNELS.savePersonalCanvas, { canvasId: id, payloadPieces, rootGrantId })
    }
    const save = (note: string, id?: string) => saveDraft(draftWith(note), id)
    // The grant is resolved anew at each call, so a test can compare its state before and after a
    // request.
    return { canvas, save, saveDraft, grant: () => storage.authority.resolve(page.event().sender, rootGrantId) }
  }
  const create = async () => succeeded(await page.request(CHANNELS.createPersonalCanvas))
  return { page, userDataPath, exportCanvas, create, show }
}

it('moves the grant along with every save and rename, and saves only the canvas that it names', async () => {
  const { page, create, show } = start()
  const other = await show(await create())
  const { canvas, save, grant } = await show(await create())
  // Copied, so that the comparison below still holds if the grant object is changed in place.
  const before = { ...grant() }
  // The second save starts without waiting for the first. Both must succeed, although the first
  // one changes the file that the second one was made against.
  const saves = await Promise.all([save('first'), save('second')])
  succeeded(await page.request(CHANNELS.renamePersonalCanvas, canvas.canvasId, '海港'))
  expect(saves).toMatchObject([{ ok: true }, { ok: true }])
  // Two saves and one rename make three steps: a revision of 5 would become 8, while the epoch
  // stays as it was.
  expect(grant()).toMatchObject({ epoch: before.epoch, identityRevision: before.identityRevision + 3 })
  await expect(save('wrong', other.canvas.canvasId)).rejects.toThrow('个人画布保存身份不属于当前激活上下文。')
  // The later of the two saves is what remains, and the refused one has written nothing to the
  // other canvas.
  expect([noteOf(canvas), noteOf(other.canvas)]).toEqual(['second', undefined])
})

it('opens a large canvas whole, and so that it can be saved', async () => {
  const { page, create, show } = start()
  const nodes = Array.from({ length: 700 }, (_, index) => ({ id: `n${index}` }))
  const { saveDraft } = await show(await create())
  const { canvas } = succeeded(await saveDraft({ ...draftWith('large'), v2Canvas: { nodes } }))
  // The digest comes from the answer to the save, since the one given at creation describes the
  // file before the nodes were written.
  const { canvasId, primaryDigest } = canvas
  const opened = succeeded(await page.request(CHANNELS.openPersonalCanvas, { canvasId, primaryDigest }))
  // The payload has to pass through withListsRead before its nodes can be compared as a plain
  // array.
  expect(withListsRead(opened.payload)).toMatchObject({ draft: { v2Canvas: { nodes } } })
  const { switchId } = succeeded(await page.request(STORAGE.activate, { activationId: opened.storageActivationId }))
  expect(await page.request(STORAGE.commit, { switchId })).toMatchObject({ ok: true })
})

it('deletes a shown canvas only on the word of its page', async () => {
  const { page, create, show } = start()
  // Showing the second canvas takes the page away from the first, so the first counts as closed
  // although it was once active.
  const [closed, shown] = [await show(await create()), await show(await create())]
  const remove = ({ canvas }: typeof shown) =>
    page.request(CHANNELS.deletePersonalCanvas, canvas.canvasId, { confirmed: true })
  // The elements are awaited from left to right: the shown canvas is refused even with the
  // confirmation set, then the closed one is deleted by the same request.
  expect([await remove(shown), await remove(closed)]).toMatchObject([{ status: 'state-unverified' }, { ok: true }])
})

it('lists a create that no page finished, and finishes it on opening', async () => {
  const { page, create, show } = start()
  const { recoveryId, canvas } = await create()
  // The page goes away before it has activated anything, so the create stays committed but
  // unacknowledged.
  page.reload()
  const list = () => page.request(CHANNELS.listPersonalCanvases)
  const resolve = (choice: string) => page.request(CHANNELS.resolveCanvasRecovery, recoveryId, choice)
  expect(await list()).toMatchObject({ canvases: [canvas], recovery: { recoveryId, kind: 'post-commit' } })
  // With its folder gone, the canvas disappears from the list together with its recovery. Moving
  // it back must bring the same transaction within reach again.
  renameSync(canvas.rootPath, `${canvas.rootPath} 移走`)
  expect(await list()).toMatchObject({ canvases: [], recoveries: [] })
  renameSync(`${canvas.rootPath} 移走`, canvas.rootPath)
  // A wrong choice must not use up the recovery: the valid choice that follows still answers with
  // a canvas that can be shown.
  expect(await resolve('save-copy')).toMatchObject({ error: '此事务只能保留已验证的主文件。' })
  await show(succeeded(await resolve('preserve-primary')) as OpenedPersonalCanvas)
  expect(await list()).toMatchObject({ recoveries: [] })
})

it('says that the folder of all canvases is away, and lists them again once it is back', async () => {
  const { page, create } = start()
  const { canvas } = await create()
  const list = () => page.request(CHANNELS.listPersonalCanvases)
  // The parent holds all canvases, so moving it is a different case from moving the folder of one
  // canvas.
  const parent = dirname(canvas.rootPath)
  renameSync(parent, `${parent} 移走`)
  // The comparison is exact, so the answer may not carry an empty list that could be taken for
  // having no canvases.
  expect(await list()).toEqual({ ok: false, status: 'location-required', error: ROOT_MISSING })
  renameSync(`${parent} 移走`, parent)
  expect(await list()).toMatchObject({ ok: true, canvases: [canvas] })
})

it('says so while a canvas whose folder was moved cannot be written to', async () => {
  const { page, create } = start()
  const { canvas } = await create()
  const projectPath = join(canvas.rootPath, '.tessary', 'project.json')
  // The folder stays in place and only the path recorded inside it is changed, which makes the
  // canvas look as if it had been moved here from 'earlier'.
  putFile(projectPath, { ...(jsonOf(projectPath) as object), projectPath: join(canvas.rootPath, 'earlier') })
  const list = () => page.request(CHANNELS.listPersonalCanvases)
  // Inside stopAfter(0) the canvas is left out and the problem is named. The next list, outside
  // it, shows the canvas again under the same id and without a problem, so the failed attempt did
  // no lasting harm.
  await stopAfter(0, async () => expect(await list()).toMatchObject({ canvases: [], problem: MOVED_UNUSABLE }))
  expect(await list()).toMatchObject({ canvases: [{ canvasId: canvas.canvasId }], problem: undefined })
})

it('answers the list with a sentence when a central record cannot be read', async () => {
  const { page, userDataPath } = start()
  // A lone brace is not complete JSON, so the record exists but cannot be parsed. The request must
  // answer with a status instead of rejecting.
  putFile(getCentralLedgerPath(userDataPath, 'a'), '{')
  expect(await page.request(CHANNELS.listPersonalCanvases)).toMatchObject({ ok: false, status: 'blocked-evidence' })
})

// The rows are a stray key beside the locator, a personal locator that also names a project, a
// canvas id that climbs out of its folder, and a project locator with nothing but a root path.
// Each has its own sentence, so the test also shows which check refused it.
it.each([
  [{ locator: {}, path: '/' }, '画布导出请求格式无效。'],
  [{ locator: { storageKind: 'personal', canvasId: 'a', projectId: 'p' } }, '当前画布归属不支持导出。'],
  [{ locator: { storageKind: 'personal', canvasId: '../a' } }, '画布不存在或无法严格复读。'],
  [{ locator: { storageKind: 'project', rootPath: '/' } }, '项目画布导出 locator 格式无效。'],
])('exports nothing for %j', async (request, error) => {
  const { page, exportCanvas } = start()
  expect(await page.request(CHANNELS.exportCanvasPackage, request)).toMatchObject({ error })
  expect(exportCanvas).not.toHaveBeenCalled()
})

/*
 * Tests the life of a grant from the loaded candidate through activation, saves and loss, against
 * real files in a temporary project. Most cases go through the test bridge as a page would, and
 * look into the authority where the page's answer would not show enough. Time comes from a clock
 * that the tests move by hand. Personal canvases get their own setup, with a marker, a project
 * record and a stubbed port for the transaction steps.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, renameSync, rmSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { sha256 } from '#primitives'
import { CANVAS_STORAGE_CHANNELS as CHANNELS, GRANTED_CANVAS_CHANNELS } from '#shared/bridge/canvas-storage.ts'
import { PROJECT_CHANNELS } from '#shared/bridge/projects.ts'
import { type CanvasWorker, createCanvasWorker, type RunJob } from '../projects/canvases/canvas-worker.ts'
import { registerProjects } from '../projects/register.ts'
import { putFile, testCanvas, textOf } from '../projects/testing.ts'
import { ACTIVATION_TTL_MS, CONTEXT_IDLE_TTL_MS } from './grants/authority.ts'
import { readManagedCanvasMarker, storageKindForRoot } from './identity/personal-marker.ts'
import type { PersonalCanvasPort } from './ports.ts'
import { consumeSavedCanvasPublication, publicationForSavedCanvas } from './saved-publication.ts'
import { startStorage, succeeded } from './testing.ts'

const INVALID = '画布存储授权无效。'
const CHANGED = '画布存储身份已经变化，请重新打开画布。'
const CANDIDATE_GONE = '画布激活候选已经失效，请重新打开画布。'

/**
 * Adds the project requests to the test storage. Pages and authority are shared, so a save through
 * the bridge moves the same grants that resolve looks up.
 */
function withProjects(worker: CanvasWorker = createCanvasWorker()) {
  const app = startStorage()
  const host = {
    application: { folder: () => app.userDataPath },
    dialogs: { openFolder: async () => null },
    system: { recycle: async (path: string) => rmSync(path, { recursive: true }) },
  }
  registerProjects({ ...app, host, worker, activeWindowForEvent: () => null, isPerformanceMode: false })
  // The random edit gives each save new content and therefore a new digest, so no save can pass
  // because the file stayed the same.
  const save = (rootGrantId: string, id = 'a') =>
    app.page.request(PROJECT_CHANNELS.saveProjectCanvas, {
      folderPath: app.root,
      workflowFileName: `${id}.kelpflow.json`,
      payloadPieces: [JSON.stringify(testCanvas(id, { edit: randomUUID() }))],
      rootGrantId,
    })
  const resolve = (grantId: string, page = app.page) => app.storage.authority.resolve(page.event().sender, grantId)
  return { ...app, save, resolve }
}

type App = ReturnType<typeof withProjects>

describe('switching', () => {
  it('keeps the way back until the commit, and never lowers the epoch', async () => {
    const { open, load, activate, page, resolve, storage } = withProjects()
    const reasons: string[] = []
    storage.registerContextRevocationListener(({ canvasId }, reason) => reasons.push(`${canvasId} ${reason}`))
    const first = await open('a')
    const { switchId } = await activate(load('b'))
    // The first grant is set aside for a way back, but the page's current context is now the other
    // canvas, so its id is refused.
    expect(() => resolve(first)).toThrow(INVALID)
    // A page with an open switch cannot even get a new candidate.
    expect(() => load('a')).toThrow('上一项画布切换尚未完成渲染确认。')
    // The rollback brings back the old context with its own grant id and epoch, and does not issue
    // a new one.
    const restored = { ok: true, status: 'restored', restored: true, grantId: first, epoch: 1 }
    expect(await page.request(CHANNELS.rollback, { switchId })).toEqual(restored)
    expect(await page.request(CHANNELS.commit, { switchId })).toMatchObject({ error: '画布切换确认已经失效。' })
    // The epochs run 1 for the first canvas, 2 for the switch that was rolled back and 3 here.
    // Using 2 again would make two contexts of the page look alike.
    expect(resolve(await open('b')).epoch).toBe(3)
    // The rollback ends the grant of the new canvas. The first canvas loses its grant later, when
    // the second switch is committed.
    expect(reasons).toEqual(['b switch-rolled-back', 'a switch-committed'])
  })

  it('does not restore a canvas that changed meanwhile', async () => {
    const { open, load, activate, page, canvasPath } = withProjects()
    await open('a')
    const { switchId } = await activate(load('b'))
    // The canvas that was set aside is changed on disk, so its old grant no longer describes the
    // file and the rollback has nothing to give back.
    putFile(canvasPath('a'), testCanvas('a', { foreign: true }))
    expect(await page.request(CHANNELS.rollback, { switchId })).toMatchObject({
      status: 'revoked',
      grantId: '',
      epoch: 0,
    })
  })

  it('takes a candidate once, in time, and only as it was loaded', async () => {
    const { load, activate, page, clock, canvasPath } = withProjects()
    const late = load('a')
    // One millisecond more than the allowed life. Further down a candidate of exactly that age is
    // still taken, which pins the limit on both sides.
    clock.now += ACTIVATION_TTL_MS + 1
    await expect(activate(late)).rejects.toThrow(CANDIDATE_GONE)
    const stale = load('a')
    putFile(canvasPath('a'), testCanvas('a', { foreign: true }))
    // The activation compares a new snapshot with the one stored at loading, so a change in
    // between is noticed although the candidate is young.
    await expect(activate(stale)).rejects.toThrow('画布激活身份与已加载主文件版本不匹配。')
    const activationId = load('a')
    clock.now += ACTIVATION_TTL_MS
    // The echoed field differs from the locator of the candidate. The request is refused before
    // the candidate is used up, so the correct one after it still succeeds.
    expect(await page.request(CHANNELS.activate, { activationId, projectId: null })).toMatchObject({ ok: false })
    await activate(activationId)
    // A successful activation removes the candidate, so the same id cannot give a second grant.
    await expect(activate(activationId)).rejects.toThrow(CANDIDATE_GONE)
  })
})

describe('a grant', () => {
  // Four digits replace four others, so the size stays, and the times are set back to 5 seconds.
  // Size and modification time alone would not show the change.
  function rewriteKeepingSizeAndTime({ canvasPath }: App): void {
    const path = canvasPath('a')
    putFile(path, textOf(path).replace('1000', '2000'))
    utimesSync(path, 5, 5)
  }

  it.each<[string, (app: App) => unknown, string]>([
    ['a reload', ({ page }) => page.reload(), INVALID],
    [
      'eight idle hours',
      ({ clock }) => (clock.now += CONTEXT_IDLE_TTL_MS + 1),
      '画布存储授权已经过期，请重新打开画布。',
    ],
    ['a touched file', ({ canvasPath }) => utimesSync(canvasPath('a'), 9, 9), CHANGED],
    ['a foreign project record', ({ root }) => putFile(join(root, '.tessary', 'project.json'), {}), CHANGED],
  ])('ends with %s', async (_name, happen, refusal) => {
    // A new app for each row, because the row destroys the state it is given.
    const app = withProjects()
    const grantId = await app.open('a')
    happen(app)
    expect(() => app.resolve(grantId)).toThrow(refusal)
    // The refusal alone would not prove that the grant has ended, so the table is checked too.
    expect(app.storage.authority.grants.size).toBe(0)
  })

  // The boolean tells whether the page may write over the file after it has lost its grant. It is
  // true where the content is a version the page loaded or sent, and false where the content came
  // from elsewhere.
  it.each<[string, boolean, (app: App, grantId: string) => unknown]>([
    ['after the file was touched', true, ({ canvasPath }) => utimesSync(canvasPath('a'), 9, 9)],
    [
      'after its own save got as far as the file',
      true,
      ({ canvasPath, storage, page }) => {
        // This leaves the state of a save that was cut short: the file has the new content, the
        // digest was noted, but the grant never moved forward.
        putFile(canvasPath('a'), testCanvas('a', { edit: 1 }))
        storage.noteSentVersion(page.event().sender, sha256(textOf(canvasPath('a'))))
      },
    ],
    [
      'after another program wrote the file',
      false,
      ({ canvasPath }) => putFile(canvasPath('a'), testCanvas('a', { foreign: true })),
    ],
    [
      'after another program brought back what a save had replaced',
      false,
      async ({ canvasPath, save }, grantId) => {
        // The save moves the page's digest to the new version. The earlier bytes are then foreign,
        // although this page once showed them.
        const [path, earlier] = [canvasPath('a'), textOf(canvasPath('a'))]
        await save(grantId)
        putFile(path, earlier)
      },
    ],
  ])('that ended %s may be followed by one that writes over the file: %s', async (_name, isOwnVersion, happen) => {
    const app = withProjects()
    const grantId = await app.open('a')
    await happen(app, grantId)
    // The old id is answered with false instead of an error, and the page hears of the loss
    // exactly once.
    expect(await app.page.request(GRANTED_CANVAS_CHANNELS.holdsCanvasGrant, { rootGrantId: grantId })).toBe(false)
    expect(app.page.received(GRANTED_CANVAS_CHANNELS.onCanvasGrantLost)).toHaveLength(1)
    // A new load compares the file with what the page showed when its grant ended, which the
    // authority keeps for this purpose.
    const loaded = app.storage.prepareProjectActivation(app.page.event(), app.root, 'a.kelpflow.json')
    expect(loaded.isOwnVersion).toBe(isOwnVersion)
  })

  it('notices other content under the same size and time', async () => {
    const app = withProjects()
    // Set before opening, so that the grant is bound to the same time the rewrite will restore.
    utimesSync(app.canvasPath('a'), 5, 5)
    const grantId = await app.open('a')
    // Repeated, because the file system's clock moves in steps.
    await vi.waitFor(() => {
      // The first rewrite that is noticed ends the grant, and the loop stops there. A further try
      // would fail with the message for an unknown grant.
      rewriteKeepingSizeAndTime(app)
      expect(() => app.resolve(grantId)).toThrow(CHANGED)
    })
  })

  it('is nothing to another page, and outlives a new sub-folder and a failed look', async () => {
    const { open, openPage, resolve, root } = withProjects()
    const grantId = await open('a')
    // A grant is bound to the page it was issued to. The wrong page is refused, and the grant goes
    // on for its owner, as the last line shows.
    expect(() => resolve(grantId, openPage())).toThrow(INVALID)
    mkdirSync(join(root, '参考'))
    // With the folder away no snapshot can be taken, so the request fails before anything is
    // compared. The grant is not ended and works again once the folder is back.
    renameSync(root, `${root}-away`)
    expect(() => resolve(grantId)).toThrow()
    renameSync(`${root}-away`, root)
    expect(resolve(grantId).grantId).toBe(grantId)
  })

  // A project record changed by someone else ends a grant. These requests change the project from
  // inside the process, and the grant of the other canvas has to survive that.
  it.each<[string, (app: App) => Promise<{ readonly ok: boolean }>]>([
    [
      'created',
      ({ page, root, identityKey }) =>
        page.request(PROJECT_CHANNELS.createProjectCanvas, root, { ...testCanvas('c'), identityKey }),
    ],
    [
      'renamed',
      ({ page, root }) =>
        page.request(PROJECT_CHANNELS.renameProjectCanvas, {
          folderPath: root,
          workflowFileName: 'b.kelpflow.json',
          workflowId: 'b',
          title: '新名称',
        }),
    ],
    ['deleted', ({ page, root }) => page.request(PROJECT_CHANNELS.deleteProjectCanvas, root, 'b.kelpflow.json')],
  ])('still saves after another canvas of the project was %s', async (_name, change) => {
    const app = withProjects()
    const grantId = await app.open('a')
    expect(await change(app)).toMatchObject({ ok: true })
    // The save is the proof, because it needs a grant that still matches the storage.
    expect(await app.save(grantId)).toBe(true)
  })

  it('keeps the exact bytes of its canvas once', async () => {
    const { open, page, root, canvasPath } = withProjects()
    const request = { rootGrantId: await open('a') }
    // Asked twice on purpose: the second request has to succeed without leaving a second file.
    for (const _time of [1, 2]) succeeded(await page.request(GRANTED_CANVAS_CHANNELS.keepCanvasOriginal, request))
    const backups = join(root, '.tessary', 'backups', 'workflows')
    // The name contains the digest of the content, so the same bytes lead to the same name again.
    const name = `a.kelpflow.json.${sha256(textOf(canvasPath('a')))}.original`
    expect(readdirSync(backups)).toEqual([name])
    expect(textOf(join(backups, name))).toBe(textOf(canvasPath('a')))
  })
})

describe('a save', () => {
  it('moves its grant, renews siblings and candidates, and leaves a second view behind', async () => {
    const { open, openPage, load, activate, save, resolve, storage } = withProjects()
    // One page shows another canvas of the project, the other shows the very canvas that is about
    // to be saved.
    const [sibling, twin] = [openPage(), openPage()]
    const [grantId, siblingGrant, twinGrant] = [await open('a'), await open('b', sibling), await open('a', twin)]
    // Loaded before the save, so its snapshot is older than what the save does to the project.
    const candidate = load('b')
    const heard: object[] = []
    storage.registerSaveObservationListener((observation) => heard.push(observation))

    expect(await save(grantId)).toBe(true)
    // Listeners hear of a save before it is settled, and again once it is verified.
    expect(heard).toMatchObject([{ status: 'pending', canvasId: 'a' }, { verified: true }])
    // The revision goes from 0 to 1 while the epoch stays, so the page can keep using the grant id
    // it has.
    expect(resolve(grantId)).toMatchObject({ epoch: 1, identityRevision: 1 })
    // The sibling's own canvas did not change, so its grant is renewed along with the project.
    expect(resolve(siblingGrant, sibling).identityRevision).toBe(1)
    // For the second view the canvas file itself was replaced. Renewing its grant would let it
    // write over content that it has never shown.
    expect(() => resolve(twinGrant, twin)).toThrow(CHANGED)
    // The grant covers one canvas and not the whole project folder.
    await expect(save(grantId, 'b')).rejects.toThrow('项目画布保存身份不属于当前激活上下文。')
    await activate(candidate)
  })

  // Wraps a worker so that the hook runs after each job has settled and before the save goes on.
  // That makes the gaps between the steps of a save reachable at a fixed point. A hook that throws
  // makes the job fail.
  function afterEachJob(hook: (name: string) => void): CanvasWorker {
    const worker = createCanvasWorker()
    const run: RunJob = (name, ...args) =>
      worker
        .jobsFor(0)(name, ...args)
        .finally(() => hook(name))
    return { ...worker, jobsFor: () => run }
  }

  it('survives requests of its page at every step', async () => {
    // The hook uses two names that are assigned later, which works because it runs once a save has
    // started its jobs. The type is written out because the value refers to itself.
    const app: App = withProjects(afterEachJob(() => app.resolve(grantId)))
    const grantId = await app.open('a')
    expect(await app.save(grantId)).toBe(true)
    // The second save shows that the first left the grant in step with the file.
    expect(await app.save(grantId)).toBe(true)
  })

  it('never overwrites what another program wrote while it began', async () => {
    const foreign = JSON.stringify(testCanvas('a', { foreign: true }))
    // The foreign write falls after the root was prepared, when the save has begun but has not yet
    // replaced the file.
    const app: App = withProjects(
      afterEachJob((name) => name === 'prepareRoot' && putFile(app.canvasPath('a'), foreign)),
    )
    await expect(app.save(await app.open('a'))).rejects.toThrow(CHANGED)
    // An error could also come after the damage was done, so the content is compared as well.
    expect(textOf(app.canvasPath('a'))).toBe(foreign)
  })

  it('lends its snapshot once, and only while it publishes', async () => {
    const { open, resolve, storage } = withProjects()
    const snapshot = resolve(await open('a'))
    const saved = {}
    const token = storage.withSavedCanvasPublication(saved, snapshot, () => {
      // The publication is found by the identity of the saved object, so an equal but different
      // object finds nothing.
      expect(publicationForSavedCanvas({})).toBeUndefined()
      return publicationForSavedCanvas(saved)!
    })
    // The token was valid inside the callback and is worthless once the callback has returned.
    expect(() => consumeSavedCanvasPublication(token)).toThrow('SAVED_PUBLICATION_INVALID')
    // An async callback would still be running after the loan has ended, so it is refused.
    expect(() => storage.withSavedCanvasPublication(saved, snapshot, async () => 1)).toThrow(
      'SAVED_PUBLICATION_INVALID',
    )
  })
})

describe('a personal canvas', () => {
  // Writes a consistent personal canvas to disk. Each argument replaces single fields of the
  // marker or of the project record, so a test can break one of them and leave the rest correct.
  function withPersonalCanvas(markerChange: object = {}, projectChange: object = {}) {
    const app = startStorage()
    const canvasId = randomUUID()
    const root = join(app.base, 'personal', canvasId)
    const workflowFileName = 'a.kelpflow.json'
    const primaryDigest = sha256(JSON.stringify(testCanvas()))
    const marker = { version: 1, storageKind: 'personal', canvasId, workflowFileName, primaryDigest }
    const project = { version: 1, projectPath: root, workflowFiles: [workflowFileName] }
    putFile(join(root, workflowFileName), testCanvas())
    putFile(join(root, '.tessary', 'managed-canvas.json'), { ...marker, ...markerChange })
    putFile(join(root, '.tessary', 'project.json'), { ...project, ...projectChange })
    const port = {
      personalParentPath: () => join(app.base, 'personal'),
      prepareTransactionAcknowledgement: vi.fn<PersonalCanvasPort['prepareTransactionAcknowledgement']>(() => ({
        ok: true,
      })),
      completeTransactionAcknowledgement: () => ({ ok: true, status: 'acknowledged' }) as const,
      forgetRunEvidence: () => undefined,
    }
    app.storage.bindPersonalCanvases(port)
    return { ...app, root, port, canvasId, receipt: { transactionId: randomUUID(), canvasId, primaryDigest } }
  }

  // Each row breaks one link between folder name, marker, canvas file and project record.
  it.each([
    [{ canvasId: '11111111-1111-4111-8111-111111111111' }, {}, '“我的画布”标记身份无效。'],
    [{ workflowFileName: '../a.kelpflow.json' }, {}, '“我的画布”标记身份无效。'],
    [{ primaryDigest: '0'.repeat(64) }, {}, '画布文件摘要复核失败。'],
    [{}, { projectPath: '/elsewhere' }, '兼容项目标记与个人画布根不匹配。'],
    [{}, { workflowFiles: ['a.kelpflow.json', 'b.kelpflow.json'] }, '兼容项目标记的主画布身份无效。'],
  ])('with the marker %j and the record %j is neither opened nor taken for a project', (marker, project, refusal) => {
    const { root, storage, page, canvasId } = withPersonalCanvas(marker, project)
    // Even a caller that vouches for a project root gets the error. A damaged personal canvas must
    // not pass as a project.
    expect(() => storageKindForRoot(root, { verifiedProjectRoot: true })).toThrow(refusal)
    expect(() => storage.preparePersonalActivation(page.event(), canvasId)).toThrow('尚未完成主进程登记')
  })

  it('is found only below the personal parent', () => {
    const { root, base, storage, port, canvasId } = withPersonalCanvas()
    // The marker itself is valid here, so the refusal below comes from the place of the folder
    // alone.
    expect(readManagedCanvasMarker(root).marker.canvasId).toBe(canvasId)
    // With the parent moved one level up, the canvas would have to lie directly in the base
    // folder, but it lies in a sub-folder of it.
    storage.bindPersonalCanvases({ ...port, personalParentPath: () => base })
    const locator = { storageKind: 'personal', canvasId, rootPath: root } as const
    expect(() => storage.resolveStorageIdentity(locator)).toThrow('个人画布根身份不匹配。')
  })

  it('is finalized and then completed with the same receipt, each step open to a retry', async () => {
    const { storage, page, activate, port, canvasId, receipt } = withPersonalCanvas()
    const { switchId } = await activate(storage.preparePersonalActivation(page.event(), canvasId).storageActivationId)
    const finalize = () => page.request(CHANNELS.finalize, { switchId, receipt })
    const busy = { ok: false, status: 'busy', error: '请稍后。' } as const
    // The first attempt meets a port that is busy. The answer is passed on, and the switch stays
    // open for the retry.
    port.prepareTransactionAcknowledgement.mockReturnValueOnce(busy)
    expect(await finalize()).toEqual(busy)
    const { completionId, grantId: rootGrantId } = succeeded(await finalize())
    // The successful attempt has settled the switch, so a repeat finds nothing left to finalize.
    expect(await finalize()).toMatchObject({ error: '画布事务与存储切换尚未完成，请重试。' })

    const complete = (change = {}) =>
      page.request(CHANNELS.complete, { completionId, rootGrantId, receipt: { ...receipt, ...change } })
    // A receipt with another transaction id is refused without using up the completion, and the
    // right one succeeds after it.
    expect(await complete({ transactionId: randomUUID() })).toMatchObject({ error: '画布渲染确认仍需重试。' })
    expect(await complete()).toEqual({ ok: true, status: 'acknowledged' })

    // A late failure of a save under another grant must not end the current one, which the next
    // line confirms.
    storage.onManagedCanvasSaveFailed(page.event(), { rootGrantId: 'an earlier grant' })
    storage.assertCanvasSaveContext(page.event(), canvasId, { rootGrantId })
    // The same report with the current grant id ends that grant.
    storage.onManagedCanvasSaveFailed(page.event(), { rootGrantId })
    expect(() => storage.assertCanvasSavePermission(page.event(), canvasId, { rootGrantId })).toThrow(INVALID)
  })
})

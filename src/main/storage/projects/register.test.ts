/*
 * Exercises the project channels end to end, through a test bridge and on real files in a
 * temporary folder. startApplication wires registerProjects to a fake host and a fake canvas
 * storage, and withProject goes on to create and commit a project that holds one canvas. The tests
 * then send requests as a page would and compare both the answers and what lies on disk. A few
 * cases call the canvas jobs directly or hold the file gate themselves.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { basename, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { describe, expect, it, vi } from 'vitest'
import { sha256 } from '#primitives'
import { PROJECT_CHANNELS as CHANNELS, type SelectedFolder } from '#shared/bridge/projects.ts'
import { assertOrdinaryAbsolutePath } from '#main/platform/files/owned-paths.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { strictReadWorkflowFile } from './canvases/canvas-file.ts'
import { CANVAS_JOBS, serializeCanvas } from './canvases/canvas-jobs.ts'
import { createCanvasWorker } from './canvases/canvas-worker.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { registerProjects } from './register.ts'
import { createSafePathGuard } from './roots/safe-path-guard.ts'
import type { CanvasStorageNeeds } from './storage-needs.ts'
import { documentShowing, jsonOf, putFile, testCanvas, textOf } from './testing.ts'

const FILE = 'a.kelpflow.json'

/**
 * Root is only a path here: the folder does not exist until the test or withProject makes it.
 * Passing the base of an earlier application stands for a restart, since the files are the same
 * but the handlers are registered anew.
 */
function startApplication(base = temporaryFolder()) {
  const root = join(base, 'Film')
  const context = { storageKind: 'project', rootPath: root, workflowFileName: FILE, canvasId: 'a' } as const
  // The storage fakes pass their callbacks straight through and answer with fixed values; the
  // spies among them let a test refuse a step or observe a call.
  const storage = {
    storageKindForRoot: () => 'project',
    readPersonalCanvasId: () => 'personal-id',
    personalParentPath: () => join(base, 'personal'),
    prepareProjectActivation: (_event, folder, name) => ({
      payload: strictReadWorkflowFile(join(folder, name)).payload,
      storageActivationId: 'activation',
      isOwnVersion: false,
    }),
    prepareFoundActivation: (_event, _folder, _name, { payload }) => ({
      payload,
      storageActivationId: 'activation',
      isOwnVersion: false,
    }),
    noteSentVersion: vi.fn(),
    assertProjectSaveContext: vi.fn(() => context),
    // Every sender is taken to show canvas "a" of this root, so requests about that canvas come
    // from the page that has it open.
    currentContextForSender: () => context,
    duringOwnWrite: async (_root, write) => write(),
    observeSave: (_sender, _root, save) => save(),
    onProjectCanvasSaved: vi.fn(() => true),
    refreshAfterSave: vi.fn(),
    locatorKey: () => 'locator',
    // The identity is taken from the real file on disk, so this snapshot fails if the primary file
    // is not there.
    storageSnapshot: ({ primaryPath }) => ({ primaryIdentity: assertOrdinaryAbsolutePath(primaryPath).identity }),
    withSavedCanvasPublication: (saved, _snapshot, publish) => publish(saved),
  } satisfies CanvasStorageNeeds
  const recycled: string[] = []
  // push returns the new length, so the first item becomes bin-1 and the second bin-2, and equal
  // names cannot collide. The same call records the order, which the deletion tests compare.
  const recycle = vi.fn(async (path: string) => renameSync(path, join(base, `bin-${recycled.push(basename(path))}`)))
  const openFolder = vi.fn(async () => root)
  const isAssistantAtWork = vi.fn((_root: string, _fileName: string) => false)
  const { registrar, page } = createTestBridge()
  registerProjects({
    registrar,
    host: { application: { folder: (which) => join(base, which) }, dialogs: { openFolder }, system: { recycle } },
    activeWindowForEvent: () => null,
    guard: createSafePathGuard({ userDataPath: join(base, 'userData'), homePath: join(base, 'home') }),
    storage,
    worker: createCanvasWorker(),
    isPerformanceMode: false,
    isAssistantAtWork,
  })

  // Stands for one use of the folder dialog. The path is queued for the next call only; listed
  // holds the project folders that the page says it already shows.
  async function select(path = root, listed: string[] = []) {
    openFolder.mockResolvedValueOnce(path)
    return (await page.request(CHANNELS.selectProjectFolder, listed)) as SelectedFolder
  }
  // Folder and file name are fixed, so a payload that carries another id or file name contradicts
  // its own request. The text goes over as a single piece.
  const save = (payload: unknown) =>
    page.request(CHANNELS.saveProjectCanvas, {
      folderPath: root,
      workflowFileName: FILE,
      payloadPieces: [JSON.stringify(payload)],
    })
  const paths = { primary: join(root, FILE), backup: join(root, `.tessary/backups/workflows/${FILE}.bak`) }
  const recycling = { recycle, recycled, isAssistantAtWork }
  return { base, root, storage, ...recycling, request: page.request, select, save, ...paths }
}

/**
 * The folder must exist before it is selected, as a missing one would be classed as blocked. The
 * empty folder is then committed with the canvas as its first one, which leaves the project with a
 * single canvas file and no backup yet.
 */
async function withProject(canvas = testCanvas()) {
  const app = startApplication()
  mkdirSync(app.root)
  const { candidateId, identityKey } = await app.select()
  const added = await app.request(CHANNELS.commitProjectFolder, candidateId, { bootstrap: canvas })
  expect(added).toMatchObject({ ok: true, status: 'created', identityKey })
  return { ...app, identityKey }
}

describe('adding a folder', () => {
  // Each row lists files relative to the base, the chosen folder, the expected class and the
  // sentence, which must be undefined where none is given. The upper-case name shows that case
  // does not matter. Seven steps up lead from a base of at most that depth to the disk root,
  // because join stops there. "personal/c" without its marker file is refused merely for lying
  // inside the personal folder.
  it.each<[string, Record<string, unknown>, string, string, string?]>([
    ['other files', { 'Film/notes.txt': 'x' }, 'Film', 'ordinary-nonempty'],
    ['a canvas file', { 'Film/A.KELPFLOW.JSON': testCanvas() }, 'Film', 'tessary-project'],
    ['a personal canvas', { 'personal/c/.tessary/managed-canvas.json': {} }, 'personal/c', 'managed-personal'],
    [
      'personal storage',
      { 'personal/c/x': '' },
      'personal/c',
      'blocked',
      '“我的画布”目录及其父级或子级不能登记为项目。',
    ],
    ['a system folder', { 'documents/x': '' }, 'documents', 'blocked', '系统用户目录不能登记为项目。'],
    ['a disk', {}, '../../../../../../..', 'blocked', '磁盘根目录不能登记为项目。'],
    ['a bare metadata folder', { 'Film/.tessary/x': '' }, 'Film', 'blocked', '项目标识不完整，已阻止自动写入。'],
    ['a damaged canvas', { [`Film/${FILE}`]: '{' }, 'Film', 'blocked', '画布文件内容损坏，已阻止自动写入。'],
  ])('sorts a folder with %s', async (_name, files, chosen, classification, error) => {
    const { base, select } = startApplication()
    for (const [path, content] of Object.entries(files)) putFile(join(base, path), content)
    const selection = await select(join(base, chosen))
    expect([selection.classification, selection.error]).toEqual([classification, error])
  })

  // A folder below .tessary stands for the project that owns it. A link to a listed project is
  // reported as a duplicate, but its candidate still cannot be committed.
  it('selects the project from inside its metadata folder, and through a link only when it is listed', async () => {
    const { base, root, select, request } = await withProject()
    expect(await select(join(root, '.tessary/artifacts'))).toMatchObject({ folderPath: root, workflowCount: 1 })
    symlinkSync(root, join(base, 'link'))
    expect((await select(join(base, 'link'))).classification).toBe('blocked')
    const duplicate = await select(join(base, 'link'), [root])
    expect(duplicate.duplicateFolderPath).toBe(root)
    expect(await request(CHANNELS.commitProjectFolder, duplicate.candidateId)).toMatchObject({ status: 'blocked' })
  })

  it('writes nothing without a first canvas, into a swapped folder, or after ten minutes', async () => {
    // Only Date is faked; real timers keep running, so file work and requests are not held up.
    vi.useFakeTimers({ toFake: ['Date'] })
    const { base, root, select, request } = startApplication()
    mkdirSync(root)
    const { candidateId } = await select()
    const commit = (bootstrap?: unknown) => request(CHANNELS.commitProjectFolder, candidateId, { bootstrap })
    // The refusal does not use up the candidate: the same id is committed again below.
    expect(await commit()).toMatchObject({ error: '首次加入项目需要先建立并保存“画布 1”。' })
    // The new folder has the same path but another inode. Moving the old one aside instead of
    // deleting it keeps its inode in use, so the new folder cannot be given the same number.
    renameSync(root, join(base, 'aside'))
    mkdirSync(root)
    // 600,000 ms is exactly ten minutes, at which the candidate is still accepted and the swap is
    // what stops it. One millisecond later the age alone refuses it.
    vi.advanceTimersByTime(600_000)
    expect(await commit(testCanvas())).toMatchObject({ status: 'unsafe-path' })
    vi.advanceTimersByTime(1)
    expect(await commit(testCanvas())).toMatchObject({ error: '这次文件夹选择已经失效，请重新点击“添加项目”。' })
    expect(readdirSync(root)).toEqual([])
  })

  it('finds a renamed project after a restart and moves its file references, but not its run state', async () => {
    const { base, root, identityKey, save } = await withProject()
    // Only the values built from the parameter may change with the move: filePath and the asset's
    // file URL, whose name is percent-encoded. The display name, the thumbnail outside the project
    // and the path in the assistant's ledger must keep their old text, even where that text starts
    // with the old root.
    const contentAt = (folder: string) => ({
      ...documentShowing({
        filePath: join(folder, 'x.png'),
        displayName: join(root, 'x.png'),
        thumbnailPath: '/elsewhere/y',
      }),
      artifactRuns: [{ artifacts: [{ assets: [{ url: pathToFileURL(join(folder, '图 1.png')).href }] }] }],
      assistantTaskLedger: { path: join(root, 'x.png') },
    })
    await save(testCanvas('a', { v2Canvas: contentAt(root) }))
    const moved = join(base, 'Film-2')
    renameSync(root, moved)

    // The old path no longer exists, so the answer has to come from the identity key. Its device
    // and inode part still fits the renamed folder.
    const { request } = startApplication(base)
    expect(await request(CHANNELS.resolveProjectFolder, root, identityKey)).toMatchObject({
      folderPath: moved,
      relocatedFrom: { folderPath: root, identityKey },
    })
    // This application has not resolved the folder before, so the load must move the references by
    // itself.
    const loaded = await startApplication(base).request(CHANNELS.loadProjectCanvas, moved, FILE, {
      prepareActivation: true,
    })
    expect(loaded).toMatchObject({
      storageActivationId: 'activation',
      draft: { projectRoot: moved, v2Canvas: contentAt(moved) },
    })
  })
})

describe('creating, listing and renaming', () => {
  it('creates a canvas once, never overwrites, and lists newest first', async () => {
    const { root, identityKey, request } = await withProject()
    // The key can be replaced to pose as a page that holds the identity of some other folder.
    const create = (canvas: object, key = identityKey) =>
      request(CHANNELS.createProjectCanvas, root, { ...canvas, identityKey: key })
    const canvas = testCanvas('b', { projectRoot: '/wrong' }, { updatedAt: 2_000 })
    // The same content twice is "reused", while other content under the same id is a "conflict". A
    // foreign key and an id that climbs out of the folder are both "unsafe-path".
    expect((await create(canvas)).status).toBe('created')
    expect((await create(canvas)).status).toBe('reused')
    expect((await create(testCanvas('b'))).status).toBe('conflict')
    expect((await create(testCanvas('c'), 'other')).status).toBe('unsafe-path')
    expect((await create(testCanvas('../c'))).status).toBe('unsafe-path')

    // The false projectRoot sent with the canvas does not survive: the page gets the real root.
    expect((await request(CHANNELS.loadProjectCanvas, root, 'b.kelpflow.json'))?.draft.projectRoot).toBe(root)
    expect(await request(CHANNELS.loadProjectCanvas, root, 'c.kelpflow.json')).toBeNull()
    // Canvas "b" comes first because of its updatedAt of 2000, not by its name. The record below
    // lists the files by name instead.
    expect((await request(CHANNELS.listProjectCanvases, root)).workflows.map(({ id }) => id)).toEqual(['b', 'a'])
    expect(jsonOf(join(root, '.tessary/project.json'))).toMatchObject({ workflowFiles: [FILE, 'b.kelpflow.json'] })
  })

  it('lists a broken canvas from its backup, and nothing when an entry is no file', async () => {
    const { root, primary, save, request } = await withProject()
    // The first canvas has no backup until something is saved over it. This save makes one, and
    // the list falls back on it once the primary holds only "{".
    await save(testCanvas())
    putFile(primary, '{')
    expect((await request(CHANNELS.listProjectCanvases, root)).workflows).toEqual([testCanvas().workflow])
    // A directory with a canvas name fails the whole list. Not even the readable canvas "a" is
    // returned, and the error names the entry.
    mkdirSync(join(root, 'b.kelpflow.json'))
    expect(await request(CHANNELS.listProjectCanvases, root)).toMatchObject({
      ok: false,
      workflows: [],
      error: expect.stringContaining('“b.kelpflow.json”'),
    })
  })

  it('renames the canvas on disk and refreshes the grant of the page that shows it', async () => {
    const { root, primary, storage, request } = await withProject(testCanvas('a', { kept: 1 }))
    // The blanks around the id and the title are deliberate input: the first call must still match
    // canvas "a" and store the trimmed title.
    const rename = (changes: object) =>
      request(CHANNELS.renameProjectCanvas, {
        folderPath: root,
        workflowFileName: FILE,
        workflowId: ' a ',
        title: ' 新 ',
        ...changes,
      })
    expect((await rename({})).status).toBe('committed')
    expect(jsonOf(primary)).toMatchObject({ workflow: { title: '新' }, draft: { kept: 1 } })
    expect(storage.refreshAfterSave).toHaveBeenCalledOnce()
    // A wrong id rejects the request, whereas a wrong file name, a missing file and a busy folder
    // are answered with a status.
    await expect(rename({ workflowId: 'b' })).rejects.toThrow('工作流身份已经变化，拒绝写入旧结果。')
    expect((await rename({ workflowFileName: `x/${FILE}` })).status).toBe('identity-conflict')
    expect((await rename({ workflowFileName: 'b.kelpflow.json' })).status).toBe('target-missing')
    // Holding the root's lease stands for another operation at work in the project. It has to be
    // released again, as the gate belongs to the process and not to this application.
    const lease = tryAcquireCanonicalObjects([root])
    expect((await rename({})).status).toBe('busy')
    lease?.release()
  })
})

it('finds the files of a copied project in the copy, though not those of a canvas that was copied alone', async () => {
  const { base, root, save, request, select } = await withProject()
  // The names tell how each file ends up: the same in both folders, gone from the original,
  // different in the copy, or missing from both.
  const names = ['same.png', 'gone.png', 'other.png', 'missing.png']
  const filesIn = (folder: string) => names.map((name) => join(folder, '.tessary/artifacts/images', name))
  const showing = (paths: readonly string[]) => documentShowing(...paths.map((filePath) => ({ filePath })))
  for (const path of filesIn(root).slice(0, 3)) putFile(path, 'picture')
  await save(testCanvas('a', { projectRoot: root, v2Canvas: showing(filesIn(root)) }))
  const copy = join(base, 'Film-copy')
  cpSync(root, copy, { recursive: true })
  // Changing one file in the copy and deleting another from the original must come after cpSync,
  // or both folders would still agree.
  putFile(filesIn(copy)[2]!, 'another picture')
  rmSync(filesIn(root)[1]!)
  // No first canvas is passed, since the copied folder already contains one.
  await request(CHANNELS.commitProjectFolder, (await select(copy)).candidateId)
  const loaded = await request(CHANNELS.loadProjectCanvas, copy, FILE, { prepareActivation: true })
  const [inCopy, inOriginal] = [filesIn(copy), filesIn(root)]
  // A reference moves into the copy when the copy has the file and the original is equal or gone.
  // It stays with the original when the two differ or when neither exists, as for "other.png" and
  // "missing.png".
  const expected = [inCopy[0]!, inCopy[1]!, inOriginal[2]!, inOriginal[3]!]
  expect(loaded).toMatchObject({ draft: { projectRoot: copy, v2Canvas: showing(expected) } })
})

it('lists a copy that another program made as a canvas of its own, and opens it so that it can be saved', async () => {
  const { root, primary, request } = await withProject(testCanvas('a', { note: 'ours' }))
  const copied = 'a (conflicted copy).kelpflow.json'
  // Both files now claim the id "a", as happens when a canvas file is duplicated outside the
  // application.
  putFile(join(root, copied), testCanvas('a', { note: 'theirs' }))
  const list = async () =>
    (await request(CHANNELS.listProjectCanvases, root)).workflows.map(({ id, title }) => [id, title])
  const { title } = testCanvas().workflow
  // Before it is opened, the copy is listed under an id taken from its file name and with a marked
  // title.
  expect(await list()).toEqual(
    expect.arrayContaining([
      ['a', title],
      ['a (conflicted copy)', `${title}（副本）`],
    ]),
  )
  const loaded = await request(CHANNELS.loadProjectCanvas, root, copied, { prepareActivation: true })
  // The file is read after the load, because opening for activation writes a new id and the actual
  // file name into it. The original must keep both its id and its content.
  const { workflow } = jsonOf(join(root, copied)) as ReturnType<typeof testCanvas>
  expect(loaded).toMatchObject({ workflow, draft: { note: 'theirs' } })
  expect([workflow.fileName, workflow.id === 'a']).toEqual([copied, false])
  expect(jsonOf(primary)).toMatchObject({ workflow: { id: 'a' }, draft: { note: 'ours' } })
  expect(await list()).toContainEqual([workflow.id, `${title}（副本）`])

  // One that was only renamed stays the same canvas.
  renameSync(primary, join(root, 'b.kelpflow.json'))
  // No other file claims the id "a" by now, so the renamed file keeps it and only its stored file
  // name is brought up to date.
  await request(CHANNELS.loadProjectCanvas, root, 'b.kelpflow.json', { prepareActivation: true })
  expect(jsonOf(join(root, 'b.kelpflow.json'))).toMatchObject({ workflow: { id: 'a', fileName: 'b.kelpflow.json' } })
})

describe('saving', () => {
  it('keeps the previous text as a verified backup and publishes the new digest', async () => {
    const { primary, backup, storage, save } = await withProject()
    // The text has to be taken before the save, to be compared with the backup afterwards.
    const first = textOf(primary)
    const second = testCanvas('a', { note: '二' })
    expect(await save(second)).toBe(true)
    // A saved canvas is JSON with an indent of two and a final newline, and the published digest
    // covers exactly that text.
    expect(textOf(primary)).toBe(`${JSON.stringify(second, null, 2)}\n`)
    expect(textOf(backup)).toBe(first)
    expect(jsonOf(`${backup}.verified.json`)).toMatchObject({ version: 1, digest: sha256(first) })
    const saved = expect.objectContaining({ canvasId: 'a', primaryDigest: sha256(textOf(primary)) })
    expect(storage.onProjectCanvasSaved).toHaveBeenCalledWith(expect.anything(), saved, '')
  })

  // These payloads contradict the request or have an invalid shape. The refusal must come before
  // the first write, so even the backup is absent afterwards.
  it.each([
    ['another file name', testCanvas('a', {}, { fileName: 'b.kelpflow.json' }), '项目保存读回身份不匹配。'],
    ['another id', testCanvas('a', {}, { id: 'b' }), '项目保存读回身份不匹配。'],
    ['no links', testCanvas('a', { edges: null }), '画布主文件内容或 schema 无效。'],
  ])('touches no file for a payload with %s', async (_name, payload, refusal) => {
    const { primary, backup, save } = await withProject()
    const before = textOf(primary)
    await expect(save(payload)).rejects.toThrow(refusal)
    expect([textOf(primary), existsSync(backup)]).toEqual([before, false])
  })

  it('stops before the commit when the page has lost its canvas meanwhile', async () => {
    const { primary, backup, storage, save } = await withProject()
    const before = textOf(primary)
    // The normal answer is fetched before the spy is replaced, so that the new version can still
    // return it.
    const context = storage.assertProjectSaveContext()
    storage.assertProjectSaveContext.mockImplementation(() => {
      // The verification record exists only once the backup is complete. The check therefore
      // passes at the start of the save and fails between the backup and the commit, which shows
      // that it is repeated there.
      if (existsSync(`${backup}.verified.json`)) throw new Error('switched')
      return context
    })
    await expect(save(testCanvas('a', { note: 1 }))).rejects.toThrow('switched')
    expect(textOf(primary)).toBe(before)
  })

  it('never brings a folder back that is renamed at one of its steps', () => {
    // The folder is never created, which is how a renamed one looks to each step. A step that made
    // missing parents would bring back an empty project at the old path.
    const gone = join(temporaryFolder(), 'Film')
    const text = serializeCanvas(testCanvas())
    const steps = [
      () => CANVAS_JOBS.prepareRoot(gone, 'project'),
      () => CANVAS_JOBS.replaceFile(join(gone, FILE), text.content),
      () => CANVAS_JOBS.registerCanvas(gone, text.header, FILE),
    ]
    for (const step of steps) expect(step).toThrow('ENOENT')
    expect(existsSync(gone)).toBe(false)
  })

  it.each([
    ['ENOSPC', '磁盘空间不足，画布没有保存。请清理空间后重试。'],
    ['EROFS', '保存位置只读或没有写入权限，画布没有保存。请检查磁盘和文件夹后重试。'],
  ])('names the cause when the disk refuses it with %s', async (code, sentence) => {
    const { storage, save } = await withProject()
    // The spy stands in for the disk: an error with a system code is thrown during the save, and
    // the page must see the sentence for that code instead of the raw message.
    storage.noteSentVersion.mockImplementation(() => {
      throw Object.assign(new Error(`${code}: refused, open '/film/a'`), { code })
    })
    await expect(save(testCanvas())).rejects.toThrow(sentence)
  })

  it('is no success until the grant names the saved file', async () => {
    const { storage, save } = await withProject()
    // The storage declines to publish the saved file, and the save must then reject rather than
    // report success.
    storage.onProjectCanvasSaved.mockReturnValue(false)
    await expect(save(testCanvas())).rejects.toThrow('画布保存身份更新未完成。')
  })
})

describe('deleting', () => {
  it('recycles what is the canvas’s own, the canvas last', async () => {
    const { root, backup, recycled, save, request } = await withProject()
    // Saving once creates the backup that is expected in the bin below.
    await save(testCanvas())
    // Runs are matched by the workflow id inside run.json, not by folder name: "own" belongs to
    // "a", "other" to "b". The unreadable event is left in place and does not stop the deletion.
    putFile(join(root, '.tessary/diagnostics/runs/own/run.json'), { workflow: { id: 'a' } })
    putFile(join(root, '.tessary/diagnostics/runs/other/run.json'), { workflow: { id: 'b' } })
    putFile(join(root, '.tessary/diagnostics/renderer/broken/event.json'), '{')
    expect(await request(CHANNELS.deleteProjectCanvas, root, FILE)).toMatchObject({ ok: true, trashedDiagnostics: 1 })
    // The canvas goes last, so a failure at an earlier item leaves it in the project.
    expect(recycled).toEqual(['own', 'a.memory.json', `${FILE}.bak`, FILE])
    expect(existsSync(`${backup}.verified.json`)).toBe(true)
    expect(jsonOf(join(root, '.tessary/project.json'))).toMatchObject({ workflowFiles: [] })
    expect((await request(CHANNELS.deleteProjectCanvas, root, FILE)).status).toBe('not-found')
  })

  // The file to delete is "a" in every row. Two rows overwrite it with unfinished work, the first
  // with a status in odd case and blanks; the last adds a second file whose id "A" differs only in
  // case.
  it.each([
    [
      'a running node',
      FILE,
      testCanvas('a', { v2Canvas: { nodes: [{ data: { runStatus: ' Running ' } }] } }),
      '未完成',
    ],
    [
      'an open receipt',
      FILE,
      testCanvas('a', { assistantTaskLedger: { executionReceipts: [{ status: 'authorized' }] } }),
      '未完成',
    ],
    ['a shared id', 'b.kelpflow.json', testCanvas('A'), '画布标识冲突'],
  ])('refuses a canvas with %s', async (_name, fileName, canvas, refusal) => {
    const { root, recycled, request } = await withProject()
    putFile(join(root, fileName), canvas)
    expect((await request(CHANNELS.deleteProjectCanvas, root, FILE)).error).toContain(refusal)
    expect(recycled).toEqual([])
  })

  it('waits for the assistant’s task on the canvas', async () => {
    const { root, recycled, isAssistantAtWork, request } = await withProject()
    // The answer is true for exactly this folder and file, so the deletion has to ask about both.
    isAssistantAtWork.mockImplementation((folder, fileName) => folder === root && fileName === FILE)
    expect((await request(CHANNELS.deleteProjectCanvas, root, FILE)).error).toContain('助手正在这张画布上执行任务')
    expect(recycled).toEqual([])
  })

  it('keeps the canvas when the recycle bin fails, and touches no folder that is no project', async () => {
    const { base, root, primary, recycle, request } = await withProject()
    // Only the first call fails, which is enough: nothing after it may touch the canvas.
    recycle.mockRejectedValueOnce(new Error('full'))
    expect((await request(CHANNELS.deleteProjectCanvas, root, FILE)).error).toBe(
      'Windows 回收站操作失败，画布未删除。 full',
    )
    expect(existsSync(primary)).toBe(true)
    expect((await request(CHANNELS.deleteProjectCanvas, base, FILE)).status).toBe('not-project-scope')
  })
})

it('brings archived canvases back under free names, and leaves a broken one in the archive', async () => {
  const { root, request } = await withProject()
  const archive = join(root, '.tessary/archive')
  putFile(join(archive, 'workflows', FILE), testCanvas('a', { kept: 1 }, { title: '画布 A' }))
  putFile(join(archive, 'workflows/z.kelpflow.json'), '{')
  putFile(join(archive, 'workflow-memory/a.memory.json'), { workflowId: 'a', decisions: ['夜景'] })
  // The live canvas already holds "a", so the archived one gets a new id, and its file name, title
  // and memory follow it.
  const restored = { id: 'a-restored-2', fileName: 'a-restored-2.kelpflow.json', title: '画布 A（恢复）' }
  expect(await request(CHANNELS.restoreArchivedCanvases, root)).toMatchObject({
    ok: false,
    status: 'inspected',
    remaining: 1,
    restored: [restored],
    failures: [{ fileName: 'z.kelpflow.json' }],
  })
  expect(jsonOf(join(root, restored.fileName))).toMatchObject({ workflow: restored, draft: { kept: 1 } })
  const memory = jsonOf(join(root, '.tessary/memory/workflows/a-restored-2.memory.json'))
  expect(memory).toMatchObject({ workflowId: restored.id, decisions: ['夜景'] })
  // The memory folder is gone once its only file was taken; "workflows" stays because the broken
  // canvas is still in it.
  expect(readdirSync(archive)).toEqual(['workflows'])
})

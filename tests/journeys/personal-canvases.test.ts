/*
 * Takes canvases that belong to no project through creation, renaming, reopening, deletion and
 * recovery, and compares what the page shows with what lies on disk. Small helpers send the input,
 * while others read the saved canvas file again on each call, so that a wait can poll it. Kills
 * come at rest, after typed text was saved and in the middle of a file operation, and one test
 * cuts the canvas file short. Steps build on each other within a test: titles and node counts
 * carry over, so a step added in the middle changes the numbers expected further down.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { readLedgerRecords } from '#main/storage/personal/journal/ledger.ts'
import { summarizeCanvasDraft } from '#shared/canvas/nodes/node-summary.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { type Application, startApplication } from '../support/application.ts'
import { clickNode, createNode, readSavedCanvas } from '../support/canvas.ts'
import { startWithKillSwitch } from '../support/killing.ts'
import { until } from '../support/until.ts'
import {
  addProject,
  canvasShown,
  createPersonalCanvas,
  openCanvas,
  personalParent,
  signIn,
  untilSaved,
} from '../support/user.ts'

/**
 * Names with a leading dot are passed over. The folder must hold at least one other JSON file at
 * its top level; with none, path.join gets undefined and throws.
 */
const canvasFile = (root: string) =>
  path.join(
    root,
    readdirSync(root).find((name) => /^[^.].*\.json$/.test(name))!,
  )
const stored = (root: string) => JSON.parse(readFileSync(canvasFile(root), 'utf8')) as WorkflowPayload
const nodeCount = (root: string) => summarizeCanvasDraft(stored(root).draft).total
const tombstonesOf = (app: Application) =>
  readdirSync(path.join(personalParent(app), '.tessary-lifecycle-v1', 'delete-tombstones'))

async function askForImageNode({ page }: Application): Promise<void> {
  await page.getByRole('button', { name: '添加节点' }).click()
  await page.getByRole('menuitem', { name: /图片/ }).click()
}

/**
 * The count is read before the click, since a save that came first would leave the wait looking
 * for one node too many. With 2 nodes on disk it waits for exactly 3. `root` must be the folder of
 * the canvas that is open, or its count never moves.
 */
async function addImageNode(app: Application, root: string): Promise<void> {
  const before = nodeCount(root)
  await askForImageNode(app)
  await until('the saved node', () => nodeCount(root) === before + 1)
  await untilSaved(app)
}

async function chooseInRowMenu({ page }: Application, title: string, item: string): Promise<void> {
  await page.locator('.workflow-item', { hasText: title }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: item }).click()
}

/**
 * Sends the input without waiting for an outcome, so it can also serve where the application is
 * killed during the rename.
 */
async function askForRename(app: Application, title: string, newTitle: string): Promise<void> {
  await chooseInRowMenu(app, title, '重命名')
  await app.page.getByLabel('画布名称').fill(newTitle)
  await app.page.keyboard.press('Enter')
}

/**
 * The dialog must have left the page before the next step, or it could still stand in front of the
 * row to be clicked.
 */
async function rename(app: Application, title: string, newTitle: string): Promise<void> {
  await askForRename(app, title, newTitle)
  await app.page.getByRole('dialog').waitFor({ state: 'detached' })
}

/**
 * A kill, not a quit: the application gets no chance to save on the way out. What a test wants to
 * find again must be on disk beforehand.
 */
async function restart(app: Application): Promise<void> {
  await app.kill()
  await app.launch()
  await app.page.locator('.app-shell').waitFor()
}

it('creates, renames, reopens and deletes a personal canvas beside a project', async () => {
  const app = await startApplication()
  await signIn(app)
  // Both answers are laid ready before the press that needs them: button 1 for the question, then
  // the home folder as the place. That place is refused, and createPersonalCanvas starts afresh
  // below.
  app.answerDialog({ button: 1 })
  app.answerDialog({ paths: [app.home] })
  await app.page.getByRole('button', { name: '在“我的画布”中新建' }).click()
  await app.page.getByText('这个位置暂时无法使用').waitFor()
  expect(app.systemLog()).toContainEqual(expect.objectContaining({ message: '“我的画布”保存在哪里？' }))

  const root = await createPersonalCanvas(app)
  await addImageNode(app, root)
  await rename(app, '画布 1', '海港')
  await addImageNode(app, root)
  await app.screenshot('personal-renamed')

  await restart(app)
  await openCanvas(app, '海港')
  await addImageNode(app, root)
  const project = await addProject(app)
  await addImageNode(app, project)
  await openCanvas(app, '海港')
  await addImageNode(app, root)
  // The personal canvas got two nodes before the restart, one after it and one on the return from
  // the project, which makes 4. The project got its single node in between, so a node saved to the
  // wrong canvas would show in either number.
  expect([stored(root).workflow.title, nodeCount(root), nodeCount(project)]).toEqual(['海港', 4, 1])

  await chooseInRowMenu(app, '海港', '删除')
  await app.page.getByText('包含 4 个节点：图片 4。').waitFor()
  await app.screenshot('personal-delete')
  await app.page.getByRole('button', { name: '移到回收站' }).click()
  await app.page.getByText('“海港”已移到回收站。').waitFor()
  const [recycled] = readdirSync(app.recycleBin)
  // The folder moved as a whole: it is gone from its old place, and its canvas still counts 4
  // nodes in the recycle bin.
  expect([existsSync(root), nodeCount(path.join(app.recycleBin, recycled!))]).toEqual([false, 4])
  expect(tombstonesOf(app)).toEqual([])
  expect(app.pageErrors).toEqual([])
})

it('keeps unsaved work in its own canvas through switches between personal and project canvases and a kill', async () => {
  const app = await startApplication()
  await signIn(app)
  const canvases = []
  for (const [title, create] of [
    ['海港', createPersonalCanvas],
    ['山谷', createPersonalCanvas],
    ['夜航', addProject],
  ] as const) {
    // A new canvas is called 画布 1. Renaming it at once leaves a single row with that title for the
    // next turn to find.
    const root = await create(app)
    await rename(app, '画布 1', title)
    canvases.push({ title, root, node: await createNode(app, root, '文本') })
  }
  // Enter opens the editor of the node just clicked. The returned locator is looked up on the page
  // as it is now, so it has to be fetched again after a restart.
  async function editorOn(title: string, node: CanvasDraftNode) {
    await openCanvas(app, title)
    await clickNode(app, node)
    await app.page.keyboard.press('Enter')
    return app.page.getByLabel('文本正文')
  }

  // Each canvas is left with its editor still open.
  for (const round of ['一', '二']) {
    for (const { title, node } of canvases) {
      // The caret goes to the end first, so the second round adds to the text: 海港一 becomes 海港一海港二.
      await (await editorOn(title, node)).press('Control+End')
      await app.page.keyboard.insertText(title + round)
    }
  }
  // `last` is the first canvas of the list, 海港, but the last one typed in. It alone gets the third
  // piece.
  const [{ title: last, node: script }] = canvases as [(typeof canvases)[number]]
  await (await editorOn(last, script)).press('Control+End')
  await app.page.keyboard.insertText('三')
  await untilSaved(app)
  // Its editor is still open.
  await restart(app)

  for (const { title, root, node } of canvases) {
    // Gives 海港一海港二三 for the first canvas and 山谷一山谷二 for the second. The match below also fixes the
    // number of nodes at one, so text that strayed into another canvas or a second node would
    // fail.
    const text = `${title}一${title}二${title === last ? '三' : ''}`
    expect(readSavedCanvas(root).nodes).toMatchObject([{ id: node.id, data: { text } }])
    expect(await (await editorOn(title, node)).inputValue()).toBe(text)
  }
  expect(app.pageErrors).toEqual([])
})

it('goes on with a canvas whose create, save, rename and delete were each killed halfway', async () => {
  const { app, killAfter } = await startWithKillSwitch()
  // Reads the ledger from the user data folder, not through the page, so it also answers while the
  // application is dead.
  const openRecords = () => readLedgerRecords(app.userData).map(({ kind, phase }) => `${kind}: ${phase}`)
  const press = (name: string) => app.page.getByRole('button', { name }).click()
  // The page may be gone before it has confirmed the input that kills it.
  const killHalfway = (step: string, ask: () => Promise<unknown>) => killAfter(step, () => ask().catch(() => {}))
  await signIn(app)

  app.answerDialog({ button: 0 })
  // The folder is in place but the record still says prepared, and that is what makes the next
  // start ask about the unfinished canvas.
  await killHalfway('canvas folder placed', () => press('在“我的画布”中新建'))
  expect(openRecords()).toEqual(['personal-create: prepared'])
  await app.launch()
  await app.page.getByRole('dialog', { name: '有一张画布的操作没有完成' }).waitFor()
  await app.screenshot('personal-killed-create')
  await press('完成并打开')
  await canvasShown(app)
  // The creation was cut off before any helper could return the folder, so it is looked up. Names
  // with a leading dot, such as the lifecycle folder, are no canvases.
  const [root] = readdirSync(personalParent(app))
    .filter((name) => !name.startsWith('.'))
    .map((name) => path.join(personalParent(app), name)) as [string]
  await addImageNode(app, root)

  // The canvas file is the new one, and its marker still names the old.
  await killHalfway('canvas file replaced', () => askForImageNode(app))
  expect(openRecords()).toEqual(['personal-save: prepared'])
  await app.launch()
  await openCanvas(app, '画布 1')
  // One node was saved normally. The second counts although its save was cut off, because the file
  // had already been replaced.
  expect(nodeCount(root)).toBe(2)
  await addImageNode(app, root)

  // This kill comes before the new file takes the place of the old one, so the canvas comes back
  // under 画布 1 and the rename is done again in full.
  await killHalfway('canvas file written beside', () => askForRename(app, '画布 1', '海港'))
  expect(openRecords()).toEqual(['personal-rename: prepared'])
  await app.launch()
  await openCanvas(app, '画布 1')
  await rename(app, '画布 1', '海港')

  await chooseInRowMenu(app, '海港', '删除')
  await killHalfway('delete recorded', () => press('移到回收站'))
  await app.launch()
  await app.page.getByRole('dialog', { name: '有一张画布的删除没有完成' }).waitFor()
  await app.screenshot('personal-killed-delete')
  await press('保留画布')
  await app.page.locator('.sidebar-recovery').waitFor({ state: 'detached' })
  await openCanvas(app, '海港')
  await addImageNode(app, root)
  // Nodes 1 and 3 were saved undisturbed, node 2 by the save that was killed, and node 4 after the
  // deletion was called off. Nothing may remain open in the ledger, among the tombstones or in the
  // recycle bin.
  expect([nodeCount(root), openRecords(), tombstonesOf(app), readdirSync(app.recycleBin)]).toEqual([4, [], [], []])
  expect(app.pageErrors).toEqual([])
})

it('offers the backup of a damaged canvas, as a copy or in its place', async () => {
  const app = await startApplication()
  await signIn(app)
  const root = await createPersonalCanvas(app)
  await addImageNode(app, root)
  await addImageNode(app, root)
  await app.kill()
  const backups = path.join(root, '.tessary', 'backups', 'workflows')
  const backup = readFileSync(path.join(backups, `${path.basename(canvasFile(root))}.bak`), 'utf8')
  // Counted from the backup itself, since it may lag behind the two nodes just saved.
  const backedUp = summarizeCanvasDraft((JSON.parse(backup) as WorkflowPayload).draft).total
  // Ends inside a key, so the file can't be parsed. The application is already dead and can't
  // write over it.
  writeFileSync(canvasFile(root), '{"version": 1, "work')
  const page = await app.launch()

  const notice = page.getByRole('button', { name: '有一张画布的文件已损坏' })
  const shown = (title: RegExp) => page.locator('.workflow-item[aria-current]', { hasText: title }).waitFor()
  await page.getByRole('dialog', { name: '有一张画布的文件已损坏' }).waitFor()
  await app.screenshot('personal-damaged')
  // Saving a copy leaves the damaged canvas as it is, which is why its notice can still be clicked
  // afterwards.
  await page.getByRole('button', { name: '把备份另存为新画布' }).click()
  await shown(/恢复副本/)
  await canvasShown(app)
  await notice.click()
  await page.getByRole('button', { name: '从备份恢复' }).click()
  await notice.waitFor({ state: 'detached' })
  // The lookahead refuses a title that goes on with a full-width bracket after 画布 1, so the copy
  // can't pass for the original.
  await shown(/^画布 1(?!（)/)
  await app.screenshot('personal-restored')
  // The check above zero keeps an empty backup restored as an empty canvas from passing.
  expect([backedUp > 0, nodeCount(root)]).toEqual([true, backedUp])
  await addImageNode(app, root)
  expect(app.pageErrors).toEqual([])
})

/*
 * Plays two stretches of ordinary use: a first day with a new account and its continuation after a
 * restart, and work on a canvas whose folder is disturbed from outside. The page is used as a user
 * would, while the saved canvas on disk decides what counts as kept. In the second test each
 * disturbance is followed by an edit, because the edit is what makes the application save and meet
 * the changed disk.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { writePicture } from '#service/media/picture.ts'
import { startApplication } from '../support/application.ts'
import {
  canvasPoint,
  clickNode,
  dropFiles,
  nodeAddedBy,
  readSavedCanvas,
  untilCanvas,
  userFile,
} from '../support/canvas.ts'
import { controlOf, generate, promptOf, untilNode } from '../support/generation.ts'
import { addProject, canvasShown, register, signIn, untilSaved } from '../support/user.ts'

const MOTIF = { width: 1280, height: 720, prompt: '海边', seed: 'first day' }

it('lets a newcomer generate from a picture of their own, close the window, and find both the next day', async () => {
  const app = await startApplication({ motion: true })
  await register(app)
  await app.page.getByRole('button', { name: '设置', exact: true }).click()
  // With this switch off, closing the window ends the application. The wait for the unchecked
  // state comes before the settings are left, as the close further down depends on it.
  await app.page.getByRole('switch', { name: '关闭窗口时留在托盘' }).click()
  await app.page.getByRole('switch', { name: '关闭窗口时留在托盘', checked: false }).waitFor()
  await app.page.keyboard.press('Escape')
  const folder = await addProject(app)

  const file = userFile(app, '海边.png', await writePicture(MOTIF, 'png'))
  const own = await nodeAddedBy(folder, async () => dropFiles(app, [file], await canvasPoint(app, 0.5, 0.45)))
  const next = await nodeAddedBy(folder, () => app.page.getByRole('button', { name: '用它生成新图' }).click())
  expect(await generate(app, '同一片海，黄昏')).toBe('succeeded')
  // The path is kept to be compared after the restart, so the result must be the same file and not
  // a new one.
  const { generatedAsset } = await untilNode(folder, next, (data) => data.generatedAsset)
  // Exactly one run may have been ordered, with one image as its reference: the user's own
  // picture.
  expect(await controlOf(app).requests({ method: 'POST', path: '/runtime/run' })).toMatchObject([
    { body: { referenceAssets: [{ type: 'image' }] } },
  ])

  // The page disappears with this click, so the click must not wait for anything to follow in it.
  await app.page.getByRole('button', { name: '关闭窗口' }).click({ noWaitAfter: true })
  await app.ended()
  await app.launch()
  await app.page.locator('.welcome-recent-list button').click()
  await canvasShown(app)
  // The prompt is read from the editor of the selected node, so the node is clicked first.
  await clickNode(app, next)
  expect(await promptOf(app).innerText()).toBe('同一片海，黄昏')
  await app.screenshot('next-day')
  expect(readSavedCanvas(folder)).toMatchObject({
    nodes: [{ id: own.id }, { id: next.id, data: { generatedAsset: { path: generatedAsset!.path } } }],
    edges: [{ source: own.id, target: next.id }],
  })
  expect(existsSync(generatedAsset!.path)).toBe(true)
  expect(app.pageErrors).toEqual([])
})

it('neither leaves nor closes over a canvas that cannot be saved, and saves it once the folder is back', async () => {
  const app = await startApplication()
  const { page } = app
  // Takes the first of several buttons with the same name; without a choice such a click would
  // throw.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click()
  await signIn(app)
  const folder = await addProject(app, '雨夜的车站：一部关于等待与告别的十二分钟动画短片（第三次修改稿，导演剪辑版）')
  await page.setViewportSize({ width: 1280, height: 720 })
  await press('画布资源')
  const script = userFile(app, '剧本.txt', '第一场')
  await nodeAddedBy(folder, async () => dropFiles(app, [script], await canvasPoint(app, 0.1, 0.3)))
  await untilSaved(app)

  // The folder is moved aside and an empty one takes its place, so the path exists but the canvas
  // file does not.
  renameSync(folder, `${folder}-away`)
  mkdirSync(folder)
  await press('添加节点')
  await page.getByRole('menuitem', { name: '图片' }).click()
  await page.getByRole('button', { name: '重试保存' }).waitFor()
  // Both ways out are tried, the home button and the window's close button. Each has to leave the
  // user on the unsaved canvas.
  await press('回到首页')
  await page.getByText('当前画布还没有保存，已留在原画布。请重试保存。').waitFor()
  await app.screenshot('save-failed')
  await press('关闭窗口')
  await page.getByRole('dialog', { name: '保存没有完成' }).waitFor()
  await press('留在应用')

  rmdirSync(folder)
  renameSync(`${folder}-away`, folder)
  await page.keyboard.press('Control+s')
  await untilSaved(app)
  // The second node was added while saving was impossible, and it has to be in the file now.
  expect(readSavedCanvas(folder).nodes).toMatchObject([{ data: { text: '第一场' } }, { data: { kind: 'image' } }])

  // Other programs are at the files of a shown canvas: one touches it, one moves its folder, one writes into it.
  const canvasFile = (root: string) =>
    path.join(
      root,
      readdirSync(root).find((name) => name.endsWith('.kelpflow.json'))!,
    )
  const addNode = async () => {
    await press('添加节点')
    await page.getByRole('menuitem', { name: '图片' }).click()
  }
  // Changes the file's times and not its content. Saving must go on in the same file, which then
  // holds three nodes.
  utimesSync(canvasFile(folder), 1, 1)
  await addNode()
  await untilCanvas(folder, ({ nodes }) => nodes.length === 3)
  await untilSaved(app)
  const renamed = `${folder}-renamed`
  renameSync(folder, renamed)
  // The next edit must be saved under the new folder name, as the fourth node.
  await addNode()
  await untilCanvas(renamed, ({ nodes }) => nodes.length === 4)
  await page.locator('.titlebar-title', { hasText: '-renamed' }).waitFor()
  // This time the content differs from what the application last wrote, so the next save may not
  // replace it.
  writeFileSync(canvasFile(renamed), readFileSync(canvasFile(renamed), 'utf8').replaceAll('第一场', '别人写的'))
  await addNode()
  await page.getByText('已被其他程序改动或移走').waitFor()
  await app.screenshot('save-beside')
  // The fifth node goes into a second canvas beside the first. That one keeps the text 第一场, while
  // the original file keeps the other program's text.
  const own = await untilCanvas(renamed, ({ nodes }) => nodes.length === 5, '画布 1（我的改动）')
  const foreign = readSavedCanvas(renamed, '画布 1')
  expect([own, foreign].map(({ nodes }) => nodes[0]!.data)).toMatchObject([{ text: '第一场' }, { text: '别人写的' }])
  expect(app.pageErrors).toEqual([])
})

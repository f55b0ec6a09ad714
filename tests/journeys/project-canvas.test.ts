/*
 * Fills a project canvas with five dropped files and follows them through editing, saving and
 * loading. The shared setup makes the pictures, the clip and the texts, and hands back a lookup
 * that finds a node by file name in the canvas as last saved. One test arranges, links and groups
 * nodes, then compares the canvas before a quit with the one saved after the next launch. The
 * other takes pictures through renaming, preview, download, tagging, removal and return from the
 * resource panel. Many steps wait for the saved canvas before the next input, because later clicks
 * depend on it.
 */
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { drawStill, writePicture } from '#service/media/picture.ts'
import { writeVideo } from '#service/media/video.ts'
import { normalizeDraftNode } from '#shared/canvas/draft/draft-nodes.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { startApplication, type Application } from '../support/application.ts'
import {
  canvasPoint,
  centreOf,
  clickNode,
  createNode,
  dragLink,
  dropFiles,
  nodeAddedBy,
  placeOfNode,
  readSavedCanvas,
  untilCanvas,
  userFile,
} from '../support/canvas.ts'
import { until } from '../support/until.ts'
import { addProject, canvasShown, signIn, untilSaved } from '../support/user.ts'

/**
 * The prompt is also the seed, so pictures of different names differ. The preview test reads this
 * size back as 1280 × 720.
 */
const motif = (prompt: string) => ({ width: 1280, height: 720, prompt, seed: prompt })

/**
 * Searches only the toolbar of the node, so a button of the same name elsewhere on the page
 * doesn't count.
 */
const tool = ({ page }: Application, name: string | RegExp) =>
  page.locator('.canvas-v3-node-toolbar').getByRole('button', { name })
const choose = ({ page }: Application, name: string) => page.getByRole('menuitem', { name }).click()
const showAll = ({ page }: Application) => page.getByRole('button', { name: '显示全部' }).click()

/** Without what an opening works out anew. */
function contentOf(node: CanvasDraftNode) {
  const { id, position, style, data } = normalizeDraftNode(node)!
  // Set to undefined rather than removed: toEqual takes an undefined property for a missing one,
  // so nodes with and without these fields compare as equal.
  return { id, position, style, data: { ...data, objectUrl: undefined, sourceMissing: undefined } }
}

async function chooseOnNode(app: Application, node: CanvasDraftNode, entry: string): Promise<void> {
  await clickNode(app, node, 'right')
  await choose(app, entry)
}

async function projectWithMaterials() {
  const app = await startApplication({ motion: true })
  await signIn(app)
  const folder = await addProject(app)
  const clip = writeVideo({ still: await drawStill(motif('夜航')), seconds: 1, withSound: false, seed: 'clip' })
  const files = [
    userFile(app, '海边.png', await writePicture(motif('海边'), 'png')),
    userFile(app, '山谷.png', await writePicture(motif('山谷'), 'png')),
    userFile(app, '夜航.mp4', clip),
    userFile(app, '剧本.txt', '第一场 海边\n清晨，潮水退去。'),
    userFile(app, '人物.md', '# 人物\n守灯塔的老人'),
  ]
  await dropFiles(app, files, await canvasPoint(app, 0.08, 0.16))
  // All five nodes must be in the saved canvas before `named` can find them.
  await untilCanvas(folder, ({ nodes }) => nodes.length === files.length)
  // Reads the file on each call, and what it returns is a snapshot. After nodes have moved, it has
  // to be called again to get the present position. Some kinds of node have no fileName, hence the
  // test with `in`.
  const named = (name: string) =>
    readSavedCanvas(folder).nodes.find(({ data }) => 'fileName' in data && data.fileName === name)!
  return { app, page: app.page, folder, named }
}

it('keeps a canvas as it was arranged, linked and grouped, with a verified backup', async () => {
  const { app, page, folder, named } = await projectWithMaterials()

  const blank = await createNode(app, folder, '图片')
  await tool(app, '视频').click()
  // The switch of kind must keep the id, since the same node is looked up by it here and in
  // `video`.
  await untilCanvas(folder, ({ nodes }) => nodes.find(({ id }) => id === blank.id)?.data.kind === 'video')
  await app.screenshot('project-canvas-kind-switch')
  const video = () => readSavedCanvas(folder).nodes.find(({ id }) => id === blank.id)!
  await page.keyboard.press('Escape')
  await showAll(app)
  await dragLink(app, named('海边.png'), video())
  // Keeps the canvas as it was before the arrangement; its positions are what the wait further
  // down compares with.
  const linked = await untilCanvas(folder, ({ edges }) => edges.length === 1)

  // The point has to be free of nodes, because a right click on a node opens the menu of that node
  // instead.
  const corner = await canvasPoint(app, 0.9, 0.04)
  await page.mouse.click(corner.x, corner.y)
  await page.mouse.click(corner.x, corner.y, { button: 'right' })
  await choose(app, '整理画布')
  // Text makes the positions comparable by value; two arrays read from disk would never be the
  // same object.
  const places = (nodes: readonly CanvasDraftNode[]) => JSON.stringify(nodes.map(({ position }) => position))
  await untilCanvas(folder, ({ nodes }) => places(nodes) !== places(linked.nodes))

  // The arrangement has moved the nodes, so both are looked up anew.
  await clickNode(app, named('海边.png'))
  // With Shift held, the second click adds to the selection. The key is let go before the toolbar
  // is used.
  await page.keyboard.down('Shift')
  await clickNode(app, named('山谷.png'))
  await page.keyboard.up('Shift')
  await tool(app, '批量复制').waitFor()
  await app.screenshot('project-canvas-selection')
  await tool(app, '编组').click()
  await tool(app, /^编组颜色/).click()
  await app.screenshot('project-canvas-group')
  await page.getByRole('menuitemradio', { name: '青色' }).click()
  await tool(app, '折叠编组').click()
  await untilCanvas(folder, ({ groups }) => groups[0]?.collapsed)
  await page.keyboard.press('Control+z')
  // Compared strictly with false: had the undo taken away the group as well, the value would be
  // undefined and the wait would go on. Only the folding may be undone.
  await untilCanvas(folder, ({ groups }) => groups[0]?.collapsed === false)
  await page.keyboard.press('Control+y')
  await untilCanvas(folder, ({ groups }) => groups[0]?.collapsed)
  await untilSaved(app)
  await app.screenshot('project-canvas-before')
  expect(app.pageErrors).toEqual([])

  await app.quit()
  const { nodes, edges, groups } = readSavedCanvas(folder)
  // The length inside the pattern checks that exactly two nodes are in the group without naming
  // their ids.
  expect(groups).toMatchObject([{ surfaceColorId: 'cyan', nodeIds: { length: 2 } }])
  const canvasFile = readdirSync(folder).find((name) => name.endsWith('.kelpflow.json'))!
  const backups = path.join(folder, '.tessary', 'backups', 'workflows')
  // The digest is worked out from the backup as it lies on disk. Finding it in the record beside
  // the backup shows that the record speaks of these very bytes.
  const digest = createHash('sha256')
    .update(readFileSync(path.join(backups, `${canvasFile}.bak`)))
    .digest('hex')
  expect(readFileSync(path.join(backups, `${canvasFile}.bak.verified.json`), 'utf8')).toContain(digest)

  await app.launch()
  // Taken from `app`, since the `page` from the setup belonged to the process that has quit.
  await app.page.locator('.workflow-item').first().click()
  await canvasShown(app)

  // The menu acts on the node under the pointer, not on what was selected before. Its save shows what was loaded.
  const [kept, removed] = [named('剧本.txt'), named('人物.md')]
  await clickNode(app, kept)
  await app.screenshot('project-canvas-after')
  await chooseOnNode(app, removed, '删除')
  const after = await untilCanvas(folder, (canvas) => canvas.nodes.length < nodes.length)
  // The order of the nodes counts too. The removed node had no link and was in no group, so edges
  // and groups must come through unchanged.
  expect(after.nodes.map(contentOf)).toEqual(nodes.filter(({ id }) => id !== removed.id).map(contentOf))
  expect(after).toMatchObject({ edges, groups })
  expect(app.pageErrors).toEqual([])
})

it('renames, previews and downloads a picture, and gets it back from the resource panel', async () => {
  const { app, page, folder, named } = await projectWithMaterials()
  const picture = named('海边.png')

  await clickNode(app, picture, 'right')
  await app.screenshot('project-canvas-node-menu')
  await choose(app, '重命名')
  await page.getByLabel('节点名称').fill('开场')
  await app.screenshot('project-canvas-rename')
  await page.keyboard.press('Enter')
  await untilCanvas(folder, ({ nodes }) =>
    nodes.some(({ data }) => 'displayName' in data && data.displayName === '开场'),
  )

  await tool(app, '全屏预览').click()
  await page.getByRole('dialog', { name: '全屏预览' }).getByText('1280 × 720').waitFor()
  await app.screenshot('project-canvas-preview')
  await page.keyboard.press('Escape')

  const copy = path.join(app.folder('下载'), '开场.png')
  // The answer must be ready before the press that opens the dialog for saving.
  app.answerDialog({ path: copy })
  await tool(app, '下载').click()
  await until('the copy', () => existsSync(copy))

  await chooseOnNode(app, picture, '在资源中查看')
  const panel = page.locator('.artifact-panel')
  await panel.locator('[aria-current]', { hasText: '开场' }).waitFor()
  await showAll(app)
  // Worked out after the view was changed to show everything; a point on the screen from before
  // would miss the node.
  const { x, y } = centreOf(await placeOfNode(app, named('山谷.png')))
  await page.mouse.click(x, y)
  await panel.locator('[aria-current]', { hasText: '山谷' }).waitFor()
  await panel.getByRole('button', { name: '编辑资源信息' }).click()
  const marks = page.getByRole('dialog', { name: '资源信息' })
  await marks.getByLabel('分类').selectOption('scene')
  await marks.getByLabel('标签').fill('远景，清晨')
  await app.screenshot('project-canvas-resource-marks')
  await marks.getByRole('button', { name: '保存' }).click()
  await panel.getByText('远景').waitFor()
  await app.screenshot('project-canvas-resources')
  expect(readFileSync(path.join(folder, '.tessary', 'resources', 'library.json'), 'utf8')).toContain('远景')
  // The dialog and the panel had the keyboard last. A click on the same node brings it back to the
  // canvas, so that Delete removes the node.
  await page.mouse.click(x, y)

  await page.keyboard.press('Delete')
  await panel.getByLabel('资源状态').selectOption('removed')
  await panel.getByLabel('搜索资源').fill('远景')
  // The click demands a single match, so the state and the tag together must leave just one card.
  await panel.locator('.artifact-card').click()
  const restored = await nodeAddedBy(folder, () => panel.getByRole('button', { name: '放到画布' }).click())
  // The card was found by its tag, and the path shows that it leads back to the same picture.
  expect(restored.data).toMatchObject({ kind: 'image', filePath: expect.stringContaining('山谷') })
  expect(app.pageErrors).toEqual([])
})

/*
 * Builds a canvas with every persisted kind of node, exports it as one package and imports that
 * into a second application under another account. The first application's home is deleted in
 * between, so the second has only the package to live on. The nodes and the contents of their
 * files must arrive unchanged, while chat, task ids and account traces must not be in the package.
 * At the end the receiver opens the layers of an edited picture and generates from a received one.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { FrameLocator } from 'playwright-core'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { sha256 } from '#primitives'
import { PERSISTED_NODE_KINDS } from '#shared/canvas/constants.ts'
import { isAbsolutePath } from '#shared/canvas/draft/media-paths.ts'
import type { CanvasDraftNode, DraftNodeOf } from '#shared/canvas/types.ts'
import { pause } from '#shared/kit/waiting.ts'
import { type Application, startApplication } from '../support/application.ts'
import {
  canvasPoint,
  clickNode,
  createNode,
  drag,
  dropFiles,
  nodeAddedBy,
  placeOfNode,
  readSavedCanvas,
  untilCanvas,
  userFile,
} from '../support/canvas.ts'
import { controlOf, generate, untilNode } from '../support/generation.ts'
import { FIRST_PATH, SPOKEN_TEXT, studioOf, V2_PATH } from '../support/studio.ts'
import { until } from '../support/until.ts'
import { addProject, canvasShown, personalParent, register, untilSaved } from '../support/user.ts'

const QUESTION = '给剧本添上天气'
const ANSWER = '天气已经写进剧本。'
const WRITTEN = '，起风了'

const start = () =>
  startApplication({ serviceOptions: ['--task-ms', '0'], assistant: true, screen: { width: 1500, height: 920 } })
const assistantOf = ({ page }: Application) => page.getByRole('complementary', { name: '助手' })
const isPicture = ({ data }: CanvasDraftNode) => 'kind' in data && data.kind === 'image'

/** The files that a node names, by what they hold: earlier versions, thumbnails and editing files too. */
function filesOf({ data }: CanvasDraftNode): string[] {
  const found: string[] = []
  // `JSON.stringify` serves only to walk through the data: the callback sees each value at any
  // depth, and the resulting text is dropped. It has to return the value, or nested parts would
  // not be visited. Contents are noted as hashes because the paths differ between the two
  // applications; a file that is missing makes the read throw.
  JSON.stringify(data, (key, value: unknown) => {
    if (typeof value === 'string' && isAbsolutePath(value)) found.push(`${key} ${sha256(readFileSync(value))}`)
    return value
  })
  return found
}

/** An empty node is of one colour. */
async function showsPicture(app: Application, node: CanvasDraftNode): Promise<boolean> {
  const { x, y, width, height } = await placeOfNode(app, node)
  // Only the middle is photographed, away from borders and labels: a node of 200 by 100 gives a
  // clip of 100 by 50, starting 50 and 25 further in.
  const clip = { x: x + width / 4, y: y + height / 4, width: width / 2, height: height / 2 }
  const { channels } = await sharp(await app.page.screenshot({ clip })).stats()
  // A plain colour has a deviation of 0 in each channel; 10 leaves room for small differences.
  return channels.some(({ stdev }) => stdev > 10)
}

async function openImageEditor({ page }: Application): Promise<FrameLocator> {
  await page.getByRole('button', { name: '图片编辑', exact: true }).click()
  const editor = page.frameLocator('iframe[title="图片编辑"]')
  // The frame exists before its content does; the first layer in the tree shows that the picture
  // is loaded.
  await editor.getByRole('treeitem').first().waitFor()
  return editor
}

/** Puts paint on the selected picture, as a layer of its own. */
async function paintOver(app: Application, folder: string): Promise<DraftNodeOf<'material'>> {
  const editor = await openImageEditor(app)
  for (const name of ['新建图层', '画笔（B）']) await editor.getByRole('button', { name, exact: true }).click()
  const { x, y, width, height } = (await editor.locator('.editor-stage').boundingBox())!
  // The stroke stays inside the stage, from 30% to 60% of the width at half the height.
  await drag(app, { x: x + width * 0.3, y: y + height / 2 }, { x: x + width * 0.6, y: y + height / 2 })
  const save = editor.getByRole('button', { name: '保存到画布', exact: true })
  return (await nodeAddedBy(folder, () => save.click())) as DraftNodeOf<'material'>
}

/** The assistant writes into a text while the user looks around. */
async function writeWhilePanning(app: Application, query: string): Promise<void> {
  // The reference is not known when the script is written, so this points to the first node in the
  // result of the search.
  const nodeRef = { $result: 'canvas_find_nodes', path: 'nodes.0.nodeRef' }
  await controlOf(app).script([
    { calls: [{ name: 'canvas_find_nodes', arguments: { query } }] },
    ...[1, 2].map(() => ({ calls: [{ name: 'canvas_append_text', arguments: { nodeRef, text: WRITTEN } }] })),
    { answer: ANSWER },
  ])
  const panel = assistantOf(app)
  await panel.locator('textarea').fill(QUESTION)
  await panel.locator('textarea').press('Enter')
  const { x, y } = await canvasPoint(app, 0.5, 0.9)
  await app.page.mouse.move(x, y)
  const stop = panel.getByRole('button', { name: '停止任务', exact: true })
  // The loop below ends when this button has gone, so it must have appeared first; otherwise the
  // loop could end before the task begins.
  await stop.waitFor()
  for (let turn = 0; (await stop.count()) > 0; turn += 1) {
    // The wheel turns by 40 one way and then the other, so the view keeps moving but stays where
    // it was on the whole.
    await app.page.mouse.wheel(0, turn % 2 === 0 ? 40 : -40)
    await pause(200)
  }
  await panel.getByText(ANSWER).waitFor()
}

async function exportShownCanvas(app: Application, target: string): Promise<void> {
  await app.page.locator('.workflow-item[aria-current]').click({ button: 'right' })
  await app.page.getByRole('menuitem', { name: '导出' }).click()
  await app.screenshot('package-export')
  app.answerDialog({ paths: [target] })
  await app.page.getByRole('button', { name: '选择保存位置' }).click()
  await app.page.getByText(`已导出“${path.basename(target)}”。`).waitFor()
}

it('a canvas of all that can be made on it is handed to somebody who goes on with it', async () => {
  const app = await start()
  await register(app)
  const folder = await addProject(app)
  // Two ways to generate on the same canvas: both studios write into one folder, so the package
  // has to cope with the traces of either.
  const [studio, newStudio] = [studioOf(app, folder, FIRST_PATH), studioOf(app, folder, V2_PATH)]
  const lake = await studio.compose(FIRST_PATH.picture, '雪山下的湖')
  await studio.buy(lake, FIRST_PATH.picture)
  expect(await generate(app, '雪山下的湖，起雾')).toBe('succeeded')
  // The second generation on the same node leaves two versions, so the package must carry an
  // earlier picture as well as the current one.
  const first = await untilNode(folder, lake, ({ artifactVersions }) => artifactVersions?.length === 2)
  const second = await newStudio.make(V2_PATH.picture, '同一片湖，黄昏', first)
  await studio.make(FIRST_PATH.videoFromFrame, '镜头缓缓推近湖面', second)
  await nodeAddedBy(folder, async () => {
    await app.page.getByRole('button', { name: '抽帧' }).click()
    await app.page.getByRole('menuitem', { name: '提取尾帧', exact: true }).click()
  })
  const speech = await newStudio.make(V2_PATH.speech, SPOKEN_TEXT)
  await studio.make(FIRST_PATH.transcript(0), '', speech)
  const { nodes } = await untilCanvas(folder, (canvas) =>
    canvas.nodes.some(({ data }) => data.kind === 'text' && data.text !== ''),
  )
  const transcript = nodes.find((node): node is DraftNodeOf<'text'> => node.data.kind === 'text')!
  await createNode(app, folder, '表格')
  const script = userFile(app, '剧本.md', '第一场：湖边')
  await nodeAddedBy(folder, async () => dropFiles(app, [script], await canvasPoint(app, 0.1, 0.9)))
  // The nodes made so far may lie outside the view, and the next step has to click one of them.
  await app.page.getByRole('button', { name: '显示全部' }).click()
  await clickNode(app, lake)
  const edited = await paintOver(app, folder)
  // The first six characters of the transcript are the search that should lead the assistant to
  // this node.
  await writeWhilePanning(app, transcript.data.text.slice(0, 6))
  const sent = await untilCanvas(folder, (canvas) =>
    canvas.nodes.some(({ data }) => data.kind === 'text' && data.text.endsWith(WRITTEN + WRITTEN)),
  )
  // Compared as sets, so several nodes of a kind do no harm. A kind added to the constant fails
  // here until the canvas above contains one.
  expect(new Set(sent.nodes.map(({ type }) => type))).toEqual(new Set(PERSISTED_NODE_KINDS))
  await untilSaved(app)

  const target = path.join(app.folder('导出'), '湖.kelpflow')
  await exportShownCanvas(app, target)
  // The chat is still there on the sender's side, so its absence from the package is not due to an
  // empty chat.
  await assistantOf(app).getByText(ANSWER).waitFor()
  const bytes = readFileSync(target)
  // The files have to be read now, since the home that holds them is deleted below.
  const contents = sent.nodes.map(filesOf)
  // The backslashes are optional so that ids inside nested JSON text are found too:
  // `"parentTaskId":"abc"` and `\"taskId\":\"abc\"` both give abc.
  const own = JSON.stringify(sent.nodes).matchAll(/(?:accountDigest|[tT]askId)\\*":\\*"([^"\\]+)/g)
  const secrets = [app.home, QUESTION, ANSWER, ...new Set([...own].map(([, secret]) => secret!))]
  // Three entries are fixed, so more than six means at least four different ids. An expression
  // that matches nothing cannot pass unnoticed.
  expect(secrets.length).toBeGreaterThan(6)
  expect(secrets.filter((secret) => bytes.includes(secret))).toEqual([])
  await app.quit()
  // An imported node that still pointed to the sender's files would now fail instead of finding
  // them by chance.
  rmSync(app.home, { recursive: true })

  const other = await start()
  await register(other, 'another')
  const received = path.join(other.folder('收到'), 'a.kelpflow')
  writeFileSync(received, bytes)
  await other.page.getByRole('button', { name: /导入/ }).click()
  // Both answers are given before the import button is clicked: the file to open, then the button
  // to press.
  other.answerDialog({ paths: [received] })
  other.answerDialog({ button: 0 })
  await other.page.getByRole('button', { name: '导入画布' }).click()
  await canvasShown(other)
  const [name] = readdirSync(personalParent(other)).filter((each) => !each.startsWith('.'))
  const root = path.join(personalParent(other), name!)
  const got = readSavedCanvas(root)
  // Ids, types, positions and their order must agree, which also lets the sender's node objects be
  // used to find nodes here.
  expect(got.nodes.map(({ id, type, position }) => ({ id, type, position }))).toEqual(
    sent.nodes.map(({ id, type, position }) => ({ id, type, position })),
  )
  // The same keys with the same hashes, node by node: earlier versions and editing files have come
  // along too.
  expect(got.nodes.map(filesOf)).toEqual(contents)
  expect(await assistantOf(other).locator('.chat-turn').count()).toBe(0)
  await assistantOf(other).getByText(ANSWER).waitFor({ state: 'detached' })

  await other.page.getByRole('button', { name: '显示全部' }).click()
  for (const node of got.nodes.filter(isPicture)) {
    // Polled, because a picture may appear some time after its node.
    await until(`the picture of ${node.id}`, () => showsPicture(other, node))
  }
  await other.screenshot('package-imported')
  await clickNode(other, edited)
  const editor = await openImageEditor(other)
  // The painted layer is still separate from the picture, so the edit can go on and was not
  // flattened.
  await expect.poll(() => editor.getByRole('treeitem').allInnerTexts()).toEqual(['图层 1', '图片'])
  await other.screenshot('package-layers')
  await other.page.getByRole('button', { name: '返回画布' }).click()
  await other.page.locator('iframe[title="图片编辑"]').waitFor({ state: 'detached' })

  const otherStudio = studioOf(other, root, FIRST_PATH)
  await otherStudio.make(FIRST_PATH.picture, '夜里的湖', first)
  // The received picture is given as the reference, and exactly one image must reach the service
  // of this second application.
  expect(await otherStudio.referencesSent()).toEqual([expect.stringMatching(/^image/)])
})

import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { type Application, startApplication } from '../support/application.ts'
import { createNode, placeOfNode, readSavedCanvas, untilCanvas } from '../support/canvas.ts'
import { FIRST_PATH, SPOKEN_TEXT, studioOf, V2_PATH } from '../support/studio.ts'
import { until } from '../support/until.ts'
import { addProject, canvasShown, personalParent, register, untilSaved } from '../support/user.ts'

const start = () => startApplication({ serviceOptions: ['--task-ms', '0'] })
const filesOf = (nodes: readonly CanvasDraftNode[]) =>
  nodes.flatMap(({ data }) => ('generatedAsset' in data && data.generatedAsset ? [data.generatedAsset] : []))

/** An empty node is of one colour. */
async function showsPicture(app: Application, node: CanvasDraftNode): Promise<boolean> {
  const { x, y, width, height } = await placeOfNode(app, node)
  const clip = { x: x + width / 4, y: y + height / 4, width: width / 2, height: height / 2 }
  const { channels } = await sharp(await app.page.screenshot({ clip })).stats()
  return channels.some(({ stdev }) => stdev > 10)
}

async function exportShownCanvas(app: Application, target: string): Promise<void> {
  await app.page.locator('.workflow-item[aria-current]').click({ button: 'right' })
  await app.page.getByRole('menuitem', { name: '导出' }).click()
  await app.screenshot('package-export')
  app.answerDialog({ paths: [target] })
  await app.page.getByRole('button', { name: '选择保存位置' }).click()
  await app.page.getByText(`已导出“${path.basename(target)}”。`).waitFor()
}

it('a canvas of generated pictures, video and speech is handed to somebody who goes on with it', async () => {
  const app = await start()
  await register(app)
  const folder = await addProject(app)
  const [studio, newStudio] = [studioOf(app, folder, FIRST_PATH), studioOf(app, folder, V2_PATH)]
  const first = await studio.make(FIRST_PATH.picture, '雪山下的湖')
  const second = await newStudio.make(V2_PATH.picture, '同一片湖，黄昏', first)
  await studio.make(FIRST_PATH.videoFromFrame, '镜头缓缓推近湖面', second)
  const speech = await newStudio.make(V2_PATH.speech, SPOKEN_TEXT)
  await studio.make(FIRST_PATH.transcript(0), '', speech)
  await untilCanvas(folder, ({ nodes }) => nodes.some(({ data }) => data.kind === 'text' && data.text !== ''))
  await createNode(app, folder, '表格')
  await untilSaved(app)
  const sent = readSavedCanvas(folder)
  const target = path.join(app.folder('导出'), '湖.kelpflow')
  await exportShownCanvas(app, target)
  const bytes = readFileSync(target)
  const contents = filesOf(sent.nodes).map((asset) => readFileSync(asset.path))
  const secrets = [
    app.home,
    ...filesOf(sent.nodes).map(({ asyncTaskId, parentTaskId }) => asyncTaskId ?? parentTaskId!),
  ]
  expect(secrets.filter((secret) => bytes.includes(secret))).toEqual([])
  await app.quit()
  rmSync(app.home, { recursive: true })

  const other = await start()
  await register(other, 'another')
  const received = path.join(other.folder('收到'), 'a.kelpflow')
  writeFileSync(received, bytes)
  await other.page.getByRole('button', { name: /导入/ }).click()
  other.answerDialog({ paths: [received] })
  other.answerDialog({ button: 0 })
  await other.page.getByRole('button', { name: '导入画布' }).click()
  await canvasShown(other)
  const [name] = readdirSync(personalParent(other)).filter((each) => !each.startsWith('.'))
  const root = path.join(personalParent(other), name!)
  const { nodes } = readSavedCanvas(root)
  expect(nodes.map(({ id, type, position }) => ({ id, type, position }))).toEqual(
    sent.nodes.map(({ id, type, position }) => ({ id, type, position })),
  )
  expect(filesOf(nodes).map((asset) => readFileSync(asset.path))).toEqual(contents)

  await other.page.getByRole('button', { name: '显示全部' }).click()
  for (const node of nodes.filter(({ type }) => type === NODE_TYPES.image)) {
    await until(`the picture of ${node.id}`, () => showsPicture(other, node))
  }
  await other.screenshot('package-imported')

  const otherStudio = studioOf(other, root, FIRST_PATH)
  await otherStudio.make(FIRST_PATH.picture, '夜里的湖', first)
  expect(await otherStudio.referencesSent()).toEqual([expect.stringMatching(/^image/)])
})

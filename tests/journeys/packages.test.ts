import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { type Application, startApplication } from '../support/application.ts'
import { createNode, readSavedCanvas, untilCanvas } from '../support/canvas.ts'
import { FIRST_PATH, SPOKEN_TEXT, studioOf } from '../support/studio.ts'
import { addProject, canvasShown, personalParent, register, untilSaved } from '../support/user.ts'

const start = () => startApplication({ serviceOptions: ['--task-ms', '0'] })
const filesOf = (nodes: readonly CanvasDraftNode[]) =>
  nodes.flatMap(({ data }) => ('generatedAsset' in data && data.generatedAsset ? [data.generatedAsset] : []))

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
  const { make } = studioOf(app, folder, FIRST_PATH)
  const first = await make(FIRST_PATH.picture, '雪山下的湖')
  const second = await make(FIRST_PATH.picture, '同一片湖，黄昏', first)
  await make(FIRST_PATH.videoFromFrame, '镜头缓缓推近湖面', second)
  const speech = await make(FIRST_PATH.speech, SPOKEN_TEXT)
  await make(FIRST_PATH.transcript(0), '', speech)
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

  const studio = studioOf(other, root, FIRST_PATH)
  await studio.make(FIRST_PATH.picture, '夜里的湖', first)
  expect(await studio.referencesSent()).toEqual([expect.stringMatching(/^image/)])
  await other.page.getByRole('button', { name: '显示全部' }).click()
  await other.screenshot('package-imported')
})

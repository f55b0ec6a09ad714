import { existsSync } from 'node:fs'
import { expect, it } from 'vitest'
import type { CanvasDraftNode, GenerationNodeData } from '../../src/shared/canvas/types.ts'
import { type Application, startApplication } from '../support/application.ts'
import { clickNode, createNode, readSavedCanvas, untilCanvas } from '../support/canvas.ts'
import {
  addReferences,
  chooseModel,
  controlOf,
  editorOf,
  promptOf,
  runButtonOf,
  shownBalance,
  startRun,
  untilNode,
  untilPriced,
  writePrompt,
} from '../support/generation.ts'
import { addProject, createPersonalCanvas, openCanvas, register, signIn } from '../support/user.ts'

const QUOTE = { method: 'POST', path: '/runtime/quote' }
const RUN = { method: 'POST', path: '/runtime/run' }

/** Sees the price, presses once, and checks that exactly this price was paid. */
async function buy(app: Application, folder: string, node: CanvasDraftNode, price: number) {
  const before = await shownBalance(app)
  await expect.poll(() => untilPriced(app).then(Number), { timeout: 30_000 }).toBe(price)
  await runButtonOf(app).click()
  const data = await untilNode(folder, node, ({ runStatus }) => runStatus === 'done' || runStatus === 'error')
  expect(data).toMatchObject({ runStatus: 'done' })
  await expect.poll(() => shownBalance(app), { timeout: 30_000 }).toBeCloseTo(before - price, 6)
  return data
}

async function lastRunSent(app: Application): Promise<unknown> {
  return (await controlOf(app).requests(RUN)).at(-1)?.body
}

const nameOf = ({ displayName }: GenerationNodeData) => displayName!

async function makePicture(app: Application, folder: string, prompt: string, reference?: GenerationNodeData) {
  const node = await createNode(app, folder, '图片')
  await writePrompt(app, prompt)
  if (reference) await addReferences(app, nameOf(reference))
  return buy(app, folder, node, 2)
}

async function makeVideoFrom(app: Application, folder: string, ...frames: GenerationNodeData[]) {
  const node = await createNode(app, folder, '视频')
  await writePrompt(app, '镜头缓缓推近湖面')
  await addReferences(app, ...frames.map(nameOf))
  const mode = frames.length === 2 ? /^首尾帧/ : /^图片参考/
  await editorOf(app).getByRole('button', { name: mode }).click()
  return buy(app, folder, node, 12)
}

async function makeSpeech(app: Application, folder: string) {
  const node = await createNode(app, folder, '音频')
  await chooseModel(app, '清音 · 配音')
  await writePrompt(app, '清晨的湖面像一面镜子，'.repeat(5))
  return buy(app, folder, node, 0.22)
}

async function transcribe(app: Application, folder: string, speech: GenerationNodeData) {
  const node = await createNode(app, folder, '音频')
  await chooseModel(app, '清音 · 转写')
  await addReferences(app, nameOf(speech))
  await buy(app, folder, node, 0.5)
  await untilCanvas(folder, ({ nodes }) => nodes.some(({ data }) => data.kind === 'text' && data.text !== ''))
}

it('takes a newcomer from a prompt to pictures, a video, speech and its transcript, and keeps them all', async () => {
  const app = await startApplication()
  await register(app)
  const folder = await addProject(app)

  const first = await makePicture(app, folder, '雪山下的湖')
  await app.screenshot('generation-picture')
  const second = await makePicture(app, folder, '同一片湖，黄昏', first)
  expect(await lastRunSent(app)).toMatchObject({ referenceAssets: [{ type: 'image' }] })
  await app.screenshot('generation-reference')
  const video = await makeVideoFrom(app, folder, first, second)
  expect(await lastRunSent(app)).toMatchObject({
    input: { videoInputMode: 'first_last_frame' },
    referenceAssets: [{}, {}],
  })
  await app.screenshot('generation-video')
  const speech = await makeSpeech(app, folder)
  await transcribe(app, folder, speech)
  await app.screenshot('generation-transcript')

  const { nodes } = readSavedCanvas(folder)
  await app.quit()
  await app.launch()
  await openCanvas(app, '画布 1')
  await app.page.getByRole('button', { name: '显示全部' }).click()
  await clickNode(app, nodes[0]!)
  expect(await promptOf(app).innerText()).toBe('雪山下的湖')
  await app.screenshot('generation-reopened')
  const results = [first, second, video, speech].map(({ generatedAsset }) => ({ path: generatedAsset!.path }))
  expect(readSavedCanvas(folder).nodes.map(({ data }) => data)).toMatchObject([
    ...results.map((generatedAsset) => ({ generatedAsset })),
    { runStatus: 'done' },
    { kind: 'text' },
  ])
  expect(results.filter(({ path }) => !existsSync(path))).toEqual([])
  expect(await controlOf(app).requests(RUN)).toHaveLength(5)
  expect(app.pageErrors).toEqual([])
})

it('generates on a personal canvas, cancels by a second press and by leaving', async () => {
  const app = await startApplication()
  const service = controlOf(app)
  await signIn(app)
  const folder = await createPersonalCanvas(app)
  await makeVideoFrom(app, folder, await makePicture(app, folder, '雪山下的湖'))
  await transcribe(app, folder, await makeSpeech(app, folder))

  const node = await createNode(app, folder, '图片')
  await writePrompt(app, '雨夜的车站')
  await untilPriced(app)
  await service.clearRequests()
  await service.addFault({ ...QUOTE, kind: 'hold' })
  await runButtonOf(app).click()
  await expect.poll(() => service.requests(QUOTE), { timeout: 30_000 }).toHaveLength(1)
  await runButtonOf(app).click()
  await service.release()
  await untilNode(folder, node, ({ runStatus }) => runStatus !== 'queued')
  await untilPriced(app)
  expect(await service.requests(RUN)).toEqual([])

  const balance = await shownBalance(app)
  await service.addFault({ ...RUN, kind: 'hold-task' })
  await startRun(app)
  const { runAsyncTaskId } = await untilNode(folder, node, (data) => data.runAsyncTaskId)
  const title = await app.page.locator('.workflow-item[aria-current]').getAttribute('title')
  await createPersonalCanvas(app)
  const cancel = { method: 'POST', path: `/runtime/tasks/${runAsyncTaskId}/cancel` }
  await expect.poll(() => service.requests(cancel), { timeout: 30_000 }).toMatchObject([{ status: 200 }])

  await openCanvas(app, title!)
  await untilNode(folder, node, (data) => data.runStatus === 'error' && !data.runExecutionKey)
  await app.screenshot('generation-cancelled')
  expect(await shownBalance(app)).toBe(balance)
  expect(await service.requests(RUN)).toHaveLength(1)
  expect(app.pageErrors).toEqual([])
})

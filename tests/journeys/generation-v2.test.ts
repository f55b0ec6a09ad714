import sharp from 'sharp'
import { expect, it } from 'vitest'
import { readPendingEntries } from '../../src/main/generation-delivery/staging/pending-entries.ts'
import type { CanvasDraftNode } from '../../src/shared/canvas/types.ts'
import { RUN_ROOT } from '../../src/shared/generation/run-v2/replies.ts'
import type { RequestBody } from '../../src/shared/generation/run-v2/request-body.ts'
import { asRecord } from '../../src/shared/values.ts'
import { type Application, startApplication } from '../support/application.ts'
import { createNode, type NodeLabel, readSavedCanvas, untilCanvas, userFile } from '../support/canvas.ts'
import {
  addReferences,
  chooseModel,
  controlOf,
  editorOf,
  runButtonOf,
  shownBalance,
  startRun,
  untilNode,
  untilPriced,
  uploadReferences,
  writePrompt,
} from '../support/generation.ts'
import { until } from '../support/until.ts'
import { addProject, createPersonalCanvas, openCanvas, signIn } from '../support/user.ts'

const QUOTE = { method: 'POST', path: `${RUN_ROOT}/quote` }
const CREATE = { method: 'POST', path: RUN_ROOT }
const UPLOAD = { method: 'POST', path: '/runtime/assets/upload' }

/** A signed-in user in front of an empty canvas. */
async function studio(show: (app: Application) => Promise<string>) {
  const app = await startApplication()
  await signIn(app)
  const folder = await show(app)
  const service = controlOf(app)
  const dataOf = ({ id }: CanvasDraftNode) =>
    asRecord(readSavedCanvas(folder).nodes.find((node) => node.id === id)?.data)

  const balance = () => shownBalance(app)

  async function prepare(label: NodeLabel, model: RegExp, prompt?: string): Promise<CanvasDraftNode> {
    const node = await createNode(app, folder, label)
    await chooseModel(app, model)
    if (prompt) await writePrompt(app, prompt)
    return node
  }

  async function untilDelivered(node: CanvasDraftNode): Promise<void> {
    await untilNode(folder, node, ({ runStatus, runExecutionKey }) => runStatus === 'done' && !runExecutionKey)
    await until('its commit', () => readPendingEntries({ projectFolderPath: folder }).length === 0)
  }

  /** Runs the node at the price that its editor shows, and answers what the service was asked for. */
  async function run(node: CanvasDraftNode, price: number, fee: 'seen' | 'to confirm'): Promise<RequestBody> {
    const [before, creates] = [await balance(), (await service.requests(CREATE)).length]
    await expect.poll(() => untilPriced(app), { timeout: 20_000 }).toMatch(new RegExp(`(^|约\\s*)${price}$`))
    await runButtonOf(app).click()
    if (fee === 'to confirm') {
      await editorOf(app).locator('.canvas-v3-production-fee-confirmation').waitFor()
      await app.screenshot('generation-v2-confirmation')
      expect(await service.requests(CREATE)).toHaveLength(creates)
      await runButtonOf(app).click()
    }
    await untilDelivered(node)
    await expect.poll(balance, { timeout: 20_000 }).toBeCloseTo(before - price, 6)
    const sent = await service.requests(CREATE)
    expect(sent).toHaveLength(creates + 1)
    return sent.at(-1)!.body as RequestBody
  }

  return { app, folder, service, dataOf, balance, prepare, run, untilDelivered }
}

const rolesOf = ({ input }: RequestBody) => input.references.map(({ role }) => role)

it('makes a picture, a second one from references, and a video from the first to the second', async () => {
  const { app, service, dataOf, prepare, run } = await studio(addProject)
  const first = await prepare('图片', /云绘 · 通用/, '雪山下的湖')
  expect((await run(first, 3, 'seen')).input.prompt).toBe('雪山下的湖')

  const second = await prepare('图片', /云绘 · 通用/, '同一片湖，黄昏')
  const sketch = await sharp({ create: { width: 512, height: 512, channels: 3, background: '#c86' } })
    .jpeg()
    .toBuffer()
  await addReferences(app, '图片 1')
  await uploadReferences(app, [userFile(app, '草图.jpg', sketch)])
  expect(rolesOf(await run(second, 3, 'seen'))).toEqual(['image_reference', 'image_reference'])

  const video = await prepare('视频', /云影 · 通用/, '镜头缓缓推近')
  await addReferences(app, '图片 1', '图片 2')
  await editorOf(app)
    .getByRole('button', { name: /^首尾帧/ })
    .click()
  expect(rolesOf(await run(video, 13, 'to confirm'))).toEqual(['first_frame', 'last_frame'])
  expect(dataOf(video).generatedAsset).toMatchObject({ type: 'video', mimeType: 'video/mp4' })
  // Generated pictures are at the service already.
  expect(await service.requests(UPLOAD)).toHaveLength(1)
  await app.screenshot('generation-v2-video')
  expect(app.pageErrors).toEqual([])
}, 240_000)

it('makes a video from a first frame alone, after a second press has cancelled its preparation', async () => {
  const { app, service, dataOf, prepare, run } = await studio(createPersonalCanvas)
  await run(await prepare('图片', /云绘 · 通用/, '雪山下的湖'), 3, 'seen')
  const video = await prepare('视频', /云影 · 图生视频/, '镜头缓缓推近')
  await addReferences(app, '图片 1')
  await editorOf(app).getByRole('group', { name: '首帧素材槽' }).waitFor()

  await untilPriced(app)
  await service.clearRequests()
  await service.addFault({ ...QUOTE, kind: 'hold' })
  await runButtonOf(app).click()
  await until('the quote', async () => (await service.requests(QUOTE))[0])
  await runButtonOf(app).click()
  await runButtonOf(app).and(app.page.locator(':not([data-state="preparing"])')).waitFor()
  await service.release()
  await app.screenshot('generation-v2-first-frame')

  expect((await run(video, 10, 'to confirm')).input.references).toHaveLength(1)
  expect([(await service.requests(QUOTE)).length, (await service.requests(CREATE)).length]).toEqual([2, 1])
  expect(dataOf(video).generatedAsset).toMatchObject({ type: 'video' })
  expect(app.pageErrors).toEqual([])
}, 240_000)

it('speaks a text and transcribes the speech, on a personal canvas', async () => {
  const { app, folder, dataOf, prepare, run } = await studio(createPersonalCanvas)
  const speech = await prepare('音频', /云声 · 配音/, '山间的湖水很静。'.repeat(6))
  await run(speech, 0.24, 'to confirm')
  const { durationMs } = asRecord(dataOf(speech).generatedAsset)

  const transcript = await prepare('音频', /云声 · 转写/)
  await addReferences(app, '音频 1')
  const sent = await run(transcript, Math.round(Number(durationMs) * 0.005) / 100, 'to confirm')
  expect([sent.input.prompt, rolesOf(sent)]).toEqual(['', ['audio_reference']])
  await untilCanvas(folder, ({ nodes }) => nodes.some(({ type }) => type === 'tessary-v2-basic-text'))
  await app.screenshot('generation-v2-transcript')
  expect(app.pageErrors).toEqual([])
}, 240_000)

it('fetches a paid picture after the application was killed, without paying again', async () => {
  const { app, service, dataOf, balance, prepare, untilDelivered } = await studio(addProject)
  const before = await balance()
  const node = await prepare('图片', /云绘 · 通用/, '雪山下的湖')
  await service.addFault({ kind: 'hold', ...CREATE })
  await startRun(app)
  await until('the paid request', async () => (await service.requests(CREATE))[0]?.status)
  expect(dataOf(node).runAsyncTaskId).toBeUndefined()
  await app.kill()
  await service.release()

  await app.launch()
  await openCanvas(app, '画布 1')
  await untilDelivered(node)
  await expect.poll(balance, { timeout: 20_000 }).toBe(before - 3)
  expect(await service.requests(CREATE)).toHaveLength(1)
}, 240_000)

/*
 * Drives the running app to check how reference pictures that cannot be used, and a malformed
 * quote, are explained to the user without a charge. Both cases first buy one good picture, whose
 * prompt, asset and balance are the yardstick for the failures that follow. The bad files are then
 * uploaded one by one, each with its reference removed again before the next. Last, the same
 * project buys a video between two good frames, and the requests recorded by the service show what
 * was sent.
 */
import { readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { PUBLIC_UPLOAD_MAX_BYTES } from '#shared/models/references/reference-limits.ts'
import { startApplication } from '../support/application.ts'
import { readSavedCanvas, untilCanvas, userFile } from '../support/canvas.ts'
import {
  bannerOf,
  controlOf,
  editorOf,
  offerReferences,
  pickerOf,
  runButtonOf,
  shownBalance,
  untilNode,
  uploadReferences,
} from '../support/generation.ts'
import { FIRST_PATH, studioOf, V2_PATH } from '../support/studio.ts'
import { addProject, signIn } from '../support/user.ts'

const UPLOAD = { method: 'POST', path: '/runtime/assets/upload' }
const TOO_LARGE = '参考图片超过 30MB 上传上限，请压缩后再生成。'
const UNREADABLE = '参考素材原件暂时无法读取，请检查素材是否仍可用。'
const UNRECOGNISED = '无法识别这个素材文件，请换一个文件后重试。'

/**
 * Also the source of the bad files: a total length beyond the input makes Buffer.concat fill the
 * rest with zeros, so too-large.png starts as a real PNG and ends one byte over the limit.
 */
const picture = await sharp({ create: { width: 512, height: 512, channels: 3, background: '#c86' } })
  .png()
  .toBuffer()

// Neighbours differ in their sentence, so that a banner never stands for the case before it.
const BAD_REFERENCES = {
  'no-picture.png': Buffer.from('no picture'),
  'too-large.png': Buffer.concat([picture], PUBLIC_UPLOAD_MAX_BYTES.image + 1),
  'cut-off.png': picture.subarray(0, picture.length / 2),
  'deleted.png': picture,
}

it.each([
  {
    runPath: FIRST_PATH,
    sentences: [UNRECOGNISED, TOO_LARGE, UNRECOGNISED, UNREADABLE],
    wrongQuote: 'Nimbrel暂时没有返回可用的额度报价。',
    frames: ['image', 'image'],
    input: { videoInputMode: 'first_last_frame' },
    uploads: 2,
  },
  {
    runPath: V2_PATH,
    sentences: [
      '参考素材的数量、格式、大小或尺寸不符合当前模型的要求，请调整后再试。',
      TOO_LARGE,
      '参考素材的上传没有完成，请新建节点或重新导入素材后再试。',
      UNREADABLE,
    ],
    wrongQuote: '费用预览暂不可用，请稍后刷新。',
    frames: ['first_frame', 'last_frame'],
    input: { prompt: expect.stringMatching(/^镜头缓缓推近/) as string },
    // A generated picture is at the service already.
    uploads: 1,
  },
])('explains bad input on $runPath.name at no cost, and takes two good frames', async ({ runPath, ...expected }) => {
  const app = await startApplication({ serviceOptions: ['--task-ms', '0'] })
  await signIn(app)
  const folder = await addProject(app)
  const service = controlOf(app)
  const { compose, buy, paidRequests, inputSent, referencesSent } = studioOf(app, folder, runPath)
  const node = await compose(runPath.picture, '雪山下的湖')
  const first = await buy(node, runPath.picture)
  const balance = await shownBalance(app)

  // Waits for the expected number of saved edges before pressing, so that the edges compared
  // afterwards are those the run started with. The sentence must reach both the banner and the
  // saved node, while the prompt, the earlier picture and the edges stay as they were.
  async function pressInVain(sentence: string, links: number): Promise<void> {
    const { edges } = await untilCanvas(folder, (canvas) => canvas.edges.length === links)
    await runButtonOf(app).click()
    await expect.poll(() => bannerOf(app, node).innerText()).toContain(sentence)
    const data = await untilNode(folder, node, ({ runMessage }) => runMessage === sentence)
    expect(data).toMatchObject({ prompt: first.prompt, generatedAsset: first.generatedAsset })
    expect(readSavedCanvas(folder).edges).toEqual(edges)
  }

  // Matches the end of the file name, so an imported copy is found whatever stands before the
  // original name.
  function deleteImported(name: string): void {
    const images = path.join(folder, '.tessary', 'artifacts', 'images')
    for (const file of readdirSync(images)) if (file.endsWith(name)) rmSync(path.join(images, file))
  }

  await offerReferences(app, [userFile(app, 'note.txt', 'a text')])
  await pickerOf(app).getByText('上传失败，文件不是可用的图片').waitFor()
  await pickerOf(app).getByRole('button', { name: '取消' }).click()

  // The index pairs each file with its sentence, so both must keep the same order: the third file,
  // cut-off.png, is answered by sentences[2].
  for (const [index, [name, bytes]] of Object.entries(BAD_REFERENCES).entries()) {
    await uploadReferences(app, [userFile(app, name, bytes)])
    // Runs in each round but finds a file only in the last, after deleted.png has been imported
    // and before the run needs it.
    deleteImported('deleted.png')
    await pressInVain(expected.sentences[index]!, 1)
    await editorOf(app)
      .getByRole('button', { name: /^删除参考项/ })
      .click()
    await untilCanvas(folder, ({ edges }) => edges.length === 0)
  }
  await service.addFault({ ...runPath.quote, kind: 'wrong-shape', body: { ok: true } })
  await pressInVain(expected.wrongQuote, 0)
  // The single paid request is the purchase of the first picture, made before the balance was
  // read.
  expect([await shownBalance(app), (await paidRequests()).length]).toEqual([balance, 1])

  // Forgets the uploads of the rounds above, which would otherwise be counted with those of the
  // video.
  await service.clearRequests()
  const video = await compose(runPath.videoBetweenFrames, '镜头缓缓推近', first)
  await uploadReferences(app, [userFile(app, '草图.jpg', await sharp(picture).jpeg().toBuffer())])
  await editorOf(app)
    .getByRole('button', { name: /^首尾帧/ })
    .click()
  await buy(video, runPath.videoBetweenFrames)
  expect(await referencesSent()).toEqual(expected.frames)
  expect(await inputSent()).toMatchObject(expected.input)
  expect(await service.requests(UPLOAD)).toHaveLength(expected.uploads)
  expect(app.pageErrors).toEqual([])
})

/*
 * Works in the image editor, which runs in a frame inside the app, and judges it by the pixels of
 * the files it saves to the canvas. The first half paints on a new layer over a dropped picture,
 * saves, kills the app, and then hides that layer to get the original back. The second half starts
 * from a blank design with two artboards and expects a node for each. Every save adds nodes to the
 * project, and their file paths are what the pixel checks read.
 */
import type { FrameLocator } from 'playwright-core'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { writePicture } from '#service/media/picture.ts'
import type { DraftNodeOf } from '#shared/canvas/types.ts'
import { type Application, startApplication } from '../support/application.ts'
import {
  canvasPoint,
  clickNode,
  dropFiles,
  nodeAddedBy,
  readSavedCanvas,
  untilCanvas,
  userFile,
} from '../support/canvas.ts'
import { addProject, openCanvas, signIn } from '../support/user.ts'

const RED = '#e5484d'

const press = (frame: FrameLocator, name: string) => frame.getByRole('button', { name, exact: true }).click()

/** The editor's frame, once its picture can be worked on. */
async function editorOf({ page }: Application): Promise<FrameLocator> {
  const frame = page.frameLocator('iframe[title="图片编辑"]')
  // The frame can exist before its content does, and the first entry of the layer tree is the sign
  // that a picture has been loaded.
  await frame.getByRole('treeitem').first().waitFor()
  return frame
}

/** Draws across the middle of the stage, in parts of its size. */
async function paint({ page }: Application, frame: FrameLocator, from: number, to: number): Promise<void> {
  // Measured anew for each stroke, so the fractions still hold if the stage has changed its size.
  // With a stage 1000 wide at x 200, a stroke from 0.3 to 0.6 runs from 500 to 800.
  const { x, y, width, height } = (await frame.locator('.editor-stage').boundingBox())!
  await page.mouse.move(x + width * from, y + height / 2)
  await page.mouse.down()
  // Intermediate moves give the editor a path to draw along, instead of a single jump to the end.
  await page.mouse.move(x + width * to, y + height / 2, { steps: 12 })
  await page.mouse.up()
}

async function chooseBrush(frame: FrameLocator): Promise<void> {
  await press(frame, '画笔（B）')
  await frame.getByRole('button', { name: /^颜色 #/ }).click()
  await press(frame, RED)
}

/**
 * Takes parts of the picture's size: 0.45 and 0.5 of a 1280 by 720 picture give the pixel at 576,
 * 360. Both parts must stay below 1, as the pixel at the full width or height lies outside the
 * picture.
 */
async function colorAt(file: string, across: number, down: number): Promise<string> {
  const { width, height } = await sharp(file).metadata()
  const place = { left: Math.round(width * across), top: Math.round(height * down), width: 1, height: 1 }
  return `#${(await sharp(file).extract(place).removeAlpha().raw().toBuffer()).toString('hex')}`
}

it('layers stay apart in a saved picture, and each artboard of a design comes to the canvas', async () => {
  const app = await startApplication()
  await signIn(app)
  const project = await addProject(app)
  const bytes = await writePicture({ width: 1280, height: 720, prompt: '海边', seed: 'a' }, 'png')
  const file = userFile(app, '海边.png', bytes)
  const at = await canvasPoint(app, 0.5, 0.4)
  const sea = await nodeAddedBy(project, () => dropFiles(app, [file], at))

  const open = async () => {
    await app.page.getByRole('button', { name: '图片编辑', exact: true }).click()
    return editorOf(app)
  }
  await clickNode(app, sea)
  let frame = await open()
  await press(frame, '新建图层')
  await press(frame, '画笔（B）')
  await frame.getByRole('textbox', { name: '预设名称' }).fill('粗笔')
  await press(frame, '保存笔刷')
  await press(frame, '粗笔')
  await chooseBrush(frame)
  await paint(app, frame, 0.3, 0.6)
  await paint(app, frame, 0.7, 0.8)
  // Takes back only the second stroke. The redo button shows that the undo is complete, so the
  // save below holds the first stroke alone.
  await press(frame, '撤销“画笔”')
  await frame.getByRole('button', { name: '重做“画笔”' }).waitFor()
  await app.screenshot('image-editor-painted')
  const made = (await nodeAddedBy(project, () => press(frame, '保存到画布'))) as DraftNodeOf<'material'>
  const saved = made.data.filePath!
  // This point lies midway along the remaining stroke from 0.3 to 0.6, well away from its ends.
  expect(await colorAt(saved, 0.45, 0.5)).toBe(RED)
  // A corner the brush never reached has to match the dropped file, so saving leaves the rest of
  // the picture alone.
  expect(await colorAt(saved, 0.05, 0.05)).toBe(await colorAt(file, 0.05, 0.05))

  // After a restart the paint can still be taken away from the picture below it.
  await app.kill()
  await app.launch()
  await openCanvas(app, '画布 1')
  await app.page.getByRole('button', { name: '显示全部' }).click()
  await clickNode(app, made)
  frame = await open()
  // The tree lists the topmost layer first, so the paint stands above the picture.
  await expect.poll(() => frame.getByRole('treeitem').allInnerTexts()).toEqual(['图层 1', '图片'])
  await frame.getByRole('treeitem', { name: '图层 1' }).getByRole('button', { name: '隐藏' }).click()
  const again = (await nodeAddedBy(project, () => press(frame, '保存到画布'))) as DraftNodeOf<'material'>
  const original = await sharp(file).removeAlpha().raw().toBuffer()
  // Compares every pixel rather than samples: with the paint hidden, nothing of it may be left in
  // the picture below.
  expect((await sharp(again.data.filePath!).removeAlpha().raw().toBuffer()).equals(original)).toBe(true)

  // A blank design with two artboards, of which only the first is painted on.
  await app.page.locator('iframe[title="图片编辑"]').waitFor({ state: 'detached' })
  // Counted after both earlier saves, so that the two artboards are exactly what is added to it.
  const known = readSavedCanvas(project).nodes.length
  const below = await canvasPoint(app, 0.5, 0.95)
  await app.page.mouse.click(below.x, below.y, { button: 'right' })
  await app.page.getByRole('menuitem', { name: '空白设计' }).click()
  frame = await editorOf(app)
  await chooseBrush(frame)
  await paint(app, frame, 0.4, 0.6)
  await press(frame, '裁剪与画板（C）')
  await press(frame, '新建画板')
  await press(frame, '保存到画布')
  await press(frame, '保存2个画板')
  const { nodes } = await untilCanvas(project, (canvas) => canvas.nodes.length === known + 2)
  // Relies on new nodes being appended in the order of their artboards, which puts the painted one
  // first.
  const [first, second] = (nodes as DraftNodeOf<'material'>[]).slice(-2).map(({ data }) => data.filePath!)
  expect(await colorAt(first!, 0.5, 0.5)).toBe(RED)
  // The last channel is the alpha of the saved picture. A maximum of 0 means that no pixel is
  // covered, so the stroke on the first artboard has not spilled into the second.
  expect((await sharp(second!).stats()).channels.at(-1)!.max).toBe(0)
})

/*
 * Takes one synthetic photograph through healing, cutting out, lettering and the import of PDF and
 * PSD files in the image editor. The subject's size and positions are constants, so mouse
 * movements can be aimed in picture pixels and exported files checked at known points. Each step
 * waits for its undo button before the next begins, because the steps build on each other's
 * layers. At the end the design is saved to the canvas, the app is killed and relaunched, and the
 * lettering is extended to show that it is still text.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { initializeCanvas, type Layer, readPsd } from 'ag-psd'
import { PDFDocument, rgb } from 'pdf-lib'
import type { FrameLocator } from 'playwright-core'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import type { DraftNodeOf } from '#shared/canvas/types.ts'
import { type Application, startApplication } from '../support/application.ts'
import { canvasPoint, clickNode, dropFiles, nodeAddedBy, userFile } from '../support/canvas.ts'
import { addProject, openCanvas, signIn } from '../support/user.ts'

const SIZE = { width: 1200, height: 800 }
const BALL = { x: 480, y: 420, radius: 170 }
const SPOT = { x: 1000, y: 640 }

/** A red ball on a meadow, with a dark spot beside it, and the grain of a photograph. */
async function photograph(): Promise<Buffer> {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${SIZE.width}" height="${SIZE.height}">
    <rect width="100%" height="100%" fill="#5f8a45"/>
    <circle cx="${BALL.x}" cy="${BALL.y}" r="${BALL.radius}" fill="#cf3a24"/>
    <circle cx="${SPOT.x}" cy="${SPOT.y}" r="14" fill="#111"/></svg>`
  // Without alpha there are three bytes to a pixel, which is what the grain below runs over and
  // what the raw input of the final PNG declares.
  const data = await sharp(Buffer.from(svg)).removeAlpha().raw().toBuffer()
  // A fixed seed gives the same grain in every run. Each byte is shifted by -8 to 8 and kept
  // within 0 to 255: the first seed is 48271, whose remainder by 17 is 8, so the first byte does
  // not change. The products stay small enough for exact integer arithmetic.
  let seed = 1
  for (let at = 0; at < data.length; at++) {
    seed = (seed * 48_271) % 2_147_483_647
    data[at] = Math.max(0, Math.min(255, data[at]! + (seed % 17) - 8))
  }
  return sharp(data, { raw: { ...SIZE, channels: 3 } })
    .png()
    .toBuffer()
}

async function brochure(): Promise<Uint8Array> {
  const file = await PDFDocument.create()
  // Two pages of different colours, blue and then magenta, each 300 by 200 points.
  for (const red of [0, 1]) file.addPage([300, 200]).drawRectangle({ width: 300, height: 200, color: rgb(red, 0, 1) })
  return file.save()
}

/** The editor's stage, in the picture's own pixels. */
async function stageOf({ page }: Application, frame: FrameLocator) {
  const box = (await frame.locator('.editor-stage').boundingBox())!
  // Assumes the picture is centred with 40 pixels free on each side and never enlarged. In a stage
  // of 680 by 480 the scale is 0.5, so the spot at 1000, 640 lies 200 right of the middle and 120
  // below it.
  const scale = Math.min((box.width - 80) / SIZE.width, (box.height - 80) / SIZE.height, 1)
  const at = (x: number, y: number) =>
    [
      box.x + box.width / 2 + (x - SIZE.width / 2) * scale,
      box.y + box.height / 2 + (y - SIZE.height / 2) * scale,
    ] as const
  return {
    click: (x: number, y: number) => page.mouse.click(...at(x, y)),
    async drag(from: readonly [number, number], ...points: readonly (readonly [number, number])[]) {
      await page.mouse.move(...at(...from))
      await page.mouse.down()
      for (const point of points) await page.mouse.move(...at(...point), { steps: 6 })
      await page.mouse.up()
    },
  }
}

async function pixelAt(file: string, x: number, y: number): Promise<readonly number[]> {
  return [...(await sharp(file).extract({ left: x, top: y, width: 1, height: 1 }).ensureAlpha().raw().toBuffer())]
}

/**
 * A group becomes a pair of its name and its children's names, so nesting shows in the comparison
 * and a flat list proves there are no groups.
 */
const namesOf = (layers: readonly Layer[] = []): unknown[] =>
  layers.map(({ name, children }) => (children ? [name, namesOf(children)] : name))

it('a photograph is healed, cut out, lettered and combined with other files, and all of it stays editable', async () => {
  const app = await startApplication()
  await signIn(app)
  const project = await addProject(app)
  const node = await nodeAddedBy(project, async () =>
    dropFiles(app, [userFile(app, '球.png', await photograph())], await canvasPoint(app, 0.5, 0.4)),
  )
  const open = async () => {
    await app.page.getByRole('button', { name: '图片编辑', exact: true }).click()
    const frame = app.page.frameLocator('iframe[title="图片编辑"]')
    await frame.getByRole('treeitem').first().waitFor()
    return frame
  }
  await clickNode(app, node)
  let frame = await open()
  // These helpers read the frame variable when called, so they keep working once it is replaced
  // after the restart. The stage holds measured coordinates and has to be measured again.
  const press = (name: string) => frame.getByRole('button', { name, exact: true }).click()
  const undoable = (name: string) => frame.getByRole('button', { name: `撤销“${name}”` }).waitFor()
  const layers = () => frame.getByRole('treeitem').allInnerTexts()
  let stage = await stageOf(app, frame)
  const folder = app.folder('文件')

  async function exportAs(format: string, name: string): Promise<string> {
    await press('导出')
    await frame.getByRole('combobox', { name: '格式' }).selectOption(format)
    const path = join(folder, name)
    // The answer has to be in place before the click that opens the file dialog.
    app.answerDialog({ path })
    await frame.getByRole('region', { name: '导出' }).getByRole('button', { name: '导出', exact: true }).click()
    await frame.getByText(`已导出“${name}”。`).waitFor()
    return path
  }

  async function importFile(name: string, bytes: Uint8Array): Promise<void> {
    writeFileSync(join(folder, name), bytes)
    await press('导入')
    app.answerDialog({ paths: [join(folder, name)] })
    await press('选择文件')
  }

  await press('修复（J）')
  // Two passes 16 pixels apart, reaching 2 pixels beyond the spot's radius of 14 on either side.
  await stage.drag(
    [SPOT.x - 16, SPOT.y - 8],
    [SPOT.x + 16, SPOT.y - 8],
    [SPOT.x + 16, SPOT.y + 8],
    [SPOT.x - 16, SPOT.y + 8],
  )
  await undoable('修复')
  const healed = await exportAs('png', 'healed.png')
  const [red, green, blue] = await pixelAt(healed, SPOT.x, SPOT.y)
  // The meadow's colour is compared with room for the grain of up to 8. The spot itself would
  // fail, as its red of 17 is 78 away from the meadow's 95.
  expect([red! - 0x5f, green! - 0x8a, blue! - 0x45].every((difference) => Math.abs(difference) < 20)).toBe(true)

  await press('抠图（K）')
  const reach = BALL.radius + 40
  await stage.drag([BALL.x - reach, BALL.y - reach], [BALL.x + reach, BALL.y + reach])
  await undoable('抠图')
  const cut = await exportAs('tiff', 'cut.tif')
  expect((await pixelAt(cut, BALL.x, BALL.y))[3]).toBe(255)
  // This point, at 675, 615, is inside the dragged box but well outside the ball. It must be
  // transparent, so the cut has to follow the ball and not the box.
  expect((await pixelAt(cut, BALL.x + reach - 15, BALL.y + reach - 15))[3]).toBe(0)

  await press('文字（T）')
  await stage.click(750, 150)
  await app.page.keyboard.insertText('夏天')
  // Clicking away from the lettering ends the typing, so that it becomes one step to undo.
  await stage.click(1100, 700)
  await undoable('文字')
  await app.screenshot('image-editor-retouched')

  await importFile('damaged.pdf', new TextEncoder().encode('%PDF-1.7 and nothing more'))
  await frame.getByText(/^PDF文件没有处理完成/).waitFor()
  await importFile('brochure.pdf', await brochure())
  // The label gives the page size in millimetres: 300 points at 72 to the inch are 105.8, and 200
  // are 70.6.
  await press('第2页 106 × 71 毫米')
  await press('放入')
  await undoable('放入页面')

  const psd = await exportAs('psd', 'layers.psd')
  // Only the layer structure is read and image data is skipped, so a request for a canvas would
  // mean that this no longer holds.
  initializeCanvas(() => expect.unreachable('Nothing is drawn.'))
  const { children } = readPsd(readFileSync(psd), { skipLayerImageData: true, skipCompositeImageData: true })
  // The PSD lists layers from the bottom up, the reverse of the editor's tree.
  expect(namesOf(children)).toEqual(['图片', '夏天', 'brochure 第2页'])
  await importFile('layers.psd', readFileSync(psd))
  await undoable('导入图层')
  // The imported file arrives as a group named after it, on top of the three layers already there.
  expect(await layers()).toEqual(['layers', 'brochure 第2页', '夏天', '图片', 'brochure 第2页', '夏天', '图片'])
  // Leaves only the original three layers in the design that is saved next.
  await press('撤销“导入图层”')

  const made = (await nodeAddedBy(project, () => press('保存到画布'))) as DraftNodeOf<'material'>
  await app.kill()
  await app.launch()
  await openCanvas(app, '画布 1')
  await app.page.getByRole('button', { name: '显示全部' }).click()
  await clickNode(app, made)
  frame = await open()
  stage = await stageOf(app, frame)
  await press('文字（T）')
  // Lands on the existing lettering, which starts at 750, so the typed characters continue it
  // instead of starting a new layer. The layer's name follows the longer text.
  await stage.click(770, 150)
  await app.page.keyboard.insertText('的球')
  await app.page.keyboard.press('Escape')
  await undoable('文字')
  expect(await layers()).toEqual(['brochure 第2页', '夏天的球', '图片'])
})

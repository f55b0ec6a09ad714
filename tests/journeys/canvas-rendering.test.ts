/*
 * Checks that pictures stay on the canvas when the means of drawing are taken away: the WebGL
 * context is lost, the browser gives no new one, the graphics process is killed, and the
 * compatibility mode is switched on. A plain green picture serves as a probe, read from
 * screenshots of a single pixel, so the test judges what is on the screen and not what the
 * application believes it drew. The stages run in one session and build on each other, and the
 * console messages gathered along the way are counted at the end.
 */
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { testCanvas } from '#main/storage/projects/testing.ts'
import { testDraft, testEdge, testGroup, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraftNode, Point } from '#shared/canvas/types.ts'
import { startApplication, type Application } from '../support/application.ts'
import { centreOf, clickNode, drag, placeOfNode } from '../support/canvas.ts'
import { processesUsing } from '../support/processes.ts'
import { until } from '../support/until.ts'
import { addProject, openCanvas, signIn } from '../support/user.ts'

const GREEN = { r: 20, g: 200, b: 90 }

const writeGreenPicture = (file: string) =>
  sharp({ create: { width: 480, height: 270, channels: 3, background: GREEN } }).toFile(file)

/** Two like canvases and no metadata folder: a picture grouped with a text, and a linked picture whose file is missing. */
async function writeProject(folder: string) {
  // The file's path follows from the node's name, which is why a later step can supply the second
  // picture by writing a file of that name.
  const pictureNode = (name: string, x: number, y: number) =>
    testNode('material', name, { x, y, data: { filePath: path.join(folder, `${name}.png`) } })
  const [picture, missing] = [pictureNode('海边', 0, 0), pictureNode('山谷', 0, 520)]
  const text = testNode('text', 'text', { x: 620, data: { text: '清晨六点，雾还没有散。' } })
  const video = testNode('video', 'video', { x: 700, y: 520 })
  const v2Canvas = testDraft({
    nodes: [picture, missing, text, video],
    edges: [testEdge(missing.id, video.id)],
    groups: [testGroup('第一场', [picture, text], { surfaceColorId: 'cyan' })],
    viewport: { x: 160, y: 120, scale: 0.6 },
  })
  await writeGreenPicture(path.join(folder, '海边.png'))
  // Both canvases get the same draft, so the same node objects serve to find the pictures
  // whichever of the two is open.
  for (const id of ['a', 'b'])
    writeFileSync(path.join(folder, `${id}.kelpflow.json`), JSON.stringify(testCanvas(id, { v2Canvas })))
  return { picture, missing }
}

async function isGreenAt({ page }: Application, point: Point): Promise<boolean> {
  const shot = await page.screenshot({ clip: { ...point, width: 1, height: 1 } })
  const pixel = await sharp(shot).raw().toBuffer()
  // The values of `GREEN` stand in the order of the pixel's channels. Each may be off by up to 7,
  // so a red of 13 to 27 passes for 20; that leaves room for scaling and colour conversion.
  return Object.values(GREEN).every((level, channel) => Math.abs(pixel[channel]! - level) < 8)
}

async function untilPictureShown(app: Application, node: CanvasDraftNode): Promise<void> {
  // The place is taken once, before the wait, so the node must not be moving any more when this is
  // called.
  const centre = centreOf(await placeOfNode(app, node))
  await until(`the picture of ${node.id}`, () => isGreenAt(app, centre))
  expect(await app.page.getByText('正在打开画布').count()).toBe(0)
}

const worldCanvas = ({ page }: Application) => page.locator('canvas.canvas-v3-world')
/**
 * A canvas keeps the kind of context it got first, and asking one with WebGL for `2d` gives null.
 * On a canvas without a context the question would itself create one, so ask after something has
 * been drawn.
 */
const drawsWithCanvas2d = (app: Application) =>
  worldCanvas(app).evaluate((canvas: HTMLCanvasElement) => canvas.getContext('2d') !== null)

const isMapDrawn = ({ page }: Application) =>
  page.locator('.canvas-v3-minimap canvas').evaluate((canvas: HTMLCanvasElement) => {
    const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height)
    // An untouched canvas consists of zeros alone, so one level above zero shows that something
    // was drawn.
    return data.some((level) => level > 0)
  })

/** Comes back when the browser has started another one and the canvases are empty. */
async function endGraphicsProcess({ page, userData }: Application): Promise<void> {
  // The wait is set up before the kill and awaited after it, or the event could pass unheard. It
  // does not bubble, hence the listener in the capture phase on the document.
  const emptied = page.evaluate(async () => {
    await new Promise((resolve) => document.addEventListener('contextrestored', resolve, { capture: true, once: true }))
  })
  // Narrowed to the processes that use this test's own data folder, so that other browsers on the
  // machine keep theirs.
  const running = processesUsing(userData).filter(({ command }) => command.includes('--type=gpu-process'))
  for (const { pid } of running) process.kill(pid, 'SIGKILL')
  await emptied
}

it('goes on drawing without its graphics context, and in the compatibility mode', async () => {
  const app = await startApplication({ motion: true })
  const { page } = app
  const warnings: string[] = []
  page.on('console', (message) => warnings.push(message.text()))
  await signIn(app)
  const folder = app.folder('短片')
  const { picture, missing } = await writeProject(folder)
  await addProject(app)
  await untilPictureShown(app, picture)
  const place = await placeOfNode(app, picture)
  const [from, left] = [centreOf(place), place.x]
  // The point 30 to the left of the picture's edge is blank at first. A move by 60 covers it, so
  // green there shows that the picture is drawn in its new place, and no green after the undo that
  // it went back.
  await drag(app, from, { x: from.x - 60, y: from.y }, () =>
    until('the picture to follow the pointer', () => isGreenAt(app, { x: left - 30, y: from.y })),
  )
  await page.keyboard.press('Control+z')
  await until('the picture to go back', async () => !(await isGreenAt(app, { x: left - 30, y: from.y })))
  await untilPictureShown(app, picture)
  await app.screenshot('rendering-webgl')

  // The wheel's frame meets the lost context before the browser has told of it.
  await worldCanvas(app).evaluate((canvas: HTMLCanvasElement) => {
    // Frame callbacks run in the order in which they were asked for, so the context is gone before
    // any frame that the wheel event below requests.
    requestAnimationFrame(() => canvas.getContext('webgl2')!.getExtension('WEBGL_lose_context')!.loseContext())
    canvas.dispatchEvent(new WheelEvent('wheel', { bubbles: true, deltaX: 20 }))
  })
  await until('Canvas2D to take over', () => drawsWithCanvas2d(app))
  await untilPictureShown(app, picture)
  await app.screenshot('rendering-context-lost')

  // A click tries a picture again that could not be loaded.
  await writeGreenPicture(path.join(folder, '山谷.png'))
  // The file has to be there before the click, since the click is what sets off the new attempt.
  await clickNode(app, missing)
  await untilPictureShown(app, missing)

  // What the browser does when its graphics process has ended too often.
  await page.evaluate(() => {
    const { getContext } = HTMLCanvasElement.prototype
    // A `function` and not an arrow, because `this` must be the canvas on which it is called.
    // Kinds such as `webgl2` get null, and the others go on to the original with their arguments.
    const getOther = function (this: HTMLCanvasElement, kind: string, ...more: unknown[]) {
      return kind.startsWith('webgl') ? null : Reflect.apply(getContext, this, [kind, ...more])
    }
    Object.assign(HTMLCanvasElement.prototype, { getContext: getOther })
  })
  // The replacement affects contexts asked for from now on, so another canvas is opened to make
  // the application ask again.
  await openCanvas(app, '画布 b')
  await untilPictureShown(app, picture)
  expect(await drawsWithCanvas2d(app)).toBe(true)
  await endGraphicsProcess(app)
  await untilPictureShown(app, picture)
  // The minimap has a canvas of its own that was emptied too, and the check of the picture says
  // nothing about it.
  await until('the map to be drawn', () => isMapDrawn(app))

  await page.getByRole('button', { name: '设置', exact: true }).click()
  await page.getByRole('radio', { name: '兼容' }).click()
  await page.keyboard.press('Escape')
  await openCanvas(app, '画布 a')
  await untilPictureShown(app, picture)
  expect(await drawsWithCanvas2d(app)).toBe(true)
  await app.screenshot('rendering-compatibility')
  // The whole run may log this failure once, in the phase `initialize`. A second one from any
  // stage makes the list longer and fails the test.
  const failures = warnings.filter((text) => text.includes('CANVAS_V3_RENDER_FAILURE'))
  expect(failures).toEqual([expect.stringContaining('"phase":"initialize"')])
  expect(app.pageErrors).toEqual([])
})

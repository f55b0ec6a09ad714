/*
 * Drives the running application with mouse and keyboard to check canvas editing: writing in text
 * and table nodes with undo, playback that survives panning, and the placement of new nodes, down
 * to a small window. The first two tests put their nodes into the project's canvas file while the
 * application is stopped, under a fixed camera, so that canvas coordinates translate into screen
 * points. The third builds its canvas through the interface. Results are read from the page and
 * from the canvas file on disk, and each test ends by checking that the page raised no errors.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { encloses } from '#pages/canvas/engine/frame/boxes.ts'
import { drawStill, writePicture } from '#service/media/picture.ts'
import { writeWav } from '#service/media/sound.ts'
import { writeVideo } from '#service/media/video.ts'
import { framesIntersect } from '#shared/canvas/layout/frames.ts'
import { boundsOfFrame } from '#shared/canvas/scene/viewport.ts'
import { testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraftNode, DraftNodeOf, Frame } from '#shared/canvas/types.ts'
import { type Application, startApplication } from '../support/application.ts'
import {
  canvasPoint,
  createNode,
  drag,
  dropFiles,
  nodeAddedBy,
  placeOfNode,
  untilCanvas,
  userFile,
} from '../support/canvas.ts'
import { chooseModel, editorOf, writePrompt } from '../support/generation.ts'
import { addProject, createPersonalCanvas, openCanvas, signIn, untilSaved } from '../support/user.ts'

/**
 * Written into the file by openCanvasOf and added again by onScreen, so both must use the same
 * values. At a scale of 1 onScreen can add offsets without multiplying.
 */
const CAMERA = { x: 100, y: 120, scale: 1 }

async function reopen(app: Application): Promise<void> {
  await app.launch()
  await openCanvas(app, '画布 1')
}

/** Opens a canvas that holds these nodes, and answers a reader of the nodes in its file. */
async function openCanvasOf(app: Application, makeNodes: (project: string) => CanvasDraftNode[]) {
  await signIn(app)
  const project = await addProject(app)
  // Stopped before the file is changed, so that no save from a running page can overwrite the
  // nodes put there.
  await app.quit()
  const file = join(
    project,
    readdirSync(project).find((name) => name.endsWith('.kelpflow.json'))!,
  )
  // Parses the file afresh on each call, so that a poll on the returned reader sees later saves.
  const read = () => JSON.parse(readFileSync(file, 'utf8'))
  const canvas = read()
  canvas.draft.v2Canvas = { ...canvas.draft.v2Canvas, nodes: makeNodes(project), viewport: CAMERA }
  writeFileSync(file, JSON.stringify(canvas))
  await reopen(app)
  return () => read().draft.v2Canvas.nodes as CanvasDraftNode[]
}

/**
 * Holds only while the canvas has not been panned or zoomed since it was opened. With the root at
 * (60, 40), the canvas point (200, 130) lies at 60 + 100 + 200 = 360 and 40 + 120 + 130 = 290.
 */
async function onScreen({ page }: Application, x: number, y: number): Promise<[number, number]> {
  const root = (await page.locator('.canvas-v3-root').boundingBox())!
  return [root.x + CAMERA.x + x, root.y + CAMERA.y + y]
}

async function editNodeAt(app: Application, x: number, y: number): Promise<void> {
  await app.page.mouse.click(...(await onScreen(app, x, y)))
  await app.page.keyboard.press('Enter')
}

/** The one video of the canvas must play on, in the same element, while it is out of view. */
async function panAwayAndBackWhilePlaying(app: Application, picture: string): Promise<void> {
  const { page } = app
  // A handle stays bound to this one element, whereas a locator would search again and accept a
  // replacement.
  const video = (await page.locator('video').elementHandle())!
  const position = () => video.evaluate((element: HTMLVideoElement) => element.currentTime)
  await expect.poll(position).toBeGreaterThan(1)
  const before = (await video.boundingBox())!

  const blank = await canvasPoint(app, 0.9, 0.5)
  await page.mouse.click(blank.x, blank.y)
  await page.mouse.wheel(0, 3000)
  // A video 270 high has to reach a y below -270, which puts it wholly above the page's top edge.
  await expect.poll(async () => (await video.boundingBox())!.y).toBeLessThan(-before.height)
  // The position on the right is read once, before the polling, so the video has to gain a full
  // second while it is out of view.
  await expect.poll(position).toBeGreaterThan((await position()) + 1)
  await page.mouse.wheel(0, -3000)
  await expect.poll(async () => (await video.boundingBox())!.y).toBeCloseTo(before.y, 0)
  expect(await video.evaluate((element: HTMLVideoElement) => element.isConnected && !element.paused)).toBe(true)
  await app.screenshot(picture)
}

/** At rest the node and all that hangs on it lie inside the canvas, and none covers another or a dock. */
async function expectRoomAround(app: Application, node: CanvasDraftNode): Promise<void> {
  const view = boundsOfFrame((await app.page.locator('.canvas-v3-root').boundingBox())!)
  const shown = app.page.locator('.canvas-v3-dock-bar, .canvas-v3-node-toolbar > [role="toolbar"]').or(editorOf(app))
  // Answers the frames that break the rule, so that a failed poll shows which they are. Each frame
  // is compared with the others by identity, so two elements with equal boxes still count as
  // covering each other.
  async function misplaced() {
    const frames = [await placeOfNode(app, node)]
    for (const element of await shown.all()) frames.push((await element.boundingBox())!)
    const meetsAnother = (frame: Frame) => frames.some((other) => other !== frame && framesIntersect(frame, other))
    return frames.filter((frame) => !encloses(view, boundsOfFrame(frame)) || meetsAnother(frame))
  }
  // Listing the matches of a locator does not wait for them, so without this a late editor would
  // simply be left out of the check.
  await editorOf(app).waitFor()
  await expect.poll(misplaced).toEqual([])
}

async function workInSmallestWindow(app: Application, folder: string): Promise<void> {
  const { page } = app
  await page.setViewportSize({ width: 1280, height: 720 })
  await page.getByRole('button', { name: '画布资源' }).click()
  const picture = await createNode(app, folder, '图片')
  await expectRoomAround(app, picture)
  // Under the add bar's end, where a centred toolbar would cover it.
  const { x, y, width } = await placeOfNode(app, picture)
  await page.mouse.move(x + width + 60, y + 20)
  // Scrolls sideways by the distance from the node's left edge to the 5% mark of the canvas: an
  // edge at 500 and a mark at 64 give 436.
  await page.mouse.wheel(x - (await canvasPoint(app, 0.05, 0)).x, 0)
  await expect.poll(async () => (await placeOfNode(app, picture)).x).toBeLessThan(x)
  await expectRoomAround(app, picture)

  await chooseModel(app, /Midjourney/)
  // Thirty copies of the sentence and a parameter that brings up a warning fill the editor before
  // its room is measured.
  await writePrompt(app, `${'雨夜的车站，一盏昏黄的灯。'.repeat(30)} --unknown`)
  await editorOf(app).getByText('当前模型不支持参数').waitFor()
  await expectRoomAround(app, picture)

  // The press takes the ratio out of the prompt, and the node changes its shape before the button is let go.
  await writePrompt(app, '雨夜的车站 --ar 21:9')
  await editorOf(app).getByRole('button', { name: '图片规格和比例' }).hover()
  await page.mouse.down()
  await editorOf(app).getByText('恢复原文').waitFor()
  await placeOfNode(app, picture)
  await page.mouse.up()
  // The dialog proves that the press still counted as a click, although the layout changed between
  // button down and button up.
  await editorOf(app).getByRole('dialog').waitFor()
  await app.screenshot('editing-smallest-window')
}

it('keeps what is written in a text and a table, each as one undo step', async () => {
  const app = await startApplication({ motion: true })
  const savedNodes = await openCanvasOf(app, () => [testNode('text', 'script'), testNode('table', 'shots', { x: 470 })])
  // Relies on the text node standing before the table in the file. Cells are joined with a bar, so
  // '||' is a row of three empty cells.
  const saved = () => {
    const [text, table] = savedNodes() as [DraftNodeOf<'text'>, DraftNodeOf<'table'>]
    return { text: text.data.text, rows: table.data.rows.map(({ cells }) => Object.values(cells).join('|')) }
  }
  const { mouse, keyboard } = app.page
  // An unfinished composition cannot be produced with Playwright's keyboard, so it is sent through
  // the DevTools protocol, which needs a Chromium page.
  const inputMethod = await app.page.context().newCDPSession(app.page)
  const compose = (text: string) =>
    inputMethod.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })

  await editNodeAt(app, 200, 130)
  await app.page.getByLabel('文本正文').waitFor()
  await keyboard.insertText('第一场 外景 湖边 清晨\n雾还没有散。镜头从湖面缓缓升起，越过一片金黄的芦苇，')
  await compose('yuanshan')
  // Must end the composition only: the next text still goes into the open editor, and the expected
  // text holds no 'yuanshan'.
  await keyboard.press('Escape')
  await keyboard.insertText('远山点亮。')
  // One step for each of the three characters, which leaves the caret between 远山 and 点亮。
  for (const _character of '点亮。') await keyboard.press('ArrowLeft')
  // A save in the middle of the sentence moves neither the caret nor the focus.
  await expect.poll(() => saved().text).toMatch(/远山点亮。$/)
  await keyboard.insertText('被')
  await app.screenshot('editing-text')
  await keyboard.press('Escape')
  const text = '第一场 外景 湖边 清晨\n雾还没有散。镜头从湖面缓缓升起，越过一片金黄的芦苇，远山被点亮。'

  await editNodeAt(app, 700, 130)
  await app.page.getByRole('grid').waitFor()
  await app.page.getByRole('gridcell').first().click()
  await compose('hu')
  // Takes the place of the open composition, so the cell ends up with 湖面 and no 'hu'.
  await keyboard.insertText('湖面')
  await keyboard.press('Tab')
  await keyboard.type('drone')
  // The cell's menu, whose first item adds a row.
  for (const key of ['Shift+F10', 'ArrowDown', 'Enter']) await keyboard.press(key)
  // Goes into the added row, in the second column, where the menu was opened; with the line break
  // below, that row is saved as '|close\nup|'.
  await keyboard.type('close')
  await keyboard.press('Alt+Enter')
  await keyboard.type('up')
  await app.screenshot('editing-table')
  await expect.poll(() => saved().rows.at(-1)).toContain('up')
  // The cell is still being typed in.
  await mouse.click(...(await onScreen(app, 350, 450)))
  const written = { text, rows: ['湖面|drone|', '||', '||', '|close\nup|'] }
  await expect.poll(saved).toEqual(written)
  await app.screenshot('editing-written')

  // One undo takes back the whole visit to the table, typed cells and added row together, and
  // leaves the text alone. The second undo empties the text.
  await keyboard.press('Control+z')
  await expect.poll(saved).toEqual({ text, rows: ['||', '||', '||'] })
  await keyboard.press('Control+z')
  await expect.poll(saved).toEqual({ text: '', rows: ['||', '||', '||'] })
  await keyboard.press('Control+y')
  await keyboard.press('Control+y')
  await expect.poll(saved).toEqual(written)
  await untilSaved(app)

  // Killed instead of quit, so the reopened canvas can show only what had already reached the
  // disk. That is why the wait for the save comes first.
  await app.kill()
  await reopen(app)
  await editNodeAt(app, 200, 130)
  expect(await app.page.getByLabel('文本正文').inputValue()).toBe(text)
  await app.page.mouse.dblclick(...(await onScreen(app, 700, 130)))
  await app.page.locator('.canvas-v3-table-editor').getByRole('button', { name: '全屏' }).click()
  await app.page.getByRole('dialog').getByRole('gridcell', { name: '湖面' }).waitFor()
  await app.screenshot('editing-fullscreen')
  expect(app.pageErrors).toEqual([])
})

it('plays a video and a sound without a break while the canvas is panned away and back', async () => {
  const app = await startApplication({ motion: true })
  const motif = { width: 640, height: 360, prompt: '海边', seed: 'editing' }
  const [still, poster] = await Promise.all([drawStill(motif), writePicture(motif, 'png')])
  const thumbnailPath = userFile(app, '封面.png', poster)
  await openCanvasOf(app, (project) => {
    function material(kind: 'video' | 'audio', fileName: string, bytes: Uint8Array, y: number) {
      const filePath = join(project, fileName)
      writeFileSync(filePath, bytes)
      // The video's preview ends at y 270, so the sound at y 330 starts below it.
      const previewHeight = kind === 'video' ? 270 : 156
      const data = { kind, fileName, filePath, previewHeight, ...(kind === 'video' && { thumbnailPath }) }
      return testNode('material', kind, { y, data })
    }
    return [
      material('video', '片段.mp4', writeVideo({ still, seconds: 60, withSound: false, seed: 'clip' }), 0),
      material('audio', '配乐.wav', writeWav('tune', 60).bytes, 330),
    ]
  })
  const { page } = app
  await page.getByRole('button', { name: '播放音频' }).click()
  // The mark in the middle of its poster.
  await page.mouse.click(...(await onScreen(app, 240, 135)))
  await panAwayAndBackWhilePlaying(app, 'editing-playing')
  await page.getByRole('button', { name: '播放速度 1 倍，点击切换' }).click()
  await page.getByRole('button', { name: '播放速度 1.5 倍，点击切换' }).waitFor()
  // This button is there only while the sound plays, so finding it shows that neither the video
  // nor the pan stopped it.
  await page.getByRole('button', { name: '暂停音频' }).click()
  await page.getByRole('button', { name: '播放音频' }).waitFor()
  expect(app.pageErrors).toEqual([])
})

it('writes, watches through a pan, copies and changes a kind on a first personal canvas, every new node free and in view', async () => {
  const app = await startApplication({ motion: true })
  const { page } = app
  const { mouse, keyboard } = page
  await signIn(app)
  const root = await createPersonalCanvas(app)
  const tool = (name: string) => page.locator('.canvas-v3-node-toolbar').getByRole('button', { name, exact: true })
  const still = await drawStill({ width: 640, height: 360, prompt: '海边', seed: 'personal' })
  const clip = userFile(app, '片段.mp4', writeVideo({ still, seconds: 60, withSound: false, seed: 'clip' }))
  const video = await nodeAddedBy(root, async () => dropFiles(app, [clip], await canvasPoint(app, 0.3, 0.3)))

  // In full screen neither a drag nor a key reaches the canvas: they are the player's.
  const isPaused = () => page.locator('video').evaluate((shown: HTMLVideoElement) => shown.paused)
  await tool('全屏预览').click()
  // Keys go to the focused element, so the player must have the focus before Space is pressed.
  await page.locator('video:fullscreen:focus').waitFor()
  await keyboard.press('Space')
  await expect.poll(isPaused).toBe(false)
  await drag(app, { x: 500, y: 300 }, { x: 700, y: 400 })
  await expect.poll(isPaused).toBe(true)
  // The node behind the player must survive this. The comparison of nodes[0] near the end of the
  // test checks that, and that the drag did not move it.
  await keyboard.press('Delete')
  await page.evaluate(() => document.exitFullscreen())
  await page.locator('.canvas-v3-root:focus').waitFor()

  await page.getByRole('button', { name: '播放视频', exact: true }).click()
  await panAwayAndBackWhilePlaying(app, 'editing-personal-playing')

  const view = boundsOfFrame((await page.locator('.canvas-v3-root').boundingBox())!)
  const made = [video]
  for (const [label, text] of [
    ['表格', '分镜'],
    ['文本', '第一场'],
    ['文本', '第二场'],
  ] as const) {
    const node = await createNode(app, root, label)
    await expect.poll(async () => encloses(view, boundsOfFrame(await placeOfNode(app, node)))).toBe(true)
    const place = await placeOfNode(app, node)
    // Earlier nodes are measured again for each new one, since the camera may have moved in
    // between.
    for (const earlier of made) expect(framesIntersect(place, await placeOfNode(app, earlier))).toBe(false)
    made.push(node)
    // Typed without a click first, so a new node has to open for writing with the focus already in
    // it.
    await keyboard.insertText(text)
    await app.screenshot(`editing-personal-${text}`)
    await keyboard.press('Escape')
    // A new node is saved as the last one. Searching its JSON works for a table's cells as well as
    // for a text.
    await untilCanvas(root, ({ nodes }) => JSON.stringify(nodes.at(-1)).includes(text))
  }

  // Copies the second text, which has to be still selected after Escape closed its editor.
  await keyboard.press('Control+c')
  const corner = await canvasPoint(app, 0.7, 0.1)
  await mouse.move(corner.x, corner.y)
  expect((await nodeAddedBy(root, () => keyboard.press('Control+v'))).data).toMatchObject({ text: '第二场' })
  await createNode(app, root, '文本')
  await tool('图片').click()
  const { nodes } = await untilCanvas(root, (canvas) => canvas.nodes.at(-1)?.data.kind === 'image')
  expect(nodes[0]).toMatchObject({ id: video.id, position: video.position })
  await workInSmallestWindow(app, root)
  expect(app.pageErrors).toEqual([])
})

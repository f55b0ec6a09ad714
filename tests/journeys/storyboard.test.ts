/*
 * Fills a storyboard table of twelve rows by mouse and keyboard, links a new picture node to the
 * eleventh row and checks the prompt that reaches the service. The saved canvas links the steps:
 * it supplies the row ids from which the connection port is found. Each shot has its own text, so
 * the prompt shows exactly which rows were sent.
 */
import { expect, it } from 'vitest'
import { TABLE_ROW_OUTPUT_PREFIX } from '#shared/canvas/constants.ts'
import type { DraftNodeOf } from '#shared/canvas/types.ts'
import { startApplication } from '../support/application.ts'
import { canvasPoint, centreOf, createNode, drag, nodeAddedBy, placeOfNode, untilCanvas } from '../support/canvas.ts'
import { chooseModel, editorOf, writePrompt } from '../support/generation.ts'
import { FIRST_PATH, studioOf } from '../support/studio.ts'
import { addProject, signIn } from '../support/user.ts'

/**
 * One character numbers each shot, so no text is contained in another. Index 10 takes 甲, which
 * makes the eleventh shot 第甲个镜头的画面.
 */
const SHOTS = Array.from({ length: 12 }, (_, index) => `第${'一二三四五六七八九十甲乙'[index]!}个镜头的画面`)

it('draws the eleventh of twelve shots from its row, and sends no other', async () => {
  // As a newcomer has it: the assistant takes half of the canvas's room.
  const app = await startApplication({ assistant: true })
  const { page } = app
  const { keyboard, mouse } = page
  await signIn(app)
  const folder = await addProject(app)

  await createNode(app, folder, '表格')
  await page.getByRole('grid').waitFor()
  await app.screenshot('storyboard-blank')
  await page.locator('.canvas-v3-node-toolbar').getByRole('button', { name: '模板' }).click()
  await page.getByRole('radio', { name: '分镜表' }).click()
  await page.getByRole('columnheader', { name: '画面内容' }).waitFor()

  // The button stays where it was pressed, so the next row needs no aim.
  const addRow = page.locator('.canvas-v3-table-footer').getByRole('button', { name: '添加行' })
  const { x, y } = centreOf((await addRow.boundingBox())!)
  // The template brings three rows, so nine clicks lead to twelve. Each round waits for the new
  // count, from 4 to 12, before it clicks again.
  for (let rows = 3; rows < SHOTS.length; rows += 1) {
    await mouse.click(x, y)
    await page.getByText(`${rows + 1} 行 ·`).waitFor()
  }
  await app.screenshot('storyboard-rows')
  // Twelve presses reach the top from any row. One step down and one to the right then lead to the
  // second column of the first row.
  for (const _row of SHOTS) await keyboard.press('ArrowUp')
  await keyboard.press('ArrowDown')
  await keyboard.press('ArrowRight')
  for (const shot of SHOTS) {
    await keyboard.insertText(shot)
    // Enter also moves on to the row below, where the next text goes.
    await keyboard.press('Enter')
  }
  await app.screenshot('storyboard-written')
  // The last shot is typed last, so its presence in the saved canvas means that typing has been
  // saved to its end.
  const { nodes } = await untilCanvas(folder, (canvas) => JSON.stringify(canvas.nodes).includes('第乙个镜头'))
  const rows = (nodes[0] as DraftNodeOf<'table'>).data.rows
  expect(rows.map(({ cells }) => Object.values(cells)[1])).toEqual(SHOTS)

  // The whole table is wider than the window. Its card shows eight rows; a double click edits the cell under it.
  await page.getByRole('button', { name: '显示全部' }).click()
  const card = await placeOfNode(app, nodes[0]!)
  // This point lies on the fourth row, as the text awaited below confirms. The changed row must
  // later stay out of the prompt like the others.
  await mouse.dblclick(card.x + card.width * 0.2, card.y + card.height * 0.5)
  await page.getByRole('grid').waitFor()
  await keyboard.type('，远景')
  await untilCanvas(folder, (canvas) => JSON.stringify(canvas.nodes).includes('第四个镜头的画面，远景'))
  await page.getByRole('grid').hover()
  // Scrolls far enough down for the eleventh row to be drawn; its port can be found only then.
  await mouse.wheel(0, 2000)
  const port = page.locator(`[data-canvas-v3-connection-port-id="${TABLE_ROW_OUTPUT_PREFIX}${rows[10]!.id}"]`)
  await port.waitFor()
  await app.screenshot('storyboard-port')
  const free = await canvasPoint(app, 0.97, 0.5)
  // Releasing the line on free canvas creates the node, already linked to the row.
  const picture = await nodeAddedBy(folder, async () => drag(app, centreOf((await port.boundingBox())!), free))
  await app.screenshot('storyboard-linked')
  expect(picture.data.kind).toBe('image')
  await editorOf(app)
    .getByRole('group', { name: /第 11 行/ })
    .waitFor()

  const { buy, inputSent } = studioOf(app, folder, FIRST_PATH)
  await chooseModel(app, FIRST_PATH.picture.model)
  await writePrompt(app, '按这一行画')
  await buy(picture, FIRST_PATH.picture)
  const { prompt } = await inputSent()
  // The row has six cells and thus five bars. The bar right after 时长 belongs to it, since its
  // first cell is empty.
  expect(prompt).toContain('文本内容「镜号 | 画面内容 | 景别 | 运镜 | 台词 / 声音 | 时长 | 第甲个镜头的画面 | | | |」')
  // Filters all twelve texts by the sent prompt, so a neighbouring row that slipped in would show
  // up in the list.
  expect(SHOTS.filter((shot) => (prompt as string).includes(shot))).toEqual([SHOTS[10]])
  expect(app.pageErrors).toEqual([])
})

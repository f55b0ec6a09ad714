/*
 * Lets the assistant append to one text node while the user types in another and pans the canvas,
 * then undoes the task. The typed text, the caret and the saved canvas show whether either side
 * disturbed the other.
 */
import { expect, it } from 'vitest'
import { startApplication } from '../support/application.ts'
import { canvasPoint, centreOf, createNode, placeOfNode, untilCanvas } from '../support/canvas.ts'
import { controlOf } from '../support/generation.ts'
import { addProject, signIn, untilSaved } from '../support/user.ts'

it('changes a node while the user types in another one and pans, and takes the whole task back', async () => {
  const app = await startApplication({ screen: { width: 1500, height: 920 }, assistant: true })
  await signIn(app)
  const folder = await addProject(app)
  const mine = await createNode(app, folder, '文本')
  const other = await createNode(app, folder, '文本')
  const panel = app.page.getByRole('complementary', { name: '助手' })
  const blank = await canvasPoint(app, 0.6, 0.9)
  // Gives undefined for a node that is absent or has no text, so a wait simply goes on.
  const textOf = (id: string) => (canvas: Awaited<ReturnType<typeof untilCanvas>>) =>
    (canvas.nodes.find((node) => node.id === id)?.data as { text?: string } | undefined)?.text

  // Leaves any open editor first, then looks up the node's present place, as panning moves it.
  // Typing goes to the focused element, hence the wait.
  async function open(node: typeof mine): Promise<void> {
    await app.page.keyboard.press('Escape')
    await app.page.mouse.click(blank.x, blank.y)
    const { x, y } = centreOf(await placeOfNode(app, node))
    await app.page.mouse.dblclick(x, y)
    await app.page.locator('textarea.canvas-v3-editor-input:focus').waitFor()
  }

  await open(other)
  await app.page.keyboard.type('Alpha')
  await app.page.mouse.click(blank.x, blank.y)
  await untilSaved(app)
  // Points into the result of the search, whose first match is the node with "Alpha"; the other
  // node is still empty.
  const nodeRef = { $result: 'canvas_find_nodes', path: 'nodes.0.nodeRef' }
  const append = (text: string) => ({ calls: [{ name: 'canvas_append_text', arguments: { nodeRef, text } }] })
  await controlOf(app).script([
    { calls: [{ name: 'canvas_find_nodes', arguments: { query: 'Alpha' } }] },
    ...['1', '2', '3'].map(append),
    { answer: '写好了。' },
  ])
  await panel.locator('textarea').fill('写三次')
  await panel.locator('textarea').press('Enter')

  await open(mine)
  // The wheel acts where the pointer is, so it has to rest on the blank canvas.
  await app.page.mouse.move(blank.x, blank.y)
  let typed = ''
  while ((await panel.getByText('写好了。').count()) === 0) {
    typed += 'abcde'
    await app.page.keyboard.type('abcde', { delay: 40 })
    // Pans after every 25 characters, by -40 at 25 and by 40 at 50, so the canvas stays near its
    // place.
    if (typed.length % 25 === 0) await app.page.mouse.wheel(0, typed.length % 50 === 0 ? 40 : -40)
  }
  const editor = app.page.locator('textarea.canvas-v3-editor-input:focus')
  expect(await editor.inputValue()).toBe(typed)
  expect(await editor.evaluate((element: HTMLTextAreaElement) => element.selectionStart)).toBe(typed.length)
  await untilCanvas(folder, (canvas) => textOf(other.id)(canvas) === 'Alpha123')

  await panel.getByRole('button', { name: '撤销画布改动' }).click()
  await panel.getByText('已撤销助手对画布的修改。').waitFor()
  // One undo takes back all three appends, "Alpha123" to "Alpha", and leaves the user's text
  // alone.
  const undone = await untilCanvas(folder, (canvas) => textOf(other.id)(canvas) === 'Alpha')
  expect(textOf(mine.id)(undone)).toBe(typed)
  expect(app.pageErrors).toEqual([])
})

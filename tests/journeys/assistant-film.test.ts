/*
 * Takes the assistant from a script to finished media on a personal canvas: two picture drafts are
 * placed, undone and placed again, then one picture is agreed to, one declined, and a video is
 * agreed to. `ask` sends the words and `approve` gives the consent, while the results are read
 * from the saved canvas, the shown balance and the requests that `controlOf` lists. The video is
 * left to finish from the home page, and the canvas is opened again afterwards to find the
 * assistant's closing words.
 */
import { expect, it } from 'vitest'
import { startApplication } from '../support/application.ts'
import { readSavedCanvas, untilCanvas } from '../support/canvas.ts'
import { controlOf, shownBalance } from '../support/generation.ts'
import { canvasShown, createPersonalCanvas, register } from '../support/user.ts'

const SCRIPT = '把剧本做成分镜：清晨，海边的老灯塔。守塔人推开木门。'

it('makes a storyboard, takes it back, and generates what the user agrees to, also while nobody looks', async () => {
  const app = await startApplication({ assistant: true })
  await register(app)
  const folder = await createPersonalCanvas(app)
  const panel = app.page.getByRole('complementary', { name: '助手' })
  const inPanel = (name: string | RegExp) => panel.getByRole('button', { name, exact: true })
  const countDone = () =>
    readSavedCanvas(folder).nodes.filter(({ data }) => 'runStatus' in data && data.runStatus === 'done').length
  async function ask(text: string, answer: string): Promise<void> {
    // A stop button that is still there means a running task, and a message sent into one waits
    // for a choice instead of starting its own turn.
    await inPanel('停止任务').waitFor({ state: 'detached' })
    await panel.locator('textarea').fill(text)
    await panel.locator('textarea').press('Enter')
    await panel.getByText(answer).last().waitFor()
  }
  /** A press in the card's first moment counts for nothing. */
  async function approve(): Promise<void> {
    await inPanel(/^生成 · /).waitFor()
    await app.page.waitForTimeout(700)
    await inPanel(/^生成 · /).click()
  }

  await ask(SCRIPT, '2 个图片草稿已经放在画布上')
  await inPanel('撤销画布改动').click()
  await panel.getByText('已撤销助手对画布的修改。').waitFor()
  await untilCanvas(folder, ({ nodes }) => nodes.length === 0)
  expect(await inPanel('撤销画布改动').count()).toBe(0)

  await ask(SCRIPT, '2 个图片草稿已经放在画布上')
  // The same answer may still stand in the thread from the first time, so the button's return is
  // the better sign that the new drafts are placed.
  await inPanel('撤销画布改动').waitFor()
  await ask('生成这些草稿', '生成图片前确认')
  expect(await panel.locator('blockquote').innerText()).toBe('清晨，海边的老灯塔。')
  await approve()
  await panel.locator('blockquote', { hasText: '守塔人推开木门。' }).waitFor()
  await inPanel('不生成').click()
  await panel.getByText('生成了 1 个素材').waitFor()

  await ask('用「镜头1」做视频：镜头缓慢推进', '生成视频前确认')
  await approve()
  await app.page.getByRole('button', { name: '回到首页' }).click()
  // One picture and one video make 2. The count comes from the file on disk, since the home page
  // does not show the canvas.
  await expect.poll(countDone).toBe(2)
  // A picture for 3 points, a video for 13, and the turns.
  await expect.poll(() => shownBalance(app)).toBeLessThan(984)
  await app.page.locator('.welcome-recent-list button').click()
  await canvasShown(app)
  await panel.getByText('已生成 1 个素材，并保存在画布上。').waitFor()
  // Two requests for three cards: the declined picture must not have sent one, and leaving the
  // canvas must not have sent one twice.
  const runs = await controlOf(app).requests({ method: 'POST', path: '/runtime/v2/generation-runs' })
  expect(runs).toHaveLength(2)
  // Together with the poll above, this holds the balance between 983 and 984, both excluded.
  expect(await shownBalance(app)).toBeGreaterThan(983)
  expect(app.pageErrors).toEqual([])
})

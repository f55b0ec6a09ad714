/*
 * Holds a conversation with the assistant in the running application, where `control.script` lays
 * down beforehand what the model will say. It covers an answer that arrives in pieces, a very long
 * message, two messages sent during a running task, a stop, and a restart after which the thread
 * is still there. A script has to be set before the message that sets it off, and its entries
 * stand in the order in which the turns start.
 */
import { expect, it } from 'vitest'
import { startApplication } from '../support/application.ts'
import { controlOf } from '../support/generation.ts'
import { addProject, canvasShown, signIn } from '../support/user.ts'

const ANSWER = '可以叫**《雨夜便利店》**，也可以叫《最后一班车》。'

it('answers beside the canvas, takes messages while it works, and remembers all of it', async () => {
  const app = await startApplication({ screen: { width: 1280, height: 720 }, assistant: true })
  await signIn(app)
  await addProject(app)
  const control = controlOf(app)
  const panel = () => app.page.getByRole('complementary', { name: '助手' })
  const field = () => panel().locator('textarea')
  const inPanel = (name: string) => panel().getByRole('button', { name, exact: true })
  async function say(text: string): Promise<void> {
    await field().fill(text)
    await field().press('Enter')
    // Waits for the message to be taken in, not for an answer, so that the caller can act while
    // the task is still running.
    await panel().locator('[data-fate="sending"]').waitFor({ state: 'detached' })
  }

  /** The task has ended and left this answer. */
  async function answered(text: string): Promise<void> {
    await panel().getByText(text).waitFor()
    await inPanel('停止任务').waitFor({ state: 'detached' })
  }

  // The words appear while the model still speaks.
  await control.script([{ answer: ANSWER, pieceLength: 3, pauseMs: 800 }])
  await say('写两个片名')
  // These three characters are the whole first piece. Nine pieces with 800 ms between them leave
  // several seconds in which the stop button must be there.
  await panel().getByText('可以叫', { exact: false }).waitFor()
  expect(await inPanel('停止任务').count()).toBe(1)
  await panel().locator('strong', { hasText: '《雨夜便利店》' }).waitFor()
  await answered('也可以叫')

  // Six characters 3334 times over make 20,004, the number that the folded message has to show.
  const script = '雨下得很大。'.repeat(3334)
  await control.script([{ answer: '读完了。' }])
  await say(script)
  await answered('读完了。')
  expect(await panel().locator('.chat-unfold').innerText()).toContain('20,004')

  // What is said while it works waits for a choice.
  await control.script([
    { answer: '慢'.repeat(2_000), pieceLength: 2, pauseMs: 200 },
    { answer: '一首诗。' },
    { answer: '排队的做完了。' },
  ])
  // The slow answer has 1000 pieces with 200 ms between them, over three minutes in all, so it is
  // still running when the other messages come and when it is stopped.
  await say('慢慢写')
  await inPanel('停止任务').waitFor()
  await say('做完再数一遍字数')
  await inPanel('排队').click()
  await panel().getByText('排队 1').waitFor()
  await say('另外写一首诗')
  await inPanel('新建对话').last().click()
  await answered('一首诗。')
  await panel().locator('.chat-title').click()
  // The list names the first conversation after its first message. The way back is needed because
  // the poem was answered in a conversation of its own.
  await app.page.getByRole('dialog', { name: '对话列表' }).getByTitle('写两个片名').click()
  await panel().getByText('已在另一个对话中处理').waitFor()
  await app.screenshot('assistant-choices')
  await inPanel('停止任务').click()
  await panel().getByText('任务已停止，已完成的内容仍然保留。').waitFor()
  // The queued message is started by hand after the stop, and takes the third entry of the script
  // because the poem has used the second.
  await inPanel('开始下一个').click()
  await answered('排队的做完了。')
  await app.screenshot('assistant-queue-done')

  await app.quit()
  await app.launch()
  await app.page.locator('.welcome-recent-list button').click()
  await canvasShown(app)
  await panel().getByText('排队的做完了。').waitFor()
  await app.screenshot('assistant-next-day')
  expect(app.pageErrors).toEqual([])
})

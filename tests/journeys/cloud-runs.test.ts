/*
 * Takes the assistant through one long session with its loop switched off: it answers, changes the
 * canvas, asks a question, is stopped, and survives a killed application. Each step first gives
 * the local service a script of replies, then types into the panel and checks what the panel and
 * the saved canvas show. The steps share one application and build on each other, so their order
 * matters. The last part leaves two runs open on two canvases and picks both up after the restart.
 */
import { expect, it } from 'vitest'
import { CLOSE, OPEN } from '#main/assistant/records/clarifications/prompt.ts'
import { type Application, startApplication } from '../support/application.ts'
import { readSavedCanvas, untilCanvas } from '../support/canvas.ts'
import { controlOf } from '../support/generation.ts'
import { addProject, canvasShown, createPersonalCanvas, openCanvas, signIn } from '../support/user.ts'

// Without the loop the service itself carries out what the user asks for.

const STORY = '从前有一扇门，门后是一片海。'
/**
 * Slow enough to be interrupted: 20 times 14 characters make 280, or 70 pieces of 4, and 70 pauses
 * of 200 ms last about 14 seconds.
 */
const SLOW = { thought: '先想一个开头。', answer: STORY.repeat(20), pieceLength: 4, pauseMs: 200 }
const QUESTION = { question: '画哪一种门？', choices: ['木门', '铁门', '其他想法'] }
const ASKS = { answer: `${OPEN}${JSON.stringify(QUESTION)}${CLOSE}` }

const calls = (name: string, given: object) => ({ calls: [{ name: `tessary_${name}`, arguments: given }] })
const LOOKS = calls('canvas_query_nodes', { limit: 8, order: 'canvas-order' })
/**
 * Stands for a value inside an earlier query's result, because the digest and node reference are
 * not known when the script is written.
 */
const read = (path: string) => ({ $result: 'tessary_canvas_query_nodes', path })
const snapshotDigest = read('snapshotDigest')
const DOOR = calls('canvas_create_node', { kind: 'text', content: '一扇门。', snapshotDigest })
const SHOWS_DOOR = calls('canvas_focus_nodes', { nodeRefs: [read('descriptors.0.nodeRef')], snapshotDigest })

function panelOf(app: Application) {
  // Looks up `app.page` at every call instead of keeping a locator, so the same helpers still work
  // after the application is launched again.
  const panel = () => app.page.getByRole('complementary', { name: '助手' })
  const button = (name: string) => panel().getByRole('button', { name, exact: true })
  async function say(text: string): Promise<void> {
    await panel().locator('textarea').fill(text)
    await panel().locator('textarea').press('Enter')
    await panel().locator('[data-fate="sending"]').waitFor({ state: 'detached' })
  }
  return {
    panel,
    button,
    say,
    /** The task has ended and left this answer. */
    async answered(text: string): Promise<void> {
      await panel().getByText(text).first().waitFor()
      await button('停止任务').waitFor({ state: 'detached' })
    },
  }
}

it('answers, asks and stops on every kind of canvas, and goes on after a crash', async () => {
  const env: NodeJS.ProcessEnv = { TESSARY_ASSISTANT_LOOP: 'off' }
  const app = await startApplication({ screen: { width: 1280, height: 720 }, assistant: true, env })
  const { answered, button, panel, say } = panelOf(app)
  const control = controlOf(app)
  await signIn(app)

  const folder = await createPersonalCanvas(app)
  await control.script([
    { thought: '先看看。', ...calls('canvas_read_context', {}) },
    calls('present_prompt', { kind: 'prompt', content: '门后是一片海', label: '门' }),
    { thought: '画布是空的。', answer: '画布还是空的。', pieceLength: 2, pauseMs: 100 },
  ])
  await say('画布上有什么？')
  await answered('画布还是空的。')
  expect(await panel().locator('figure').innerText()).toContain('门后是一片海')
  await app.screenshot('cloud-answer')
  expect(await button('逐步确认').count()).toBe(1)
  expect(
    await panel()
      .getByText(/^上下文 \d+%$/)
      .count(),
  ).toBe(1)

  // The door is created before the question is asked, and the last three replies follow the user's
  // choice. The second look is needed because the canvas was empty at the first, so only now is
  // there a `descriptors.0` to focus.
  await control.script([LOOKS, DOOR, ASKS, LOOKS, SHOWS_DOOR, { answer: '好，画木门。' }])
  await say('画一扇门')
  await button('木门').click()
  await answered('好，画木门。')
  expect(readSavedCanvas(folder).nodes).toMatchObject([{ data: { text: '一扇门。' } }])
  await app.screenshot('cloud-door')
  await button('撤销画布改动').click()
  await panel().getByText('已撤销助手对画布的修改。').waitFor()
  await untilCanvas(folder, ({ nodes }) => nodes.length === 0)
  await button('撤销画布改动').waitFor({ state: 'detached' })

  await control.script([{ ...SLOW, answer: STORY.repeat(500) }])
  await say('讲个故事')
  await panel().getByText('从前有一扇门').waitFor()
  await button('停止任务').click()
  await panel().getByText('任务已停止，已完成的内容仍然保留。').waitFor()
  await app.screenshot('cloud-stopped')

  await addProject(app)
  await control.script([ASKS])
  await say('画一扇门')
  await button('木门').waitFor()
  await createPersonalCanvas(app)
  await control.script([SLOW])
  await say('再讲个故事')
  await panel().getByText('从前有一扇门').waitFor()
  await app.kill()

  env.TESSARY_ASSISTANT_LOOP = ''
  await app.launch()
  // Holds only the reply to the choice. The full story awaited on the other canvas is not scripted
  // again, so it must come from the run that was going on at the kill.
  await control.script([{ answer: '好，画木门。' }])
  await app.page.locator('.welcome-recent-list button', { hasText: '短片' }).click()
  await canvasShown(app)
  await button('木门').click()
  await answered('好，画木门。')
  await openCanvas(app, '画布 2')
  await answered(SLOW.answer)
  await app.screenshot('cloud-next-start')
  expect(app.pageErrors).toEqual([])
})

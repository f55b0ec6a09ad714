import { describe, expect, it } from 'vitest'
import { OPEN, CLOSE } from '#main/assistant/records/clarifications/prompt.ts'
import { startHeadless } from '../support/headless/application.ts'
import { createPersonalCanvas, openCanvas, showConversations, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

// Tasks that the service carries out, in the real main process.

const STARTS = { method: 'POST', path: '/runtime/process-streams' }
const QUESTION = { question: '画哪一种门？', choices: ['木门', '铁门', '其他想法'] }
const SLOW = { thought: '先想想。', answer: '从前有一扇门，门后是一片海。'.repeat(12), pieceLength: 4, pauseMs: 60 }

async function openCloudTasks() {
  const env: NodeJS.ProcessEnv = { TESSARY_ASSISTANT_LOOP: 'off' }
  const app = await startHeadless({ env })
  await signIn(app)
  const canvas = await createPersonalCanvas(app)
  const title = canvas.title()

  async function converse(shown = canvas) {
    const conversation = await showConversations(app, shown)
    const { state } = conversation
    const run = () => state().runs[state().thread?.runIds.at(-1) ?? '']
    const messages = () => state().thread?.messages.map(({ role, body }) => `${role}: ${body}`)
    async function begin(question: string) {
      app.page.assistant.sending.type(question)
      await app.page.assistant.sending.send()
      const answer = () => run()?.items.find(({ kind }) => kind === 'final-answer')?.content
      await until('the beginning of the answer', () => (answer()?.length ?? 0) > 8)
    }
    return { ...conversation, run, messages, begin }
  }
  return { app, env, title, converse }
}

describe('a task that the service carries out', () => {
  it('asks its question, and goes on with the answer', async () => {
    const { app, converse } = await openCloudTasks()
    const { ask, run, messages } = await converse()
    app.service.script([
      { answer: `我需要先知道：\n${OPEN}${JSON.stringify(QUESTION)}${CLOSE}` },
      { answer: '画好了木门。' },
    ])
    const { sending, tasks } = app.page.assistant
    sending.type('画一扇门')
    await sending.send()
    const { clarification, runId } = await until('the question', () => run()?.clarification && run())
    expect(clarification).toMatchObject({ question: QUESTION.question })
    const { choices, clarificationId } = clarification!
    await tasks.answer(runId, clarificationId, { optionId: choices[0]!.choiceId })
    await until('the answer', () => run()?.status === 'succeeded' && messages()?.length === 4)
    expect(messages()).toEqual([
      'user: 画一扇门',
      'assistant: 我需要先知道：\n\n画哪一种门？',
      'user: 木门',
      'assistant: 画好了木门。',
    ])
    expect(app.service.requests(STARTS)).toHaveLength(2)
    expect(run()?.contextUsage).toMatchObject({ measurement: 'provider-admission' })
    app.service.script([{ answer: '不客气。' }])
    await ask('谢谢')
  })

  it('is stopped in the middle of its answer, and its thread takes the next one', async () => {
    const { app, converse } = await openCloudTasks()
    const { ask, begin, run } = await converse()
    app.service.script([SLOW, { answer: '好。' }])
    await begin('讲个故事')
    await app.page.assistant.tasks.stop(run()!.runId)
    await until('the end', () => run()?.status === 'canceled')
    await ask('换一个')
    expect(run()).toMatchObject({ status: 'succeeded' })
  })

  it('comes to its end after a crash, also where the loop takes new tasks', async () => {
    const { app, env, title, converse } = await openCloudTasks()
    const { begin } = await converse()
    app.service.script([SLOW])
    await begin('讲个故事')
    await app.kill()
    env.TESSARY_ASSISTANT_LOOP = ''
    await app.launch()
    const { run, messages, state } = await converse(await openCanvas(app, title))
    await until('the end', () => run()?.status === 'succeeded' && messages()?.length === 2)
    expect(messages()).toEqual(['user: 讲个故事', `assistant: ${SLOW.answer}`])
    expect(state().canvas?.routesNewTasks).toBe(true)
    expect(app.service.requests(STARTS)).toHaveLength(1)
  })
})

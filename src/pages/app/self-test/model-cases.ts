/*
 * Checks that the account can be reached, then has the signed-in model write a text on the seat's
 * canvas. The message takes the same conversation and sending as the app's assistant, and the
 * result is looked for in the saved file, not in the answer. The second case polls the
 * conversation until its task ends, fails or asks for consent.
 */
import { TERMINAL_STATUSES } from '#shared/assistant/runtime/run-terms.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { createAssistantPlace } from '../assistant/place.ts'
import type { Case, Seat } from './self-test.ts'
import { until } from './until.ts'

/**
 * Four minutes, as the failure sentence says; the default limit of `until` is one minute.
 */
const TASK_LIMIT_MS = 240_000

/** One task with the user's model. It costs points. Nothing here agrees to a generation. */
export function modelCases(getSeat: () => Seat): readonly Case[] {
  return [
    {
      title: '连接账号',
      async run() {
        const { account, settings } = getSeat().app
        const { hasAccessCredential, hasRefreshCredential } = settings.getSnapshot().cloud.session
        // Either credential is enough to go on; `refresh` then shows whether it still works.
        if (!hasAccessCredential && !hasRefreshCredential) throw new Error('没有登录账号，请先在应用中登录。')
        if (!(await account.refresh())) throw new Error('无法连接云服务，或登录已经失效。')
        return '账号可以使用。'
      },
    },
    {
      title: '用已登录的模型写一段文字',
      async run() {
        const { app, assistant, canvas, projectKey } = getSeat()
        const { conversation, sending } = app.assistant
        const { host, undo } = assistant
        conversation.show(createAssistantPlace({ canvas, host, undo, projectKey, getChatCanvas: () => null }))
        await until('助手没有准备好。', () => conversation.getSnapshot().phase === 'ready')
        // Random, so finding it in the file points to this task: "self" and ten hexadecimal
        // digits.
        const word = `self${crypto.randomUUID().replaceAll('-', '').slice(0, 10)}`
        sending.type(`写一段文字：${word}`)
        await sending.send()
        const run = await until(
          '任务没有在四分钟内结束。',
          () => {
            // An error thrown in here passes straight through `until` and ends the waiting before
            // the time limit.
            const { problem, runs } = conversation.getSnapshot()
            if (problem) throw new Error(problem)
            // Undefined until a run appears, which keeps the polling going.
            const [task] = Object.values(runs)
            if (task?.interrupted) throw new Error('任务中断了。')
            if (task?.status === 'waiting-confirmation') throw new Error('任务在等待用户同意，自测不会同意任何费用。')
            return task && isOneOf(task.status, TERMINAL_STATUSES) && task
          },
          TASK_LIMIT_MS,
        )
        // A terminal status can also be a failure, so the end of the waiting proves nothing yet.
        if (run.status !== 'succeeded') throw new Error(`任务没有完成（${run.status}）。`)
        if (!(await canvas.saveAll())) throw new Error('画布没有保存成功。')
        const scope = { ...host.getAssistantCanvasScope!()!, threadId: 'self-test', runId: 'self-test' }
        const saved = await app.bridge.readSelfTestCanvas({ scope })
        if (!JSON.stringify(saved?.nodes ?? []).includes(word)) throw new Error('保存的文件里没有任务写的文字。')
        return '保存的文件里有任务写的文字。'
      },
    },
  ]
}

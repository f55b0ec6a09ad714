/*
 * Lets the model of a service run call tools that are answered without the page's canvas. Each
 * scripted turn makes one call, and the test checks both sides: the thread as the user sees it,
 * and the results posted back to the service in the order of the calls.
 */
import { expect, it } from 'vitest'
import { summaryOf } from '#main/assistant/cloud-agent/actions/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { startHeadless } from '../support/headless/application.ts'
import { createPersonalCanvas, showConversations, signIn } from '../support/headless/user.ts'

it('a run of the service has the main process answer the calls that need no page', async () => {
  const app = await startHeadless({ env: { TESSARY_ASSISTANT_LOOP: 'off' } })
  await signIn(app)
  const { ask, state } = await showConversations(app, await createPersonalCanvas(app), summaryOf)
  const call = (name: string, given: object) => ({ calls: [{ name: `tessary_${name}`, arguments: given }] })
  // The second title is refused with ARGUMENTS_INVALID, so the thread keeps 海报配色. The refusal does
  // not end the run: the prompt and the final answer still follow.
  app.service.script([
    call('canvas_read_context', {}),
    call('canvas_read_node_capabilities', { kind: 'image' }),
    call('thread_suggest_title', { title: '海报配色' }),
    call('thread_suggest_title', { title: '海' }),
    call('present_prompt', { kind: 'prompt', content: '一片海', label: '海' }),
    { answer: '一扇门。' },
  ])
  await ask('给海报换个颜色')
  expect(state().thread).toMatchObject({
    title: '海报配色',
    messages: [{ role: 'user' }, { presentationArtifacts: [{ content: '一片海', label: '海' }] }, { body: '一扇门。' }],
  })
  const posted = app.service.requests({ method: 'POST' }).filter(({ path }) => path.endsWith('/result'))
  // Five calls give five results; the last turn only answers and posts none.
  expect(posted.map(({ body }) => JSON.parse(asRecord(body).resultText as string))).toMatchObject([
    { canvasSummary: { summary: '画布' } },
    { capabilityView: { kind: 'image' } },
    { status: 'succeeded' },
    { status: 'rejected', reasonCode: 'ARGUMENTS_INVALID' },
    { status: 'succeeded' },
  ])
})

/*
 * Runs a headless application whose service holds the first task, so that a second message is sent
 * while the thread is still busy. The test queues that message through the choice it waits for,
 * lets the first task go on, and expects two runs that end with the second scripted answer.
 */
import { expect, it } from 'vitest'
import { startHeadless } from '../support/headless/application.ts'
import { addProject, seatAssistant, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

it('a message that waited for a run of the service becomes the next one', async () => {
  const app = await startHeadless({ env: { TESSARY_ASSISTANT_LOOP: 'off' } })
  await signIn(app)
  await seatAssistant(app, await addProject(app))
  const { conversation, sending, tasks } = app.page.assistant
  const thread = () => conversation.getSnapshot().thread
  app.service.script([{ answer: '从前有座山。' }, { answer: '山上有只猫。' }])
  // Set before anything is sent: without the hold, the first run could end early and the second
  // text would start at once.
  app.service.addFault({ method: 'POST', path: '/runtime/process-streams', kind: 'hold-task' })
  for (const text of ['讲个故事', '再加一只猫']) {
    sending.type(text)
    await sending.send()
  }
  const isOpen = ({ state }: { readonly state: string }) => state === 'waiting-choice'
  const { submissionId } = await until('the choice', () => thread()?.submissions.find(isOpen))
  await tasks.choose(submissionId, 'queued-task')
  app.service.release()
  await until('the end of both', () => thread()?.runIds.length === 2 && thread()?.activeRunId === null)
  expect(thread()!.messages.at(-1)).toMatchObject({ body: '山上有只猫。' })
})

/*
 * Checks that a purchase survives the app being killed between paying and learning the task's id.
 * The service holds its answer to the submission, the app is killed, and only then is the answer
 * released. After a relaunch the picture must arrive, with its price taken once and one paid
 * request on record.
 */
import { expect, it } from 'vitest'
import { startApplication } from '../support/application.ts'
import { controlOf, shownBalance, startRun, untilNode } from '../support/generation.ts'
import { studioOf, V2_PATH } from '../support/studio.ts'
import { until } from '../support/until.ts'
import { addProject, openCanvas, signIn } from '../support/user.ts'

it('fetches a paid picture whose task it never heard of before it was killed, without paying again', async () => {
  const app = await startApplication({ serviceOptions: ['--task-ms', '0'] })
  await signIn(app)
  const folder = await addProject(app)
  const { compose, paidRequests, untilDelivered } = studioOf(app, folder, V2_PATH)
  const balance = await shownBalance(app)
  const node = await compose(V2_PATH.picture, '雪山下的湖')
  await controlOf(app).addFault({ ...V2_PATH.submit, kind: 'hold' })
  await startRun(app)
  await until('the paid request', async () => (await paidRequests())[0]?.status)
  // The saved node has an execution key but no task id, which is the state the relaunched app has
  // to recover from.
  expect(await untilNode(folder, node, (data) => data.runExecutionKey)).not.toHaveProperty('runAsyncTaskId')
  await app.kill()
  await controlOf(app).release()

  await app.launch()
  await openCanvas(app, '画布 1')
  await untilDelivered(node)
  await expect.poll(() => shownBalance(app)).toBe(balance - V2_PATH.picture.price)
  expect(await paidRequests()).toHaveLength(1)
})

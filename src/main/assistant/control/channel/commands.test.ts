import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { RUN, THREAD } from '../../records/runs/testing.ts'
import { startMainRuntime } from '../testing.ts'

it.each([
  ['archive-thread', { state: 'archived', activeRunId: null, submissions: [] }],
  ['delete-thread', { state: 'deleted', activeRunId: null, submissions: [] }],
] as const)('%s stops the task of the thread first, and lets nothing wait behind it', async (type, thread) => {
  const { ask, router, say } = startMainRuntime(temporaryFolder())
  await say('m1', '画海')
  await say('m2', '再亮一点')
  expect(await ask({ type, scope: THREAD })).toMatchObject({ status: 'updated', projection: { thread } })
  expect((await router.runStore.getRun({ scope: RUN }))?.stopIntent).toMatchObject({ reason: 'user-stop' })
})

it('a queued message whose answer was lost is no task of its own when it is sent again', async () => {
  const { answer, ask, say } = startMainRuntime(temporaryFolder())
  const context = { scope: THREAD, safeCanvasSummary: {} }
  await say('m1', '画海')
  await say('m2', '再亮一点')
  await ask({ type: 'choose-submission', submissionId: 'm2', choice: 'queued-task', ...context })
  await answer('海画好了。')
  expect(await say('m2', '再亮一点')).toMatchObject({
    status: 'waiting-choice',
    projection: { thread: { activeRunId: null } },
  })
  expect(await ask({ type: 'start-next', ...context })).toMatchObject({ status: 'started' })
})

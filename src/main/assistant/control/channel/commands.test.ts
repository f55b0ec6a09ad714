/*
 * Drives the main runtime through its command channel and looks at the projections that come back.
 * Each test sends the first message to start a task, and the tests differ in what follows: putting
 * the thread away, sending a lost message again, or copying the thread.
 */
import { expect, it } from 'vitest'
import type { OpenThread } from '#shared/bridge/assistant-projection.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { RUN, THREAD } from '../../records/runs/testing.ts'
import { CANVAS_SCOPE, startMainRuntime } from '../testing.ts'

it.each([
  ['archive-thread', { state: 'archived', activeRunId: null, submissions: [] }],
  ['delete-thread', { state: 'deleted', activeRunId: null, submissions: [] }],
] as const)('%s stops the task of the thread first, and lets nothing wait behind it', async (type, thread) => {
  const { ask, router, say } = startMainRuntime(temporaryFolder())
  await say('m1', '画海')
  await say('m2', '再亮一点')
  // The projection is that of the thread itself, so it is still read after archiving and deletion.
  // It shows the end state: no active run, and the second message gone from the queue.
  expect(await ask({ type, scope: THREAD })).toMatchObject({ status: 'updated', projection: { thread } })
  expect((await router.runStore.getRun({ scope: RUN }))?.stopIntent).toMatchObject({ reason: 'user-stop' })
})

it('a queued message whose answer was lost is no task of its own when it is sent again', async () => {
  const { answer, ask, say } = startMainRuntime(temporaryFolder())
  const context = { scope: THREAD, safeCanvasSummary: {} }
  await say('m1', '画海')
  await say('m2', '再亮一点')
  // With this choice the second message stays in the queue after the first task has ended.
  await ask({ type: 'choose-submission', submissionId: 'm2', choice: 'queued-task', ...context })
  await answer('海画好了。')
  // By now the last run belongs to m1 and no task works, so only the open submission m2 keeps this
  // from starting a second task for the same message.
  expect(await say('m2', '再亮一点')).toMatchObject({
    status: 'waiting-choice',
    projection: { thread: { activeRunId: null } },
  })
  expect(await ask({ type: 'start-next', ...context })).toMatchObject({ status: 'started' })
})

it('a thread is copied to another canvas with what it says, and can be renamed there', async () => {
  const { ask, say } = startMainRuntime(temporaryFolder())
  await say('m1', '画海')
  const targetCanvasScope = { ...CANVAS_SCOPE, canvasId: 'other', workflowScopeKey: 'other' }
  expect(await ask({ type: 'copy-thread', sourceScope: THREAD, targetCanvasScope })).toMatchObject({
    status: 'updated',
  })
  const opened = await ask({ type: 'open-canvas', canvasScope: targetCanvasScope })
  const thread = { title: '画海', activeRunId: null, runIds: [], messages: [{ messageId: 'm1', body: '画海' }] }
  expect(opened).toMatchObject({ projection: { canvas: { threads: [{ title: '画海' }] }, thread } })
  // The copy gets a new thread id, and the answer to the copy command names the source thread.
  // Opening the target canvas is how the test learns the new scope.
  const { scope } = (opened as { projection: { thread: OpenThread } }).projection.thread
  const renamed = await ask({ type: 'rename-thread', scope, title: '海边' })
  expect(renamed).toMatchObject({ status: 'updated', projection: { thread: { title: '海边' } } })
})

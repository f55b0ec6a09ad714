/*
 * Tests the queue of tasks and the receiver of messages sent during a run, both over a real
 * runtime store in a temporary folder. The store carries the state between calls: a queue built
 * later on the same store goes on from what an earlier one left there. The order of calls matters,
 * since a thread with a run that has not been settled gives no further task, so the tests settle
 * each run before they ask for the next.
 */
import { describe, expect, it } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import { encodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { CREATION, RUN, THREAD } from '../../records/runs/testing.ts'
import { createAssistantRuntimeStoreV1 } from '../../store/runtime-store.ts'
import { createActiveSubmissionReceiver } from './active-submission.ts'
import { createAssistantRuntimeQueueV1, type FreshRun } from './submission-queue.ts'

/**
 * Sets up one thread and the helpers that share it. The counter and the list of started runs live
 * here, so several queues of one test draw different ids and report their runs to the same list.
 */
async function open() {
  const runtimeStore = createAssistantRuntimeStoreV1({ ownedRoot: temporaryFolder() })
  const { threadStore } = runtimeStore
  await threadStore.createThread({ scope: THREAD, now: 1 })
  let lastId = 0
  const started: string[] = []
  // Does what a real start must do for the store: it creates the run under the id that the queue
  // chose and names the submission as the source of its goal. The id is noted first, so "started"
  // counts each call.
  const bind = async ({ runId, submissionId }: Pick<FreshRun<string>, 'runId' | 'submissionId'>) => {
    started.push(runId)
    const goal = { ...CREATION.goal, sourceMessageId: submissionId }
    await runtimeStore.createAndBindRun({ run: { ...CREATION, scope: { ...THREAD, runId }, goal } })
    return { runId }
  }
  // Pages are cut to one submission, so a queue that looked only at the first page would miss the
  // second task.
  const queueWith = (startFreshRun: (run: FreshRun<string>) => Promise<{ readonly runId: string }>) =>
    createAssistantRuntimeQueueV1({
      threadStore: { ...threadStore, readSubmissions: (page) => threadStore.readSubmissions({ ...page, limit: 1 }) },
      createId: (kind) => `${kind}-${(lastId += 1)}`,
      clock: () => 2_000,
      readCanvasReference: async () => 'canvas',
      startFreshRun,
    })
  // Ends a run as failed. The outcome does not matter to the queue tests, only that the thread is
  // free again.
  const settle = (runId: string) =>
    runtimeStore.settleRunAndThread({
      scope: { ...THREAD, runId },
      terminal: { status: 'failed', reasonCode: 'test', settledAt: 3_000 },
    })
  return { runtimeStore, threadStore, started, bind, queueWith, settle }
}

describe('the queue of a thread', () => {
  it('starts its tasks one after the other, on whatever page they stand', async () => {
    const { queueWith, bind, started, settle } = await open()
    const queue = queueWith(bind)
    const add = (body: string) => queue.receive({ scope: THREAD, body, classification: 'queued-task' })
    const [first, second] = [await add('画海'), await add('画山')]
    // The second task moves ahead of the first, so the order of starts is second, then first, then
    // "empty".
    await queue.reorder({ scope: THREAD, submissionId: second.submissionId, command: 'move-up' })
    const next = await queue.consumeNext({ scope: THREAD })
    expect(next).toMatchObject({ status: 'started', submission: { submissionId: second.submissionId } })
    expect(await queue.consumeNext({ scope: THREAD })).toEqual({ status: 'active-run' })
    await settle(started[0]!)
    expect(await queue.consumeNext({ scope: THREAD })).toMatchObject({ submission: { body: first.body } })
    await settle(started[1]!)
    expect(await queue.consumeNext({ scope: THREAD })).toEqual({ status: 'empty' })
  })

  it('goes on with the same run after each interruption', async () => {
    const { queueWith, bind, started, settle } = await open()
    // Builds a queue whose start does some work and then throws, as if the program had stopped at
    // that point. What "after" does decides how far the start got.
    const interrupted = (after: (run: FreshRun<string>) => Promise<unknown>) =>
      queueWith(async (run) => {
        await after(run)
        throw new Error('interrupted')
      })
    const { receive } = queueWith(bind)
    await receive({ scope: THREAD, body: '画海', classification: 'queued-task' })
    const reserved: string[] = []
    // The first interruption comes before a run exists: only the id has been handed out.
    const stop = interrupted(async ({ runId }) => reserved.push(runId)).consumeNext({ scope: THREAD })
    await expect(stop).rejects.toThrow('interrupted')
    // The second comes after the run was created but before the queue heard of it. That the ids
    // agree shows that the retry used the reserved id instead of drawing a new one.
    await expect(interrupted(bind).consumeNext({ scope: THREAD })).rejects.toThrow('interrupted')
    expect(started).toEqual(reserved)
    const completed = { status: 'started', submission: { state: 'consumed' }, run: { runId: reserved[0] } }
    // The run is already in the store, so this call completes the submission without another
    // start. The length of 2 at the end of the test confirms it: one start for each of the two
    // tasks.
    expect(await queueWith(bind).consumeNext({ scope: THREAD })).toMatchObject(completed)
    await settle(reserved[0]!)

    // A run may end before its task was marked.
    await receive({ scope: THREAD, body: '画山', classification: 'queued-task' })
    const quick = queueWith(async (run) => {
      const bound = await bind(run)
      await settle(run.runId)
      return bound
    })
    expect(await quick.consumeNext({ scope: THREAD })).toMatchObject({ submission: { state: 'consumed' } })
    expect(started).toHaveLength(2)
  })
})

describe('a message sent while a run works', () => {
  it('waits for one choice, with its media', async () => {
    const { runtimeStore } = await open()
    // Without an argument the receiver has no model runtime at all, which is the case of media
    // that cannot be prepared.
    const receiverWith = (prepareSubmissionMedia?: () => Promise<null>) =>
      createActiveSubmissionReceiver({
        runtimeStore,
        modelTaskRuntime: prepareSubmissionMedia ? { prepareSubmissionMedia } : null,
        createId: () => 's1',
        now: () => 2_000,
        fail: (reason, text) => {
          throw codedError(reason, text)
        },
      })
    const { receiveActive } = receiverWith()
    const message = { scope: THREAD, body: ' 再亮一点 ', attachmentRefs: [] as string[] }
    await expect(receiveActive(message)).rejects.toThrow('CONFLICT: active submission requires one current run')
    await runtimeStore.createAndBindRun({ run: CREATION })
    const target = { kind: 'image', nodeId: 'n1', createdAt: 1, label: '图', nodeTitle: '图' } as const
    const withImage = { ...message, attachmentRefs: [encodeAssistantAttachmentRef(target)!] }
    await expect(receiveActive(withImage)).rejects.toThrow('active submission media is unavailable')
    // A runtime that answers null is refused like a missing one. The plain message below is still
    // accepted, so the refused ones left nothing waiting on the run.
    await expect(receiverWith(async () => null).receiveActive(withImage)).rejects.toThrow('media is unavailable')
    const { submission } = await receiveActive(message)
    expect(submission).toMatchObject({ body: message.body, state: 'waiting-choice', targetRunId: RUN.runId })
    // The run already has a message waiting for its choice, and the fixed id "s1" would be used
    // twice. The refusal comes from the store, as its code shows.
    await expect(receiveActive(message)).rejects.toThrow('THREAD_STORE_')
  })
})

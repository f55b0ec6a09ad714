/*
 * Runs whole tasks against a scripted model service and checks what the runtime returns, what the
 * store keeps and what the service was asked. Most scenarios first script the model's turns, then
 * start a task and wait for its `completion`. That promise also resolves when a task stops for a
 * confirmation, so what happens after an approval has to be polled from the store, the thread or
 * `ownsRun`. A run is driven further by its scope, which is the thread's scope plus the run id.
 */
import { describe, expect, it, test } from 'vitest'
import { aTool } from '#main/assistant/loop/kernel/testing.ts'
import type { RunTools } from '#main/assistant/loop/canvas-tools/types.ts'
import { NORMAL_MAIN_ENTRY } from '#main/assistant/records/registry/revisions.ts'
import { encodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import { writePicture } from '#service/media/picture.ts'
import { pause } from '#shared/kit/waiting.ts'
import { createHarnessTaskRuntime } from '#main/assistant/loop/runtime/task-runtime.ts'
import { DEFAULT_LIMITS } from '#shared/settings/task-spending.ts'
import { connectRuntime, THREAD } from './assistant-tasks.ts'
import { EARLIER } from './generating-tasks.ts'

/**
 * Serves both as a filter for recorded requests and as the target of a fault.
 */
const TURNS = { method: 'POST', path: '/runtime/v2/model-turns' }
/**
 * A model turn that calls the `look` tool instead of answering, so the task needs a further
 * scripted turn to finish.
 */
const callLook = { calls: [{ name: 'look', arguments: {} }] }

it('answers the user, and leaves nothing behind', async () => {
  const { service, startProcess, messages, handles } = await connectRuntime()
  const { runtime, start } = startProcess()
  // The subscription is made before the task starts, so that its first notice is heard too.
  const heard: string[] = []
  let isOwned: boolean | undefined
  const unsubscribe = runtime.subscribeProgress(({ runId, reason }) => {
    heard.push(`${reason} ${runId}`)
    // Overwritten at each notice, so after the run it holds what was true at the last one.
    isOwned = runtime.ownsRun({ scope: { ...THREAD, runId: runId! } })
  })
  service.script([callLook, { answer: 'A door.' }])
  const { runId, completion } = await start('What is there?')
  // `start` resolves when the user's message is in the thread, while the answer is still to come.
  expect(await messages()).toEqual(['user: What is there?'])
  // The first run still holds the thread. The refused message must leave no trace either, which
  // the list of exactly two messages below confirms.
  await expect(start('Hello?', { sourceMessageId: 'm2' })).rejects.toThrow('START_REFUSED')
  expect(await completion).toMatchObject({ status: 'succeeded' })
  expect(await messages()).toEqual(['user: What is there?', 'assistant: A door.'])
  const scope = { ...THREAD, runId }
  // Polled, because `completion` by itself does not promise that the run has already been let go.
  await expect.poll(() => runtime.ownsRun({ scope })).toBe(false)
  expect(handles.open).toBe(0)
  // The number of notices is left open. The set only requires that each of them has the reason
  // `run` and names this run.
  expect(new Set(heard)).toEqual(new Set([`run ${runId}`]))
  // Whoever looks at the last notice sees that nobody works on the run any more.
  expect(isOwned).toBe(false)
  unsubscribe()
})

test('a task that cannot be prepared fails, and the thread is free for the next', async () => {
  const { startProcess, service, store } = await connectRuntime()
  const { start } = startProcess()
  // This offer was not obtained from `readExecutionModes`, and the cast gets it past the types, so
  // the failure arises while the task is being prepared.
  const changed = { mode: 'automatic', offerId: `execution-modes-${'0'.repeat(48)}` } as never
  // `start` itself still resolves here. The failure arrives through `completion`, with its reason
  // in `terminal`.
  const refused = await start('Hello', { executionMode: changed })
  const reasonCode = 'main-task-preparation-failed'
  expect(await refused.completion).toMatchObject({ status: 'failed', terminal: { reasonCode } })
  // A leftover active run would block the thread, as the refused second start in the first test
  // shows.
  expect((await store.threadStore.getThread({ scope: THREAD }))!.activeRunId).toBeUndefined()
  service.script([{ answer: 'Hello.' }])
  expect(await (await start('Hello', { sourceMessageId: 'm2' })).completion).toMatchObject({ status: 'succeeded' })
})

describe('a message with a picture', () => {
  const nodeId = 'node-1'
  const reference = encodeAssistantAttachmentRef({
    kind: 'image',
    label: 'Sea',
    nodeId,
    nodeTitle: 'Sea',
    createdAt: 1,
  })!
  const textOf = { kind: 'text', label: 'Shots', nodeId: 'node-2', nodeTitle: 'Shots', createdAt: 1 } as const
  // The order matters: the text node comes before the picture, and the message content expected
  // below follows it.
  const attachmentRefs = [encodeAssistantAttachmentRef(textOf)!, reference]

  test('is shown to the model with it', async () => {
    const { startProcess, service, store } = await connectRuntime()
    const __mainOwnedBytes = await writePicture({ prompt: 'sea', seed: '1', width: 16, height: 16 }, 'png')
    service.script([{ answer: 'The sea.' }])
    // Carries the same node id as the encoded reference, which is what the two have in common.
    const picture = { sourceNodeId: nodeId, type: 'image', __mainOwnedBytes }
    const { runId, completion } = await startProcess().start('What is it?', { attachmentRefs }, [picture])
    expect(await completion).toMatchObject({ status: 'succeeded' })
    const { state } = await store.runStore.readHarnessModelTurns({ scope: { ...THREAD, runId } })
    // `messages` lies in the inner input and `referenceAssets` in the outer one. The spread puts
    // both on one level, with the inner value winning where a name occurs twice.
    const { messages, referenceAssets } = { ...state.turns[0]!.request.input, ...state.turns[0]!.request.input.input }
    // The array has to match in length as well, so the message consists of exactly four parts: the
    // user's words, the text node, the caption of the picture and the picture itself. The last
    // part holds only an id, which must be that of the first reference asset.
    expect(messages.at(-1)).toMatchObject({
      content: [
        { text: 'What is it?' },
        { text: expect.stringContaining('"title":"Shots"') },
        { text: '用户提供的图片：Sea' },
        { type: 'media', assetId: referenceAssets[0]!.id },
      ],
    })
  })

  test('is shown to the model in a task of a version that keeps no record of the preparation', async () => {
    // The revision is spread last, so it holds whatever `EARLIER` may say about it.
    const terms = { ...NORMAL_MAIN_ENTRY, ...EARLIER, registryRevision: 'main-canvas-tools-v40' }
    const { startProcess, service, store } = await connectRuntime(terms)
    const __mainOwnedBytes = await writePicture({ prompt: 'sea', seed: '1', width: 16, height: 16 }, 'png')
    service.script([{ answer: 'The sea.' }])
    const picture = { sourceNodeId: nodeId, type: 'image', __mainOwnedBytes }
    const { runId, completion } = await startProcess().start('What is it?', { attachmentRefs: [reference] }, [picture])
    expect(await completion).toMatchObject({ status: 'succeeded' })
    const { state } = await store.runStore.readHarnessModelTurns({ scope: { ...THREAD, runId } })
    // Only the presence of the picture is checked here, not the layout of the message around it.
    expect(state.turns[0]!.request.input.referenceAssets).toHaveLength(1)
  })

  test('is shown again with the next message, in tasks of the older kind', async () => {
    const registryRevision = 'main-canvas-tools-v50'
    const { startProcess, service, store } = await connectRuntime({ ...NORMAL_MAIN_ENTRY, registryRevision })
    const { start, runtime } = startProcess()
    const __mainOwnedBytes = await writePicture({ prompt: 'sea', seed: '1', width: 16, height: 16 }, 'png')
    const picture = { sourceNodeId: nodeId, type: 'image', __mainOwnedBytes }

    /** Each turn of such a task waits until the user takes its price. */
    async function ask(...[body, changes, media]: Parameters<typeof start>) {
      // Scripted per question, since each `ask` uses up one model turn.
      service.script([{ answer: 'The sea.' }])
      const { runId, completion } = await start(body, changes, media)
      expect(await completion).toMatchObject({ status: 'waiting-confirmation' })
      const scope = { ...THREAD, runId }
      // Read while the run is still waiting: the request is already on record before the price is
      // approved, and it is what `ask` returns at the end.
      const [turn] = (await store.runStore.readHarnessModelTurns({ scope })).state.turns
      const { turns } = (await store.runStore.readHarnessModelSession({ scope })).state
      // The offer is kept in the session record, not in the model turn read above. The run has a
      // single turn at this point, so the first value is the right one.
      const { confirmationId } = Object.values(turns)[0]!.approval!.offer
      await runtime.confirmAction({ scope, confirmationId, decision: 'approve' })
      // `completion` was already spent on `waiting-confirmation`, so the real end can only be seen
      // in the stored run.
      await expect.poll(async () => (await store.runStore.getRun({ scope }))!.terminal?.status).toBe('succeeded')
      // The next `ask` starts a task in the same thread, which would be refused while this run is
      // still being worked on.
      await expect.poll(() => runtime.ownsRun({ scope })).toBe(false)
      return turn!.request.input
    }
    await ask('What is it?', { attachmentRefs: [reference] }, [picture])
    // No picture is passed this time, so the asset in the request can only come from what was kept
    // of the first message.
    const { input, referenceAssets } = await ask('Which colour was it?', { sourceMessageId: 'm2' })
    // Counted from the end: the new question is last, the answer `The sea.` is before it, and the
    // first question is third from last. The empty object accepts the caption whatever its words
    // are.
    expect(input.messages.at(-3)).toMatchObject({
      content: [{ text: 'What is it?' }, {}, { type: 'media', assetId: referenceAssets[0]!.id }],
    })
  })

  test('that cannot be read ends its task before anything is sent', async () => {
    const { startProcess, service } = await connectRuntime()
    // Has an address but no bytes, unlike the pictures in the tests above.
    const picture = { sourceNodeId: nodeId, type: 'image', url: 'https://127.0.0.1/sea.png' }
    const { completion } = await startProcess().start('What is it?', { attachmentRefs }, [picture])
    const reasonCode = 'main-message-media-source-unavailable'
    expect(await completion).toMatchObject({ status: 'failed', terminal: { reasonCode } })
    // The task fails before it is even announced to the service, so the list of created model
    // tasks stays empty.
    expect(service.requests({ method: 'POST', path: '/runtime/v2/model-tasks' })).toEqual([])
  })
})

test('a message to the working task is answered by it', async () => {
  const { startProcess, service, store, messages } = await connectRuntime()
  const { runtime, start } = startProcess()
  service.script([{ answer: 'A door.' }, { answer: 'It is green.' }])
  // Holds the first turn back until `service.release()`, so that the second message reliably meets
  // a working task.
  service.addFault({ ...TURNS, kind: 'hold-task' })
  const { runId, completion } = await start('What is there?')
  const scope = { ...THREAD, runId }
  // Waits until the first turn has a status at the service. Without this the message could arrive
  // before the turn was sent and simply become part of it.
  await expect.poll(() => service.requests(TURNS)[0]?.status).toBeDefined()
  const { cursor } = (await store.threadStore.getThread({ scope: THREAD }))!
  const more = { body: 'Which colour?', attachmentRefs: [] }
  const facts = { schema: 'assistant-thread-message-v1', scope: THREAD, role: 'user', source: 'user-input' } as const
  // The message is first stored in the thread and then passed to the run under the same id, `m2`.
  // `expected` is the cursor just read, which ties the append to that state of the thread.
  await store.threadStore.appendMessage({
    expected: cursor,
    message: { ...facts, ...more, messageId: 'm2', createdAt: Date.now(), sourceRunId: runId },
  })
  const steered = await runtime.steerRun({ scope, message: { ...more, sourceMessageId: 'm2' } })
  // The run id is that of the first task: no second run is started for the message.
  expect(steered).toEqual({ handled: true, runId, status: 'running' })
  service.release()
  expect(await completion).toMatchObject({ status: 'succeeded' })
  expect((await messages()).at(-1)).toBe('assistant: It is green.')
  // The same call after the end is rejected, so a caller cannot take an ended run for one that
  // will still answer.
  const late = runtime.steerRun({ scope, message: { ...more, sourceMessageId: 'm2' } })
  await expect(late).rejects.toThrow('HARNESS_TASK_GOAL_CONTINUATION_INACTIVE')
})

describe('a stop', () => {
  test('in the middle of an answer ends the run with what is confirmed', async () => {
    const { startProcess, service } = await connectRuntime()
    const { runtime, start } = startProcess()
    // The text has 14 characters, repeated 100 times. Sent one by one with 100 ms between them,
    // its 1400 pieces would take about 140 seconds, so the stop is sure to fall within the answer.
    service.script([{ answer: 'A long answer.'.repeat(100), pieceLength: 1, pauseMs: 100 }])
    const { runId, completion } = await start('Speak')
    // Makes sure that the turn is under way. Without the wait this would be the case of the next
    // test.
    await expect.poll(() => service.requests(TURNS).length).toBe(1)
    const scope = { ...THREAD, runId }
    expect(await runtime.cancelRun({ scope })).toEqual({ ok: true, status: 'canceled' })
    expect(await completion).toMatchObject({ status: 'canceled' })
    // Stopping a run that has already been stopped gives the same result and no error.
    expect(await runtime.cancelRun({ scope })).toEqual({ ok: true, status: 'canceled' })
  })

  test('before anything was sent asks nobody, and wins over the start', async () => {
    const { startProcess, service, store } = await connectRuntime()
    const { runtime, start } = startProcess()
    // Nothing is scripted and nothing is awaited between start and stop, so the stop overtakes the
    // first request.
    const { runId, completion } = await start('Speak')
    const scope = { ...THREAD, runId }
    expect(await runtime.cancelRun({ scope })).toEqual({ ok: true, status: 'canceled' })
    await completion
    // The reason is read from the stored run, because the reply to `cancelRun` is the same as for
    // a stop in mid-answer.
    const { terminal } = (await store.runStore.getRun({ scope }))!
    expect(terminal).toMatchObject({ status: 'canceled', reasonCode: 'user-stop-before-dispatch' })
    expect(service.requests({ method: 'POST', path: '/runtime/v2/model-tasks' })).toEqual([])
  })
})

describe('a question to the user', () => {
  // Under these terms a task stops for a decision on its costs before the model answers.
  const OLD = { enabled: true } as const

  test('about the costs waits through a restart, and its answer stands', async () => {
    const { startProcess, service, store, messages } = await connectRuntime(OLD)
    const { runId, completion } = await startProcess().start('Hello')
    expect(await completion).toMatchObject({ status: 'waiting-confirmation' })
    const scope = { ...THREAD, runId }
    // A second process on the same store stands for the restart. Its runtime has not seen the run
    // before and must recover the waiting state from the records.
    const { runtime } = startProcess()
    expect(await runtime.recoverRun({ scope, trigger: 'startup' })).toMatchObject({ status: 'waiting-confirmation' })
    const { state } = await store.runStore.readHarnessModelSession({ scope })
    const { confirmationId } = state.budgetOffer!
    // Scripted only now, as no model turn is expected before the approval.
    service.script([{ answer: 'Hello.' }])
    expect(await runtime.confirmAction({ scope, confirmationId, decision: 'approve' })).toEqual({ handled: true })
    await expect.poll(messages).toEqual(['user: Hello', 'assistant: Hello.'])
    await expect.poll(async () => (await store.runStore.getRun({ scope }))!.terminal?.status).toBe('succeeded')
    // Repeating the same decision after the run has ended is accepted, so a confirmation that is
    // sent twice does no harm.
    expect(await runtime.confirmAction({ scope, confirmationId, decision: 'approve' })).toEqual({ handled: true })
    // Either answer differs from the recorded one, the first in its decision and the second in who
    // gave it. Both are refused, and the first answer stays in force.
    for (const answer of [{ decision: 'reject' }, { decision: 'approve', source: 'model' }] as const) {
      const again = runtime.confirmAction({ scope, confirmationId, ...answer })
      await expect(again).rejects.toThrow('HARNESS_TASK_CONFIRMATION_CONFLICT')
    }
  })

  test('that is declined ends the task', async () => {
    const { startProcess, store } = await connectRuntime(OLD)
    const { runtime, start } = startProcess()
    const { runId, completion } = await start('Hello')
    await completion
    const scope = { ...THREAD, runId }
    const { state } = await store.runStore.readHarnessModelSession({ scope })
    const { confirmationId } = state.budgetOffer!
    // Declining counts as a cancellation and not as a failure.
    await runtime.confirmAction({ scope, confirmationId, decision: 'reject' })
    expect((await store.runStore.getRun({ scope }))!.terminal).toMatchObject({ status: 'canceled' })
  })

  test('of a tool is answered by that tool', async () => {
    const { startProcess, service } = await connectRuntime()
    // `prepare` reads `answers`, which is declared further down. That works because it is not
    // called until the task runs. With no answer yet it asks for `card-1`; once `confirmTool` has
    // stored one, the next call reports `ready` and the tool can execute.
    const asks = aTool('look', {
      prepare: async () =>
        answers.length > 0
          ? { status: 'ready', executionRef: 'plan' }
          : { status: 'confirmation-required', confirmationId: 'card-1' },
    } as never)
    const answers: unknown[] = []
    const confirmTool: RunTools['confirmTool'] = async (answer) => {
      answers.push(answer)
      // `stopTask: false` lets the task go on to its second scripted turn after the confirmation.
      return { handled: true, stopTask: false }
    }
    const { runtime, start } = startProcess({ tools: [asks], confirmTool })
    service.script([callLook, { answer: 'A door.' }])
    const { runId, completion } = await start('Hello')
    expect(await completion).toMatchObject({ status: 'waiting-confirmation' })
    const scope = { ...THREAD, runId }
    await runtime.confirmAction({ scope, confirmationId: 'card-1', decision: 'approve' })
    // The tool receives the answer exactly once. The test passed no source, so `user` was filled
    // in on the way.
    expect(answers).toEqual([{ confirmationId: 'card-1', decision: 'approve', source: 'user' }])
    await expect.poll(() => runtime.ownsRun({ scope })).toBe(false)
  })
})

test('what tools had done is read back once for a run with an unknown outcome', async () => {
  const { startProcess, service, store } = await connectRuntime()
  const told: string[] = []
  const unknown = aTool('look', {
    execute: async () => ({ status: 'unknown', effects: 'unknown', reasonCode: 'look-lost' }) as never,
  })
  const { runtime, start } = startProcess({
    tools: [unknown],
    // Only the first 14 characters are kept, which is the length of `user-recovery-`. The rest of
    // the id is left out of the comparison.
    authorizeImageRecovery: async ({ recoveryId }) => void told.push(`begin ${recoveryId?.slice(0, 14)}`),
    async reconcileOutcomes() {
      told.push('read')
      // Keeps the first recovery busy for 300 ms, so that the second request arrives while it is
      // still going on.
      await pause(300)
      return []
    },
    finishImageRecovery: async () => void told.push('end'),
  })
  service.script([callLook])
  const { runId, completion } = await start('Hello')
  expect(await completion).toMatchObject({ status: 'recovery-required' })
  const scope = { ...THREAD, runId }
  const resume = () => runtime.recoverRun({ scope, trigger: 'user-resume' })
  const answer = { handled: true, status: 'generation-readback-completed' }
  // Both callers get the full answer, although `told` shows that each step ran only once: they
  // share one recovery.
  expect(await Promise.all([resume(), resume()])).toEqual([answer, answer])
  expect(told).toEqual(['begin user-recovery-', 'read', 'end'])
  // Reading back does not rewrite the outcome. The run keeps the status it ended with.
  expect((await store.runStore.getRun({ scope }))!.terminal).toMatchObject({ status: 'recovery-required' })
})

it('offers its modes under the limits that hold now, and takes no task under another protocol', async () => {
  // A holder whose content can change after the runtime is built. The runtime has to call
  // `readTaskSpending` again at each reading of the modes to notice it.
  const limits: { current: unknown } = { current: DEFAULT_LIMITS }
  const { startProcess } = await connectRuntime({ ...NORMAL_MAIN_ENTRY, readTaskSpending: () => limits.current })
  const { runtime } = startProcess()
  expect(await runtime.readExecutionModes!()).toMatchObject({ materialLimits: DEFAULT_LIMITS })
  limits.current = 'none'
  expect(await runtime.readExecutionModes!()).toBeNull()
  // Wrapped in a function because the error is thrown while the runtime is being created, not
  // through a promise.
  expect(() => createHarnessTaskRuntime({ modelTurnProtocol: 'model-turn-v3' } as never)).toThrow('MODEL_PROTOCOL')
})

/*
 * Drives the control product against a runtime store in a temporary folder, so that the assertions
 * read back what was written there. `open` creates a thread with one message and one bound run,
 * and wires the product to a task starter that prepares the run in the same store. Tests send a
 * message while that run works, choose what becomes of it, and read the run, the thread and the
 * started tasks. `ask` goes further and leaves the run waiting for an answer. The last test stands
 * apart: it gives lists of events and references straight to the check for unresolved executions.
 */
import { describe, expect, it } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import type { ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import {
  CLOSE,
  createAssistantRuntimeClarificationPromptV1,
  OPEN,
  serializeAssistantRuntimeClarificationPromptV1,
} from '../../records/clarifications/prompt.ts'
import { CREATION, RUN, THREAD } from '../../records/runs/testing.ts'
import type { CallerEventKind, RuntimeEvent } from '../../records/runs/types.ts'
import { messageOf } from '../../records/threads/testing.ts'
import { createAssistantRuntimeStoreV1 } from '../../store/runtime-store.ts'
import type { ModelTaskRuntime } from '../../tasks/model-task-runtime.ts'
import { prepareAssistantTaskRunV1 } from '../../tasks/start/task-run-lifecycle.ts'
import type { TaskStart } from '../../tasks/start/task-starter.ts'
import { hasUnresolvedAssistantExecutionV1 } from '../../tasks/unresolved-executions.ts'
import { createAssistantRuntimeControlProductV1 } from './control-product.ts'

/**
 * Commands that may start work must carry this key; an empty summary is enough for that.
 */
const canvas = { safeCanvasSummary: {} }

/** A thread whose run works on 「画海」, under a runtime that only binds runs. */
async function open(protocol?: 'main-harness-v1', runtime: Partial<ModelTaskRuntime> = {}) {
  const runtimeStore = createAssistantRuntimeStoreV1({ ownedRoot: temporaryFolder() })
  const { threadStore, runStore } = runtimeStore
  // One counter serves the ids of all kinds, so `submission-1` may be followed by `run-2` and no
  // number comes twice within one `open`.
  let lastId = 0
  const starts: TaskStart[] = []
  // An object, not a plain flag, so that a test can change it after the product was built; `start`
  // reads it on each call.
  const gate = { fails: false }
  const createId = (kind: string) => `${kind}-${(lastId += 1)}`

  // A closed gate throws before anything is recorded or written, so a failed start leaves neither
  // an entry in `starts` nor a run in the store.
  async function start(task: TaskStart) {
    if (gate.fails) throw codedError('NO_MODEL')
    starts.push(task)
    const { lifecycle = { mode: 'new' } as const } = task
    // A continued or queued task brings the id of its run. Only a task in mode `new` comes without
    // one and gets it here.
    const runId = lifecycle.runId ?? createId('run')
    await prepareAssistantTaskRunV1({
      ...task,
      runtimeStore,
      lifecycle,
      threadIdentity: task.scope,
      runIdentity: { ...task.scope, runId },
      userMessage: task.body,
      createdAt: 2_000,
      // Throwing makes a refused preparation fail the start; otherwise it would be reported as
      // handled.
      onUnavailable: (text) => {
        throw new Error(text)
      },
    })
    return { handled: true as const, runId }
  }

  const { cursor: expected } = await threadStore.createThread({ scope: THREAD, now: 1 })
  await threadStore.appendMessage({ expected, message: messageOf('m1', '画海') })
  // The protocol of the fixture is taken out first, so a run has one only when the test passes it.
  // Without it the product takes the path that revises the goal and starts the task again.
  const { runtimeProtocol: _protocol, ...creation } = CREATION
  await runtimeStore.createAndBindRun({ run: { ...creation, ...(protocol && { runtimeProtocol: protocol }) } })
  const product = createAssistantRuntimeControlProductV1({
    clock: () => 3_000,
    createId,
    modelTaskRuntime: runtime,
    runtimeStore,
    taskStarter: { start },
  })
  // Reads the run afresh on each call, because its cursor moves with the writes and `append` must
  // name the newest one.
  const run = async () => (await runStore.getRun({ scope: RUN }))!
  const say = async (body: string) => {
    const { submission } = await product.receiveActive({ scope: THREAD, body, attachmentRefs: [] })
    return submission.submissionId
  }
  const choose = (submissionId: string, choice: 'steer' | 'queued-task' | 'new-thread') =>
    product.choose({ scope: THREAD, submissionId, choice, ...canvas })
  const bodies = async (scope: ThreadScope = THREAD) =>
    (await threadStore.readMessages({ scope, limit: 99 })).items.map(({ body }) => body)
  const append = async (kind: CallerEventKind, members: Partial<RuntimeEvent> = {}) => {
    // `members` may replace the defaults, but `kind` stands last and cannot be overridden. The
    // default time of 2,500 lies before the product's clock of 3,000.
    const event = { eventId: createId(kind), scope: RUN, goalRevision: 1, at: 2_500, ...members, kind }
    return runStore.appendEvent({ expected: (await run()).cursor, event })
  }
  return { ...runtimeStore, product, starts, gate, run, say, choose, bodies, append }
}

describe('a message sent while a run works', () => {
  it('steers the run of the agent loop, once', async () => {
    const taken: string[] = []
    const { say, choose } = await open('main-harness-v1', {
      steerMainRun: async ({ message }) => {
        taken.push(message.body)
        return { handled: true, runId: RUN.runId, status: 'running' }
      },
    })
    const id = await say('再亮一点')
    // Both commands begin before either has finished. The first claims the submission before its
    // first wait, so the second finds it taken and is refused.
    const both = await Promise.allSettled([choose(id, 'steer'), choose(id, 'steer')])
    expect(both.map(({ status }) => status)).toEqual(['fulfilled', 'rejected'])
    // The claim is free again, and the repeated command is answered from the record. The message
    // is not handed over a second time, which the single entry in `taken` shows.
    expect(await choose(id, 'steer')).toEqual({ status: 'steered', scope: THREAD, runId: RUN.runId })
    expect(taken).toEqual(['再亮一点'])
    await expect(choose(id, 'new-thread')).rejects.toThrow('already belongs to another choice')
  })

  it('goes on waiting when it is too long to steer, or nobody took it', async () => {
    const { say, choose, run } = await open('main-harness-v1')
    const id = await say('长'.repeat(2_001))
    // The length is checked before the steer is recorded, so the message is still undecided and
    // the queue accepts it next.
    await expect(choose(id, 'steer')).rejects.toThrow('ASSISTANT_RUNTIME_CONTROL_PRODUCT_INVALID')
    expect(await choose(id, 'queued-task')).toEqual({ status: 'queued', scope: THREAD })
    const short = await say('短')
    // This runtime offers no `steerMainRun`, so nobody takes the message. The run stays open, and
    // the submission is put back so that the choice of a new thread below is accepted.
    await expect(choose(short, 'steer')).rejects.toThrow('ASSISTANT_RUNTIME_CONTROL_PRODUCT_RECOVERY_REQUIRED')
    expect((await run()).terminal).toBeUndefined()
    expect((await choose(short, 'new-thread')).status).toBe('new-thread')
  })

  it('gives another run a new goal, and ends it when that cannot start', async () => {
    const { say, choose, run, starts, gate, bodies } = await open()
    // Without the agent loop, steering raises the goal from revision 1 to 2, makes the message its
    // summary and starts the same run again in mode `continue`.
    expect(await choose(await say('画山'), 'steer')).toMatchObject({ status: 'steered' })
    expect((await run()).goal).toMatchObject({ revision: 2, summary: '画山' })
    expect(starts[0]?.lifecycle).toEqual({ mode: 'continue', runId: RUN.runId })
    // The goal is already revised when this start fails. The run is therefore ended as failed, and
    // the thread's last message says so.
    gate.fails = true
    await expect(choose(await say('画林'), 'steer')).rejects.toThrow('NO_MODEL')
    expect((await run()).terminal).toMatchObject({ status: 'failed', reasonCode: 'steer-continuation-failed' })
    expect((await bodies()).at(-1)).toContain('本轮已停止，不会继续执行旧计划。')
  })

  it('opens one new thread, also after a failed start', async () => {
    const { say, choose, gate, bodies, run } = await open()
    const id = await say('画山')
    gate.fails = true
    await expect(choose(id, 'new-thread')).rejects.toThrow('NO_MODEL')
    gate.fails = false
    // The first attempt recorded its target thread on the submission, and the retry uses that
    // thread again. The message therefore appears there once, and a third command returns the same
    // run.
    const opened = await choose(id, 'new-thread')
    expect(await choose(id, 'new-thread')).toEqual(opened)
    expect(await bodies(opened.scope)).toEqual(['画山'])
    expect((await run()).terminal).toBeUndefined()
  })

  it('waits in the queue until the thread is idle', async () => {
    const { say, choose, product, starts, settleRunAndThread } = await open()
    const first = await say('一')
    await choose(first, 'queued-task')
    // The queue choice is refused when repeated, whereas steering and a new thread answer a
    // repetition with their earlier result.
    await expect(choose(first, 'queued-task')).rejects.toThrow('ASSISTANT_RUNTIME_CONTROL_PRODUCT_CONFLICT')
    expect(await product.startNext({ scope: THREAD, ...canvas })).toEqual({ status: 'active-run', scope: THREAD })
    const terminal = { status: 'failed', reasonCode: 'test', settledAt: 2_600 } as const
    // Settling the run also frees the thread. The same `startNext` that answered `active-run`
    // before now starts the waiting message.
    await settleRunAndThread({ scope: RUN, terminal })
    expect(await product.startNext({ scope: THREAD, ...canvas })).toMatchObject({ status: 'started' })
    expect(starts[0]).toMatchObject({ body: '一', sourceMessageId: first, lifecycle: { mode: 'queued' } })
  })
})

describe('a question of the model', () => {
  // Leaves the run as a model's question does: the prompt is cut out of the output, stored as a
  // result item by start, delta and completion, and then named by a `clarification-required`
  // event. The order matters, because the completion needs the digest from the delta and the event
  // refers to the finished item.
  async function ask() {
    const thread = await open()
    const { runStore, run, append } = thread
    let lastId = 0
    const output = `先说明。\n${OPEN}{"question":"哪种风格？","choices":["写实","其他"]}${CLOSE}\n`
    const prompt = createAssistantRuntimeClarificationPromptV1(
      {
        output,
        scope: RUN,
        goalRevision: 1,
        modelCallRef: 'c',
        createdAt: 1,
        createId: (kind) => `${kind}-${(lastId += 1)}`,
      },
      () => {},
    )!
    const { clarificationId: itemId, bindingDigest } = prompt
    const content = serializeAssistantRuntimeClarificationPromptV1(prompt)
    const item = { schema: 'assistant-realtime-item-start-v1', scope: RUN, itemId, startedAt: 1 } as const
    // A function, since each write moves the run's cursor; one read once would be stale for the
    // next write.
    const at = async () => ({ expected: (await run()).cursor, goalRevision: 1 })
    await runStore.startItem({ ...(await at()), item: { ...item, kind: 'result', source: 'harness-understanding' } })
    const delta = { scope: RUN, itemId, deltaIndex: 1, delta: content, now: 2 }
    const { contentDigest: finalDigest } = await runStore.appendItemDelta({ ...(await at()), ...delta })
    const completion = { finishReason: 'stop', usage: { status: 'unknown' }, completedAt: 3 } as const
    await runStore.completeItem({ ...(await at()), scope: RUN, itemId, finalDigest, completion })
    await append('clarification-required', { itemId, evidenceDigest: bindingDigest })
    // Takes a loose object, so that a test can also send an option and a text that do not belong
    // together.
    const answer = (given: object) =>
      thread.product.answerClarification({ scope: RUN, clarificationId: itemId, ...canvas, ...given })
    return { ...thread, prompt, answer }
  }

  it('is answered once, and its run goes on with its goal', async () => {
    const { prompt, answer, starts, bodies, run } = await ask()
    const [realistic] = prompt.choices
    // Free text does not fit the first choice, 写实. The refusal comes before the question is used
    // up, so the answers below can still be given.
    await expect(answer({ optionId: realistic!.choiceId, text: '油画' })).rejects.toThrow('does not match its choice')
    // Of two answers given at once the first wins, and only 油画 reaches the thread.
    const both = await Promise.allSettled([answer({ text: '油画' }), answer({ text: '水墨' })])
    expect(both).toMatchObject([{ value: { status: 'answered', runId: RUN.runId } }, { status: 'rejected' }])
    expect(await bodies()).toEqual(['画海', '油画'])
    // The task goes on with the goal 画海 as its body, not with the answer, which stands in the
    // thread as a message of its own.
    expect(starts).toMatchObject([{ body: '画海', lifecycle: { mode: 'continue' } }])
    expect((await run()).status).toBe('preparing-context')
    await expect(answer({ text: '油画' })).rejects.toThrow('run is not waiting for this clarification')
  })

  it('ends its run when the answer cannot be taken further', async () => {
    const { answer, gate, run, bodies } = await ask()
    gate.fails = true
    // The failure comes back as a result and is not thrown, unlike a failed steer.
    expect(await answer({ text: '油画' })).toMatchObject({ status: 'failed', reasonClass: 'NO_MODEL' })
    expect((await run()).terminal?.reasonCode).toBe('clarification-continuation-failed')
    expect((await bodies()).at(-1)).toContain('不会重复执行之前的工作。')
  })
})

describe('the user’s stop', () => {
  it('is carried out by the owner of the run, or ends it here', async () => {
    // Here an owner accepts the stop, so the product writes the intent and leaves the ending of
    // the run to that owner.
    const owned = await open(undefined, { cancelRun: async () => ({ ok: true, status: 'cancel-requested' }) })
    await owned.say('等等')
    expect(await owned.product.cancelRun({ scope: RUN })).toEqual({ status: 'stop-requested', scope: THREAD })
    expect(await owned.run()).toMatchObject({ stopIntent: { reason: 'user-stop' } })

    // Nobody drives this run and it has started no execution, so it can be ended as canceled on
    // the spot.
    const idle = await open()
    expect((await idle.product.cancelRun({ scope: RUN })).status).toBe('canceled')
    expect((await idle.bodies()).at(-1)).toBe('已停止当前任务。')
    await expect(idle.product.cancelRun({ scope: RUN })).rejects.toThrow('run is no longer active')

    // A run of the agent loop without an owner cannot be proven to have stopped, so it ends as
    // `recovery-required`. Resuming it fails too, because this runtime has no `recoverMainRun`.
    const unconfirmed = await open('main-harness-v1')
    expect((await unconfirmed.product.cancelRun({ scope: RUN })).status).toBe('recovery-required')
    await expect(unconfirmed.product.resumeRun({ scope: RUN })).rejects.toThrow('MAIN_TASK_RECOVERY_REQUIRED')
  })

  it('leaves open whatever may still be under way', () => {
    const started = [{ kind: 'execution-started' }] as const
    const of = (...states: string[]) => states.map((state) => ({ owner: 'canvas-action', executionKey: 'k', state }))
    // Each row holds the events, the references and whether work is still open. One start followed
    // by `committed` and `verified` for the same key is settled, but two starts with one verified
    // key leave one start without a record. A `prepared` reference is open even without a start
    // event, and a value that is no list counts as no references.
    const cases: [readonly Pick<RuntimeEvent, 'kind'>[], unknown, boolean][] = [
      [[], 'no list', false],
      [started, [], true],
      [started, of('committed'), true],
      [started, of('committed', 'verified'), false],
      [[...started, ...started], of('verified'), true],
      [[], [...of('verified'), { state: 'prepared' }], true],
    ]
    for (const [events, references, expected] of cases) {
      expect(hasUnresolvedAssistantExecutionV1(events, references)).toBe(expected)
    }
  })
})

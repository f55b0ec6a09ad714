/*
 * Checks the start of a task in two layers. The first group prepares runs against a store in a
 * temporary folder and looks at what thread and run then hold, and at which later calls are
 * refused. The second group replaces the runtime and the coordinator with small stubs, so that the
 * run id in the answer tells which of them took the task. Each group has its own `open`, which
 * builds a fresh subject for a test.
 */
import { describe, expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { RUN, THREAD } from '../../records/runs/testing.ts'
import { messageOf } from '../../records/threads/testing.ts'
import { createAssistantRuntimeStoreV1 } from '../../store/runtime-store.ts'
import type { ModelTaskRuntime, TaskLifecycle } from '../model-task-runtime.ts'
import { prepareAssistantTaskRunV1 } from './task-run-lifecycle.ts'
import { createAssistantRuntimeTaskStarterV1, type ProductCoordinator, type TaskStart } from './task-starter.ts'

/**
 * Much longer than a goal summary and with a newline in front, so that cutting and trimming both
 * show in the result.
 */
const SCRIPT = `\n${'剧'.repeat(20_000)}`

describe('the run of a task', () => {
  async function open() {
    const runtimeStore = createAssistantRuntimeStoreV1({ ownedRoot: temporaryFolder() })
    await runtimeStore.threadStore.createThread({ scope: THREAD, now: 1 })
    // The changes are spread last, so a case can replace any input, also with undefined.
    const prepare = (lifecycle: TaskLifecycle, changes: object = {}) =>
      prepareAssistantTaskRunV1({
        runtimeStore,
        threadIdentity: THREAD,
        runIdentity: RUN,
        lifecycle,
        sourceMessageId: 'm1',
        userMessage: SCRIPT,
        attachmentRefs: ['a'],
        createdAt: 10,
        // Throws the text it is given, which lets the tests tell the refusals apart by their
        // message.
        onUnavailable: (text) => {
          throw new Error(text)
        },
        runtimeProtocol: 'main-harness-v1',
        ...changes,
      })
    return { runtimeStore, prepare }
  }

  it('keeps the whole message in the thread and its beginning as the goal', async () => {
    const { runtimeStore, prepare } = await open()
    const { run, thread } = await prepare({ mode: 'new' }, { sourceRunLink: true })
    // The summary has 2,000 full characters and no newline, so the text is trimmed before it is
    // cut. Cut first, it would keep only 1,999 of them.
    expect(run.goal).toEqual({ revision: 1, summary: '剧'.repeat(2_000), sourceMessageId: 'm1' })
    expect(thread.activeRunId).toBe(RUN.runId)
    const { items } = await runtimeStore.threadStore.readMessages({ scope: THREAD, limit: 9 })
    expect(items).toMatchObject([{ body: SCRIPT, sourceRunId: RUN.runId }])
    expect((await prepare({ mode: 'continue', runId: RUN.runId })).run).toEqual(run)
    // The run prepared above is still the thread's active one, so the thread is not idle.
    await expect(prepare({ mode: 'new' })).rejects.toThrow('new task requires one idle thread')
    const continued = { mode: 'continue', runId: RUN.runId } as const
    // The first two cases both change the text but stop at different checks. '别的' gives another
    // goal summary; a '。' after 20,000 characters leaves the first 2,000 as they were, so the
    // difference shows only against the message in the thread.
    const cases: [object, string][] = [
      [{ userMessage: '别的' }, 'continued task does not match the active revised run'],
      [{ userMessage: `${SCRIPT}。` }, 'committed user message does not match the task input'],
      [{ attachmentRefs: [] }, 'committed user message does not match the task input'],
      [{ runtimeProtocol: undefined }, 'continued task cannot change its birth protocol'],
    ]
    for (const [change, text] of cases) await expect(prepare(continued, change)).rejects.toThrow(text)
  })

  it('starts although the name of an earlier task is being written to the thread', async () => {
    const { runtimeStore, prepare } = await open()
    const { threadStore } = runtimeStore
    // Taken from the end: the first read is followed by a rename to 灯塔, the second by one to 雨夜,
    // and later reads by none. The start has to get past two outdated reads, and 雨夜 is the title
    // that remains.
    const names = ['雨夜', '灯塔']
    /** Another writer comes between a read of the thread and the write that follows it. */
    async function overtaken() {
      const thread = await threadStore.getThread({ scope: THREAD })
      const title = names.pop()
      if (title) await threadStore.renameThread({ expected: thread!.cursor, scope: THREAD, title, now: 5 })
      return thread
    }
    // Both levels are copied, so `overtaken` can read through the untouched store without calling
    // itself.
    const store = { ...runtimeStore, threadStore: { ...threadStore, getThread: overtaken } }
    const { thread } = await prepare({ mode: 'new' }, { runtimeStore: store })
    expect(thread).toMatchObject({ title: '雨夜', activeRunId: RUN.runId })
  })

  it('answers a queued message that stands in the thread, and no other', async () => {
    const { runtimeStore, prepare } = await open()
    const queued = { mode: 'queued', runId: RUN.runId } as const
    // A queued task expects its message in the thread and does not write it. The refusal must
    // leave nothing in the way, since the same run id is prepared again below.
    await expect(prepare(queued)).rejects.toThrow('committed user message is missing')
    const { threadStore } = runtimeStore
    const { cursor: expected } = (await threadStore.getThread({ scope: THREAD }))!
    await threadStore.appendMessage({ expected, message: messageOf('m1', SCRIPT, { attachmentRefs: ['a'] }) })
    expect((await prepare(queued)).run.scope).toEqual(RUN)
  })
})

describe('the start of a task', () => {
  const TASK: TaskStart = {
    scope: THREAD,
    body: '把选中节点向右移动40px',
    attachmentRefs: [],
    safeCanvasSummary: {},
    sourceMessageId: 'm1',
    lifecycle: { mode: 'new' },
  }
  // Takes the bodies that end in 40px, as the one of `TASK` does, so a test chooses the route by
  // the text alone.
  const move: ProductCoordinator = {
    tryStartDeterministicMove: async ({ body }) =>
      body.endsWith('40px') ? { handled: true, runId: 'moved', status: 'execute' } : { handled: false },
  }
  function open(runtime: Partial<ModelTaskRuntime> | null, productCoordinator: ProductCoordinator | null = move) {
    return createAssistantRuntimeTaskStarterV1({
      canvasRuntimeReference: async () => ({ scopeDigest: 'd' }) as never,
      modelTaskRuntime: runtime,
      productCoordinator,
    })
  }
  // Puts the number of assets it received into the run id, so one string shows both who took the
  // task and how much of the context arrived.
  const runtime: Partial<ModelTaskRuntime> = {
    startTask: async (_input, _lifecycle, { referenceAssets }) => ({ runId: `model:${referenceAssets.length}` }),
  }

  it('goes to the agent loop when that takes every new task, and otherwise first to what needs no model', async () => {
    const started = async (starter: ReturnType<typeof open>, changes: Partial<TaskStart> = {}) => {
      // Six assets go in and the model's answers below say 4, so the starter passes on just four
      // of them.
      const context = { referenceAssets: [{}, {}, {}, {}, {}, {}] }
      return (await starter.start({ ...TASK, ...changes }, context)).runId
    }
    const routing = { ...runtime, routesNewTasks: true }
    expect(await started(open(routing))).toBe('model:4')
    expect(await started(open(runtime))).toBe('moved')
    expect(await started(open(runtime), { body: '画海' })).toBe('model:4')
    // The body still ends in 40px here, yet a continued task goes to the model and not to the
    // coordinator.
    expect(await started(open(runtime), { lifecycle: { mode: 'continue', runId: 'r' } })).toBe('model:4')
    await expect(started(open(null), { body: '画海' })).rejects.toThrow('model task runtime is unavailable')
    // A runtime that answers with an empty run id has not bound a run, so the start fails instead
    // of returning it.
    const unbound = open({ startTask: async () => ({ runId: '' }) }, null)
    await expect(started(unbound)).rejects.toThrow('ASSISTANT_RUNTIME_TASK_STARTER_FAILED')
  })

  it('refuses what no task can be', async () => {
    const { start } = open(runtime)
    const executionMode = { mode: 'generation-confirm', offerId: `execution-modes-${'a'.repeat(48)}` } as const
    // The order of the checks shows here: the third case has no run id either, but is refused for
    // its execution mode first. The body in the first case is 100,001 characters and twice as many
    // UTF-16 units, because 𠮷 takes two.
    const cases: [object, string][] = [
      [{ body: '𠮷'.repeat(100_001) }, 'task body is invalid'],
      [{ sourceMessageId: 'a/b' }, 'source message id is invalid'],
      [{ executionMode, lifecycle: { mode: 'queued' } }, 'new execution mode is unavailable'],
      [{ lifecycle: { mode: 'queued' } }, 'queued and continued tasks require a reserved run id'],
      [{ attachmentRefs: Array.from({ length: 33 }, () => 'a') }, 'attachment references are invalid'],
      [{ extra: 1 }, 'task start input contains unknown keys'],
    ]
    for (const [change, text] of cases) await expect(start({ ...TASK, ...change })).rejects.toThrow(text)
  })
})

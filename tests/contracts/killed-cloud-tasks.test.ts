/*
 * Kills a cloud task at each of its first 28 store writes and checks what a restarted application
 * makes of the remains. A process is simulated by a fresh set of stores, tasks and reconciler over
 * one shared folder, so only what reached the disk passes from one to the next. The first process
 * creates the thread, the second dies at the chosen write, and the third reconciles. The first
 * one's unwrapped stores stay in use to read the outcome.
 */
import { expect, it } from 'vitest'
import { createCloudTasks } from '#main/assistant/cloud-tasks.ts'
import { readCanvasRuntimeReference } from '#main/assistant/control/projection/canvas-reference.ts'
import { createAssistantRuntimeStartupReconcilerV1 } from '#main/assistant/control/startup-reconciliation.ts'
import { THREAD } from '#main/assistant/records/runs/testing.ts'
import { createAssistantOwnedProviderEventStoreV1 } from '#main/assistant/store/provider-events.ts'
import type { OwnedRuntimeRouter } from '#main/assistant/store/router-types.ts'
import { canvasScopeOf } from '#main/assistant/store/thread-of-run.ts'
import type { ModelTaskInput } from '#main/assistant/tasks/model-task-runtime.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { until } from '../support/until.ts'
import { modelOf, openCloudStores } from './cloud-task.ts'
import { connectSignedIn } from './connection.ts'
import { mortal } from './mortal-store.ts'

/** The methods with which a store writes. */
const WRITES = /^(?:append|accept|settle|create|prepare|start|complete|finalize|record|bind)/
const STARTS = { method: 'POST', path: '/runtime/process-streams' }
const ANSWER = '一扇门。'
/** From the user's message to the end of the run. */
const STEPS = Array.from({ length: 28 }, (_, index) => index + 1)

async function openTasks() {
  const { cloud, service, session, settings } = await connectSignedIn()
  const rootDirectory = temporaryFolder()
  const model = await modelOf({ ...session(), baseUrl: service.baseUrl })
  const items = [{ id: 'pool-1', capability: 'assistant', accessType: 'cloud', cloud: model }]
  const readSettingsFromDisk = () =>
    ({ ...settings.readSettingsFromDisk(), model: { pool: { items } } }) as unknown as DesktopSettings

  // By default the stores are used as they are; a test passes wrap to put something between them
  // and the tasks. The wrapped router goes to the tasks and the reconciler alike, so neither gets
  // past it.
  function startProcess(wrap: <Store extends object>(store: Store) => Store = (store) => store) {
    const { processRunStore, providerJournal, runtimeStore } = openCloudStores(rootDirectory)
    const providerEvents = createAssistantOwnedProviderEventStoreV1({ providerJournal, processRunStore })
    const stores = { ...runtimeStore, providerEvents, providerProcessRuns: processRunStore }
    const router = wrap(stores) as unknown as OwnedRuntimeRouter
    const tasks = createCloudTasks({
      cloud,
      router,
      runs: {} as never,
      settings: { readSettingsFromDisk },
      tools: {},
    })
    const runtime = tasks.createTaskRuntime(router)
    const reconciler = createAssistantRuntimeStartupReconcilerV1({
      clock: Date.now,
      // Lets the reconciler ask which runs this very process is working on. A freshly started
      // process has begun none.
      ownsRun: (scope) => tasks.ownsRun({ scope }),
      runtimeStore: router,
      providerRunCoordinator: tasks.providerRunCoordinator,
    })
    return {
      router,
      async start(): Promise<void> {
        const input = {
          scope: THREAD,
          sourceMessageId: 'm1',
          userMessage: '画布上有什么？',
          attachmentRefs: [],
          safeCanvasSummary: {},
          canvasRuntimeReference: await readCanvasRuntimeReference(runtimeStore.threadStore, THREAD),
          assistantModeId: 'low-risk-auto',
          capability: { answerStreaming: 'native', reasoning: 'none', toolEvents: 'none' },
        }
        await runtime.startComplexReadonly(input as ModelTaskInput, { mode: 'new' })
      },
      reconcile: () => reconciler.reconcileCanvas({ canvasScope: canvasScopeOf(THREAD) }),
    }
  }
  // This process never starts a task. It creates the thread that the later ones need, and its
  // router outlives the kill.
  const { router } = startProcess()
  await router.threadStore.createThread({ scope: THREAD, now: 1 })
  return { service, startProcess, store: router }
}

it.each(STEPS)(
  'a cloud task starts once and ends once when the application is killed after its step %i',
  async (step) => {
    const { service, startProcess, store } = await openTasks()
    service.script([{ thought: '看看。', answer: ANSWER }])
    const life = { isOver: false }
    let written = 0
    // Reads are skipped before the counter moves. With step 3, the first two writes give false,
    // the third true, and every later one false again. A run with fewer writes than step would
    // never be cut short, so the length of STEPS must not exceed the writes of a full run.
    const isLast = (method: string) => WRITES.test(method) && (written += 1) === step
    // Not awaited, since a killed process need not finish its start; a rejection is swallowed
    // because dying midway is expected here.
    startProcess((stores) => mortal(stores, life, isLast))
      .start()
      .catch(() => {})
    const readThread = async () => (await store.threadStore.getThread({ scope: THREAD }))!
    // The restart must wait for this, or two living processes would work on the same thread.
    await until('the end of the process', async () => life.isOver)

    await startProcess().reconcile()
    const { runIds } = await until('an idle thread', async () => {
      const thread = await readThread()
      return !thread.activeRunId && thread
    })
    // Killed early enough, the thread has no run at all; null then counts as not succeeded.
    const run = runIds[0] ? await store.runStore.getRun({ scope: { ...THREAD, runId: runIds[0] } }) : null
    const { items } = await store.threadStore.readMessages({ scope: THREAD, limit: 9 })
    const answers = items.filter(({ role }) => role === 'assistant').map(({ body }) => body)
    const starts = service.requests(STARTS).length
    // Both checks hang on the same status: a succeeded run has exactly one answer and one start,
    // while any other outcome, or no run, must show neither. A start without an answer therefore
    // fails the test.
    expect(answers).toEqual(run?.terminal?.status === 'succeeded' ? [ANSWER] : [])
    expect(starts).toBe(run?.terminal?.status === 'succeeded' ? 1 : 0)
  },
)

/*
 * Starts the main-process side of the assistant over a given folder, with a test bridge as its
 * page. Commands and the reduced model runtime work on the same router, and so does the action
 * context that ends a run. `createRuntime` has a task's run prepared in the store and notes it as
 * owned; it starts no model itself. The run then stays owned until `answer` ends it or the test
 * changes `owned`.
 */
import { join } from 'node:path'
import { ASSISTANT_CHANNELS, ASSISTANT_OWN_CHANNELS } from '#shared/bridge/assistant.ts'
import type { RuntimeAnswer, RuntimeCommand, RuntimeCommandType } from '#shared/bridge/assistant-runtime.ts'
import { codedError } from '#shared/kit/errors.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { RUN, THREAD } from '../records/runs/testing.ts'
import type { OwnedRuntimeRouter } from '../store/router-types.ts'
import { createAssistantOwnedRuntimeRouterV1 } from '../store/router/router.ts'
import type { ModelTaskRuntime } from '../tasks/model-task-runtime.ts'
import { prepareAssistantTaskRunV1 } from '../tasks/start/task-run-lifecycle.ts'
import { createActionContext } from './actions/action-context.ts'
import { createVerifiedExecutions } from './actions/verified-executions.ts'
import { registerAssistantRuntimeMainV1 } from './main-runtime.ts'

const { threadId: _threadId, ...canvasScope } = THREAD
export const CANVAS_SCOPE = canvasScope

interface ProcessFacts {
  readonly clock: () => number
  /** Of the runs that it begins itself. */
  readonly newRunId: () => string
}

/** Only binds runs, and owns them until it is told otherwise. */
function createRuntime(
  router: OwnedRuntimeRouter,
  owned: Set<string>,
  { clock, newRunId }: ProcessFacts,
): ModelTaskRuntime {
  const startTask: ModelTaskRuntime['runComplexReadonly'] = async (task, lifecycle) => {
    // An id given by the lifecycle wins. The default `newRunId` returns the same id each time, so
    // a test that begins several runs this way needs its own.
    const runId = lifecycle.runId ?? newRunId()
    await prepareAssistantTaskRunV1({
      ...task,
      runtimeStore: router,
      lifecycle,
      threadIdentity: task.scope,
      runIdentity: { ...task.scope, runId },
      createdAt: clock(),
      runtimeProtocol: 'main-harness-v1',
      sourceRunLink: true,
      // Throws, so a test stops with the reason and does not go on without a run.
      onUnavailable: (text) => {
        throw codedError('TEST_UNAVAILABLE', text)
      },
    })
    // Comes after the preparation, so a run that could not be prepared is not counted as owned.
    owned.add(runId)
    return { runId }
  }
  return {
    startTask,
    runComplexReadonly: startTask,
    routesNewTasks: true,
    // There is no running work to stop here, so a cancel is answered as unavailable.
    cancelRun: async () => ({ ok: false, status: 'unavailable' }),
    ownsRun: ({ scope }) => owned.has(scope.runId),
  }
}

/** The application's own control over a real folder, beside a page; the same folder again is a restart. */
export function startMainRuntime(
  rootPath: string,
  { clock = () => 3_000, newRunId = () => RUN.runId }: Partial<ProcessFacts> = {},
) {
  // Lives in memory and not in the folder, so a second start on the same folder owns no runs at
  // first.
  const owned = new Set<string>()
  const { registrar, page } = createTestBridge()
  const router = createAssistantOwnedRuntimeRouterV1({
    legacyRoot: join(rootPath, 'central'),
    // Apart from the canvas, the context is the same on each call and each start, so a restart
    // resolves to the same root. Canvas `c1` gets the file name `c1.kelpflow.json`.
    resolveContext: (_event, { canvasId }) => ({
      authorityEpoch: 1,
      canvasId,
      identityRevision: 0,
      rootIdentityKey: '1:2:3:4',
      rootPath,
      storageKind: 'project',
      workflowFileName: `${canvasId}.kelpflow.json`,
    }),
  })
  const { dispose } = registerAssistantRuntimeMainV1({
    registrar,
    router,
    executions: createVerifiedExecutions(),
    canvasStorageRuntime: undefined,
    createModelTaskRuntime: (given) => createRuntime(given, owned, { clock, newRunId }),
    clock,
  })
  // Counts per start, so ids begin again at 1 after a restart on the same folder.
  let ids = 0
  const { endWith } = createActionContext({ runtimeStore: router, clock, createId: (kind) => `${kind}-${++ids}` })
  const ask = async <Type extends RuntimeCommandType>(command: RuntimeCommand<Type>) =>
    (await page.request(ASSISTANT_OWN_CHANNELS.runtimeCommand, command)) as RuntimeAnswer<Type>
  return {
    rootPath,
    page,
    router,
    owned,
    dispose,
    ask,
    /** The run's last words, and its end. */
    async answer(summary: string) {
      await endWith(RUN, { summary, status: 'succeeded', reasonCode: 'test' })
      // Gives up all owned runs, not just `RUN`, and only once the end has been recorded.
      owned.clear()
    },
    notices: () => page.received(ASSISTANT_CHANNELS.onAssistantRuntimeProjection),
    subscribe: () => page.request(ASSISTANT_CHANNELS.subscribeAssistantRuntime, { canvasScope }),
    say: (sourceMessageId: string, body: string) =>
      ask({ type: 'submit', scope: THREAD, sourceMessageId, body, attachmentRefs: [], safeCanvasSummary: {} }),
  }
}

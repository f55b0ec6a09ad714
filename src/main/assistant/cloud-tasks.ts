/*
 * Builds the machinery for tasks that the cloud service carries out, and puts it behind one chat
 * port together with the loop of this process. `createCloudTasks` goes from the tool bridge to the
 * streams to the coordinator, each built on the one before, and the task runtimes it makes
 * afterwards share that bridge and coordinator. `routeModelTasks` then decides per call which side
 * acts: the protocol stored with a run settles it for a run that is continued or cancelled, and
 * the loop's own `routesNewTasks` for a new task.
 */
import { randomUUID } from 'node:crypto'
import type { Cloud } from '#main/account/cloud/register.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import type { CloudRuntime } from '#main/generation/runs/task/register.ts'
import { createProviderNodeFetchV1 } from '#main/platform/http/node-fetch.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { ExecutionBridge } from './cloud-agent/runtime/tool-calls.ts'
import { createAssistantProviderProcessStreamRuntimeV1 } from './cloud-agent/runtime/stream-runtime.ts'
import type { ProviderProcessRunStore } from './cloud-agent/store/run-store.ts'
import { createAssistantProviderProcessRunCoordinatorV1 } from './cloud-agent/task/coordinator.ts'
import type { CoordinatorOptions } from './cloud-agent/task/coordinator-ports.ts'
import type { TaskChat } from './cloud-agent/task/task-options.ts'
import { createAssistantModelTaskRuntimeV1 } from './cloud-agent/task/task-runtime.ts'
import { createAssistantProviderToolRecoveryTrackerV1 } from './cloud-agent/task/tool-evidence.ts'
import { createAssistantProviderProcessCancelSignalV1 } from './cloud-agent/task/tool-ownership.ts'
import type { AgentRunCoordinator } from './context/chat/chat-route.ts'
import { createConnectedChat } from './context/chat/connected-chat.ts'
import {
  createAssistantModelTaskExecutionBridgeV1,
  createProviderToolRouting,
  type ProviderCanvasNeeds,
} from './control/actions/provider-canvas.ts'
import { createReadOnlyModelRecoveryPreflight } from './control/recovery/recovery-preflight.ts'
import type { OwnedRuntimeRouter } from './store/router-types.ts'
import type { ModelTaskRuntime } from './tasks/model-task-runtime.ts'

// Tasks that the service carries out, beside those of this process's own loop. Both kinds always exist: a run stays with
// the one that it was born in.

export interface CloudTasksNeeds {
  readonly router: OwnedRuntimeRouter
  readonly settings: Pick<SettingsStore, 'readSettingsFromDisk'>
  readonly cloud: Pick<Cloud, 'renewExpiredSession'>
  readonly runs: Pick<CloudRuntime, 'runCloudRuntime' | 'runCloudRuntimeStream'>
  /** Carry out the calls of the runs' models. */
  readonly tools: ProviderCanvasNeeds
}

const createId = (kind: string): string => `${kind}-${randomUUID()}`

export function createCloudTasks({ cloud, router, runs, settings, tools }: CloudTasksNeeds) {
  const { providerEvents, providerProcessRuns } = router
  // A router that lacks either store fails here, at assembly, and not in the middle of a run.
  if (!providerEvents || !providerProcessRuns) throw new Error('the stores of cloud runs are missing')
  const processRunStore = providerProcessRuns as unknown as ProviderProcessRunStore
  const clock = Date.now
  const readSettings = () => settings.readSettingsFromDisk()
  const executionBridge = createAssistantModelTaskExecutionBridgeV1(createProviderToolRouting(tools)) as ExecutionBridge
  const streams = createAssistantProviderProcessStreamRuntimeV1({
    clock,
    fetchImpl: createProviderNodeFetchV1(),
    runtimeStore: router,
    processRunStore,
    providerEvents,
    executionBridge,
    createRecoveryTracker: createAssistantProviderToolRecoveryTrackerV1,
    createCancelSignal: createAssistantProviderProcessCancelSignalV1,
  })

  /** A stream keeps the token that it was opened with. */
  async function renewed() {
    // A failed renewal does not stop the call: it goes on with whatever the settings hold. They
    // are read after the wait, so that a session renewed meanwhile can be in them.
    await cloud.renewExpiredSession().catch(() => {})
    return { cloudSettings: readSettings().cloud }
  }
  // Running a stream and cancelling a persisted run get settings read just before; these are
  // spread last and so win over any `cloudSettings` in the input. Plain `cancel` is passed through
  // as it is.
  const processRuntime: CoordinatorOptions['processRuntime'] = {
    run: async (input) => streams.run({ ...input, ...(await renewed()) }),
    cancel: streams.cancel,
    cancelPersisted: async (input) => streams.cancelPersisted({ ...input, ...(await renewed()) }),
  }
  const coordinator = createAssistantProviderProcessRunCoordinatorV1({
    clock,
    processRuntime,
    processRunStore,
    readSettings,
    runtimeStore: router,
  })
  const hasRun = (scope: RunScope) => coordinator.hasRun({ scope })

  return Object.freeze({
    ownsRun: coordinator.ownsRun,
    providerRunCoordinator: Object.freeze({
      hasRun,
      cancel: (scope: RunScope) => coordinator.cancel({ scope }),
      resume: (scope: RunScope, trigger: 'user-resume', onProgress?: (reason: string) => void) =>
        coordinator.resume({ scope, trigger, ...(onProgress && { onProgress }) }),
      /** A run may go on for long, and the rest of the canvas does not wait for it. */
      async recover(scope: RunScope, trigger: 'startup', onProgress: (reason: string) => void): Promise<void> {
        // Not awaited, so the caller's promise settles without the outcome. That comes through
        // `onProgress` alone: 'terminal' when the recovery ends, 'recovery' when it rejects, which
        // also keeps the rejection from going unhandled.
        coordinator.recover({ scope, trigger, onProgress }).then(
          () => onProgress('terminal'),
          () => onProgress('recovery'),
        )
      },
    }),

    createTaskRuntime: (runtimeStore: OwnedRuntimeRouter) =>
      createAssistantModelTaskRuntimeV1({
        clock,
        createId,
        executionBridge,
        readSettings,
        recoveryPreflight: createReadOnlyModelRecoveryPreflight(runtimeStore, {
          hasRun,
          // Here the coordinator's promise is returned, so the preflight can wait for the
          // recovery, unlike the start-up path above.
          recover: (scope) => coordinator.recover({ scope, trigger: 'preflight' }),
        }) as never,
        runAgentChat: createConnectedChat({
          cloud,
          settings,
          runtime: runs,
          providerProcessStream: coordinator as unknown as AgentRunCoordinator,
        }) as TaskChat,
        runtimeStore: runtimeStore as never,
      }),
  })
}

export type CloudTasks = ReturnType<typeof createCloudTasks>

export interface BothRuntimes {
  readonly runtimeStore: Pick<OwnedRuntimeRouter, 'runStore'>
  /** Says itself whether it takes new tasks. */
  readonly loop: ModelTaskRuntime
  readonly cloud: ReturnType<CloudTasks['createTaskRuntime']>
  readonly ownsCloudRun: CloudTasks['ownsRun']
}

/** The port of the chat over both kinds of runs. */
export function routeModelTasks({ cloud, loop, ownsCloudRun, runtimeStore }: BothRuntimes): ModelTaskRuntime {
  // Taken off its object, so neither method may rely on `this`.
  const startLoop = loop.startTask ?? loop.runComplexReadonly

  // A run that is not found, or has another protocol, counts as the cloud's.
  const isOfLoop = async (scope: RunScope): Promise<boolean> =>
    (await runtimeStore.runStore.getRun({ scope }))?.runtimeProtocol === MAIN_HARNESS_PROTOCOL

  const startTask: ModelTaskRuntime['runComplexReadonly'] = async (input, lifecycle, context) => {
    const { mode, runId } = lifecycle
    // The run to continue is looked up under `lifecycle.runId`, which replaces a `runId` in the
    // input's scope. Continuing without a `runId` is handled as a new task, which goes to the loop
    // only if `routesNewTasks` is exactly true; undefined means the cloud.
    const isLoopTask =
      mode === 'continue' && runId ? await isOfLoop({ ...input.scope, runId }) : loop.routesNewTasks === true
    return isLoopTask ? startLoop(input, lifecycle, context) : cloud.startComplexReadonly(input, lifecycle, context)
  }

  // Members not named below stay the loop's own. Those below must follow the spread, or the loop's
  // versions would replace them.
  return Object.freeze<ModelTaskRuntime>({
    ...loop,
    startTask,
    runComplexReadonly: startTask,
    async cancelRun(input) {
      return (await isOfLoop(input.scope)) ? loop.cancelRun(input) : cloud.cancelRun(input)
    },
    cancelIncludesProvider: false,
    supersedeRun: cloud.supersedeRun,
    /** A cloud run takes no media. */
    async prepareSubmissionMedia(input, context) {
      // The loop may have no such method, or answer undefined; both become null.
      return (await isOfLoop(input.scope)) ? ((await loop.prepareSubmissionMedia?.(input, context)) ?? null) : null
    },
    // Asks the loop, the cloud task runtime and the coordinator in turn, and stops at the first
    // yes.
    ownsRun: (input) => loop.ownsRun?.(input) === true || cloud.ownsRun(input) || ownsCloudRun(input),
    subscribeProgress(listener) {
      const releases = [loop.subscribeProgress?.(listener), cloud.subscribeProgress(listener)]
      // One release ends both subscriptions; the loop's is undefined if it offers no progress.
      return () => {
        for (const release of releases) release?.()
      }
    },
  })
}

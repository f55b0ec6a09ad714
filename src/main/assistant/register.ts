/*
 * Builds the assistant's services and joins them. The store router comes first and goes to the
 * canvas app, the cloud tools, the task runtimes, the chat and the previews, so they share one
 * store. The main runtime is built late because it takes the canvas app, the model selection and
 * the cloud tasks, partly through callbacks. What is returned lets the caller reach the router and
 * the canvas app, ask whether work is going on, and shut everything down.
 */
import { join } from 'node:path'
import type { DesktopHost } from '#desktop/host.ts'
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import type { Cloud } from '#main/account/cloud/register.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import type { CloudRuntime } from '#main/generation/runs/task/register.ts'
import { createRemoteMediaReader } from '#main/media/inputs/remote-media-bytes.ts'
import type { Installation } from '#main/platform/installation.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import { ASSISTANT_RUNTIME_FOLDER } from '#main/storage/personal/relocation/assistant-business.ts'
import { CLOUD_RUN_STORES } from './cloud-agent/task/run-stores.ts'
import { createCloudTasks, routeModelTasks } from './cloud-tasks.ts'
import { registerCloudTools } from './cloud-tools.ts'
import { createConnectedChat } from './context/chat/connected-chat.ts'
import { registerVisualSummary } from './context/vision/register.ts'
import { createVerifiedExecutions } from './control/actions/verified-executions.ts'
import { registerAssistantThreadChatIpc } from './control/channel/agent-chat.ts'
import { createAssistantRuntimeMigrationV1 } from './control/import/legacy-import.ts'
import { registerAssistantRuntimeMainV1 } from './control/main-runtime.ts'
import { createFirstCloudTools } from './first-cloud-tools.ts'
import { type CanvasAppNeeds, registerHarnessCanvasApp } from './loop/canvas-tools/canvas-app.ts'
import { createGenerationApp, type GenerationAppNeeds } from './loop/generation/generation-app.ts'
import { readGenerationRecoveryProjection } from './loop/generation/recovery-projection.ts'
import { registerHarnessHistoryPreviewIpc } from './loop/media/preview-requests.ts'
import { createHarnessCloudModelSelection, modelHttpOf } from './loop/model/model-selection.ts'
import { createHarnessTaskRuntime, modelTaskRuntimeOf } from './loop/runtime/task-runtime.ts'
import { HARNESS_STORE_PARTS } from './loop/store-parts.ts'
import { NORMAL_MAIN_ENTRY } from './records/registry/revisions.ts'
import { createAssistantOwnedRuntimeRouterV1 } from './store/router/router.ts'
import { canvasScopeOf } from './store/thread-of-run.ts'
import type { AssistantWatch } from './watch.ts'

/** In development the tasks of the cloud service can be tried: new tasks then go to them. */
const usesLoop = ({ isPackaged }: Pick<Installation, 'isPackaged'>): boolean =>
  isPackaged || process.env['TESSARY_ASSISTANT_LOOP'] !== 'off'

/**
 * Services such as `host` and `settings` are narrowed to the members used here, so a caller has to
 * supply no more than those.
 */
export interface AssistantNeeds
  extends Pick<GenerationAppNeeds, 'observeGeneration' | 'priceCatalog'>, Pick<CanvasAppNeeds, 'guard'> {
  readonly host: Pick<DesktopHost, 'application'>
  readonly installation: Pick<Installation, 'isPackaged'>
  readonly registrar: Registrar
  readonly settings: Pick<SettingsStore, 'readSettingsFromDisk'>
  readonly cloud: Pick<Cloud, 'allowLoopback' | 'readHttpQuery' | 'renewExpiredSession'>
  /**
   * One object in several roles: it is passed whole as the delivery, while its decoding, video
   * frames and runtime are also taken out singly.
   */
  readonly generation: GenerationAppNeeds['delivery'] &
    Pick<GenerationAppNeeds, 'decoding'> &
    Pick<CanvasAppNeeds, 'videoFrames'> & {
      readonly runtime: Pick<CloudRuntime, 'runCloudRuntime' | 'runCloudRuntimeStream'>
    }
  /** Looks on at the work. */
  readonly watch?: AssistantWatch
  /**
   * Hears of progress in the loop's tasks, with the scope already reduced to the canvas.
   */
  readonly onTaskStep?: (canvas: CanvasScope) => void
  readonly storage: CanvasAppNeeds['storage'] &
    GenerationAppNeeds['storage'] &
    Pick<CanvasStorageRuntime, 'resolveAssistantOwnedContext' | 'withGrantedExecutionRoot'>
}

/** The assistant: its memory beside each canvas, the loop that carries out its tasks, and the pages' way to both. */
export function registerAssistant(needs: AssistantNeeds) {
  const { host, registrar, settings, cloud, storage, generation } = needs
  // One instance for all: the canvas app notes verified executions in it, and the router, both
  // sets of cloud tools and the main runtime receive the same object. A second instance would not
  // know what was noted in the first.
  const executions = createVerifiedExecutions()
  // The router and the legacy import must get the same folder, so it is worked out once.
  const legacyRoot = join(host.application.folder('userData'), ASSISTANT_RUNTIME_FOLDER)
  const router = createAssistantOwnedRuntimeRouterV1({
    cloudRuns: CLOUD_RUN_STORES,
    executionOwners: executions.executionOwners,
    legacyRoot,
    resolveContext: storage.resolveAssistantOwnedContext,
    harness: HARNESS_STORE_PARTS,
    observeStore: needs.watch?.observeStore,
    followModelFailures: needs.watch?.followModelFailures,
  })
  // In the generation app `needs` is spread first, so the keys written after it win. Settings are
  // passed as a function that reads them, not as a value read at startup.
  const canvasApp = registerHarnessCanvasApp({
    registrar,
    runtimeStore: router,
    storage,
    guard: needs.guard,
    videoFrames: generation.videoFrames,
    generation: createGenerationApp({
      ...needs,
      runtimeStore: router,
      delivery: generation,
      decoding: generation.decoding,
      readSettings: settings.readSettingsFromDisk,
      clock: Date.now,
    }),
    readSettings: settings.readSettingsFromDisk,
    noteVerified: executions.note,
  })
  const modelSelection = createHarnessCloudModelSelection({
    readSettings: settings.readSettingsFromDisk,
    createHttp: modelHttpOf(cloud),
  })
  const { runtime: runs } = generation
  const cloudTools = registerCloudTools({ registrar, router, storage, executions, delivery: generation })
  // The cloud tasks and the main runtime both get this pair, so a canvas tool is the same object
  // whichever of them uses it.
  const tools = {
    providerCanvas: createFirstCloudTools(router, executions),
    versionedCanvas: cloudTools.versionedCanvas,
  }
  // Must stand before the main runtime, which takes the run coordinator at once and the cloud task
  // runtime inside `createModelTaskRuntime`.
  const cloudTasks = createCloudTasks({ cloud, router, runs, settings, tools })
  const runtime = registerAssistantRuntimeMainV1({
    ...tools,
    providerRunCoordinator: cloudTasks.providerRunCoordinator,
    registrar,
    router,
    executions,
    canvasStorageRuntime: storage,
    captureSendDiagnostic: needs.watch?.captureSendDiagnostic,
    readGenerationRecovery: readGenerationRecoveryProjection,
    legacyImport: createAssistantRuntimeMigrationV1({
      ownedRoot: legacyRoot,
      runtimeStore: router,
      resolveMigrationOwner: router.resolveMigrationOwner,
    }),
    // A bound page is attached to the cloud tools first and then to the canvas app, both with the
    // same scope and binding revision; the canvas app's answer is the one passed back.
    onBound(event, { requestedCanvasScope, bindingRevision }) {
      cloudTools.attachPage(event, requestedCanvasScope, bindingRevision)
      return canvasApp.attachVisible(event, requestedCanvasScope, bindingRevision)
    },
    // Both task runtimes work on the store passed in by the main runtime, and `ownsCloudRun` is
    // there to tell whose run it is.
    createModelTaskRuntime(runtimeStore) {
      const tasks = createHarnessTaskRuntime({
        ...NORMAL_MAIN_ENTRY,
        enabled: usesLoop(needs.installation),
        runtimeStore,
        canvasApp,
        modelSelection,
        // Read from disk at each call, so a limit changed in the settings holds without a restart.
        readTaskSpending: () => settings.readSettingsFromDisk().taskSpending,
      })
      tasks.subscribeProgress(({ scope }) => needs.onTaskStep?.(canvasScopeOf(scope)))
      return routeModelTasks({
        runtimeStore,
        loop: modelTaskRuntimeOf(tasks),
        cloud: cloudTasks.createTaskRuntime(runtimeStore),
        ownsCloudRun: cloudTasks.ownsRun,
      })
    },
  })
  registrar.handle(ASSISTANT_CHANNELS.readExecutionModes, runtime.readExecutionModes)
  // `runs` is spread after `needs`, which puts its functions at the top level and lets them win
  // over equal names. Spreading copies own properties only, so methods on a prototype would be
  // lost.
  const stopSummaries = registerVisualSummary({ ...needs, ...runs, readRemote: createRemoteMediaReader() })
  const chat = registerAssistantThreadChatIpc({
    registrar,
    runtimeStore: router,
    canvasStorageRuntime: storage,
    readSettingsFromDisk: settings.readSettingsFromDisk,
    runAgentChat: createConnectedChat({ cloud, settings, runtime: runs }),
  })
  const previews = registerHarnessHistoryPreviewIpc({ registrar, runtimeStore: router, canvasStorageRuntime: storage })
  // The chat, the summaries and the previews stop first, then the main runtime. The cloud tools
  // and the canvas app go last, because the runtime's callbacks still reach into them when a page
  // is bound.
  function dispose(): void {
    chat.dispose()
    stopSummaries()
    previews.dispose()
    runtime.dispose()
    cloudTools.dispose()
    canvasApp.dispose()
  }
  return { router, canvasApp, isAtWork: runtime.isAtWork, dispose }
}

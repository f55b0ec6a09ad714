/*
 * Sets up a runtime store with one thread and builds task runtimes on top of it. The store and the
 * count of open handles belong to one `openTasks` call, so each process started from it works on
 * the same records unless it is given a store of its own. A message goes through `start` into
 * `startTask`, together with the canvas reference read just before. `messages` reads the thread
 * back from the shared store, whichever process wrote to it.
 */
import { readCanvasRuntimeReference } from '#main/assistant/control/projection/canvas-reference.ts'
import type { RunTools, RunToolsInput } from '#main/assistant/loop/canvas-tools/types.ts'
import { aTool } from '#main/assistant/loop/kernel/testing.ts'
import { createHarnessCloudModelSelection, modelHttpOf } from '#main/assistant/loop/model/model-selection.ts'
import { createHarnessTaskRuntime, type HarnessTaskRuntimeOptions } from '#main/assistant/loop/runtime/task-runtime.ts'
import { HARNESS_STORE_PARTS } from '#main/assistant/loop/store-parts.ts'
import { NORMAL_MAIN_ENTRY } from '#main/assistant/records/registry/revisions.ts'
import type { CapturedRunStorageOwner, OwnedRuntimeRouter } from '#main/assistant/store/router-types.ts'
import { createAssistantRuntimeStoreV1 } from '#main/assistant/store/runtime-store.ts'
import type { EphemeralContext, ModelTaskInput } from '#main/assistant/tasks/model-task-runtime.ts'
import type { ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { DEFAULT_LIMITS } from '#shared/settings/task-spending.ts'
import type { connect } from './connection.ts'

const MODEL = 'tessary-text-writer'

export interface TaskProcessOptions {
  readonly connection: Pick<Awaited<ReturnType<typeof connect>>, 'settings' | 'cloud'>
  readonly ownedRoot: string
  readonly thread: ThreadScope
  readonly terms?: Partial<HarnessTaskRuntimeOptions>
  /** Models that generate. */
  readonly generationItems?: DesktopSettings['model']['pool']['items']
}

/** An empty thread, and the loop as it is after each start of the application. */
export async function openTasks({
  connection: { settings, cloud },
  ownedRoot,
  thread,
  terms = NORMAL_MAIN_ENTRY,
  generationItems = [],
}: TaskProcessOptions) {
  // `verify` hands the reference back unchanged, so this store accepts each execution owner it is
  // asked about.
  const store = createAssistantRuntimeStoreV1({
    ownedRoot,
    executionOwners: { verify: (reference) => reference },
    harness: HARNESS_STORE_PARTS,
  })
  await store.threadStore.createThread({ scope: thread, now: 1 })
  // Counts storage owners that were captured and not yet released. `retain` captures another one,
  // so a capture followed by a retain makes 2 and takes two releases to get back to 0.
  const handles = { open: 0 }
  const captureRunStorageOwner = (): CapturedRunStorageOwner => {
    handles.open += 1
    return {
      run: (operation) => operation(),
      retain: captureRunStorageOwner,
      // Nothing guards against a second call: a leak leaves the count above 0, a double release
      // takes it below.
      release: () => void (handles.open -= 1),
      describeLocation: () => ({
        source: 'accepted-canvas-owner',
        storageKind: 'project',
        projectDirectory: 'Film',
        canvasFile: 'Sea',
      }),
    }
  }
  const item = { id: 'pool-1', capability: 'assistant', accessType: 'cloud' }
  // A function and not a constant, so that the `appId` is taken from the settings on disk at each
  // read, as the `cloud` part beside it is.
  const model = () =>
    ({
      pool: {
        items: [
          { ...item, cloud: { appId: settings.readSettingsFromDisk().cloud.appId, modelId: MODEL } },
          ...generationItems,
        ],
      },
    }) as unknown as DesktopSettings['model']

  function startProcess(
    runTools: Partial<RunTools> | ((run: RunToolsInput) => Partial<RunTools> | Promise<RunTools>) = {},
    ownStore: typeof store = store,
  ) {
    const runtime = createHarnessTaskRuntime({
      // `terms` is spread after the default limits and before the rest: a test can replace
      // `readTaskSpending`, but not the store, the model selection or the canvas tools below.
      readTaskSpending: () => DEFAULT_LIMITS,
      ...terms,
      runtimeStore: { ...ownStore, captureRunStorageOwner } as unknown as OwnedRuntimeRouter,
      modelSelection: createHarnessCloudModelSelection({
        readSettings: () => ({ cloud: settings.readSettingsFromDisk().cloud, model: model() }),
        createHttp: modelHttpOf(cloud),
      }),
      canvasApp: {
        // Defaults come first and the test's own parts last. A `tools` list therefore replaces the
        // one with `look` and is not added to it. The function form receives the run, for tools
        // that need its scope.
        createRunTools: async (run) =>
          ({
            tools: [aTool('look')],
            release: () => {},
            verifyOutcome: async () => true,
            confirmTool: async () => ({ handled: false, stopTask: false }),
            ...(typeof runTools === 'function' ? await runTools(run) : runTools),
          }) as RunTools,
      },
    })
    // `changes` wins over each default. The message id is `m1` unless changed, so the tests name a
    // second message in the same thread `m2`.
    const start = async (
      userMessage: string,
      changes: Partial<ModelTaskInput> = {},
      referenceAssets: EphemeralContext['referenceAssets'] = [],
    ) =>
      runtime.startTask(
        {
          scope: thread,
          sourceMessageId: 'm1',
          userMessage,
          attachmentRefs: [],
          safeCanvasSummary: { summary: 'Empty.' },
          canvasRuntimeReference: await readCanvasRuntimeReference(store.threadStore, thread),
          capability: { answerStreaming: 'native', reasoning: 'none', toolEvents: 'none' },
          ...changes,
        } as ModelTaskInput,
        { mode: 'new' },
        { referenceAssets },
      )
    return { runtime, start }
  }
  // Reads one page of at most nine messages, in the form `user: Hello`.
  const messages = async () =>
    (await store.threadStore.readMessages({ scope: thread, limit: 9 })).items.map(
      ({ role, body }) => `${role}: ${body}`,
    )
  return { store, handles, captureRunStorageOwner, startProcess, messages }
}

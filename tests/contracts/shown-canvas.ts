/*
 * Sets up a canvas of a test project with the page and the main process side by side. showCanvas
 * keeps a page session and the project's file, and answers what is sent to the tab as a page
 * would. connectCanvas puts the assistant runtime and the canvas app on top, and its launch can be
 * called again over the same store to play a restart. Project, session and store are shared across
 * launches, while each launch gets its own app and a bridge for deliveries.
 */
import { writeFileSync } from 'node:fs'
import { onTestFinished, vi } from 'vitest'
import type { HostPage } from '#desktop/host.ts'
import { images } from '#desktop/images.ts'
import { registerHarnessCanvasApp } from '#main/assistant/loop/canvas-tools/canvas-app.ts'
import type { RunToolsInput } from '#main/assistant/loop/canvas-tools/types.ts'
import { createGenerationApp } from '#main/assistant/loop/generation/generation-app.ts'
import type { HarnessTaskRuntimeOptions } from '#main/assistant/loop/runtime/task-runtime.ts'
import { NORMAL_MAIN_ENTRY } from '#main/assistant/records/registry/revisions.ts'
import { createVerifiedExecutions } from '#main/assistant/control/actions/verified-executions.ts'
import type { OwnedRuntimeRouter } from '#main/assistant/store/router-types.ts'
import { createGenerationPriceCatalog } from '#main/generation/manual/prices/price-catalog.ts'
import type { CaptureVideoFrames } from '#main/generation/video-frames/capture-view.ts'
import { registerCloudRuntime } from '#main/generation/runs/task/register.ts'
import { registerVideoFrames } from '#main/generation/video-frames/register.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { startStorage } from '#main/storage/grants/testing.ts'
import { testCanvas } from '#main/storage/projects/testing.ts'
import type { AssistantFocusCueController, FocusOutcome } from '#pages/canvas/core/focus/focus-cue-controller.ts'
import type { FocusCue } from '#pages/canvas/core/focus/focus-cue.ts'
import { createCanvasOperations } from '#pages/assistant/gateway/requests/canvas-operations.ts'
import { createMainCanvasRequestHandler } from '#pages/assistant/gateway/requests/request-handler.ts'
import { testCanvasHost } from '#pages/assistant/gateway/testing.ts'
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { listPageCatalogModels, type PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { asRecord } from '#shared/kit/values.ts'
import { type CanvasScope, scopeDigest, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { connectRuntime, type TestStore } from './assistant-tasks.ts'
import { deliverTo, pictureDecoding } from './deliveries.ts'

/** A canvas of a project, and the page that shows it and carries out what the main process asks. */
export async function showCanvas(draft: Partial<CanvasDraft> = {}, imageModels: readonly PageCatalogModel[] = []) {
  const project = startStorage()
  const { root, page: tab, storage, identityKey } = project
  const workflowScopeKey = `${root}::a`
  const page = testCanvasHost(draft, imageModels, { canvasId: 'a', workflowScopeKey, projectIdentityKey: identityKey })
  const saves: CanvasDraft[] = []
  // Writes the session's draft straight to the canvas file, then has storage refresh so that it
  // takes note of the write. The draft is also kept in saves, whose first entry comes from opening
  // the canvas.
  async function save(): Promise<boolean> {
    const v2Canvas = page.session.readDraft()
    saves.push(v2Canvas)
    writeFileSync(project.canvasPath('a'), prettyJson(testCanvas('a', { v2Canvas })))
    storage.refreshAfterSave(tab.event(), root)
    return true
  }
  await project.open('a')
  // Puts the given draft into the file, so that session and disk agree when a test begins.
  await save()

  /** What the view was moved to. */
  const focused: FocusCue[] = []
  const controller = {
    workflowScopeKey,
    getUserInteractionRevision: () => 0,
    settleBeforeOperation() {},
    focusVerifiedTargets(cue: FocusCue): FocusOutcome {
      focused.push(cue)
      return { cueId: cue.cueId, status: 'started' }
    },
  } as AssistantFocusCueController
  // Node has no animation frames, so a frame's callback runs on a following turn of the event loop
  // instead.
  vi.stubGlobal('requestAnimationFrame', setImmediate)
  vi.stubGlobal('cancelAnimationFrame', clearImmediate)
  const handler = createMainCanvasRequestHandler({
    isCurrent: (scope) => scope.canvasId === page.scope.canvasId,
    claim: (claim) => tab.request(ASSISTANT_CHANNELS.claimAssistantMainCanvasRequest, claim),
    settleBeforeWrite: async () => {},
    operations: createCanvasOperations({
      gateway: page.gateway,
      host: page.host,
      isCurrent: () => true,
      getController: () => controller,
      assertCurrent: () => {},
      readDraft: page.session.readDraft,
      save,
    }),
  })
  const { sender } = tab.event()
  const heard: string[] = []
  // Plays the page's end of the channel: the main process calls send, and the answers go back as
  // requests from the tab. send returns true at once, so the answers are started without being
  // awaited.
  Object.assign(sender, {
    send(name: string, value: unknown) {
      if (name === ASSISTANT_CHANNELS.onCanvasNavigationSave.name) {
        const { requestId } = value as { readonly requestId: string }
        // The answer repeats the requestId so that it can be matched to its question, and it goes
        // out only after the draft is written.
        const answer = async () => ({ requestId, saved: await save() })
        void answer().then((saved) => tab.request(ASSISTANT_CHANNELS.answerCanvasNavigationSave, saved))
      }
      if (name !== ASSISTANT_CHANNELS.onAssistantMainCanvasRequest.name) return true
      // The JSON round trip, here and on the answer, keeps the two sides from sharing objects, as
      // separate processes could not share them either.
      const request = JSON.parse(JSON.stringify(value))
      heard.push(request.operation)
      void handler.handle(request).then((answer) => {
        const response = JSON.parse(JSON.stringify(answer)) as unknown
        return tab.request(ASSISTANT_CHANNELS.answerAssistantMainCanvasRequest, response)
      })
      return true
    },
  })
  const thread: ThreadScope = { ...page.scope, threadId: 't' }
  return { ...page, project, registrar: project.registrar, tab, thread, storage, save, saves, heard, focused }
}

/** The loop at work on a shown canvas. `model` are the user's models where something is generated. */
export async function connectCanvas(
  draft?: Partial<CanvasDraft>,
  imageModels?: readonly PageCatalogModel[],
  {
    model,
    captureVideoFrames = () => Promise.reject(new Error('no browser')),
    firstStore = (store) => store,
    hasFirstPath = false,
    ...terms
  }: Partial<HarnessTaskRuntimeOptions> & {
    readonly model?: DesktopSettings['model']
    readonly captureVideoFrames?: CaptureVideoFrames
    /** Also runs the models that have no protocol of their own. */
    readonly hasFirstPath?: boolean
    /** What the first process has instead of the store. */
    readonly firstStore?: (store: TestStore) => TestStore
  } = {},
) {
  const shown = await showCanvas(draft, imageModels)
  if (model) {
    // The host is changed in place because the canvas operations made in showCanvas already hold
    // this object.
    Object.assign(shown.host, {
      imageModelOptions: listPageCatalogModels(model, 'image'),
      videoModelOptions: listPageCatalogModels(model, 'video'),
      audioModelOptions: listPageCatalogModels(model, 'audio'),
    })
  }
  const runtime = await connectRuntime({ ...NORMAL_MAIN_ENTRY, ...terms }, shown.thread, model?.pool.items)
  const { settings, cloud } = runtime
  const { storage } = shown
  // Read from disk at each call, so a later change of the settings is seen; a given model takes
  // the place of the stored one.
  const readSettings = () => ({ ...settings.readSettingsFromDisk(), ...(model && { model }) })
  const cloudRuntime =
    hasFirstPath &&
    registerCloudRuntime({
      cloud,
      images,
      userDataPath: temporaryFolder(),
      environment: { TESSARY_CLOUD_TASK_POLL_INTERVAL_MS: '20' },
    })
  // False without hasFirstPath, and deliverTo then gets an empty object. Otherwise bind fills in
  // readSettings as the first argument and leaves callers to pass the rest.
  const firstPath = cloudRuntime && {
    runDesktopNodeExecution: cloudRuntime.runDesktopNodeExecution.bind(undefined, readSettings),
    quoteDesktopNodeExecution: cloudRuntime.quoteDesktopNodeExecution.bind(undefined, readSettings),
  }

  /** What was told of the steps of generations. */
  const observedSteps = new Set<unknown>()

  /** What each start of the application sets up. The last one must have been disposed of. */
  function launch(store = runtime.store, clock = Date.now) {
    // A new bridge for each launch takes the video frame and delivery handlers, whereas the canvas
    // app below registers on the shared one. That is why the app of the launch before has to be
    // disposed of first.
    const { registrar } = createTestBridge()
    const project = { ...shown.project, registrar }
    const executions = createVerifiedExecutions()
    const runtimeStore = {
      ...store,
      bind: async () => ({ bindingRevision: 1 }),
      // A page counts as bound only while the canvas it has open has the same scope digest as the
      // one asked about; with no current canvas it is not bound.
      hasSenderBinding: (page: HostPage, canvas: CanvasScope) => {
        const current = storage.currentCanvasScope({ sender: page })
        return current !== undefined && scopeDigest(current) === scopeDigest(canvas)
      },
      captureRunStorageOwner: runtime.captureRunStorageOwner,
    } as unknown as OwnedRuntimeRouter
    const app = registerHarnessCanvasApp({
      registrar: shown.registrar,
      runtimeStore,
      storage,
      readSettings,
      noteVerified: executions.note,
      guard: shown.project.guard,
      videoFrames: registerVideoFrames({ ...project, captureVideoFrames }).runtime,
      generation: createGenerationApp({
        runtimeStore,
        storage,
        cloud,
        readSettings,
        delivery: deliverTo(project, undefined, firstPath || {}),
        decoding: pictureDecoding(),
        priceCatalog: createGenerationPriceCatalog(),
        clock,
        waitForPoll: () => new Promise((resolve) => setTimeout(resolve, 25)),
        // The set lies outside launch, so steps from before and after a restart gather in it; an
        // operation told twice is kept once.
        observeGeneration: () => (event) => void observedSteps.add(asRecord(event).operation),
      }),
    })
    onTestFinished(app.dispose)
    app.attachVisible(shown.tab.event(), shown.scope, 1)
    const { start, runtime: tasks } = runtime.startProcess((run: RunToolsInput) => app.createRunTools(run), store)
    return { start, tasks, app, runtimeStore }
  }
  // The first launch may run on an altered store, while a later launch() falls back to
  // runtime.store. The start, tasks, app and runtimeStore spread here remain those of the first
  // process; a test takes the new ones from what launch returns.
  return { ...runtime, ...shown, observedSteps, launch, ...launch(firstStore(runtime.store)) }
}

export type ConnectedCanvas = Awaited<ReturnType<typeof connectCanvas>>

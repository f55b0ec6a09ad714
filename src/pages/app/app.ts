/*
 * Builds the state and the actions of the main page and joins them into one frozen object. Parts
 * that need each other are linked by callbacks, which look up their partner only when they run.
 * Once all exist, requests from the main process are answered, and the account decides the rest:
 * its signed-in phase starts the session's loading, its signed-out phase closes the open dialog.
 * Several parts share one dialog store, one toast list and one way to save the shown canvas.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { PersonalCanvasRecovery } from '#shared/bridge/personal-canvases.ts'
import type { SelectedFolder } from '#shared/bridge/projects.ts'
import type { PublicDesktopSettings } from '#shared/settings/desktop-settings.ts'
import { createStore } from '#shared/kit/store.ts'
import type { WorkspaceHost } from '#pages/canvas/core/workspace-host.ts'
import { createToasts } from '#pages/ui/toasts.tsx'
import { createAssistant } from './assistant/assistant.ts'
import { createCanvasActions } from './library/canvas-actions.ts'
import type { CanvasEntry } from './library/entries.ts'
import { createDeveloperRecords } from './diagnostics/developer-records.ts'
import { createLibrary, type Project } from './library/library.ts'
import { createCloseSave } from './stage/close-save.ts'
import { createSceneProgress } from './stage/scene-progress.ts'
import { openShownCanvas } from './stage/shown-canvas.ts'
import { createStage } from './stage/stage.ts'
import { createAccount } from './state/account.ts'
import { createModelCatalog } from './state/model-catalog.ts'
import { reconnectWhenBehind } from './state/reconnection.ts'
import { createRemembered, readTexts } from './state/remembered.ts'
import { createSettings } from './state/settings.ts'
import { createUpdates } from './updates/updates.ts'

export type SettingsPage =
  | 'general'
  | 'assistant'
  | 'memory'
  | 'account'
  | 'models'
  | 'skills'
  | 'extensions'
  | 'storage'
  | 'diagnostics'
  | 'about'

/**
 * One store holds this value or null, so at most one dialog is open, and setting another replaces
 * it. Each kind carries what its dialog works on.
 */
export type OpenDialog =
  | { readonly kind: 'settings'; readonly page: SettingsPage }
  | { readonly kind: 'add-project'; readonly folder: SelectedFolder }
  | { readonly kind: 'rename' | 'delete' | 'copy' | 'export'; readonly entry: CanvasEntry }
  | { readonly kind: 'export-project'; readonly project: Project }
  | { readonly kind: 'import' }
  | { readonly kind: 'recovery'; readonly notice: PersonalCanvasRecovery }
  | { readonly kind: 'give-up-changes' }

export type App = ReturnType<typeof createApp>

/** Everything the main page knows and does, without a single element: it lives as long as the page. */
export function createApp(
  bridge: DesktopBridge,
  storage: Storage,
  initialSettings: PublicDesktopSettings,
  measured?: Pick<WorkspaceHost, 'measuring' | 'registerMeasured'>,
) {
  const toasts = createToasts()
  const dialog = createStore<OpenDialog | null>(null)
  const settings = createSettings({ bridge, toasts, initial: initialSettings })
  const modelCatalog = createModelCatalog(bridge, settings)
  const library = createLibrary(bridge, storage)
  const progress = createSceneProgress()
  const stage = createStage({
    bridge,
    toasts,
    // This and the next callbacks name constants that are declared further down. That works as
    // long as the stage calls none of them while it is being created; an earlier call would throw
    // a ReferenceError.
    createCanvas: (handed) =>
      openShownCanvas(handed, {
        bridge,
        places: canvases.places,
        progress,
        onProjectCanvasSaved: library.noteProjectCanvas,
        onPersonalCanvasSaved: library.notePersonalCanvas,
        onDraftSync: measured?.measuring?.onDraftSync,
      }),
    onEntered: ({ scopeKey }) => library.noteOpened(scopeKey),
    beforeLeaving: () => assistant.tellIfTaskWaits(toasts),
  })
  // The account is created on the next line, so this too must not be called during the creation.
  const assistant = createAssistant({ port: bridge, storage, onSpent: () => void account.refresh() })
  const account = createAccount({ bridge, settings, leaveCanvas: stage.leave })
  const canvases = createCanvasActions({ bridge, library, stage, toasts, storage })
  /** A picture in an open editor is no part of the canvas yet, so saving that does not keep it. */
  const unsavedPicture = createStore(false)
  const updates = createUpdates({ bridge, toasts, isEditingPicture: unsavedPicture.getSnapshot })
  // With no canvas shown there is nothing to lose, which counts as saved. A false from the canvas
  // itself is passed on.
  const saveShownCanvas = async () => (await stage.getSnapshot().shown?.saveAll()) ?? true
  // Only a stored true switches it on; a missing or foreign value reads as off. The name
  // sidebar-collapsed gives the key tessary.shell.sidebar-collapsed.v1.
  const remembersSwitch = (name: string) =>
    createRemembered(storage, `tessary.shell.${name}.v1`, (stored) => stored === true)

  // The first three tasks run beside the library's loading, and none of them holds it up. Only the
  // recovery notice has to wait, because the library's snapshot is read for it after the refresh.
  async function startSession(): Promise<void> {
    void canvases.packages.finishExports().catch(() => {})
    // The catalog is refreshed after the account, not beside it.
    void account.refresh().then(modelCatalog.refresh)
    void updates.look()
    await library.refresh()
    const [notice] = library.getSnapshot().personal.recoveries
    // A dialog that the user has opened meanwhile is not replaced. Of several notices only the
    // first is shown here.
    if (notice && !dialog.getSnapshot()) dialog.set({ kind: 'recovery', notice })
  }

  // Phases other than these two change nothing, so an open dialog survives them.
  function followAccount(): void {
    const { phase } = account.getSnapshot()
    if (phase === 'signed-in') void startSession()
    if (phase === 'signed-out') dialog.set(null)
  }

  // A canvas on which a task goes on is handed over as the user leaves it.
  bridge.onCanvasNavigationSave(({ requestId }) => {
    // The main process gets an answer in either case: a save that throws is reported as not saved,
    // under the same request id.
    void saveShownCanvas()
      .catch(() => false)
      .then((saved) => bridge.answerCanvasNavigationSave({ requestId, saved }))
  })
  bridge.onHiddenTaskSpending(() => void account.refresh())
  // The conversation reconnects only after the canvas has dealt with its grant; without a shown
  // canvas nothing happens.
  bridge.onCanvasGrantLost(() => void stage.getSnapshot().shown?.keepGrant().then(assistant.conversation.reconnect))
  reconnectWhenBehind(account, modelCatalog)
  void updates.start()
  account.subscribe(followAccount)
  // The account may already have reached its phase before the subscription, and that would
  // otherwise go unnoticed.
  followAccount()

  return Object.freeze({
    bridge,
    storage,
    measured,
    toasts,
    dialog,
    settings,
    developerRecords: createDeveloperRecords({ bridge, settings, stage, conversation: assistant.conversation }),
    account,
    modelCatalog,
    assistant,
    library,
    stage,
    canvases,
    saveShownCanvas,
    unsavedPicture,
    updates,
    closeSave: createCloseSave(bridge, { save: saveShownCanvas, isEditingPicture: unsavedPicture.getSnapshot }),
    sidebarCollapsed: remembersSwitch('sidebar-collapsed'),
    foldedProjects: createRemembered(storage, 'tessary.shell.folded-projects.v1', readTexts),
    resourcePanelOpen: remembersSwitch('resource-panel-open'),
    closeDialog: () => dialog.set(null),
    openSettings: (page: SettingsPage) => dialog.set({ kind: 'settings', page }),
    // A choice that yields no folder opens no dialog.
    chooseProjectFolder: () =>
      void canvases.chooseFolder().then((folder) => folder && dialog.set({ kind: 'add-project', folder })),
  })
}

// The main process from top to bottom: one call for each group of folders.
import { createDesktopHost } from '#desktop/create-host.ts'
import { quitWhenAsked } from '#desktop/end-requests.ts'
import { registerAccount } from './account/register.ts'
import { getPackageChannelInfo } from './account/settings/package-channel.ts'
import { applyHardwareAcceleration } from './account/settings/register.ts'
import { createDesktopSettingsStore } from './account/settings/settings-store.ts'
import { registerSelfTest } from './application/self-test/register.ts'
import { prepareSelfTest } from './application/self-test/scratch.ts'
import { prepareLaunch } from './application/shell/launch/launch.ts'
import { readUpdateAckOptions } from './application/shell/launch/launch-options.ts'
import { registerShell } from './application/shell/register.ts'
import { createWebAccess } from './application/shell/window/web-access.ts'
import { bindBackgroundCanvasApp } from './assistant/loop/background-canvas/background-app.ts'
import { registerAssistant } from './assistant/register.ts'
import { assistantData, readSettledAssistantScopes } from './assistant/store/folder/storage-ports.ts'
import { createTraceRecorder } from './diagnostics/developer/traces.ts'
import { createLedgerAccess } from './diagnostics/ledger/safe-ledger.ts'
import { openObservations } from './diagnostics/observations/register.ts'
import { createDeliveryDiagnostics } from './diagnostics/presentations/delivery-diagnostics.ts'
import { registerDiagnostics } from './diagnostics/register.ts'
import { createAssistantDiagnosticsMain } from './diagnostics/timeline/assistant-diagnostics.ts'
import { recordsOfCanvas } from './diagnostics/timeline/canvas-records.ts'
import { createGenerationDiagnostics } from './diagnostics/writes/code-ring.ts'
import { createGenerationDiagnosticTurns } from './diagnostics/writes/write-turns.ts'
import { createExtensionResources } from './extensions/packages/resources.ts'
import { registerExtensionIpc } from './extensions/register.ts'
import { createGenerationPriceCatalog } from './generation/manual/prices/price-catalog.ts'
import { registerGeneration } from './generation/register.ts'
import { registerWithoutMeasurement } from './measuring/register.ts'
import { readInstallation } from './platform/installation.ts'
import type { WithoutHiddenPage } from './storage/projects/storage-needs.ts'
import { prepareStorage, registerStorage } from './storage/register.ts'
import { registerUpdateReadyAckIpc } from './updates/acknowledgement/ready-notice.ts'
import { registerUpdates } from './updates/register.ts'

/**
 * Top-level order matters in this stretch: the launch needs the host, the settings need the launch
 * and its self-test, and the storage places need the settings.
 */
const desktop = createDesktopHost()
const { application } = desktop
const installation = readInstallation(import.meta.url)
// When the application runs already, it has been asked to come forward and this process has nothing to do.
const launch = (await prepareLaunch(application, process.argv)) ?? process.exit(0)
// Reached only by the process that keeps running, because a null launch has already ended the
// other one with exit code 0.
quitWhenAsked(application, process.argv)

/**
 * Stays falsy in an ordinary start, so nothing of the self-test is prepared then. Otherwise the
 * result brings a host, settings and a user folder of its own.
 */
const selfTest = launch.selfTest && (await prepareSelfTest(desktop, launch.selfTest))
/**
 * From here on `host` may be the self-test's, while `application` is still the one of the real
 * desktop. Code added below has to choose between the two on purpose.
 */
const { host } = selfTest ?? { host: desktop }
/**
 * The ordinary store is built only when the self-test brought none, since `??` skips its right
 * side otherwise.
 */
const settings =
  selfTest?.settings ??
  createDesktopSettingsStore({ userDataPath: application.folder('userData'), secrets: host.secrets })
applyHardwareAcceleration(application, settings)
const places = prepareStorage({ application, installation, settings, launchArguments: process.argv })

/**
 * Both members are functions, so the address and the folders are looked up when asked for. A
 * project root approved later is in the next list without building this again.
 */
const webAccess = createWebAccess({
  readServiceAddress: () => settings.readStoredSettingsFromDisk().cloud.baseUrl,
  listOwnFolders: () => [
    application.folder('home'),
    application.folder('userData'),
    ...places.locations.listStorageRoots(),
    ...places.guard.listApprovedProjectRoots(),
  ],
})
/**
 * One object serves both the shell's check of extension addresses and the extension requests
 * registered further down, so the two work on the same resources.
 */
const extensionResources = createExtensionResources()
const readPackageChannel = () => getPackageChannelInfo([installation.resourcesFolder, installation.root])
const shell = registerShell({
  host,
  installation,
  launch,
  isExtensionDocumentUrl: extensionResources.isExtensionDocumentUrl,
  allowsResource: webAccess.allows,
  readSettingsFromDisk: settings.readStoredSettingsFromDisk,
  readPackageChannel,
})
// Before the start waits for anything: the helper may start an installed version that the user has started already.
registerUpdateReadyAckIpc({
  ...shell,
  application,
  installation,
  getPackageChannelInfo: readPackageChannel,
  launchOptions: launch.updateAck,
  readLaunchOptions: readUpdateAckOptions,
})

/** Runs once the host is ready and before the first page loads. Each call may use what the ones above it gave back. */
function registerGroups(): void {
  // Later spreads win: `host`, `installation` and `settings` replace members of the same name in
  // `shell` or `places`.
  const common = { ...shell, ...places, host, installation, settings }
  const openLedger = createLedgerAccess()
  const priceCatalog = createGenerationPriceCatalog()
  const cloud = registerAccount({
    ...common,
    // Looked up at each call, and undefined while there is no main window.
    mainPage: () => shell.getMainWindow()?.page,
    observeCatalog: priceCatalog.observe,
  })
  // `background` is declared at the end of this function, so it is read only when the arrow runs.
  // A group that called this during its own registration would hit the uninitialised constant and
  // throw a ReferenceError; it may only keep it for later. The other arrows that name a later
  // constant follow the same rule.
  const withoutHiddenPage: WithoutHiddenPage = (...write) => background.withoutHiddenPage(...write)
  // Storage comes early because most groups below take it, yet it has to reach back to the
  // assistant, generation, diagnostics and background. Arrows close that circle; passing those
  // values directly would fail here.
  const { storage, personal } = registerStorage({
    ...common,
    withoutHiddenPage,
    assistantData,
    readSettledAssistantScopes,
    assistantRuntime: () => assistant.router,
    // Even `storage` is not yet set while this call runs. Later, the root path and file name
    // become a project scope, and the assistant is asked about that scope.
    isAssistantAtWork: (rootPath, workflowFileName) =>
      assistant.isAtWork(storage.inspectCanvasScope({ storageKind: 'project', rootPath, workflowFileName })),
    canvasRecords: { find: recordsOfCanvas, end: (canvas) => diagnostics.end(canvas) },
    isPerformanceMode: launch.canvasPerformance !== null,
    // A project canvas is identified by root path and workflow file name, a personal one below by
    // its canvas id alone.
    beforeProjectLoad: (event, rootPath, workflowFileName) =>
      background.beforeLoad(event, { storageKind: 'project', rootPath, workflowFileName }),
    beforeCanvasOpen: (event, canvasId) => background.beforeLoad(event, { storageKind: 'personal', canvasId }),
    reconcileGenerationRoot: (root) => generation.results.reconcileGenerationRoot(root),
  })
  // Delivery and the assistant's diagnostics both receive this one object, so a single flush at
  // shutdown serves both.
  const turns = createGenerationDiagnosticTurns()
  host.application.onShutdown(turns.flush)
  // The host's members are spread after the common ones and win where names collide.
  const observations = openObservations({ ...common, ...host, readSettings: settings.readSettingsFromDisk })
  const delivery = createDeliveryDiagnostics({ storage, openLedger, turns, notes: createGenerationDiagnostics() })
  // Within `diagnostics`, a member of `observations.watch` replaces a delivery member of the same
  // name.
  const generation = registerGeneration({
    ...common,
    diagnostics: { ...delivery, ...observations.watch },
    onRunEnded: createTraceRecorder(settings.readStoredSettingsFromDisk),
    withoutHiddenPage,
    cloud,
    storage,
    priceCatalog,
    personalCanvases: personal.managedCanvasLifecycle,
    onRemoteResult: webAccess.admitResult,
  })
  // Has to exist before the assistant, which takes its `watch` directly and not through an arrow.
  const diagnostics = createAssistantDiagnosticsMain({
    openLedger,
    turns,
    storage,
    settings,
    allowLoopback: cloud.allowLoopback,
  })
  host.application.onShutdown(diagnostics.flush)
  const assistant = registerAssistant({
    ...common,
    watch: diagnostics.watch,
    observeGeneration: observations.watch.bind,
    cloud,
    storage,
    generation,
    priceCatalog,
    onTaskStep: (canvas) => background.noteStep(canvas),
  })
  registerExtensionIpc({ ...common, storage, extensionResources })
  registerDiagnostics({ ...common, storage, openLedger, diagnostics, observations, generation })
  registerWithoutMeasurement(shell)
  registerUpdates({ ...common, cloud, launch, getPackageChannelInfo: readPackageChannel })
  // `selfTest` can be set only when `launch.selfTest` is; testing both also narrows both types for
  // the call.
  if (launch.selfTest && selfTest) {
    registerSelfTest({ ...common, application, storage, options: launch.selfTest, userFolder: selfTest.userFolder })
  }
  // Comes last because it takes the assistant's canvas app and router as plain values. From this
  // line on, the arrows above that name `background` can be called.
  const background = bindBackgroundCanvasApp({
    ...common,
    canvasApp: assistant.canvasApp,
    runtimeStore: assistant.router,
    storage,
    allowsResource: webAccess.allows,
  })
}

// The function is handed over uncalled, so that the shell decides when the groups are registered.
await shell.run(registerGroups)

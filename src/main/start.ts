// The main process from top to bottom. A capability joins with one call in `registerCapabilities`.
import { createDesktopHost } from '#desktop/create-host.ts'
import { quitWhenAsked } from '#desktop/end-requests.ts'
import { isRecycleBinIdle } from '#desktop/system/recycle-helper.ts'
import { registerCanvasStorage } from './storage/grants/register.ts'
import { registerCanvasResourceMetadataIpc } from './storage/grants/resource-metadata.ts'
import { registerCloudRuntime } from './generation/runs/task/register.ts'
import { registerCloud } from './account/cloud/register.ts'
import { createGenerationPriceCatalog } from './generation/manual/prices/price-catalog.ts'
import { createManualGenerationV2Runtime } from './generation/manual/runtime.ts'
import { registerGenerationDelivery } from './generation/delivery/register.ts'
import { BUILT_FILE_WORKER_PATH } from './generation/delivery/worker/file-jobs.ts'
import { createPosterDrawer } from './storage/materials/poster-page.ts'
import { registerMaterials } from './storage/materials/register.ts'
import { createMediaDecoding } from './media/decoding/media-decoding.ts'
import { registerPersonalCanvases } from './storage/personal/register.ts'
import { BUILT_WORKER_PATH, createCanvasWorker } from './storage/projects/canvases/canvas-worker.ts'
import { registerProjects } from './storage/projects/register.ts'
import { lookupProjectFolderById } from './storage/projects/roots/folder-lookup.ts'
import { createSafePathGuard } from './storage/projects/roots/safe-path-guard.ts'
import { createResourceLibrary } from './storage/library/library-file.ts'
import { readDeployment } from './account/cloud/deployment.ts'
import { getPackageChannelInfo } from './account/settings/package-channel.ts'
import { applyHardwareAcceleration, registerSettings } from './account/settings/register.ts'
import { createDesktopSettingsStore } from './account/settings/settings-store.ts'
import { readInstallation } from './platform/installation.ts'
import { prepareLaunch } from './application/shell/launch/launch.ts'
import { registerShell } from './application/shell/register.ts'
import { prepareStorageLocations } from './storage/locations/register.ts'
import { registerStorageOverviewIpc } from './storage/locations/requests/handlers.ts'
import { registerUserFiles } from './storage/user-files/register.ts'
import { createFrameCapture } from './generation/video-frames/capture-view.ts'
import { registerVideoFrames } from './generation/video-frames/register.ts'

const host = createDesktopHost()
const installation = readInstallation(import.meta.url)
// When the application runs already, it has been asked to come forward and this process has nothing to do.
const launch = (await prepareLaunch(host.application, process.argv)) ?? process.exit(0)
quitWhenAsked(host.application, process.argv)

const settings = createDesktopSettingsStore({
  userDataPath: host.application.folder('userData'),
  secrets: host.secrets,
})
applyHardwareAcceleration(host.application, settings)
const guard = createSafePathGuard({
  userDataPath: host.application.folder('userData'),
  homePath: host.application.folder('home'),
  lookupProjectFolderById: (root) => lookupProjectFolderById(root, host.application.folder('home')),
})
const locations = prepareStorageLocations({
  application: host.application,
  installation,
  settings,
  launchArguments: process.argv,
  listProjectRoots: guard.listApprovedProjectRoots,
})

const shell = registerShell({
  host,
  installation,
  launch,
  readSettingsFromDisk: settings.readStoredSettingsFromDisk,
  readPackageChannel: () => getPackageChannelInfo([installation.resourcesFolder, installation.root]),
})

/** Runs once the host is ready and before the first page loads. Each line may use the ones above it. */
function registerCapabilities(): void {
  registerSettings({ application: host.application, registrar: shell.registrar, settings })
  const priceCatalog = createGenerationPriceCatalog()
  const cloud = registerCloud({
    ...shell,
    settings,
    deployment: readDeployment(),
    application: { name: host.application.name(), version: installation.version },
    mainPage: () => shell.getMainWindow()?.page,
    observeCatalog: priceCatalog.observe,
  })
  const cloudRuntime = registerCloudRuntime({
    cloud,
    images: host.images,
    userDataPath: host.application.folder('userData'),
  })
  const storage = registerCanvasStorage({ ...shell, assertVerifiedProjectRoot: guard.assertVerifiedProjectRoot })
  registerUserFiles({
    ...shell,
    host,
    resourcesFolder: installation.resourcesFolder,
    assertSafePath: guard.assertSafePath,
    resolveCanvasRoot: (request, event) => storage.resolveGrantedCanvasContext(request, event).rootPath,
  })
  registerCanvasResourceMetadataIpc({ ...shell, storage, library: createResourceLibrary() })
  registerMaterials({
    ...shell,
    storage,
    images: host.images,
    drawPoster: createPosterDrawer({ host, installation }),
    userDataPath: host.application.folder('userData'),
    temporaryFolder: host.application.folder('temp'),
    thumbnailCacheRoot: () => locations.startup.thumbnailCacheRoot,
  })

  const decoding = createMediaDecoding({ host, installation })
  const delivery = registerGenerationDelivery({
    ...shell,
    storage,
    guard,
    workerPath: BUILT_FILE_WORKER_PATH,
    createManualRuntime: (execution) =>
      createManualGenerationV2Runtime({
        ...execution,
        readSettings: settings.readSettingsFromDisk,
        cloud,
        storage,
        priceCatalog,
        decoding,
      }),
    pageById: (id) => host.windows.all().find(({ page }) => page.id === id)?.page,
    runDesktopNodeExecution: cloudRuntime.runDesktopNodeExecution.bind(undefined, settings.readSettingsFromDisk),
    previewDesktopNodePrice: cloudRuntime.previewDesktopNodePrice.bind(undefined, settings.readSettingsFromDisk),
    quoteDesktopNodeExecution: cloudRuntime.quoteDesktopNodeExecution.bind(undefined, settings.readSettingsFromDisk),
  })
  const { reconcileGenerationRoot } = delivery.results
  registerVideoFrames({ ...shell, storage, guard, captureVideoFrames: createFrameCapture({ host, installation }) })

  const canvasWorker = createCanvasWorker({ workerPath: BUILT_WORKER_PATH })
  const personal = registerPersonalCanvases({
    ...shell,
    host,
    settings,
    storage,
    locations,
    worker: canvasWorker,
    isRecycleBinIdle,
    notifyStorageChanged: locations.notices.notify,
    verifyPersonalMigrationRehydrate: locations.migration.canRehydratePersonalCutover,
    reconcilePendingResults: (personalRecord) =>
      reconcileGenerationRoot({ kind: 'personal', rootPath: personalRecord.rootPath, personalRecord }),
  })
  delivery.results.bindPersonalCanvases(personal.managedCanvasLifecycle)
  registerStorageOverviewIpc({ ...shell, host, settings, locations, personal })
  registerProjects({
    ...shell,
    host,
    guard,
    storage,
    worker: canvasWorker,
    reconcilePendingResults: (rootPath) => reconcileGenerationRoot({ kind: 'project', rootPath }),
    isPerformanceMode: launch.canvasPerformance !== null,
  })
}

await shell.run(registerCapabilities)

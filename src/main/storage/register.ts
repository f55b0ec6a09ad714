/*
 * Builds the storage part of the main process in two steps. The first settles the folders and the
 * path guard; the second takes both back among its needs and wires canvases, materials, packages
 * and projects to shared helpers. The order of the second step matters, since later registrations
 * receive objects made earlier, and two links that run the other way are closed afterwards. What
 * it returns is the canvas storage and the personal canvases, for callers that build on them.
 */
import type { DesktopHost, HostWindow } from '#desktop/host.ts'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { orNull } from '#shared/kit/records.ts'
import { isRecycleBinIdle } from '#desktop/system/recycle-helper.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import type { Installation } from '#main/platform/installation.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { registerCanvasStorage } from './grants/register.ts'
import { registerCanvasResourceMetadataIpc } from './grants/resource-metadata.ts'
import { createResourceLibrary } from './library/library-file.ts'
import { registerProjectResourceIndexIpc } from './library/register.ts'
import { prepareStorageLocations, type StorageLocationNeeds, type StorageLocations } from './locations/register.ts'
import { registerStorageOverviewIpc } from './locations/requests/handlers.ts'
import type { StorageRequestNeeds } from './locations/requests/needs.ts'
import { registerMemory } from './memory/register.ts'
import { createPosterDrawer } from './materials/poster-page.ts'
import { registerMaterials } from './materials/register.ts'
import { createPackages } from './packages/register.ts'
import type { PreflightNeeds } from './personal/evidence/preflight.ts'
import { registerPersonalCanvases } from './personal/register.ts'
import type { OpeningNeeds } from './personal/requests/opening.ts'
import { BUILT_WORKER_PATH, createCanvasWorker } from './projects/canvases/canvas-worker.ts'
import { findCanvas } from './projects/canvases/found-canvas.ts'
import { type ProjectNeeds, registerProjects } from './projects/register.ts'
import { lookupProjectFolderById } from './projects/roots/folder-lookup.ts'
import { realForm } from './projects/roots/root-registries.ts'
import { createSafePathGuard, type SafePathGuard } from './projects/roots/safe-path-guard.ts'
import { registerUserFiles } from './user-files/register.ts'

/**
 * The answer of prepareStorage. StorageNeeds extends it, so the same guard and locations must be
 * handed on to registerStorage.
 */
export interface StoragePlaces {
  readonly guard: SafePathGuard
  readonly locations: StorageLocations
}

/** Decides where everything is kept in this run. Call it before the engine starts. */
export function prepareStorage(needs: Omit<StorageLocationNeeds, 'listProjectRoots'>): StoragePlaces {
  const homePath = needs.application.folder('home')
  const guard = createSafePathGuard({
    userDataPath: needs.application.folder('userData'),
    homePath,
    // The guard and the locations need each other. This function reads the constant declared below
    // only when it is called; a call while the guard is still being created would throw.
    listStorageRoots: () => locations.listStorageRoots(),
    lookupProjectFolderById: (root) => lookupProjectFolderById(root, realForm(homePath)),
  })
  // Closes the circle: the locations learn the approved project roots from the guard, which is why
  // callers are not asked for listProjectRoots.
  const locations = prepareStorageLocations({ ...needs, listProjectRoots: guard.listApprovedProjectRoots })
  return { guard, locations }
}

export interface StorageNeeds
  extends
    StoragePlaces,
    Pick<StorageRequestNeeds, 'closeSave' | 'assistantData' | 'assistantRuntime'>,
    Pick<ProjectNeeds, 'isAssistantAtWork' | 'canvasRecords' | 'beforeProjectLoad' | 'withoutHiddenPage'>,
    Pick<OpeningNeeds, 'beforeCanvasOpen'>,
    Pick<PreflightNeeds, 'readSettledAssistantScopes'> {
  readonly host: DesktopHost
  readonly installation: Installation
  readonly registrar: Registrar
  readonly settings: SettingsStore
  readonly assertTrustedFeedbackFrame: (event: PageEvent) => void
  readonly activeWindowForEvent: (event: PageEvent) => HostWindow | null
  readonly isPerformanceMode: boolean
  /** Brings results that arrived while their canvas was closed into its file. */
  readonly reconcileGenerationRoot: (
    root:
      | { readonly kind: 'project'; readonly rootPath: string }
      | { readonly kind: 'personal'; readonly rootPath: string; readonly personalRecord: ManagedCanvasRecord },
  ) => Promise<unknown>
}

/** Each line may use the ones above it. */
export function registerStorage(needs: StorageNeeds) {
  const { host, guard, locations, reconcileGenerationRoot } = needs
  // Comes first because nearly everything below takes the resulting storage. Of the guard it is
  // handed only the check for verified project roots.
  const storage = registerCanvasStorage({ ...needs, assertVerifiedProjectRoot: guard.assertVerifiedProjectRoot })
  registerUserFiles({
    ...needs,
    resourcesFolder: needs.installation.resourcesFolder,
    assertSafePath: guard.assertSafePath,
    // Turns the grant in a request into a root folder at the time of the request, so the answer
    // follows the grants as they stand then.
    resolveCanvasRoot: (request, event) => storage.resolveGrantedCanvasContext(request, event).rootPath,
  })
  // Made once and shared: the metadata and index requests work on the same library object, and the
  // index and the materials use the same poster drawer.
  const libraries = createResourceLibrary()
  const drawPoster = createPosterDrawer(needs)
  registerCanvasResourceMetadataIpc({ ...needs, storage, library: libraries })
  registerProjectResourceIndexIpc({ ...needs, storage, libraries, images: host.images, drawPoster })
  registerMemory({ ...needs, storage, userDataPath: host.application.folder('userData') })
  registerMaterials({
    ...needs,
    storage,
    images: host.images,
    drawPoster,
    userDataPath: host.application.folder('userData'),
    temporaryFolder: host.application.folder('temp'),
    // Passed as a function, so the folder is looked up when it is needed and not fixed at
    // registration.
    thumbnailCacheRoot: () => locations.startup.thumbnailCacheRoot,
  })
  // One worker serves the canvas finder, the personal canvases and the projects.
  const worker = createCanvasWorker({ workerPath: BUILT_WORKER_PATH })
  // The storage was created before the worker existed, so its finder is supplied here. Until this
  // line has run, the storage has no finder from this function.
  storage.bindCanvasFinder((filePath) => findCanvas(worker, filePath))
  // Packages and personal canvases depend on each other. The packages are created first so that
  // their port can be passed on, and their requests are registered only once the personal canvases
  // exist.
  const packages = createPackages({
    host,
    ...guard,
    isAssistantAtWork: needs.isAssistantAtWork,
  })
  const personal = registerPersonalCanvases({
    ...needs,
    packages: packages.port,
    storage,
    worker,
    isRecycleBinIdle,
    // The guard throws for a path that is not in a verified project. Here that is an ordinary
    // answer, so it becomes null.
    findProjectRoot: (path) => orNull(() => guard.assertVerifiedProjectRoot(path)),
    notifyStorageChanged: locations.notices.notify,
    verifyPersonalMigrationRehydrate: locations.migration.canRehydratePersonalCutover,
    // A personal canvas is reconciled with its record as well as its root; a project, further
    // down, needs the root alone.
    reconcilePendingResults: (personalRecord) =>
      reconcileGenerationRoot({ kind: 'personal', rootPath: personalRecord.rootPath, personalRecord }),
  })
  // Must follow registerPersonalCanvases, whose result these requests receive.
  packages.registerRequests({ ...needs, personal, storage })
  registerStorageOverviewIpc({ ...needs, personal })
  registerProjects({
    ...needs,
    storage,
    worker,
    reconcilePendingResults: (rootPath) => reconcileGenerationRoot({ kind: 'project', rootPath }),
  })
  return { storage, personal }
}

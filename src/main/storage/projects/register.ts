/*
 * Connects the project channels of the page to the functions that carry them out. Handlers for
 * choosing and finding folders share one entry lifecycle, while those for canvases receive the
 * needs object or the guard. Creating, deleting and restoring are run inside the storage's
 * own-write wrapper; saving and the narrow mutations get the needs and are not wrapped here.
 * Arguments from the page are passed on unchecked, so the functions called must validate them.
 */
import type { HostApplication, HostDialogs, HostSystem, HostWindow } from '#desktop/host.ts'
import { PROJECT_CHANNELS } from '#shared/bridge/projects.ts'
import { asText } from '#shared/kit/values.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasWorker } from './canvases/canvas-worker.ts'
import { listProjectCanvases, loadProjectCanvas, type PageReadNeeds } from './canvases/page-reads.ts'
import { saveProjectCanvas } from './canvases/page-save.ts'
import { restoreArchivedCanvases } from './lifecycle/archive-migration.ts'
import { createProjectCanvas } from './lifecycle/canvas-creation.ts'
import { deleteProjectCanvas, type DeletionNeeds } from './lifecycle/canvas-deletion.ts'
import { commitNarrowMutation, type NarrowMutationNeeds } from './lifecycle/narrow-mutations.ts'
import { createProjectEntryLifecycle } from './roots/project-entry.ts'
import { realForm } from './roots/root-registries.ts'
import type { SafePathGuard } from './roots/safe-path-guard.ts'
import type { CanvasStorageNeeds } from './storage-needs.ts'

/** Too broad to own as a project; any folder inside them will do. */
const SYSTEM_USER_FOLDERS = ['home', 'desktop', 'documents', 'downloads', 'pictures', 'appData', 'userData'] as const

/**
 * The picked members belong to the reading, deleting and mutating functions, so a single object
 * can be handed to all of them as it is.
 */
export interface ProjectNeeds
  extends
    Pick<PageReadNeeds, 'reconcilePendingResults' | 'beforeProjectLoad'>,
    Pick<DeletionNeeds, 'isAssistantAtWork' | 'canvasRecords'>,
    Pick<NarrowMutationNeeds, 'withoutHiddenPage'> {
  readonly registrar: Registrar
  readonly host: {
    readonly application: Pick<HostApplication, 'folder'>
    readonly dialogs: Pick<HostDialogs, 'openFolder'>
    readonly system: Pick<HostSystem, 'recycle'>
  }
  readonly activeWindowForEvent: (event: PageEvent) => HostWindow | null
  readonly guard: SafePathGuard
  readonly storage: CanvasStorageNeeds
  readonly worker: CanvasWorker
  readonly isPerformanceMode: boolean
}

export function registerProjects(needs: ProjectNeeds): void {
  const { registrar, host, guard, storage } = needs
  // One instance must serve select, commit and resolve: a candidateId given out by the first is
  // redeemed by the second.
  const entry = createProjectEntryLifecycle({
    guard,
    readPersonalCanvasId: storage.readPersonalCanvasId,
    blockedPersonalParentPath: storage.personalParentPath,
    blockedExactRoots: SYSTEM_USER_FOLDERS.map((which) => realForm(host.application.folder(which))),
  })
  // The folder comes from the page as an unknown value, hence asText. The change is passed as a
  // function so that it starts only when the storage calls it.
  const changing = <Result>(folderPath: unknown, change: () => Result | Promise<Result>) =>
    storage.duringOwnWrite(asText(folderPath), change)

  registrar.handle(PROJECT_CHANNELS.selectProjectFolder, (event, listedPaths) => {
    // The window is looked up for each request, so the dialog belongs to the page that asked; null
    // leaves it without a parent.
    const parent = needs.activeWindowForEvent(event)
    return entry.selectProjectFolder((options) => host.dialogs.openFolder({ ...options, parent }), listedPaths)
  })
  registrar.handle(PROJECT_CHANNELS.commitProjectFolder, (_event, candidateId, options) =>
    entry.commitProjectFolderCandidate(candidateId, options),
  )
  registrar.handle(PROJECT_CHANNELS.resolveProjectFolder, (_event, folderPath, identityKey) =>
    entry.resolveProjectFolderIdentity(folderPath, identityKey),
  )
  registrar.handle(PROJECT_CHANNELS.listProjectCanvases, (_event, folderPath) => listProjectCanvases(needs, folderPath))
  registrar.handle(PROJECT_CHANNELS.loadProjectCanvas, (event, ...args) => loadProjectCanvas(needs, event, args))
  registrar.handle(PROJECT_CHANNELS.createProjectCanvas, (_event, folderPath, request) =>
    changing(folderPath, () => createProjectCanvas(guard, asText(folderPath), request)),
  )
  registrar.handle(PROJECT_CHANNELS.saveProjectCanvas, ({ sender }, request) =>
    saveProjectCanvas(needs, sender, request),
  )
  // Renaming and the detached agent turn share one commit path and differ only in the kind given
  // here.
  registrar.handle(PROJECT_CHANNELS.renameProjectCanvas, (event, request) =>
    commitNarrowMutation(needs, event, 'metadata', request),
  )
  registrar.handle(PROJECT_CHANNELS.commitDetachedAgentTurn, (event, request) =>
    commitNarrowMutation(needs, event, 'agentTurn', request),
  )
  // The recycle bin is supplied under the name the deletion expects; the other needs pass through
  // unchanged.
  registrar.handle(PROJECT_CHANNELS.deleteProjectCanvas, (_event, folderPath, fileName) =>
    changing(folderPath, () => deleteProjectCanvas({ ...needs, trashItem: host.system.recycle }, folderPath, fileName)),
  )
  registrar.handle(PROJECT_CHANNELS.restoreArchivedCanvases, (_event, folderPath) =>
    changing(folderPath, () => restoreArchivedCanvases(needs, folderPath)),
  )
}

/*
 * Puts the personal canvas parts together and connects them to the host, the storage grants and
 * the page requests. The session comes first and supplies the one lifecycle that the evidence
 * broker, the grants and the request handlers share. Preflight and lifecycle need each other
 * through the broker, and functions that are called only later close that circle. What is returned
 * is a frozen set of entry points for the rest of the main process.
 */
import type { DesktopHost, HostPage } from '#desktop/host.ts'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { orNull } from '#shared/kit/records.ts'
import type { CanvasStorageRuntime } from '../grants/runtime.ts'
import type { CanvasWorker } from '../projects/canvases/canvas-worker.ts'
import { realForm } from '../projects/roots/root-registries.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { StoragePathAuthority } from './path-authority.ts'
import { resolvePersonalCanvasParentPath, type StartupStoragePaths } from './startup-paths.ts'
import { ROOT_MISSING, ROOT_UNCLAIMED } from './answers.ts'
import { COMPLETION_PROOF_KIND, type RecycleBin } from './deletion/recycle.ts'
import { createManagedCanvasRunEvidenceBroker } from './evidence/broker.ts'
import { isManagedCanvasInactive } from './evidence/inactive.ts'
import { type PreflightNeeds, runPreflight } from './evidence/preflight.ts'
import { createInitialPersonalStorage } from './initial-storage.ts'
import type { CreateAnswer } from './lifecycle/create.ts'
import { createManagedCanvasLifecycle } from './lifecycle/lifecycle.ts'
import { registerManagedCanvasIpc } from './requests/handlers.ts'
import { type OpeningNeeds, withRenderablePayload } from './requests/opening.ts'
import { type PortablePackagePort, registerPackageRequests } from './requests/packages.ts'
import { createManagedPersonalStorageSession } from './storage-session.ts'

/**
 * The lifecycle is taken out of the opening needs because it is made here and must not come from
 * the caller.
 */
export interface PersonalCanvasNeeds
  extends Omit<OpeningNeeds, 'lifecycle'>, Pick<PreflightNeeds, 'readSettledAssistantScopes'> {
  readonly registrar: Registrar
  readonly host: Pick<DesktopHost, 'application' | 'dialogs' | 'system' | 'windows'>
  readonly settings: Pick<SettingsStore, 'persistStorage'>
  readonly storage: CanvasStorageRuntime
  readonly worker: CanvasWorker
  readonly locations: {
    readonly startup: StartupStoragePaths
    readonly defaultBase: string
    /**
     * Given the path that was lost, answers where the folder is now, or null when no place can be
     * named.
     */
    readonly findMovedPersonalRoot?: (lost: string) => { readonly path: string } | null
    readonly pathAuthority: StoragePathAuthority
  }
  /** False while a program that moves things to the recycle bin may be running, even one of an earlier start. */
  readonly isRecycleBinIdle: () => Promise<boolean>
  /**
   * Without it no package requests are registered, and the lifecycle is made without a carrier.
   */
  readonly packages?: PortablePackagePort
  readonly notifyStorageChanged?: (page: HostPage, reason: 'personal-initialized') => void
}

export type ManagedCanvasRuntime = ReturnType<typeof registerPersonalCanvases>

/**
 * The proof repeats the given evidence and marks the operation as complete, but only while the
 * recycle bin is idle. Otherwise the answer is null, so there is no proof as long as a move may
 * still be under way.
 */
function recycleBinOf({ host, isRecycleBinIdle }: PersonalCanvasNeeds): RecycleBin {
  return {
    trashItem: host.system.recycle,
    // A cancellation holds the root's lease, which every move of this process keeps until it has settled.
    proveComplete: async (evidence) =>
      (await isRecycleBinIdle()) ? { ...evidence, kind: COMPLETION_PROOF_KIND, operationComplete: true } : null,
  }
}

export function registerPersonalCanvases(needs: PersonalCanvasNeeds) {
  const { host, storage, locations } = needs
  const preflight: PreflightNeeds = {
    isInactive: (canvas) => isManagedCanvasInactive(storage.authority, canvas),
    // The broker is declared further down, so this has to stay a function: reading the constant
    // while this object is being built would throw.
    evidenceFor: (canvas) => evidenceBroker.evidenceFor(canvas),
    readSettledAssistantScopes: needs.readSettledAssistantScopes,
  }
  const session = createManagedPersonalStorageSession({
    startup: locations.startup,
    // The session decides the root and its mode, and this function adds everything else that a
    // lifecycle needs.
    createLifecycle: (rootPath, personalRootMode) =>
      createManagedCanvasLifecycle({
        // A place that has become unusable must not stop the start: the list reports it.
        personalParentPath: orNull(() => resolvePersonalCanvasParentPath(rootPath)) ?? rootPath,
        personalRootMode,
        userDataPath: realForm(host.application.folder('userData')),
        worker: needs.worker,
        carrier: needs.packages?.carrier,
        recycleBin: recycleBinOf(needs),
        // Uses the same needs as the checks registered below, so a canvas is judged by the same
        // rules whichever way the check is reached.
        runPreflight: (canvas) => runPreflight(preflight, canvas),
      }),
  })
  const { lifecycle } = session
  const evidenceBroker = createManagedCanvasRunEvidenceBroker({ managedCanvasLifecycle: lifecycle })
  const initialStorage = createInitialPersonalStorage({
    ...locations,
    session,
    dialogs: host.dialogs,
    persistStorage: needs.settings.persistStorage,
    getWindowForSender: host.windows.ofPage,
    notify: needs.notifyStorageChanged,
  })

  // The two acknowledgement methods are handed over detached from the lifecycle, so they must not
  // rely on `this`.
  storage.bindPersonalCanvases({
    // A function and not a value, so that the grants read the path at the time of each call, not
    // once at registration.
    personalParentPath: () => lifecycle.personalParentPath,
    prepareTransactionAcknowledgement: lifecycle.prepareTransactionAcknowledgement,
    completeTransactionAcknowledgement: lifecycle.completeTransactionAcknowledgement,
    // The result is dropped on purpose; the callback answers nothing.
    forgetRunEvidence: (canvasId) => void evidenceBroker.forget(canvasId),
  })
  // The needs are spread first, so the parts made here win over anything of the same name in them.
  registerManagedCanvasIpc({
    ...needs,
    lifecycle,
    evidenceBroker,
    // A missing root is reported before unclaimed canvases, and the second question is asked only
    // when the root is there. Null means that there is nothing to explain.
    whyUnlisted: () =>
      session.isRootMissing() ? ROOT_MISSING : initialStorage.hasUnclaimedCanvases() ? ROOT_UNCLAIMED : null,
    locatePersonalStorage: ({ sender }) => initialStorage.askForMovedRoot(sender),
    ensurePersonalStorage: ({ sender }) => initialStorage.chooseForCreation(sender),
    showInFolder: host.system.showInFolder,
  })
  if (needs.packages) {
    const checkRuns = (canvas: ManagedCanvasRecord) => runPreflight(preflight, canvas)
    // `packages` is named again after the spread because the check above narrows that property
    // alone, not the type of `needs` as a whole.
    registerPackageRequests({ ...needs, packages: needs.packages, lifecycle, preflight: checkRuns })
  }

  return Object.freeze({
    managedCanvasLifecycle: lifecycle,
    evidenceBroker,
    getPersonalStoragePaths: session.getPaths,
    initializePersonalRoot: session.initializePersonalRoot,
    initializeSelected: initialStorage.initializeSelected,
    /** Asks a new user where personal canvases are to be kept. */
    ensurePersonalStorage: ({ sender }: PageEvent) => initialStorage.chooseForCreation(sender),
    checkRuns: (canvas: ManagedCanvasRecord) => runPreflight(preflight, canvas),
    /** For a canvas that was made of something else than a request of its own. */
    handOver: (event: PageEvent, answer: CreateAnswer) => withRenderablePayload({ ...needs, lifecycle }, event, answer),
  })
}

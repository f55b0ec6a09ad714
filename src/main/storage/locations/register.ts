/*
 * Settles the storage places of a run and builds the services that later requests share. It first
 * tries to follow a program folder that was moved together with its canvases, and stores the new
 * places. Only then are the startup paths resolved from the settings, so the order of these two
 * steps matters. The cache policy, the migration runtime and the path authority are all built from
 * those resolved paths and the folders of the host.
 */
import { dirname, join } from 'node:path'
import type { HostApplication } from '#desktop/host.ts'
import { movedTree, relocateCopied } from '../projects/roots/relocated-payload.ts'
import { realForm } from '../projects/roots/root-registries.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import type { Installation } from '#main/platform/installation.ts'
import { applyChromiumCachePolicy } from './cache-policy.ts'
import { createStorageMigrationRuntime } from './migration/runtime.ts'
import { createStoragePathAuthority } from '../personal/path-authority.ts'
import { findMovedRoot } from '../personal/relocation/moved-root.ts'
import { createStorageNotices } from './requests/progress.ts'
import { desktopDefaultCacheRoot, installedBase, resolveStartupStoragePaths } from '../personal/startup-paths.ts'

export interface StorageLocationNeeds {
  readonly application: Pick<HostApplication, 'folder' | 'configure'>
  readonly installation: Pick<Installation, 'root' | 'isPackaged'>
  readonly settings: Pick<SettingsStore, 'readStoredSettingsFromDisk' | 'persistStorage'>
  readonly launchArguments: readonly string[]
  /**
   * Handed to the path authority as a function and not called here, so the list need not be fixed
   * when the locations are prepared.
   */
  readonly listProjectRoots: () => readonly string[]
}

export type StorageLocations = ReturnType<typeof prepareStorageLocations>

/** Decides where personal canvases and the cache live in this run. Call it before the engine starts. */
export function prepareStorageLocations(needs: StorageLocationNeeds) {
  const { application, installation } = needs
  // Any launch argument that begins with `--user-data-dir` marks the run as isolated, with or
  // without a value after it.
  const program = {
    isPackaged: installation.isPackaged,
    executablePath: process.execPath,
    isIsolated: needs.launchArguments.some((argument) => argument.startsWith('--user-data-dir')),
  }
  const home = realForm(application.folder('home'))
  const documents = realForm(application.folder('documents'))
  const userData = realForm(application.folder('userData'))
  const findMovedPersonalRoot = (lost: string) => findMovedRoot(lost, [installation.root, userData])

  /** Users who move the program take along what lies beside it. */
  function followMovedProgram(): void {
    const { personalCanvasRoot, personalCanvasRootConfirmed, cacheRoot, pendingRestartReason } =
      needs.settings.readStoredSettingsFromDisk().storage
    // A move of the application's own is proven by the places that it names.
    if (!personalCanvasRootConfirmed || pendingRestartReason !== '') return
    const moved = findMovedPersonalRoot(personalCanvasRoot)
    // A find that may be an old copy is not adopted: the settings stay as they are and the user
    // decides.
    if (!moved || moved.isPerhapsOld) return
    // The pair of places around the move is derived from the canvas root, then applied to the
    // cache root, so that both are stored in one write.
    const around = movedTree(personalCanvasRoot, moved.path)
    needs.settings.persistStorage({
      personalCanvasRoot: moved.path,
      cacheRoot: relocateCopied(cacheRoot, around.to, around.from),
    })
  }

  // Without it the canvases are said to be away, and the user can choose their folder.
  ignoringFailure(followMovedProgram)
  // The settings are read from disk again here. A value kept from before `followMovedProgram`
  // would still name the lost root.
  const startup = resolveStartupStoragePaths({
    documentsPath: documents,
    userDataPath: userData,
    storageSettings: needs.settings.readStoredSettingsFromDisk().storage,
    defaultCacheRoot: desktopDefaultCacheRoot(program),
  })
  const installedDataRoot = installedBase(program)
  // The restart marker, the ledger and the proofs all lie under this folder in the user data,
  // apart from the canvas and cache roots that a move changes.
  const recordsFolder = join(userData, 'storage-migrations-v1')

  /** Those of this run, and those chosen since it began. */
  function listStorageRoots(): string[] {
    // Read on each call, so a root stored during the run is included. Empty roots are dropped, but
    // duplicates stay: with unchanged settings the same root can appear twice.
    const { personalCanvasRoot, cacheRoot } = needs.settings.readStoredSettingsFromDisk().storage
    return [startup.personalCanvasRoot, startup.cacheRoot, personalCanvasRoot, cacheRoot].filter(Boolean)
  }

  // Building this object also acts: the cache policy is applied to the application while the
  // properties are evaluated, and only its result is kept.
  return Object.freeze({
    startup,
    cachePolicyApplied: applyChromiumCachePolicy(application, startup).cacheRootAvailable,
    notices: createStorageNotices(),
    restartMarkerPath: join(recordsFolder, 'personal-restart.json'),
    migration: createStorageMigrationRuntime({
      ledgerRoot: join(recordsFolder, 'ledger'),
      cleanupRoot: join(recordsFolder, 'proofs'),
      protectedRoots: [home, documents, userData, startup.personalCanvasRoot, startup.cacheRoot],
    }),
    listStorageRoots,
    findMovedPersonalRoot,
    // Elsewhere the program's folder is not the user's to write in.
    defaultBase: installedDataRoot ?? join(home, 'Tessary'),
    pathAuthority: createStoragePathAuthority({
      blockedExactRoots: [home, documents],
      blockedRoots: [userData],
      readBlockedRoots: needs.listProjectRoots,
      readStorageRoots: listStorageRoots,
      installRoot: realForm(installedDataRoot ? dirname(installedDataRoot) : installation.root),
      installedDataRoot,
    }),
  })
}

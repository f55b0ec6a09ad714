/*
 * Describes what the storage requests need from the rest of the application and derives a few
 * answers from it. The interfaces narrow larger services to the members used here, so that callers
 * can supply small objects. The functions below them read the root in force, the stored settings
 * and the reason for a pending restart, and keep no state of their own.
 */
import type { DesktopHost, HostPage, HostWindow } from '#desktop/host.ts'
import type { CleanupListing, LocationKind, MoveAnswer } from '#shared/bridge/storage-locations.ts'
import type { StorageSettings } from '#shared/settings/storage-settings.ts'
import type { ManagedCanvasLifecycle } from '../../personal/lifecycle/lifecycle.ts'
import type { AssistantDataPort } from '../../personal/relocation/assistant-business.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { ReleaseRequest, ReleaseResult } from '../migration/release.ts'
import type { StorageMigrationRuntime } from '../migration/runtime.ts'
import type { StoragePathAuthority, StorageSelection } from '../../personal/path-authority.ts'
import type { StartupStoragePaths } from '../../personal/startup-paths.ts'
import type { MoveProgress, StorageNotices } from './progress.ts'

/** The moves of one canvas's assistant records out of the central folder that earlier versions used. */
export interface LegacyAssistantStorage {
  /**
   * The progress comes without `finish` because the caller starts it and ends it in its own
   * `finally`.
   */
  readonly migrateLegacyCanvas: (
    event: PageEvent,
    canvasScope: object,
    progress: Omit<MoveProgress, 'finish'>,
  ) => Promise<MoveAnswer>
  readonly listLegacyCleanupProofs: () => readonly CleanupListing[]
  readonly releaseLegacyStorage: (request: Omit<ReleaseRequest, 'currentTargetRoot'>) => Promise<ReleaseResult>
}

export interface StorageRequestNeeds {
  readonly host: {
    readonly dialogs: Pick<DesktopHost['dialogs'], 'openFolder'>
    readonly system: Pick<DesktopHost['system'], 'recycle' | 'openPath'>
  }
  /**
   * Null means that no window belongs to the request, and callers must allow for it.
   */
  readonly activeWindowForEvent: (event: PageEvent) => HostWindow | null
  /** Of the shell. */
  readonly closeSave: {
    readonly requestRendererSaveBeforeClose: (window: HostWindow) => Promise<{ readonly ok: boolean }>
    /**
     * Resolves to true when the application is restarting. `restartApp` tells a failed preparation
     * from a restart that did not happen by what its own callback recorded.
     */
    readonly restartAppAfterRendererSave: (
      window: HostWindow | null,
      beforeRestart: () => Promise<boolean>,
    ) => Promise<boolean>
  }
  readonly settings: Pick<SettingsStore, 'persistStorage'> & {
    readonly readStoredSettingsFromDisk: () => { readonly storage: StorageSettings }
  }
  readonly locations: {
    readonly startup: StartupStoragePaths
    readonly cachePolicyApplied: boolean
    readonly restartMarkerPath: string
    readonly pathAuthority: StoragePathAuthority
    readonly migration: StorageMigrationRuntime
    readonly notices: StorageNotices
  }
  readonly personal: {
    readonly managedCanvasLifecycle: Pick<ManagedCanvasLifecycle, 'personalParentPath' | 'acquireMany'>
    readonly getPersonalStoragePaths: () => Pick<StartupStoragePaths, 'personalRootMode'>
    /**
     * Answers directly and not through a promise, and takes the place of the whole move when the
     * first root is chosen.
     */
    readonly initializeSelected: (selection: StorageSelection, sender: HostPage) => MoveAnswer
  }
  /**
   * Optional: without it the personal snapshots are taken with no assistant data port.
   */
  readonly assistantData?: AssistantDataPort
  /** Registered after the storage. */
  readonly assistantRuntime?: () => LegacyAssistantStorage
}

/**
 * The cache root is the one resolved at startup, so a newly stored cache does not count until the
 * next start. The personal root is asked of the lifecycle on each call.
 */
export function rootInForce({ personal, locations }: StorageRequestNeeds, kind: LocationKind): string {
  return kind === 'cache' ? locations.startup.cacheRoot : personal.managedCanvasLifecycle.personalParentPath
}

/** The first place is bound at once: there is nothing to copy and nothing to restart for. */
export const isFirstChoice = ({ personal }: StorageRequestNeeds, kind: LocationKind): boolean =>
  kind === 'personal' && personal.getPersonalStoragePaths().personalRootMode === 'unconfirmed'

/**
 * Goes to the stored settings on each call, so a caller that needs the values from before a write
 * has to take them first.
 */
export const storedStorage = ({ settings }: StorageRequestNeeds): StorageSettings =>
  settings.readStoredSettingsFromDisk().storage

/**
 * Merges this kind with a restart that is already pending. For `cache`, an empty reason or
 * `cache-root` gives `cache-root`, while `personal-root` or `both` gives `both`. It must be worked
 * out before the new reason is stored, as it starts from the stored one.
 */
export function pendingReasonFor(needs: StorageRequestNeeds, kind: LocationKind) {
  const own = `${kind}-root` as const
  const { pendingRestartReason } = storedStorage(needs)
  return pendingRestartReason === '' || pendingRestartReason === own ? own : 'both'
}

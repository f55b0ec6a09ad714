import { mkdirSync, renameSync } from 'node:fs'
import path, { basename, join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { HostWindow } from '#desktop/host.ts'
import type { LocationKind } from '#shared/bridge/storage-locations.ts'
import { STORAGE_LOCATION_CHANNELS as CHANNELS } from '#shared/bridge/storage-locations.ts'
import { normalizeStorageSettings, type StorageSettings } from '#shared/settings/storage-settings.ts'
import { readJsonOrNull } from '#main/platform/files/text-files.ts'
import { writeJsonDurable } from '../personal/journal/durable-json.ts'
import { createTestStorage, succeeded } from '../personal/testing.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { createStorageMigrationRuntime } from './migration/runtime.ts'
import { createStoragePathAuthority } from '../personal/path-authority.ts'
import { registerStorageOverviewIpc } from './requests/handlers.ts'
import { createStorageNotices } from './requests/progress.ts'
import { resolveStartupStoragePaths } from '../personal/startup-paths.ts'

export type TestRun = Awaited<ReturnType<typeof startRun>>

/** The file gate is one for the process, so a new run frees what the last one held at its end. */
const leases = new Map<string, () => void>()

/** One run of the main process over `folder`. Personal storage begins in its sub-folder "canvases". */
export async function startRun(folder: string) {
  // The map is read at the time of the call, so the hook registered below releases a lease taken
  // later in the test. Entries stay in the map, and a release can therefore be called more than
  // once.
  const endRun = () => leases.get(folder)?.()
  endRun()
  onTestFinished(endRun)
  const [userDataPath, base] = [join(folder, 'user-data'), join(folder, 'chosen')]
  const settingsPath = join(userDataPath, 'storage.json')
  // Used until storage.json exists. The first personal root counts as confirmed, so a later pick
  // is a change and not a first choice.
  const first = { personalCanvasRoot: join(folder, 'canvases'), personalCanvasRootConfirmed: true }
  const readStorage = () => normalizeStorageSettings(readJsonOrNull(settingsPath) ?? first, path)
  // Resolved once per run: a root persisted later shows in `readStorage` at once, but in `startup`
  // only after the next `startRun`.
  const startup = resolveStartupStoragePaths({ documentsPath: folder, userDataPath, storageSettings: readStorage() })
  const storage = createTestStorage(folder, { personalParentPath: startup.personalCanvasRoot })
  const { registrar, page } = createTestBridge()
  /** What the world around does; a test may change it. */
  const world = { base, pageSaves: true, relaunches: true, recycles: true, freeBytes: 2 ** 40, afterPersist() {} }
  // A random process id makes each run look like another process to the ledger, even though all of
  // them share one.
  const migration = createStorageMigrationRuntime({
    ledgerRoot: join(userDataPath, 'ledger'),
    cleanupRoot: join(userDataPath, 'proofs'),
    processId: Math.random(),
    // Read at each call, so a test can set `world.freeBytes` after the run has begun.
    availableBytes: () => world.freeBytes,
  })
  const notices = createStorageNotices()
  mkdirSync(base, { recursive: true })

  function acquireMany(paths: readonly string[]) {
    const lease = storage.lifecycle.acquireMany(paths)
    // Holds one release per folder: a newer lease takes the place of the older one, which its
    // holder then has to release.
    if (lease) leases.set(folder, lease.release)
    return lease
  }

  function persistStorage(patch: Partial<StorageSettings>): StorageSettings {
    // The patch is laid over what is on disk now, so fields it does not name survive.
    // `afterPersist` runs once the file is written; a throw there simulates a failure with the new
    // settings already stored.
    writeJsonDurable(settingsPath, { ...readStorage(), ...patch })
    world.afterPersist()
    return readStorage()
  }

  registerStorageOverviewIpc({
    registrar,
    host: {
      dialogs: { openFolder: async () => world.base },
      system: {
        openPath: async () => {},
        async recycle(item) {
          // With `recycles` off the call still succeeds but leaves the item where it was, which
          // lets a test see how a release deals with that.
          if (world.recycles) renameSync(item, join(storage.bin, basename(item)))
        },
      },
    },
    activeWindowForEvent: () => ({}) as HostWindow,
    closeSave: {
      requestRendererSaveBeforeClose: async () => ({
        ok: world.pageSaves,
        reason: 'completed',
        rendererResponsive: true,
        requestId: '',
      }),
      // `before` runs first, and a false answer from it ends the restart without looking at
      // `relaunches`. The caller has to pass one.
      restartAppAfterRendererSave: async (_window, before) => (await before!()) && world.relaunches,
    },
    settings: { persistStorage, readStoredSettingsFromDisk: () => ({ storage: readStorage() }) },
    locations: {
      startup,
      migration,
      notices,
      cachePolicyApplied: true,
      restartMarkerPath: join(userDataPath, 'restart.json'),
      pathAuthority: createStoragePathAuthority(),
    },
    personal: {
      managedCanvasLifecycle: { ...storage.lifecycle, acquireMany },
      getPersonalStoragePaths: () => startup,
      initializeSelected: () => ({ ok: false, status: 'blocked', error: '' }),
    },
  })

  // Selects and starts as a page would, with `world.base` as the picked folder. To move somewhere
  // else, change `world.base` first.
  async function move(kind: LocationKind) {
    const { selectionId } = succeeded(await page.request(CHANNELS.selectStorageLocation, { kind }))
    return page.request(CHANNELS.startStorageMove, { kind, selectionId })
  }

  return {
    ...storage,
    verification: await page.request(CHANNELS.verifyStorageAfterRestart),
    root: startup.personalCanvasRoot,
    target: join(base, 'TessaryCorvelune', '我的画布'),
    startup,
    migration,
    world,
    page,
    readStorage,
    move,
    restart: () => page.request(CHANNELS.restartApp),
    overview: () => page.request(CHANNELS.getStorageOverview),
    // Aims at the first listed proof, or sends no id if there is none. Leaving `confirmed` out, or
    // passing undefined, sends true; pass false or another value to test an unconfirmed release.
    release: (confirmed: unknown = true) =>
      page.request(CHANNELS.releaseOldStorage, {
        confirmed,
        transactionId: migration.listCleanupProofs()[0]?.transactionId,
      }),
  }
}

/*
 * Wires the desktop host together and returns it as one frozen object. Two engine slots, one for
 * windows on the screen and one for hidden pages, share the scheme handlers but not a profile. The
 * screen slot, the window registry and the application refer to each other, so several callbacks
 * use constants declared further down. None of those callbacks may run before `createDesktopHost`
 * has passed the declarations, which is why they are functions and not values.
 */
import { join } from 'node:path'
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { createApplication } from './application.ts'
import { createEngineSlot } from './browser/engine.ts'
import { createHiddenWindowOpener } from './browser/hidden-window.ts'
import { debuggingPortFile } from './browser/launch.ts'
import { createScreenPages } from './browser/screen-pages.ts'
import { openScreenWindow } from './browser/screen-window.ts'
import { createDisplays } from './displays.ts'
import { createEmitter } from './emitter.ts'
import { APPLICATION_FOLDER } from './folders.ts'
import type { ApplicationEvents, DesktopHost, HostSchemes, SchemeHandler } from './host.ts'
import { images } from './images.ts'
import { createWindowManager } from './linux/window-manager.ts'
import { createMessageRegistry } from './message-registry.ts'
import { createSecrets, readKeyringKey } from './secrets.ts'
import { createScriptedFacilities, publishEndpoint } from './system/automation.ts'
import { createNativeFacilities } from './system/native-facilities.ts'
import { createWindowRegistry } from './window-registry.ts'

export interface DesktopHostOptions {
  /** The display name. */
  readonly name?: string
  /** Names the default user-data folder and the key in the keyring. */
  readonly folderName?: string
  /**
   * The default leaves out the first two entries of `process.argv`, the executable and the script.
   */
  readonly launchArguments?: readonly string[]
  /** Where a driver scripts the system's facilities; null for the real ones. */
  readonly automationFolder?: string | null
  readonly endProcess?: (status: number) => void
}

/** Starts nothing: the browser starts with `application.whenReady` or the first window. */
export function createDesktopHost({
  name = 'Tessary Hub',
  folderName = APPLICATION_FOLDER,
  launchArguments = process.argv.slice(2),
  automationFolder = process.env['TESSARY_AUTOMATION_DIR'] || null,
  endProcess = (status) => process.exit(status),
}: DesktopHostOptions = {}): DesktopHost {
  const events = createEmitter<ApplicationEvents>()
  const registry = createMessageRegistry()
  const trays = createDisposalStore()
  const schemeHandlers = new Map<string, SchemeHandler>()
  // Looked up at each call, so a handler registered after an engine has started is still found.
  const schemeHandler = (scheme: string) => schemeHandlers.get(scheme)
  // A browser profile serves one running instance at a time, so each slot needs its own folder.
  // Reads `application`, which exists only after the code below has run.
  const profileOf = (use: 'windows' | 'hidden-pages') => join(application.folder('browsingData'), use)

  // The launch options are a function, evaluated by the slot and not here, because
  // `engineSettings` is declared later. A debugging port is opened only under automation, and
  // `onStarted` then publishes its endpoint.
  const screenEngines = createEngineSlot({
    launchOptions: () => ({
      profileFolder: profileOf('windows'),
      settings: engineSettings(),
      hidden: false,
      debuggingPort: automationFolder !== null,
    }),
    schemeHandler,
    async onStarted() {
      if (automationFolder) await publishEndpoint(automationFolder, debuggingPortFile(profileOf('windows')))
    },
    // The windows are given up first, so listeners to 'engine-lost' run after that has been done.
    onLost() {
      abandonWindows()
      events.emit('engine-lost')
    },
  })
  // Without `onLost`, losing this engine neither abandons the windows nor emits 'engine-lost'.
  const hiddenEngines = createEngineSlot({
    launchOptions: () => ({
      profileFolder: profileOf('hidden-pages'),
      settings: engineSettings(),
      hidden: true,
      debuggingPort: false,
    }),
    schemeHandler,
  })
  const screenPages = createScreenPages(screenEngines)
  const screen = { engines: screenEngines, windowManager: createWindowManager() }

  const { windows, quit, abandonWindows } = createWindowRegistry({
    // The page joins the screen pages in the same turn in which it is created, so its later host
    // calls reach the permission policy as well.
    open(options, pageId) {
      const { window, browserPage } = openScreenWindow({ ...screen, registry }, options, pageId)
      screenPages.add(browserPage)
      return window
    },
    openHidden: createHiddenWindowOpener({ engines: hiddenEngines, registry }),
    events,
    // Wrapped in a function because `application` has no value yet at this point.
    exit: (status) => application.exit(status),
  })

  const { application, engineSettings } = createApplication({
    name,
    folderName,
    launchArguments,
    events,
    // Starting the application's engine means starting the screen slot; the result is the
    // browser's version.
    startEngine: async () => (await screenEngines.get()).version,
    quit,
    destroyWindows() {
      abandonWindows()
      // Abandoning comes first, then each window still listed is destroyed, and the trays go last.
      for (const window of windows.all()) window.destroy()
      trays.dispose()
    },
    releaseHost: () => Promise.all([screenEngines.stop(), hiddenEngines.stop()]),
    endProcess,
  })

  const facilities = automationFolder
    ? createScriptedFacilities(automationFolder)
    : createNativeFacilities({
        application,
        // Such a window uses the caller's message registry and the fixed id 0. It is not added to
        // `windows` or to the screen pages, so it takes no part in the permission grant or the
        // clipboard.
        openPrivateWindow: (options, ownRegistry) =>
          openScreenWindow({ ...screen, registry: ownRegistry }, options, 0).window,
      })

  return Object.freeze<DesktopHost>({
    application,
    windows,
    messages: registry.messages,
    schemes: Object.freeze<HostSchemes>({
      handle(scheme, handler) {
        schemeHandlers.set(scheme, handler)
        // The undo function removes only its own handler. If A is registered and then B for the
        // same scheme, undoing A leaves B in place.
        return () => {
          if (schemeHandlers.get(scheme) === handler) schemeHandlers.delete(scheme)
        }
      },
    }),
    permissions: screenPages.permissions,
    dialogs: facilities.dialogs,
    system: facilities.system,
    secrets: createSecrets(() => readKeyringKey(folderName)),
    clipboard: screenPages.clipboard,
    displays: createDisplays(screenPages.displays),
    images,
    // The store takes ownership of each tray, so that `destroyWindows` can dispose of them
    // together.
    createTray: (options) => trays.own(facilities.createTray(options)),
  })
}

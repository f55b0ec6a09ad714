/*
 * Puts together the dialogs, system functions and tray for the platform it runs on. Dialogs and
 * system functions share one session bus connection, opened when first asked for. Shutdown aborts
 * the dialogs' signal and then closes that connection.
 */
import { createDialogs, type DialogMeans } from '../dialogs/dialogs.ts'
import { isFolder } from '../dialogs/folder-browsing.ts'
import { createOwnDialogs, type OwnDialogNeeds } from '../dialogs/own-dialogs.ts'
import { createPortalDialogs } from '../dialogs/portal.ts'
import { windowsFormsDialogs } from '../dialogs/windows-forms.ts'
import { zenityDialogs } from '../dialogs/zenity.ts'
import type { HostApplication } from '../host.ts'
import { connectSessionBus, type SessionBus } from '../linux/bus.ts'
import { createStatusNotifier } from '../linux/status-notifier.ts'
import type { Facilities } from './automation.ts'
import { createHelperTray } from './helper-tray.ts'
import { createNativeSystem } from './native-system.ts'

export interface NativeFacilityNeeds {
  readonly application: Pick<HostApplication, 'name' | 'folder' | 'onShutdown'>
  readonly openPrivateWindow: OwnDialogNeeds['openPrivateWindow']
}

export function createNativeFacilities({ application, openPrivateWindow }: NativeFacilityNeeds): Facilities {
  const ending = new AbortController()
  let connection: Promise<SessionBus> | undefined
  // Keeps the promise, not the session, so calls made while it is still connecting share one
  // attempt. A failed attempt is kept too.
  const bus = () => (connection ??= connectSessionBus())
  // A platform without an entry, such as macOS, is left with the application's own dialogs.
  const systemDialogs: Partial<Record<NodeJS.Platform, DialogMeans[]>> = {
    linux: [createPortalDialogs(bus), zenityDialogs],
    win32: [windowsFormsDialogs],
  }

  application.onShutdown(async () => {
    ending.abort()
    // Without a connection there is nothing to close, and one that failed must not make the
    // shutdown fail.
    await connection?.then(
      (session) => session.close(),
      () => {},
    )
  })
  return {
    dialogs: createDialogs({
      means: [
        ...(systemDialogs[process.platform] ?? []),
        createOwnDialogs({ folder: application.folder, openPrivateWindow }),
      ],
      applicationName: application.name,
      homeFolder: application.folder('home'),
      isFolder,
      signal: ending.signal,
    }),
    system: createNativeSystem(bus),
    // The tray gets `connectSessionBus` itself, so it neither uses nor fills `connection`.
    createTray: (options) =>
      process.platform === 'linux' ? createStatusNotifier(options, connectSessionBus) : createHelperTray(options),
  }
}

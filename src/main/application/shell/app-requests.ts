/*
 * Registers what the page may ask of the application and its own window: facts about the
 * application, maximizing, toggling and closing. Each window request first finds the window behind
 * its event through `windowOf`. A launch with `canvasPerformance` set changes two of them:
 * toggling applies a fixed profile, and closing skips the save.
 */
import type { DesktopHost, HostWindow } from '#desktop/host.ts'
import type { CloseAction } from '#shared/bridge/close-save.ts'
import { SHELL_CHANNELS, type AppInfo } from '#shared/bridge/shell.ts'
import type { CloseSave } from './close-save/close-save.ts'
import type { Installation } from '#main/platform/installation.ts'
import type { Launch } from './launch/launch.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { WindowState } from './window/window-state.ts'

export interface AppRequestNeeds {
  readonly registrar: Registrar
  readonly application: DesktopHost['application']
  readonly installation: Installation
  readonly launch: Launch
  /**
   * Called for each request for the application's facts; `appInfo` turns missing release notes
   * into an empty string.
   */
  readonly readPackageChannel: () => { readonly channel: AppInfo['packageChannel']; readonly releaseNotes?: string }
  readonly windowOf: (event: PageEvent) => HostWindow | null
  /**
   * Called at each close and not at registration, so the answer may change while the application
   * runs.
   */
  readonly closeAction: () => CloseAction
  readonly runWindowCloseSaveTransaction: CloseSave['runWindowCloseSaveTransaction']
  readonly maximizeWindowAndWait: WindowState['maximizeWindowAndWait']
  readonly applyWindowProfile?: (window: HostWindow) => void
}

export function registerAppRequests(needs: AppRequestNeeds): void {
  const { registrar, launch, windowOf } = needs

  registrar.handle(SHELL_CHANNELS.getAppInfo, () => appInfo(needs))
  // Passes on a missing window as null, where the two handlers below answer false themselves.
  registrar.handle(SHELL_CHANNELS.maximizeWindow, (event) => needs.maximizeWindowAndWait(windowOf(event)))

  registrar.handle(SHELL_CHANNELS.toggleMaximizeWindow, (event) => {
    const window = windowOf(event)
    if (!window) return false
    // The window's state is neither read nor toggled here, and the answer is true even when no
    // `applyWindowProfile` was given.
    if (launch.canvasPerformance) {
      needs.applyWindowProfile?.(window)
      return true
    }
    // Read before the change, so the answer is the state asked for: a maximized window gives false
    // and is restored. False also stands for no window.
    const maximize = !window.isMaximized()
    if (maximize) window.maximize()
    else window.unmaximize()
    return maximize
  })

  registrar.handle(SHELL_CHANNELS.closeWindow, (event) => {
    const window = windowOf(event)
    if (!window) return false
    // The answer is that of the save transaction, which may leave the window open. The performance
    // launch destroys the window directly and answers true.
    if (!launch.canvasPerformance) return needs.runWindowCloseSaveTransaction(window, needs.closeAction())
    window.destroy()
    return true
  })
}

function appInfo({ application, installation, readPackageChannel }: AppRequestNeeds): AppInfo {
  const { channel, releaseNotes = '' } = readPackageChannel()
  return {
    appName: application.name(),
    version: installation.version,
    mode: installation.isPackaged ? 'packaged' : 'desktop-dev',
    packageChannel: channel,
    releaseNotes,
    userDataPath: application.folder('userData'),
    versions: application.versions(),
    hardwareAccelerationEnabled: application.isHardwareAccelerated(),
  }
}

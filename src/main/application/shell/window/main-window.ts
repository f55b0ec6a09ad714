/*
 * Opens the application's main window, wires it to the services it depends on, and remembers it
 * while it lives. createMainWindow builds the window from the launch and the installation, then
 * attaches page policies, visibility reports and listeners; the window is revealed later, at its
 * first frame. focusMainWindow reuses the remembered window or opens a new one in a normal launch.
 * The reference is shared by all three returned functions and is emptied when that window closes.
 */
import { readFileSync } from 'node:fs'
import type { DesktopHost, HostWindow, Navigation } from '#desktop/host.ts'
import type { CloseAction } from '#shared/bridge/close-save.ts'
import type { CloseSave } from '../close-save/close-save.ts'
import { standalonePath, type Installation } from '#main/platform/installation.ts'
import type { Launch } from '../launch/launch.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { attachAssistantCompanionVisibility, VISIBILITY_EVENTS } from './companion-visibility.ts'
import { reloadAfterCrash } from './crash-recovery.ts'
import { mainPageUrl, mainWindowTitle } from './page-address.ts'
import { DEFAULT_WINDOW_SIZE } from './window-state.ts'

export interface MainWindowNeeds {
  readonly host: Pick<DesktopHost, 'windows' | 'system' | 'dialogs'>
  readonly installation: Installation
  readonly launch: Launch
  readonly appIconPath: string
  readonly registrar: Pick<Registrar, 'on'>
  readonly allowsNavigation: (navigation: Navigation) => boolean
  readonly allowsResource: (url: string) => boolean
  readonly attachAppCloseSaveGuard: CloseSave['attachAppCloseSaveGuard']
  readonly closeAction: () => CloseAction
  readonly refreshTrayMenu: () => void
  /** Places the window of a measurement. */
  readonly applyWindowProfile?: (window: HostWindow) => void
}

export interface MainWindowOwner {
  readonly getMainWindow: () => HostWindow | null
  readonly createMainWindow: () => HostWindow
  /** Brings the window to the front, opening it when there is none. */
  readonly focusMainWindow: () => void
}

export function createMainWindowOwner(needs: MainWindowNeeds): MainWindowOwner {
  const { host, installation, launch } = needs
  let mainWindowRef: HostWindow | null = null

  function createMainWindow(): HostWindow {
    const window = openWindow(needs)
    // Set before the listeners are attached, so that a tray refresh they cause already finds this
    // window through getMainWindow.
    mainWindowRef = window
    window.page.setNavigationPolicy(needs.allowsNavigation)
    window.page.setResourcePolicy(needs.allowsResource)
    attachAssistantCompanionVisibility(needs.registrar, window)
    if (launch.canvasPerformance) needs.applyWindowProfile?.(window)
    window.on('first-frame', () => reveal(window, launch))
    window.on('closed', () => {
      // A late close of an older window must not wipe the reference to a newer one. The reference
      // is emptied before the tray refresh, since the menu is built from the current window.
      if (mainWindowRef === window) mainWindowRef = null
      needs.refreshTrayMenu()
    })
    for (const event of VISIBILITY_EVENTS) window.on(event, needs.refreshTrayMenu)
    // Self-tests and measurements close without a save guard and are not reloaded after a crash,
    // so no dialog from here holds up such a run.
    if (launch.isNormal) {
      needs.attachAppCloseSaveGuard(window, needs.closeAction)
      reloadAfterCrash(window, host.dialogs)
    }
    window.page.on('open-requested', (url) => {
      // Without a program for web addresses the click does nothing, as a refused address does.
      if (canOpenExternalUrl(url)) host.system.openAddress(url).catch(() => {})
    })
    if (installation.devServerUrl && process.env['TESSARY_OPEN_DEVTOOLS'] === '1') window.page.openDeveloperTools()
    return window
  }

  function focusMainWindow(): void {
    // A launch that is not normal gets no replacement window: with none open, the call does
    // nothing.
    const window = mainWindowRef ?? (launch.isNormal ? createMainWindow() : null)
    if (!window) return
    // A window can be minimized or hidden, and each needs its own way back before it can take the
    // focus.
    if (window.isMinimized()) window.restore()
    if (!window.isVisible()) window.show()
    window.focus()
  }

  return Object.freeze({ getMainWindow: () => mainWindowRef, createMainWindow, focusMainWindow })
}

function openWindow({ host, installation, launch, appIconPath }: MainWindowNeeds): HostWindow {
  const page = {
    url: mainPageUrl(installation, launch),
    bridgeScript: readFileSync(standalonePath(installation, 'bridge.js'), 'utf8'),
    title: mainWindowTitle(launch),
  }
  // An ordinary window is painted before it is shown.
  if (launch.selfTest) return host.windows.openHidden({ ...page, size: DEFAULT_WINDOW_SIZE })
  return host.windows.open({
    ...page,
    size: DEFAULT_WINDOW_SIZE,
    minimumSize: { width: 1280, height: 720 },
    backgroundColor: '#101214',
    iconPath: appIconPath,
    frameless: true,
  })
}

function reveal(window: HostWindow, launch: Launch): void {
  // A self-test window stays hidden even after its first frame. A measured one is shown, kept
  // above other windows and focused.
  if (launch.selfTest) return
  window.show()
  if (!launch.canvasPerformance) return
  window.setAlwaysOnTop(true)
  window.focus()
}

function canOpenExternalUrl(address: string): boolean {
  if (!URL.canParse(address)) return false
  const { protocol, username, password, hostname } = new URL(address)
  return /^https?:$/.test(protocol) && !username && !password && !hostname.endsWith('.invalid')
}

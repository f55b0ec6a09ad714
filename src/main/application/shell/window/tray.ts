/*
 * Owns the tray icon, its menu and the state of quitting from it. The menu is rebuilt from the
 * main window and the quitting flag on every refresh, so whoever changes either must call
 * refreshTrayMenu. Hiding and quitting both go through the close-save transaction, and a close
 * handler can ask shouldCloseToTrayOnWindowClose whether to hide instead.
 */
import type { DesktopHost, HostTray, HostWindow, TrayMenuItem } from '#desktop/host.ts'
import type { CloseSave } from '../close-save/close-save.ts'
import { PRODUCT_TITLE } from '../launch/launch.ts'
import { isOnScreen } from './companion-visibility.ts'

export interface TrayNeeds {
  readonly createTray: DesktopHost['createTray']
  readonly appIconPath: string
  readonly isDisabled: boolean
  readonly getMainWindow: () => HostWindow | null
  readonly showMainWindow: () => void
  readonly runWindowCloseSaveTransaction: CloseSave['runWindowCloseSaveTransaction']
  readonly readSettingsFromDisk: () => { readonly closeToTrayOnWindowClose: boolean }
  readonly quit: () => void
}

export interface AppTray {
  readonly createAppTray: () => void
  readonly refreshTrayMenu: () => void
  readonly markAppQuitRequested: () => void
  /** However quitting began, it is off once the window has stayed. */
  readonly callOffQuit: () => void
  readonly shouldCloseToTrayOnWindowClose: () => boolean
}

export function createAppTrayController(needs: TrayNeeds): AppTray {
  const { getMainWindow, showMainWindow, runWindowCloseSaveTransaction } = needs
  let tray: HostTray | null = null
  let quitting = false

  // Does nothing before the tray exists or after it is disposed; the menu is not even built then.
  const refreshTrayMenu = (): void => tray?.setMenu(menu())
  const saveAndHideMainWindowToTray = (): void => void runWindowCloseSaveTransaction(getMainWindow(), 'hide')

  function menu(): TrayMenuItem[] {
    return [
      { label: '打开Tessary Hub', onClick: showMainWindow },
      { label: '隐藏到托盘', enabled: isOnScreen(getMainWindow()), onClick: saveAndHideMainWindowToTray },
      { label: '当前任务：无运行任务', enabled: false },
      { separator: true },
      {
        label: quitting ? '正在保存并退出...' : '退出Tessary Hub',
        enabled: !quitting,
        onClick: () => void quitFromTray(),
      },
    ]
  }

  function setQuitting(value: boolean): void {
    quitting = value
    refreshTrayMenu()
  }

  async function quitFromTray(): Promise<void> {
    if (quitting) return
    // Set before the first wait: it blocks a second click, greys the menu entry, and makes
    // shouldCloseToTrayOnWindowClose answer false while the window is closing.
    setQuitting(true)
    const window = getMainWindow()
    if (window) {
      // A window hidden in the tray is shown first, so the user sees it while its work is being
      // saved.
      if (!window.isVisible()) window.show()
      await runWindowCloseSaveTransaction(window, 'exit')
      // Its answer is not enough: it may have joined a transaction that only hid the window.
      if (!window.isDestroyed()) return setQuitting(false)
    }
    // Reached once the window is gone or there was none. Clearing the variable turns later
    // refreshes into no-ops.
    tray?.dispose()
    tray = null
    needs.quit()
  }

  function wantsTray(): boolean {
    try {
      return needs.readSettingsFromDisk().closeToTrayOnWindowClose
    } catch {
      // Settings that cannot be read count as a wish for the tray, so closing hides the window
      // rather than ending the application.
      return true
    }
  }

  return Object.freeze<AppTray>({
    createAppTray() {
      // A second call keeps the existing icon instead of adding another.
      if (tray || needs.isDisabled) return
      // The window is looked up at each click, as it may have been replaced since the tray was
      // made.
      const onClick = (): void => (isOnScreen(getMainWindow()) ? saveAndHideMainWindowToTray() : showMainWindow())
      tray = needs.createTray({ iconPath: needs.appIconPath, tooltip: PRODUCT_TITLE, menu: menu(), onClick })
    },
    refreshTrayMenu,
    markAppQuitRequested: () => setQuitting(true),
    callOffQuit: () => setQuitting(false),
    // Some desktops show no tray icons: a window hidden there could never be brought back or quit.
    shouldCloseToTrayOnWindowClose: () => !quitting && tray !== null && tray.isShown() && wantsTray(),
  })
}

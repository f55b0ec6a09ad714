/*
 * Assembles the desktop shell: page trust, the request registrar, close-save, the main window and
 * the tray are created in order of need, then the shell's own handlers are registered. Close-save,
 * window and tray refer to one another in a circle, which arrow functions break by looking up
 * `appTray` only when called. The frozen result gives other code the registrar and window lookups.
 * Its `run` hands the same parts to the lifecycle, which waits for the host, awaits `registerIpc`
 * and then creates window and tray.
 */
import type { DesktopHost, HostWindow } from '#desktop/host.ts'
import type { CloseAction } from '#shared/bridge/close-save.ts'
import { BRIDGE_OWN_CHANNELS } from '#shared/bridge/shell.ts'
import { registerAppRequests, type AppRequestNeeds } from './app-requests.ts'
import { createRendererResourceHandler } from './built-pages/resource-handler.ts'
import { createSquareDocumentHandler } from './built-pages/square-documents.ts'
import { createCloseSave, type CloseSave } from './close-save/close-save.ts'
import { resolveBundledAssetPath, type Installation } from '#main/platform/installation.ts'
import type { Launch } from './launch/launch.ts'
import { registerPrimaryAppLifecycle, type LifecycleNeeds } from './launch/lifecycle.ts'
import { printExceptions } from './printed-exceptions.ts'
import {
  assertTrustedFeedbackFrame,
  createBrowserPermissionPolicy,
  createNavigationPolicy,
  createTrustedDocumentPolicy,
} from './trusted-documents.ts'
import { createTrustedRegistrar, type PageEvent, type Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { askToReopen, tellFailedStart } from './window/crash-recovery.ts'
import { createMainWindowOwner } from './window/main-window.ts'
import { reloadAfterBuild } from './window/reload-after-build.ts'
import { createAppTrayController, type TrayNeeds } from './window/tray.ts'
import { createAppWindowStateController } from './window/window-state.ts'

export interface ShellNeeds {
  readonly host: DesktopHost
  readonly installation: Installation
  readonly launch: Launch
  readonly readSettingsFromDisk: TrayNeeds['readSettingsFromDisk']
  readonly readPackageChannel: AppRequestNeeds['readPackageChannel']
  /** What the main page may load from the network. */
  readonly allowsResource: (url: string) => boolean
  readonly isExtensionDocumentUrl?: (url: string) => boolean
  readonly loadPerformanceSource?: LifecycleNeeds['loadPerformanceSource']
  readonly applyWindowProfile?: (window: HostWindow) => void
}

/**
 * Further handlers belong in the callback given to `run`: the lifecycle awaits it before it
 * creates the main window, so no page can ask too early.
 */
export interface Shell {
  readonly registrar: Registrar
  readonly closeSave: CloseSave
  readonly getMainWindow: () => HostWindow | null
  /** The window that a request came from: the parent for its dialogs. */
  readonly activeWindowForEvent: (event: PageEvent) => HostWindow | null
  /** Throws unless the request comes from the main page itself. */
  readonly assertTrustedFeedbackFrame: (event: PageEvent) => void
  readonly restoreSignedOutWindow: (event: PageEvent) => void
  /** Once the host is ready: calls `registerIpc`, then opens the main window and the tray. */
  readonly run: (registerIpc: LifecycleNeeds['registerIpc']) => Promise<void>
}

export function registerShell(needs: ShellNeeds): Shell {
  const { host, installation, launch } = needs
  const { application, dialogs } = host
  const appIconPath = resolveBundledAssetPath(installation, 'icon.png')
  const windowOf = (event: PageEvent): HostWindow | null => host.windows.ofPage(event.sender)
  // Decides whether a failed start opens a dialog. In the other cases `tellFailure` is null and
  // the reason goes to stderr alone.
  const isSeenAtStart = installation.isPackaged && launch.isNormal && !launch.updateAck
  // `appTray` is declared further down. Calling this before that line has run would throw a
  // ReferenceError, so it may only be passed on until then.
  const closeAction = (): CloseAction => (appTray.shouldCloseToTrayOnWindowClose() ? 'hide' : 'exit')

  const policy = createTrustedDocumentPolicy(installation, host.windows)
  // The registrar keeps to the messages it is given, so the printing wrapper has to be in place
  // before it is created.
  const messages = installation.isPackaged ? host.messages : printExceptions(host.messages)
  // `allowsEvent` judges the sender of a request, so a handler registered here need not repeat the
  // test for our own pages.
  const registrar = createTrustedRegistrar(messages, policy.allowsEvent)
  const windowState = createAppWindowStateController(host.displays)
  // An arrow and not `appTray.callOffQuit` itself, which would be read now, before the tray
  // controller exists.
  const closeSave = createCloseSave({ registrar, dialogs, application, onWindowKept: () => appTray.callOffQuit() })
  const { runWindowCloseSaveTransaction, attachAppCloseSaveGuard } = closeSave
  // `needs` is spread first, so the values named after it win over any of the same name.
  const { getMainWindow, createMainWindow, focusMainWindow } = createMainWindowOwner({
    ...needs,
    appIconPath,
    registrar,
    allowsNavigation: createNavigationPolicy(policy, needs.isExtensionDocumentUrl),
    attachAppCloseSaveGuard,
    closeAction,
    refreshTrayMenu: () => appTray.refreshTrayMenu(),
  })
  // Created after the window owner and close-save because it takes their functions directly.
  // Self-tests and measurements run with the tray disabled.
  const appTray = createAppTrayController({
    createTray: host.createTray,
    appIconPath,
    isDisabled: !launch.isNormal,
    getMainWindow,
    showMainWindow: focusMainWindow,
    runWindowCloseSaveTransaction,
    readSettingsFromDisk: needs.readSettingsFromDisk,
    quit: application.quit,
  })

  host.schemes.handle('tessary-bundle', createRendererResourceHandler(installation))
  host.schemes.handle('tessary-square', createSquareDocumentHandler(installation))
  reloadAfterBuild({ ...needs, ...closeSave, getMainWindow })
  // Passes the getter, not a window: none is open yet, and a later one may take its place. The
  // policy asks again at each request.
  host.permissions.setPolicy(createBrowserPermissionPolicy(policy, getMainWindow))
  // The constant answer is enough, since the registrar lets only trusted senders reach it. A
  // refused page gets false instead.
  registrar.handleSync(BRIDGE_OWN_CHANNELS.isTrustedDocument, () => true)
  registerAppRequests({
    ...needs,
    registrar,
    application,
    windowOf,
    closeAction,
    runWindowCloseSaveTransaction,
    maximizeWindowAndWait: windowState.maximizeWindowAndWait,
  })

  return Object.freeze<Shell>({
    registrar,
    closeSave,
    getMainWindow,
    activeWindowForEvent: windowOf,
    // The call inside the arrow is the imported function, not this property. It only adds the
    // installation.
    assertTrustedFeedbackFrame: (event) => assertTrustedFeedbackFrame(installation, event),
    // `void` drops the result, so the caller neither waits for the window nor learns how it went.
    restoreSignedOutWindow: (event) => void windowState.restoreSignedOutWindow(windowOf(event)),
    run: (registerIpc) =>
      registerPrimaryAppLifecycle({
        ...needs,
        application,
        appTray,
        getMainWindow,
        createMainWindow,
        focusMainWindow,
        askToReopen: () => askToReopen(dialogs, '窗口意外关闭'),
        tellFailure: isSeenAtStart ? (reason) => tellFailedStart(dialogs, reason) : null,
        registerIpc,
      }),
  })
}

// Everything that the main process asks of the desktop. `create-host.ts` is the real one, `testing/` a stand-in.
import type { Release } from '#shared/kit/disposal.ts'
import type { PrivateScheme } from '#shared/bridge/private-schemes.ts'
import type { HostImages } from './images.ts'

export interface DesktopHost {
  readonly application: HostApplication
  readonly windows: HostWindows
  readonly messages: HostMessages
  readonly schemes: HostSchemes
  readonly permissions: HostPermissions
  readonly dialogs: HostDialogs
  readonly system: HostSystem
  readonly secrets: HostSecrets
  readonly clipboard: HostClipboard
  readonly displays: HostDisplays
  readonly images: HostImages
  readonly createTray: (options: TrayOptions) => HostTray
}

/** The `code` of the error with which a facility answers that this machine does not have it. */
export const HOST_UNAVAILABLE = 'DESKTOP_FACILITY_UNAVAILABLE'

export type EventTable<Events> = { [Name in keyof Events]: unknown[] }
export type Subscribe<Events extends EventTable<Events>> = <Name extends keyof Events>(
  name: Name,
  listener: (...args: Events[Name]) => void,
) => Release

// Application

export type HostFolder =
  | 'userData'
  | 'browsingData'
  | 'appData'
  | 'home'
  | 'temp'
  | 'desktop'
  | 'documents'
  | 'downloads'
  | 'pictures'

export interface ApplicationEvents {
  'second-launch': [launchArguments: readonly string[]]
  /** Quitting has begun; every window is about to be asked to close. */
  'before-quit': []
  /** The last window has closed (hidden pages do not count). Not sent while quitting. */
  'all-windows-closed': []
  /** The system asks the application to come forward. */
  activate: []
  /** The windows' engine ended by itself and took every window with it. Opening a window starts it again. */
  'engine-lost': []
}

/** Read when the engine starts: set it before `whenReady`. */
export interface EngineSettings {
  readonly hardwareAcceleration?: boolean
  readonly autoplayWithoutGesture?: boolean
  /** Else a page reads of its own heap a rounded size, up to twenty minutes old. */
  readonly preciseHeapSizes?: boolean
  readonly diskCacheFolder?: string
  readonly diskCacheBytes?: number
}

export interface HostVersions {
  readonly runtime: string
  readonly webEngine: string
  readonly scriptEngine: string
}

export interface HostApplication {
  readonly name: () => string
  /** Changes the display name only: no folder moves. */
  readonly setName: (name: string) => void
  readonly folder: (which: HostFolder) => string
  /** Before `whenReady` and `claimSingleInstance`. */
  readonly setFolder: (which: 'userData' | 'browsingData', path: string) => void
  readonly configure: (settings: EngineSettings) => void
  readonly isHardwareAccelerated: () => boolean
  /** Complete once the application is ready. */
  readonly versions: () => HostVersions
  /** False when another process uses this user-data folder; that one then gets `second-launch`. */
  readonly claimSingleInstance: () => Promise<boolean>
  /** Starts the engine (call it early: it starts while other work goes on). Rejects when there is none. */
  readonly whenReady: () => Promise<void>
  readonly isReady: () => boolean
  /** Work that `quit` and `exit` wait for before the process ends, after the windows have gone. */
  readonly onShutdown: (work: () => unknown) => Release
  /** Asks every window to close and ends the process once the last one has. */
  readonly quit: () => void
  /** Ends the process without asking any window. */
  readonly exit: (status: number) => void
  /** Starts the application again when this process ends through `quit` or `exit`. */
  readonly relaunch: () => void
  readonly on: Subscribe<ApplicationEvents>
}

// Pages and their messages

/** One document in one frame: a navigation or reload makes a new object and detaches the old one. */
export interface HostFrame {
  readonly url: () => string
  readonly isDetached: () => boolean
}

/** Addresses are in their private form (`tessary-square://model/`). A redirect is judged like a navigation. */
export interface Navigation {
  readonly url: string
  readonly isMainFrame: boolean
}

export interface PageEvents {
  /** A navigation has begun (refused ones never do). */
  navigation: [navigation: Navigation & { readonly isSameDocument: boolean }]
  loaded: []
  /** The page's process has ended. The window stays; `reload` brings the page back. */
  crashed: []
  destroyed: []
  /** The page wanted a new window for this address. It never gets one. */
  'open-requested': [url: string]
}

export type KeyModifier = 'alt' | 'control' | 'meta' | 'shift'
export type MouseButton = 'left' | 'middle' | 'right'

export type InjectedInput = { readonly modifiers?: readonly KeyModifier[] } & (
  | {
      readonly type: 'mouse-down' | 'mouse-up' | 'mouse-move'
      readonly x: number
      readonly y: number
      /** While moving: the button that is held. */
      readonly button?: MouseButton
      readonly clickCount?: number
    }
  | { readonly type: 'wheel'; readonly x: number; readonly y: number; readonly deltaX: number; readonly deltaY: number }
  | { readonly type: 'key-down' | 'key-up'; readonly key: string; readonly code?: string }
  | { readonly type: 'text'; readonly text: string }
)

/** Memory that the system does not tell is null. */
export interface PageProcess {
  readonly id: number
  /** What the process shares with no other. */
  readonly privateBytes: number | null
  readonly residentBytes: number | null
  /** In use of what the process has set aside for scripts, elements and buffers, and the scripts' part of it. */
  readonly heapBytes: number | null
  readonly scriptHeapBytes: number | null
}

/** What a window shows, and the sender of its messages. It outlives navigations. */
export interface HostPage {
  /** At least 1 and never used twice. */
  readonly id: number
  /** Null before the first document and after a crash. */
  readonly mainFrame: () => HostFrame | null
  readonly isDestroyed: () => boolean
  /** Pushes an event to the current document; false when there is none. */
  readonly send: (name: string, payload?: unknown) => boolean
  /** Without a policy the main frame may only load the page that it was opened with, and child frames nothing. */
  readonly setNavigationPolicy: (allows: (navigation: Navigation) => boolean) => void
  /**
   * What the page and its frames may load from the network, files of other machines included. Without a policy it is
   * only what lies where the page itself came from. A redirect is judged like a request of its own.
   */
  readonly setResourcePolicy: (allows: (url: string) => boolean) => void
  readonly reload: () => void
  /** A PNG picture of the page. */
  readonly capture: (area?: Rectangle) => Promise<Uint8Array>
  readonly injectInput: (input: InjectedInput) => Promise<void>
  /** Of what the page can draw on, in its own pixels: a window's bounds may hold a frame too. */
  readonly contentSize: () => Promise<Size>
  /** The process that runs the page, and its memory now. Null when it cannot be found. */
  readonly process: () => Promise<PageProcess | null>
  /** Ends the page's process, even in an endless loop; `crashed` follows. */
  readonly terminate: () => void
  readonly openDeveloperTools: () => void
  readonly on: Subscribe<PageEvents>
}

export interface MessageEvent {
  readonly sender: HostPage
  readonly frame: HostFrame
}

export type MessageHandler = (event: MessageEvent, ...args: unknown[]) => unknown

/** The raw registry: it checks nobody. Values travel as `src/shared/bridge/transport.ts` says. */
export interface HostMessages {
  /** Answers requests; one handler for a name (a second one throws). A request without a handler fails. */
  readonly handle: (name: string, handler: MessageHandler) => Release
  /** Answers synchronous calls; one handler for a name. The page waits for a promise too. No handler answers false. */
  readonly handleSync: (name: string, handler: MessageHandler) => Release
  /** Hears one-way messages; any number of listeners. */
  readonly listen: (name: string, listener: MessageHandler, options?: { readonly first?: boolean }) => Release
}

// Windows

export interface Size {
  readonly width: number
  readonly height: number
}

export interface Rectangle extends Size {
  readonly x: number
  readonly y: number
}

export interface PageOptions {
  /** A `file:` address, with its query; in development also a loopback web address. */
  readonly url: string
  /** Source text that runs before the page: see `src/shared/bridge/transport.ts`. */
  readonly bridgeScript?: string
  readonly launchArguments?: readonly string[]
  readonly backgroundColor?: string
}

export interface WindowOptions extends PageOptions {
  readonly title: string
  /** Centred unless `position` is given. */
  readonly size: Size
  readonly position?: { readonly x: number; readonly y: number }
  readonly minimumSize?: Size
  readonly iconPath?: string
  /** Where the system allows it; the page learns the outcome from `WINDOW_FRAME_ATTRIBUTE`. */
  readonly frameless?: boolean
}

export interface HiddenPageOptions extends PageOptions {
  readonly title?: string
  readonly size?: Size
  /** Pages that are open under one name share their storage, which is only ever in memory. Default: its own. */
  readonly partition?: string
  /** After this time the page is terminated (`crashed`) and destroyed. */
  readonly timeLimitMs?: number
}

export interface WindowEvents {
  'first-frame': []
  shown: []
  hidden: []
  minimized: []
  restored: []
  maximized: []
  unmaximized: []
  resized: []
  closed: []
}

/** Usable at once: operations wait until the window exists, and do nothing once it is destroyed. */
export interface HostWindow {
  readonly page: HostPage
  /** Settles when the first document has loaded or cannot be. Nobody has to wait for it. */
  readonly loaded: Promise<void>
  readonly isDestroyed: () => boolean
  /** False from opening until `show`, and after `hide`. The system may paint a new window before it is shown. */
  readonly isVisible: () => boolean
  readonly isMinimized: () => boolean
  readonly isMaximized: () => boolean
  readonly isFullScreen: () => boolean
  /** Where the system cannot take a window off the screen, `hide` minimises it. */
  readonly hide: () => void
  readonly show: () => void
  readonly focus: () => void
  readonly minimize: () => void
  /** Back from minimised. */
  readonly restore: () => void
  readonly maximize: () => void
  readonly unmaximize: () => void
  readonly setFullScreen: (fullScreen: boolean) => void
  readonly setAlwaysOnTop: (onTop: boolean) => void
  readonly setResizable: (resizable: boolean) => void
  readonly bounds: () => Promise<Rectangle>
  readonly setBounds: (bounds: Partial<Rectangle>) => void
  /** With a guard, no attempt to close (the user's, `close`, `quit`) closes: the guard is called and may `destroy`. */
  readonly setCloseGuard: (guard: (() => void) | null) => void
  readonly close: () => void
  readonly destroy: () => void
  readonly on: Subscribe<WindowEvents>
}

export interface HostWindows {
  readonly open: (options: WindowOptions) => HostWindow
  /** A window that is never on the screen: no network, WebGL 2, frames and timers at full speed. */
  readonly openHidden: (options: HiddenPageOptions) => HostWindow
  /** Every live window, the hidden ones included. */
  readonly all: () => readonly HostWindow[]
  readonly ofPage: (page: HostPage) => HostWindow | null
}

export interface Display {
  readonly id: string
  readonly isPrimary: boolean
  readonly bounds: Rectangle
  readonly workArea: Rectangle
  readonly scaleFactor: number
}

export interface HostDisplays {
  /** Empty when they cannot be known. */
  readonly all: () => Promise<readonly Display[]>
  /** The display that holds most of these bounds; the primary one when none does or none are given. */
  readonly matching: (bounds?: Rectangle) => Promise<Display | null>
}

// Private schemes and permissions: both hold for every window and partition, present and future.

export interface SchemeRequest {
  /** In its private form: `tessary-bundle://app/assets/main.js`. */
  readonly url: string
  readonly method: string
}

export interface SchemeResponse {
  readonly status: number
  readonly headers: Readonly<Record<string, string>>
  readonly body?: Uint8Array | string
}

export type SchemeHandler = (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>

export interface HostSchemes {
  readonly handle: (scheme: PrivateScheme, handler: SchemeHandler) => Release
}

/** All other permissions, and every device, are always refused. */
export const GRANTABLE_PERMISSIONS = ['clipboard-read', 'clipboard-sanitized-write', 'fullscreen'] as const
export type Permission = (typeof GRANTABLE_PERMISSIONS)[number]

export interface PermissionRequest {
  readonly page: HostPage
  readonly permission: Permission
  readonly isMainFrame: boolean
  readonly requestingUrl: string
}

export interface HostPermissions {
  /** Asked for each permission whenever a main frame gets a new document. Without a policy everything is refused. */
  readonly setPolicy: (allows: (request: PermissionRequest) => boolean) => void
}

// From the system. What the machine lacks rejects with `HOST_UNAVAILABLE`.

export interface FileFilter {
  readonly name: string
  /** Without the dot; "*" admits every file. */
  readonly extensions: readonly string[]
}

export interface PathDialogOptions {
  readonly parent?: HostWindow | null
  readonly title?: string
  readonly buttonLabel?: string
  /** The folder to start in, or a file (a bare name will do) to propose. */
  readonly defaultPath?: string
}

export interface FileDialogOptions extends PathDialogOptions {
  readonly filters?: readonly FileFilter[]
}

export interface OpenFilesOptions extends FileDialogOptions {
  readonly multiple?: boolean
}

export interface MessageBoxOptions {
  readonly parent?: HostWindow | null
  readonly kind?: 'info' | 'question' | 'warning' | 'error'
  readonly title?: string
  readonly message: string
  readonly detail?: string
  readonly buttons: readonly string[]
  /** Indexes into `buttons`; both 0 unless given. */
  readonly defaultButton?: number
  readonly cancelButton?: number
}

export interface HostDialogs {
  /** Empty when cancelled. */
  readonly openFiles: (options: OpenFilesOptions) => Promise<readonly string[]>
  /** Null when cancelled. */
  readonly openFolder: (options: PathDialogOptions) => Promise<string | null>
  /** Null when cancelled. Replacing an existing file has been confirmed by the user. */
  readonly saveFile: (options: FileDialogOptions) => Promise<string | null>
  /** The index of the chosen button. */
  readonly showMessage: (options: MessageBoxOptions) => Promise<number>
}

export interface VolumeSpace {
  readonly freeBytes: number
  readonly totalBytes: number
}

export interface HostSystem {
  /** Moves a file or folder to the recycle bin; rejects when it is still there afterwards. */
  readonly recycle: (path: string) => Promise<void>
  readonly openPath: (path: string) => Promise<void>
  readonly showInFolder: (path: string) => Promise<void>
  /** Web addresses only. */
  readonly openAddress: (url: string) => Promise<void>
  readonly volumeSpace: (path: string) => Promise<VolumeSpace>
}

/** Small texts, encrypted with a key that the system keeps for this user. */
export interface HostSecrets {
  readonly isAvailable: () => boolean
  readonly encrypt: (text: string) => Uint8Array
  /** Throws for bytes that were changed or encrypted with another key. */
  readonly decrypt: (bytes: Uint8Array) => string
}

/** Bytes by media type: "text/plain", "text/html", "image/png" or a type of our own. */
export type ClipboardItems = Readonly<Record<string, Uint8Array>>

/** Needs an open window. */
export interface HostClipboard {
  readonly read: () => Promise<ClipboardItems>
  readonly write: (items: ClipboardItems) => Promise<void>
}

export type TrayMenuItem =
  | { readonly separator: true }
  | { readonly label: string; readonly enabled?: boolean; readonly onClick?: () => void }

export interface TrayOptions {
  /** A PNG file. */
  readonly iconPath: string
  readonly tooltip: string
  readonly menu: readonly TrayMenuItem[]
  readonly onClick?: () => void
}

export interface HostTray {
  /** Whether the system really shows the icon; false until it does. Never hide a window to a tray that nobody sees. */
  readonly isShown: () => boolean
  readonly setTooltip: (tooltip: string) => void
  readonly setMenu: (menu: readonly TrayMenuItem[]) => void
  readonly dispose: () => void
}

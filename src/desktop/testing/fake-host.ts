/*
 * Builds a desktop host for tests around one mutable `machine` object. The fake dialogs, system,
 * secrets, tray and application read its settings at the moment of a call and write down there
 * what was asked of them, so a test can change a setting between two calls. Messages, window
 * bookkeeping, displays, images and encryption run through the application's own modules, with
 * fake windows beneath them. `createFakeHost` joins these parts and adds what a test needs to act
 * as the system or the user.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, rename } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { codedError } from '#shared/kit/errors.ts'
import { createDisplays } from '../displays.ts'
import { createEmitter, type Emitter } from '../emitter.ts'
import {
  HOST_UNAVAILABLE,
  type ApplicationEvents,
  type ClipboardItems,
  type DesktopHost,
  type Display,
  type EngineSettings,
  type HostApplication,
  type HostDialogs,
  type HostFolder,
  type HostSecrets,
  type HostSystem,
  type HostTray,
  type PermissionRequest,
  type SchemeHandler,
  type SchemeResponse,
  type TrayMenuItem,
  type TrayOptions,
  type VolumeSpace,
} from '../host.ts'
import { images } from '../images.ts'
import { createMessageRegistry } from '../message-registry.ts'
import { createSecrets } from '../secrets.ts'
import { createWindowRegistry } from '../window-registry.ts'
import { createFakeWindow, type FakeWindow } from './fake-window.ts'

/** An answer for the next dialog, whatever its kind; an error makes that dialog fail. */
export type FakeDialogAnswer = readonly string[] | string | number | null | Error

export interface FakeTray extends HostTray {
  /**
   * One object, changed in place: a reference taken earlier shows later changes as well.
   */
  readonly state: { tooltip: string; menu: readonly TrayMenuItem[]; disposed: boolean }
  /** Clicks the menu item with this label, or the icon itself. */
  readonly click: (label?: string) => void
}

/** The machine as a test sets it up and finds it afterwards. */
export interface FakeMachine {
  /** Taken in order; a dialog without an answer is cancelled. */
  readonly dialogAnswers: FakeDialogAnswer[]
  /**
   * Written down before the answer is looked up, so cancelled and failed dialogs are here too.
   */
  readonly dialogs: { readonly kind: keyof HostDialogs; readonly options: object }[]
  /**
   * For `folder`, the target is the item to be shown, as it was passed, not the folder around it.
   */
  readonly opened: { readonly kind: 'path' | 'folder' | 'address'; readonly target: string }[]
  /** What was recycled has really been moved, into `recycle-bin` below the root. */
  readonly recycled: string[]
  readonly trays: FakeTray[]
  /** Every window ever opened, hidden and closed ones included. */
  readonly windows: FakeWindow[]
  recycleBinAvailable: boolean
  secretsAvailable: boolean
  trayAvailable: boolean
  firstInstance: boolean
  space: VolumeSpace
  /**
   * Fake windows take their work area from the first entry.
   */
  displays: Display[]
  engineSettings: EngineSettings
  /**
   * Null until `exit` is called, which ends no process.
   */
  exitStatus: number | null
  relaunchRequested: boolean
}

export interface FakeHost extends DesktopHost {
  readonly machine: FakeMachine
  readonly emit: Emitter<ApplicationEvents>['emit']
  /** Opens a shown window whose page can send messages at once. */
  readonly openWindow: (url?: string) => FakeWindow
  /**
   * Undefined when no handler is registered for the scheme of the address.
   */
  readonly fetchPrivate: (url: string, method?: string) => Promise<SchemeResponse | undefined>
  readonly allowsPermission: (request: PermissionRequest) => boolean
}

export interface FakeHostOptions {
  /** Every folder of the host lies below it. Nothing is created there until something is recycled. */
  readonly root?: string
}

/**
 * Makes new lists at each call, so hosts share no records. The disk is half free, 512 GiB of 1
 * TiB, and the work area is 40 pixels lower than the screen.
 */
function createMachine(): FakeMachine {
  const bounds = { x: 0, y: 0, width: 1920, height: 1080 }
  return {
    dialogAnswers: [],
    dialogs: [],
    opened: [],
    recycled: [],
    trays: [],
    windows: [],
    recycleBinAvailable: true,
    secretsAvailable: true,
    trayAvailable: true,
    firstInstance: true,
    space: { freeBytes: 2 ** 39, totalBytes: 2 ** 40 },
    displays: [{ id: '1', isPrimary: true, bounds, workArea: { ...bounds, height: 1040 }, scaleFactor: 1 }],
    engineSettings: {},
    exitStatus: null,
    relaunchRequested: false,
  }
}

function createFakeDialogs(machine: FakeMachine): HostDialogs {
  function ask(kind: keyof HostDialogs, options: object): Promise<Exclude<FakeDialogAnswer, Error>> {
    machine.dialogs.push({ kind, options })
    // An empty queue and a queued null come to the same: the dialog is cancelled. An error rejects
    // this one dialog and leaves the later answers in place.
    const answer = machine.dialogAnswers.shift() ?? null
    return answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer)
  }
  // `'a'` becomes `['a']`, a list stays as it is, and null or a number gives an empty list.
  const paths = (answer: unknown) => [answer].flat().filter((path) => typeof path === 'string')
  return {
    openFiles: async (options) => paths(await ask('openFiles', options)),
    openFolder: async (options) => paths(await ask('openFolder', options))[0] ?? null,
    saveFile: async (options) => paths(await ask('saveFile', options))[0] ?? null,
    // `??` lets an answer of 0 stand; only null falls back to the cancel button, or to 0 without
    // one.
    showMessage: async (options) => Number((await ask('showMessage', options)) ?? options.cancelButton ?? 0),
  }
}

function createFakeSystem(machine: FakeMachine, bin: string): HostSystem {
  const opener = (kind: 'path' | 'folder' | 'address') => (target: string) =>
    Promise.resolve(void machine.opened.push({ kind, target }))
  return {
    // The flag is checked before anything is touched, and the path is recorded only once it has
    // moved, so a failed call leaves `recycled` as it was. The random prefix lets two files of the
    // same name lie in the bin. The rename needs the path and the root on one file system.
    async recycle(path) {
      if (!machine.recycleBinAvailable) throw codedError(HOST_UNAVAILABLE, 'recycle bin')
      await mkdir(bin, { recursive: true })
      await rename(path, join(bin, `${randomUUID()}-${basename(path)}`))
      machine.recycled.push(path)
    },
    openPath: opener('path'),
    showInFolder: opener('folder'),
    openAddress: opener('address'),
    volumeSpace: () => Promise.resolve(machine.space),
  }
}

function createFakeSecrets(machine: FakeMachine): HostSecrets {
  // `createSecrets` remembers a key once it has read it. A lasting instance would go on encrypting
  // after a test sets `secretsAvailable` to false, so each call makes a new one.
  const secrets = () => createSecrets(() => (machine.secretsAvailable ? new Uint8Array(32) : null))
  return {
    isAvailable: () => machine.secretsAvailable,
    encrypt: (text) => secrets().encrypt(text),
    decrypt: (bytes) => secrets().decrypt(bytes),
  }
}

function createFakeTray(machine: FakeMachine, options: TrayOptions): FakeTray {
  const state = { tooltip: options.tooltip, menu: options.menu, disposed: false }
  const tray: FakeTray = {
    state,
    isShown: () => machine.trayAvailable && !state.disposed,
    setTooltip: (tooltip) => void (state.tooltip = tooltip),
    setMenu: (menu) => void (state.menu = menu),
    dispose: () => void (state.disposed = true),
    // A label that is not in the current menu throws, so a misspelt one fails the test. A disabled
    // item ignores the click, as it would for a user.
    click(label) {
      if (label === undefined) return options.onClick?.()
      const item = state.menu.filter((entry) => 'label' in entry).find((entry) => entry.label === label)
      if (!item) throw new Error(`The tray menu has no item "${label}".`)
      if (item.enabled !== false) item.onClick?.()
    },
  }
  // Trays stay listed after `dispose`, so a test can still look at their last state.
  machine.trays.push(tray)
  return tray
}

function createFakeApplication(
  machine: FakeMachine,
  root: string,
  lifecycle: Pick<HostApplication, 'on' | 'quit'>,
): HostApplication {
  const folders: Partial<Record<HostFolder, string>> = {}
  const shutdown = createEmitter<{ work: [] }>()
  let name = 'Test application'
  return {
    ...lifecycle,
    name: () => name,
    setName: (value) => void (name = value),
    // A folder that was never set lies below the root under its own name, such as `home`.
    folder: (which) => folders[which] ?? join(root, which),
    setFolder: (which, path) => void (folders[which] = path),
    // Settings add up over several calls; for the same setting, the later call wins.
    configure: (settings) => void (machine.engineSettings = { ...machine.engineSettings, ...settings }),
    isHardwareAccelerated: () => machine.engineSettings.hardwareAcceleration ?? true,
    versions: () => ({ runtime: '1.0.0', webEngine: '2.0.0', scriptEngine: '3.0.0' }),
    claimSingleInstance: () => Promise.resolve(machine.firstInstance),
    whenReady: () => Promise.resolve(),
    isReady: () => true,
    onShutdown: (work) => shutdown.on('work', work),
    // The status is set first, so shutdown work can already see it. Promises from that work are
    // not awaited here.
    exit(status) {
      machine.exitStatus = status
      shutdown.emit('work')
    },
    relaunch: () => void (machine.relaunchRequested = true),
  }
}

/** The whole desktop in memory, for unit tests: drive it through `machine`, `openWindow` and the fake pages. */
export function createFakeHost({ root = join(tmpdir(), 'tessary-fake-host') }: FakeHostOptions = {}): FakeHost {
  const machine = createMachine()
  const events = createEmitter<ApplicationEvents>()
  const registry = createMessageRegistry()
  const schemeHandlers = new Map<string, SchemeHandler>()
  // Refuses every request until the application sets a policy.
  let permissionPolicy = (_request: PermissionRequest) => false
  let clipboard: ClipboardItems = {}

  function open(options: FakeWindow['options'], pageId: number): FakeWindow {
    // Passed as a function, so a window sees displays that the test changes after opening it.
    const window = createFakeWindow({ options, pageId, registry, workArea: () => machine.displays[0]?.workArea })
    machine.windows.push(window)
    return window
  }
  // The window registry needs `exit` before the application exists, and the application needs the
  // registry's `quit`. This function looks `application` up only when called, which breaks the
  // circle; it must not be called before the application is made.
  const exit = (status: number): void => application.exit(status)
  const { windows, quit } = createWindowRegistry({ open, openHidden: open, events, exit })
  const application = createFakeApplication(machine, root, { on: events.on, quit })

  return {
    application,
    windows,
    messages: registry.messages,
    schemes: {
      handle(scheme, handler) {
        // The colon matches `URL.protocol`, by which `fetchPrivate` looks handlers up. A second
        // handler for a scheme replaces the first.
        schemeHandlers.set(`${scheme}:`, handler)
        return () => void schemeHandlers.delete(`${scheme}:`)
      },
    },
    permissions: { setPolicy: (policy) => void (permissionPolicy = policy) },
    dialogs: createFakeDialogs(machine),
    system: createFakeSystem(machine, join(root, 'recycle-bin')),
    secrets: createFakeSecrets(machine),
    clipboard: { read: () => Promise.resolve(clipboard), write: (items) => Promise.resolve(void (clipboard = items)) },
    displays: createDisplays(() => Promise.resolve(machine.displays)),
    images,
    createTray: (options) => createFakeTray(machine, options),
    machine,
    emit: events.emit,
    openWindow(url = 'file:///application/dist/index.html') {
      // Goes through the window registry as the application's own windows do, so the registry's
      // rules apply to it too.
      const window = windows.open({ url, title: 'Test window', size: { width: 1500, height: 920 } }) as FakeWindow
      window.show()
      return window
    },
    fetchPrivate: async (url, method = 'GET') => schemeHandlers.get(new URL(url).protocol)?.({ url, method }),
    allowsPermission: (request) => permissionPolicy(request),
  }
}

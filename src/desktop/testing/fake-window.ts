/*
 * Simulates a desktop window and its page in memory for tests. A call made through a sender
 * reaches the message registry as an event carrying the page and the calling frame, while pushes
 * from the main process are recorded in `sent` and then handed to subscribers. Window methods
 * change one shared state object, and several of them also emit events. Destroying the window
 * destroys its page first, and the page's destroyed flag is what both then go by.
 */
import { createEmitter } from '../emitter.ts'
import type {
  HiddenPageOptions,
  HostFrame,
  HostPage,
  HostWindow,
  InjectedInput,
  MessageEvent,
  Navigation,
  PageEvents,
  Rectangle,
  Size,
  WindowEvents,
  WindowOptions,
} from '../host.ts'
import { withListsRead } from '../json-list.ts'
import type { MessageRegistry } from '../message-registry.ts'

/** What a frame can say to the main process. */
export interface FakeSender {
  readonly event: () => MessageEvent
  readonly request: (name: string, ...args: unknown[]) => Promise<unknown>
  readonly callSync: (name: string, ...args: unknown[]) => unknown
  readonly post: (name: string, ...args: unknown[]) => void
}

export interface FakePage extends HostPage, FakeSender {
  /** Every event that the main process has pushed. */
  readonly sent: { readonly name: string; readonly payload: unknown }[]
  readonly injected: InjectedInput[]
  /** What the resource policy says. */
  mayLoad: (url: string) => boolean
  /** Plays the page: hears a pushed event, a moment after it was sent. */
  readonly subscribe: (name: string, listener: (payload: unknown) => void) => () => void
  readonly childFrame: (url: string) => FakeSender
  /** Tries a navigation (of the main frame, to a new document, unless said); false when the policy refuses it. */
  readonly navigate: (url: string, options?: { isMainFrame?: boolean; isSameDocument?: boolean }) => boolean
  readonly requestOpen: (url: string) => void
  readonly crash: () => void
}

export interface FakeWindow extends HostWindow {
  readonly page: FakePage
  readonly options: Partial<WindowOptions> & HiddenPageOptions
  readonly state: FakeWindowState
  readonly paintFirstFrame: () => void
}

export interface FakeWindowState {
  visible: boolean
  minimized: boolean
  maximized: boolean
  fullScreen: boolean
  focused: boolean
  alwaysOnTop: boolean
  resizable: boolean
  bounds: Rectangle
}

function createFakePage(
  id: number,
  url: string,
  registry: MessageRegistry,
  contentSize: () => Size,
): { page: FakePage; destroy: () => void } {
  const events = createEmitter<PageEvents>()
  const pushed = createEmitter<Record<string, [unknown]>>()
  // Until a policy is set, only the main frame may load a new document, and only from exactly the
  // first URL, so reloading the first page passes.
  let allows = (navigation: Navigation) => navigation.isMainFrame && navigation.url === url
  let destroyed = false
  let crashed = false
  let current = newDocument(url)

  function newDocument(address: string): { address: string; frame: HostFrame } {
    // The frame compares its own document with `current`, so a frame kept from before a navigation
    // counts as detached once another document has replaced it, even one at the same address.
    const document = {
      address,
      frame: { url: () => document.address, isDetached: () => destroyed || crashed || current !== document },
    }
    return document
  }

  function senderOf(frame: () => HostFrame): FakeSender {
    // Built anew for each call: `page` is not yet assigned while senderOf runs inside its
    // initializer, and the main frame changes with each new document.
    const event = () => ({ sender: page, frame: frame() })
    return {
      event,
      // Being async, this turns a throw from the registry into a rejection, whereas callSync lets
      // it reach the caller directly.
      request: async (name, ...args) => withListsRead(await registry.request(event(), name, args)),
      callSync: (name, ...args) => registry.callSync(event(), name, args),
      post: (name, ...args) => registry.send(event(), name, args),
    }
  }

  function crash(): void {
    crashed = true
    events.emit('crashed')
  }

  const page: FakePage = {
    contentSize: () => Promise.resolve(contentSize()),
    process: () =>
      Promise.resolve({
        id: 4711,
        privateBytes: 100_000_000,
        residentBytes: 200_000_000,
        heapBytes: 50_000_000,
        scriptHeapBytes: 40_000_000,
      }),
    ...senderOf(() => current.frame),
    id,
    sent: [],
    injected: [],
    mayLoad: () => false,
    mainFrame: () => (destroyed || crashed ? null : current.frame),
    isDestroyed: () => destroyed,
    send(name, payload) {
      // A destroyed or crashed page has no main frame, so the message is neither recorded nor
      // delivered.
      if (!page.mainFrame()) return false
      page.sent.push({ name, payload })
      // A test can read `sent` right after the call, but subscribers hear the event only once the
      // running synchronous code has ended.
      queueMicrotask(() => pushed.emit(name, payload))
      return true
    },
    setNavigationPolicy: (policy) => void (allows = policy),
    setResourcePolicy: (policy) => void (page.mayLoad = policy),
    // Passes through the policy like other navigations and, if allowed, makes a new document,
    // which detaches the old frame and ends a crash.
    reload: () => void page.navigate(current.address),
    capture: () => Promise.resolve(new Uint8Array()),
    injectInput: (input) => Promise.resolve(void page.injected.push(input)),
    terminate: crash,
    openDeveloperTools() {},
    on: events.on,
    subscribe: pushed.on,
    childFrame(address) {
      // The address is fixed, and only destroying the page detaches this frame.
      const frame = { url: () => address, isDetached: () => destroyed }
      return senderOf(() => frame)
    },
    navigate(address, { isMainFrame = true, isSameDocument = false } = {}) {
      // The policy is asked about new documents only; a move within the same document is always
      // let through.
      if (!isSameDocument && !allows({ url: address, isMainFrame })) return false
      // Announced before the swap, so `mainFrame` still gives the old document at this point.
      events.emit('navigation', { url: address, isMainFrame, isSameDocument })
      // The address changes in place, which keeps the present frame attached. A navigation outside
      // the main frame touches neither the address nor the document.
      if (isMainFrame && isSameDocument) current.address = address
      else if (isMainFrame) {
        current = newDocument(address)
        // Cleared before `loaded` goes out, so that a listener can already send to the new
        // document.
        crashed = false
        events.emit('loaded')
      }
      return true
    },
    requestOpen: (address) => events.emit('open-requested', address),
    crash,
  }

  function destroy(): void {
    destroyed = true
    events.emit('destroyed')
  }
  return { page, destroy }
}

export interface FakeWindowNeeds {
  readonly options: FakeWindow['options']
  readonly pageId: number
  readonly registry: MessageRegistry
  readonly workArea: () => Rectangle | undefined
}

export function createFakeWindow({ options, pageId, registry, workArea }: FakeWindowNeeds): FakeWindow {
  const events = createEmitter<WindowEvents>()
  // The size is read when asked for, not here, because `state` is declared only below; it
  // therefore follows later calls to setBounds.
  const { page, destroy: destroyPage } = createFakePage(pageId, options.url, registry, () => ({
    width: state.bounds.width,
    height: state.bounds.height,
  }))
  // The options overlay the default bounds field by field: a size of 800 by 600 without a position
  // gives x 0, y 0, width 800, height 600.
  const state: FakeWindowState = {
    visible: false,
    minimized: false,
    maximized: false,
    fullScreen: false,
    focused: false,
    alwaysOnTop: false,
    resizable: true,
    bounds: { x: 0, y: 0, width: 1280, height: 900, ...options.position, ...options.size },
  }
  let closeGuard: (() => void) | null = null

  function change(flag: 'visible' | 'minimized' | 'maximized', value: boolean, ...told: (keyof WindowEvents)[]): void {
    // Repeating a call, such as show on a visible window, emits nothing. The flag is set before
    // the events go out, so listeners read the new state.
    if (page.isDestroyed() || state[flag] === value) return
    state[flag] = value
    for (const name of told) events.emit(name)
  }

  function destroy(): void {
    // Keeps `closed` to a single emission however often the window is destroyed. The page goes
    // first, so `closed` listeners already find the window destroyed.
    if (page.isDestroyed()) return
    state.visible = false
    destroyPage()
    events.emit('closed')
  }

  return {
    page,
    options,
    state,
    loaded: Promise.resolve(),
    paintFirstFrame: () => events.emit('first-frame'),
    isDestroyed: page.isDestroyed,
    isVisible: () => state.visible,
    isMinimized: () => state.minimized,
    isMaximized: () => state.maximized,
    isFullScreen: () => state.fullScreen,
    show: () => change('visible', true, 'shown'),
    hide: () => change('visible', false, 'hidden'),
    focus: () => void (state.focused = true),
    minimize: () => change('minimized', true, 'minimized'),
    restore: () => change('minimized', false, 'restored'),
    maximize: () => change('maximized', true, 'maximized', 'resized'),
    unmaximize: () => change('maximized', false, 'unmaximized', 'resized'),
    setFullScreen: (fullScreen) => void (state.fullScreen = fullScreen),
    setAlwaysOnTop: (onTop) => void (state.alwaysOnTop = onTop),
    setResizable: (resizable) => void (state.resizable = resizable),
    // While maximized, the window reports the work area if there is one. The stored bounds stay
    // untouched, so unmaximize brings them back.
    bounds: () => Promise.resolve((state.maximized && workArea()) || state.bounds),
    setBounds(bounds) {
      // Fields left out keep their value: a width of 800 alone turns 1280 by 900 into 800 by 900.
      state.bounds = { ...state.bounds, ...bounds }
      events.emit('resized')
    },
    setCloseGuard: (guard) => void (closeGuard = guard),
    // A guard takes over the closing entirely: the window stays until something calls destroy.
    // Without a guard, closing destroys at once.
    close: () => (closeGuard && !page.isDestroyed() ? closeGuard() : destroy()),
    destroy,
    on: events.on,
  }
}

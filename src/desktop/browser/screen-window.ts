/*
 * Opens a browser window and hands back its `HostWindow` at once, while the engine, the target and
 * the native window are still being obtained. `open` creates and attaches the target, then `dress`
 * claims the native window, removes the frame if asked and sets the first bounds. Only then does
 * `placed` resolve, which the placement's commands wait for, so calls made early take effect
 * afterwards. Changes of state come back through `onStateChange`. Destroying the page stops the
 * polling, rejects `placed` and emits 'closed'.
 */
import { pathToFileURL } from 'node:url'
import { defer } from '#shared/kit/waiting.ts'
import { centredIn, createDisplays } from '../displays.ts'
import { createEmitter, reportFailure } from '../emitter.ts'
import type { HostWindow, Rectangle, Size, WindowEvents, WindowOptions } from '../host.ts'
import type { NativeWindow, WindowManager } from '../linux/window-manager.ts'
import type { MessageRegistry } from '../message-registry.ts'
import type { ResizeEdge } from '../page-side/contract.ts'
import type { EngineSlot } from './engine.ts'
import { createBrowserPage, type BrowserPage, type PageTarget } from './page.ts'
import { createPlacement, draggedBounds, readDisplays, type Placement } from './window-placement.ts'

export interface ScreenWindowNeeds {
  readonly engines: EngineSlot
  readonly registry: MessageRegistry
  readonly windowManager: WindowManager
}

export interface ScreenWindow {
  readonly window: HostWindow
  readonly browserPage: BrowserPage
}

const SMALLEST_SIZE = { width: 200, height: 100 }
const MINIMIZED_POLL_MS = 500

/** Moves and resizes a frameless window as the page's side reports the pointer, dropping steps it cannot keep up with. */
function followDrags({ onHostCall }: BrowserPage, placement: Placement, minimumSize: Size): void {
  // `grab` holds the bounds at the start of the drag, with a null edge for the title bar. `latest`
  // holds only the newest distance, and `following` keeps a second loop from starting.
  let grab: { start: Promise<Rectangle>; edge: ResizeEdge | null } | null = null
  let latest: { x: number; y: number } | null = null
  let following = false

  async function follow(): Promise<void> {
    following = true
    while (grab && latest) {
      // Both are taken before the first await, so a new grab cannot mix with an old distance.
      // Distances count from the start of the drag, so skipping some loses nothing: if 10, 20 and
      // 30 arrive during one move, the next goes straight to 30.
      const [{ start, edge }, delta] = [grab, latest]
      latest = null
      await placement.setBounds(draggedBounds(await start, edge, delta, minimumSize))
    }
    following = false
  }

  onHostCall('grab-window', (edge) => {
    const { maximized, fullScreen } = placement.state()
    // A maximised or full-screen window is not dragged. The start is read now, before any move;
    // its rejection is caught separately because no drag step may ever await it.
    grab = maximized || fullScreen ? null : { start: placement.bounds(), edge }
    grab?.start.catch(() => {})
  })
  onHostCall('drag-window', (x, y) => {
    latest = { x, y }
    if (!following) follow().catch(() => {})
  })
  onHostCall('toggle-maximized', () => placement.change({ maximized: !placement.state().maximized }))
}

export function openScreenWindow(needs: ScreenWindowNeeds, options: WindowOptions, id: number): ScreenWindow {
  const { minimumSize = SMALLEST_SIZE } = options
  const events = createEmitter<WindowEvents>()
  const iconUrl = options.iconPath && pathToFileURL(options.iconPath).href
  const browserPage = createBrowserPage({ id, options: { ...options, iconUrl }, registry: needs.registry, mayClose })
  const { page } = browserPage
  // `native` settles before `placed` and may hold null when no native window was claimed;
  // `withNative` then skips its work.
  const placed = defer<PageTarget>()
  const native = defer<NativeWindow | null>()
  const placement = createPlacement({ target: placed.promise, minimumSize, emit: events.emit, onStateChange })
  let closeGuard: (() => void) | null = null
  let visibility: 'new' | 'shown' | 'hidden' = 'new'
  let frameless = false
  let resizable = true
  let minimizedPoll: NodeJS.Timeout | undefined

  const withNative = (work: (window: NativeWindow) => void) =>
    void native.promise.then((window) => window && work(window))
  const withTarget = (work: (target: PageTarget) => void) => void browserPage.target.then(work, () => {})
  // Turns a command into one that does nothing once the page is destroyed, and drops its result.
  const whileAlive =
    <Args extends unknown[]>(work: (...args: Args) => unknown) =>
    (...args: Args): void => {
      if (!page.isDestroyed()) work(...args)
    }

  // With a guard set, the browser's own close is refused and the guard is called in a later turn,
  // after this answer has been returned. It is then up to the guard to destroy the window.
  function mayClose(): boolean {
    if (closeGuard) setImmediate(close)
    return !closeGuard
  }

  function close(): void {
    if (closeGuard && !page.isDestroyed()) closeGuard()
    else browserPage.destroy()
  }

  function publishFrameState(): void {
    const { maximized, fullScreen } = placement.state()
    // The page offers resizing edges only when the system's frame is gone and the window is in a
    // state that can be resized.
    browserPage.setFrameState({ frameless, edgesResize: frameless && resizable && !maximized && !fullScreen })
  }

  // A hidden window is a minimised one taken off the taskbar. Going from 'new' to 'shown' only
  // emits the event, as there is nothing to undo.
  function setVisibility(next: 'shown' | 'hidden'): void {
    if (visibility === next) return
    const wasHidden = visibility === 'hidden'
    // This must precede `placement.change`, which calls `onStateChange` synchronously. If
    // `visibility` were still 'hidden' during a show, that callback would call `setVisibility` a
    // second time.
    visibility = next
    if (wasHidden || next === 'hidden') {
      withNative((window) => window.setInTaskbar(next === 'shown'))
      placement.change({ minimized: next === 'hidden' })
    }
    events.emit(next)
  }

  // A page that believes itself focused keeps its frames while minimised, but then no longer hears of being restored.
  function onStateChange(): void {
    // While minimised, the page is made to believe itself focused and the state is polled every
    // 500 ms to notice a restore. If a hidden window turns out to be restored, it counts as shown
    // again.
    const { minimized } = placement.state()
    withTarget(({ session }) => session.tell('Emulation.setFocusEmulationEnabled', { enabled: minimized }))
    clearInterval(minimizedPoll)
    if (minimized) minimizedPoll = setInterval(placement.refresh, MINIMIZED_POLL_MS).unref()
    else if (visibility === 'hidden') setVisibility('shown')
    publishFrameState()
  }

  async function initialBounds({ session }: PageTarget): Promise<Rectangle> {
    // A given position wins over centring. With neither a position nor a display, the window goes
    // to 0, 0 in the requested size.
    const display = await createDisplays(() => readDisplays(session)).matching()
    return display && !options.position
      ? centredIn(display.workArea, options.size)
      : { x: 0, y: 0, ...options.position, ...options.size }
  }

  async function dress(target: PageTarget): Promise<void> {
    // The native window is claimed by the engine's process id, while the bounds are worked out in
    // parallel.
    const [bounds, window] = await Promise.all([
      initialBounds(target),
      needs.windowManager.claimNewWindow(target.engine.pid),
    ])
    native.resolve(window)
    if (options.frameless && window) {
      await window.removeFrame()
      // Set only after the frame has been removed, so that the page does not show its own edges
      // inside the system's.
      frameless = true
      publishFrameState()
    }
    const { browser } = target.engine
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId: target.targetId })
    // The browser reopens a window in the state in which it was last closed.
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
    const { x: left, y: top, width, height } = bounds
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
    // Resolving last makes waiting commands run after the initial bounds. Otherwise these could
    // overwrite a `setBounds` that the caller made right after opening.
    placed.resolve(target)
  }

  async function open(): Promise<void> {
    const engine = await needs.engines.get()
    // The window may be destroyed during either await. Before the target exists it is enough to
    // stop; afterwards the target must be closed here, because the 'destroyed' listener below is
    // not registered yet.
    if (page.isDestroyed()) return
    const targetId = await engine.openWindow(options.url, browserPage.enginePage)
    const closeTarget = () => engine.browser.tell('Target.closeTarget', { targetId })
    if (page.isDestroyed()) return closeTarget()
    page.on('destroyed', closeTarget)
    await dress(await browserPage.attach(engine, targetId))
  }

  page.on('destroyed', () => {
    clearInterval(minimizedPoll)
    // Releases commands still waiting for a window that will not be placed; after `placed` has
    // resolved this has no effect.
    placed.reject(new Error('The window has been destroyed.'))
    events.emit('closed')
  })
  // The browser asks before closing only a page that has had a gesture.
  browserPage.onHostCall('hello', () =>
    withTarget(({ session }) => session.tell('Runtime.evaluate', { expression: '0', userGesture: true })),
  )
  browserPage.onHostCall('window-changed', placement.refresh)
  // Listens for one frame only, and holds the event back until the window has its bounds, so
  // nobody is told of a first frame in the wrong place.
  const stopAtFirstFrame = browserPage.onHostCall('first-frame', () => {
    stopAtFirstFrame()
    placed.promise.then(
      () => events.emit('first-frame'),
      () => {},
    )
  })
  followDrags(browserPage, placement, minimumSize)
  open().catch((error: unknown) => {
    // A failure after destruction is not reported, since opening is expected to break off then.
    if (!page.isDestroyed()) reportFailure(error)
    browserPage.destroy(error)
  })

  const window = Object.freeze<HostWindow>({
    page,
    loaded: browserPage.loaded,
    isDestroyed: page.isDestroyed,
    isVisible: () => visibility === 'shown' && !page.isDestroyed(),
    // Hiding minimises the window underneath, so a hidden window must be excluded here.
    isMinimized: () => placement.state().minimized && visibility !== 'hidden',
    isMaximized: () => placement.state().maximized,
    isFullScreen: () => placement.state().fullScreen,
    hide: whileAlive(() => setVisibility('hidden')),
    show: whileAlive(() => setVisibility('shown')),
    focus: whileAlive(() => visibility !== 'hidden' && placement.focus()),
    minimize: whileAlive(() => placement.change({ minimized: true })),
    restore: whileAlive(() => placement.change({ minimized: false })),
    maximize: whileAlive(() => placement.change({ maximized: true })),
    unmaximize: whileAlive(() => placement.change({ maximized: false })),
    setFullScreen: whileAlive((fullScreen: boolean) => placement.change({ fullScreen })),
    setAlwaysOnTop: whileAlive((onTop: boolean) => withNative((nativeWindow) => nativeWindow.setAbove(onTop))),
    setResizable(value) {
      resizable = value
      publishFrameState()
    },
    bounds: placement.bounds,
    setBounds: whileAlive(placement.setBounds),
    setCloseGuard: (guard) => void (closeGuard = guard),
    close,
    destroy: () => browserPage.destroy(),
    on: events.on,
  })
  return { window, browserPage }
}

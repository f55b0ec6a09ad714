/*
 * Opens pages in a browser without a screen and presents them through the ordinary window
 * interface. The window is returned at once while `open` works in the background: it gets the
 * engine, enters a browser context, creates a blank target, attaches to it and then loads the
 * address. What is acquired on the way is tied to the page's destruction as soon as it exists, so
 * a page destroyed midway still gives it back. Pages with the same partition name share a context,
 * which is disposed of when its last user leaves.
 */
import { createEmitter } from '../emitter.ts'
import type { HiddenPageOptions, HostWindow, Rectangle, WindowEvents } from '../host.ts'
import type { MessageRegistry } from '../message-registry.ts'
import type { Engine, EngineSlot } from './engine.ts'
import { createBrowserPage } from './page.ts'

const DEFAULT_SIZE = { width: 1280, height: 900 }
const TERMINATION_GRACE_MS = 2000

interface Partition {
  readonly contextId: Promise<string>
  users: number
}

export interface HiddenWindowNeeds {
  readonly engines: EngineSlot
  readonly registry: MessageRegistry
}

async function createContext({ browser }: Engine): Promise<string> {
  // An empty permission list refuses what pages may ask for. The two commands after this need no
  // waiting: they are written to the pipe before the caller learns the context id and can create a
  // target in it.
  const { browserContextId } = await browser.send('Target.createBrowserContext', {})
  browser.tell('Browser.grantPermissions', { permissions: [], browserContextId })
  browser.tell('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId })
  return browserContextId
}

export function createHiddenWindowOpener({ engines, registry }: HiddenWindowNeeds) {
  const partitions = new Map<string, Partition>()

  function enterPartition(engine: Engine, name: string): { contextId: Promise<string>; leave: () => void } {
    // The process id is part of the key because a context dies with its browser; after a restart
    // the same name needs a new one.
    const key = `${engine.pid} ${name}`
    // The promise is stored, not its result, so two pages opening at once share one context.
    const partition = partitions.get(key) ?? { contextId: createContext(engine), users: 0 }
    partitions.set(key, partition)
    partition.users += 1
    function leave(): void {
      // With two users, the first to leave brings the count to 1 and nothing happens; the second
      // brings it to 0 and the context goes.
      if ((partition.users -= 1) > 0) return
      partitions.delete(key)
      const dispose = (browserContextId: string) =>
        engine.browser.tell('Target.disposeBrowserContext', { browserContextId })
      partition.contextId.then(dispose, () => {})
    }
    return { contextId: partition.contextId, leave }
  }

  return function openHidden(options: HiddenPageOptions, id: number): HostWindow {
    const events = createEmitter<WindowEvents>()
    const browserPage = createBrowserPage({ id, options, registry, mayClose: () => true })
    const { page } = browserPage
    let bounds: Rectangle = { x: 0, y: 0, ...(options.size ?? DEFAULT_SIZE) }
    let closeGuard: (() => void) | null = null

    // Work registered after the destruction runs immediately, since the event has already passed.
    const whenDestroyed = (work: () => void) => (page.isDestroyed() ? work() : void page.on('destroyed', work))
    const metrics = () => ({ width: bounds.width, height: bounds.height, deviceScaleFactor: 1, mobile: false })
    const destroy = () => browserPage.destroy()

    async function open(): Promise<void> {
      const engine = await engines.get()
      // The page may have been destroyed while the browser was starting; nothing has been acquired
      // yet.
      if (page.isDestroyed()) return
      // The prefixes keep the two kinds apart: a partition named "page 3" becomes "named page 3"
      // and cannot meet the private one of page 3.
      const partition = enterPartition(
        engine,
        options.partition === undefined ? `page ${id}` : `named ${options.partition}`,
      )
      whenDestroyed(partition.leave)
      const browserContextId = await partition.contextId
      // The target starts blank so that adoption, attachment and page size are in place before the
      // real address loads.
      const { targetId } = await engine.browser.send('Target.createTarget', {
        url: 'about:blank',
        browserContextId,
        newWindow: true,
      })
      whenDestroyed(() => engine.browser.tell('Target.closeTarget', { targetId }))
      engine.adopt(targetId, browserPage.enginePage)
      const { session } = await browserPage.attach(engine, targetId)
      await session.send('Emulation.setDeviceMetricsOverride', metrics())
      await session.send('Page.navigate', { url: options.url })
    }

    function endAtTimeLimit(limitMs: number): void {
      // With a limit of 10000, the page is terminated after ten seconds and destroyed when it
      // reports the crash, or two seconds later without a report. Both timers use the one
      // variable, so the cleanup clears whichever is pending.
      let timer = setTimeout(() => {
        page.on('crashed', destroy)
        page.terminate()
        timer = setTimeout(destroy, TERMINATION_GRACE_MS)
      }, limitMs)
      whenDestroyed(() => clearTimeout(timer))
    }

    // A failure at any step of opening ends the page, with the error handed to `destroy`.
    open().catch(browserPage.destroy)
    if (options.timeLimitMs !== undefined) endAtTimeLimit(options.timeLimitMs)
    browserPage.onHostCall('first-frame', () => events.emit('first-frame'))
    page.on('destroyed', () => events.emit('closed'))

    const never = () => false
    const nothing = () => {}
    return Object.freeze<HostWindow>({
      page,
      loaded: browserPage.loaded,
      isDestroyed: page.isDestroyed,
      isVisible: never,
      isMinimized: never,
      isMaximized: never,
      isFullScreen: never,
      hide: nothing,
      show: nothing,
      focus: nothing,
      minimize: nothing,
      restore: nothing,
      maximize: nothing,
      unmaximize: nothing,
      setFullScreen: nothing,
      setAlwaysOnTop: nothing,
      setResizable: nothing,
      bounds: () => Promise.resolve(bounds),
      setBounds(change) {
        bounds = { ...bounds, ...change }
        // Before the page is attached this waits for its target. `metrics` reads the bounds when
        // it is sent, so several early changes all send the latest size. Position is remembered
        // but not sent.
        browserPage.target.then(({ session }) => session.tell('Emulation.setDeviceMetricsOverride', metrics()), nothing)
        events.emit('resized')
      },
      setCloseGuard: (guard) => void (closeGuard = guard),
      // A guard replaces the closing: it has to call `destroy` itself if the window is to go.
      // `destroy` does not ask it.
      close: () => (closeGuard && !page.isDestroyed() ? closeGuard() : destroy()),
      destroy,
      on: events.on,
    })
  }
}

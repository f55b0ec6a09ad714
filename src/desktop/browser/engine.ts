/*
 * Keeps at most one current browser for its users and tracks which page owns which of its targets.
 * The slot starts the browser on demand, shares that start among concurrent callers and forgets it
 * when the browser closes. Within an engine, the `pages` map is shared with the request
 * interception, which finds the owner of a request there, so a page has to be in the map before it
 * loads anything that matters.
 */
import { codedError } from '#shared/kit/errors.ts'
import { createQueue, defer, within } from '#shared/kit/waiting.ts'
import { launchBrowser, type BrowserProcess, type LaunchOptions } from './launch.ts'
import type { TargetInfo } from './protocol.ts'
import { interceptRequests, type InterceptionNeeds, type RequestOwner } from './requests.ts'

export interface EnginePage extends RequestOwner {
  /** The target has gone, alone or with its browser. */
  readonly onGone: () => void
}

/** A running browser with the pages that the host has in it. */
export interface Engine extends BrowserProcess {
  readonly adopt: (targetId: string, page: EnginePage) => void
  /** Opens a window and adopts its page before that page's first request is judged. */
  readonly openWindow: (url: string, page: EnginePage) => Promise<string>
}

/** Starts its browser when first asked for it, and again after it was lost. */
export interface EngineSlot {
  readonly get: () => Promise<Engine>
  readonly running: () => Engine | null
  readonly stop: () => Promise<void>
}

export interface EngineSlotNeeds {
  readonly launchOptions: () => LaunchOptions
  readonly schemeHandler: InterceptionNeeds['schemeHandler']
  readonly onStarted?: () => Promise<void>
  readonly onLost?: () => void
}

const WINDOW_LIMIT_MS = 60_000

async function startEngine(needs: EngineSlotNeeds, onClosed: () => void): Promise<Engine> {
  const options = needs.launchOptions()
  const browserProcess = await launchBrowser(options)
  const { browser } = browserProcess
  const pages = new Map<string, EnginePage>()
  const oneAtATime = createQueue()
  let expectWindow: ((targetId: string) => void) | null = null

  function onTargetCreated({ targetId, type, url, openerId }: TargetInfo): void {
    // Only pages are judged here; workers, frames and the developer tools are left alone.
    if (type !== 'page' || url.startsWith('devtools:')) return
    // A page without an opener is taken as the window being waited for. Other pages are closed,
    // save those without an opener in a hidden browser: they are made by command and adopted
    // afterwards.
    if (!openerId && expectWindow) expectWindow(targetId)
    else if (openerId || !options.hidden) browser.tell('Target.closeTarget', { targetId })
  }

  function forget(targetId: string): void {
    const page = pages.get(targetId)
    // Removed before the call, so `onGone` runs once even if the target's end and the browser's
    // end are both reported.
    pages.delete(targetId)
    page?.onGone()
  }

  async function openWindow(url: string, page: EnginePage): Promise<string> {
    const created = defer<string>()
    // There is one place for an expected window, which is why openings go through the queue: two
    // at once would overwrite each other. The page is entered while the event is being handled,
    // not after the `await` below, where its first request could be ahead.
    expectWindow = (targetId) => {
      expectWindow = null
      pages.set(targetId, page)
      created.resolve(targetId)
    }
    browserProcess.requestWindow(url)
    const targetId = await within(WINDOW_LIMIT_MS, Promise.race([created.promise, browserProcess.closed]))
    // After a timeout this makes a window that still appears an unexpected one, and
    // `onTargetCreated` judges it as such.
    expectWindow = null
    if (!targetId) throw codedError('DESKTOP_WINDOW_UNAVAILABLE')
    return targetId
  }

  // Listening begins before discovery is switched on, because the browser then reports the targets
  // that already exist.
  browser.on('Target.targetCreated', ({ targetInfo }) => onTargetCreated(targetInfo))
  browser.on('Target.targetDestroyed', ({ targetId }) => forget(targetId))
  await Promise.all([
    interceptRequests({ browser, owners: pages, schemeHandler: needs.schemeHandler }),
    browser.send('Target.setDiscoverTargets', { discover: true }),
    browser.send('Browser.grantPermissions', { permissions: [] }),
    needs.onStarted?.(),
  ])
  void browserProcess.closed.then(() => {
    // The slot is emptied first, so a page that asks for an engine in its `onGone` gets a new
    // start, not the lost browser.
    onClosed()
    for (const targetId of Array.from(pages.keys())) forget(targetId)
  })
  return Object.freeze<Engine>({
    ...browserProcess,
    adopt: (targetId, page) => void pages.set(targetId, page),
    openWindow: (url, page) => oneAtATime(() => openWindow(url, page)),
  })
}

export function createEngineSlot(needs: EngineSlotNeeds): EngineSlot {
  // Stays set after a successful start, as the promise that later callers share; `running` is the
  // same engine for those who cannot wait.
  let starting: Promise<Engine> | null = null
  let running: Engine | null = null
  let stopped = false

  function onClosed(): void {
    starting = running = null
    if (!stopped) needs.onLost?.()
  }

  async function start(): Promise<Engine> {
    try {
      return (running = await startEngine(needs, onClosed))
    } catch (error) {
      // Without this, each later `get` would receive the same old failure.
      starting = null
      throw error
    }
  }

  return Object.freeze<EngineSlot>({
    get: () => (stopped ? Promise.reject(codedError('DESKTOP_ENGINE_STOPPED')) : (starting ??= start())),
    running: () => running,
    async stop() {
      // Set before waiting, so that no new start begins and the coming close is not reported as a
      // loss. A start still under way is awaited and then stopped; a failed one leaves nothing to
      // stop.
      stopped = true
      await (await starting?.catch(() => null))?.stop()
    },
  })
}

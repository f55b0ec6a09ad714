/*
 * Joins a browser target to the page object that a window and the application work with. The page
 * can be used at once: work that needs the browser waits for the target promise, which attach
 * resolves when listeners and scripts are in place. A new main document replaces the link to the
 * last one, and its messages go to the host or to the message registry. Navigations and resources
 * are judged by policies that the application can replace. Destroying the page drops the link and
 * rejects what is still pending.
 */
import { WINDOW_FRAME_ATTRIBUTE } from '#shared/bridge/transport.ts'
import { codedError } from '#shared/kit/errors.ts'
import { toPrivateAddress } from '#shared/bridge/private-schemes.ts'
import { defer } from '#shared/kit/waiting.ts'
import { createEmitter } from '../emitter.ts'
import type { HostPage, Navigation, PageEvents, PageOptions, Subscribe } from '../host.ts'
import type { MessageRegistry } from '../message-registry.ts'
import type { FrameState, HostCalls, PageMessage, PageSettings } from '../page-side/contract.ts'
import type { Session } from './connection.ts'
import { createDocumentLink, createSyncAnswers, type DocumentLink } from './document-link.ts'
import type { Engine, EnginePage } from './engine.ts'
import { injectInput } from './input.ts'
import { findProcessId, readPageProcess } from './page-process.ts'
import { buildPageScript, FRAME_SCRIPT } from './page-script.ts'
import { SYNC_ADDRESS } from './requests.ts'

/**
 * The targetId doubles as the id of the target's main frame; the event handlers below rely on that
 * to tell it from child frames.
 */
export interface PageTarget {
  readonly engine: Engine
  readonly targetId: string
  readonly session: Session
}

export interface BrowserPageNeeds {
  readonly id: number
  readonly options: PageOptions & Pick<PageSettings, 'title' | 'iconUrl'>
  readonly registry: MessageRegistry
  /** Whether an attempt to close the window may go ahead. */
  readonly mayClose: () => boolean
}

/** A page as its window sees it. It exists before its target does. */
export interface BrowserPage {
  readonly page: HostPage
  readonly enginePage: EnginePage
  readonly attach: (engine: Engine, targetId: string) => Promise<PageTarget>
  readonly target: Promise<PageTarget>
  readonly loaded: Promise<void>
  readonly onHostCall: Subscribe<HostCalls>
  readonly setFrameState: (state: FrameState) => void
  readonly destroy: (reason?: unknown) => void
}

const withoutQuery = (url: string) => url.replace(/[?#].*$/s, '')

/** The server, or the machine with the file, that an address names. */
function placeOf(address: string): string {
  const { protocol, host } = new URL(address)
  return `${protocol}//${host}`
}

function parseColor(hex: string): { r: number; g: number; b: number } {
  // For "#ff8000" the pairs at 1, 3 and 5 give 255, 128 and 0. A pair that is missing or not
  // hexadecimal counts as 0, since NaN is falsy.
  const channel = (start: number) => Number.parseInt(hex.slice(start, start + 2), 16) || 0
  return { r: channel(1), g: channel(3), b: channel(5) }
}

export function createBrowserPage({ id, options, registry, mayClose }: BrowserPageNeeds): BrowserPage {
  const { launchArguments = [], title, iconUrl, bridgeScript, backgroundColor } = options
  const script = buildPageScript(
    { launchArguments, title, iconUrl, syncAddress: SYNC_ADDRESS, frameAttribute: WINDOW_FRAME_ATTRIBUTE },
    bridgeScript,
  )
  const events = createEmitter<PageEvents>()
  const hostCalls = createEmitter<HostCalls>()
  const target = defer<PageTarget>()
  const loaded = defer()
  const syncAnswers = createSyncAnswers()
  const childFrames = new Set<string>()
  // Until a policy is set, only the main frame may navigate, and only to its starting address,
  // with any query or fragment.
  let allows = ({ url, isMainFrame }: Navigation) => isMainFrame && withoutQuery(url) === withoutQuery(options.url)
  let allowsResource = (_url: string) => false
  let link: DocumentLink | null = null
  let frameState: FrameState = { frameless: false, edgesResize: false }
  /** Of the current document; another one may run in another process. */
  let processId: Promise<number | null> | null = null
  // Stays null until the first document says hello; admit tells the first navigation by that.
  let lastUrl: string | null = null
  // True while the main frame is leaving its document with permission or by a reload, so that the
  // question before unloading is answered with yes without asking mayClose.
  let navigating = false
  let destroyed = false

  /** A document counts from its first word: the browser's own blank and error documents never speak. */
  const liveLink = () => (link?.frame.url() ? link : null)
  const withTarget = (work: (target: PageTarget) => void) => void target.promise.then(work, () => {})

  // The process id goes with the document, because the next one may live elsewhere; process() then
  // runs a new trace.
  function dropDocument(): void {
    processId = null
    link?.detach()
    link = null
  }

  function answerHostCall({ name, args }: PageMessage, from: DocumentLink): unknown {
    // The answer is also kept in navigating, because the browser's question before unloading
    // follows an allowed navigation.
    if (name === 'may-navigate')
      return (navigating = allows({ url: toPrivateAddress(String(args[0])), isMainFrame: true }))
    if (name === 'held-file-paths') {
      // With first 5 and count 3 this asks for the files 5, 6 and 7, and the paths come back in
      // that order.
      const [first, count] = args as HostCalls['held-file-paths']
      return Promise.all(Array.from({ length: count }, (_, index) => from.pathOfHeldFile(first + index)))
    }
    // Setting the address is what makes the link live. The frame state follows at once, since it
    // may have been set before this document existed. The call then goes on to the host's
    // subscribers like others.
    if (name === 'hello') {
      from.setUrl((lastUrl = String(args[0])))
      from.pushEvent('host', 'frame-state', frameState)
    }
    return hostCalls.emit(name as keyof HostCalls, ...(args as []))
  }

  function deliver(message: PageMessage, from: DocumentLink): unknown {
    if (message.to === 'host') return answerHostCall(message, from)
    // The chosen function is called apart from the registry, so the registry's functions must not
    // depend on "this".
    const delivery = { request: registry.request, sync: registry.callSync, send: registry.send }[message.kind]
    return delivery({ sender: page, frame: from.frame }, message.name, message.args)
  }

  function watchDocuments({ engine, session, targetId }: PageTarget): void {
    session.on('Runtime.executionContextCreated', ({ context }) => {
      // Only the main frame's default context counts, not those of child frames or isolated
      // worlds. An event that comes after destroy must not create a new link.
      if (destroyed || !context.auxData?.isDefault || context.auxData.frameId !== targetId) return
      dropDocument()
      link = createDocumentLink({
        session,
        context,
        profileFolder: engine.profileFolder,
        entranceName: script.entranceName,
        syncAnswers,
        deliver,
      })
    })
    // Only the main frame's own document is heard, whoever else should get hold of the binding.
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === script.bindingName && executionContextId === link?.contextId) link.receive(payload)
    })
    // Fires for blank and error documents too, hence the check. Later loads emit the event again,
    // while the promise settles only once.
    session.on('Page.loadEventFired', () => {
      if (!liveLink()) return
      loaded.resolve()
      events.emit('loaded')
    })
    // The link goes first, so that listeners to the crash find no live document. If the page had
    // loaded before, the rejection changes nothing.
    session.on('Inspector.targetCrashed', () => {
      dropDocument()
      loaded.reject(codedError('DESKTOP_PAGE_CRASHED'))
      if (!destroyed) events.emit('crashed')
    })
  }

  function watchFrames({ session, targetId }: PageTarget): void {
    session.on('Page.frameAttached', ({ frameId }) => childFrames.add(frameId))
    // A frame that is swapped goes on in another process under the same id, so only a real removal
    // takes it off the set.
    session.on('Page.frameDetached', ({ frameId, reason }) => reason === 'remove' && childFrames.delete(frameId))
    session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      // Ignoring case lets the pattern match both "sameDocument" and "historySameDocument"; such
      // moves unload nothing and must not set navigating.
      if (frameId !== targetId) childFrames.add(frameId)
      else if (!/sameDocument/i.test(navigationType)) navigating = true
    })
    session.on('Page.frameStoppedLoading', ({ frameId }) => frameId === targetId && (navigating = false))
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== targetId) return
      navigating = false
      // The browser has put its error document in place of the address, so the page will not load
      // as asked.
      if (frame.unreachableUrl) loaded.reject(codedError('DESKTOP_PAGE_LOAD_FAILED'))
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const isMainFrame = frameId === targetId
      // Without a live link the argument is not evaluated either, so lastUrl keeps its value.
      if (isMainFrame) liveLink()?.setUrl((lastUrl = url))
      events.emit('navigation', { url: toPrivateAddress(url), isMainFrame, isSameDocument: true })
    })
    session.on('Page.windowOpen', ({ url }) => events.emit('open-requested', toPrivateAddress(url)))
    // The page's side objects to every unloading; the browser's question is answered before anybody can see it.
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      // The order matters: mayClose is asked only when no navigation explains the unloading.
      if (type === 'beforeunload') session.tell('Page.handleJavaScriptDialog', { accept: navigating || mayClose() })
    })
  }

  /** A frame from another place runs in a process of its own. It waits there until its script is in place. */
  function guardForeignFrames(engine: Engine, session: Session): Promise<unknown> {
    // The new session gets the same guard, so frames nested in foreign frames are covered as well.
    // Failures are ignored, because a frame may vanish while it is being set up.
    session.on('Target.attachedToTarget', ({ sessionId }) => {
      const frame = engine.openSession(sessionId)
      void Promise.allSettled([
        frame.send('Page.enable', {}),
        frame.send('Page.addScriptToEvaluateOnNewDocument', { source: FRAME_SCRIPT }),
        guardForeignFrames(engine, frame),
      ])
      // Sent after the script, since the frame begins to run with this command.
      frame.tell('Runtime.runIfWaitingForDebugger', {})
    })
    // Entries are tried in order: frames match the first, and the second shuts out all other kinds
    // of target.
    const filter = [{ type: 'iframe' }, { exclude: true }]
    return session.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter,
    })
  }

  async function attach(engine: Engine, targetId: string): Promise<PageTarget> {
    const attached = { engine, targetId, session: await engine.attach(targetId) }
    const { session } = attached
    // Listeners come before the commands, because enabling a domain can report at once what
    // already exists, such as the current context.
    watchDocuments(attached)
    watchFrames(attached)
    if (backgroundColor)
      session.tell('Emulation.setDefaultBackgroundColorOverride', { color: parseColor(backgroundColor) })
    await Promise.all([
      session.send('Inspector.enable', {}),
      session.send('Page.enable', {}),
      session.send('Runtime.enable', {}),
      session.send('Runtime.addBinding', { name: script.bindingName }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: script.source }),
      guardForeignFrames(engine, session),
    ])
    // Opens the way for admit and for the waiting page methods. If a command above fails, attach
    // rejects and target stays pending until destroy.
    target.resolve(attached)
    return attached
  }

  /** Holds the first document back until the script that runs before it is in place. */
  async function admit(navigation: Navigation): Promise<boolean> {
    // The flag is checked as well, because destroying the page cannot undo a target that has
    // already resolved.
    if (!(await target.promise.catch(() => null)) || destroyed) return false
    // The first main document passes without asking the policy. A child frame is never first.
    const isFirst = navigation.isMainFrame && lastUrl === null
    if (!isFirst && !allows(navigation)) return false
    events.emit('navigation', { ...navigation, isSameDocument: false })
    return true
  }

  function destroy(reason: unknown = codedError('DESKTOP_PAGE_DESTROYED')): void {
    // The browser's side and the window can both report the end; only the first call and its
    // reason count.
    if (destroyed) return
    destroyed = true
    dropDocument()
    target.reject(reason)
    loaded.reject(reason)
    events.emit('destroyed')
  }

  const page = Object.freeze<HostPage>({
    id,
    mainFrame: () => liveLink()?.frame ?? null,
    isDestroyed: () => destroyed,
    // False means that no document was there to hear the message, which is then dropped, not
    // queued.
    send(name, payload) {
      liveLink()?.pushEvent('application', name, payload)
      return liveLink() !== null
    },
    setNavigationPolicy: (policy) => void (allows = policy),
    setResourcePolicy: (policy) => void (allowsResource = policy),
    reload: () =>
      withTarget(({ session }) => {
        // Set before the command, so that the unloading it causes is not taken for an attempt to
        // close the window.
        navigating = true
        session.tell('Page.reload', {})
      }),
    async capture(area) {
      const { session } = await target.promise
      // Without an area the clip is undefined, and the whole viewport is captured.
      const clip = area && { ...area, scale: 1 }
      return Buffer.from((await session.send('Page.captureScreenshot', { format: 'png', clip })).data, 'base64')
    },
    async injectInput(input) {
      await injectInput((await target.promise).session, input)
    },
    async contentSize() {
      const { cssLayoutViewport } = await (await target.promise).session.send('Page.getLayoutMetrics', {})
      return { width: cssLayoutViewport.clientWidth, height: cssLayoutViewport.clientHeight }
    },
    async process() {
      // Calls at the same time share one trace. A failure is kept as null until the document
      // changes.
      const id = await (processId ??= target.promise.then(findProcessId).catch(() => null))
      return id === null ? null : readPageProcess(id, await target.promise)
    },
    terminate: () => withTarget(({ session }) => session.tell('Page.crash', {})),
    openDeveloperTools: () =>
      withTarget(({ engine, targetId }) => engine.browser.tell('Target.openDevTools', { targetId })),
    on: events.on,
  })
  hostCalls.on('open-requested', (url) => events.emit('open-requested', toPrivateAddress(url)))

  return Object.freeze<BrowserPage>({
    page,
    enginePage: {
      ownsFrame: (frameId) => childFrames.has(frameId),
      catchUp: async () => (await target.promise).session.send('Page.getFrameTree', {}),
      admit,
      // Resources from the page's own place always pass; the policy is asked about the others and
      // refuses them by default.
      mayLoad: (url) => placeOf(url) === placeOf(options.url) || allowsResource(url),
      nextSyncPiece: syncAnswers.nextPiece,
      onGone: destroy,
    },
    attach,
    target: target.promise,
    loaded: loaded.promise,
    onHostCall: hostCalls.on,
    setFrameState(state) {
      // Kept for documents to come, which get it in answer to their hello; the live one is told
      // now.
      frameState = state
      liveLink()?.pushEvent('host', 'frame-state', state)
    },
    destroy,
  })
}

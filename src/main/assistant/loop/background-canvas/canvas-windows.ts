/*
 * Runs the life of hidden canvas windows, from opening through a handshake with their page to an
 * orderly close. open creates a window, waits for it to load and has the caller prepare its ports;
 * the page then asks for bootstrap, gets the canvas and says ready, which attaches it and lets
 * open resolve. These messages come over one channel and are matched to an entry by page, main
 * frame and nonce. Endings meet in end, which destroys the window before the owner's grants are
 * released; close retires and drains first.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { BRIDGE_OWN_CHANNELS } from '#shared/bridge/shell.ts'
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, orNull, refuseBare } from '#shared/kit/records.ts'
import { type Deferred, defer } from '#shared/kit/waiting.ts'
import type { HostFrame, HostPage, HostWindow, HostWindows, MessageEvent } from '#desktop/host.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { BackgroundCanvasSurfaces, SurfaceHandle, SurfaceOwnerPorts } from './types.ts'

const SIZE = { width: 1280, height: 900 }
const NONCE_ARGUMENT = '--tessary-background-canvas='
const MAX_KEY_LENGTH = 512

export interface CanvasWindowNeeds {
  readonly registrar: Pick<Registrar, 'handle'>
  readonly openHidden: HostWindows['openHidden']
  /** Of the page that carries out commands. */
  readonly url: string
  readonly readBridgeScript: () => string
  readonly allowsResource: (url: string) => boolean
  readonly maxSurfaces?: number
  readonly readyTimeoutMs?: number
}

type Ending =
  | 'RENDERER_FAILED'
  | 'BINDING_FAILED'
  | 'NAVIGATED'
  | 'PROCESS_GONE'
  | 'CLOSED'
  | 'READY_TIMEOUT'
  | 'START_FAILED'
  | 'DISPOSED'

interface Entry {
  readonly key: string
  readonly surfaceId: string
  readonly nonce: string
  readonly window: HostWindow
  readonly ready: Deferred<void>
  readonly prepared: Deferred<void>
  readonly cleanup: ReturnType<typeof createDisposalStore>
  /**
   * Moves from loading through binding to ready, then to retiring on a close; closed can follow
   * from each of them and is final.
   */
  state: 'loading' | 'binding' | 'ready' | 'retiring' | 'closed'
  frame?: HostFrame
  ports?: SurfaceOwnerPorts
  isBootstrapAsked: boolean
  isDelivered: boolean
  isAttaching: boolean
  isReleased: boolean
  closing?: Promise<void>
}

const REFUSED = Object.freeze({ ok: false } as const)
const DONE = Object.freeze({ ok: true } as const)
const fail = refuseBare('BACKGROUND_CANVAS_REQUEST')

function failWith(reason: string): never {
  throw codedError(`BACKGROUND_CANVAS_${reason}`)
}

/**
 * Hidden windows, at most one for each canvas. Their pages carry out commands like the shown one; a window and its
 * nonce give no right to write.
 */
export function createBackgroundCanvasSurfaces(needs: CanvasWindowNeeds): BackgroundCanvasSurfaces {
  const { registrar, openHidden, url, readBridgeScript, allowsResource } = needs
  const { maxSurfaces = 2, readyTimeoutMs = 25_000 } = needs
  const entries = new Map<string, Entry>()
  let isDisposed = false

  // A key can be taken again after its window ended, so the entry itself is compared and not just
  // the key.
  const isRegistered = (entry: Entry) => !isDisposed && entry.state !== 'closed' && entries.get(entry.key) === entry
  const isCurrent = (entry: Entry, { sender, frame }: MessageEvent): boolean => {
    const { page } = entry.window
    return isRegistered(entry) && sender === page && !page.isDestroyed() && page.mainFrame() === frame
  }

  /** Grants are never taken back under a binding that is still being made. */
  function releaseOwner(entry: Entry): void {
    // Before the ports exist there is nothing to call; start comes back here if they arrive late.
    // The two flags make release happen once, and not before attach has settled.
    if (!entry.ports || entry.isReleased || entry.isAttaching) return
    entry.isReleased = true
    entry.ports.release()
  }

  /** The window goes first: its page can never act for the one that takes its place. */
  function end(entry: Entry, reason: Ending): void {
    if (entry.state === 'closed') return
    // Set before anything else, since destroying the window or rejecting ready may lead back here.
    entry.state = 'closed'
    entry.cleanup.dispose()
    if (entries.get(entry.key) === entry) entries.delete(entry.key)
    const error = codedError(`BACKGROUND_CANVAS_${reason}`)
    entry.ready.reject(error)
    entry.prepared.reject(error)
    if (!entry.window.isDestroyed()) entry.window.destroy()
    releaseOwner(entry)
  }

  function watch(entry: Entry): void {
    const { cleanup, window } = entry
    const { page } = window
    page.setResourcePolicy(allowsResource)
    page.setNavigationPolicy(() => false)
    cleanup.add(
      page.on('navigation', ({ isMainFrame, isSameDocument, url: target }) => {
        // Only the first load of the expected page is let through. Once the canvas was delivered,
        // even a reload of the same address ends the window, as the canvas is not handed out a
        // second time.
        const isFirstLoad = entry.state === 'loading' && !entry.isDelivered && target === url && !isSameDocument
        if (isMainFrame && !isFirstLoad) end(entry, 'NAVIGATED')
      }),
    )
    cleanup.add(page.on('crashed', () => end(entry, 'PROCESS_GONE')))
    cleanup.add(window.on('closed', () => end(entry, 'CLOSED')))
    const timer = setTimeout(() => end(entry, 'READY_TIMEOUT'), readyTimeoutMs)
    const stopTimer = () => clearTimeout(timer)
    // The limit covers loading, preparation and binding together and stops as soon as ready
    // settles either way.
    entry.ready.promise.then(stopTimer, stopTimer)
  }

  function close(entry: Entry): Promise<void> {
    if (entry.state === 'closed') return Promise.resolve()
    // Callers at the same time share one promise. The window ends even if draining fails, and that
    // failure still reaches them.
    return (entry.closing ??= retire(entry).finally(() => end(entry, 'CLOSED')))
  }
  async function retire(entry: Entry): Promise<void> {
    entry.state = 'retiring'
    entry.ports?.beginRetirement()
    await entry.ports?.drain()
  }

  const steps: Readonly<Record<string, (entry: Entry, event: MessageEvent) => Promise<object>>> = {
    async bootstrap(entry, event) {
      if (entry.state !== 'loading' || entry.isBootstrapAsked) return REFUSED
      // Set before the wait, so a second request is refused and not queued.
      entry.isBootstrapAsked = true
      entry.frame = event.frame
      await entry.prepared.promise
      if (!isCurrent(entry, event) || entry.state !== 'loading') return REFUSED
      entry.isDelivered = true
      return { ok: true, bootstrap: entry.ports!.bootstrap }
    },
    async failed(entry) {
      end(entry, 'RENDERER_FAILED')
      return DONE
    },
    async ready(entry, event) {
      if (entry.state !== 'loading' || !entry.isDelivered) return REFUSED
      entry.state = 'binding'
      // Holds back releaseOwner: if the window ends during attach, end leaves the grants alone and
      // the branch below releases them.
      entry.isAttaching = true
      const isAttached = await entry.ports!.attach(event).then(
        () => true,
        () => false,
      )
      entry.isAttaching = false
      if (!isCurrent(entry, event) || entry.state !== 'binding') {
        releaseOwner(entry)
        return REFUSED
      }
      if (!isAttached) {
        end(entry, 'BINDING_FAILED')
        return REFUSED
      }
      entry.state = 'ready'
      entry.ready.resolve()
      return DONE
    },
  }

  const removeChannel = registrar.handle(BRIDGE_OWN_CHANNELS.backgroundCanvas, async (event, value) => {
    const entry = [...entries.values()].find(({ window }) => window.page === event.sender)
    // A message with a key beyond these two gives null and is refused.
    const request = orNull(() => exactRecord(value, ['action', 'nonce'], fail))
    if (!entry || !request || !isCurrent(entry, event) || request.nonce !== entry.nonce) return REFUSED
    // An own-property test, so that a name like toString finds no inherited function.
    const step = Object.hasOwn(steps, String(request.action)) ? steps[String(request.action)] : undefined
    return (await step?.(entry, event).catch(() => REFUSED)) ?? REFUSED
  })

  function create(key: string): Entry {
    const surfaceId = `background-canvas-${randomUUID()}`
    const nonce = randomBytes(32).toString('hex')
    const window = openHidden({
      url,
      bridgeScript: readBridgeScript(),
      launchArguments: [`${NONCE_ARGUMENT}${nonce}`],
      partition: `tessary-${surfaceId}`,
      size: SIZE,
    })
    const [ready, prepared] = [defer<void>(), defer<void>()]
    // A window can end while nobody waits for these, and the rejection would then be reported as
    // unhandled.
    for (const { promise } of [ready, prepared]) promise.catch(() => {})
    return {
      key,
      surfaceId,
      nonce,
      window,
      ready,
      prepared,
      cleanup: createDisposalStore(),
      state: 'loading',
      isBootstrapAsked: false,
      isDelivered: false,
      isAttaching: false,
      isReleased: false,
    }
  }

  async function start(entry: Entry, prepare: (window: { surfaceId: string; sender: HostPage }) => Promise<unknown>) {
    const { surfaceId, window } = entry
    await window.loaded
    if (!isRegistered(entry)) failWith('CLOSED')
    const ports = (await prepare({ surfaceId, sender: window.page })) as SurfaceOwnerPorts
    // Kept before the check, so that ports which arrive after the window ended can still be
    // released; end ran without them.
    entry.ports = ports
    if (!isRegistered(entry)) {
      releaseOwner(entry)
      failWith('CLOSED')
    }
    entry.prepared.resolve()
    await entry.ready.promise
  }

  return Object.freeze<BackgroundCanvasSurfaces>({
    async open({ canvasKey, prepare }) {
      const isKey = canvasKey !== '' && canvasKey.length <= MAX_KEY_LENGTH
      // Nothing is awaited between this check and entries.set, so two calls at once cannot both
      // take the last place. With the default of 2, a third key is refused while two windows are
      // up.
      if (isDisposed || !isKey || entries.has(canvasKey) || entries.size >= maxSurfaces) failWith('UNAVAILABLE')
      const entry = create(canvasKey)
      entries.set(canvasKey, entry)
      watch(entry)
      try {
        // An ending is told at once, whatever the preparation is waiting for.
        await Promise.race([start(entry, prepare), entry.ready.promise])
      } catch (error) {
        // Does nothing if the window has ended already: after the time limit the thrown error
        // keeps READY_TIMEOUT, not START_FAILED.
        end(entry, 'START_FAILED')
        throw error
      }
      const { surfaceId, window } = entry
      return Object.freeze<SurfaceHandle>({
        surfaceId,
        sender: window.page,
        isCurrent: () => isRegistered(entry) && entry.state === 'ready' && window.page.mainFrame() === entry.frame,
        close: () => close(entry),
      })
    },

    async dispose() {
      isDisposed = true
      for (const entry of entries.values()) {
        // Requests of the pages are refused from here on. A ready window is retired and drained,
        // one already closing is waited for, and one still loading or binding ends at once.
        if (entry.state === 'ready') await retire(entry).catch(() => {})
        await entry.closing?.catch(() => {})
        end(entry, 'DISPOSED')
      }
      removeChannel()
    },
  })
}

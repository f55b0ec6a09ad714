/*
 * Lets tests call request handlers as a page would, without a desktop. The real
 * `createTrustedRegistrar` runs on in-memory messages: a map holds the handlers of requests and
 * sync calls, an emitter the listeners of one-way messages. A test page finds its handler by
 * channel name and passes an event made of its own sender and current frame. Pages of one bridge
 * share handlers and listeners, but each keeps its own record of what was pushed to it.
 */
import { EventEmitter } from 'node:events'
import type { HostFrame, HostMessages, HostPage, MessageHandler } from '#desktop/host.ts'
import type { EventChannel, MessageChannel, RequestChannel, SyncChannel } from '#shared/bridge/channel.ts'
import { createTrustedRegistrar, type PageEvent, type Registrar } from '#main/platform/requests/trusted-ipc.ts'

export interface TestPage {
  /** What a handler gets when this page calls it now. */
  readonly event: () => PageEvent
  /** Arguments are unchecked, and nothing is added to them: pass `rootGrantId` yourself. */
  readonly request: <Answer>(channel: RequestChannel<never, Answer>, ...args: unknown[]) => Promise<Answer>
  readonly callSync: <Answer>(channel: SyncChannel<never, Answer>, ...args: unknown[]) => Answer
  readonly send: (channel: MessageChannel, ...args: unknown[]) => void
  /** Every payload pushed to this page on the channel so far. */
  readonly received: <Payload>(channel: EventChannel<Payload>) => Payload[]
  readonly reload: () => void
  /** A frame inside the page loads something; the page itself stays. */
  readonly loadChildFrame: () => void
  readonly destroy: () => void
}

/** A registrar whose handlers a test calls as a page: `bridge.page.request(CHANNELS.method, argument)`. */
export function createTestBridge(url = 'file:///application/dist/index.html'): {
  readonly registrar: Registrar
  readonly page: TestPage
  readonly openPage: () => TestPage
} {
  // `handle` and `handleSync` are the same function below, so a request and a sync call cannot
  // share a name.
  const handlers = new Map<string, MessageHandler>()
  const listeners = new EventEmitter()
  let lastPageId = 0

  function handle(name: string, handler: MessageHandler): () => void {
    if (handlers.has(name)) throw new Error(`${name} has a handler already`)
    handlers.set(name, handler)
    return () => void handlers.delete(name)
  }

  const messages: HostMessages = {
    handle,
    handleSync: handle,
    listen(name, listener) {
      listeners.on(name, listener)
      return () => void listeners.off(name, listener)
    },
  }

  function openPage(): TestPage {
    const { sender, pushed, loadChildFrame, destroy } = createPage((lastPageId += 1), url)
    // Built anew for each call, so that after a `reload` it carries the new frame and not a
    // detached one.
    const event = (): PageEvent => ({ sender, frame: sender.mainFrame()! })
    // The return type `never` fits whatever answer type the channel names. Nothing checks the
    // value at run time.
    const call = (name: string, args: unknown[]): never => {
      const handler = handlers.get(name)
      if (!handler) throw new Error(`${name} has no handler`)
      return handler(event(), ...args) as never
    }
    return {
      event,
      // `async` turns a synchronous throw, such as the one for a missing handler, into a
      // rejection. `callSync` lets it through as a throw.
      request: async ({ name }, ...args) => call(name, args),
      callSync: ({ name }, ...args) => call(name, args),
      // Without a listener the message just vanishes, where a request would fail.
      send: ({ name }, ...args) => void listeners.emit(name, event(), ...args),
      received: ({ name }) => pushed.filter((push) => push.name === name).map((push) => push.payload as never),
      reload: sender.reload,
      loadChildFrame,
      destroy,
    }
  }

  // Any page that is not destroyed is trusted, whatever its address or frame. Tests of the address
  // rules need the running shell instead.
  const registrar = createTrustedRegistrar(messages, ({ sender }) => !sender.isDestroyed())
  return { registrar, page: openPage(), openPage }
}

function createPage(id: number, url: string) {
  const events = new EventEmitter()
  const pushed: { name: string; payload: unknown }[] = []
  let destroyed = false
  const newFrame = (): HostFrame => {
    // Compares with the `frame` of the moment of the call, so replacing that variable is enough to
    // detach every earlier frame.
    const made: HostFrame = { url: () => url, isDetached: () => destroyed || frame !== made }
    return made
  }
  let frame = newFrame()
  const unsupported = (): never => {
    throw new Error('A test page only exchanges messages.')
  }
  const sender: HostPage = {
    id,
    mainFrame: () => frame,
    isDestroyed: () => destroyed,
    // `push` returns the new length, at least 1, so the answer is always true.
    send: (name, payload) => pushed.push({ name, payload }) > 0,
    reload() {
      // Listeners of `navigation` still see the old frame and those of `loaded` already the new
      // one. An event kept from before the reload then reports a detached frame.
      events.emit('navigation', { url, isMainFrame: true, isSameDocument: false })
      frame = newFrame()
      events.emit('loaded')
    },
    on(name, listener) {
      const untyped = listener as (...args: unknown[]) => void
      events.on(name, untyped)
      return () => void events.off(name, untyped)
    },
    setNavigationPolicy: unsupported,
    setResourcePolicy: unsupported,
    capture: unsupported,
    injectInput: unsupported,
    contentSize: unsupported,
    process: unsupported,
    terminate: unsupported,
    openDeveloperTools: unsupported,
  }
  function destroy(): void {
    // Set before the event goes out, so that a `destroyed` listener already finds `isDestroyed()`
    // true.
    destroyed = true
    events.emit('destroyed')
  }
  const loadChildFrame = () => events.emit('navigation', { url, isMainFrame: false, isSameDocument: false })
  return { sender, pushed, loadChildFrame, destroy }
}

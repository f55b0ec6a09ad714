import type { HostMessages, HostPage, MessageEvent } from '#desktop/host.ts'
import type { EventChannel, MessageChannel, RequestChannel, SyncChannel } from '#shared/bridge/channel.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { codedError } from '#shared/kit/errors.ts'

/** Who sent a message: `sender` is the page, `frame` the document in it. */
export type PageEvent = MessageEvent

/** The arguments are `unknown` on purpose: the sender is trusted, what it sends is read by the handler. */
export type Handler<Answer> = (event: PageEvent, ...args: unknown[]) => Answer | Promise<Answer>

export interface ListenerOptions {
  /** Used up by the first trusted message. */
  readonly once?: boolean
  /** Called before the listeners that are there already. */
  readonly first?: boolean
}

/** The only way to hear a page. Every registration gives back its own removal. */
export interface Registrar {
  readonly handle: <Answer>(channel: RequestChannel<never, Answer>, handler: Handler<NoInfer<Answer>>) => Release
  readonly handleOnce: <Answer>(channel: RequestChannel<never, Answer>, handler: Handler<NoInfer<Answer>>) => Release
  readonly handleSync: <Answer>(channel: SyncChannel<never, Answer>, handler: Handler<NoInfer<Answer>>) => Release
  readonly on: (
    channel: MessageChannel,
    listener: (event: PageEvent, ...args: unknown[]) => void,
    options?: ListenerOptions,
  ) => Release
}

export function createTrustedRegistrar(messages: HostMessages, allowsEvent: (event: PageEvent) => boolean): Registrar {
  function handle(name: string, handler: Handler<unknown>, once: boolean): Release {
    const remove = messages.handle(name, (event, ...args) => {
      if (!allowsEvent(event)) throw codedError('DESKTOP_IPC_SOURCE_FORBIDDEN')
      if (once) remove()
      return handler(event, ...args)
    })
    return remove
  }

  return Object.freeze<Registrar>({
    handle: ({ name }, handler) => handle(name, handler, false),
    handleOnce: ({ name }, handler) => handle(name, handler, true),
    handleSync: ({ name }, handler) =>
      messages.handleSync(name, (event, ...args) => allowsEvent(event) && handler(event, ...args)),
    on({ name }, listener, { once = false, first = false } = {}) {
      const guarded = (event: PageEvent, ...args: unknown[]): void => {
        if (!allowsEvent(event)) return
        if (once) remove()
        listener(event, ...args)
      }
      const remove = messages.listen(name, guarded, { first })
      return remove
    },
  })
}

/** Pushes an event to a page that still exists, and says whether it went out. */
export function pushEvent<Payload>(
  page: Pick<HostPage, 'isDestroyed' | 'send'>,
  channel: EventChannel<Payload>,
  payload: NoInfer<Payload>,
): boolean {
  return !page.isDestroyed() && page.send(channel.name, payload)
}

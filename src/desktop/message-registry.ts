/*
 * Keeps the application's message handlers and delivers messages to them by name in three ways.
 * Requests and synchronous calls each have at most one handler per name and return its result,
 * while sent messages go to any number of listeners and return nothing. The registration functions
 * and the delivery functions share the same maps.
 */
import { codedError } from '#shared/kit/errors.ts'
import { reportFailure } from './emitter.ts'
import type { HostMessages, MessageEvent, MessageHandler } from './host.ts'

type Delivery<Outcome> = (event: MessageEvent, name: string, args: readonly unknown[]) => Outcome

export interface MessageRegistry {
  readonly messages: HostMessages
  readonly request: Delivery<Promise<unknown>>
  readonly callSync: Delivery<unknown>
  readonly send: Delivery<void>
}

function registerOnly(handlers: Map<string, MessageHandler>): HostMessages['handle'] {
  return (name, handler) => {
    if (handlers.has(name)) throw codedError('DESKTOP_HANDLER_DUPLICATE', name)
    handlers.set(name, handler)
    return () => {
      // Releasing twice, or after another handler has taken the name, must not remove that other
      // handler.
      if (handlers.get(name) === handler) handlers.delete(name)
    }
  }
}

export function createMessageRegistry(): MessageRegistry {
  const requestHandlers = new Map<string, MessageHandler>()
  const syncHandlers = new Map<string, MessageHandler>()
  const listeners = new Map<string, readonly { readonly listener: MessageHandler }[]>()

  const listen: HostMessages['listen'] = (name, listener, options) => {
    // The wrapper gives each registration an identity, so a listener added twice can be released
    // one registration at a time.
    const entry = { listener }
    const others = listeners.get(name) ?? []
    // Lists are replaced, never changed in place, so a listener that registers or releases during
    // a send does not disturb the running loop.
    listeners.set(name, options?.first ? [entry, ...others] : [...others, entry])
    return () => void listeners.set(name, listeners.get(name)?.filter((other) => other !== entry) ?? [])
  }

  return Object.freeze<MessageRegistry>({
    messages: Object.freeze({ handle: registerOnly(requestHandlers), handleSync: registerOnly(syncHandlers), listen }),
    async request(event, name, args) {
      const handler = requestHandlers.get(name)
      // As the method is async, a missing handler rejects the promise instead of throwing at the
      // caller.
      if (!handler) throw codedError('DESKTOP_HANDLER_MISSING', name)
      return handler(event, ...args)
    },
    callSync(event, name, args) {
      const handler = syncHandlers.get(name)
      return handler ? handler(event, ...args) : false
    },
    send(event, name, args) {
      for (const { listener } of listeners.get(name) ?? []) {
        // The async wrapper catches both a throw and a rejected promise, so one failing listener
        // does not stop the next.
        void (async () => listener(event, ...args))().catch(reportFailure)
      }
    },
  })
}

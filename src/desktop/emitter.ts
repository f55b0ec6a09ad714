/*
 * Keeps one set of listeners per event name and calls them synchronously in the order they
 * subscribed; what one of them throws goes to the console.
 */
import type { EventTable, Subscribe } from './host.ts'

export interface Emitter<Events extends EventTable<Events>> {
  readonly on: Subscribe<Events>
  readonly emit: <Name extends keyof Events>(name: Name, ...args: Events[Name]) => void
}

export function reportFailure(error: unknown): void {
  console.error('Desktop host:', error)
}

/** A listener that fails is reported and never keeps the others, or the host's own clean-up, from running. */
export function createEmitter<Events extends EventTable<Events>>(): Emitter<Events> {
  const listeners: { [Name in keyof Events]?: Set<{ listener: (...args: Events[Name]) => void }> } = {}

  return Object.freeze<Emitter<Events>>({
    on(name, listener) {
      // A fresh wrapper for each call lets one function subscribe twice, and each release removes
      // its own entry alone.
      const subscription = { listener }
      const subscriptions = (listeners[name] ??= new Set())
      subscriptions.add(subscription)
      return () => void subscriptions.delete(subscription)
    },
    emit(name, ...args) {
      // Walks a copy: listeners added during the event wait for the next one.
      for (const { listener } of Array.from(listeners[name] ?? [])) {
        try {
          listener(...args)
        } catch (error) {
          reportFailure(error)
        }
      }
    },
  })
}

/*
 * Attaches listeners in bulk and hands back the function that undoes it; several such functions
 * can be merged into one. The caller must keep the result and call it when done.
 */
import type { Release } from '#shared/kit/disposal.ts'

export type Handlers = { readonly [Type in keyof WindowEventMap]?: (event: WindowEventMap[Type]) => void }

/** Adds a table of listeners and answers the function that removes them all. */
export function listen(target: EventTarget, handlers: Handlers, options: AddEventListenerOptions = {}): Release {
  // Read once, so removal uses the same handlers even if the table changes later.
  const entries = Object.entries(handlers) as [string, EventListener][]
  for (const [type, handler] of entries) target.addEventListener(type, handler, options)
  return () => {
    for (const [type, handler] of entries) target.removeEventListener(type, handler, options)
  }
}

export function releaseAll(...releases: Release[]): Release {
  return () => {
    // Runs in the order given; one that throws keeps the later ones from running.
    for (const release of releases) release()
  }
}

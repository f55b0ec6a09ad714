/*
 * Tracks open windows and decides when the application has run out of them. Windows on the screen
 * are in both sets, hidden ones only in `live`, so a hidden window never holds up the end. A
 * window's `closed` event drives the bookkeeping, which ends in either the exit or an
 * announcement, depending on whether quitting has begun.
 */
import type { Emitter } from './emitter.ts'
import type { ApplicationEvents, HiddenPageOptions, HostWindow, HostWindows, WindowOptions } from './host.ts'

export interface WindowRegistryNeeds {
  readonly open: (options: WindowOptions, pageId: number) => HostWindow
  readonly openHidden: (options: HiddenPageOptions, pageId: number) => HostWindow
  readonly events: Emitter<ApplicationEvents>
  /** Ends the process; called when quitting has closed the last window. */
  readonly exit: (status: number) => void
}

export interface WindowRegistry {
  readonly windows: HostWindows
  readonly quit: () => void
  /** Destroys the windows on the screen without announcing that the last one has closed. */
  readonly abandonWindows: () => void
}

export function createWindowRegistry({ open, openHidden, events, exit }: WindowRegistryNeeds): WindowRegistry {
  const live = new Set<HostWindow>()
  const onScreen = new Set<HostWindow>()
  let lastPageId = 0
  let quitting = false

  function forget(window: HostWindow): void {
    live.delete(window)
    // `delete` gives false for a hidden or abandoned window, so closing one of those announces
    // nothing.
    if (!onScreen.delete(window) || onScreen.size > 0) return
    // The owner's own `closed` listeners were added after this one and must run first.
    queueMicrotask(() => {
      // Checked again because a `closed` listener may have opened another window in the meantime.
      if (onScreen.size > 0) return
      if (quitting) exit(0)
      else events.emit('all-windows-closed')
    })
  }

  function keep(window: HostWindow): HostWindow {
    live.add(window)
    window.on('closed', () => forget(window))
    return window
  }

  return Object.freeze<WindowRegistry>({
    windows: Object.freeze<HostWindows>({
      open(options) {
        // Both kinds of window draw on one counter, so page ids start at 1 and do not repeat.
        const window = keep(open(options, (lastPageId += 1)))
        onScreen.add(window)
        return window
      },
      openHidden: (options) => keep(openHidden(options, (lastPageId += 1))),
      all: () => [...live],
      ofPage: (page) => [...live].find((window) => window.page === page) ?? null,
    }),
    quit() {
      quitting = true
      events.emit('before-quit')
      if (onScreen.size === 0) exit(0)
      // Iterates over a copy, since closing removes windows from the set. A window that stays open
      // holds back the exit until it closes.
      for (const window of Array.from(onScreen)) window.close()
    },
    abandonWindows() {
      const abandoned = Array.from(onScreen)
      // Emptied before destroying, so that forget finds nothing to delete and stays silent; the
      // exit for a quit under way therefore has to come from here.
      onScreen.clear()
      for (const window of abandoned) window.destroy()
      if (quitting) exit(0)
    },
  })
}

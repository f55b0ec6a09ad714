import { CANVAS_ATTRIBUTES } from '#pages/canvas/engine/constants.ts'
import { onElementEvent, type MediaEntry } from './media-entry.ts'

interface LegacyFullscreen {
  readonly webkitEnterFullscreen?: () => void
}

export interface MediaFullscreen {
  /** Follows the element into and out of fullscreen, whoever asked for it. */
  readonly watch: (entry: MediaEntry) => void
  readonly request: (entry: MediaEntry) => Promise<boolean>
}

async function enterFullscreen(element: HTMLMediaElement & LegacyFullscreen): Promise<boolean> {
  if (typeof element.requestFullscreen === 'function') await element.requestFullscreen()
  else if (element.webkitEnterFullscreen) element.webkitEnterFullscreen()
  else return false
  return true
}

export function createMediaFullscreen(onChange: (entry: MediaEntry) => void): MediaFullscreen {
  function mark(entry: MediaEntry, fullscreen: boolean): void {
    const { element } = entry
    entry.fullscreen = fullscreen
    // The canvas's control bar is out of sight there, and presses and keys must not work the unseen canvas.
    element.controls = fullscreen
    element.toggleAttribute(CANVAS_ATTRIBUTES.ignoreGesture, fullscreen)
    if (fullscreen) element.focus({ preventScroll: true })
    onChange(entry)
  }

  return Object.freeze<MediaFullscreen>({
    watch(entry) {
      onElementEvent(entry, 'fullscreenchange', () => mark(entry, document.fullscreenElement === entry.element))
      onElementEvent(entry, 'webkitbeginfullscreen', () => mark(entry, true))
      onElementEvent(entry, 'webkitendfullscreen', () => mark(entry, false))
    },
    async request(entry) {
      const epoch = (entry.fullscreenRequestEpoch += 1)
      entry.fullscreenRequestPending = true
      const shown = await enterFullscreen(entry.element).catch(() => document.fullscreenElement === entry.element)
      // Releasing an entry moves its epoch too.
      if (entry.fullscreenRequestEpoch !== epoch) return false
      entry.fullscreenRequestPending = false
      mark(entry, shown)
      return shown
    },
  })
}

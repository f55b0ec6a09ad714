import type { HostLine } from './contract.ts'

/** Keeps the page where it is and alone, and makes every attempt to close its window known to the host. */
export function guardNavigation(host: HostLine): void {
  interface NavigateEvent extends Event {
    readonly destination: { readonly url: string; readonly sameDocument: boolean }
    readonly downloadRequest: string | null
  }
  let leaving = false

  function requestWindow(address: string | URL = ''): null {
    if (URL.canParse(address, location.href)) host.call('send', 'open-requested', new URL(address, location.href).href)
    return null
  }

  function onLinkClick(event: MouseEvent): void {
    const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement)
    if (!link?.href || link.hasAttribute('download') || event.defaultPrevented || event.button > 1) return
    if (link.target !== '_blank' && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey) return
    event.preventDefault()
    requestWindow(link.href)
  }

  // Some navigations (to a blank or an in-memory document) make no request that the host could refuse.
  function onNavigate(event: Event): void {
    const { destination, downloadRequest } = event as NavigateEvent
    if (destination.sameDocument || downloadRequest !== null) return
    leaving = host.call('sync', 'may-navigate', destination.url) === true
    if (!leaving) event.preventDefault()
  }

  function onBeforeUnload(event: Event): void {
    if (leaving) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }

  window.open = requestWindow
  addEventListener('click', onLinkClick)
  addEventListener('auxclick', onLinkClick)
  addEventListener('beforeunload', onBeforeUnload, true)
  ;(window as { navigation?: EventTarget }).navigation?.addEventListener('navigate', onNavigate)
}

/** No content policy binds them: through one, a frame could send out what the page has shown it. */
export function removePeerConnections(): void {
  for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) Reflect.deleteProperty(globalThis, name)
}

/** Takes away what would give the browser away: its shortcuts, its zoom, its context menu, opening dropped files. */
export function guardBrowserGestures(): void {
  const EDITING_KEY = /^([acvxyz]|Arrow.+|Home|End|Backspace|Delete|Insert|Enter)$/i
  const isMac = navigator.userAgent.includes('Macintosh')

  /** The page's own listeners still see the event as untouched. */
  function preventQuietly(event: Event): void {
    let preventedByPage = false
    event.preventDefault()
    Object.defineProperties(event, {
      defaultPrevented: { get: () => preventedByPage },
      preventDefault: { value: () => void (preventedByPage = true) },
    })
  }

  function isBrowserShortcut({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
    if (/^(F\d+|Browser.+)$/.test(key)) return !altKey
    if (key === 'Escape') return shiftKey
    if (isMac) return metaKey && (altKey || !(EDITING_KEY.test(key) || /^[qhm]$/.test(key)))
    if (altKey) return !ctrlKey && /^(ArrowLeft|ArrowRight|Home)$/.test(key)
    return ctrlKey && (!EDITING_KEY.test(key) || (shiftKey && /^([ac]|Delete)$/i.test(key)))
  }

  function guard<Name extends keyof WindowEventMap>(name: Name, applies: (event: WindowEventMap[Name]) => boolean) {
    const listener = (event: WindowEventMap[Name]) => event.isTrusted && applies(event) && preventQuietly(event)
    addEventListener(name, listener, { capture: true, passive: false })
  }

  guard('keydown', isBrowserShortcut)
  guard('wheel', (event) => event.ctrlKey)
  guard('contextmenu', () => true)
  guard('dragover', (event) => event.dataTransfer?.types.includes('Files') ?? false)
}

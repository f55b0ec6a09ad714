/*
 * Tells the host about the page's window events and does the work of a missing system frame. The
 * host's frame state decides whether title bar and edges react at all. A press there starts a
 * grab, moves report their distance from its start, and a release ends it. The pointer listeners
 * run in the capture phase, ahead of the page's own listeners on inner elements.
 */
import type { FrameState, HostLine, PageSettings, ResizeEdge } from './contract.ts'

/** The window takes its title and icon from the document, and only the document hears that the window changed. */
export function reportWindow(host: HostLine, { title, iconUrl }: PageSettings): void {
  addEventListener('DOMContentLoaded', () => {
    if (title !== undefined) document.title = title
    if (iconUrl) document.head.append(Object.assign(document.createElement('link'), { rel: 'icon', href: iconUrl }))
    // A frame callback runs before its frame is painted; the timeout puts the message after it.
    requestAnimationFrame(() => setTimeout(() => host.call('send', 'first-frame')))
  })
  for (const name of ['resize', 'focus', 'blur', 'visibilitychange']) {
    addEventListener(name, () => host.call('send', 'window-changed'))
  }
  addEventListener('fullscreenchange', () => document.fullscreenElement && host.call('send', 'entered-full-screen'))
}

/** Without the system's frame, the page's title bar moves the window and its outermost pixels resize it. */
export function standInForFrame(host: HostLine, settings: PageSettings): void {
  const EDGE_PIXELS = 4
  const CORNER_PIXELS = 12
  const DRAG_THRESHOLD = 3
  const CONTROLS = 'button, a, input, select, textarea, [role="button"], [role="tab"], [contenteditable]'
  const cursorSheet = new CSSStyleSheet()
  let state: FrameState = { frameless: false, edgesResize: false }
  let hoveredEdge: ResizeEdge | null = null
  let grab: { x: number; y: number; moved: boolean } | null = null

  function publishState(): void {
    // The root element may not exist yet when a state arrives, hence the second attempt at each
    // `readystatechange`.
    document.documentElement?.setAttribute(settings.frameAttribute, state.frameless ? 'none' : 'system')
  }

  function edgeWithin(reach: number, { clientX, clientY }: MouseEvent): string {
    const vertical = clientY < reach ? 'n' : clientY >= innerHeight - reach ? 's' : ''
    return vertical + (clientX < reach ? 'w' : clientX >= innerWidth - reach ? 'e' : '')
  }

  function edgeAt(event: MouseEvent): ResizeEdge | null {
    // The narrow reach decides whether there is an edge, the wide one which. At x 2, y 10 the
    // pointer is within 4 pixels of the left only, but within 12 of the top too, so it gets `nw`.
    // Corners are thus easier to hit without making the edges thicker.
    if (!state.edgesResize || !edgeWithin(EDGE_PIXELS, event)) return null
    return edgeWithin(CORNER_PIXELS, event) as ResizeEdge
  }

  function isTitleBar(event: Event): boolean {
    // The path runs from the innermost element outward and the first one with a say decides, so a
    // button inside a drag region still works as a button.
    for (const element of state.frameless ? event.composedPath() : []) {
      if (!(element instanceof Element)) continue
      const region = getComputedStyle(element).getPropertyValue('-webkit-app-region')
      if (region === 'no-drag' || element.matches(CONTROLS)) return false
      if (region === 'drag') return true
    }
    return false
  }

  function showCursor(edge: ResizeEdge | null): void {
    if (edge === hoveredEdge) return
    hoveredEdge = edge
    // The page's own adopted sheets are kept, whatever it has added since the last change.
    const others = document.adoptedStyleSheets.filter((sheet) => sheet !== cursorSheet)
    if (edge) cursorSheet.replaceSync(`* { cursor: ${edge}-resize !important }`)
    document.adoptedStyleSheets = edge ? [...others, cursorSheet] : others
  }

  function onPointerDown(event: PointerEvent): void {
    if (event.button !== 0) return
    const edge = edgeAt(event)
    if (!edge && !isTitleBar(event)) return
    // A press on an edge is hidden from the page's later listeners; one on the title bar still
    // reaches them.
    if (edge) event.stopImmediatePropagation()
    event.preventDefault()
    // Screen coordinates, because client coordinates would shift with the window that is being
    // moved.
    grab = { x: event.screenX, y: event.screenY, moved: false }
    host.call('send', 'grab-window', edge)
  }

  function onPointerMove(event: PointerEvent): void {
    // A move without buttons ends a grab whose release never arrived here.
    if (event.buttons === 0) grab = null
    if (!grab) return showCursor(event.buttons === 0 ? edgeAt(event) : null)
    const [deltaX, deltaY] = [Math.round(event.screenX - grab.x), Math.round(event.screenY - grab.y)]
    // Once passed, the threshold no longer applies, so dragging back to the start is reported too.
    // An offset of 2 and 2 is about 2.8 and does not count yet; 3 and 0 does.
    grab.moved ||= Math.hypot(deltaX, deltaY) >= DRAG_THRESHOLD
    if (grab.moved) host.call('send', 'drag-window', deltaX, deltaY)
  }

  host.onFrameState((next) => {
    state = next
    publishState()
  })
  document.addEventListener('readystatechange', publishState)
  addEventListener('pointerdown', onPointerDown, true)
  addEventListener('pointermove', onPointerMove, true)
  addEventListener('pointerup', () => (grab = null), true)
  // A title bar that toggles by itself says so by preventing the default.
  addEventListener('dblclick', (event) => {
    if (!event.defaultPrevented && isTitleBar(event)) host.call('send', 'toggle-maximized')
  })
}

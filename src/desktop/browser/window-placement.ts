/*
 * Keeps a synchronous picture of a window's state in step with the browser, and works out
 * rectangles for drags and displays. A state command adopts the wanted state at once and queues
 * the browser calls that bring it about. Each finished command schedules a `refresh`, which reads
 * the real window and corrects the picture if the system did not follow. What is read counts only
 * while no command is pending or settling, so a late report cannot undo a fresh command.
 */
import { createQueue } from '#shared/kit/waiting.ts'
import type { Emitter } from '../emitter.ts'
import type { Display, Rectangle, Size, WindowEvents } from '../host.ts'
import type { ResizeEdge } from '../page-side/contract.ts'
import type { Session } from './connection.ts'
import type { PageTarget } from './page.ts'
import type { ScreenInfo, WindowBounds, WindowState } from './protocol.ts'

export interface PlacementState {
  readonly minimized: boolean
  readonly maximized: boolean
  readonly fullScreen: boolean
}

/** Where a window is and in which state. Commands change `state` at once; what the user does is read afterwards. */
export interface Placement {
  readonly state: () => PlacementState
  readonly change: (change: Partial<PlacementState>) => void
  readonly bounds: () => Promise<Rectangle>
  readonly setBounds: (bounds: Partial<Rectangle>) => Promise<void>
  readonly focus: () => void
  readonly refresh: () => void
}

export interface PlacementNeeds {
  readonly target: Promise<PageTarget>
  readonly minimumSize: Size
  readonly emit: Emitter<WindowEvents>['emit']
  readonly onStateChange: () => void
}

/** The system takes a moment to follow a command; until then it would still report the old state. */
const SETTLE_MS = 400

const toRectangle = ({ left, top, width, height }: WindowBounds): Rectangle => ({ x: left, y: top, width, height })

/**
 * Several flags can be true together and the first in this order wins. Minimised and maximised
 * gives 'minimized'; clearing `minimized` then gives 'maximized', so a restored window returns to
 * where it was.
 */
function toWindowState({ minimized, maximized, fullScreen }: PlacementState): WindowState {
  return minimized ? 'minimized' : fullScreen ? 'fullscreen' : maximized ? 'maximized' : 'normal'
}

export function createPlacement({ target, minimumSize, emit, onStateChange }: PlacementNeeds): Placement {
  const inOrder = createQueue()
  let state: PlacementState = { minimized: false, maximized: false, fullScreen: false }
  let lastSize = ''
  let commandsUnderWay = 0
  let settling: NodeJS.Timeout | undefined

  // Waits for the target, so it rejects if the window is destroyed before being placed. The
  // returned `set` acts on the same window that was read.
  async function read(): Promise<{ bounds: WindowBounds; set: (bounds: Partial<WindowBounds>) => Promise<unknown> }> {
    const { engine, targetId } = await target
    const { windowId, bounds } = await engine.browser.send('Browser.getWindowForTarget', { targetId })
    return { bounds, set: (change) => engine.browser.send('Browser.setWindowBounds', { windowId, bounds: change }) }
  }

  function command(work: () => Promise<unknown>): Promise<void> {
    // Counted when queued and not when started, so that a reading taken in between does not
    // overwrite the state already adopted.
    commandsUnderWay += 1
    // A command fails only when the window has gone.
    return inOrder(work).then(finishCommand, finishCommand)
  }

  function finishCommand(): void {
    commandsUnderWay -= 1
    // A later command restarts the wait: two that finish 100 ms apart lead to one refresh, 400 ms
    // after the second.
    clearTimeout(settling)
    settling = setTimeout(() => {
      // Must be cleared before `refresh`, because `observe` ignores the state while a timer is
      // set.
      settling = undefined
      refresh()
    }, SETTLE_MS).unref()
  }

  function adopt(next: PlacementState): void {
    const before = state
    // Assigned before the callback and the events, whose receivers read `state()`. `onStateChange`
    // compares the effective state only: a maximised flag changed while minimised emits its event
    // without that call.
    state = next
    if (toWindowState(before) !== toWindowState(next)) onStateChange()
    if (before.minimized !== next.minimized) emit(next.minimized ? 'minimized' : 'restored')
    if (before.maximized !== next.maximized) emit(next.maximized ? 'maximized' : 'unmaximized')
  }

  // The browser goes from one special state to another only by way of the normal one.
  async function enterState(wanted: WindowState): Promise<void> {
    const { bounds, set } = await read()
    if (bounds.windowState === wanted) return
    // Maximised goes directly to minimised or full screen. From full screen to maximised, 'normal'
    // is sent first and then 'maximized'. Maximised to normal takes one call, while minimised to
    // normal sends 'normal' twice.
    const isDirect = bounds.windowState === 'normal' || (bounds.windowState === 'maximized' && wanted !== 'normal')
    if (!isDirect) await set({ windowState: 'normal' })
    if (wanted !== 'normal' || bounds.windowState !== 'maximized') await set({ windowState: wanted })
  }

  function setBounds({ x, y, width, height }: Partial<Rectangle>): Promise<void> {
    // An omitted side stays undefined and is left as it is. With a minimum width of 200, a request
    // for 50 becomes 200.
    const size = {
      width: width && Math.max(width, minimumSize.width),
      height: height && Math.max(height, minimumSize.height),
    }
    return command(async () => (await read()).set({ left: x, top: y, ...size }))
  }

  function observe({ windowState, width, height }: WindowBounds): void {
    const size = `${width} ${height}`
    const wasResized = lastSize !== size
    lastSize = size
    // During a command and the 400 ms after it only the size is taken in; the state may still be
    // the old one.
    if (commandsUnderWay === 0 && !settling) {
      const minimized = windowState === 'minimized'
      const fullScreen = windowState === 'fullscreen'
      // The browser reports one state at a time, so while minimised or full screen the earlier
      // maximised flag is kept.
      adopt({
        minimized,
        fullScreen,
        maximized: minimized || fullScreen ? state.maximized : windowState === 'maximized',
      })
      const isTooSmall = width < minimumSize.width || height < minimumSize.height
      // Grows a window that was resized below the minimum. Requiring a new size prevents an
      // endless loop when the system refuses: the next reading shows the same size and sends
      // nothing.
      if (wasResized && isTooSmall && windowState === 'normal') void setBounds({ width, height })
    }
    if (wasResized) emit('resized')
  }

  function refresh(): void {
    read().then(
      ({ bounds }) => observe(bounds),
      () => {},
    )
  }

  return Object.freeze<Placement>({
    state: () => state,
    change(change) {
      const next = { ...state, ...change }
      // Compared before adopting, while `state` is still the old one. Maximising a minimised
      // window sends nothing and only records the flag, which the later restore carries out.
      if (toWindowState(next) !== toWindowState(state)) void command(() => enterState(toWindowState(next)))
      adopt(next)
    },
    // Goes through the queue so that it reports the bounds after the commands given before it.
    bounds: () => inOrder(async () => toRectangle((await read()).bounds)),
    setBounds,
    focus: () => void command(async () => (await target).session.send('Page.bringToFront', {})),
    refresh,
  })
}

/** The bounds of a window whose title bar (no edge) or edge has been dragged this far. */
export function draggedBounds(
  start: Rectangle,
  edge: ResizeEdge | null,
  delta: { x: number; y: number },
  minimum: Size,
): Rectangle {
  if (!edge) return { ...start, x: start.x + delta.x, y: start.y + delta.y }
  // Moving a low edge outwards is a negative distance, hence the sign. Dragging 'w' by 30 from x
  // 100 and width 400 gives width 370 and x 130, so the right edge stays at 500. With a minimum of
  // 200, dragging by 350 stops at width 200 and x 300.
  const growth = (low: string, high: string, by: number) => (edge.includes(low) ? -by : edge.includes(high) ? by : 0)
  const width = Math.max(minimum.width, start.width + growth('w', 'e', delta.x))
  const height = Math.max(minimum.height, start.height + growth('n', 's', delta.y))
  return {
    x: edge.includes('w') ? start.x + start.width - width : start.x,
    y: edge.includes('n') ? start.y + start.height - height : start.y,
    width,
    height,
  }
}

const OWN_SCREEN = `({ id: '0', isPrimary: true, devicePixelRatio, left: 0, top: 0, width: screen.width, height: screen.height,
  availLeft: screen.availLeft, availTop: screen.availTop, availWidth: screen.availWidth, availHeight: screen.availHeight })`

/** Older browsers tell only of the screen that the page is on. */
export async function readDisplays(session: Session): Promise<Display[]> {
  // If the browser rejects the command, the page's own `screen` is read into an object with the
  // same fields, giving one display placed at 0, 0.
  const screens = await session.send('Emulation.getScreenInfos', {}).then(
    ({ screenInfos }) => screenInfos,
    async () => [
      (await session.send('Runtime.evaluate', { expression: OWN_SCREEN, returnByValue: true })).result
        .value as ScreenInfo,
    ],
  )
  return screens.map((screen) => ({
    id: screen.id,
    isPrimary: screen.isPrimary,
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
    scaleFactor: screen.devicePixelRatio,
  }))
}

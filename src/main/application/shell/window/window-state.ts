/*
 * Maximizes the main window and brings it back to its default size, allowing for a system that
 * changes window states with a delay. Both operations measure the window against the work area of
 * its display. Maximizing waits for events and checks after a quiet moment, while restoring places
 * the window at once and, if it was enlarged, a second time.
 */
import type { HostDisplays, HostWindow, Rectangle } from '#desktop/host.ts'
import { canvasPerformanceWindowOptions } from '#main/measuring/window/window-profile.ts'
import { firstOutcome } from '../first-outcome.ts'

export const DEFAULT_WINDOW_SIZE = canvasPerformanceWindowOptions(null)
const REAPPLY_AFTER_MS = 80
const SETTLE_AFTER_MS = 72
const WORK_AREA_TOLERANCE = 24

export interface WindowState {
  /** Answers whether the window ended maximized, as soon as it fills its work area or the limit has passed. */
  readonly maximizeWindowAndWait: (window: HostWindow | null, limitMs?: number) => Promise<boolean>
  /** Back to the centred default size. */
  readonly restoreSignedOutWindow: (window: HostWindow | null) => Promise<void>
}

export function createAppWindowStateController(displays: Pick<HostDisplays, 'matching'>): WindowState {
  /** Null when the window went away meanwhile. */
  async function measure(window: HostWindow): Promise<{ bounds: Rectangle; workArea?: Rectangle } | null> {
    try {
      const bounds = await window.bounds()
      return { bounds, workArea: (await displays.matching(bounds))?.workArea }
    } catch {
      return null
    }
  }

  async function applyDefaultBounds(window: HostWindow): Promise<void> {
    const area = (await measure(window))?.workArea
    // Without a known work area the size is still set, but no position is given.
    if (!area) return window.setBounds(DEFAULT_WINDOW_SIZE)
    // The size is cut to the work area before centring. For an area of 1400 by 800 at 5, 30, a
    // default of 1500 by 920 becomes 1400 by 800 and lands at 5, 30.
    const width = Math.min(DEFAULT_WINDOW_SIZE.width, area.width)
    const height = Math.min(DEFAULT_WINDOW_SIZE.height, area.height)
    const x = Math.round(area.x + (area.width - width) / 2)
    const y = Math.round(area.y + (area.height - height) / 2)
    window.setBounds({ x, y, width, height })
  }

  async function fillsWorkArea(window: HostWindow): Promise<boolean> {
    const measured = await measure(window)
    if (!measured || !window.isMaximized()) return false
    // When no display matches, the window is compared with itself, so the shortfall is 0 and being
    // maximized suffices.
    const { bounds, workArea = bounds } = measured
    const shortfall = Math.max(Math.abs(bounds.width - workArea.width), Math.abs(bounds.height - workArea.height))
    // Against a work area of 1920 by 1040, a window of 1900 by 1040 falls short by 20 and passes;
    // one of 1890 by 1040 falls short by 30 and does not.
    return shortfall <= WORK_AREA_TOLERANCE
  }

  return Object.freeze<WindowState>({
    async restoreSignedOutWindow(window) {
      if (!window || window.isDestroyed()) return
      // Read before the next two calls, which end the very states it asks about.
      const wasEnlarged = window.isFullScreen() || window.isMaximized()
      window.setFullScreen(false)
      window.unmaximize()
      await applyDefaultBounds(window)
      // The system may still be leaving that state, and would then undo the first attempt.
      if (wasEnlarged) setTimeout(() => void applyDefaultBounds(window), REAPPLY_AFTER_MS)
    },

    async maximizeWindowAndWait(window, limitMs = 700) {
      if (!window || window.isDestroyed()) return false
      return firstOutcome<boolean>(({ finish, keep, after }) => {
        let cancelCheck = (): void => {}
        const checkWhenSettled = (): void => {
          // Each event restarts the wait, so the measurement happens once the window has been
          // quiet for 72 ms and not halfway through an animation.
          cancelCheck()
          cancelCheck = after(SETTLE_AFTER_MS, () => void fillsWorkArea(window).then((fills) => fills && finish(true)))
        }
        keep(window.on('maximized', checkWhenSettled))
        keep(window.on('resized', checkWhenSettled))
        // At the limit the maximized state alone decides, even if the bounds never matched the
        // work area.
        after(limitMs, () => finish(window.isMaximized()))
        if (!window.isMaximized()) window.maximize()
        // A window that is already maximized may send no event, so the first check is started by
        // hand.
        checkWhenSettled()
      })
    },
  })
}

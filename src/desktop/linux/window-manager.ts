/*
 * Finds a process's new top-level window through the X11 window manager and returns controls for
 * its frame, stacking and taskbar entry. A claim polls the window manager's client list until an
 * unclaimed window of the process turns up, then remembers it. Claims share one X11 connection and
 * run through a queue, so that two of them cannot settle on the same window.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { createQueue } from '#shared/kit/waiting.ts'
import { connectX11, type X11 } from './x11.ts'

/** What the browser cannot do to its own window. */
export interface NativeWindow {
  readonly removeFrame: () => Promise<void>
  readonly setAbove: (above: boolean) => void
  readonly setInTaskbar: (inTaskbar: boolean) => void
}

export interface WindowManager {
  /** The process's window that nobody has claimed yet; null where no X11 window manager has it. */
  readonly claimNewWindow: (pid: number) => Promise<NativeWindow | null>
}

const POLL_MS = 10
/**
 * 300 rounds with pauses of 10 ms give a window at least 3 seconds to appear; the 30 rounds below
 * give a frame 0.3 seconds to go.
 */
const APPEAR_POLLS = 300
const UNFRAME_POLLS = 30
// Only the third field, the decorations, is declared valid, and it is empty.
const NO_DECORATIONS = [2, 0, 0, 0, 0]

/**
 * Only undefined means "not yet"; null or false would end the polling as a result.
 */
async function poll<Value>(rounds: number, look: () => Promise<Value | undefined>): Promise<Value | undefined> {
  for (let round = 0; round < rounds; round += 1) {
    const found = await look()
    if (found !== undefined) return found
    await delay(POLL_MS)
  }
  return undefined
}

function nativeWindow(x11: X11, window: number): NativeWindow {
  async function setState(name: string, present: boolean): Promise<void> {
    // The first value is the action, 1 to add the state and 0 to remove it. Window managers expect
    // this request as a message, not as a direct write to the property.
    await x11.tellWindowManager(window, '_NET_WM_STATE', [Number(present), await x11.atom(name), 0, 1])
  }
  const isUnframed = async () =>
    (await x11.readProperty(window, '_NET_FRAME_EXTENTS')).every((side) => side === 0) || undefined

  return Object.freeze<NativeWindow>({
    async removeFrame() {
      await x11.writeProperty(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', NO_DECORATIONS)
      // Bounds set before the frame has gone would be off by its height.
      await poll(UNFRAME_POLLS, isUnframed)
    },
    setAbove: (above) => void setState('_NET_WM_STATE_ABOVE', above),
    setInTaskbar: (inTaskbar) => void setState('_NET_WM_STATE_SKIP_TASKBAR', !inTaskbar),
  })
}

export function createWindowManager(): WindowManager {
  const usesX11 = process.platform === 'linux' && !process.env['WAYLAND_DISPLAY']
  const oneAtATime = createQueue()
  // Keyed by process and window, since X11 can give the id of a closed window to another process
  // later.
  const claimed = new Set<string>()
  let connection: Promise<X11 | null> | undefined

  async function claimNewWindow(pid: number): Promise<NativeWindow | null> {
    // The promise itself is kept, so simultaneous claims share one attempt, and a failed one stays
    // null for later claims.
    const x11 = usesX11 ? await (connection ??= connectX11().catch(() => null)) : null
    if (!x11 || (await x11.readProperty(x11.root, '_NET_SUPPORTING_WM_CHECK')).length === 0) return null
    const window = await poll(APPEAR_POLLS, async () => {
      const windows = (await x11.readProperty(x11.root, '_NET_CLIENT_LIST')).filter(
        (id) => !claimed.has(`${pid} ${id}`),
      )
      const owners = await Promise.all(windows.map((id) => x11.readProperty(id, '_NET_WM_PID')))
      // The client list runs from oldest to newest window, so the last match is the newest. Owners
      // line up with windows by index.
      return windows.findLast((_, index) => owners[index]?.[0] === pid)
    })
    if (window === undefined) return null
    claimed.add(`${pid} ${window}`)
    return nativeWindow(x11, window)
  }

  return Object.freeze<WindowManager>({ claimNewWindow: (pid) => oneAtATime(() => claimNewWindow(pid)) })
}

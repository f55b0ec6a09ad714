/*
 * Opens the small frameless window that stays on top during an update, and answers what its page
 * asks. The page has no other way out than the bridge script, whose requests arrive at the
 * listeners registered here. Progress comes from a status file that is read anew for each request,
 * so its writer needs no connection to this process. Closing the window, by whichever request,
 * leads to the end of the application.
 */
import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { centredIn } from '#desktop/displays.ts'
import type { DesktopHost, HostWindow } from '#desktop/host.ts'
import { orNull } from '#shared/kit/records.ts'
import { UPDATE_WINDOW_SWITCHES } from '#shared/updates/window-status.ts'

export interface UpdateWindowOptions {
  readonly preview: boolean
  /** May be empty. */
  readonly statusPath: string
  readonly windowPath: string
}

export interface UpdateWindowNeeds {
  readonly application: Pick<DesktopHost['application'], 'quit'>
  readonly windows: Pick<DesktopHost['windows'], 'open'>
  readonly messages: DesktopHost['messages']
  readonly displays: DesktopHost['displays']
  readonly iconPath: string
  readonly options: UpdateWindowOptions
}

const TITLE = 'Tessary Hub正在更新'
/**
 * The page's style depends on these heights: 64 falls under its rule for at most 76 pixels, which
 * hides the version and the detail, while 122 is above all of its height limits.
 */
const SIZE = { width: 432, height: 122 }
const MINI_SIZE = { width: 286, height: 64 }
/** From the mini form's upper left corner to the lower right one of the screen. */
const MINI_REACH = { width: 374, height: 126 }

/**
 * The bridge script and the listeners both take their names from here, so that the two sides
 * cannot drift apart.
 */
const REQUESTS = {
  close: 'update-window:close',
  closePreview: 'update-window:close-preview',
  setMini: 'update-window:set-mini',
  readStatus: 'update-window:read-status',
}

/** All that the page sees of the system. */
const BRIDGE_SCRIPT = `
  const [preview = ''] = hostTransport.launchArguments
  Object.defineProperty(globalThis, 'tessaryUpdater', { value: Object.freeze({
    closeWindow: () => hostTransport.send('${REQUESTS.close}'),
    closePreview: () => hostTransport.send('${REQUESTS.closePreview}'),
    isPreview: () => preview === '${UPDATE_WINDOW_SWITCHES.preview}=1',
    readStatus() {
      try {
        return hostTransport.callSync('${REQUESTS.readStatus}')
      } catch {
        return null
      }
    },
    setMini: (mini) => hostTransport.send('${REQUESTS.setMini}', Boolean(mini)),
  }) })`

/** None while the file is missing or half written. */
const readStatus = (path: string): unknown => orNull(() => JSON.parse(readFileSync(path, 'utf8')) as unknown)

/** The only window of its process, which ends with it. */
export function createUpdateWindowApp(needs: UpdateWindowNeeds): HostWindow {
  const { application, messages, displays, options } = needs
  const window = needs.windows.open({
    title: TITLE,
    url: pathToFileURL(resolve(options.windowPath)).href,
    size: SIZE,
    minimumSize: MINI_SIZE,
    frameless: true,
    backgroundColor: '#14171b',
    iconPath: needs.iconPath,
    bridgeScript: BRIDGE_SCRIPT,
    launchArguments: [`${UPDATE_WINDOW_SWITCHES.preview}=${Number(options.preview)}`],
  })
  window.setResizable(false)
  window.setAlwaysOnTop(true)

  // The display is looked up on each call, since the window may have been moved to another one in
  // the meantime.
  async function setMini(mini: boolean): Promise<void> {
    const display = await displays.matching()
    const size = mini ? MINI_SIZE : SIZE
    // Without a display there is nothing to reckon a position from, so only the size changes.
    if (!display) return window.setBounds(size)
    const { workArea } = display
    if (!mini) return window.setBounds({ ...centredIn(workArea, size), ...size })
    // In a work area narrower than the reach, such as 360 against 374, the difference is negative
    // and 0 keeps the left edge in view.
    const x = Math.max(0, workArea.width - MINI_REACH.width)
    const y = Math.max(0, workArea.height - MINI_REACH.height)
    window.setBounds({ ...size, x, y })
  }

  // Handed over without its object, as is the quit function below, so neither may depend on its
  // receiver.
  messages.listen(REQUESTS.close, window.close)
  // The page chooses which request to send, but whether this is a preview is decided by the
  // options here.
  messages.listen(REQUESTS.closePreview, () => options.preview && window.close())
  messages.listen(REQUESTS.setMini, (_event, mini) => setMini(mini === true))
  messages.handleSync(REQUESTS.readStatus, () => readStatus(options.statusPath))
  // Showing the window earlier could let an empty frame be seen before the page is painted.
  window.on('first-frame', () => {
    window.show()
    window.focus()
  })
  window.on('closed', application.quit)
  return window
}

/*
 * Keeps one permission policy applied to a changing set of pages, and lends one of those pages to
 * the host for clipboard and display work. Pages enter through `add` and leave when destroyed.
 * Each of those departures, each 'hello' from a page and each new policy recomputes a browser-wide
 * grant, the union of what the policy allows the pages. A clipboard call widens that grant for its
 * own duration, runs a script in a page and then recomputes it.
 */
import { codedError } from '#shared/kit/errors.ts'
import { GRANTABLE_PERMISSIONS, HOST_UNAVAILABLE } from '../host.ts'
import type { ClipboardItems, Display, HostClipboard, HostPermissions, Permission, PermissionRequest } from '../host.ts'
import type { EngineSlot } from './engine.ts'
import type { BrowserPage } from './page.ts'
import { readDisplays } from './window-placement.ts'

/** What the host does through, or for, whichever pages are on the screen. */
export interface ScreenPages {
  readonly add: (page: BrowserPage) => void
  readonly permissions: HostPermissions
  readonly clipboard: HostClipboard
  readonly displays: () => Promise<readonly Display[]>
}

const BROWSER_PERMISSIONS: Partial<Record<Permission, string>> = {
  'clipboard-read': 'clipboardReadWrite',
  'clipboard-sanitized-write': 'clipboardSanitizedWrite',
}
const STANDARD_CLIPBOARD_TYPES = ['text/plain', 'text/html', 'image/png']
/**
 * Any type outside the standard list is written as a web custom format, so 'image/x' goes out as
 * 'web image/x' and `read` takes the prefix off again.
 */
const OWN_TYPE_PREFIX = 'web '

/**
 * Reads the first clipboard item only. Bytes travel as base64 because the result returns by value:
 * 'data:text/plain;base64,aGk=' is cut at the comma to 'aGk='.
 */
const READ_CLIPBOARD = `navigator.clipboard.read().then(([item]) => Promise.all((item?.types ?? []).map(async (type) => {
  const reader = new FileReader()
  reader.readAsDataURL(await item.getType(type))
  await new Promise((resolve) => (reader.onloadend = resolve))
  return [type, reader.result.split(',')[1] ?? '']
})))`

const writeClipboard = (entries: string[][]) => `navigator.clipboard.write([new ClipboardItem(Object.fromEntries(
  ${JSON.stringify(entries)}.map(([type, data]) => [type, new Blob([Uint8Array.from(atob(data), (c) => c.charCodeAt(0))], { type })])
))])`

export function createScreenPages(engines: EngineSlot): ScreenPages {
  const pages = new Set<BrowserPage>()
  // Every request is refused until `setPolicy` has been called.
  let policy = (_request: PermissionRequest) => false

  function allows({ page }: BrowserPage, permission: Permission): boolean {
    const requestingUrl = page.mainFrame()?.url()
    return requestingUrl !== undefined && policy({ page, permission, isMainFrame: true, requestingUrl })
  }

  // All local files share one origin, so the browser can only grant to every window on the screen at once. Child
  // frames of another origin get nothing unless their element delegates it.
  async function grant(permissions: readonly Permission[]): Promise<void> {
    // A permission without a browser name, such as 'fullscreen', drops out here and has to be
    // enforced elsewhere.
    const names = permissions.flatMap((permission) => BROWSER_PERMISSIONS[permission] ?? [])
    // The browser rejects whatever the list leaves out, so sending a shorter list is also how a
    // permission is withdrawn. Without a running engine nothing is sent.
    await engines.running()?.browser.send('Browser.grantPermissions', { permissions: names })
  }

  function applyPolicy(): void {
    // One page that the policy allows is enough: if it permits reading for one of two pages, both
    // can read.
    grant(GRANTABLE_PERMISSIONS.filter((permission) => [...pages].some((page) => allows(page, permission)))).catch(
      () => {},
    )
  }

  function add(browserPage: BrowserPage): void {
    pages.add(browserPage)
    browserPage.onHostCall('hello', applyPolicy)
    // Full screen is judged after the page has entered it, and undone by script when the policy
    // refuses.
    browserPage.onHostCall('entered-full-screen', () => {
      if (allows(browserPage, 'fullscreen')) return
      void browserPage.target.then(({ session }) =>
        session.tell('Runtime.evaluate', { expression: 'document.exitFullscreen()' }),
      )
    })
    browserPage.page.on('destroyed', () => {
      pages.delete(browserPage)
      applyPolicy()
    })
  }

  async function anySession() {
    // A set iterates in insertion order, so this is the oldest page still open.
    const [first] = pages
    if (!first) throw codedError(HOST_UNAVAILABLE, 'no window is open')
    return (await first.target).session
  }

  async function withClipboard(expression: string): Promise<unknown> {
    const session = await anySession()
    // The policy is not consulted here: the host's own clipboard access works even where pages are
    // denied it. The `finally` block returns to the policy's grant, also after a failure.
    await grant(GRANTABLE_PERMISSIONS)
    try {
      // The clipboard API works only in a focused document.
      await session.send('Page.bringToFront', {})
      const evaluation = { expression, userGesture: true, awaitPromise: true, returnByValue: true }
      const { result, exceptionDetails } = await session.send('Runtime.evaluate', evaluation)
      if (exceptionDetails) throw codedError(HOST_UNAVAILABLE, exceptionDetails.exception?.description ?? 'clipboard')
      return result.value
    } finally {
      applyPolicy()
    }
  }

  async function read(): Promise<ClipboardItems> {
    const entries = (await withClipboard(READ_CLIPBOARD)) as [string, string][]
    return Object.fromEntries(
      entries.map(([type, data]) => [type.replace(OWN_TYPE_PREFIX, ''), Buffer.from(data, 'base64')]),
    )
  }

  async function write(items: ClipboardItems): Promise<void> {
    const entries = Object.entries(items).map(([type, bytes]) => [
      STANDARD_CLIPBOARD_TYPES.includes(type) ? type : OWN_TYPE_PREFIX + type,
      Buffer.from(bytes).toString('base64'),
    ])
    await withClipboard(writeClipboard(entries))
  }

  return Object.freeze<ScreenPages>({
    add,
    permissions: Object.freeze<HostPermissions>({
      setPolicy(next) {
        policy = next
        applyPolicy()
      },
    }),
    clipboard: Object.freeze({ read, write }),
    // Without an open window, or when the query fails, the answer is an empty list and not a
    // rejection.
    displays: () =>
      anySession()
        .then(readDisplays)
        .catch(() => []),
  })
}

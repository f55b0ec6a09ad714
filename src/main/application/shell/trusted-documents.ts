/*
 * Decides which pages count as the application's own and what they may do. The trusted addresses
 * are gathered once, when the policy is created, and addresses are compared without query and
 * fragment. Messages must also come from a live main frame in a live window. Navigation and
 * permissions build on this policy, while the feedback check has its own, shorter list.
 */
import type { HostWindow, HostWindows, Navigation, PermissionRequest } from '#desktop/host.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { isSquareDocumentUrl } from './built-pages/square-documents.ts'
import { builtPageUrl, type Installation } from '#main/platform/installation.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'

const UI_PERMISSIONS = ['clipboard-read', 'clipboard-sanitized-write', 'deprecated-sync-clipboard-read', 'fullscreen']
/**
 * Compared with the output of `documentUrl`, so the closing slash is needed. The same port on
 * `localhost` does not match.
 */
const FEEDBACK_DEV_SERVER = 'http://127.0.0.1:5174/'

type PageLocations = Pick<Installation, 'root' | 'isPackaged' | 'devServerUrl'>

export interface TrustedDocumentPolicy {
  readonly allowsUrl: (url: string) => boolean
  /** Whether a message comes from the live main frame of a live window that shows one of our own pages. */
  readonly allowsEvent: (event: PageEvent) => boolean
}

export function createTrustedDocumentPolicy(
  installation: PageLocations,
  windows: Pick<HostWindows, 'ofPage'>,
): TrustedDocumentPolicy {
  // The empty text must never get in: `documentUrl` returns it for unusable addresses, and all of
  // those would then be trusted. `developmentPages` therefore returns an empty list instead.
  const trusted = new Set([
    builtPageUrl(installation, 'index.html'),
    builtPageUrl(installation, 'measuring.html'),
    builtPageUrl(installation, 'canvas-executor/canvas-executor.html'),
    ...developmentPages(installation),
  ])
  const allowsUrl = (url: string): boolean => trusted.has(documentUrl(url))

  function allowsEvent(event: PageEvent): boolean {
    const window = isLiveMainFrame(event) ? windows.ofPage(event.sender) : null
    // Without a window the left side is undefined, which equals no sender, so the answer is false
    // before `window` is used.
    return window?.page === event.sender && !window.isDestroyed() && allowsUrl(event.frame.url())
  }

  return Object.freeze({ allowsUrl, allowsEvent })
}

function developmentPages({ isPackaged, devServerUrl }: PageLocations): string[] {
  const page = isPackaged ? '' : documentUrl(devServerUrl)
  if (page === '') return []
  const { protocol, hostname } = new URL(page)
  if (protocol === 'file:') return [page, new URL('./canvas-executor/canvas-executor.html', page).href]
  const isLocal = protocol === 'http:' && isOneOf(hostname, ['localhost', '127.0.0.1'])
  return isLocal ? [page, new URL('/canvas-executor.html', page).href] : []
}

/** An address without query and fragment; the empty text when it does not parse or carries credentials. */
function documentUrl(address: string): string {
  if (!URL.canParse(address)) return ''
  const url = new URL(address)
  if (url.username || url.password) return ''
  url.search = ''
  url.hash = ''
  return url.href
}

/**
 * Compares frames by identity, which rules out child frames and a main frame that has since been
 * replaced.
 */
function isLiveMainFrame({ sender, frame }: PageEvent): boolean {
  return !sender.isDestroyed() && frame === sender.mainFrame() && !frame.isDetached()
}

/** Stricter than the registrar: only the main page passes, never a background canvas. */
export function assertTrustedFeedbackFrame(
  installation: Pick<Installation, 'root' | 'isPackaged'>,
  event: PageEvent,
): void {
  // The empty text matches neither address below, so an event from any other frame ends at the
  // throw.
  const page = isLiveMainFrame(event) ? documentUrl(event.frame.url()) : ''
  if (page === builtPageUrl(installation, 'index.html')) return
  if (page === FEEDBACK_DEV_SERVER && !installation.isPackaged) return
  throw codedError('SAFE_DIAGNOSTICS_FEEDBACK_FORBIDDEN')
}

/**
 * The two kinds of frame have separate lists: a child frame may not load even our own trusted
 * pages. Without the second argument no extension document is allowed.
 */
export function createNavigationPolicy(
  policy: TrustedDocumentPolicy,
  isExtensionDocumentUrl: (url: string) => boolean = () => false,
): (navigation: Navigation) => boolean {
  return ({ url, isMainFrame }) =>
    isMainFrame ? policy.allowsUrl(url) : isSquareDocumentUrl(url) || isExtensionDocumentUrl(url)
}

/** Only the main frame of the main window gets a permission, and only while it is trusted. */
export function createBrowserPermissionPolicy(
  policy: TrustedDocumentPolicy,
  getPrimaryWindow: () => HostWindow | null,
): (request: PermissionRequest) => boolean {
  return ({ page, permission, isMainFrame, requestingUrl }) => {
    // With no main window the comparison is undefined against a page, which refuses.
    if (!UI_PERMISSIONS.includes(permission) || !isMainFrame || getPrimaryWindow()?.page !== page) return false
    const frame = page.mainFrame()
    // The asking address must equal the frame's current one exactly, query included, before the
    // trust check strips it.
    return frame?.url() === requestingUrl && policy.allowsEvent({ sender: page, frame })
  }
}

import { randomBytes } from 'node:crypto'
import { fileURLToPath } from 'node:url'
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asList } from '#shared/kit/values.ts'
import { defer } from '#shared/kit/waiting.ts'
import { HOST_UNAVAILABLE } from '../host.ts'
import type { Variant } from '../linux/bus-format.ts'
import type { SessionBus } from '../linux/bus.ts'
import { filterPatterns, type DialogMeans, type PathRequest } from './dialogs.ts'

const PORTAL = 'org.freedesktop.portal.Desktop'
const FILE_CHOOSER = {
  destination: PORTAL,
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.FileChooser',
}
const CHOSEN = 0
const GLOB_PATTERN = 0

function portalOptions(request: PathRequest, token: string): [string, Variant][] {
  const filters = request.filters.map((filter) => [
    filter.name,
    filterPatterns(filter).map((pattern) => [GLOB_PATTERN, pattern]),
  ])
  return Object.entries<Variant>({
    handle_token: ['s', token],
    accept_label: ['s', request.buttonLabel],
    current_folder: ['ay', Buffer.from(`${request.folder}\0`)],
    filters: ['a(sa(us))', filters],
    ...(request.mode === 'save'
      ? { current_name: ['s', request.fileName] }
      : { multiple: ['b', request.multiple], directory: ['b', request.mode === 'folder'] }),
  })
}

function chosenPaths([outcome, results]: readonly unknown[]): string[] {
  const addresses = outcome === CHOSEN ? new Map(results as [string, Variant][]).get('uris')?.[1] : []
  return asList(addresses)
    .map(String)
    .filter((address) => address.startsWith('file:'))
    .map((address) => fileURLToPath(address))
}

/** The desktop portal's file chooser: the desktop's own dialog on any current Linux. */
export function createPortalDialogs(connect: () => Promise<SessionBus>): DialogMeans {
  async function choosePaths(request: PathRequest): Promise<string[]> {
    const bus = await connect().catch(() => Promise.reject(codedError(HOST_UNAVAILABLE, 'session bus')))
    const token = `dialog${randomBytes(8).toString('hex')}`
    const response = defer<readonly unknown[]>()
    const store = createDisposalStore()
    store.add(
      bus.onSignal(
        'org.freedesktop.portal.Request',
        'Response',
        ({ path, body }) => path?.endsWith(`/${token}`) && response.resolve(body),
      ),
    )
    // A portal that ends takes its dialog with it.
    store.add(
      bus.onSignal(
        'org.freedesktop.DBus',
        'NameOwnerChanged',
        ({ body }) => body[0] === PORTAL && body[2] === '' && response.resolve([]),
      ),
    )
    try {
      const member = request.mode === 'save' ? 'SaveFile' : 'OpenFile'
      await bus.call({ ...FILE_CHOOSER, member }, 'ssa{sv}', ['', request.title, portalOptions(request, token)])
      return chosenPaths(await response.promise)
    } finally {
      store.dispose()
    }
  }
  return { choosePaths }
}

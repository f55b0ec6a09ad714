/*
 * Holds the list of extensions in an observable store and picks the image tools out of it. A load
 * first marks the store busy and clears the old error, then either replaces the rows or records a
 * new error, and last clears busy. A failure leaves the earlier rows in place.
 */
import type { ExtensionListRequest, ExtensionRow } from '#shared/bridge/extensions.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import type { ExtensionBridge } from './ports.ts'

export interface ExtensionListState {
  readonly rows: readonly ExtensionRow[]
  readonly loaded: boolean
  readonly busy: boolean
  readonly error: string
}

/** One for the page: the canvas and the extension manager share it. */
export interface ExtensionListStore extends ReadableStore<ExtensionListState> {
  /** Never rejects. While one request is under way, another is not sent and waits for that one. */
  readonly loadExtensionList: (request?: ExtensionListRequest) => Promise<void>
  readonly ensureLoaded: () => void
}

export const imageToolsOf = (rows: readonly ExtensionRow[]): ExtensionRow[] =>
  rows.filter(({ enabled, available, contribution }) => enabled && available && contribution === 'image.toolbar')

export const isBuiltInEditor = ({ id, hostApi, builtIn }: ExtensionRow): boolean =>
  id === 'tessary.image-editor' && hostApi === 3 && builtIn === true

export function createExtensionListStore(bridge: ExtensionBridge): ExtensionListStore {
  const { getSnapshot, subscribe, set } = createStore<ExtensionListState>({
    rows: [],
    loaded: false,
    busy: false,
    error: '',
  })
  const update = (change: Partial<ExtensionListState>) => set({ ...getSnapshot(), ...change })
  let underWay: Promise<void> | null = null

  async function send(request: ExtensionListRequest): Promise<void> {
    try {
      if (!bridge.extensions) throw new Error('扩展管理需要在Tessary Hub桌面应用中使用。')
      const answer = await bridge.extensions(request)
      if (!answer.ok) throw new Error(answer.error)
      update({ rows: answer.extensions, loaded: true })
    } catch (failure) {
      // `loaded` turns true on failure too, which is why `ensureLoaded` also looks at `error`
      // before it decides that no request is needed.
      update({ error: failure instanceof Error ? failure.message : '扩展列表未能读取，请重试。', loaded: true })
    }
    // Cleared before the last update, so that a listener reacting to the end of busy can already
    // start a new request.
    underWay = null
    update({ busy: false })
  }

  function loadExtensionList(request: ExtensionListRequest = { action: 'list' }): Promise<void> {
    if (underWay) return underWay
    // `send` must start later than this assignment. Without `bridge.extensions` it runs to its end
    // with no wait, so a direct call would clear `underWay` first and then have it filled with a
    // finished promise, which would block all later loads.
    underWay = Promise.resolve(request).then(send)
    update({ busy: true, error: '' })
    return underWay
  }

  function ensureLoaded(): void {
    const { loaded, error } = getSnapshot()
    if (!loaded || error) void loadExtensionList()
  }

  return Object.freeze({ getSnapshot, subscribe, loadExtensionList, ensureLoaded })
}

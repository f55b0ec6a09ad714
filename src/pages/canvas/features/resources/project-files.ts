/*
 * Keeps the list of a project's files and its resource library, both read through the desktop
 * bridge, in two stores. `follow` subscribes to the bridge's events, starts the watch and asks for
 * a first listing; each reported change leads to another `refresh`. The current `requestId` ties
 * answers, progress and patches to the newest listing, so late ones from an earlier listing are
 * ignored. Library calls go through `changeLibrary`, which replaces the stored library on success
 * and otherwise answers a sentence. `favoriteItemsOf` turns such a library into items for display.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type {
  ProjectResourceIndexItem,
  ProjectResourceItem,
  ProjectResourceLibrary,
  ProjectResourcePreferences,
  ResourceLibraryAnswer,
} from '#shared/bridge/project-resources.ts'
import { fileNameOfPath } from '#shared/canvas/draft/media-paths.ts'
import { buildProjectFileResourceItem } from '#shared/canvas/resources/placed-items.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { pickMembers } from '#shared/kit/values.ts'
import { releaseAll } from '#pages/ui/listeners.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'

export interface ProjectFilesState {
  readonly files: readonly ProjectResourceIndexItem[]
  readonly isIndexing: boolean
  /** Files found so far by the listing that runs. */
  readonly found: number
  readonly truncated: boolean
  /** The sentence of a failure, or "". */
  readonly error: string
  /** The same for the watch: without it the list changes only when it is asked for. */
  readonly watchError: string
}

const NOTHING: ProjectFilesState = Object.freeze({
  files: [],
  isIndexing: false,
  found: 0,
  truncated: false,
  error: '',
  watchError: '',
})

export type ProjectFilesBridge = Pick<
  DesktopBridge,
  | 'listProjectResources'
  | 'cancelProjectResourceListing'
  | 'startProjectResourceWatch'
  | 'stopProjectResourceWatch'
  | 'loadProjectResourceLibrary'
  | 'setProjectResourceFavorite'
  | 'saveProjectResourcePreferences'
  | 'onProjectResourceProgress'
  | 'onProjectResourcePatch'
  | 'onProjectResourceChange'
>

/** The files that lie in the project's folder, whoever put them there. */
export interface ProjectFiles extends ReadableStore<ProjectFilesState> {
  /** For as long as the panel is open: what changes in the folder is listed again. */
  readonly follow: () => () => void
  readonly refresh: () => Promise<void>
  readonly library: ReadableStore<ProjectResourceLibrary | null>
  readonly loadLibrary: () => Promise<void>
  /** Both answer the sentence of a failure, or "". */
  readonly setFavorite: (itemId: string, favorite: boolean, item: CanvasResourceItem) => Promise<string>
  readonly savePreferences: (preferences: ProjectResourcePreferences) => Promise<string>
}

/**
 * The members of an entry that are sent along with a favourite; a new one has to be named here to
 * be included.
 */
const ENTRY_MEMBERS = [
  'id',
  'title',
  'contentType',
  'resourceNote',
  'resourceTags',
  'sourcePath',
  'primaryAsset',
] as const satisfies readonly (keyof CanvasResourceItem)[]
const EVERY_THUMBNAIL = 10_000
const PATCHES_TOGETHER_MS = 300

/** The cache's thumbnail belongs to the panel: a node would lose it when the cache is cleared. */
export function withoutCachedThumbnail<Item extends CanvasResourceItem>(item: Item): Item {
  // Works on copies, so the item passed in keeps its thumbnail.
  const strip = <Asset extends object>(asset: Asset) => ({ ...asset, thumbnailPath: undefined })
  return { ...item, assets: item.assets.map(strip), primaryAsset: item.primaryAsset && strip(item.primaryAsset) }
}

/** The library may have been written when the project had another path. */
function presentPath({ sourcePath = '', relativePath }: ProjectResourceItem, projectPath: string): string {
  // Only the part inside the project is kept and joined to today's path, with that path's
  // separator: "shots/a.png" under "D:\film" becomes "D:\film\shots\a.png". Without such a part
  // the stored path stands.
  const inProject = relativePath || /[\\/](\.tessary[\\/]artifacts[\\/].*)$/.exec(sourcePath)?.[1]
  if (!inProject) return sourcePath
  return [projectPath, ...inProject.split(/[\\/]/)].join(projectPath.includes('\\') ? '\\' : '/')
}

/** The media files that the user marked, without those that the last complete run no longer saw. */
export function favoriteItemsOf(library: ProjectResourceLibrary | null): CanvasResourceItem[] {
  if (!library) return []
  const { indexSnapshot, preferences, items, projectPath } = library
  // Absence from the index proves something only if the run was complete and not limited to chosen
  // directories. Otherwise `seen` stays undefined and no favourite is dropped for it.
  const isWhole = indexSnapshot?.complete && preferences.scanDirectories.length === 0
  const seen = isWhole ? new Set(indexSnapshot.itemIds) : undefined
  return library.favoriteItemIds.flatMap((itemId) => {
    // `hasOwn` keeps an id such as "constructor" from finding a member of the prototype.
    const item = Object.hasOwn(items, itemId) ? items[itemId] : undefined
    const path = item && presentPath(item, projectPath)
    // Items without a relative path are kept even when the index lacks them.
    if (!path || (item.relativePath && seen && !seen.has(itemId))) return []
    const { contentCategory, contentCategoryLabel, width, height, sizeBytes, note, tags, kind, contentType } = item
    const marks = { contentCategory, contentCategoryLabel, note, tags, favorite: true }
    const file = { id: itemId.replace(/^project:/, ''), path, width, height, sizeBytes, kind: kind ?? contentType }
    const built = buildProjectFileResourceItem({ ...file, ...marks, fileName: item.title ?? fileNameOfPath(path) })
    return built ?? []
  })
}

export function createProjectFiles(bridge: ProjectFilesBridge, root: string): ProjectFiles {
  const state = createStore(NOTHING)
  const library = createStore<ProjectResourceLibrary | null>(null)
  const change = (fields: Partial<ProjectFilesState>) => state.set({ ...state.getSnapshot(), ...fields })
  const patches = new Map<string, object>()
  let lastRequest = 0
  let requestId = ''
  let timer = 0

  async function refresh(): Promise<void> {
    // Set before the call, so progress and patches that arrive during the listing already match.
    const own = (requestId = `panel-${(lastRequest += 1)}`)
    change({ isIndexing: true, found: 0 })
    const answer = await bridge
      .listProjectResources(root, { requestId: own, maxThumbnails: EVERY_THUMBNAIL })
      .catch(() => null)
    // A newer `refresh`, or the end of `follow`, has changed `requestId` by now; this answer must
    // not overwrite their state.
    if (requestId !== own || answer?.cancelled) return
    // A failure leaves `files` alone, so the previous list stays on show beside the error.
    if (answer?.ok) change({ files: answer.items, truncated: answer.truncated, error: '', isIndexing: false })
    else change({ error: userSentence(answer, '项目素材索引失败。'), isIndexing: false })
  }

  async function watch(): Promise<void> {
    const answer = await bridge.startProjectResourceWatch(root).catch(() => null)
    change({ watchError: answer?.ok ? '' : userSentence(answer, '项目资源监听启动失败。') })
  }

  function applyPatches(): void {
    timer = 0
    // Patches for ids that are not in the list have no effect and are cleared with the rest.
    const files = state.getSnapshot().files.map((file) => {
      const patch = patches.get(file.id)
      return patch ? { ...file, ...patch } : file
    })
    patches.clear()
    change({ files })
  }

  function follow(): () => void {
    // Subscribed before the watch and the listing start, so that their first events are not
    // missed.
    const release = releaseAll(
      bridge.onProjectResourceProgress((progress) => {
        // Progress counts only while the listing runs, whereas patches are still taken after its
        // answer.
        if (progress.requestId === requestId && state.getSnapshot().isIndexing) change({ found: progress.discovered })
      }),
      bridge.onProjectResourcePatch((patch) => {
        if (patch.requestId !== requestId) return
        // Collected by id, where a later patch replaces an earlier one. The first starts a 300 ms
        // timer and the others join it, so the list changes once per batch.
        for (const { id, ...presentation } of patch.items) patches.set(id, presentation)
        timer ||= window.setTimeout(applyPatches, PATCHES_TOGETHER_MS)
      }),
      bridge.onProjectResourceChange(() => void refresh()),
    )
    void watch()
    void refresh()
    return () => {
      release()
      // Has to read `requestId` before it is cleared below. Clearing it makes the pending
      // `refresh` return early, which is why `isIndexing` is reset here.
      void bridge.cancelProjectResourceListing(requestId).catch(() => null)
      void bridge.stopProjectResourceWatch().catch(() => null)
      requestId = ''
      change({ isIndexing: false })
    }
  }

  async function changeLibrary(request: Promise<ResourceLibraryAnswer>, fallback: string): Promise<string> {
    // A rejected call becomes null and is treated like a refusal, so callers get a sentence
    // instead of an exception, and the library stays as it was.
    const answer = await request.catch(() => null)
    if (!answer?.ok) return userSentence(answer, fallback)
    library.set(answer.library)
    return ''
  }

  return Object.freeze<ProjectFiles>({
    getSnapshot: state.getSnapshot,
    subscribe: state.subscribe,
    follow,
    refresh,
    library,
    async loadLibrary() {
      // The sentence is dropped here: after a failed load the library simply keeps its last value,
      // null at first.
      await changeLibrary(bridge.loadProjectResourceLibrary(root), '')
    },
    setFavorite(itemId, favorite, entry) {
      // An entry may carry a whole table or every earlier version.
      const item = pickMembers(entry, ENTRY_MEMBERS)
      const request = bridge.setProjectResourceFavorite(root, { itemId, favorite, item })
      return changeLibrary(request, '项目资源收藏更新失败。')
    },
    savePreferences: (preferences) =>
      changeLibrary(bridge.saveProjectResourcePreferences(root, preferences), '项目素材偏好保存失败。'),
  })
}

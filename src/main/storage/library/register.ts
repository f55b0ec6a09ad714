/*
 * Answers the page's requests about a project's resources: listing, watching for changes, and
 * reading, editing and searching the library. The project scope checks the folder first, and a
 * folder it turns down gets a refusal in the shape of the normal answer. A listing returns its
 * items at once and then fills in missing thumbnails through progress and patch messages.
 * Meanwhile `runs` holds the page's current listing, so that a newer one, a cancel request or the
 * closing of the page can abort it. Faults in listings and library work come back as answers with
 * a sentence, not as rejected calls.
 */
import {
  PROJECT_RESOURCE_CHANNELS as CHANNELS,
  type ProjectResourceIndexProgress,
  type ProjectResourceIndexResult,
  type ProjectResourceLibrary,
  type ResourceLibraryAnswer,
} from '#shared/bridge/project-resources.ts'
import { asRecord, asText, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { type PageEvent, pushEvent, type Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { createProjectScope, type ProjectScopeNeeds } from '../projects/lifecycle/project-scope.ts'
import { sentenceOf } from '../projects/sentences.ts'
import { listProjectResources } from './index/project-index.ts'
import { createThumbnailStep, lacksThumbnail, type ThumbnailNeeds } from './index/thumbnail-cache.ts'
import {
  type LibraryChange,
  saveProjectResourcePreferences,
  searchProjectResourceItems,
  setProjectResourceFavorite,
  updateProjectResourceItem,
} from './library-edits.ts'
import { NO_RESOURCE_ID } from './library-file.ts'
import { createResourceWatches, shortTimedId } from './resource-watch.ts'

const THUMBNAILS_AFTER_LISTING = 80
const THUMBNAILS_AFTER_COMPLETE_INDEX = 48

export interface ProjectResourceNeeds extends ThumbnailNeeds, ProjectScopeNeeds {
  readonly registrar: Registrar
}

interface PageRun {
  readonly requestId: string
  readonly cancellation: AbortController
}

/**
 * `ended` tells whether the listing counts as finished: true for a refused folder, false for a run
 * that failed.
 */
const emptyListing = (ended: boolean): Omit<ProjectResourceIndexResult, 'ok'> => ({
  complete: ended,
  folderPath: '',
  items: [],
  metadataComplete: ended,
  scannedAt: Date.now(),
  skipped: 0,
  total: 0,
  truncated: false,
  truncationReasons: [],
})

const failedProgress = (folderPath: string, requestId: string, error: string): ProjectResourceIndexProgress => ({
  ...thumbnailProgress({ ...emptyListing(false), ok: false, folderPath }, requestId, 'failed'),
  error,
})

function thumbnailProgress(
  run: ProjectResourceIndexResult,
  requestId: string,
  phase: string,
): ProjectResourceIndexProgress {
  const { total, skipped, folderPath, visitedDirectories = 0 } = run
  const counts = { discovered: total, discoveredItems: total, entriesVisited: total, indexed: total }
  const folders = { directoriesVisited: visitedDirectories, visitedDirectories }
  const facts = { folderPath, phase, requestId, skipped, updatedAt: Date.now() }
  return { complete: phase === 'completed', ...counts, ...folders, processedEntries: total, ...facts }
}

/**
 * A number from the request wins, but never below zero: 12 gives 12 and -3 gives 0. Text such as
 * `abc`, or neither field, is not finite and falls back to 48 if `completeIndex` is true and to 80
 * otherwise. `maxThumbnails` hides `warmThumbnailCount` unless it is null or undefined.
 */
function thumbnailCount({ maxThumbnails, warmThumbnailCount, completeIndex }: UnknownRecord): number {
  const asked = Number(maxThumbnails ?? warmThumbnailCount ?? Number.NaN)
  if (Number.isFinite(asked)) return Math.max(0, asked)
  return completeIndex === true ? THUMBNAILS_AFTER_COMPLETE_INDEX : THUMBNAILS_AFTER_LISTING
}

export function registerProjectResourceIndexIpc(needs: ProjectResourceNeeds): void {
  const { registrar, libraries } = needs
  const scope = createProjectScope(needs, '我的画布不启用项目资源能力。')
  const prewarmProjectResourceThumbnails = createThumbnailStep(needs)
  const watches = createResourceWatches()
  /** A page has one listing at a time, its thumbnails included. */
  const runs = new Map<number, PageRun>()

  // Runs after the list was answered, so its results travel as messages. Each patch carries one
  // item and raises the ready count, which the closing report sends along with the target.
  async function warmThumbnails(event: PageEvent, run: PageRun, result: ProjectResourceIndexResult, target: number) {
    const { requestId, cancellation } = run
    const { folderPath, items } = result
    let thumbnailReady = 0
    const report = (phase: string) =>
      pushEvent(event.sender, CHANNELS.onProjectResourceProgress, {
        ...thumbnailProgress(result, requestId, phase),
        thumbnailReady,
        thumbnailTarget: target,
      })
    report('warming-thumbnails')
    await prewarmProjectResourceThumbnails(folderPath, items, {
      maxThumbnails: target,
      signal: cancellation.signal,
      onPatch(patch) {
        thumbnailReady += 1
        const update = { folderPath, items: [patch], requestId, updatedAt: Date.now() }
        pushEvent(event.sender, CHANNELS.onProjectResourcePatch, update)
      },
    }).catch(() => {})
    report(cancellation.signal.aborted ? 'cancelled' : 'completed')
  }

  async function list(
    event: PageEvent,
    folderPath: string,
    options: UnknownRecord,
  ): Promise<ProjectResourceIndexResult> {
    const { sender } = event
    const requestId = asText(options.requestId) || shortTimedId()
    // The older run is aborted before the new one takes its place; its scan and its thumbnails
    // share that one signal.
    runs.get(sender.id)?.cancellation.abort()
    const run: PageRun = { requestId, cancellation: new AbortController() }
    runs.set(sender.id, run)
    const forgetPage = sender.on('destroyed', () => run.cancellation.abort())
    function end(): void {
      forgetPage()
      // An aborted run may end after its successor was stored. Comparing the run itself keeps it
      // from deleting the newer entry, which would put that one out of reach of a cancel request.
      if (runs.get(sender.id) === run) runs.delete(sender.id)
    }
    try {
      const { signal } = run.cancellation
      const result = await listProjectResources(libraries, folderPath, {
        requestId,
        signal,
        onProgress: (progress) => void pushEvent(sender, CHANNELS.onProjectResourceProgress, progress),
      })
      // Caps the request by what is really lacking: 80 asked for and 3 items without a thumbnail
      // give 3, and 0 skips the warming.
      const target = Math.min(thumbnailCount(options), result.items.filter(lacksThumbnail).length)
      // The page gets its list at once, and the pictures as they are made.
      if (result.ok && !signal.aborted && target > 0) {
        // The run stays registered until the warming ends, so a cancel request can still reach it
        // after the list was returned.
        setImmediate(() => void warmThumbnails(event, run, result, target).finally(end))
      } else end()
      return result
    } catch (error) {
      end()
      const sentence = sentenceOf(error, '项目素材索引失败。')
      // The failure goes out twice, as a progress message and as the answer, so a page that
      // follows just the progress also learns that the run is over.
      pushEvent(sender, CHANNELS.onProjectResourceProgress, failedProgress(folderPath, requestId, sentence))
      return { ...emptyListing(false), ok: false, error: sentence, requestId }
    }
  }

  registrar.handle(CHANNELS.listProjectResources, async (event, sent, options) => {
    const folder = scope.folderOf(sent)
    return folder ? list(event, folder, asRecord(options)) : { ...scope.refusal(event, sent), ...emptyListing(true) }
  })
  registrar.handle(CHANNELS.cancelProjectResourceListing, ({ sender }, sent) => {
    const requestId = asText(sent)
    const run = runs.get(sender.id)
    // Without a run the comparison is undefined against text and therefore false. A late cancel
    // that names an earlier request leaves the current run alone.
    const canceled = run?.requestId === requestId
    if (canceled) run.cancellation.abort()
    return { ok: true, canceled, requestId } as const
  })
  registrar.handle(CHANNELS.startProjectResourceWatch, (event, sent, options) => {
    const folder = scope.folderOf(sent)
    return folder ? watches.start(event.sender, folder, options) : { ...scope.refusal(event, sent), folderPath: '' }
  })
  registrar.handle(CHANNELS.stopProjectResourceWatch, ({ sender }, watchId) => watches.stop(sender, asText(watchId)))

  /** The answers of one folder's library; `failure` is said where a fault has no sentence of its own. */
  function inProject<Fields = object>(
    failure: string,
    work: (folder: string, request: unknown) => Promise<ResourceLibraryAnswer<Fields>>,
  ) {
    // Wraps the work of a library channel: the folder check comes first, and a throw from `work`
    // becomes an answer with `library: null`. The await below matters, since a promise returned
    // bare would reject outside the try.
    return async (event: PageEvent, sent: unknown, request: unknown): Promise<ResourceLibraryAnswer<Fields>> => {
      const folder = scope.folderOf(sent)
      if (!folder) return { ...scope.refusal(event, sent), library: null }
      try {
        return await work(folder, request)
      } catch (error) {
        return { ok: false, error: sentenceOf(error, failure), library: null }
      }
    }
  }

  type Edit = (library: ProjectResourceLibrary, request: UnknownRecord, now: number) => LibraryChange
  const edit = (failure: string, change: Edit) =>
    inProject(failure, async (folder, request) => {
      // The change is handed over as a function, so it works on the library that
      // `changeProjectResourceLibrary` gives it, and the time is taken when the change runs, not
      // when the request came in.
      const changed = (library: ProjectResourceLibrary) => change(library, asRecord(request), Date.now())
      return { ok: true, library: await libraries.changeProjectResourceLibrary(folder, changed) }
    })
  const editItem = (failure: string, change: Edit) => {
    const edited = edit(failure, change)
    // A request without an item id changes nothing, yet it passes the same folder check and gets
    // the current library back with the error.
    const refused = inProject(failure, async (folder) => {
      return { ok: false, error: NO_RESOURCE_ID, library: libraries.readProjectResourceLibrary(folder) }
    })
    return (event: PageEvent, sent: unknown, request: unknown) =>
      (trimmedText(asRecord(request).itemId) ? edited : refused)(event, sent, request)
  }

  registrar.handle(
    CHANNELS.loadProjectResourceLibrary,
    inProject('项目资源库读取失败。', async (folder) => ({
      ok: true,
      library: libraries.readProjectResourceLibrary(folder),
    })),
  )
  registrar.handle(CHANNELS.setProjectResourceFavorite, editItem('项目资源收藏更新失败。', setProjectResourceFavorite))
  registrar.handle(
    CHANNELS.saveProjectResourcePreferences,
    edit('项目素材偏好保存失败。', saveProjectResourcePreferences),
  )
  registrar.handle(CHANNELS.updateProjectResourceItem, editItem('项目资源标记更新失败。', updateProjectResourceItem))
  registrar.handle(
    CHANNELS.searchProjectResourceLibrary,
    inProject('项目资源搜索失败。', async (folder, query) => {
      // Items and library in the answer come from the same read, so they agree with each other.
      const library = libraries.readProjectResourceLibrary(folder)
      return { ok: true, items: searchProjectResourceItems(library, query), library }
    }),
  )
}

/*
 * Walks a project's scan folders level by level, turns usable files into index items and merges
 * them into the stored library. Limits on items, depth and time end the walk early; the answer is
 * then still a success, but marked as truncated with its reasons. All steps write to one shared
 * state, from which progress is reported. Cancelling returns what was found so far and skips the
 * merge.
 */
import type { Dirent } from 'node:fs'
import { lstat, open, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type {
  ProjectResourceIndexItem,
  ProjectResourceIndexProgress,
  ProjectResourceIndexResult,
} from '#shared/bridge/project-resources.ts'
import { WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import { extensionOfPath } from '#shared/canvas/draft/media-paths.ts'
import { mapBounded } from '#shared/kit/waiting.ts'
import { mergeProjectResourceIndexItems } from '../library-edits.ts'
import type { ResourceLibraryStore } from '../library-file.ts'
import { scanRootsForProject } from './directory-roles.ts'
import { buildResourceMetadataItem, type IndexContext, resourceKindForExtension } from './index-item.ts'
import { looksLikeTessaryAppDirectory } from './own-folders.ts'
import { thumbnailNames, usableThumbnail } from './thumbnail-cache.ts'

const MAX_ITEMS = 10_000
const MAX_DEPTH = 16
const TIME_LIMIT_MS = 20_000
const FILES_AT_ONCE = 32
const PROGRESS_INTERVAL_MS = 200
const PROGRESS_STEP = 64
const PREVIEW_LENGTH = 1_400
/**
 * A UTF-8 character takes at most four bytes, so 5,600 bytes are enough for a preview of 1,400
 * characters.
 */
const PREVIEW_BYTES = PREVIEW_LENGTH * 4

export interface IndexOptions {
  readonly requestId: string
  readonly signal: AbortSignal
  readonly onProgress: (progress: ProjectResourceIndexProgress) => void
}

/**
 * Shared by the files that are handled at the same time. Items are keyed by id, so a file reached
 * through two overlapping scan folders counts once.
 */
interface WalkState {
  readonly items: Map<string, ProjectResourceIndexItem>
  readonly truncationReasons: Set<string>
  entriesVisited: number
  visitedDirectories: number
  skipped: number
  warningCount: number
}

/** The first call always reports; later ones when enough time has passed or enough was found. */
export function createProgressReporter(
  onProgress: IndexOptions['onProgress'],
  folderPath: string,
  requestId: string,
  now = Date.now,
) {
  const last = { time: 0, found: 0, processed: 0 }
  return (phase: string, state: Omit<WalkState, 'truncationReasons'>, force = false): void => {
    const [time, found, processed] = [now(), state.items.size, state.entriesVisited]
    const isSoon = time - last.time < PROGRESS_INTERVAL_MS
    const isLittle = found - last.found < PROGRESS_STEP && processed - last.processed < PROGRESS_STEP
    // Silent only when both hold: 100 ms and 10 files after the last report nothing is sent, but
    // 64 more files, or 200 ms, are enough alone.
    if (!force && isSoon && isLittle) return
    Object.assign(last, { time, found, processed })
    const { visitedDirectories, entriesVisited, skipped } = state
    const folders = { directoriesVisited: visitedDirectories, visitedDirectories }
    const files = { discovered: found, discoveredItems: found, indexed: found, entriesVisited }
    const run = { phase, folderPath, requestId, updatedAt: time }
    onProgress({ complete: false, ...folders, ...files, processedEntries: processed, skipped, ...run })
  }
}

async function readPreview(path: string): Promise<Partial<ProjectResourceIndexItem>> {
  const file = await open(path, 'r')
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(PREVIEW_BYTES), 0, PREVIEW_BYTES, 0)
    // The last character may be cut in two.
    const text = new TextDecoder().decode(buffer.subarray(0, bytesRead), { stream: bytesRead === PREVIEW_BYTES })
    // The decoder puts U+FFFD in place of malformed bytes, so that character or a NUL marks
    // content that is not plain UTF-8 text. Such a file stays in the index without a preview.
    const readable = !/[\0\ufffd]/.test(text)
    // A full buffer may hold just the start of the file, so the count is given only when fewer
    // bytes came back.
    const characterCount = readable && bytesRead < PREVIEW_BYTES ? { characterCount: text.length } : {}
    return { readable, ...characterCount, ...(readable && { textPreview: text.slice(0, PREVIEW_LENGTH).trim() }) }
  } finally {
    await file.close()
  }
}

const isIgnoredName = (name: string) => name.startsWith('.') || name === 'node_modules'

export async function listProjectResources(
  libraries: ResourceLibraryStore,
  projectRoot: string,
  { requestId, signal, onProgress }: IndexOptions,
): Promise<ProjectResourceIndexResult> {
  const scannedAt = Date.now()
  const library = libraries.readProjectResourceLibrary(projectRoot)
  const { scanDirectories } = library.preferences
  const context: IndexContext = { projectRoot, library, favorites: new Set(library.favoriteItemIds) }
  const thumbnails = await thumbnailNames(projectRoot)
  const report = createProgressReporter(onProgress, projectRoot, requestId)
  const state: WalkState = {
    items: new Map(),
    truncationReasons: new Set(),
    entriesVisited: 0,
    visitedDirectories: 0,
    skipped: 0,
    warningCount: 0,
  }

  // Also records why the walk ends, so calling it has an effect. An abort adds no reason, because
  // it is reported as cancelled, not truncated.
  function isOver(): boolean {
    if (state.items.size >= MAX_ITEMS) state.truncationReasons.add('item-limit')
    else if (Date.now() - scannedAt > TIME_LIMIT_MS) state.truncationReasons.add('deadline')
    else return signal.aborted
    return true
  }

  async function addFile(path: string): Promise<void> {
    if (isOver()) return
    if (path.endsWith(WORKFLOW_FILE_SUFFIX) || !resourceKindForExtension(extensionOfPath(path))) {
      state.skipped += 1
      return
    }
    try {
      const item = buildResourceMetadataItem(context, path, await lstat(path))
      const preview = item?.kind === 'text' ? await readPreview(path) : {}
      // The size is checked again because up to 32 files may have passed the check at the top
      // before any was added. No wait lies between this check and the insertion, so the limit
      // holds.
      if (item && state.items.size < MAX_ITEMS)
        state.items.set(item.id, { ...usableThumbnail(item, thumbnails), ...preview })
    } catch {
      // It went away, or is in use: the next run will see.
      state.warningCount += 1
    }
  }

  async function readFolder(folder: string): Promise<readonly Dirent[]> {
    try {
      return await readdir(folder, { withFileTypes: true })
    } catch {
      // An unreadable folder counts as empty with a warning, and the rest of the walk goes on.
      state.warningCount += 1
      return []
    }
  }

  /** Answers the folders below. Links are followed by nobody. */
  async function walkFolder(folder: string, isScanRoot: boolean): Promise<string[]> {
    const entries = await readFolder(folder)
    // A cheap look at the names first spares most folders the disk reads of the full test. A scan
    // root is never left out this way, even if it looks like the application.
    const mayBeOwn = entries.some(({ name }) => name === 'package.json' || name === 'resources')
    if (!isScanRoot && mayBeOwn && looksLikeTessaryAppDirectory(folder)) return []
    state.visitedDirectories += 1
    const visible = entries.filter(({ name }) => !isIgnoredName(name))
    const files = visible.filter((entry) => entry.isFile())
    await mapBounded(files, FILES_AT_ONCE, async ({ name }) => {
      await addFile(join(folder, name))
      state.entriesVisited += 1
      report('indexing', state)
    })
    return visible.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name))
  }

  report('indexing', state)
  let level = scanRootsForProject(projectRoot, scanDirectories)
  // Going level by level means that a run cut short has covered the shallow folders first.
  for (let depth = 0; level.length > 0 && !isOver(); depth += 1) {
    // Scan roots are depth 0, so folders up to 16 levels below them are read. The reason is added
    // only if a folder at level 17 exists.
    if (depth > MAX_DEPTH) {
      state.truncationReasons.add('depth-limit')
      break
    }
    const below: string[] = []
    // Folders are read one after another; only the files within a folder run side by side.
    for (const folder of level) if (!isOver()) below.push(...(await walkFolder(folder, depth === 0)))
    level = below
  }

  const items = [...state.items.values()]
  const truncationReasons = [...state.truncationReasons]
  const truncated = truncationReasons.length > 0
  const { skipped, visitedDirectories, warningCount } = state
  const outcome = { complete: !truncated, metadataComplete: !truncated, requestId, scannedAt, skipped, truncated }
  const answer = { ...outcome, folderPath: projectRoot, items, total: items.length, truncationReasons }
  if (signal.aborted) return { ...answer, ok: false, cancelled: true, visitedDirectories, warningCount }

  // Forced, since the change of phase could otherwise fall within the quiet interval and go
  // unreported.
  report('saving', state, true)
  // A set keeps insertion order, so this is the limit that was hit first.
  const [reason = ''] = truncationReasons
  const snapshot = {
    ...outcome,
    scanDirectoriesKey: scanDirectories.join('|'),
    ...(reason && { truncation: { reason, ...(reason === 'item-limit' && { limit: MAX_ITEMS }) } }),
    truncationReason: reason,
    truncationReasons,
  }
  const thumbnailExists = (path: string) => thumbnails.has(path)
  // The merge works on the library as stored at this moment, not on the copy read before the walk,
  // so edits made in the meantime are not overwritten by old data.
  await libraries.changeProjectResourceLibrary(
    projectRoot,
    (stored) => mergeProjectResourceIndexItems(stored, { items, snapshot, thumbnailExists }, Date.now()),
    signal,
  )
  return { ...answer, ok: true, cancelled: false, visitedDirectories, warningCount }
}

/*
 * Computes the next state of a resource library from the present one and a request, without
 * touching the disk. The results are loose: the store passes them through
 * normalizeProjectResourceLibrary, which drops undefined and malformed fields before writing. One
 * group of functions folds in what an index run or the thumbnail step found, another applies what
 * the user asked for, and a search reads the items. The two groups meet in the manual mark on a
 * category, which an edit sets and a later run respects. The time is handed in where a change
 * needs it.
 */
import type {
  ProjectResourceIndexItem,
  ProjectResourceItem,
  ProjectResourceLibrary,
} from '#shared/bridge/project-resources.ts'
import { startSlices } from '#shared/kit/slices.ts'
import {
  firstText,
  asList,
  asRecord,
  asText,
  isRecord,
  trimmedText,
  unique,
  type UnknownRecord,
} from '#shared/kit/values.ts'
import {
  normalizeLibraryItem,
  normalizeProjectResourceDirectoryRoles,
  normalizeScanDirectories,
  projectItemId,
} from './library-record.ts'

// Every change of a library, as a function of what it was. What the user decided outlasts what a run finds, and no
// item is ever removed: a file that is away for a moment keeps its marks.

export type LibraryChange = Partial<Record<keyof ProjectResourceLibrary, unknown>>

/**
 * Ids are free text used as keys. Without the own-property check an id such as "constructor" would
 * find an inherited member.
 */
const itemOf = ({ items }: ProjectResourceLibrary, itemId: string): ProjectResourceItem | undefined =>
  Object.hasOwn(items, itemId) ? items[itemId] : undefined

/**
 * The item is undefined when normalizeLibraryItem found no id in it. The items then stay as they
 * were.
 */
const withItem = (library: ProjectResourceLibrary, item: ProjectResourceItem | undefined): LibraryChange => ({
  ...library,
  items: item ? { ...library.items, [item.itemId]: item } : library.items,
})

/** Bare: whoever writes the library normalises all its items, and a run may have thousands. */
function itemOfIndexItem({ id, path, kind, fileName, directoryRole, ...facts }: ProjectResourceIndexItem, now: number) {
  // The title and firstSeenAt are starting values for a new item. The merge prefers the stored
  // ones.
  return {
    ...facts,
    ...(directoryRole !== 'uncategorized' && { directoryRole }),
    itemId: projectItemId(id),
    contentType: kind,
    kind,
    fileName,
    sourcePath: path,
    title: fileName,
    firstSeenAt: now,
    lastSeenAt: now,
    updatedAt: now,
  }
}

export interface IndexRun {
  readonly items: readonly ProjectResourceIndexItem[]
  /**
   * Without it the library keeps the snapshot it had.
   */
  readonly snapshot?: object
  /** Of the thumbnail that an item has had so far. */
  readonly thumbnailExists: (path: string) => boolean
}

/** In slices: a run may have thousands of files. */
export async function mergeProjectResourceIndexItems(
  library: ProjectResourceLibrary,
  run: IndexRun,
  now: number,
): Promise<LibraryChange> {
  const favorites = new Set(library.favoriteItemIds)
  // Starts from the stored items, so files that this run did not find stay. The map also spares a
  // copy of the whole record for each found file.
  const merged = new Map<string, unknown>(Object.entries(library.items))
  const slices = startSlices()
  for (const found of run.items) {
    if (slices.isOver()) await slices.next()
    const fresh = itemOfIndexItem(found, now)
    const stored = itemOf(library, fresh.itemId)
    const isManual = stored?.contentCategorySource === 'manual'
    // A manual category keeps its label too, so that the two stay a pair. Otherwise both come from
    // the run.
    const { contentCategory, contentCategoryLabel } = isManual ? stored : fresh
    // Both time and size must match. For a new item the stored side is undefined, so it counts as
    // changed.
    const isUnchanged = stored?.modifiedAt === fresh.modifiedAt && stored?.sizeBytes === fresh.sizeBytes
    // The old thumbnail shows the old contents, so it is kept only for an unchanged file, and only
    // while the picture is still there.
    const kept = isUnchanged && stored?.thumbnailPath && run.thumbnailExists(stored.thumbnailPath)
    // The order matters: stored fields first, then the facts of the run, then the exceptions. An
    // exception that is undefined hides the value from the spreads, so a note that comes with the
    // run does not get in, and an outdated thumbnail path disappears.
    merged.set(fresh.itemId, {
      ...stored,
      ...fresh,
      contentCategory,
      contentCategoryLabel,
      contentCategorySource: isManual ? 'manual' : undefined,
      favorite: favorites.has(fresh.itemId),
      firstSeenAt: stored?.firstSeenAt || now,
      tags: stored?.tags ?? [],
      note: stored?.note,
      title: stored?.title || fresh.title,
      thumbnailPath: fresh.thumbnailPath ?? (kept ? stored?.thumbnailPath : undefined),
    })
  }
  const itemIds = run.items.map(({ id }) => projectItemId(id))
  // The ids are put last and replace whatever ids the run's snapshot carried.
  const indexSnapshot = run.snapshot ? { ...run.snapshot, itemIds } : library.indexSnapshot
  return { ...library, items: Object.fromEntries(merged), indexSnapshot }
}

export type ItemDetail = { readonly id: string } & Partial<Omit<ProjectResourceItem, 'itemId'>>

/** The ids of files are the index's own. A detail without an item is passed over. */
export function mergeProjectResourceIndexDetails(
  library: ProjectResourceLibrary,
  details: readonly ItemDetail[],
): LibraryChange {
  const items = new Map<string, unknown>(Object.entries(library.items))
  for (const { id, ...fields } of details) {
    const itemId = projectItemId(id.trim())
    const stored = items.get(itemId)
    // Reads from the map, so a second detail for the same file builds on the first. The itemId
    // comes last, so that a detail cannot rename its item.
    if (stored) items.set(itemId, { ...asRecord(stored), ...fields, itemId })
  }
  return { ...library, items: Object.fromEntries(items) }
}

/** A category in the panel's entry is only the panel's guess. */
function itemOfPanelEntry(value: unknown) {
  const entry = asRecord(value)
  const asset = asRecord(entry.primaryAsset)
  return {
    contentType: entry.contentType,
    fileName: firstText(asset.title, entry.title),
    title: firstText(entry.title, asset.title),
    kind: firstText(asset.type, entry.contentType),
    width: asset.width,
    height: asset.height,
    sizeBytes: asset.sizeBytes,
    thumbnailPath: asset.thumbnailPath,
    sourcePath: asText(entry.sourcePath) || asset.path,
    note: entry.resourceNote,
    tags: entry.resourceTags,
  }
}

/**
 * An entry is spread over the stored item, where an empty field would wipe out a known value.
 */
const withoutEmpty = (record: UnknownRecord) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined && value !== ''))

export function setProjectResourceFavorite(
  library: ProjectResourceLibrary,
  request: UnknownRecord,
  now: number,
): LibraryChange {
  const itemId = trimmedText(request.itemId)
  // Anything but an explicit false marks the item, a missing field included.
  const favorite = request.favorite !== false
  const others = library.favoriteItemIds.filter((id) => id !== itemId)
  const isMarked = others.length < library.favoriteItemIds.length
  // A marked item keeps its place and a new one goes to the end: with a and b marked, marking a
  // changes nothing and marking c gives a, b, c. The normaliser cuts from the front, so the latest
  // marks survive its limit.
  const marked = isMarked ? library.favoriteItemIds : [...others, itemId]
  const stored = itemOf(library, itemId)
  const entry = isRecord(request.item) ? withoutEmpty(itemOfPanelEntry(request.item)) : {}
  // The entry refreshes facts such as size and path, while stored tags, note and title win. Tags
  // follow the existence of the item, so tags that the user has emptied are not filled again from
  // the entry.
  const item = normalizeLibraryItem({
    ...stored,
    ...entry,
    itemId,
    favorite,
    tags: stored ? stored.tags : entry.tags,
    note: stored?.note || entry.note,
    title: stored?.title || entry.title,
    lastSeenAt: request.item ? now : stored?.lastSeenAt,
    updatedAt: now,
  })
  return { ...withItem(library, item), favoriteItemIds: favorite ? marked : others }
}

/** Saving only roles narrows the scan to their folders when none was chosen. */
export function saveProjectResourcePreferences(library: ProjectResourceLibrary, request: UnknownRecord): LibraryChange {
  const { preferences } = library
  // Roles missing from the request keep their folders, and a role that is given has its list
  // replaced as a whole.
  const directoryRoles =
    'directoryRoles' in request
      ? normalizeProjectResourceDirectoryRoles({ ...preferences.directoryRoles, ...asRecord(request.directoryRoles) })
      : preferences.directoryRoles
  // An explicit list wins, even an empty one. Otherwise role folders are added to the present
  // list, and a folder taken out of a role stays in it.
  const scanDirectories =
    'scanDirectories' in request
      ? normalizeScanDirectories(request.scanDirectories)
      : unique([...preferences.scanDirectories, ...Object.values(directoryRoles).flat()])
  return { ...library, preferences: { directoryRoles, scanDirectories } }
}

export function updateProjectResourceItem(
  library: ProjectResourceLibrary,
  request: UnknownRecord,
  now: number,
): LibraryChange {
  const itemId = trimmedText(request.itemId)
  // Undefined means not given. An empty text is given, and normalising then drops the field, which
  // is how a note is cleared.
  const given = (['contentCategory', 'contentCategoryLabel', 'tags', 'note', 'title'] as const).filter(
    (field) => request[field] !== undefined,
  )
  // An unknown id creates a new item. Giving a category marks it as manual, which is what protects
  // it in mergeProjectResourceIndexItems.
  const item = normalizeLibraryItem({
    ...itemOf(library, itemId),
    itemId,
    ...Object.fromEntries(given.map((field) => [field, request[field]])),
    ...(given.includes('contentCategory') && { contentCategorySource: 'manual' }),
    ...(given.includes('title') && request.titleSource === 'manual' && { titleSource: 'manual' }),
    updatedAt: now,
  })
  return withItem(library, item)
}

export function searchProjectResourceItems({ items }: ProjectResourceLibrary, query: unknown): ProjectResourceItem[] {
  const wanted = trimmedText(query).toLowerCase()
  function fits(item: ProjectResourceItem): boolean {
    const { title, fileName, relativePath, sourcePath, directoryRoleLabel, note } = item
    const names = [title, fileName, relativePath, sourcePath, directoryRoleLabel, note]
    const marks = [item.contentCategory, item.contentCategoryLabel, ...asList(item.tags)]
    return [...names, ...marks].some((text) => trimmedText(text).toLowerCase().includes(wanted))
  }
  // Object.values gives a new array, so sorting leaves the library alone. Items without lastSeenAt
  // count as 0 and come last.
  return Object.values(items)
    .filter((item) => wanted === '' || fits(item))
    .sort((a, b) => (b.lastSeenAt ?? 0) - (a.lastSeenAt ?? 0))
}

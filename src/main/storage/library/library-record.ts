/*
 * Turns loosely typed values, from the file or from an edit, into the exact shapes of the resource
 * library. Fields of the wrong type are dropped or given a default, and a record without its
 * required fields is left out instead of failing the whole. normalizeProjectResourceLibrary is the
 * way in for a full library: it settles favourites and items first, because the snapshot is
 * checked against the items. A normalised library that is passed in again has to come out the
 * same, since the store compares the two texts to decide whether to rewrite the file.
 */
import {
  type ProjectResourceIndexItem,
  type ProjectResourceIndexSnapshot,
  type ProjectResourceItem,
  type ProjectResourceLibrary,
  type ProjectResourcePreferences,
  RESOURCE_ROLE_LABELS,
  RESOURCE_ROLES,
  type ResourceRole,
} from '#shared/bridge/project-resources.ts'
import { choice, finite, flag, nonBlank, nonEmpty } from '#shared/canvas/draft/fields.ts'
import { isAbsolutePath } from '#shared/canvas/draft/media-paths.ts'
import { RESOURCE_CONTENT_CATEGORIES } from '#shared/canvas/resources/classifiers.ts'
import { asList, asRecord, asText, isRecord, trimmedText, unique, withoutAbsent } from '#shared/kit/values.ts'

// The forms of the library file. Their fields stand in the order in which they are written.

const MAX_FAVORITES = 2_000
const MAX_SNAPSHOT_ITEMS = 10_000
const MAX_TAGS = 30
const MAX_NOTE_LENGTH = 1_000
const MAX_PREVIEW_LENGTH = 1_400
const MAX_TRUNCATION_REASONS = 8
const TRUNCATION_REASONS = ['item-limit', 'depth-limit', 'deadline']
const FILE_KINDS = ['audio', 'file', 'image', 'text', 'video'] as const

/**
 * Blank and non-text entries vanish, and duplicates are found after trimming, so " a " and "a"
 * become one.
 */
const texts = (value: unknown) => unique(asList(value).flatMap((text) => nonBlank(text) ?? []))
/**
 * The limit is applied last, so blanks and repeats do not use up places.
 */
const tagsOf = (value: unknown) => texts(value).slice(0, MAX_TAGS)
const noteOf = (value: unknown) => nonBlank(value)?.slice(0, MAX_NOTE_LENGTH)
/**
 * A missing or malformed number becomes 0, and so does a negative one.
 */
const atLeastZero = (value: unknown) => Math.max(0, finite(value) ?? 0)
/**
 * Backslashes become slashes and leading slashes go, so \a\b.png is stored as a/b.png. Nothing
 * left means no path.
 */
const relativePathOf = (value: unknown) =>
  nonBlank(asText(value).replaceAll('\\', '/').replace(/^\/+/, '')) ?? undefined

/**
 * Turns the index's id of a file into its key in the library: a becomes project:a. It does not
 * look for an existing prefix, so callers must pass the bare id.
 */
export const projectItemId = (fileId: string): string => `project:${fileId}`

/** Empty for a folder that is never scanned. */
export function normalizeScanDirectory(value: unknown): string {
  const path = trimmedText(value).replaceAll('\\', '/')
  if (isAbsolutePath(path)) return ''
  const names = path.split('/').filter(Boolean)
  // One name with a leading dot refuses the whole path at whatever depth. That covers .. as well,
  // so a folder cannot lead out of the root. Doubled and trailing slashes disappear: a//b/ becomes
  // a/b.
  return names.some((name) => name.startsWith('.')) ? '' : names.join('/')
}

/**
 * A refused folder arrives here as an empty text, and the filter takes it out.
 */
export const normalizeScanDirectories = (value: unknown): string[] =>
  unique(asList(value).map(normalizeScanDirectory)).filter(Boolean)

export function normalizeProjectResourceDirectoryRoles(value: unknown): ProjectResourcePreferences['directoryRoles'] {
  const stored = asRecord(value)
  // Goes through the known roles, not the stored keys, so a missing role gets an empty list and an
  // unknown one is dropped.
  const roles = RESOURCE_ROLES.map((role) => [role, normalizeScanDirectories(stored[role])] as const)
  return Object.fromEntries(roles) as Record<ResourceRole, string[]>
}

export function normalizeLibraryItem(value: unknown): ProjectResourceItem | undefined {
  const stored = asRecord(value)
  const itemId = nonBlank(stored.itemId)
  // The id is the one field an item cannot do without. Other bad fields simply go missing.
  if (!itemId) return undefined
  // Absent fields are left out of the record, while favorite and tags are present with their
  // defaults.
  return withoutAbsent({
    itemId,
    contentCategory: choice(stored.contentCategory, RESOURCE_CONTENT_CATEGORIES),
    contentCategoryLabel: nonBlank(stored.contentCategoryLabel),
    contentCategorySource: choice(stored.contentCategorySource, ['manual']),
    title: nonBlank(stored.title),
    titleSource: choice(stored.titleSource, ['manual']),
    contentType: nonBlank(stored.contentType),
    sourcePath: nonEmpty(stored.sourcePath),
    relativePath: relativePathOf(stored.relativePath),
    fileName: nonBlank(stored.fileName),
    extension: nonBlank(stored.extension)?.toLowerCase(),
    kind: nonBlank(stored.kind),
    directory: relativePathOf(stored.directory),
    directoryRole: choice(stored.directoryRole, RESOURCE_ROLES),
    directoryRoleLabel: nonBlank(stored.directoryRoleLabel),
    sizeBytes: finite(stored.sizeBytes),
    modifiedAt: finite(stored.modifiedAt),
    width: finite(stored.width),
    height: finite(stored.height),
    thumbnailPath: nonEmpty(stored.thumbnailPath),
    favorite: stored.favorite === true,
    tags: tagsOf(stored.tags),
    note: noteOf(stored.note),
    firstSeenAt: finite(stored.firstSeenAt),
    lastSeenAt: finite(stored.lastSeenAt),
    resourceFingerprint: nonBlank(stored.resourceFingerprint),
    thumbnailCacheKey: nonBlank(stored.thumbnailCacheKey),
    thumbnailSizeBytes: finite(stored.thumbnailSizeBytes),
    thumbnailUpdatedAt: finite(stored.thumbnailUpdatedAt),
    updatedAt: finite(stored.updatedAt),
  })
}

export function normalizeIndexResourceItem(value: unknown): ProjectResourceIndexItem | undefined {
  const found = asRecord(value)
  const [id, fileName, path] = [nonBlank(found.id), nonBlank(found.fileName), nonEmpty(found.path)]
  const relativePath = relativePathOf(found.relativePath)
  // An index item needs all four to be found and shown again, so one of them missing drops the
  // item.
  if (!id || !fileName || !path || !relativePath) return undefined
  // The roles allowed here are the keys of the labels, whereas a library item takes
  // RESOURCE_ROLES. An unknown role becomes uncategorized instead of being left out.
  const roles = Object.keys(RESOURCE_ROLE_LABELS) as (keyof typeof RESOURCE_ROLE_LABELS)[]
  // A character count that is not a number stays absent, so that an unknown count differs from an
  // empty text. Sizes and times, in contrast, fall back to 0.
  return withoutAbsent({
    characterCount: finite(found.characterCount) === undefined ? undefined : atLeastZero(found.characterCount),
    contentCategory: choice(found.contentCategory, RESOURCE_CONTENT_CATEGORIES) ?? 'uncategorized',
    contentCategoryLabel: nonBlank(found.contentCategoryLabel),
    contentCategorySource: choice(found.contentCategorySource, ['manual']),
    directory: relativePathOf(found.directory),
    directoryRole: choice(found.directoryRole, roles) ?? 'uncategorized',
    directoryRoleLabel: nonBlank(found.directoryRoleLabel),
    extension: nonBlank(found.extension)?.toLowerCase(),
    favorite: found.favorite === true,
    fileName,
    height: finite(found.height),
    width: finite(found.width),
    id,
    kind: choice(found.kind, FILE_KINDS) ?? 'file',
    mimeType: nonBlank(found.mimeType),
    modifiedAt: finite(found.modifiedAt) ?? 0,
    note: noteOf(found.note),
    path,
    readable: flag(found.readable),
    relativePath,
    resourceFingerprint: nonBlank(found.resourceFingerprint),
    sizeBytes: atLeastZero(found.sizeBytes),
    tags: tagsOf(found.tags),
    textPreview: nonBlank(asText(found.textPreview).slice(0, MAX_PREVIEW_LENGTH)),
    thumbnailCacheKey: nonBlank(found.thumbnailCacheKey),
    thumbnailPath: nonEmpty(found.thumbnailPath),
    thumbnailSizeBytes: finite(found.thumbnailSizeBytes),
    thumbnailUpdatedAt: finite(found.thumbnailUpdatedAt),
  })
}

/** Keeps the ids of the run's items, not the items. */
export function normalizeProjectResourceIndexSnapshot(
  folderPath: string,
  value: unknown,
  items: Readonly<Record<string, unknown>>,
): ProjectResourceIndexSnapshot | null {
  if (!isRecord(value)) return null
  // A snapshot comes in two forms: with the items of a run, or with the ids it was stored with.
  const fresh = asList(value.items).flatMap((item) => normalizeIndexResourceItem(item) ?? [])
  const freshIds = fresh.map(({ id }) => projectItemId(id))
  const knownIds = () => texts(value.itemIds).filter((id) => Object.hasOwn(items, id))
  // Items win over ids when at least one is valid. Stored ids are kept if the library still has
  // them: project:a and project:gone with just the first among the items give project:a and a
  // total of 1. Ids made from items are not checked this way.
  const itemIds = (fresh.length > 0 ? freshIds : knownIds()).slice(0, MAX_SNAPSHOT_ITEMS)
  const truncation = asRecord(value.truncation)
  const given = asText(value.truncationReason)
  // The structured reason goes first and the plain text fills in. There time-limit is read as
  // deadline, while truncationReason below keeps the text as given.
  const reason =
    choice(truncation.reason, TRUNCATION_REASONS) ??
    choice(given === 'time-limit' ? 'deadline' : given, TRUNCATION_REASONS)
  const limit = finite(truncation.limit) === undefined ? undefined : atLeastZero(truncation.limit)
  // The total is counted after the cut, so 12,000 ids give a total of 10,000.
  return {
    version: 1,
    schemaVersion: 1,
    folderPath,
    complete: value.complete === true,
    itemIds,
    metadataComplete: value.metadataComplete === true,
    requestId: asText(value.requestId),
    scanDirectoriesKey: asText(value.scanDirectoriesKey),
    scannedAt: finite(value.scannedAt) ?? 0,
    skipped: atLeastZero(value.skipped),
    total: itemIds.length,
    truncated: value.truncated === true,
    ...(reason && { truncation: withoutAbsent({ limit, reason }) }),
    truncationReason: given,
    truncationReasons: texts(value.truncationReasons).slice(0, MAX_TRUNCATION_REASONS),
  }
}

export function normalizeProjectResourceLibrary(projectPath: string, value: unknown): ProjectResourceLibrary {
  const stored = asRecord(value)
  // A library without a creation time gets the present one. Once that is written, later reads keep
  // it.
  const createdAt = nonBlank(stored.createdAt) ?? new Date().toISOString()
  // Cuts from the front: of 2,001 favourites the first is lost. New marks are appended, so the
  // oldest one goes.
  const favoriteItemIds = texts(stored.favoriteItemIds).slice(-MAX_FAVORITES)
  const favorites = new Set(favoriteItemIds)
  // An entry without an id is dropped. The others keep their trimmed key, or take their itemId if
  // the key is blank, and of two equal keys the later entry wins.
  const entries = Object.entries(asRecord(stored.items)).flatMap(([key, entry]) => {
    const item = normalizeLibraryItem(entry)
    if (!item) return []
    // Either mark is enough to make an item a favourite. Unmarking therefore has to clear both the
    // list and the item's own field, as setProjectResourceFavorite does.
    return [[key.trim() || item.itemId, { ...item, favorite: item.favorite || favorites.has(item.itemId) }] as const]
  })
  const items = Object.fromEntries(entries)
  const preferences = asRecord(stored.preferences)
  return {
    version: 1,
    projectPath,
    preferences: {
      directoryRoles: normalizeProjectResourceDirectoryRoles(preferences.directoryRoles),
      scanDirectories: normalizeScanDirectories(preferences.scanDirectories),
    },
    favoriteItemIds,
    indexSnapshot: normalizeProjectResourceIndexSnapshot(projectPath, stored.indexSnapshot, items),
    items,
    createdAt,
    updatedAt: nonBlank(stored.updatedAt) ?? createdAt,
  }
}

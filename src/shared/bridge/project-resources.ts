/*
 * Declares the data that a page and the main process exchange about a project's files, and the
 * frozen table of channels that carry it. A listing answers with index items, while progress,
 * thumbnail patches and file changes arrive as pushed events. The library channels answer with the
 * whole library, so a page can replace its copy instead of merging changes. `requestId` links a
 * listing with its cancellation, progress and patches, and `watchId` links a watch with its
 * changes and its stop.
 */
import { type Failure, pushedEvent, request } from './channel.ts'
import type { ResourceMetadata } from './resource-metadata.ts'

// The files of the project whose canvas a page shows. Personal canvases have none.

export const RESOURCE_ROLES = ['output', 'reference', 'material'] as const
/**
 * Derived from the array, so a role added there becomes a compile error in `RESOURCE_ROLE_LABELS`
 * until it has a label.
 */
export type ResourceRole = (typeof RESOURCE_ROLES)[number]

/**
 * "uncategorized" has a label but is no `ResourceRole`: an index item may carry it, yet
 * preferences can assign no directory to it.
 */
export const RESOURCE_ROLE_LABELS: Readonly<Record<ResourceRole | 'uncategorized', string>> = Object.freeze({
  output: '输出',
  reference: '参考',
  material: '素材',
  uncategorized: '未分类',
})

export interface ProjectResourcePreferences {
  /**
   * Each role needs its key, with an empty array when no directory has that role. `Partial` in the
   * save channel reaches only the top level, so a change may omit `directoryRoles` but cannot send
   * just one role of it.
   */
  readonly directoryRoles: Readonly<Record<ResourceRole, readonly string[]>>
  /** Relative to the project; the whole project when there is none. */
  readonly scanDirectories: readonly string[]
}

/** Known only while the file has not changed. */
export interface ResourcePresentation {
  readonly width?: number
  readonly height?: number
  readonly thumbnailPath?: string
  readonly thumbnailCacheKey?: string
  readonly thumbnailSizeBytes?: number
  readonly thumbnailUpdatedAt?: number
}

/**
 * Shared by library items and index items. All of it is optional here; `ProjectResourceIndexItem`
 * declares `fileName` again to make it required.
 */
interface FileFacts extends ResourcePresentation {
  readonly fileName?: string
  readonly extension?: string
  readonly directory?: string
  readonly directoryRoleLabel?: string
  readonly sizeBytes?: number
  readonly modifiedAt?: number
  readonly resourceFingerprint?: string
}

/** What is known of one resource beyond its content. */
export interface ProjectResourceItem extends ResourceMetadata, FileFacts {
  /**
   * `ResourceMetadata` leaves `itemId`, `favorite` and `tags` optional; a library item must have
   * all three, with an empty array for no tags.
   */
  readonly itemId: string
  readonly contentType?: string
  readonly relativePath?: string
  readonly kind?: string
  readonly directoryRole?: ResourceRole
  readonly favorite: boolean
  readonly tags: readonly string[]
  readonly lastSeenAt?: number
  readonly updatedAt?: number
}

/**
 * Closed only for index items. The `kind` of a library item is a plain string, so a switch over
 * these five values does not cover it.
 */
export type ResourceFileKind = 'image' | 'video' | 'audio' | 'text' | 'file'

/** One file as the index found it. */
export interface ProjectResourceIndexItem extends FileFacts {
  /**
   * The key by which a `ProjectResourceIndexPatch` entry finds its item.
   */
  readonly id: string
  readonly path: string
  readonly relativePath: string
  readonly fileName: string
  readonly kind: ResourceFileKind
  readonly mimeType?: string
  readonly contentCategory?: string
  readonly contentCategoryLabel?: string
  readonly contentCategorySource?: 'manual'
  readonly directoryRole?: ResourceRole | 'uncategorized'
  /**
   * Unlike in a library item, this may be absent, which says nothing about the file, whereas false
   * is a statement.
   */
  readonly favorite?: boolean
  readonly note?: string
  readonly tags?: readonly string[]
  readonly readable?: boolean
  readonly characterCount?: number
  readonly textPreview?: string
}

export interface ProjectResourceIndexSnapshot {
  readonly version: 1
  readonly schemaVersion: 1
  readonly folderPath: string
  readonly complete: boolean
  /**
   * Ids only: the snapshot holds no item data, so it cannot stand in for the items of a listing.
   */
  readonly itemIds: readonly string[]
  readonly metadataComplete: boolean
  readonly requestId: string
  readonly scanDirectoriesKey: string
  readonly scannedAt: number
  readonly skipped: number
  readonly total: number
  readonly truncated: boolean
  readonly truncation?: { readonly limit?: number; readonly reason: string }
  readonly truncationReason: string
  readonly truncationReasons: readonly string[]
}

export interface ProjectResourceLibrary {
  readonly version: 1
  readonly projectPath: string
  readonly preferences: ProjectResourcePreferences
  readonly favoriteItemIds: readonly string[]
  readonly indexSnapshot: ProjectResourceIndexSnapshot | null
  /**
   * The type promises an item for any string, but an id that is not in the library gives undefined
   * at run time.
   */
  readonly items: Readonly<Record<string, ProjectResourceItem>>
  /**
   * The library's own times are strings, while the times of its items and of the snapshot are
   * numbers; the two cannot be compared directly.
   */
  readonly createdAt: string
  readonly updatedAt: string
}

/**
 * One flat shape rather than a union: testing `ok` narrows nothing, and a failed listing must
 * still fill `items`, the counts and the truncation fields.
 */
export interface ProjectResourceIndexResult {
  readonly ok: boolean
  readonly error?: string
  /** "not-project-scope" for a personal canvas. */
  readonly status?: string
  readonly cancelled?: boolean
  readonly complete: boolean
  readonly folderPath: string
  readonly items: readonly ProjectResourceIndexItem[]
  readonly metadataComplete: boolean
  readonly requestId?: string
  readonly scannedAt: number
  readonly skipped: number
  readonly total: number
  readonly truncated: boolean
  readonly truncationReasons: readonly string[]
  readonly visitedDirectories?: number
  readonly warningCount?: number
}

export interface ProjectResourceIndexProgress {
  readonly complete: boolean
  readonly discovered: number
  readonly discoveredItems: number
  readonly indexed: number
  readonly directoriesVisited: number
  readonly visitedDirectories: number
  readonly entriesVisited: number
  readonly processedEntries: number
  readonly skipped: number
  readonly phase: string
  readonly folderPath: string
  readonly requestId: string
  readonly updatedAt: number
  readonly error?: string
  readonly thumbnailReady?: number
  readonly thumbnailTarget?: number
}

/**
 * Each entry has an id and whichever presentation fields are known, so a receiver should merge it
 * into the item; replacing the item would lose its path and names.
 */
export interface ProjectResourceIndexPatch {
  readonly folderPath: string
  readonly items: readonly (ResourcePresentation & { readonly id: string })[]
  readonly requestId: string
  readonly updatedAt: number
}

export interface ProjectResourceWatchChange {
  readonly changedAt: number
  readonly changes: readonly { readonly eventType: string; readonly relativePath: string }[]
  readonly eventType: string
  readonly folderPath: string
  readonly relativePath: string
  readonly watchId: string
}

export interface ProjectResourceWatchAnswer {
  readonly ok: boolean
  readonly error?: string
  readonly status?: string
  readonly folderPath?: string
  /**
   * Flags typed `true` are either set or absent; test them for truth, because false does not occur
   * in the type.
   */
  readonly recursive?: true
  readonly reused?: true
  readonly skipped?: true
  readonly startedAt?: number
  readonly watchId?: string
}

export interface ResourceListOptions {
  readonly requestId?: string
  readonly maxThumbnails?: number
  readonly warmThumbnailCount?: number
  readonly completeIndex?: boolean
}

/**
 * `Fields` exists only on success. A search therefore gives `items` beside `library` once `ok` is
 * true, while on failure the library may be null and has to be checked.
 */
export type ResourceLibraryAnswer<Fields = object> =
  | ({ readonly ok: true; readonly library: ProjectResourceLibrary } & Fields)
  | (Failure & { readonly library: ProjectResourceLibrary | null; readonly status?: string })

export interface FavoriteRequest {
  /**
   * The change names the wanted state instead of toggling it, so sending the same request twice
   * asks for the same thing.
   */
  readonly itemId: string
  readonly favorite: boolean
  /** The panel's entry, from which a new item takes its names. */
  readonly item?: object
}

/**
 * Freezing fixes the table itself. The `request` entries are asked by the page and answered once;
 * the three `pushedEvent` entries at the end come without being asked for.
 */
export const PROJECT_RESOURCE_CHANNELS = Object.freeze({
  listProjectResources: request<[folderPath: string, options?: ResourceListOptions], ProjectResourceIndexResult>(
    'desktop:list-project-resources',
  ),
  cancelProjectResourceListing: request<
    [requestId: string],
    { readonly ok: true; readonly canceled: boolean; readonly requestId: string }
  >('desktop:cancel-project-resource-listing'),
  startProjectResourceWatch: request<
    [folderPath: string, options?: { readonly debounceMs?: number; readonly watchId?: string }],
    ProjectResourceWatchAnswer
  >('desktop:start-project-resource-watch'),
  stopProjectResourceWatch: request<
    [watchId?: string],
    { readonly ok: true; readonly stopped: boolean; readonly watchId?: string }
  >('desktop:stop-project-resource-watch'),
  loadProjectResourceLibrary: request<[folderPath: string], ResourceLibraryAnswer>(
    'desktop:load-project-resource-library',
  ),
  setProjectResourceFavorite: request<[folderPath: string, change: FavoriteRequest], ResourceLibraryAnswer>(
    'desktop:set-project-resource-favorite',
  ),
  saveProjectResourcePreferences: request<
    [folderPath: string, preferences: Partial<ProjectResourcePreferences>],
    ResourceLibraryAnswer
  >('desktop:save-project-resource-preferences'),
  updateProjectResourceItem: request<
    [folderPath: string, change: ResourceMetadata & { readonly itemId: string }],
    ResourceLibraryAnswer
  >('desktop:update-project-resource-item'),
  searchProjectResourceLibrary: request<
    [folderPath: string, query: string],
    ResourceLibraryAnswer<{ readonly items: readonly ProjectResourceItem[] }>
  >('desktop:search-project-resource-library'),
  onProjectResourceProgress: pushedEvent<ProjectResourceIndexProgress>('desktop:project-resource-progress'),
  onProjectResourcePatch: pushedEvent<ProjectResourceIndexPatch>('desktop:project-resource-patch'),
  onProjectResourceChange: pushedEvent<ProjectResourceWatchChange>('desktop:project-resource-change'),
})

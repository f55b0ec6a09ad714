/*
 * Builds the index record of one file from its path, its size and time, and what the library
 * already holds about it. The extension decides the kind, and with it whether there is a record at
 * all. What the user set, such as notes, tags and favorites, is carried over from the library;
 * facts about the file are taken anew.
 */
import { basename, posix, relative } from 'node:path'
import {
  type ProjectResourceIndexItem,
  type ProjectResourceLibrary,
  RESOURCE_ROLE_LABELS,
  type ResourceFileKind,
  type ResourcePresentation,
} from '#shared/bridge/project-resources.ts'
import { choice } from '#shared/canvas/draft/fields.ts'
import { extensionOfPath, mimeTypeOfPath } from '#shared/canvas/draft/media-paths.ts'
import { RESOURCE_CONTENT_CATEGORIES, resourceCategoryLabel } from '#shared/canvas/resources/classifiers.ts'
import { pickMembers, withoutAbsent } from '#shared/kit/values.ts'
import { PLAIN_TEXT_EXTENSIONS } from '#shared/media/document-extensions.ts'
import { stableResourceId } from '../../grants/resource-metadata.ts'
import { projectItemId } from '../library-record.ts'
import { inferredDirectoryRoleForPath, preferredDirectoryRoleForPath } from './directory-roles.ts'

const EXTENSIONS: Readonly<Record<ResourceFileKind, readonly string[]>> = {
  image: ['png', 'jpg', 'jpeg', 'webp', 'gif', 'bmp', 'avif', 'svg'],
  video: ['mp4', 'm4v', 'mov', 'webm', 'mkv', 'avi'],
  audio: ['mp3', 'wav', 'm4a', 'aac', 'flac', 'ogg', 'opus'],
  text: PLAIN_TEXT_EXTENSIONS,
  file: ['docx', 'doc', 'pdf', 'ppt', 'pptx', 'xls', 'xlsx', 'psd', 'ai', 'zip'],
}
/**
 * Turns the table round for lookup by extension. Should an extension stand in two lists, the later
 * list wins.
 */
const KINDS = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, extensions]) =>
    extensions.map((extension) => [extension, kind as ResourceFileKind] as const),
  ),
)
const PRESENTATION = [
  'height',
  'thumbnailCacheKey',
  'thumbnailPath',
  'thumbnailSizeBytes',
  'thumbnailUpdatedAt',
  'width',
] as const satisfies readonly (keyof ResourcePresentation)[]

export const resourceKindForExtension = (extension: string): ResourceFileKind | '' => KINDS.get(extension) ?? ''

export interface FileStatus {
  readonly size: number
  readonly mtimeMs: number
}

/**
 * A file of 1200 bytes changed at time 5 gives "1200:5". A new size or time gives another text,
 * which marks what was derived from the old content as outdated.
 */
export const resourceFingerprint = ({ size, mtimeMs }: FileStatus): string => `${size}:${mtimeMs}`

export interface IndexContext {
  readonly projectRoot: string
  readonly library: Pick<ProjectResourceLibrary, 'items' | 'preferences'>
  readonly favorites: ReadonlySet<string>
}

/** None for a file that no part of the application can use. */
export function buildResourceMetadataItem(
  { projectRoot, library, favorites }: IndexContext,
  path: string,
  status: FileStatus,
): ProjectResourceIndexItem | undefined {
  const extension = extensionOfPath(path)
  const kind = resourceKindForExtension(extension)
  if (!kind) return undefined
  // Slashes are needed on Windows too, because `posix.dirname` and the folder role matching split
  // on them.
  const relativePath = relative(projectRoot, path).replaceAll('\\', '/')
  const id = stableResourceId(projectRoot, path)
  const fingerprint = resourceFingerprint(status)
  // Library entries are keyed by the project item id, not by the bare resource id.
  const known = library.items[projectItemId(id)]
  const directory = posix.dirname(relativePath)
  const category = choice(known?.contentCategory, RESOURCE_CONTENT_CATEGORIES) ?? 'uncategorized'
  // A stored label is kept only when the user chose the category by hand; otherwise the label
  // follows from the category.
  const isManual = known?.contentCategorySource === 'manual'
  // The preferred role is an empty text when no folder of the user's matches, so `||` moves on to
  // the guess from folder names.
  const directoryRole =
    preferredDirectoryRoleForPath(relativePath, library.preferences.directoryRoles) ||
    inferredDirectoryRoleForPath(relativePath)
  // Size and thumbnail fields are taken over only while the fingerprint is unchanged. If the
  // library has "10:5" and the file is now "12:9", they are left out, or the old picture would
  // stand for the new content.
  return withoutAbsent<ProjectResourceIndexItem>({
    ...(known?.resourceFingerprint === fingerprint && pickMembers(known, PRESENTATION)),
    contentCategory: category,
    contentCategoryLabel: (isManual && known.contentCategoryLabel) || resourceCategoryLabel(category),
    contentCategorySource: isManual ? 'manual' : undefined,
    directory: directory === '.' ? '' : directory,
    directoryRole,
    directoryRoleLabel: RESOURCE_ROLE_LABELS[directoryRole],
    extension,
    kind,
    favorite: favorites.has(projectItemId(id)) || known?.favorite === true,
    fileName: basename(path),
    id,
    mimeType: mimeTypeOfPath(path) ?? '',
    modifiedAt: status.mtimeMs,
    path,
    relativePath,
    resourceFingerprint: fingerprint,
    sizeBytes: status.size,
    note: known?.note ?? '',
    tags: known?.tags ?? [],
  })
}

// What the user has said about the resources of a canvas root: one record in its metadata folder.

import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { choice, finite, nonBlank } from '#shared/canvas/draft/fields.ts'
import { RESOURCE_CONTENT_CATEGORIES } from '#shared/canvas/resources/classifiers.ts'
import { asList, asRecord, unique, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { createKeyedLock } from '#shared/kit/waiting.ts'
import { openStableOwnedFile, readAndClose } from '#main/platform/files/owned-files.ts'
import { ensureScopedDirectory } from '#main/platform/files/scoped-directories.ts'
import { writeScopedJsonDurable } from '#main/platform/files/scoped-files.ts'
import type { ResourceLibraryPort } from '../grants/resource-metadata.ts'
import { METADATA_FOLDER } from '../projects/layout.ts'

const MAX_TAGS = 30
const MAX_NOTE_LENGTH = 1000

const libraryFolder = (root: string) => join(root, METADATA_FOLDER, 'resources')
export const projectResourceLibraryPath = (root: string): string => join(libraryFolder(root), 'library.json')

function normalizeLibraryItem(stored: UnknownRecord) {
  return withoutAbsent({
    itemId: nonBlank(stored.itemId),
    contentCategory: choice(stored.contentCategory, RESOURCE_CONTENT_CATEGORIES),
    contentCategoryLabel: nonBlank(stored.contentCategoryLabel),
    contentCategorySource: choice(stored.contentCategorySource, ['manual']),
    title: nonBlank(stored.title),
    titleSource: choice(stored.titleSource, ['manual']),
    sourcePath: nonBlank(stored.sourcePath),
    favorite: stored.favorite === true,
    tags: unique(asList(stored.tags).flatMap((tag) => nonBlank(tag) ?? [])).slice(0, MAX_TAGS),
    note: nonBlank(stored.note)?.slice(0, MAX_NOTE_LENGTH),
    firstSeenAt: finite(stored.firstSeenAt),
    updatedAt: finite(stored.updatedAt),
  })
}

function normalizeProjectResourceLibrary(root: string, stored: UnknownRecord) {
  const createdAt = nonBlank(stored.createdAt) ?? new Date().toISOString()
  const items = Object.values(asRecord(stored.items)).map((item) => normalizeLibraryItem(asRecord(item)))
  return {
    version: 1,
    projectPath: root,
    preferences: stored.preferences ?? {
      directoryRoles: { output: [], reference: [], material: [] },
      scanDirectories: [],
    },
    favoriteItemIds: asList(stored.favoriteItemIds),
    indexSnapshot: stored.indexSnapshot ?? null,
    items: Object.fromEntries(items.flatMap((item) => (item.itemId ? [[item.itemId, item] as const] : []))),
    createdAt,
    updatedAt: nonBlank(stored.updatedAt) ?? createdAt,
  }
}

/** A damaged file fails the read, so that it is never replaced by an empty one. */
function readProjectResourceLibrary(root: string) {
  const path = projectResourceLibraryPath(root)
  const stored: unknown = existsSync(path) ? JSON.parse(readAndClose(openStableOwnedFile(root, path)).toString()) : {}
  return normalizeProjectResourceLibrary(root, asRecord(stored))
}

function writeProjectResourceLibrary(root: string, library: object) {
  const written = normalizeProjectResourceLibrary(root, { ...library, updatedAt: new Date().toISOString() })
  ensureScopedDirectory(root, libraryFolder(root))
  writeScopedJsonDurable(root, projectResourceLibraryPath(root), written)
  return written
}

const updateProjectResourceItem: ResourceLibraryPort['updateProjectResourceItem'] = (root, change) => {
  const library = readProjectResourceLibrary(root)
  const { itemId, contentCategory, contentCategoryLabel, tags, note, title, titleSource } = change
  const item = {
    ...library.items[itemId],
    ...withoutAbsent({ itemId, contentCategory, contentCategoryLabel, tags, note, title }),
    ...(contentCategory !== undefined && { contentCategorySource: 'manual' }),
    ...(title !== undefined && titleSource === 'manual' && { titleSource }),
    updatedAt: Date.now(),
  }
  return {
    ok: true,
    library: writeProjectResourceLibrary(root, { ...library, items: { ...library.items, [itemId]: item } }),
  }
}

export function createResourceLibrary(): ResourceLibraryPort {
  const inTurn = createKeyedLock()
  return Object.freeze<ResourceLibraryPort>({
    contentCategories: RESOURCE_CONTENT_CATEGORIES,
    readProjectResourceLibrary,
    writeProjectResourceLibrary,
    updateProjectResourceItem,
    withResourceLibraryWrite: (root, write) => inTurn(resolve(root).toLowerCase(), write),
  })
}

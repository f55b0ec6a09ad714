// What is known of the resources of a canvas root beyond their content: one record in its metadata folder.

import { join, resolve } from 'node:path'
import type { ProjectResourceLibrary } from '#shared/bridge/project-resources.ts'
import { RESOURCE_CONTENT_CATEGORIES } from '#shared/canvas/resources/classifiers.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { nextTask } from '#shared/kit/slices.ts'
import { createKeyedLock } from '#shared/kit/waiting.ts'
import { replaceFileDurableAsync } from '#main/platform/files/atomic-publish.ts'
import { recordOrSetAside } from '#main/platform/files/damaged-files.ts'
import { openStableOwnedFile } from '#main/platform/files/owned-files.ts'
import { identityFromStat } from '#main/platform/files/owned-paths.ts'
import { linkStatus, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { ensureScopedDirectory } from '#main/platform/files/scoped-directories.ts'
import { prettyJson, writeScopedJsonDurable } from '#main/platform/files/scoped-files.ts'
import { createReadMemory } from '../grants/identity/read-memory.ts'
import type { ResourceLibraryPort } from '../grants/resource-metadata.ts'
import { METADATA_FOLDER } from '../projects/layout.ts'
import { type LibraryChange, updateProjectResourceItem } from './library-edits.ts'
import { normalizeProjectResourceLibrary } from './library-record.ts'

const REMEMBERED_LIBRARIES = 4
export const NO_RESOURCE_ID = '资源标识为空。'

const libraryFolder = (root: string) => join(root, METADATA_FOLDER, 'resources')
export const projectResourceLibraryPath = (root: string): string => join(libraryFolder(root), 'library.json')

export interface ResourceLibraryStore extends ResourceLibraryPort {
  readonly readProjectResourceLibrary: (root: string) => ProjectResourceLibrary
  /**
   * Normalises and writes at once, outside the queue. A caller that needs an order with other
   * changes wraps it in withResourceLibraryWrite.
   */
  readonly writeProjectResourceLibrary: (root: string, library: LibraryChange) => ProjectResourceLibrary
  /** One change after another, without holding the main thread for the disk. An aborted one leaves the file. */
  readonly changeProjectResourceLibrary: (
    root: string,
    change: (library: ProjectResourceLibrary) => LibraryChange | Promise<LibraryChange>,
    signal?: AbortSignal,
  ) => Promise<ProjectResourceLibrary>
}

export function createResourceLibrary(): ResourceLibraryStore {
  const inTurn = createKeyedLock()
  const memory = createReadMemory<ProjectResourceLibrary>(REMEMBERED_LIBRARIES)

  function withResourceLibraryWrite<Answer>(root: string, write: () => Answer | Promise<Answer>): Promise<Answer> {
    // Different spellings of one folder have to share a queue, so the key is the resolved path in
    // lower case. Two folders that differ just in letter case merely wait for each other.
    return inTurn(resolve(root).toLowerCase(), write)
  }

  function remember(path: string, library: ProjectResourceLibrary): ProjectResourceLibrary {
    // The identity is taken from the file as it now stands, so this must run after the file has
    // been written or read.
    memory.remember(path, identityFromStat(linkStatus(path)), library)
    return library
  }

  function write(root: string, library: ProjectResourceLibrary): ProjectResourceLibrary {
    ensureScopedDirectory(root, libraryFolder(root))
    writeScopedJsonDurable(root, projectResourceLibraryPath(root), library)
    return remember(projectResourceLibraryPath(root), library)
  }

  /** A file that cannot be read fails; one that is damaged is kept beside the new one. */
  function readStored(root: string, path: string): unknown {
    // No file yet gives undefined, which the normaliser turns into an empty library.
    if (!linkStatusIfPresent(path)) return undefined
    const file = openStableOwnedFile(root, path)
    let text: string
    try {
      text = file.readBytes().toString()
    } finally {
      // Closes the file even when reading fails, and before a damaged one is set aside below.
      file.close()
    }
    return recordOrSetAside(path, text)
  }

  // Reading can also write: a library that is missing or not in its normal form is put on the disk
  // in that form, so that the next read finds nothing to change.
  function readProjectResourceLibrary(root: string): ProjectResourceLibrary {
    const path = projectResourceLibraryPath(root)
    const known = memory.recall(path)
    // The memory goes by path, but the library carries the root as it was spelled. The roots /p
    // and /p/ lead to the same path, and the second must not get a library that names the first.
    if (known?.projectPath === root) return known
    const stored = readStored(root, path)
    const library = normalizeProjectResourceLibrary(root, stored)
    // Compares the texts, so the order of fields counts as well. The normalisers have to give the
    // same order each time, or every fresh read would rewrite the file.
    const isNormal = JSON.stringify(stored) === JSON.stringify(library)
    return isNormal ? remember(path, library) : write(root, library)
  }

  // The new time replaces the one in the change before normalising, so callers need not set it.
  const dated = (root: string, library: LibraryChange) =>
    normalizeProjectResourceLibrary(root, { ...library, updatedAt: new Date().toISOString() })

  return Object.freeze<ResourceLibraryStore>({
    contentCategories: RESOURCE_CONTENT_CATEGORIES,
    withResourceLibraryWrite,
    readProjectResourceLibrary,
    writeProjectResourceLibrary: (root, library) => write(root, dated(root, library)),
    changeProjectResourceLibrary: (root, change, signal) =>
      withResourceLibraryWrite(root, async () => {
        const path = projectResourceLibraryPath(root)
        // The read happens inside the turn, so a change sees the result of the one queued before
        // it. Reading earlier would lose that result.
        const changed = await change(readProjectResourceLibrary(root))
        // With thousands of files each step takes a while, so that the loop turns in between.
        await nextTask()
        const library = dated(root, changed)
        await nextTask()
        // The work above gave other tasks a chance to abort. Nothing of this change has reached
        // the disk yet.
        signal?.throwIfAborted()
        ensureScopedDirectory(root, libraryFolder(root))
        // The signal is asked once more just before the rename. Until then the old file is in
        // place, so an abort leaves it whole.
        await replaceFileDurableAsync(path, prettyJson(library), { beforeRename: () => signal?.throwIfAborted() })
        return remember(path, library)
      }),
    updateProjectResourceItem(root, change) {
      const library = readProjectResourceLibrary(root)
      // A blank id is refused with the present library in the answer, and no edit is written.
      if (trimmedText(change.itemId) === '') return { ok: false, error: NO_RESOURCE_ID, library }
      return { ok: true, library: write(root, dated(root, updateProjectResourceItem(library, change, Date.now()))) }
    },
  })
}

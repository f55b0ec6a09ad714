/*
 * Finds where a verified project folder went after its path vanished. If the old parent folder
 * still exists, its direct children are searched; if the parent is gone too, an optional lookup
 * proposes a path. Either way a candidate must have the recorded fingerprint and still hold
 * project content, and the old path must still be absent. The answer joins the folder's present
 * identity with its earlier location.
 */
import { readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { ProjectLocation } from '#shared/bridge/projects.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { assertOrdinaryAbsolutePath } from '#main/platform/files/owned-paths.ts'
import { linkStatusIfPresent, sameObject, samePath } from '#main/platform/files/paths.ts'
import { identityKeyForPath, type ProjectFolderIdentity, type VerifiedProjectRoot } from './folder-identity.ts'
import { isCanvasEntry, isMetadataEntry } from './folder-inspection.ts'

/**
 * A parent with exactly this many entries is still searched; one more and the search gives up, so
 * a partial search never passes for a unique match.
 */
const MAX_SEARCHED_ENTRIES = 4_096

export interface RelocatedIdentity extends ProjectFolderIdentity {
  readonly relocatedFrom: ProjectLocation
}

/** Finds a folder anywhere on its volume by device and inode, never by name. */
export type FolderLookup = (root: VerifiedProjectRoot) => string | undefined

const isAbsent = (path: string) => linkStatusIfPresent(path) === null

function identityIfReadable(folderPath: string): ProjectFolderIdentity | undefined {
  try {
    return identityKeyForPath(folderPath)
  } catch (error) {
    // An entry that vanished or may not be read is passed over, so one such neighbour does not end
    // the search. Other errors go up to the caller.
    if (isOneOf(errorCode(error), ['ENOENT', 'EACCES', 'EPERM'])) return undefined
    throw error
  }
}

function isSameFolder(found: ProjectFolderIdentity, grant: VerifiedProjectRoot): boolean {
  if (found.rootIsLink || found.identityFingerprint !== grant.identityFingerprint) return false
  // Some file systems give a deleted folder's inode to the next new one, which the user never chose.
  return readdirSync(found.canonicalPath).some((name) => isMetadataEntry(name) || isCanvasEntry(name))
}

/**
 * Looks one level deep only: a project moved into a sibling folder is not found here.
 */
function searchParent(parent: string, grant: VerifiedProjectRoot): ProjectFolderIdentity | undefined {
  const proveParent = () => assertOrdinaryAbsolutePath(parent, { expectDirectory: true }).stat
  const parentBefore = proveParent()
  const entries = readdirSync(parent, { withFileTypes: true })
  if (entries.length > MAX_SEARCHED_ENTRIES) return undefined
  const [match, another] = entries.flatMap((entry) => {
    const path = join(parent, entry.name)
    const found = entry.isDirectory() ? identityIfReadable(path) : undefined
    // The canonical path must equal the listed one, which drops an entry that really lies
    // elsewhere.
    return found && samePath(found.canonicalPath, path) && isSameFolder(found, grant) ? [found] : []
  })
  // Two matches are as good as none, and an old path that exists again means that the project did
  // not simply move.
  if (!match || another || !isAbsent(grant.canonicalPath)) return undefined
  // The entries were read by path, so they count only if that path still names the same parent
  // folder as before.
  if (!sameObject(proveParent(), parentBefore)) throw new Error('项目上级文件夹已变化，请重新选择项目。')
  const current = identityKeyForPath(match.canonicalPath)
  if (current.rootIsLink || current.identityKey !== match.identityKey)
    throw new Error('项目文件夹已变化，请重新选择项目。')
  return current
}

/**
 * The proposed path is not taken on trust: both absences are checked again after the lookup, and
 * the folder's identity is read from disk.
 */
function searchVolume(parent: string, grant: VerifiedProjectRoot, lookUp?: FolderLookup) {
  const path = lookUp?.(grant)
  if (!path || !isAbsent(grant.canonicalPath) || !isAbsent(parent)) return undefined
  const found = identityKeyForPath(path)
  return isSameFolder(found, grant) ? found : undefined
}

/** Where a verified root went after its path vanished; any uncertainty answers nothing. */
export function findRenamedProjectRoot(
  requestedPath: string,
  grant: VerifiedProjectRoot | undefined,
  expectedKey = '',
  lookUp?: FolderLookup,
): RelocatedIdentity | undefined {
  if (!grant || !samePath(requestedPath, grant.canonicalPath)) return undefined
  // An empty expected key skips the comparison.
  if ((expectedKey && expectedKey !== grant.identityKey) || !isAbsent(requestedPath)) return undefined
  const parent = dirname(grant.canonicalPath)
  const found = isAbsent(parent) ? searchVolume(parent, grant, lookUp) : searchParent(parent, grant)
  return found && { ...found, relocatedFrom: { folderPath: grant.canonicalPath, identityKey: grant.identityKey } }
}

import { readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { orNull } from '#shared/kit/records.ts'
import { linkStatus, samePath } from '#main/platform/files/paths.ts'
import { fingerprintOf, type VerifiedProjectRoot } from './folder-identity.ts'

/** The search runs on the main thread, at every start while a project is missing. */
const MOST_ENTRIES = 20_000
/** Hidden and system folders hold the recycle bins: a project that was thrown away is not followed there. */
const NOT_ENTERED = /^[.$]|^node_modules$/

const fingerprintAt = (path: string) => orNull(() => fingerprintOf(linkStatus(path)))
const deviceOf = (fingerprint: string | null) => fingerprint?.split(':')[0]

function nearestRemaining(path: string): string {
  return fingerprintAt(path) || dirname(path) === path ? path : nearestRemaining(dirname(path))
}

/**
 * Node cannot open a folder by its inode, so this looks outwards from where the project was, the nearest folders first,
 * without following links or leaving the volume or the home folder. A project that moved too far is not found.
 */
export function lookupProjectFolderById(
  { canonicalPath, identityFingerprint }: VerifiedProjectRoot,
  homePath: string,
): string | undefined {
  const reached = new Set([nearestRemaining(canonicalPath)])
  let entriesRead = 0
  for (const folder of reached) {
    const fingerprint = fingerprintAt(folder)
    if (fingerprint === identityFingerprint) return folder
    if (entriesRead >= MOST_ENTRIES || deviceOf(fingerprint) !== deviceOf(identityFingerprint)) continue
    const entries = orNull(() => readdirSync(folder, { withFileTypes: true })) ?? []
    entriesRead += entries.length
    for (const entry of entries)
      if (entry.isDirectory() && !NOT_ENTERED.test(entry.name)) reached.add(join(folder, entry.name))
    if (!samePath(folder, homePath)) reached.add(dirname(folder))
  }
  return undefined
}

/*
 * Turns the parsed manifest into a lookup of frozen entries, or throws. The head is checked first,
 * then each entry by `readEntry`; one bad entry rejects the whole manifest. The entries share the
 * set `taken`, through which a later one sees the paths before it.
 */
import { boolean, exactRecord, hex64, list, literal, matching, refuse, safeInteger } from '#shared/kit/records.ts'
import { MAX_BYTES, resourceType, type ResourceEntry } from '#shared/bridge/renderer-resources.ts'
import { asText } from '#shared/kit/values.ts'

const MAX_RESOURCES = 2048

/** The entries of a parsed manifest by their exact path. */
export function validateManifest(value: unknown): ReadonlyMap<string, ResourceEntry> {
  const fail = refuse('RENDERER_MANIFEST_INVALID')
  const manifest = exactRecord(value, ['schemaVersion', 'buildCommit', 'buildDirty', 'resources'], fail)
  literal(manifest.schemaVersion, 1, fail)
  matching(manifest.buildCommit, /^[0-9a-f]{40}$/, fail)
  boolean(manifest.buildDirty, fail)
  const taken = new Set<string>()
  // At least one entry is required, so an empty list is refused like one of 2,049.
  const entries = list(manifest.resources, { min: 1, max: MAX_RESOURCES }, (entry) => readEntry(entry, taken), fail)
  return new Map(entries.map((entry) => [entry.path, entry]))
}

function readEntry(value: unknown, takenPaths: Set<string>): ResourceEntry {
  const fail = refuse('RENDERER_MANIFEST_ENTRY_INVALID')
  const entry = exactRecord(value, ['path', 'mime', 'bytes', 'sha256'], fail)
  const path = asText(entry.path)
  // Two such paths would be one file where the file system ignores case.
  if (takenPaths.has(path.toLowerCase())) fail('path listed twice')
  takenPaths.add(path.toLowerCase())
  // The type follows from the path and the manifest has to agree with it: `assets/a.png` listed as
  // `image/jpeg` is refused, as is a path for which no type is known.
  return Object.freeze({
    path,
    mime: literal(entry.mime, resourceType(path) ?? fail('not a resource path'), fail),
    bytes: safeInteger(entry.bytes, { min: 1, max: MAX_BYTES }, fail),
    sha256: hex64(entry.sha256, fail),
  })
}

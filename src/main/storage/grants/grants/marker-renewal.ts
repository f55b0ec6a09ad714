import { orNull } from '#shared/kit/records.ts'
import { sameIdentity } from '#main/platform/files/owned-paths.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { rootIdentityKey, samePrimary, sameRootFolder } from '../identity/snapshot.ts'
import type { CanvasStorageSnapshot, StorageGrantContext } from '../types.ts'
import type { ActivationCandidate } from './activations.ts'
import type { GrantTable, LiveContext } from './grant-table.ts'

// All canvases of a project share one marker, the project record. Whenever this process rewrites it, the grants of
// the canvases that did not change take over the new one; a grant left behind would die at its next check.

/** The present snapshot of a project canvas of which the marker alone has changed. */
function withNewMarker(table: GrantTable, known: CanvasStorageSnapshot): CanvasStorageSnapshot | null {
  const fresh = known.storageKind === 'project' ? orNull(() => table.snapshotOf(known)) : null
  if (!fresh || !samePrimary(fresh, known) || sameIdentity(fresh.markerIdentity, known.markerIdentity)) return null
  const paths = ['rootPath', 'primaryPath', 'markerPath'] as const
  return paths.every((path) => samePath(fresh[path], known[path])) ? fresh : null
}

function adoptMarker(context: LiveContext, fresh: CanvasStorageSnapshot): void {
  context.markerIdentity = fresh.markerIdentity
  context.rootIdentity = fresh.rootIdentity
  context.rootIdentityKey = rootIdentityKey(fresh)
  context.identityRevision += 1
}

/** A second view of the written canvas is no sibling: it shows what is no longer stored. */
function isSiblingOf(source: StorageGrantContext, other: StorageGrantContext): boolean {
  return (
    other.ownerId !== source.ownerId &&
    other.canvasId !== source.canvasId &&
    samePath(other.rootPath, source.rootPath) &&
    samePath(other.markerPath, source.markerPath) &&
    !samePath(other.primaryPath, source.primaryPath) &&
    sameRootFolder(other, source) &&
    sameIdentity(other.markerIdentity, source.markerIdentity)
  )
}

/** Inside the publication of a save: `source` is the saving page's context as it was, `current` what the save left. */
export function refreshSiblingProjectMarkers(
  table: GrantTable,
  source: StorageGrantContext,
  current: CanvasStorageSnapshot,
): void {
  if (source.storageKind !== 'project' || current.storageKind !== 'project') return
  for (const context of table.contexts.values()) {
    const fresh = isSiblingOf(source, context) ? withNewMarker(table, context) : null
    if (fresh && sameIdentity(fresh.markerIdentity, current.markerIdentity)) adoptMarker(context, fresh)
  }
}

/** After any write of this process into a project, such as the renaming of a canvas that no page shows. */
export function renewProjectMarkers(table: GrantTable, pending: Map<number, ActivationCandidate>, root: string): void {
  const renewed = (known: CanvasStorageSnapshot) =>
    samePath(known.rootPath, root) ? withNewMarker(table, known) : null
  for (const context of table.grants.values()) {
    const fresh = renewed(context)
    if (fresh) adoptMarker(context, fresh)
  }
  for (const [ownerId, candidate] of pending) {
    const snapshot = renewed(candidate.snapshot)
    if (snapshot) pending.set(ownerId, Object.freeze({ ...candidate, snapshot }))
  }
}

/*
 * Turns a verified record into a snapshot of its three paths, and holds the comparisons that
 * decide whether two snapshots mean the same storage. The comparisons build on each other: same
 * folder, then same canvas in it, then same canvas file and digest, and last the same marker as
 * well. A caller picks the level by what may have changed in the meantime.
 */
import { basename, resolve } from 'node:path'
import { assertOrdinaryAbsolutePath, type FileIdentity, sameIdentity } from '#main/platform/files/owned-paths.ts'
import type {
  CanvasStorageLocator,
  CanvasStorageSnapshot,
  RootIdentityKey,
  StorageIdentity,
  VerifiedStorageRecord,
} from '../types.ts'

/** For equality tests only: neither case-folded nor resolved through links. */
export function locatorKey(locator: CanvasStorageLocator): string {
  // A personal canvas is keyed by its id alone, so the key is the same with or without a root
  // path. A project canvas is keyed by folder and file: `/p` and `a.kelpflow.json` give
  // `project:/p:a.kelpflow.json` on a POSIX system.
  const { storageKind, canvasId = '', rootPath, projectFolderPath, workflowFileName = '' } = locator
  if (storageKind === 'personal') return `personal:${canvasId}`
  if (storageKind === 'project') return `project:${resolve(rootPath || projectFolderPath || '')}:${workflowFileName}`
  return ''
}

/** Three path proofs and no read: the digest is the record's, the identities are those of this moment. */
export function storageSnapshot(verified: VerifiedStorageRecord): CanvasStorageSnapshot {
  const root = assertOrdinaryAbsolutePath(verified.rootPath, { expectDirectory: true })
  const marker = assertOrdinaryAbsolutePath(verified.markerPath, { expectFile: true })
  const primary = assertOrdinaryAbsolutePath(verified.primaryPath, { expectFile: true })
  return Object.freeze({
    canvasId: verified.canvasId,
    locatorKey: verified.locatorKey,
    markerIdentity: marker.identity,
    markerPath: marker.canonicalPath,
    primaryDigest: verified.primaryDigest,
    primaryIdentity: primary.identity,
    primaryPath: primary.canonicalPath,
    rootIdentity: root.identity,
    rootPath: root.canonicalPath,
    storageKind: verified.storageKind,
    workflowFileName: basename(verified.workflowFileName),
  })
}

/**
 * Device 5 and inode 42 give `5:42`; the other parts of a file identity are left out.
 */
export const storageIdentityOf = ({ dev, ino }: FileIdentity): StorageIdentity => `${dev}:${ino}`

/**
 * Changes when the marker is replaced by a new file, even if the folder stays, so whoever takes
 * over a new marker must compute this key again.
 */
export function rootIdentityKey({ rootIdentity, markerIdentity }: CanvasStorageSnapshot): RootIdentityKey {
  return `${storageIdentityOf(rootIdentity)}:${storageIdentityOf(markerIdentity)}`
}

type Rooted = Pick<CanvasStorageSnapshot, 'rootIdentity'>

/** Without the link count: many file systems raise a folder's with every sub-folder that the user makes. */
export function sameRootFolder(left: Rooted, right: Rooted): boolean {
  return storageIdentityOf(left.rootIdentity) === storageIdentityOf(right.rootIdentity)
}

export type StoragePlace = Rooted &
  Pick<CanvasStorageSnapshot, 'storageKind' | 'canvasId' | 'locatorKey' | 'workflowFileName'>

/** The same canvas in the same folder, whatever its files hold by now. */
export function sameStorageOwner(left: StoragePlace, right: StoragePlace): boolean {
  return (
    left.storageKind === right.storageKind &&
    left.canvasId === right.canvasId &&
    left.locatorKey === right.locatorKey &&
    left.workflowFileName === right.workflowFileName &&
    sameRootFolder(left, right)
  )
}

/**
 * Leaves the marker out on purpose: marker renewal relies on this to recognise a canvas of which
 * nothing but the marker has changed.
 */
export function samePrimary(left: CanvasStorageSnapshot, right: CanvasStorageSnapshot): boolean {
  return (
    sameStorageOwner(left, right) &&
    left.primaryDigest === right.primaryDigest &&
    sameIdentity(left.primaryIdentity, right.primaryIdentity)
  )
}

/**
 * A missing side never matches, not even another missing one, so the result of a failed lookup can
 * be passed in as it is.
 */
export function snapshotsMatch(
  left: CanvasStorageSnapshot | null | undefined,
  right: CanvasStorageSnapshot | null | undefined,
): boolean {
  return !!left && !!right && samePrimary(left, right) && sameIdentity(left.markerIdentity, right.markerIdentity)
}

/*
 * Takes a consistent picture of a canvas on disk, made of the identities of its root, marker and
 * canvas file and the digest of that file, and compares such pictures. Capturing reads the
 * identities, then the record, then the identities again, and throws if they differ. The result
 * can also be held against an earlier picture or a tombstone, which is how a delete proves after a
 * wait that it still has the same canvas before it.
 */
import { join, resolve } from 'node:path'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { managedMarkerPath, readManagedCanvasMarkerMetadata } from '../../grants/identity/personal-marker.ts'
import { linkStatusIfPresent, samePath } from '#main/platform/files/paths.ts'
import { canonicalObjectIdentity } from '#main/platform/files/file-gate.ts'
import { demand } from '../answers.ts'
import type { DeleteTarget } from '../journal/tombstone-format.ts'
import {
  type CanonicalStatIdentity,
  sameStatIdentity,
  statIdentity,
  strictFileIdentity,
} from '../journal/verified-folders.ts'
import { recordFromMetadata } from '../lifecycle/canvas-roots.ts'
import type { PersonalStore } from '../store.ts'

export interface DeleteSnapshot extends DeleteTarget {
  readonly record: ManagedCanvasRecord
}

type Identities = Pick<DeleteTarget, 'rootIdentity' | 'markerIdentity' | 'primaryIdentity'>

function rootIdentityOf(rootPath: string, whenMissing: string): CanonicalStatIdentity {
  const stat = linkStatusIfPresent(rootPath)
  demand(stat && stat.isDirectory(), whenMissing)
  return { ...statIdentity(stat), ...canonicalObjectIdentity(rootPath) }
}

/**
 * The canonical path is compared for the root alone. Marker and canvas file are compared by their
 * stat identity.
 */
function sameIdentities(left: Identities, right: Identities): boolean {
  return (
    sameStatIdentity(left.rootIdentity, right.rootIdentity) &&
    samePath(left.rootIdentity.canonicalPath, right.rootIdentity.canonicalPath) &&
    sameStatIdentity(left.markerIdentity, right.markerIdentity) &&
    sameStatIdentity(left.primaryIdentity, right.primaryIdentity)
  )
}

/** Whether the canvas is untouched since its delete was decided. */
export function isSameDeleteTarget(expected: DeleteTarget, actual: DeleteTarget): boolean {
  // Digest and identity must both agree, so a canvas file with the same content but another stat
  // identity counts as changed.
  return (
    expected.canvasId === actual.canvasId &&
    samePath(expected.rootPath, actual.rootPath) &&
    expected.workflowFileName === actual.workflowFileName &&
    expected.primaryDigest === actual.primaryDigest &&
    sameIdentities(expected, actual)
  )
}

/** Pins down root, marker and canvas file. `expected` is an earlier snapshot or a tombstone. */
export function captureDeleteSnapshot(store: PersonalStore, root: string, expected?: DeleteTarget): DeleteSnapshot {
  const rootPath = resolve(root)
  const markerNow = () => strictFileIdentity(managedMarkerPath(rootPath), '个人画布标记')
  const rootIdentity = rootIdentityOf(rootPath, '删除目标不是可验证的普通画布根。')
  const markerIdentity = markerNow()
  const metadata = readManagedCanvasMarkerMetadata(rootPath)
  const { canvasId, workflowFileName } = metadata.marker
  const primaryNow = () => strictFileIdentity(join(rootPath, workflowFileName), '个人画布主文件')
  const before = { rootIdentity, markerIdentity, primaryIdentity: primaryNow() }
  const record = recordFromMetadata(store, metadata)
  const after = {
    markerIdentity: markerNow(),
    primaryIdentity: primaryNow(),
    rootIdentity: rootIdentityOf(rootPath, '删除目标在严格复读期间消失。'),
  }
  // Suppose a save replaces the canvas file while the record is read: the first identity is the
  // old file's, the second the new one's, and the capture throws instead of pairing an old digest
  // with a new identity.
  demand(sameIdentities(before, after), '删除目标在严格复读期间发生变化。')
  const snapshot = { canvasId, rootPath, workflowFileName, primaryDigest: record.primaryDigest, ...after, record }
  // Without `expected` only the consistency of this one capture is proven, which is what a caller
  // needs that accepts later changes.
  demand(!expected || isSameDeleteTarget(expected, snapshot), '删除目标作品、标记或主文件身份已变化。')
  return snapshot
}

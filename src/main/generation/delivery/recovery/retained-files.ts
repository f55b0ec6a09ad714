/*
 * Finds the paid journal entries that belong to one canvas snapshot, and proves a single asset
 * file by its size and hash. Both work on the root folder they are given and change nothing in it.
 * The caller's guard can stop a long verification by throwing.
 */
import { codedError } from '#shared/kit/errors.ts'
import { storageIdentityOf } from '#main/storage/grants/identity/snapshot.ts'
import type { CanvasStorageSnapshot } from '#main/storage/grants/types.ts'
import { openStableOwnedFile } from '#main/platform/files/owned-files.ts'
import { strictReadWorkflowFile } from '#main/storage/projects/canvases/canvas-file.ts'
import { isPaidEntry, type PaidEntry } from '../../records/results/journal-types.ts'
import type { MaterializedAssetRecord } from '../../records/results/types.ts'
import { hashOpenFile } from '../staging/file-proofs.ts'
import { readPendingEntries } from '../staging/pending-entries.ts'

// The file work behind the list of retained results. Blocking: it runs in the file worker.

export const RESOURCE_INTEGRITY = 'GENERATION_RESOURCE_INTEGRITY'

const CHUNKS_BETWEEN_GUARDS = 64

const completedAt = (entry: PaidEntry) => entry.recoveryEnvelope.normalizedOutcome.completedAt

/** The paid results of this canvas that were sealed in this very folder, newest first. */
export function retainedEntries(snapshot: CanvasStorageSnapshot): PaidEntry[] {
  const { payload } = strictReadWorkflowFile(snapshot.primaryPath, snapshot.primaryDigest)
  // A personal canvas is known by the ID in its snapshot, a project canvas by the ID written in
  // its own file.
  const canvasId = snapshot.storageKind === 'personal' ? snapshot.canvasId : payload.workflow.id
  return readPendingEntries({ projectFolderPath: snapshot.rootPath }, { readOnly: true })
    .filter(isPaidEntry)
    .filter((entry) => entry.workflowFileName === snapshot.workflowFileName && entry.workflowId === canvasId)
    .filter((entry) => entry.recoveryEnvelope.lease.storageIdentity === storageIdentityOf(snapshot.rootIdentity))
    .sort((left, right) => completedAt(right) - completedAt(left))
}

export function verifyAsset(rootPath: string, record: MaterializedAssetRecord, guard: () => unknown): true {
  guard()
  const file = openStableOwnedFile(rootPath, record.asset.path)
  try {
    // The size is compared first, so a file of the wrong length is refused without being hashed.
    if (Number(file.size) !== record.sizeBytes) throw codedError(RESOURCE_INTEGRITY)
    const digest = hashOpenFile(file.descriptor, record.sizeBytes, (chunks) => {
      // The guard runs at chunks 64, 128 and so on. A shorter file may never reach it here, which
      // is why it is also called before and after the hashing.
      if (chunks % CHUNKS_BETWEEN_GUARDS === 0) guard()
    })
    file.verify()
    guard()
    if (digest !== record.contentSha256) throw codedError(RESOURCE_INTEGRITY)
    return true
  } finally {
    file.close()
  }
}

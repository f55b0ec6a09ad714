/*
 * Loads a canvas file between two snapshots of its storage and returns its payload with an
 * activation id. The snapshot before the read fixes the version and file identity to expect. The
 * one after it must match, and goes to the authority as the state the candidate is issued for. The
 * entry points share one path and differ in the locator, and in whether they pass on a digest or a
 * canvas that was already found.
 */
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { sameIdentity } from '#main/platform/files/owned-paths.ts'
import { strictReadWorkflowFile } from '../projects/canvases/canvas-file.ts'
import { projectRelocatedPayload } from '../projects/roots/relocated-payload.ts'
import type { FoundCanvas } from '../projects/storage-needs.ts'
import type { CanvasStorageAuthority } from './grants/authority.ts'
import { snapshotsMatch } from './identity/snapshot.ts'
import type { StorageIdentityResolver } from './identity/storage-identity.ts'
import type { CanvasStorageLocator, SenderEvent } from './types.ts'

export interface PreparedActivation {
  readonly payload: WorkflowPayload
  readonly storageActivationId: string
  /** The page has shown this very version, so what it holds may be written over it. */
  readonly isOwnVersion: boolean
}

/** Loads a canvas for a page, and offers the page a grant for exactly the file that was loaded. */
export function createActivationPreparation(authority: CanvasStorageAuthority, identity: StorageIdentityResolver) {
  function prepare(
    { sender }: SenderEvent,
    locator: CanvasStorageLocator,
    expectedDigest: string,
    found?: FoundCanvas,
  ): PreparedActivation {
    const { record, primary = found } = identity.read(locator, found)
    const before = identity.snapshot(record)
    // An empty digest means that the caller accepts whatever version the first snapshot saw.
    const digest = expectedDigest || before.primaryDigest
    // A canvas that was already read is used again if its digest is the wanted one, which spares a
    // second read of the file.
    const loaded = primary?.digest === digest ? primary : strictReadWorkflowFile(before.primaryPath, digest)
    // Equal content is not enough: another file put at the same path could have the same digest.
    if (!sameIdentity(loaded.identity, before.primaryIdentity)) throw new Error('已加载主文件身份与存储快照不匹配。')
    const after = identity.snapshotOf(locator)
    if (!snapshotsMatch(after, before)) throw new Error('画布存储身份在加载期间发生变化。')
    // This throws while the page has a switch that is neither committed nor rolled back.
    const storageActivationId = authority.issueActivation(sender, locator, { primaryDigest: digest, snapshot: after })
    // A backup from before the canvas's folder was moved names its files at the old place.
    const payload =
      after.storageKind === 'personal' ? projectRelocatedPayload(loaded.payload, after.rootPath, []) : loaded.payload
    return { payload, storageActivationId, isOwnVersion: authority.holdsVersionOf(sender, after) }
  }

  return Object.freeze({
    prepareProjectActivation: (
      event: SenderEvent,
      rootPath: string,
      workflowFileName: string,
      primaryDigest = '',
      echoes: Pick<CanvasStorageLocator, 'canvasId' | 'projectId'> = {},
    ) => prepare(event, { ...echoes, storageKind: 'project', rootPath, workflowFileName }, primaryDigest),
    prepareFoundActivation: (event: SenderEvent, rootPath: string, workflowFileName: string, found: FoundCanvas) =>
      prepare(event, { storageKind: 'project', rootPath, workflowFileName }, '', found),
    preparePersonalActivation: (event: SenderEvent, canvasId: string, primaryDigest = '', found?: FoundCanvas) =>
      prepare(event, { storageKind: 'personal', canvasId }, primaryDigest, found),
  })
}

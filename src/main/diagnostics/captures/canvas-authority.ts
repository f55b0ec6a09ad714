import { diagnosticsFailure } from '#shared/diagnostics/failures.ts'
import { matches } from '#shared/kit/records.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { Owner, StorageGrantContext } from '#main/storage/grants/types.ts'
import { sha256 } from '#primitives'
import { IDENTITY_PATTERN } from './candidate.ts'
import type { SafeDiagnosticsAuthority } from './types.ts'

/** Under what a page's canvas stands on the disk. */
export type CanvasAuthority = Omit<SafeDiagnosticsAuthority, 'ledgerHighWatermark'>

/** The header of a canvas file and the digest of what was read. */
export interface WorkflowHeader {
  readonly workflowId: string
  readonly workflowFileName: string
  readonly digest: string
}

type StorageContext = Pick<StorageGrantContext, 'rootIdentityKey' | 'rootIdentity'>

export function storageIdentity({ rootIdentityKey, rootIdentity }: Partial<StorageContext>): string {
  if (rootIdentityKey) return rootIdentityKey
  return rootIdentity?.dev && rootIdentity.ino ? `${rootIdentity.dev}:${rootIdentity.ino}` : ''
}

export function strictWorkflowIdentity(
  context: Pick<StorageGrantContext, 'workflowFileName' | 'primaryDigest'>,
  readHeader: () => WorkflowHeader,
): string {
  const { workflowId, workflowFileName, digest } = readHeader()
  if (workflowId && workflowFileName === context.workflowFileName && digest === context.primaryDigest) return workflowId
  throw diagnosticsFailure('SAFE_DIAGNOSTICS_AUTHORITY_STALE')
}

/** Paths, and names in other scripts than Latin, are compared by their digest. */
const asIdentity = (text: string): string => (matches(text, IDENTITY_PATTERN) ? text : sha256(text))

/** Fails unless the grant is the page's current one and its canvas file still is what the grant names. */
export function resolveCanvasAuthority(
  storage: Pick<CanvasStorageRuntime, 'authority' | 'resolveStorageIdentity'>,
  page: Owner,
  rootGrantId: unknown,
): CanvasAuthority {
  const context = storage.authority.resolve(page, rootGrantId, { touch: false })
  // Storage remembers its strict read for as long as the file stands. Parsing a large canvas again would hold the loop.
  const workflowId = strictWorkflowIdentity(context, () => {
    const { canvasId, workflowFileName, primaryDigest } = storage.resolveStorageIdentity(context)
    return { workflowId: canvasId, workflowFileName, digest: primaryDigest }
  })
  return Object.freeze({
    authorityEpoch: context.epoch,
    canvasId: context.canvasId,
    grantId: context.grantId,
    locatorKey: asIdentity(context.locatorKey),
    primaryDigest: context.primaryDigest,
    rootIdentity: storageIdentity(context),
    rootPath: context.rootPath,
    storageKind: context.storageKind,
    workflowFileName: asIdentity(context.workflowFileName),
    workflowId,
  })
}

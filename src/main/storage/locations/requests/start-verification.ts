/*
 * Checks after a restart that moved roots hold what their proofs recorded, and clears the pending
 * restart reason once both kinds count as verified. A lease on an unverified personal root is
 * taken first and released when the migration's check settles. The proofs are then read again,
 * because their state decides whether the reason may go.
 */
import { readdirSync } from 'node:fs'
import type { LocationKind, ReopenResult } from '#shared/bridge/storage-locations.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { snapshotPersonalRootBusiness } from '../../personal/relocation/root-snapshot.ts'
import { cacheBusinessVerified } from '../cache-folder.ts'
import type { CleanupProof } from '../migration/proof-format.ts'
import { rootInForce, type StorageRequestNeeds } from './needs.ts'

async function verifyBusiness(
  { locations, assistantData }: StorageRequestNeeds,
  proof: CleanupProof,
): Promise<boolean> {
  const { kind, targetRoot, businessSnapshot } = proof
  if (kind === 'cache')
    return locations.cachePolicyApplied && cacheBusinessVerified(locations.startup, businessSnapshot)
  // The digest is computed afresh from the target folder and compared with the recorded one, so a
  // change in the moved data since the snapshot makes the check fail.
  const { businessDigest } = await snapshotPersonalRootBusiness(targetRoot, { requireTerminal: true, assistantData })
  return businessDigest === asRecord(businessSnapshot).businessDigest
}

/**
 * Takes the first match, and so relies on the listing giving newer proofs first. Proofs of earlier
 * moves to other folders are passed over by the path comparison.
 */
function newestProofInForce(needs: StorageRequestNeeds, kind: LocationKind) {
  const root = rootInForce(needs, kind)
  return needs.locations.migration
    .listCleanupProofs()
    .find((each) => each.kind === kind && samePath(each.targetPath, root))
}

function countsAsVerified(needs: StorageRequestNeeds, kind: LocationKind): boolean {
  const { pendingRestartReason } = needs.locations.startup.storageSettings
  // A reason that concerns the other kind is no obstacle: with 'cache-root' pending, personal
  // counts as verified here and the cache has to show its proof.
  if (pendingRestartReason !== 'both' && pendingRestartReason !== `${kind}-root`) return true
  const proof = newestProofInForce(needs, kind)
  if (proof) return proof.state === 'eligible'
  // With no proof, a personal root counts only if its folder is empty, as there was nothing to
  // compare. A folder that cannot be read gives null, not 0, and keeps the reason pending.
  return kind === 'personal' && orNull(() => readdirSync(rootInForce(needs, kind)).length) === 0
}

/** A moved root is compared byte for byte, so no canvas in it may be opened or saved until that is done. */
function holdMovedRoot(needs: StorageRequestNeeds) {
  const state = newestProofInForce(needs, 'personal')?.state
  const isUnverified = state === 'awaiting-restart' || state === 'switch-pending'
  // Null stands for no lease, either because none is needed or because the root could not be
  // acquired; the caller goes on in both cases.
  return isUnverified ? needs.personal.managedCanvasLifecycle.acquireMany([rootInForce(needs, 'personal')]) : null
}

/** Call it before the first page loads; it goes on in the background. */
export async function verifyAtStart(needs: StorageRequestNeeds): Promise<readonly ReopenResult[]> {
  const { migration, startup } = needs.locations
  // Runs before the first `await`, so the lease is already held when the call returns its promise
  // and the first page can load.
  const lease = holdMovedRoot(needs)
  const results = await migration
    .verifyReopened({
      currentTargetRoots: { personal: rootInForce(needs, 'personal'), cache: rootInForce(needs, 'cache') },
      verifyBusiness: (proof) => verifyBusiness(needs, proof),
    })
    .finally(lease?.release)
  const isPending = startup.storageSettings.pendingRestartReason !== ''
  // Clearing the reason for one kind alone would lose the other's, since a single field covers
  // both.
  if (isPending && countsAsVerified(needs, 'personal') && countsAsVerified(needs, 'cache')) {
    needs.settings.persistStorage({ pendingRestartReason: '' })
  }
  return results
}

/*
 * Decides at application start what became of moves that an earlier run began. Open copies whose
 * target is not in force are abandoned first, then each cleanup record is settled against the
 * locations now in use. A pending switch is rolled back or confirmed, and a proof awaiting its
 * restart becomes eligible for release once its target passes the checks. Proofs that need nothing
 * from this start yield no result.
 */
import type { LocationKind, ReopenResult } from '#shared/bridge/storage-locations.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { confirmCutoverSwitch, isTargetAsProven, rollbackPendingSwitch, targetInventoryOf } from './cutover.ts'
import { bytesOf, inventory } from './inventory.ts'
import { abandonCopy, listOpenCopies } from './ledger.ts'
import {
  listCleanupRecords,
  type ListedProof,
  readCleanupRecord,
  writeCleanupRecord,
  writeDetailedCleanupRecord,
} from './proof-files.ts'
import type { CleanupProof } from './proof-format.ts'
import { exists, type MigrationContext, ordinaryDirectory, rootIdentity } from './roots.ts'

export interface Reopened {
  /** The locations in force in this run. */
  readonly currentTargetRoots: Readonly<Record<LocationKind, string>>
  /**
   * The caller's own check of the reopened target; false or a throw keeps the proof from becoming
   * eligible.
   */
  readonly verifyBusiness: (proof: CleanupProof) => boolean | Promise<boolean>
}

/** The old cache was in use until the restart, so only now is it known what a release may take. */
async function withCacheInventories(proof: CleanupProof): Promise<CleanupProof> {
  const { sourceRoot, targetRoot } = proof
  // If the old folder is gone there is nothing to list, so the earlier inventory is kept.
  const sourceInventory = exists(sourceRoot) ? await inventory(ordinaryDirectory(sourceRoot)) : proof.sourceInventory
  const targetInventory = await targetInventoryOf(proof, { isInUse: true })
  return {
    ...proof,
    sourceInventory,
    targetInventory,
    sourceRootIdentity: rootIdentity(sourceRoot),
    targetRootIdentity: rootIdentity(targetRoot),
    targetBytes: bytesOf(targetInventory),
    totalBytes: bytesOf(sourceInventory),
  }
}

/**
 * False or an error leaves the stored proof as it was, because the record is written after the
 * last check.
 */
async function makeEligible(context: MigrationContext, transactionId: string, { verifyBusiness }: Reopened) {
  const { cleanupRoot, now, processId } = context
  const proof = readCleanupRecord(cleanupRoot, transactionId)
  ordinaryDirectory(proof.targetRoot)
  // Personal files must still match the proof. The cache is not held to this, as the running
  // application may already have changed it.
  if (proof.kind === 'personal' && !(await isTargetAsProven(proof))) return false
  if (!(await verifyBusiness(proof))) return false
  const verified = {
    state: 'eligible',
    reopenVerifiedAt: now(),
    verifiedProcessId: processId,
    updatedAt: now(),
  } as const
  if (proof.kind === 'personal') writeCleanupRecord(cleanupRoot, { ...proof, ...verified })
  else writeDetailedCleanupRecord(cleanupRoot, { ...(await withCacheInventories(proof)), ...verified })
  return true
}

/** Null for a proof that this start has nothing to do with. */
async function settle(context: MigrationContext, listed: ListedProof, reopened: Reopened) {
  // Comes before any use of the state, which an invalid proof cannot vouch for.
  if (listed.invalid) return 'recovery-required'
  const inForce = reopened.currentTargetRoots[listed.kind]
  let proof = listed
  if (proof.state === 'switch-pending') {
    // The settings still name the old place, so the switch never took effect and its record is
    // undone.
    if (samePath(inForce, proof.sourceRoot)) {
      rollbackPendingSwitch(context, proof)
      return 'rolled-back'
    }
    // In force is neither end of the move, so neither undoing nor confirming would fit.
    if (!samePath(inForce, proof.targetRoot)) return 'recovery-required'
    proof = await confirmCutoverSwitch(context, proof.transactionId)
  }
  // The process that created the proof cannot verify it: with the same process id the result is
  // null and the proof keeps waiting for a real restart.
  const isReopened = proof.createdProcessId !== context.processId && samePath(inForce, proof.targetRoot)
  if (proof.state !== 'awaiting-restart' || !isReopened) return null
  return (await makeEligible(context, proof.transactionId, reopened).catch(() => false))
    ? 'eligible'
    : 'recovery-required'
}

/** Once for each start, before any release. The settings decide what a move that was cut off has become. */
export async function verifyReopened(context: MigrationContext, reopened: Reopened): Promise<readonly ReopenResult[]> {
  for (const copy of listOpenCopies(context)) {
    const isInForce = samePath(copy.targetRoot, reopened.currentTargetRoots.personal)
    // A copy whose target is in force is left alone, since the application works in it. Failing to
    // abandon another does not stop the start.
    if (!isInForce) ignoringFailure(() => abandonCopy(context, copy))
  }
  const results: ReopenResult[] = []
  for (const proof of listCleanupRecords(context.cleanupRoot)) {
    const status = await settle(context, proof, reopened)
    // Both eligible and rolled-back count as ok, since each is a settled outcome.
    if (status) results.push({ ok: status !== 'recovery-required', status, transactionId: proof.transactionId })
  }
  return Object.freeze(results)
}

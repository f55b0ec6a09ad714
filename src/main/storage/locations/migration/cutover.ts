/*
 * Takes a storage move from its pending proof either forward, to wait for a restart, or back to
 * rolled-back. A cache cutover records its proof here and copies nothing; a personal copy arrives
 * with its proof recorded, and its published target is inventoried before the settings switch.
 * Confirming the switch compares a personal target with that inventory once more. Progress is kept
 * in the proof on disk, and the forward steps read it back by transaction id.
 */
import { randomUUID } from 'node:crypto'
import { basename, dirname, join } from 'node:path'
import { renameAtomicSync } from '#main/platform/files/atomic-publish.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { type Inventory, inventory, inventoryDigest, type InventoryOptions } from './inventory.ts'
import { readCleanupRecord, recordCleanupProof, writeCleanupRecord, writeDetailedCleanupRecord } from './proof-files.ts'
import type { CleanupProof, CleanupReceipt } from './proof-format.ts'
import {
  ensure,
  exists,
  type MigrationContext,
  ordinaryDirectory,
  pathHash,
  rootIdentity,
  rootsOverlap,
} from './roots.ts'

// The steps by which a proof leaves "switch-pending".

export interface CacheCutover {
  readonly sourceRoot: string
  readonly targetRoot: string
  readonly businessSnapshot: unknown
}

/**
 * The manifest lies inside the target and holds this very inventory, so it has to be left out: its
 * own digest could not be known before it is written. The folder around it still counts as an
 * entry.
 */
export function targetInventoryOf(proof: CleanupReceipt, options?: InventoryOptions): Promise<Inventory> {
  const excludeRelativePaths = [proof.manifestRelativePath]
  return inventory(ordinaryDirectory(proof.targetRoot), { ...options, excludeRelativePaths })
}

export async function isTargetAsProven(proof: CleanupReceipt): Promise<boolean> {
  return inventoryDigest(await targetInventoryOf(proof)) === proof.targetInventoryDigest
}

/** A cache can be rebuilt, so nothing is copied. */
export function beginCacheCutover(context: MigrationContext, move: CacheCutover): CleanupProof {
  const sourceRoot = ordinaryDirectory(move.sourceRoot, { allowAbsent: true })
  ensure(!rootsOverlap(sourceRoot, ordinaryDirectory(move.targetRoot)), 'PATH_OVERLAP', 'cache roots overlap')
  return recordCleanupProof(context, { ...move, kind: 'cache', transactionId: randomUUID(), sourceInventory: [] })
}

export async function recordPublishedTarget(context: MigrationContext, transactionId: string, business?: unknown) {
  // A personal proof is first written while its target is absent, with an empty target inventory.
  // The inventory and the root identity are therefore taken anew below, from the published folder.
  const proof = readCleanupRecord(context.cleanupRoot, transactionId)
  ensure(proof.state === 'switch-pending', 'SWITCH_VERIFY_FAILED', 'published target proof is not pending')
  return writeDetailedCleanupRecord(context.cleanupRoot, {
    ...proof,
    businessSnapshot: business ?? proof.businessSnapshot,
    targetInventory: await targetInventoryOf(proof),
    targetRootIdentity: rootIdentity(proof.targetRoot),
    publishedVerifiedAt: context.now(),
  })
}

/** Right after the settings were written to name the target. */
export async function confirmCutoverSwitch(context: MigrationContext, transactionId: string): Promise<CleanupProof> {
  const proof = readCleanupRecord(context.cleanupRoot, transactionId)
  // A repeated call returns the proof as it stands and keeps the first switchedAt.
  if (proof.state !== 'switch-pending') return proof
  const targetRootIdentity = rootIdentity(ordinaryDirectory(proof.targetRoot))
  ensure(
    proof.kind !== 'personal' || (await isTargetAsProven(proof)),
    'SWITCH_VERIFY_FAILED',
    'published personal target differs from its verified target proof',
  )
  const switchedAt = context.now()
  const switched = { state: 'awaiting-restart', targetRootIdentity, switchedAt, updatedAt: switchedAt } as const
  return writeCleanupRecord(context.cleanupRoot, { ...proof, ...switched })
}

/** Sets the copy aside under another name; nothing is deleted. `copyRoot` is where it stands now. */
export function rollbackPendingSwitch(context: MigrationContext, proof: CleanupReceipt, copyRoot = proof.targetRoot) {
  const parent = dirname(proof.targetRoot)
  // For a target `/d/canvas` and an id T this is `/d/.canvas.failed-candidate-T`, beside the
  // target, so a rename is enough.
  const failedRoot = join(parent, `.${basename(proof.targetRoot)}.failed-candidate-${proof.transactionId}`)
  // When an earlier try renamed the folder but did not reach the record, copyRoot is gone: the
  // rename is skipped and the receipt is still brought up to date.
  if (exists(copyRoot)) {
    ensure(!exists(failedRoot), 'RECOVERY_CONFLICT', 'failed candidate path already exists')
    renameAtomicSync(ordinaryDirectory(copyRoot), failedRoot)
    fsyncDirectory(parent)
  }
  const failedHash = pathHash(failedRoot)
  // The host root and its hash change together, because a receipt whose hash does not fit its path
  // is refused on writing and on reading.
  const setAside = { manifestHostRoot: failedRoot, manifestHostRootHash: failedHash, failedTargetPathHash: failedHash }
  const rolledBackAt = context.now()
  writeCleanupRecord(context.cleanupRoot, {
    ...proof,
    ...(exists(failedRoot) && setAside),
    state: 'rolled-back',
    rolledBackAt,
    updatedAt: rolledBackAt,
  })
}

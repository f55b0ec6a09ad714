/*
 * Binds the steps of a storage move to one shared context and offers them as a single frozen
 * object. The context joins defaults such as the clock, the process id and the root coordinator
 * with the caller's options. Callers begin a copy or cutover, call verifyReopened at the next
 * start and only then ask for a release. The methods defined here read the cleanup records afresh
 * at each call, so they see what the other steps wrote.
 */
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import type { CleanupListing } from '#shared/bridge/storage-locations.ts'
import { orNull } from '#shared/kit/records.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { createStorageRootCoordinator } from '../root-coordinator.ts'
import { beginCacheCutover, confirmCutoverSwitch, rollbackPendingSwitch } from './cutover.ts'
import { type CopyContext, copyOwnedRoot } from './personal-copy.ts'
import { inspectPersonalRestartProof, provedMigrationRehydrate, retainedPersonalSummary } from './personal-cutover.ts'
import {
  listCleanupRecords,
  type ListedProof,
  readCleanupReceipt,
  readCleanupRecord,
  writeCleanupRecord,
} from './proof-files.ts'
import { type ReleaseContext, releaseOldStorage } from './release.ts'
import { availableBytesOf } from '#main/platform/files/free-space.ts'
import { ordinaryDirectory } from './roots.ts'
import { verifyReopened } from './verification.ts'

type Context = CopyContext & ReleaseContext

/**
 * The two folders must be given; the rest of the context falls back to the defaults below.
 */
export type MigrationRuntimeOptions = Pick<Context, 'ledgerRoot' | 'cleanupRoot'> & Partial<Context>
export type StorageMigrationRuntime = ReturnType<typeof createStorageMigrationRuntime>

function listingOf(proof: ListedProof): CleanupListing {
  const { transactionId, kind, sourceRoot: sourcePath, targetRoot: targetPath, totalBytes, targetBytes } = proof
  // An invalid proof is listed as recovery-required whatever state it names, so a caller is not
  // offered a release on its word.
  const state = proof.invalid ? 'recovery-required' : proof.state
  return withoutAbsent({ transactionId, kind, state, sourcePath, targetPath, totalBytes, targetBytes })
}

/** Every move of a storage location, from its first record to the release of the old place. All state is on disk. */
export function createStorageMigrationRuntime(options: MigrationRuntimeOptions) {
  // Order matters: options override the defaults, and the two resolved folders come last so that
  // the raw paths do not replace them. An option passed explicitly as undefined also replaces its
  // default.
  const context: Context = {
    coordinator: createStorageRootCoordinator(),
    availableBytes: availableBytesOf,
    now: Date.now,
    processId: process.pid,
    protectedRoots: [],
    ...options,
    ledgerRoot: ordinaryDirectory(options.ledgerRoot, { allowAbsent: true }),
    cleanupRoot: ordinaryDirectory(options.cleanupRoot, { allowAbsent: true }),
  }
  const { cleanupRoot, processId } = context
  const receiptOf = (transactionId: string) => readCleanupReceipt(cleanupRoot, transactionId)

  return Object.freeze({
    copyOwnedRoot: copyOwnedRoot.bind(null, context),
    beginCacheCutover: beginCacheCutover.bind(null, context),
    confirmCutoverSwitch: confirmCutoverSwitch.bind(null, context),
    abandonCutover: (transactionId: string) => rollbackPendingSwitch(context, receiptOf(transactionId)),
    verifyReopened: verifyReopened.bind(null, context),
    listCleanupProofs: (): readonly CleanupListing[] => listCleanupRecords(cleanupRoot).map(listingOf),
    releaseOldStorage: releaseOldStorage.bind(null, context),

    // Being async, it turns an error from reading the record into a rejection instead of a
    // synchronous throw.
    describePersonalCutover: async (transactionId: string) =>
      inspectPersonalRestartProof(readCleanupRecord(cleanupRoot, transactionId)),
    /** True once the application works in the move's target, whichever start verified it: no restart is left to do. */
    isPersonalCutoverAdopted(transactionId: string, root: string): boolean {
      // A receipt that cannot be read answers false, like one for the cache or for another target.
      const receipt = orNull(() => receiptOf(transactionId))
      return receipt?.kind === 'personal' && samePath(receipt.targetRoot, root)
    },
    // Stores a summary made from the receipt alone, so the detailed inventories are not read for
    // it.
    retainPersonalCutover: (transactionId: string) =>
      writeCleanupRecord(cleanupRoot, retainedPersonalSummary(receiptOf(transactionId))),
    // One matching record is enough. The process id takes part in the check, so the answer can
    // differ between two starts with the same canvas and digest.
    canRehydratePersonalCutover: (canvas: ManagedCanvasRecord, digest: string) =>
      listCleanupRecords(cleanupRoot).some((proof) => provedMigrationRehydrate(canvas, digest, proof, processId)),
  })
}

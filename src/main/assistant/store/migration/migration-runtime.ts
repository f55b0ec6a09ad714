/*
 * Builds one shared context and binds the migration operations to it. Each move is described by
 * two records under the same transaction id, a ledger and a cleanup proof, and both have to name
 * the same canvas and target. Reconciling verifies the target and then advances the records, but
 * the process that created the move gets no further than `awaiting-restart`. Only a different
 * process makes the proof `eligible`, which is what a first release of the old data requires.
 */
import { join, resolve } from 'node:path'
import { realpathSync } from 'node:fs'
import { canvasScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { tryAcquireBehindStoreCalls } from '#main/platform/files/file-gate.ts'
import { availableBytesOf } from '#main/platform/files/free-space.ts'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { createAssistantProviderStreamJournal } from '../../records/streams/stream-journal.ts'
import type { OwnedCanvasDescriptor } from '../folder/owner-descriptors.ts'
import { createAssistantRuntimeStoreV1 } from '../runtime-store.ts'
import { createCleanupProofs } from './cleanup-proofs.ts'
import { type CanvasMigration, migrateCanvas } from './migrate-canvas.ts'
import { assertOrdinaryDirectory, failMigration } from './migrated-files.ts'
import { type MigrationContext, verifyMigratedData } from './migration-context.ts'
import { isTransactionId, pathHash, readMigrationLedger, writeLedger } from './receipts.ts'
import { type LegacyRelease, releaseLegacyEntries } from './release-legacy.ts'

/**
 * Just the two roots are required, as everything else has a default. The proofs cannot be passed
 * in because they are built from those roots.
 */
export type MigrationRuntimeOptions = Pick<MigrationContext, 'legacyRoot' | 'ledgerRoot'> &
  Partial<Omit<MigrationContext, 'proofs'>>

export interface Reopened {
  readonly status: 'awaiting-restart' | 'reopen-verified' | 'cleaned'
  readonly transactionId: string
}

export type ReceiptState = 'absent' | 'invalid' | 'current-target' | 'other-target'

/** A folder that may not exist yet. */
function ordinaryRoot(path: string): string {
  const stat = linkStatusIfPresent(path)
  if (stat && !stat.isDirectory()) failMigration('PATH_INVALID', 'path is not an ordinary directory')
  return stat ? realpathSync(path) : resolve(path)
}

/** Moves canvases out of the central store of earlier versions. Whatever is under way stands on the disk. */
export function createAssistantOwnedRuntimeMigrationV1(options: MigrationRuntimeOptions) {
  const legacyRoot = ordinaryRoot(options.legacyRoot)
  const ledgerRoot = ordinaryRoot(options.ledgerRoot)
  const proofs = createCleanupProofs(ledgerRoot, legacyRoot)
  // Order matters here: options override the defaults above them, then the resolved roots override
  // the raw ones from the options. An option passed explicitly as undefined replaces its default
  // too.
  const context: MigrationContext = {
    legacyStore: createAssistantRuntimeStoreV1({ ownedRoot: legacyRoot }),
    coordinator: { acquireMany: (paths) => tryAcquireBehindStoreCalls(paths, 'owned-runtime-migration') },
    openStreams: (rootDirectory) => createAssistantProviderStreamJournal({ rootDirectory }),
    availableBytes: availableBytesOf,
    now: Date.now,
    processId: process.pid,
    ...options,
    legacyRoot,
    ledgerRoot,
    proofs,
  }
  const { now, processId } = context

  function migrationReceiptState(transactionId: string, targetRuntimeRoot: string): ReceiptState {
    // The id becomes part of a file name below, so its form is checked before any path is built
    // from it.
    if (!isTransactionId(transactionId)) return 'invalid'
    try {
      const hasLedger = linkStatusIfPresent(join(ledgerRoot, `${transactionId}.json`)) !== null
      const hasProof = linkStatusIfPresent(join(proofs.folder, `${transactionId}.json`)) !== null
      // `absent` needs both records to be missing. If just one exists, the reads below decide, and
      // whatever they throw turns into `invalid`.
      if (!hasLedger && !hasProof) return 'absent'
      const { targetPathHash } = readMigrationLedger(ledgerRoot, transactionId)
      if (proofs.read(transactionId).targetPathHash !== targetPathHash) return 'invalid'
      // `pathHash` does not follow links, so a target reached through a link hashes differently
      // from its real path.
      return targetPathHash === pathHash(targetRuntimeRoot) ? 'current-target' : 'other-target'
    } catch {
      return 'invalid'
    }
  }

  async function reconcileOwnedMigration(input: {
    readonly descriptor: Pick<OwnedCanvasDescriptor, 'migrationTransactionId' | 'storedCanvasScope'>
    readonly targetRuntimeRoot: string
  }): Promise<Reopened> {
    const { migrationTransactionId: transactionId = '', storedCanvasScope } = input.descriptor
    let ledger = readMigrationLedger(ledgerRoot, transactionId)
    let proof = proofs.read(transactionId)
    const targetRoot = await assertOrdinaryDirectory(input.targetRuntimeRoot)
    const canvas = canvasScope(storedCanvasScope)
    // Comparing the records with each other is not enough, because two matching receipts could
    // still belong to another canvas or folder. The ledger is therefore also held against the
    // descriptor and the real target path.
    const isOfReceipt =
      ledger.canvasScopeDigest === scopeDigest(canvas) &&
      ledger.canvasScopeDigest === proof.canvasScopeDigest &&
      ledger.targetPathHash === pathHash(targetRoot) &&
      ledger.targetPathHash === proof.targetPathHash
    if (!isOfReceipt) failMigration('REOPEN_VERIFY_FAILED', 'owned migration identity differs from its receipt')

    type Changes<Receipt> = Partial<Omit<Receipt, 'updatedAt'>>
    // Writes the ledger before the proof and keeps the new values in the outer variables, so the
    // checks further down see them. Passing null leaves that record untouched. A crash between the
    // two writes leaves the ledger ahead, and the next call can still advance the proof because
    // each record is judged on its own.
    function record(inLedger: Changes<typeof ledger> | null, inProof: Changes<typeof proof> | null): void {
      const updatedAt = now()
      if (inLedger) ledger = writeLedger(ledgerRoot, { ...ledger, ...inLedger, updatedAt })
      if (inProof) proof = proofs.write({ ...proof, ...inProof, updatedAt })
    }
    try {
      await verifyMigratedData(context, targetRoot, proof, canvas)
    } catch (error) {
      // This state sticks: a later call may pass the verification, yet it is still refused further
      // down, as nothing in this function clears it.
      record({ phase: 'recovery-required' }, { state: 'recovery-required' })
      throw error
    }
    if (ledger.phase === 'verified') {
      // A crash came between the publication and its record.
      const switched = { phase: 'switched', recoveredPublishedTarget: true, switchedAt: now() } as const
      record(switched, { state: 'awaiting-restart' })
    }
    if (ledger.phase === 'recovery-required' || proof.state === 'recovery-required') {
      failMigration('REOPEN_VERIFY_FAILED', 'owned migration requires recovery')
    }
    // Reading the data back in the process that made the move says nothing about a restart. If
    // process 4100 created the ledger, a call from 4100 stops here and one from 5200 goes on.
    if (ledger.createdProcessId === processId) return Object.freeze({ status: 'awaiting-restart', transactionId })
    const reopened = { reopenProcessId: processId, reopenVerifiedAt: now() }
    // Neither record moves backwards. A ledger that is already `reopen-verified` keeps its first
    // process and time, and a cleanup that has begun or ended is not turned back to `eligible`,
    // whereas an `eligible` proof is written again with the current process and time.
    record(
      ledger.phase === 'reopen-verified' ? null : { phase: 'reopen-verified', ...reopened },
      proof.state === 'cleaned' || proof.state === 'cleanup-pending' ? null : { state: 'eligible', ...reopened },
    )
    return Object.freeze({ status: proof.state === 'cleaned' ? 'cleaned' : 'reopen-verified', transactionId })
  }

  return Object.freeze({
    migrate: (move: CanvasMigration) => migrateCanvas(context, move),
    migrationReceiptState,
    reconcileOwnedMigration,
    listCleanupProofs: proofs.list,
    releaseLegacyEntries: (input: LegacyRelease) => releaseLegacyEntries(context, input),
  })
}

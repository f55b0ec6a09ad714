/*
 * Moves the assistant data of one canvas from the central store to its own folder while holding a
 * lease on both. It inspects the old files, copies them into a candidate folder inside the target,
 * verifies the copy, writes the cleanup proof and renames the members into place. The owner
 * descriptor created after that marks the switch; a failure before it is undone, a failure after
 * it leaves ledger and proof standing. The ledger passes through frozen, verified and switched in
 * step with this.
 */
import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { MoveAnswer } from '#shared/bridge/storage-locations.ts'
import { type CanvasScope, canvasScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { fsyncDirectoryAsync } from '#main/platform/files/atomic-publish.ts'
import type { MoveProgress } from '#main/storage/locations/requests/progress.ts'
import { businessSnapshot } from '../folder/business-snapshot.ts'
import { discoverExactCentralThreadScopes } from '../folder/central-store.ts'
import { type CanvasOwnerIdentity, createAssistantOwnedRuntimeDescriptorStore } from '../folder/owner-descriptors.ts'
import { discoverExactRuntimeRunScopes } from '../folder/runtime-inventory.ts'
import { createAssistantRuntimeStoreV1 } from '../runtime-store.ts'
import {
  assertOrdinaryDirectory,
  bytesIn,
  copyInventory,
  failMigration,
  fileInventory,
  ordinaryFileSize,
  type RuntimeFileEntry,
  verifyCopiedInventory,
  verifyFilePrefix,
} from './migrated-files.ts'
import type { MigrationContext } from './migration-context.ts'
import { copyProviderInventory, PROVIDER_FOLDER, providerInventoryForCanvas } from './provider-journals.ts'
import { pathHash, writeLedger } from './receipts.ts'

/**
 * 512 MiB that must stay free on the target after the copy.
 */
export const SAFETY_RESERVE_BYTES = 536_870_912

/**
 * Marks folders that may be deleted at any new attempt, so nothing lasting in a target may start
 * with it.
 */
const CANDIDATE_PREFIX = '.migration-'

export interface PublishedMigration {
  readonly targetRuntimeRoot: string
  readonly storedCanvasScope: CanvasScope
  readonly transactionId: string
}

export interface CanvasMigration extends CanvasOwnerIdentity, Omit<MoveProgress, 'finish'> {
  readonly canvasScope: CanvasScope
  readonly targetRuntimeRoot: string
  /** From here on the canvas is served from its own folder. */
  readonly onSwitch: (proof: PublishedMigration) => void
}

/** A journal rewrites its manifest with every record, so no later check could recognise it. */
export const isManifest = (path: string): boolean => /(?:^|-)manifest\.json$/.test(basename(path))

/** The folders of the old store that are named by this canvas, its threads or its runs. */
async function memberFoldersOf(legacyRoot: string, canvas: CanvasScope): Promise<readonly string[]> {
  const scopes = [
    canvas,
    ...discoverExactCentralThreadScopes(legacyRoot, canvas),
    ...discoverExactRuntimeRunScopes(legacyRoot, canvas),
  ]
  const digests = scopes.map(scopeDigest)
  const folders = (await readdir(legacyRoot, { withFileTypes: true })).filter((entry) => entry.isDirectory())
  // Pairs every folder with every digest, whether or not such a path exists: 3 folders and 4
  // digests give 12 candidates. The owners folder is left out.
  return folders.flatMap(({ name }) => (name === 'owners' ? [] : digests.map((digest) => join(name, digest))))
}

/** An attempt that a crash ended may have left its copy here. Anything else is not ours to replace. */
async function removeEarlierCopy(targetRoot: string, candidateRoot: string, member: string): Promise<void> {
  // Every file but the manifests is checked against its counterpart in the new copy before
  // anything is removed; a check that throws leaves the member in place.
  for (const entry of await fileInventory(targetRoot, [member])) {
    if (!isManifest(entry.relativePath)) {
      await verifyFilePrefix(join(candidateRoot, entry.relativePath), entry, 'earlier copy')
    }
  }
  await rm(join(targetRoot, member), { recursive: true, force: true })
}

/**
 * Works member by member, so a crash can leave some members published and others not. The next
 * attempt copies again and replaces those already there.
 */
async function publish(candidateRoot: string, targetRoot: string): Promise<void> {
  for (const folder of await readdir(candidateRoot)) {
    await mkdir(join(targetRoot, folder), { recursive: true })
    for (const name of await readdir(join(candidateRoot, folder))) {
      const member = join(folder, name)
      // Provider journals are single files and are replaced one by one; the other folders hold one
      // directory per scope, which has to pass the check for an earlier copy first.
      if (folder === PROVIDER_FOLDER && (await ordinaryFileSize(join(targetRoot, member))) !== null) {
        await rm(join(targetRoot, member))
      } else if (folder !== PROVIDER_FOLDER) await removeEarlierCopy(targetRoot, candidateRoot, member)
      // The candidate lies within the target root, so this is a rename and not a second copy of
      // the data.
      await rename(join(candidateRoot, member), join(targetRoot, member))
    }
    // Makes the renames in this folder durable before the descriptor is created that relies on
    // them.
    await fsyncDirectoryAsync(join(targetRoot, folder))
  }
}

async function removeCandidates(targetRoot: string): Promise<void> {
  // A target that cannot be listed, for instance because it does not exist yet, counts as having
  // no candidates.
  for (const name of await readdir(targetRoot).catch(() => [])) {
    if (name.startsWith(CANDIDATE_PREFIX)) await rm(join(targetRoot, name), { recursive: true, force: true })
  }
}

async function inspectLegacy(context: MigrationContext, canvas: CanvasScope) {
  const { legacyRoot, legacyStore, legacyProviderJournalRoot, openStreams } = context
  const threadScopes = discoverExactCentralThreadScopes(legacyRoot, canvas)
  // Requires finished runs, so a canvas with work still under way is not moved.
  const business = await businessSnapshot(legacyStore, canvas, { requireTerminal: true, threadScopes })
  const files = await fileInventory(legacyRoot, await memberFoldersOf(legacyRoot, canvas))
  const streams = await providerInventoryForCanvas(legacyProviderJournalRoot, canvas, openStreams)
  return { business, threadScopes, files, streams, totalBytes: bytesIn(files) + bytesIn(streams) }
}

type Legacy = Awaited<ReturnType<typeof inspectLegacy>>

async function copyAndVerify(
  { legacyRoot, legacyProviderJournalRoot = '', openStreams }: MigrationContext,
  candidateRoot: string,
  { files, streams, totalBytes, business, threadScopes }: Legacy,
  { isCancelled, onProgress }: CanvasMigration,
): Promise<void> {
  const report = (copiedBytes: number) => onProgress({ phase: 'copying', copiedBytes, totalBytes })
  report(0)
  let copied = await copyInventory(legacyRoot, candidateRoot, files, { isCancelled, onProgress: report, totalBytes })
  // The copy of the runtime files returns its byte count, and the streams add to it: after 900
  // bytes of files a stream chunk of 100 reports 1,000.
  const onStream = (bytes: number) => report((copied += bytes))
  const copying = { isCancelled, onProgress: onStream }
  await copyProviderInventory(legacyProviderJournalRoot, candidateRoot, streams, copying, openStreams)
  // From here a cancel is no longer offered, since what follows ends in the switch.
  onProgress({ phase: 'verifying', canCancel: false })
  await verifyCopiedInventory(candidateRoot, files)
  const candidate = createAssistantRuntimeStoreV1({ ownedRoot: candidateRoot })
  // Matching bytes are not enough: the copy is also opened as a store, and its conversations must
  // give the same digest as those of the old one.
  const copy = await businessSnapshot(candidate, business.value.canvasScope, { threadScopes })
  if (copy.businessDigest !== business.businessDigest) failMigration('VERIFY_FAILED', 'copied conversations differ')
}

/**
 * Manifests are copied but not listed in the proof, so they do not count as releasable either.
 */
const listed = (files: readonly RuntimeFileEntry[]) => files.filter(({ relativePath }) => !isManifest(relativePath))

const identityOf = ({ storageKind, canvasId, workflowFileName }: CanvasMigration): CanvasOwnerIdentity => ({
  storageKind,
  canvasId,
  workflowFileName,
})

/** Nothing names an attempt that ended before its canvas had a new owner. */
async function forget({ ledgerRoot, proofs }: MigrationContext, move: CanvasMigration): Promise<void> {
  const { transactionId, targetRuntimeRoot: runtimeRoot } = move
  await removeCandidates(runtimeRoot)
  // The descriptor decides: once the canvas has its new owner, ledger and proof describe a real
  // move and must stay, even though a later step has failed.
  if (createAssistantOwnedRuntimeDescriptorStore({ runtimeRoot }).read(identityOf(move))) return
  proofs.discard(transactionId)
  await rm(join(ledgerRoot, `${transactionId}.json`), { force: true })
}

async function migrateUnderGate(context: MigrationContext, move: CanvasMigration): Promise<MoveAnswer> {
  const { ledgerRoot, proofs, now, processId, availableBytes } = context
  const { transactionId, onSwitch } = move
  const canvas = canvasScope(move.canvasScope)
  await mkdir(move.targetRuntimeRoot, { recursive: true })
  const targetRoot = await assertOrdinaryDirectory(move.targetRuntimeRoot)
  await removeCandidates(targetRoot)
  const legacy = await inspectLegacy(context, canvas)
  const { files, streams, totalBytes } = legacy
  // With 1,024 MiB free and 600 MiB to copy, 424 MiB would remain, less than the reserve, and the
  // move stops before a ledger is written.
  if (availableBytes(targetRoot) - totalBytes < SAFETY_RESERVE_BYTES) {
    failMigration('SPACE_INSUFFICIENT', 'too little free space for the copy')
  }

  const facts = { transactionId, canvasScopeDigest: scopeDigest(canvas), targetPathHash: pathHash(targetRoot) }
  const ledger = { ...facts, createdProcessId: processId }
  const candidateRoot = join(targetRoot, `${CANDIDATE_PREFIX}${transactionId}`)
  writeLedger(ledgerRoot, { ...ledger, phase: 'frozen', updatedAt: now() })
  // Not recursive, so it fails if the folder exists; the earlier removal of candidates has cleared
  // the way.
  await mkdir(candidateRoot)
  await copyAndVerify(context, candidateRoot, legacy, move)
  const runtimeFiles = listed(files)
  const providerFiles = streams.map(({ identity: _identity, ...entry }) => entry)
  // Counts only the files listed in the proof. If 40 of 1,000 copied bytes are manifests the proof
  // says 960, while the answer to the caller says 1,000.
  const releasable = { totalBytes: bytesIn(runtimeFiles) + bytesIn(providerFiles), updatedAt: now() }
  // Written before anything is published, so that a canvas never switches without a proof of what
  // its old copy holds.
  const proof = proofs.writeDetailed({ ...facts, ...releasable, state: 'prepared' }, { runtimeFiles, providerFiles })
  writeLedger(ledgerRoot, { ...ledger, phase: 'verified', updatedAt: now() })

  await publish(candidateRoot, targetRoot)
  await rm(candidateRoot, { recursive: true, force: true })
  // The point of no return: before this line a failure makes forget drop ledger and proof, after
  // it they are kept.
  createAssistantOwnedRuntimeDescriptorStore({ runtimeRoot: targetRoot, now }).create({
    ...identityOf(move),
    storedCanvasScope: canvas,
    source: 'legacy-central-migration',
    migrationTransactionId: transactionId,
  })
  // Called before the last two receipts, so the canvas is already served from its folder if
  // writing one of them fails.
  onSwitch({ targetRuntimeRoot: targetRoot, storedCanvasScope: canvas, transactionId })
  const switchedAt = now()
  writeLedger(ledgerRoot, { ...ledger, phase: 'switched', switchedAt, updatedAt: switchedAt })
  proofs.write({ ...proof, state: 'awaiting-restart', updatedAt: switchedAt })
  return { ok: true, status: 'migrated', transactionId, copiedBytes: totalBytes, totalBytes }
}

/**
 * Copies the conversations of one canvas out of the old central store into the canvas's own folder. Nobody writes to
 * either meanwhile, and the old copy stays.
 */
export async function migrateCanvas(context: MigrationContext, move: CanvasMigration): Promise<MoveAnswer> {
  // Both roots are taken in one request, so no other holder can get in between the old store and
  // the new one.
  const lease = await context.coordinator.acquireMany([context.legacyRoot, move.targetRuntimeRoot])
  if (!lease) return failMigration('BUSY', 'the assistant data is in use')
  try {
    // Awaited here so that the cleanup and the release below wait for the end of the move.
    return await migrateUnderGate(context, move)
  } catch (error) {
    // A failing cleanup is swallowed, so the caller sees the error that stopped the move. It still
    // runs under the lease.
    await forget(context, move).catch(() => {})
    throw error
  } finally {
    lease.release()
  }
}

/*
 * Copies a personal storage root to a new place and switches the settings to it, or puts things
 * back when a step fails. The source is inventoried, copied into a hidden staging folder beside
 * the target and compared; then the proof is recorded and the folder renamed to its final name.
 * Only after the published target is proven are the settings changed and the switch confirmed.
 * Cancelling works up to the end of the comparison. A ledger entry and the proof on disk let an
 * interrupted copy be found and cleared later.
 */
import { mkdirSync } from 'node:fs'
import { mkdir, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'
import { fsyncDirectoryAsync, renameAtomicSync, withOpenFile } from '#main/platform/files/atomic-publish.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { digestFile } from '#main/platform/files/file-digest.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { SPARE_BYTES } from '../../personal/path-authority.ts'
import type { MoveProgress } from '../requests/progress.ts'
import type { StorageRootCoordinator } from '../root-coordinator.ts'
import { confirmCutoverSwitch, recordPublishedTarget } from './cutover.ts'
import { bytesOf, filesOf, type Inventory, inventory, inventoryDigest } from './inventory.ts'
import { abandonCopy, type CopyRecord, stagingRootOf, writeLedger } from './ledger.ts'
import { recordCleanupProof } from './proof-files.ts'
import { ensure, exists, type MigrationContext, ordinaryDirectory, rootsOverlap } from './roots.ts'

export interface CopyContext extends MigrationContext {
  readonly coordinator: StorageRootCoordinator
  /**
   * Asked about the target's parent, since the target does not exist yet.
   */
  readonly availableBytes: (folder: string) => number
}

export interface PersonalCopy extends CopyRecord, Pick<MoveProgress, 'isCancelled' | 'onProgress'> {
  /**
   * Stored with the first proof; the answer of verifyPublishedBusiness takes its place once the
   * target is published, unless that answer is null or undefined.
   */
  readonly cleanupBusinessSnapshot: unknown
  /** Rebinds the copied canvases to their new folders. */
  readonly preparePublishedTarget: (roots: Omit<CopyRecord, 'transactionId'>) => Promise<unknown>
  /** Answers the target's business snapshot, and throws when it is not the source's. */
  readonly verifyPublishedBusiness: (roots: Pick<CopyRecord, 'targetRoot'>) => Promise<unknown>
  /**
   * Runs once the target is proven. If it throws, revertSwitch is called before the copy is
   * abandoned.
   */
  readonly commitSwitch: () => void
  /** Makes the source the personal root in the settings again. */
  readonly revertSwitch: () => void
}

export type CopyResult = { readonly transactionId: string } & (
  | {
      readonly ok: true
      readonly status: 'restart-required'
      readonly copiedBytes: number
      readonly totalBytes: number
    }
  | { readonly ok: false; readonly status: 'busy' | 'cancelled' | 'rolled-back' }
)

/** The times of the original are kept: the user sees them in the file manager. */
async function copyFile(source: string, destination: string, onCopied: (bytes: number) => void): Promise<void> {
  const { atime, mtime, mode } = await stat(source)
  // The flag `wx` makes the open fail when the destination exists, so no file is overwritten.
  await withOpenFile(destination, 'wx', async (file) => {
    // digestFile serves as the piecewise reader here and its result is dropped; stageCopy proves
    // the copy by reading it back.
    await digestFile(source, async (piece) => {
      await file.writeFile(piece)
      onCopied(piece.length)
    })
    // Not every volume keeps them.
    await Promise.allSettled([file.chmod(mode), file.utimes(atime, mtime)])
    // Comes last, so that the mode and times just set are flushed along with the contents.
    await file.sync()
  })
}

async function fillStaging(copy: PersonalCopy, entries: Inventory, checkpoint: () => void): Promise<void> {
  const stagingRoot = stagingRootOf(copy)
  const folders = entries
    .filter(({ type }) => type === 'directory')
    .map((entry) => join(stagingRoot, entry.relativePath))
  let copiedBytes = 0
  // The inventory lists a folder before what lies below it, so a parent exists by the time its
  // child is made.
  for (const folder of folders) await mkdir(folder)
  for (const { relativePath } of filesOf(entries)) {
    await copyFile(join(copy.sourceRoot, relativePath), join(stagingRoot, relativePath), (bytes) => {
      // The count runs on across files: pieces of 60 and 40 bytes report 60 and then 100.
      copy.onProgress({ copiedBytes: (copiedBytes += bytes) })
      checkpoint()
    })
  }
  for (const folder of [...folders, stagingRoot]) await fsyncDirectoryAsync(folder)
}

/** Everything that can be cancelled: it ends with a hidden folder that is proven to equal the source. */
async function stageCopy(context: CopyContext, copy: PersonalCopy): Promise<Inventory> {
  const checkpoint = () => ensure(!copy.isCancelled(), 'CANCELLED', 'the copy was cancelled')
  // This also refuses links and multi-link files before anything is written.
  const entries = await inventory(copy.sourceRoot, { checkpoint })
  const totalBytes = bytesOf(entries)
  // An empty source skips the question of room; otherwise the volume must hold the copy and
  // SPARE_BYTES besides.
  const hasRoom = totalBytes === 0 || context.availableBytes(dirname(copy.targetRoot)) >= totalBytes + SPARE_BYTES
  ensure(hasRoom, 'COPY_FAILED', 'the target volume has too little free space')
  writeLedger(context, copy, 'copying')
  // Without `recursive` this fails when the folder exists, so the copy does not mix with older
  // contents.
  mkdirSync(stagingRootOf(copy))
  copy.onProgress({ phase: 'copying', totalBytes })
  await fillStaging(copy, entries, checkpoint)
  copy.onProgress({ phase: 'verifying' })
  const copied = await inventory(stagingRootOf(copy), { checkpoint })
  // The digest covers paths, types, sizes and contents but not times or modes, so a volume that
  // drops those still passes.
  ensure(inventoryDigest(copied) === inventoryDigest(entries), 'COPY_FAILED', 'the copy differs from its source')
  checkpoint()
  return entries
}

async function publishCopy(context: CopyContext, copy: PersonalCopy, sourceInventory: Inventory): Promise<void> {
  const { transactionId, sourceRoot, targetRoot, cleanupBusinessSnapshot: businessSnapshot } = copy
  const manifestRoot = stagingRootOf(copy)
  const roots = { sourceRoot, targetRoot }
  copy.onProgress({ phase: 'switching', canCancel: false })
  // copyOwnedRoot lets an existing target folder through; here the name must be free for the
  // rename.
  ensure(!exists(targetRoot), 'COPY_FAILED', 'the target exists already')
  // The receipt already names the target, while the manifest is written into the staging folder
  // and travels with the rename. A stop on either side of the rename thus leaves abandonCopy a
  // receipt to work from.
  recordCleanupProof(context, {
    ...roots,
    transactionId,
    kind: 'personal',
    sourceInventory,
    businessSnapshot,
    manifestRoot,
  })
  renameAtomicSync(manifestRoot, targetRoot)
  fsyncDirectory(dirname(targetRoot))
  await copy.preparePublishedTarget(roots)
  // The inner await finishes first, so the target is inventoried after the rebinding and the
  // business check, with the files as they then are.
  await recordPublishedTarget(context, transactionId, await copy.verifyPublishedBusiness({ targetRoot }))
  // From here on listOpenCopies no longer reports this copy.
  writeLedger(context, copy, 'proven')
}

async function runCopy(context: CopyContext, copy: PersonalCopy): Promise<CopyResult> {
  const { transactionId } = copy
  let mayNameTarget = false
  try {
    const entries = await stageCopy(context, copy)
    await publishCopy(context, copy, entries)
    // Set before the commit, because commitSwitch could write the settings and still throw.
    mayNameTarget = true
    copy.commitSwitch()
    const { totalBytes } = await confirmCutoverSwitch(context, transactionId)
    return { ok: true, status: 'restart-required', transactionId, copiedBytes: totalBytes, totalBytes }
  } catch (error) {
    // Should this throw, the target stays where it is: the settings may still name it.
    if (mayNameTarget) copy.revertSwitch()
    // What cannot be cleared away now is settled at the next start.
    ignoringFailure(() => abandonCopy(context, copy))
    const status = errorCode(error) === 'STORAGE_MIGRATION_CANCELLED' ? 'cancelled' : 'rolled-back'
    return { ok: false, status, transactionId }
  }
}

/** The source is only ever read. On success the settings name the target and the proof awaits the restart. */
export async function copyOwnedRoot(context: CopyContext, request: PersonalCopy): Promise<CopyResult> {
  const sourceRoot = ordinaryDirectory(request.sourceRoot)
  const targetRoot = ordinaryDirectory(request.targetRoot, { allowAbsent: true })
  ensure(!rootsOverlap(sourceRoot, targetRoot), 'PATH_OVERLAP', 'personal roots overlap')
  // Both roots stay leased until the run has settled. A refused lease leaves nothing behind, as no
  // ledger entry or folder has been made.
  const lease = context.coordinator.acquireMany([sourceRoot, targetRoot])
  if (!lease) return { ok: false, status: 'busy', transactionId: request.transactionId }
  return runCopy(context, { ...request, sourceRoot, targetRoot }).finally(lease.release)
}

/*
 * Replaces the file of a canvas under a two-sided transaction, while the heavy work is done in a
 * worker. The current version is read and checked, the next one is built from it, and an anchor
 * and a central record are written before the backup and the replacement. After that the marker is
 * written, everything is read back, the page's grant is moved and the records are removed. Up to
 * the replacement a failure takes the records back; later they stay for recovery and the caller is
 * told.
 */
import { readFileSync, unlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { sha256 } from '#primitives'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { type ManagedCanvasMetadata, readManagedCanvasMarkerMetadata } from '../../grants/identity/personal-marker.ts'
import { locatorKey, storageSnapshot } from '../../grants/identity/snapshot.ts'
import { withSavedCanvasPublication } from '../../grants/saved-publication.ts'
import { syncDirectory } from '#main/platform/files/directory-sync.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { type FileIdentity, identityFromStat, sameIdentity } from '#main/platform/files/owned-paths.ts'
import { isSingleLinkFile, linkStatus, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { type DirectoryEvidence, directoryEvidence, isSameDirectory } from '#main/platform/files/scoped-directories.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { type ReplacementReceipt, replaceTextResponsive } from '#main/platform/files/staged-replacement.ts'
import type { CanvasEvidence, CanvasText } from '../../projects/canvases/canvas-jobs.ts'
import type { CanvasWorker } from '../../projects/canvases/canvas-worker.ts'
import { runResponsively } from '../../projects/canvases/steps.ts'
import { canvasPaths, verifiedBackupSteps, workerAccess } from '../../projects/canvases/verified-write.ts'
import { demand } from '../answers.ts'
import { getCentralLedgerPath } from '../journal/ledger.ts'
import type { MutationKind } from '../journal/record-shapes.ts'
import type { PersonalStore } from '../store.ts'
import { managedCanvasRecordFromVerifiedRoot } from './canvas-record.ts'
import { compactManagedIndexResponsive, rememberStrictRead } from './canvas-roots.ts'
import { forcedFields, type MUTATION_PHASES, planMutation, SAVE_CONTENT_INVALID } from './mutation.ts'

// What a user saves or renames: the same records in the same order as `mutation.ts`, so the same recovery settles it,
// but whatever grows with the canvas happens in the worker and every flush is waited for beside the event loop.

export interface SaveCallbacks {
  /** Resolves the page's grant against the disk, so it must not run once a file has been replaced. */
  readonly assertCurrent: () => void
  /** Looks at the grant alone. */
  readonly assertPermission: () => void
  /** The canvas file is about to be replaced by the version with this digest. */
  readonly noteSentVersion: (digest: string) => void
  /** Moves the page's grant to the saved files. */
  readonly publishSaved: (canvas: ManagedCanvasRecord) => void
  /** The save failed after it may have changed files. */
  readonly onUnsafeFailure: (canvas: ManagedCanvasRecord) => void
}

interface CurrentVersion extends Pick<CanvasText, 'header'> {
  readonly rootPath: string
  readonly workflowFileName: string
  readonly filePath: string
  readonly size: number
}

/** What a change makes of the canvas file. */
export type NextVersion = (current: CurrentVersion) => Promise<CanvasText>

export interface ResponsiveChange extends SaveCallbacks {
  readonly canvasId: string
  readonly rootPath: string
  readonly kind: MutationKind
  readonly next: NextVersion
}

/**
 * The fields from `forcedFields` and the header on disk go along with the page's pieces, so the
 * page's text alone does not decide what is stored.
 */
export function versionOfPage(store: PersonalStore, worker: CanvasWorker, pieces: readonly string[]): NextVersion {
  return async ({ rootPath, workflowFileName, header }) => {
    const forced = forcedFields(store, rootPath, header.id, workflowFileName)
    return worker.encodeCanvas(pieces, { ...forced, baseHeader: header }).catch((error) => {
      // An error with a code keeps its own meaning. One without a code is taken as a fault of the
      // content.
      throw errorCode(error) ? error : new Error(SAVE_CONTENT_INVALID)
    })
  }
}

export function renamedVersion(store: PersonalStore, worker: CanvasWorker, title: string): NextVersion {
  // A rename has no pieces from a page. It starts from the canvas file on disk, whose size chooses
  // the worker's jobs.
  return ({ filePath, size, header }) =>
    worker.jobsFor(size)('changeCanvas', filePath, 'metadata', {
      workflowId: header.id,
      title,
      updatedAt: store.now(),
    })
}

type SaveFailureCode = 'SAVE_ROOT_CHANGED' | 'SAVE_READBACK_MISMATCH' | 'SAVE_READBACK_CHANGED' | 'SAVE_RECORD_CHANGED'

function confirm(condition: unknown, code: SaveFailureCode): asserts condition {
  if (!condition) throw fileError(code, '画布保存未能完整确认，请保留当前内容并重新打开画布。')
}

/**
 * Repeated around the waits, because the folder may be swapped for another while the event loop
 * runs other work.
 */
const checkRoot = (root: DirectoryEvidence) =>
  confirm(
    orNull(() => isSameDirectory(root)),
    'SAVE_ROOT_CHANGED',
  )

function isFileInPlace(path: string, identity: FileIdentity): boolean {
  const stat = linkStatusIfPresent(path)
  return stat !== null && isSingleLinkFile(stat) && sameIdentity(identityFromStat(stat), identity)
}

/**
 * The identity comes first, so a missing or swapped file fails before anything is read. The digest
 * then catches a file that was changed in place.
 */
const holdsReceipt = ({ filePath, identity, digest }: ReplacementReceipt) =>
  isFileInPlace(filePath, identity) && sha256(readFileSync(filePath)) === digest

/**
 * Removes a record only while it is still the file this save wrote, with the content it wrote.
 */
async function removeOwnedRecord(root: DirectoryEvidence, receipt: ReplacementReceipt): Promise<void> {
  checkRoot(root)
  confirm(holdsReceipt(receipt), 'SAVE_RECORD_CHANGED')
  const folder = directoryEvidence(dirname(receipt.filePath))
  checkRoot(root)
  // Checked once more directly before the removal. No await lies between this check and the
  // unlink, so nothing else in this process can run in the gap.
  confirm(isFileInPlace(receipt.filePath, receipt.identity), 'SAVE_RECORD_CHANGED')
  unlinkSync(receipt.filePath)
  await syncDirectory(folder)
  checkRoot(root)
}

/** The two sides of the transaction, with the receipt of what was last written to each. */
function createRecords(store: PersonalStore, root: DirectoryEvidence, plan: ReturnType<typeof planMutation>) {
  const ledgerPath = getCentralLedgerPath(store.userDataPath, plan.transactionId)
  // Both stay undefined until their write has succeeded. A withdrawal after a half-done `open`
  // therefore skips the side that has no receipt.
  let anchor: ReplacementReceipt | undefined
  let central: ReplacementReceipt | undefined
  async function advance(phase: (typeof MUTATION_PHASES)[number]): Promise<void> {
    // Each phase replaces the whole file, so the receipt is renewed too. Removal would otherwise
    // compare the file with an older phase and refuse.
    central = await replaceTextResponsive(store.userDataPath, ledgerPath, prettyJson(plan.centralAt(phase)))
  }
  async function remove(receipts: readonly (ReplacementReceipt | undefined)[]): Promise<void> {
    // One after the other, not at once: if the first cannot be removed, the second stays as well,
    // which keeps the order given by the caller.
    for (const receipt of receipts) if (receipt) await removeOwnedRecord(root, receipt)
  }
  return {
    advance,
    async open(): Promise<void> {
      // The anchor goes first. A failure before the central record then leaves a lone anchor, the
      // harmless one of the two.
      anchor = await replaceTextResponsive(root.resolved, plan.anchorPath, prettyJson(plan.anchor))
      await advance('prepared')
    },
    finish: () => remove([anchor, central]),
    // The other way round: a lone central record at "prepared" would block the canvas, a lone anchor is swept away.
    withdraw: () => remove([central, anchor]),
  }
}

async function readBothVersions(worker: CanvasWorker, { canvasId, rootPath, next }: ResponsiveChange) {
  const metadata = readManagedCanvasMarkerMetadata(rootPath)
  const { workflowFileName, primaryDigest } = metadata.marker
  demand(metadata.marker.canvasId === canvasId, '画布磁盘身份不匹配。')
  const filePath = join(rootPath, workflowFileName)
  const size = Number(linkStatus(filePath).size)
  // The digest from the marker goes along as the expected one, so the change builds on the version
  // that the marker names.
  const incumbent = await worker.jobsFor(size)('readCanvas', filePath, primaryDigest)
  const text = await next({ rootPath, workflowFileName, filePath, size, header: incumbent.header })
  // The later jobs handle both versions, so the larger one counts: with an old file of 1,000,000
  // and a new content of 20,000,000 they are chosen for 20,000,000.
  return { metadata, incumbent, text, run: worker.jobsFor(Math.max(size, text.content.length)) }
}

/**
 * Reads the marker from disk again and does not trust the planned one. The id and the file name
 * must be those from before the save, and the digest in the marker must be that of the verified
 * canvas file.
 */
function readBack(before: ManagedCanvasMetadata, markerReceipt: ReplacementReceipt, primary: CanvasEvidence) {
  confirm(holdsReceipt(markerReceipt), 'SAVE_READBACK_MISMATCH')
  const metadata = readManagedCanvasMarkerMetadata(before.rootPath)
  const { canvasId, workflowFileName, primaryDigest } = metadata.marker
  confirm(
    canvasId === before.marker.canvasId &&
      workflowFileName === before.marker.workflowFileName &&
      primary.payload.workflow.fileName === workflowFileName &&
      primary.digest === primaryDigest,
    'SAVE_READBACK_MISMATCH',
  )
  return managedCanvasRecordFromVerifiedRoot({ ...metadata, primary })
}

function publicationSnapshot(canvas: ManagedCanvasRecord, marker: ReplacementReceipt, primary: CanvasEvidence) {
  const snapshot = orNull(() =>
    storageSnapshot({
      ...canvas,
      storageKind: 'personal',
      locatorKey: locatorKey({ storageKind: 'personal', canvasId: canvas.canvasId }),
      markerPath: marker.filePath,
      primaryPath: join(canvas.rootPath, canvas.workflowFileName),
    }),
  )
  // The grant is about to move to the files in this snapshot, so they must be the very files that
  // were written and verified. A file swapped in since then has another identity and stops the
  // publication.
  confirm(
    snapshot &&
      sameIdentity(snapshot.markerIdentity, marker.identity) &&
      sameIdentity(snapshot.primaryIdentity, primary.identity),
    'SAVE_READBACK_CHANGED',
  )
  return snapshot
}

/** The caller holds the root's lease until this settles. */
export async function saveCanvasResponsive(
  store: PersonalStore,
  worker: CanvasWorker,
  request: ResponsiveChange,
): Promise<ManagedCanvasRecord> {
  const root = directoryEvidence(request.rootPath)
  const { metadata, incumbent, text, run } = await readBothVersions(worker, request)
  const paths = canvasPaths(metadata.rootPath, metadata.marker.workflowFileName)
  const plan = planMutation(store, metadata, text, request.kind)
  const records = createRecords(store, root, plan)
  function checkPermission(): void {
    request.assertPermission()
    checkRoot(root)
  }
  // Reports the canvas as it was before the save, with the old digest and header, because the new
  // version has not been confirmed as a whole.
  function failUnsafely(): void {
    const previous = { digest: incumbent.digest, payload: { workflow: incumbent.header } }
    request.onUnsafeFailure(managedCanvasRecordFromVerifiedRoot({ ...metadata, primary: previous }))
  }

  let isReplacing = false
  try {
    checkPermission()
    await records.open()
    // The backup steps get the version already read above, so `read` does not go to the disk
    // again.
    const access = { ...workerAccess(run), read: () => incumbent }
    await runResponsively(verifiedBackupSteps(paths, text, access), checkPermission)
    request.assertCurrent()
    // The last look before the replacement. If the file was swapped since it was read, the save
    // ends while the records can still be withdrawn.
    confirm(isFileInPlace(paths.filePath, incumbent.identity), 'SAVE_READBACK_CHANGED')
    request.noteSentVersion(text.digest)
    // Set before the wait, because a failing replacement may or may not have changed the file. The
    // flag alone proves nothing, so the handler also looks at the disk.
    isReplacing = true
    await run('replaceFile', paths.filePath, text.content)
  } catch (error) {
    // Two ways to fail in `replaceFile`: if the old file is still in place, the records are
    // withdrawn; if another file is there, or none, they stay and the caller is warned.
    if (isReplacing && !isFileInPlace(paths.filePath, incumbent.identity)) failUnsafely()
    // Nothing was replaced, so the next save may simply try again. What cannot be removed is left for recovery.
    else await records.withdraw().catch(() => {})
    throw error
  }

  // From here on the canvas file is the new one, so nothing is withdrawn. Whatever fails leaves
  // the records that exist for recovery, up to their removal at the end.
  try {
    await records.advance('primary-replaced')
    checkRoot(root)
    // The marker follows the canvas file, and the central record already says "primary-replaced".
    // A stop in between leaves a marker with the old digest and a record that tells why.
    const marker = await replaceTextResponsive(root.resolved, metadata.markerFile, prettyJson(plan.marker))
    const primary = await run('verifyCanvas', paths.filePath, text.digest)
    checkRoot(root)
    const saved = readBack(metadata, marker, primary)
    // Remembered only once `readBack` has accepted this evidence together with the marker.
    rememberStrictRead(store, paths.filePath, primary)
    await records.advance('marker-committed')
    // The page may have lost its permission during the waits, so it is asked again before its
    // grant moves.
    checkPermission()
    withSavedCanvasPublication(saved, publicationSnapshot(saved, marker, primary), request.publishSaved)
    // The index is derived: it must not turn a published save into a failed one.
    await compactManagedIndexResponsive(store).catch(() => {})
    // Last of all, so that a stop at any earlier point still finds the transaction on disk.
    await records.finish()
    return saved
  } catch (error) {
    failUnsafely()
    throw error
  }
}

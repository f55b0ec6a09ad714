/*
 * Finds canvases whose file is damaged, opens a recovery record for each, and carries out what the
 * user chooses. discoverDamagedPrimaries walks the canvas roots and, under each root's lease,
 * adopts a whole version, keeps or drops an existing record, or opens a new one.
 * resolvePrimaryRecovery later validates that record and runs one of three actions, and
 * recoverPrimaryLedger removes the records once the page has committed. The state they share is on
 * disk: a central ledger, an anchor in the canvas root and the canvas marker. Disk work is done
 * before the phase that reports it is written, so an interrupted action can be run again.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { ManagedCanvasRecord, RecoveryChoice } from '#shared/bridge/personal-canvases.ts'
import { orNull } from '#shared/kit/records.ts'
import { asText } from '#shared/kit/values.ts'
import {
  type ManagedCanvasMetadata,
  managedMarkerPath,
  readManagedCanvasMarkerMetadata,
} from '../../grants/identity/personal-marker.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { assertStrictWorkflowPayload, strictReadWorkflowFile } from '../../projects/canvases/canvas-file.ts'
import {
  evidencePathOf,
  inspectWorkflowPrimaryBytes,
  preserveDamagedWorkflowPrimary,
  readVerifiedWorkflowBackup,
  restoreWorkflowFromVerifiedBackup,
} from '../../projects/canvases/damaged-recovery.ts'
import { type Answer, refusal } from '../answers.ts'
import { isPresent, removeExactFile, writeJsonDurable } from '../journal/durable-json.ts'
import {
  getCentralLedgerPath,
  getRootAnchorPath,
  ledgersOfCanvas,
  readRootAnchor,
  readUniqueCanonicalLedger,
  removeTransactionRecords,
  rootPathHash,
  writeCentralLedger,
} from '../journal/ledger.ts'
import {
  type ManagedCanvasLedgerRecord,
  MUTATION_KINDS,
  PRIMARY_RECOVERY_KIND,
  targetOf,
} from '../journal/record-shapes.ts'
import { blockedCreateCanvasIds } from '../journal/staging-recovery.ts'
import { located, type LocatedCanvas, managedCanvasTitle } from '../lifecycle/canvas-record.ts'
import { candidateRoots, recordFromRoot, rememberStrictRead, standingRead } from '../lifecycle/canvas-roots.ts'
import { type PersonalStore, withRootLease } from '../store.ts'
import { recoveryCopyIdentity } from './copy-identity.ts'
import { copyLinkOf } from './copy-links.ts'
import { recoveryStep } from './primary-acknowledgement.ts'
import {
  isUserPhase,
  validateRecovery,
  type VerifiedRecovery,
  writeRecoveryAnchor,
  writeRecoveryPhase,
} from './primary-record.ts'
import { createRecoveryCopy, type RecoveryCopy } from './recovery-copy.ts'

// A canvas whose file no longer matches its marker, but that has a verified backup, waits for the user's choice.

export type Resolution =
  | Answer<'primary-preserved'>
  | Answer<'copy-created', RecoveryCopy>
  | Answer<'main-registered', LocatedCanvas & { readonly resumeActivation: true }>

/** The digest of damaged bytes, or null. A file that cannot be read just now throws: that is no damage. */
function damagedDigestOf({ rootPath, marker }: ManagedCanvasMetadata): string | null {
  const { bytes, digest } = inspectWorkflowPrimaryBytes(rootPath, marker.workflowFileName)
  // Both tests must pass. Bytes that match the marker but do not parse count as damage, and so do
  // bytes that parse but have another digest.
  const isHealthy = digest === marker.primaryDigest && orNull(() => assertStrictWorkflowPayload(bytes.toString()))
  return isHealthy ? null : digest
}

/**
 * Leaves either both records or none, so a recovery that is offered can also be validated.
 */
function openRecovery(store: PersonalStore, { rootPath, marker }: ManagedCanvasMetadata, damagedDigest: string): void {
  const { canvasId, workflowFileName } = marker
  // Comes before any write: if there is no verified backup this throws, and the canvas is passed
  // over without a trace.
  const backup = readVerifiedWorkflowBackup(rootPath, workflowFileName)
  const transactionId = randomUUID()
  // Three versions are told apart. If "lost" was saved last, "backed up" is the backup and the
  // file now holds "half", then markerDigest stands for "lost", primaryDigest for "backed up" and
  // damagedDigest for "half". So primaryDigest is what the file will have after a restore.
  const digests = { damagedDigest, markerDigest: marker.primaryDigest, primaryDigest: backup.digest }
  const record = writeCentralLedger(store.userDataPath, {
    transactionId,
    kind: PRIMARY_RECOVERY_KIND,
    phase: 'decision-required',
    targetIdentity: { canvasId, ...digests, workflowFileName, workflowId: backup.payload.workflow.id },
    targetPathHash: rootPathHash(rootPath),
    anchorPath: getRootAnchorPath(rootPath, transactionId),
    createdAt: store.now(),
    updatedAt: store.now(),
  })
  try {
    writeRecoveryAnchor(store, { record, rootPath, marker })
  } catch {
    // A ledger without its anchor must not stay behind as an open recovery. Since the failure goes
    // no further, a later discovery can start again under a new id.
    removeExactFile(getCentralLedgerPath(store.userDataPath, transactionId))
  }
}

/** A copy that was committed just before a crash could otherwise never be acknowledged. */
function linkCommittedCopy(store: PersonalStore, { transactionId }: ManagedCanvasLedgerRecord): void {
  // The copy's folder name follows from the transaction id, so a single look at the disk tells
  // whether there is a copy to link.
  if (!isPresent(join(store.personalParentPath, recoveryCopyIdentity(transactionId).canvasId))) return
  const recovery = validateRecovery(store, transactionId, { repairAnchor: true })
  // saveCopy finds the folder and resumes it instead of making another, then stores the link. A
  // recovery that has its link already, or whose backup is restored, needs nothing.
  if (isUserPhase(recovery.record.phase) && !targetOf(recovery.record).recoveryCopy) saveCopy(store, recovery)
}

/**
 * Until the backup is restored, no record speaks for a file that has changed since: it is judged anew. A copy needs the
 * record for as long as its own create is open.
 */
function isOutdated(store: PersonalStore, rootPath: string, found: ManagedCanvasLedgerRecord): boolean {
  const { transactionId, phase } = found
  const { workflowFileName, damagedDigest, primaryDigest } = targetOf(found)
  const anchor = orNull(() => readRootAnchor(getRootAnchorPath(rootPath, transactionId)))
  // An open create of the copy keeps the recovery alive whatever the file holds now.
  const copy = readUniqueCanonicalLedger(store.userDataPath, recoveryCopyIdentity(transactionId).transactionId)
  // Ledger and anchor must both still be waiting for the user. If either has moved on, a restore
  // has gone through and the record has to be finished, not dropped.
  if (!isUserPhase(phase) || !isUserPhase(anchor?.phase) || copy) return false
  const fileName = asText(workflowFileName)
  const { digest } = inspectWorkflowPrimaryBytes(rootPath, fileName)
  // Our own restore keeps the damaged bytes first. Without them, somebody else has put the backup in place.
  const isOwnRestore = digest === primaryDigest && isPresent(evidencePathOf(rootPath, fileName, transactionId))
  // With "half" recorded as damage: "half" again keeps the record, and any third content drops it.
  // The backup's bytes keep it if the evidence file exists, since that is a restore cut short, and
  // drop it otherwise.
  return digest !== damagedDigest && !isOwnRestore
}

/**
 * Takes over a whole canvas that another program wrote, as a project's folder does. Answers false for any other bytes.
 */
function adoptForeignVersion(store: PersonalStore, { rootPath, marker }: ManagedCanvasMetadata): boolean {
  // Also answers true for a healthy file that nobody has touched, so discoverAt goes on to look
  // for damage only when the strict read fails or the file name is wrong.
  const filePath = join(rootPath, marker.workflowFileName)
  const found = store.strictReads.recall(filePath) ?? orNull(() => strictReadWorkflowFile(filePath))
  // Handles two cases at once: a file that could not be read strictly gives undefined here, and
  // the file of another canvas gives another name.
  if (found?.payload.workflow.fileName !== marker.workflowFileName) return false
  rememberStrictRead(store, filePath, found)
  const title = managedCanvasTitle(found.payload.workflow.title, marker.title)
  const adopted = { ...marker, primaryDigest: found.digest, title, updatedAt: store.now() }
  // The marker is written only for a new digest, so an unchanged canvas keeps its updatedAt.
  if (found.digest !== marker.primaryDigest) writeJsonDurable(managedMarkerPath(rootPath), adopted)
  return true
}

/**
 * An existing record is dealt with before the file is judged. Otherwise a second recovery could be
 * opened for damage that has one already.
 */
function discoverAt(store: PersonalStore, metadata: ManagedCanvasMetadata): void {
  const { rootPath, marker } = metadata
  const [owner] = ledgersOfCanvas(store.userDataPath, marker.canvasId, [...MUTATION_KINDS, PRIMARY_RECOVERY_KIND])
  if (owner?.kind === PRIMARY_RECOVERY_KIND) {
    if (!isOutdated(store, rootPath, owner)) return linkCommittedCopy(store, owner)
    // Falls through on purpose: with the old record gone, the file is judged below like that of
    // any other canvas.
    removeTransactionRecords(store.userDataPath, rootPath, owner.transactionId)
  } else if (owner) return
  // Must come before the damage test, which would take a whole version from elsewhere for damage
  // because its digest is not the marker's.
  if (adoptForeignVersion(store, metadata)) return
  const damagedDigest = damagedDigestOf(metadata)
  if (damagedDigest) openRecovery(store, metadata, damagedDigest)
}

/** A canvas that is busy, unreadable or without a verified backup is passed over. */
export function discoverDamagedPrimaries(store: PersonalStore): void {
  const inRecovery = blockedCreateCanvasIds(store.userDataPath)
  for (const rootPath of candidateRoots(store.personalParentPath)) {
    // Failures are caught for each root, so one bad canvas does not end the walk over the others.
    ignoringFailure(() => {
      const metadata = readManagedCanvasMarkerMetadata(rootPath)
      // Passes over a canvas whose last read still stands without taking its lease, unless an open
      // record blocks it: then the record itself may need work.
      if (standingRead(store, metadata) && !inRecovery.has(metadata.marker.canvasId)) return
      withRootLease(rootPath, 'managed-canvas-recovery', null, () => discoverAt(store, metadata))
    })
  }
}

/** The caller holds the root's lease. Ends at phase "recovered" when the page had already committed. */
export function recoverPrimaryLedger(
  store: PersonalStore,
  { transactionId }: ManagedCanvasLedgerRecord,
): ManagedCanvasLedgerRecord {
  // Validation comes first even when nothing is to be finished, because it also repairs the
  // anchor.
  const { record, rootPath } = validateRecovery(store, transactionId, { repairAnchor: true })
  if (record.phase !== 'renderer-committed') return record
  removeTransactionRecords(store.userDataPath, rootPath, transactionId)
  // The phase "recovered" is only in the returned value. The records on disk are gone by then.
  return { ...record, phase: 'recovered' }
}

function preservePrimary(store: PersonalStore, recovery: VerifiedRecovery): Resolution {
  const { record, rootPath, marker, damagedDigest, isRestored } = recovery
  // After a restore the file holds the backup, so there are no damaged bytes left to keep.
  if (!isRestored)
    preserveDamagedWorkflowPrimary(rootPath, marker.workflowFileName, record.transactionId, damagedDigest)
  // Leaves the recovery open: the user can still make a copy or restore the backup.
  writeRecoveryPhase(store, recovery, 'primary-preserved')
  return { ok: true, status: 'primary-preserved' }
}

/**
 * May be called again and again. The first call creates the copy, and later ones find it through
 * the link.
 */
function saveCopy(store: PersonalStore, recovery: VerifiedRecovery): Resolution {
  const linked = targetOf(recovery.record).recoveryCopy
  // transactionId serves only to build the link and is kept out of the answer.
  const { transactionId, ...copy } = createRecoveryCopy(store, recovery, linked)
  // An existing link is written back as it was. Taking a new one from the folder would accept
  // whatever stands there now.
  writeRecoveryPhase(store, recovery, 'copy-saved', linked ?? copyLinkOf(transactionId, copy.canvas))
  return { ok: true, status: 'copy-created', ...copy }
}

const restored = (canvas: ManagedCanvasRecord): Resolution => ({
  ok: true,
  status: 'main-registered',
  ...located(canvas),
  resumeActivation: true,
})

/**
 * Goes in the order file, marker, phase. If it stops after the file, the next call sees
 * isRestored, leaves the file alone and goes on with the marker.
 */
function restoreBackup(store: PersonalStore, recovery: VerifiedRecovery): Resolution {
  const { record, rootPath, marker, backup, damagedDigest, isRestored } = recovery
  if (!isRestored)
    restoreWorkflowFromVerifiedBackup(rootPath, marker.workflowFileName, record.transactionId, damagedDigest)
  const title = managedCanvasTitle(backup.payload.workflow.title, marker.title)
  // The marker must take the backup's digest, or the restored file would look damaged at the next
  // discovery.
  const restoredMarker = { ...marker, primaryDigest: backup.digest, title, updatedAt: store.now() }
  writeJsonDurable(managedMarkerPath(rootPath), restoredMarker)
  // Passes the new marker on, because the one inside "recovery" still carries the digest from
  // before the restore.
  writeRecoveryPhase(store, { ...recovery, marker: restoredMarker }, 'main-registered')
  return restored(recordFromRoot(store, rootPath))
}

/**
 * Partial, because RecoveryChoice may hold values that have no action here. Those are refused as
 * invalid.
 */
const CHOICES: Partial<Record<RecoveryChoice, typeof saveCopy>> = {
  'preserve-primary': preservePrimary,
  'save-copy': saveCopy,
  'restore-verified-backup': restoreBackup,
}

/** Once the backup is restored, every choice means the same: open the canvas and finish. */
export function resolvePrimaryRecovery(store: PersonalStore, recoveryId: string, choice: RecoveryChoice): Resolution {
  const act = CHOICES[choice]
  // An id that cannot be read as a ledger gives null and ends as "no such recovery", just as a
  // record of another kind does.
  const record = orNull(() => readUniqueCanonicalLedger(store.userDataPath, recoveryId))
  if (!act) return refusal('blocked', '恢复选择无效。', recoveryId)
  if (record?.kind !== PRIMARY_RECOVERY_KIND) return refusal('blocked', '恢复事务不存在。', recoveryId)
  return recoveryStep(store, record, '主文件恢复失败。', () => {
    // The record read above only shows that this is a recovery. The phase that decides is taken
    // from this validated one.
    const recovery = validateRecovery(store, recoveryId, { repairAnchor: true })
    return isUserPhase(recovery.record.phase)
      ? act(store, recovery)
      : restored(recordFromRoot(store, recovery.rootPath))
  })
}

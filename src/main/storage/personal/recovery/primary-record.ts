/*
 * Reads and writes the state of a damaged canvas's recovery, which is held twice: in the central
 * ledger and in an anchor inside the canvas root. validateRecovery loads the central record,
 * checks it against the marker, the backup, the canvas file and the preserved evidence, and then
 * reconciles its phase with the anchor's. writeRecoveryPhase moves both records on in an order
 * that lets the next validation tell which side is behind. A mismatch of ids or digests throws, so
 * callers get a VerifiedRecovery only when the records and the disk agree.
 */
import { basename, join } from 'node:path'
import { HEX64_PATTERN, matches, orNull } from '#shared/kit/records.ts'
import { asText, isOneOf, isRecord } from '#shared/kit/values.ts'
import { WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import { type ManagedCanvasMarker, readManagedCanvasMarkerMetadata } from '../../grants/identity/personal-marker.ts'
import { isSingleName } from '#main/platform/files/paths.ts'
import { stableFileIdentity } from '#main/platform/files/stable-reads.ts'
import {
  evidencePathOf,
  inspectWorkflowPrimaryRecoveryBytes,
  readVerifiedWorkflowBackup,
  type VerifiedBackup,
} from '../../projects/canvases/damaged-recovery.ts'
import { demand } from '../answers.ts'
import { isPresent } from '../journal/durable-json.ts'
import {
  anchorHolds,
  getRootAnchorPath,
  namesPath,
  readRootAnchor,
  readUniqueCanonicalLedger,
  rootPathHash,
  writeCentralLedger,
  writeRootAnchor,
} from '../journal/ledger.ts'
import {
  type ManagedCanvasLedgerRecord,
  persistedRecoveryCopy,
  PRIMARY_RECOVERY_KIND,
  type RecoveryCopyRecord,
  targetCanvasId,
  targetOf,
} from '../journal/record-shapes.ts'
import type { PersonalStore } from '../store.ts'
import { recoveryCopyIdentity } from './copy-identity.ts'

// The two records of a damaged canvas's recovery, held against each other and against the disk. Only the phase of
// one side and a missing anchor are ever repaired here, never content.

/** Each central phase with the anchor phases that a crash may leave ahead of it. */
const ANCHOR_AHEAD: Readonly<Record<string, readonly string[]>> = {
  'decision-required': ['primary-preserved', 'copy-saved', 'main-registered'],
  'primary-preserved': ['copy-saved', 'main-registered'],
  'copy-saved': ['primary-preserved', 'main-registered'],
  'main-registered': ['storage-commit-authorized'],
  'storage-commit-authorized': [],
  'renderer-committed': [],
}

export const isUserPhase = (phase: unknown): boolean =>
  isOneOf(phase, ['decision-required', 'primary-preserved', 'copy-saved'])

/** What an anchor is written from. */
interface AnchoredRecovery {
  readonly record: ManagedCanvasLedgerRecord
  readonly rootPath: string
  readonly marker: ManagedCanvasMarker
}

export interface VerifiedRecovery extends AnchoredRecovery {
  readonly backup: VerifiedBackup
  readonly damagedDigest: string
  /** The backup is in place already: a restore was cut off before its phase was written. */
  readonly isRestored: boolean
}

/**
 * The id must be a single path name, so that join cannot lead out of the personal parent folder.
 */
export function recoveryRoot(store: PersonalStore, record: ManagedCanvasLedgerRecord): string {
  const canvasId = targetCanvasId(record)
  demand(isSingleName(canvasId), '主文件恢复根身份无效。')
  return join(store.personalParentPath, canvasId)
}

/**
 * The ids are derived again from the recovery id, so a link to any other canvas fails. Fields
 * unknown to the persisted form are refused as well, and rootIdentityKey must be two decimal
 * numbers, such as 12:345.
 */
function isLinkOf(recoveryId: string, link: RecoveryCopyRecord): boolean {
  const { transactionId, canvasId, workflowId } = recoveryCopyIdentity(recoveryId)
  return (
    isRecord(link) &&
    Object.keys(link).every((key) => key in persistedRecoveryCopy(link)) &&
    link.created === true &&
    link.transactionId === transactionId &&
    link.canvasId === canvasId &&
    link.workflowFileName === workflowId + WORKFLOW_FILE_SUFFIX &&
    matches(link.primaryDigest, HEX64_PATTERN) &&
    matches(link.rootIdentityKey, /^\d+:\d+$/)
  )
}

/** Answers whether the canvas file holds the backup by now. */
function validatePrimary({ record, rootPath, marker }: AnchoredRecovery): boolean {
  const { transactionId } = record
  const { damagedDigest, markerDigest, primaryDigest } = targetOf(record)
  const fileName = marker.workflowFileName
  const { digest, claimed } = inspectWorkflowPrimaryRecoveryBytes(rootPath, fileName, transactionId, damagedDigest)
  // With damaged digest D and backup digest B, a file at B that is not claimed is restored, one at
  // D is still damaged, and anything else throws.
  const isRestored = digest === primaryDigest && !claimed
  demand(isRestored || digest === damagedDigest, '损坏主文件在恢复期间发生变化。')
  // A restored file may still have its old marker digest, since a cut-off can fall between the two
  // writes; an unrestored one must have exactly the old digest.
  if (isRestored) demand(isOneOf(marker.primaryDigest, [markerDigest, primaryDigest]), '恢复后的主文件标记摘要无效。')
  else demand(marker.primaryDigest === markerDigest, '损坏主文件标记在恢复期间发生变化。')
  // A file that was set back to its own backup by hand has no other bytes to keep.
  if ((isRestored || claimed) && damagedDigest !== primaryDigest) {
    const evidence = orNull(() => stableFileIdentity(evidencePathOf(rootPath, fileName, transactionId)))
    demand(evidence?.sha256 === damagedDigest, '损坏主文件证据摘要不匹配。')
  }
  return isRestored
}

/**
 * Makes the checks that do not need the anchor's content, from the record's shape to the marker,
 * backup and canvas file. It takes the record as an argument, so validateRecovery can try an
 * advanced one before writing it.
 */
function validateTarget(store: PersonalStore, record: ManagedCanvasLedgerRecord): VerifiedRecovery {
  const { transactionId } = record
  const target = targetOf(record)
  demand(record.kind === PRIMARY_RECOVERY_KIND && transactionId, '主文件恢复事务类型无效。')
  // hasOwn keeps inherited names such as toString from passing as phases.
  demand(Object.hasOwn(ANCHOR_AHEAD, record.phase), '主文件恢复事务阶段无效。')
  const digests = [target.damagedDigest, target.markerDigest, target.primaryDigest]
  demand(
    digests.every((digest) => matches(digest, HEX64_PATTERN)),
    '主文件恢复摘要身份无效。',
  )
  const rootPath = recoveryRoot(store, record)
  demand(rootPathHash(rootPath) === record.targetPathHash, '主文件恢复路径身份不匹配。')
  const { marker } = readManagedCanvasMarkerMetadata(rootPath)
  demand(
    marker.canvasId === target.canvasId &&
      marker.workflowFileName === target.workflowFileName &&
      basename(marker.workflowFileName, WORKFLOW_FILE_SUFFIX) === target.workflowId,
    '主文件恢复标记身份不匹配。',
  )
  demand(namesPath(record.anchorPath, getRootAnchorPath(rootPath, transactionId)), '主文件恢复锚点路径不匹配。')
  const backup = readVerifiedWorkflowBackup(rootPath, marker.workflowFileName)
  const isSameBackup = backup.digest === target.primaryDigest && backup.payload.workflow.id === target.workflowId
  demand(isSameBackup, '已验证备份在恢复期间发生变化。')
  const isRestored = validatePrimary({ record, rootPath, marker })
  const link = target.recoveryCopy
  demand(link === undefined || isLinkOf(transactionId, link), '恢复副本持久身份无效。')
  return { record, rootPath, marker, backup, damagedDigest: asText(target.damagedDigest), isRestored }
}

/**
 * The damaged digest goes into the anchor as previousDigest. Writing and checking both use this
 * function, which keeps the two in step.
 */
function expectedAnchor(record: ManagedCanvasLedgerRecord) {
  const { transactionId, kind, phase } = record
  const { canvasId, workflowFileName, damagedDigest, primaryDigest } = targetOf(record)
  return { transactionId, kind, phase, canvasId, workflowFileName, previousDigest: damagedDigest, primaryDigest }
}

export function writeRecoveryAnchor(store: PersonalStore, { record, rootPath, marker }: AnchoredRecovery): void {
  writeRootAnchor(rootPath, {
    ...expectedAnchor(record),
    title: marker.title,
    workflowUpdatedAt: marker.updatedAt,
    recoveryCopy: targetOf(record).recoveryCopy,
    updatedAt: store.now(),
  })
}

function advanced(store: PersonalStore, record: ManagedCanvasLedgerRecord, phase: string, link?: RecoveryCopyRecord) {
  const targetIdentity = { ...targetOf(record), ...(link && { recoveryCopy: link }) }
  return { ...record, phase, targetIdentity, updatedAt: store.now() }
}

/** The anchor goes first, except for the last phase. */
export function writeRecoveryPhase(
  store: PersonalStore,
  recovery: AnchoredRecovery,
  phase: string,
  link?: RecoveryCopyRecord,
): ManagedCanvasLedgerRecord {
  const record = advanced(store, recovery.record, phase, link)
  // If a crash falls between the two writes, the anchor is ahead and validateRecovery brings the
  // central record up to it. For the last phase the central record must be ahead, because a
  // missing anchor is accepted without repair only when the central phase is renderer-committed.
  const isLast = phase === 'renderer-committed'
  if (!isLast) writeRecoveryAnchor(store, { ...recovery, record })
  writeCentralLedger(store.userDataPath, record)
  if (isLast) writeRecoveryAnchor(store, { ...recovery, record })
  return record
}

/** Reads the central record afresh and brings both sides to one phase. */
export function validateRecovery(store: PersonalStore, id: string, { repairAnchor = false } = {}): VerifiedRecovery {
  const found = readUniqueCanonicalLedger(store.userDataPath, id)
  demand(found, '主文件恢复中央事务在恢复期间消失。')
  let recovery = validateTarget(store, found)
  const anchorPath = getRootAnchorPath(recovery.rootPath, id)
  if (!isPresent(anchorPath)) {
    if (found.phase === 'renderer-committed') return recovery
    // A missing anchor is rebuilt from the checked central record only for callers that ask for
    // it; the default is to throw.
    demand(repairAnchor, '主文件恢复锚点缺失。')
    writeRecoveryAnchor(store, recovery)
  }

  let anchor = readRootAnchor(anchorPath)
  // For example, central decision-required with anchor copy-saved means that only the anchor was
  // moved on. The anchor's phase and link are taken over, and the target is checked in full before
  // the central record is written.
  if (isOneOf(anchor.phase, ANCHOR_AHEAD[found.phase] ?? [])) {
    recovery = validateTarget(store, advanced(store, found, anchor.phase, anchor.recoveryCopy))
    writeCentralLedger(store.userDataPath, recovery.record)
  } else if (found.phase === 'renderer-committed' && anchor.phase === 'storage-commit-authorized') {
    // The last phase reached only the central record here, so the anchor is written again from it
    // and read back for the check below.
    writeRecoveryAnchor(store, recovery)
    anchor = readRootAnchor(anchorPath)
  } else demand(anchor.phase === found.phase, '主文件恢复双记录阶段矛盾。')

  // Two absent links both serialize to undefined and so are equal. The comparison depends on key
  // order, so both records must store the link's fields in the same order.
  const isSameLink = JSON.stringify(anchor.recoveryCopy) === JSON.stringify(targetOf(recovery.record).recoveryCopy)
  demand(anchorHolds(anchor, expectedAnchor(recovery.record)) && isSameLink, '主文件恢复锚点内容不匹配。')
  return recovery
}

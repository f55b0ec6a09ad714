/*
 * Brings the central ledger of a canvas creation into line with what is on disk, and then
 * registers the creation. Registration looks up the ledger by transaction, has it repaired, reads
 * the canvas and compares it with the identity the caller expects. Repair either moves a committed
 * creation forward or answers that it was rolled back, judging by the final root, the anchor
 * inside it and the staging evidence. A failed demand is thrown on the way and becomes a refusal
 * at registration.
 */
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { isSingleLinkFile, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { type Answer, demand, EVIDENCE_INVALID, refusal } from '../answers.ts'
import { isPresent } from '../journal/durable-json.ts'
import {
  anchorHolds,
  getRootAnchorPath,
  readRootAnchor,
  readUniqueCanonicalLedger,
  rootPathHash,
  writeCentralLedger,
  writeRootAnchor,
} from '../journal/ledger.ts'
import { CREATE_KIND, type ManagedCanvasLedgerRecord, targetCanvasId, targetOf } from '../journal/record-shapes.ts'
import {
  reconcileCreateValidationProof,
  recoverOwnedManagedStaging,
  UNCOMMITTED_PHASES,
  verifyCommittedManagedStaging,
} from '../journal/staging-recovery.ts'
import { requiresCopyCommitValidation } from '../recovery/copy-links.ts'
import { expectedDeleteRoot, type PersonalStore } from '../store.ts'
import { getCanvas } from './canvas-roots.ts'

const COMMITTED = 'committed-awaiting-main-registration'

export const TRANSACTION_UNKNOWN = '画布事务登记不存在。'

export type RegistrationAnswer = Answer<
  'main-registered' | 'storage-commit-authorized',
  { readonly transactionId: string; readonly canvasId: string; readonly primaryDigest: string }
>

/** Writes the central side of a committed create, with the canvas as it was just read. */
export function writeCreateLedger(
  store: PersonalStore,
  record: ManagedCanvasLedgerRecord,
  { canvasId, primaryDigest, rootPath }: ManagedCanvasRecord,
  phase: string,
): ManagedCanvasLedgerRecord {
  // The rest of the target identity is kept. The id, the digest and the anchor path are taken from
  // the canvas as read, so the ledger follows the disk.
  return writeCentralLedger(store.userDataPath, {
    ...record,
    phase,
    targetIdentity: { ...targetOf(record), canvasId, primaryDigest },
    anchorPath: getRootAnchorPath(rootPath, record.transactionId),
    updatedAt: store.now(),
  })
}

/** What the anchor of a create must say, apart from its phase. */
export function expectedCreateAnchor(record: ManagedCanvasLedgerRecord, canvas: ManagedCanvasRecord) {
  const { commitValidationRequired, originRecoveryId } = targetOf(record)
  const { canvasId, primaryDigest } = canvas
  const { transactionId } = record
  return { transactionId, kind: CREATE_KIND, canvasId, primaryDigest, commitValidationRequired, originRecoveryId }
}

/**
 * Requires the canvas to exist at its final root. `isProven` says that the commit validation was
 * reconciled as "validated"; without it an anchor at "commit-validated" is refused.
 */
function promote(
  store: PersonalStore,
  record: ManagedCanvasLedgerRecord,
  canvas: ManagedCanvasRecord,
  isProven: boolean,
): ManagedCanvasLedgerRecord {
  demand(record.phase !== 'staging-created', '画布提交根与临时建立阶段矛盾。')
  if (record.phase === 'prepared') verifyCommittedManagedStaging(store, record)
  const anchorPath = getRootAnchorPath(canvas.rootPath, record.transactionId)
  const stat = linkStatusIfPresent(anchorPath)
  // A creation that is already registered may have lost its anchor. At an earlier phase a missing
  // anchor is an error.
  if (!stat && record.phase === 'main-registered') return record
  demand(stat, '画布恢复锚点缺失，禁止自动晋级。')
  demand(isSingleLinkFile(stat), '画布恢复锚点不是单链接普通文件。')
  const anchor = readRootAnchor(anchorPath)
  const expected = expectedCreateAnchor(record, canvas)
  demand(
    anchorHolds(anchor, expected) &&
      (anchor.phase === 'prepared' || (isProven && anchor.phase === 'commit-validated')) &&
      isOneOf(record.phase, ['prepared', COMMITTED, 'main-registered']),
    '画布恢复锚点内容不匹配。',
  )
  // Only "prepared" moves on. A ledger at "main-registered" keeps its phase, so a repeated repair
  // does not set it back.
  const promoted = writeCreateLedger(store, record, canvas, record.phase === 'prepared' ? COMMITTED : record.phase)
  // The ledger is written before the anchor goes back to "prepared". After a stop between the two,
  // the anchor still says "commit-validated", which the check above accepts again given the proof.
  if (anchor.phase === 'commit-validated') {
    writeRootAnchor(canvas.rootPath, { ...expected, phase: 'prepared', updatedAt: store.now() })
  }
  return promoted
}

/** Answers the record to go on with, at phase "recovered" when the create was rolled back. */
export function repairCreateLedger(store: PersonalStore, record: ManagedCanvasLedgerRecord): ManagedCanvasLedgerRecord {
  const canvasId = targetCanvasId(record)
  // Other kinds of record, and creations without a target id, pass through untouched.
  if (record.kind !== CREATE_KIND || !canvasId) return record
  demand(record.phase !== 'commit-validation-failed', '便携画布提交校验失败，禁止自动晋级。 ')
  const finalRoot = expectedDeleteRoot(store, canvasId)
  demand(finalRoot, '画布恢复身份无效。')
  // The root is worked out from the canvas id, and its hash must match the one recorded. Otherwise
  // the steps below would judge, or roll back, a different place.
  demand(rootPathHash(finalRoot) === record.targetPathHash, '画布恢复目标路径身份不匹配。')
  // Merely a value to answer with: nothing in this function writes it to the ledger.
  const rolledBack = { ...record, phase: 'recovered', updatedAt: store.now() }

  // Without a final root there is nothing to validate, and the staging evidence further down
  // decides.
  const proof = isPresent(finalRoot)
    ? reconcileCreateValidationProof(store, record, requiresCopyCommitValidation(store, record))
    : 'not-required'
  if (proof === 'rolled-back') return rolledBack
  const canvas = getCanvas(store, canvasId)
  if (canvas) return promote(store, record, canvas, proof === 'validated')
  // No canvas is at the final root. Past the uncommitted phases that is no unfinished creation to
  // roll back, so the record is answered as it is.
  if (!isOneOf(record.phase, UNCOMMITTED_PHASES)) return record
  demand(recoverOwnedManagedStaging(store, canvasId, record.transactionId), '画布建立恢复证据缺失。')
  return rolledBack
}

/** May be repeated. */
export function registerTransaction(
  store: PersonalStore,
  transactionId: string,
  canvasId: string,
  primaryDigest: string,
): RegistrationAnswer {
  try {
    const found = readUniqueCanonicalLedger(store.userDataPath, transactionId)
    if (found?.kind !== CREATE_KIND) return refusal('recovery-required', TRANSACTION_UNKNOWN)
    // A ledger at "storage-commit-authorized" skips both repair and rewriting: `promote` does not
    // accept that phase, and writing "main-registered" would take it a step back.
    const isPastRegistration = found.phase === 'storage-commit-authorized'
    const record = isPastRegistration ? found : repairCreateLedger(store, found)
    const canvas = getCanvas(store, targetCanvasId(record))
    // A missing canvas fails here as well, since undefined equals no id. This is where a creation
    // that was rolled back and left no canvas ends.
    if (canvas?.canvasId !== canvasId || canvas.primaryDigest !== primaryDigest) {
      return refusal('blocked', '画布主进程登记身份不匹配。', transactionId)
    }
    if (!isPastRegistration) writeCreateLedger(store, record, canvas, 'main-registered')
    const status = isPastRegistration ? 'storage-commit-authorized' : 'main-registered'
    return { ok: true, status, transactionId, canvasId, primaryDigest }
  } catch (error) {
    return refusal('blocked-evidence', errorMessage(error, EVIDENCE_INVALID), transactionId)
  }
}

/*
 * Recovers creates of canvases that are staged in one folder and committed by renaming it to its
 * final place. A folder is moved or removed after its device and inode match those in the central
 * record, and the record is removed last, so an interrupted recovery can run again. Where a commit
 * had to be validated, the phases of record and anchor together decide whether it stands or is
 * moved back to staging and cleaned up. A failed validation is noted on both sides where possible,
 * and creates still open are kept out of the list.
 */
import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { HEX64_PATTERN, matches, orNull } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { demand } from '../answers.ts'
import { isUuidV4, type PersonalStore } from '../store.ts'
import { isPresent, removeExactFile } from './durable-json.ts'
import {
  anchorHolds,
  getCentralLedgerPath,
  getRootAnchorPath,
  namesPath,
  readLedgerRecords,
  readRootAnchor,
  rootPathHash,
  writeCentralLedger,
  writeRootAnchor,
} from './ledger.ts'
import {
  CREATE_KIND,
  type ManagedCanvasLedgerRecord,
  PRIMARY_RECOVERY_KIND,
  type StagingIdentity,
  targetCanvasId,
  targetOf,
} from './record-shapes.ts'
import {
  captureOwnedStagingDirectory,
  cleanupOwnedStagingDirectory,
  managedStagingName,
  sameStaging,
} from './staging.ts'

/**
 * A create in these phases may be rolled back; `recoverOwnedManagedStaging` refuses the others.
 */
export const UNCOMMITTED_PHASES = ['staging-created', 'prepared']

const finalRootOf = (store: PersonalStore, record: ManagedCanvasLedgerRecord) =>
  join(store.personalParentPath, targetCanvasId(record))

/**
 * The name is worked out from the record, whether or not the folder still exists.
 */
function stagingRootOf(store: PersonalStore, record: ManagedCanvasLedgerRecord): string {
  const name = managedStagingName(targetCanvasId(record), record.transactionId, targetOf(record))
  return join(store.personalParentPath, name)
}

/** Proves that the final root is the folder that was staged. Records older than staging names pass unchecked. */
export function verifyCommittedManagedStaging(store: PersonalStore, record: ManagedCanvasLedgerRecord): void {
  const { canvasId, stagingName, stagingIdentity } = targetOf(record)
  // Both members missing is accepted, but one without the other fails the next demand.
  if (!stagingName && !stagingIdentity) return
  const isComplete = stagingName && stagingIdentity && isUuidV4(canvasId) && isUuidV4(record.transactionId)
  demand(isComplete, '画布提交临时身份不完整。')
  const stagingRoot = stagingRootOf(store, record)
  const committed = captureOwnedStagingDirectory(finalRootOf(store, record))
  // A rename keeps device and inode: a folder staged as inode 42 is still 42 at its final place,
  // while a copy would have another number.
  demand(sameStaging(stagingIdentity, committed), '画布提交根不是原临时目录身份。')
  // After a true rename the old name is free. If both exist, the commit did not happen as
  // recorded.
  demand(!isPresent(stagingRoot), '画布提交后仍存在原临时目录。')
}

/**
 * Reverses the commit's rename, leaving the state of a create that was not committed. The identity
 * is proven before the move, so a foreign folder at the final path stays there, and again after
 * it.
 */
function rollbackUnvalidatedManagedStaging(store: PersonalStore, record: ManagedCanvasLedgerRecord): void {
  verifyCommittedManagedStaging(store, record)
  const [finalRoot, stagingRoot] = [finalRootOf(store, record), stagingRootOf(store, record)]
  renameSync(finalRoot, stagingRoot)
  fsyncDirectory(store.personalParentPath)
  demand(!isPresent(finalRoot), '未经校验的恢复副本目标无法安全回滚。')
  const restored = captureOwnedStagingDirectory(stagingRoot)
  demand(sameStaging(targetOf(record).stagingIdentity, restored), '未经校验的恢复副本回滚身份不匹配。')
}

/**
 * Before the commit the record must name the anchor at its place in staging. The anchor must agree
 * on version, kind, phase, canvas and digest, which ties the folder's content to this transaction
 * before it is deleted.
 */
function assertStagedAnchor(record: ManagedCanvasLedgerRecord, stagingRoot: string): void {
  const { transactionId } = record
  const { canvasId, primaryDigest } = targetOf(record)
  const anchorPath = getRootAnchorPath(stagingRoot, transactionId)
  demand(matches(primaryDigest, HEX64_PATTERN), '恢复副本临时主文件摘要无效。')
  demand(namesPath(record.anchorPath, anchorPath), '恢复副本临时锚点路径不匹配。')
  const expected = { transactionId, kind: CREATE_KIND, phase: 'prepared', canvasId, primaryDigest }
  demand(anchorHolds(readRootAnchor(anchorPath), { version: 1, ...expected }), '恢复副本临时锚点内容不匹配。')
}

function removeStagedFolder(store: PersonalStore, record: ManagedCanvasLedgerRecord, stagingRoot: string): void {
  const identity = captureOwnedStagingDirectory(stagingRoot)
  demand(sameStaging(targetOf(record).stagingIdentity, identity), '恢复副本临时目录身份发生变化。')
  // In 'staging-created' no anchor is demanded; there the identity of the folder is the proof.
  if (record.phase === 'prepared') assertStagedAnchor(record, stagingRoot)
  const { cleaned } = cleanupOwnedStagingDirectory(stagingRoot, identity, store.personalParentPath)
  demand(cleaned, '恢复副本临时目录无法安全清理。')
}

/** Rolls an uncommitted create back: the folder goes before the record. False when there is no record. */
export function recoverOwnedManagedStaging(store: PersonalStore, canvasId: string, transactionId: string): boolean {
  // Both ids become parts of paths below, so their form is checked before any is built.
  demand(isUuidV4(canvasId) && isUuidV4(transactionId), '恢复副本事务身份无效。')
  const finalRoot = join(store.personalParentPath, canvasId)
  const [record, another] = readLedgerRecords(store.userDataPath).filter((each) => each.transactionId === transactionId)
  if (!record) return false
  demand(!another, '恢复副本临时事务证据不唯一。')
  const ledgerPath = getCentralLedgerPath(store.userDataPath, transactionId)
  demand(samePath(record.ledgerPath, ledgerPath), '恢复副本中央事务路径不匹配。')
  // Something at the final path means that this is no plain uncommitted create, and nothing is
  // touched.
  demand(!isPresent(finalRoot), '恢复副本目标路径已被其它目录占用。')
  demand(
    record.version === 1 &&
      record.kind === CREATE_KIND &&
      isOneOf(record.phase, UNCOMMITTED_PHASES) &&
      targetCanvasId(record) === canvasId &&
      record.targetPathHash === rootPathHash(finalRoot) &&
      (!record.finalPath || namesPath(record.finalPath, finalRoot)),
    '恢复副本临时事务身份不匹配。',
  )
  const stagingRoot = stagingRootOf(store, record)
  // A missing folder is accepted: an earlier run may have removed it and stopped before the record
  // went.
  if (isPresent(stagingRoot)) removeStagedFolder(store, record, stagingRoot)
  // Makes the removal of the folder durable before the record goes. The other way round, a crash
  // could leave a folder that no record points to.
  fsyncDirectory(store.personalParentPath)
  demand(!isPresent(finalRoot) && !isPresent(stagingRoot), '恢复副本清理结果发生变化。')
  // The record was read above, so here a file that is already gone counts as an error, not as
  // done.
  demand(removeExactFile(ledgerPath), '恢复副本中央事务清理无法确认。')
  return true
}

/** For a create whose root is in place: a commit that had to be proven, and never was, is undone. */
export function reconcileCreateValidationProof(
  store: PersonalStore,
  record: ManagedCanvasLedgerRecord,
  intrinsicValidationRequired: boolean,
): 'not-required' | 'validated' | 'rolled-back' {
  const { transactionId, phase } = record
  const { canvasId = '', primaryDigest, originRecoveryId, commitValidationRequired } = targetOf(record)
  // The caller can know from elsewhere that proof is needed; a record without the flag is then an
  // error instead of passing as 'not-required'.
  demand(!intrinsicValidationRequired || commitValidationRequired === true, '恢复副本提交校验要求缺失。')
  const isOpen = isOneOf(phase, ['prepared', 'committed-awaiting-main-registration'])
  if (commitValidationRequired !== true || !isOpen) return 'not-required'

  verifyCommittedManagedStaging(store, record)
  const finalRoot = finalRootOf(store, record)
  // In 'prepared' the record still names the anchor in staging, although the rename has carried
  // the file along. The path is therefore compared with the old place, and the content read from
  // the final root.
  const anchorRoot = phase === 'prepared' ? stagingRootOf(store, record) : finalRoot
  demand(namesPath(record.anchorPath, getRootAnchorPath(anchorRoot, transactionId)), '恢复副本校验锚点路径不匹配。')
  const anchor = readRootAnchor(getRootAnchorPath(finalRoot, transactionId))
  // Without an `originRecoveryId` in the record, the anchor must have none either.
  const expected = { transactionId, kind: CREATE_KIND, canvasId, primaryDigest, originRecoveryId }
  demand(
    anchorHolds(anchor, { version: 1, commitValidationRequired, ...expected }) &&
      isOneOf(anchor.phase, ['prepared', 'commit-validated']),
    '恢复副本提交校验证据无效。',
  )
  // Either side can carry the proof. Record 'prepared' with anchor 'commit-validated' stands, and
  // so does a record that awaits registration with its anchor still 'prepared'. With both
  // 'prepared' the validation left no trace, and the create is undone.
  if (anchor.phase === 'commit-validated' || phase !== 'prepared') return 'validated'
  rollbackUnvalidatedManagedStaging(store, record)
  // Must follow the move back, since this recovery refuses to run while the final root exists.
  demand(recoverOwnedManagedStaging(store, canvasId, transactionId), '未经校验的恢复副本无法安全清理。')
  return 'rolled-back'
}

export interface FailedValidation {
  readonly canvasId: string
  readonly transactionId: string
  readonly primaryDigest: string
  readonly stagingIdentity: StagingIdentity
}

/** True when recovery can no longer promote the create: one side says so, or the anchor is gone. */
export function persistCreateValidationFailure(store: PersonalStore, failed: FailedValidation): boolean {
  const { transactionId, canvasId, primaryDigest, stagingIdentity } = failed
  const finalRoot = join(store.personalParentPath, canvasId)
  const anchorPath = getRootAnchorPath(finalRoot, transactionId)
  const common = { transactionId, kind: CREATE_KIND, phase: 'commit-validation-failed', updatedAt: store.now() }
  // Wrapping the result in an array lets a step that returns undefined or false count as success.
  // What counts as failure is a throw.
  const succeeds = (step: () => unknown) => orNull(() => [step()]) !== null
  const isInLedger = succeeds(() =>
    writeCentralLedger(store.userDataPath, {
      ...common,
      targetIdentity: { canvasId, primaryDigest, stagingIdentity },
      targetPathHash: rootPathHash(finalRoot),
      anchorPath,
    }),
  )
  // After a rollback there is no root, and writing an anchor would make one.
  const isInRoot =
    isPresent(finalRoot) && succeeds(() => writeRootAnchor(finalRoot, { ...common, primaryDigest, canvasId }))
  // The anchor is removed when neither side could be written. `reconcileCreateValidationProof`
  // then has no anchor to read and cannot return 'validated'. An anchor that was already gone
  // counts as success too.
  return isInLedger || isInRoot || succeeds(() => removeExactFile(anchorPath))
}

/** The canvases that are left out of the list and the index. */
export function blockedCreateCanvasIds(userDataPath: string): Set<string> {
  // A primary recovery blocks its canvas in whatever phase it is, a create in the three phases
  // named here. A create that awaits registration is not blocked.
  const blocks = ({ kind, phase }: ManagedCanvasLedgerRecord) =>
    kind === PRIMARY_RECOVERY_KIND ||
    (kind === CREATE_KIND && isOneOf(phase, [...UNCOMMITTED_PHASES, 'commit-validation-failed']))
  // Records without a canvas id are dropped. One unreadable record makes the whole call throw, so
  // no partial set is returned.
  return new Set(readLedgerRecords(userDataPath).filter(blocks).map(targetCanvasId).filter(Boolean))
}

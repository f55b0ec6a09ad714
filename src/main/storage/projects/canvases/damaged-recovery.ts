/*
 * Recovers a damaged canvas file from its verified backup in a fixed order: copy the damaged bytes
 * as evidence, check the backup against its verification record, move the damaged file to a claim
 * in the transaction's folder, then create the canvas file from the backup. Digest and file
 * identity are compared again around the move, so a write that arrives in between stops the run.
 * When the canvas file is gone, a single claim of the same transaction stands in for it and the
 * run goes on from there. A failure after the claim tries to put the damaged file back.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync, renameSync } from 'node:fs'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { sha256 } from '#primitives'
import { errorCode } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches, UUID_V4_PATTERN } from '#shared/kit/records.ts'
import { asRecord, asText, isFiniteNumber } from '#shared/kit/values.ts'
import { WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { openOrdinaryRenameWitness, openStableOrdinaryFile, readAndClose } from '#main/platform/files/owned-files.ts'
import { type FileIdentity, sameIdentity } from '#main/platform/files/owned-paths.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { createTextDurable } from '#main/platform/files/text-files.ts'
import { getProjectMemoryLayout } from '../layout.ts'
import { assertManagedProjectPath, pathEntryExists } from '../managed-paths.ts'
import {
  backupVerificationPath,
  getWorkflowFilePath,
  MAX_WORKFLOW_FILE_BYTES,
  strictReadWorkflowFile,
  type StrictWorkflowFile,
} from './canvas-file.ts'
import { canvasPaths } from './verified-write.ts'

// Puts the verified backup in the place of a damaged canvas file without losing one byte of it, or of anything that
// arrives meanwhile. The caller holds the file gate; a run that was cut off resumes under the same transaction id.

const MAX_VERIFICATION_BYTES = 65_536

export interface VerifiedBackup extends StrictWorkflowFile {
  readonly backupPath: string
  readonly verificationPath: string
  readonly verifiedAt: number
}

export interface InspectedBytes {
  readonly bytes: Buffer
  readonly digest: string
  readonly filePath: string
  readonly identity: FileIdentity
}

export interface DamageEvidence extends InspectedBytes {
  readonly evidencePath: string
}

interface RecoveryStage {
  readonly evidence: DamageEvidence
  readonly filePath: string
}

interface Claim {
  readonly claimPath: string
  readonly identity: FileIdentity
}

/**
 * Called between the steps of a restore; one that throws stops it there. After `afterClaim` the
 * claimed bytes are compared again, so a change made meanwhile is noticed.
 */
export interface RecoveryHooks {
  readonly beforeCommit?: (stage: RecoveryStage) => void
  readonly afterClaim?: (stage: RecoveryStage & { readonly claimPath: string }) => void
  readonly afterPrimaryCreate?: (stage: RecoveryStage & { readonly claimPath: string }) => void
}

export interface RestoredCanvas {
  readonly backup: VerifiedBackup
  readonly claimPath: string
  readonly evidence: DamageEvidence
  readonly primary: StrictWorkflowFile
}

function inspectBytes(filePath: string): InspectedBytes {
  const handle = openStableOrdinaryFile(filePath, { maxBytes: MAX_WORKFLOW_FILE_BYTES })
  const bytes = readAndClose(handle)
  return { bytes, digest: sha256(bytes), filePath, identity: handle.identity }
}

/**
 * Equal bytes are not enough: another file with the same content has a different identity and is
 * refused as well.
 */
function assertBytesAt(filePath: string, digest: string, identity: FileIdentity, refusal: string): void {
  const found = inspectBytes(filePath)
  if (found.digest !== digest || !sameIdentity(found.identity, identity)) throw new Error(refusal)
}

/**
 * The transaction id becomes a folder name, so its form is checked before it is joined into the
 * path.
 */
function recoveryFolder(root: string, transactionId: string): string {
  if (!matches(transactionId, UUID_V4_PATTERN)) throw new Error('画布恢复事务身份无效。')
  const folder = join(getProjectMemoryLayout(root).workflowBackupsPath, 'primary-recovery', transactionId)
  return assertManagedProjectPath(root, folder, '画布恢复证据')
}

export const evidencePathOf = (root: string, fileName: string, transactionId: string) =>
  join(recoveryFolder(root, transactionId), `${fileName}.damaged`)
/**
 * Claims lie in the same folder as the evidence. For `a.kelpflow.json` the evidence is
 * `a.kelpflow.json.damaged`, which does not start with this prefix and so is not mistaken for a
 * claim.
 */
const claimPrefix = (fileName: string) => `${fileName}.commit-claim-`

/** The folder of a personal canvas is named by its id, so a backup from before it was moved can be told by that. */
const isPersonalFolder = (earlier: string, root: string) =>
  matches(basename(root), UUID_V4_PATTERN) && basename(earlier) === basename(root)

/**
 * The record beside the backup supplies the digest that the backup is read against; after that the
 * payload has to name this very canvas and its root.
 */
export function readVerifiedWorkflowBackup(root: string, fileName: string): VerifiedBackup {
  const { backupPath } = canvasPaths(root, fileName)
  const verificationPath = backupVerificationPath(backupPath)
  const recordBytes = readAndClose(openStableOrdinaryFile(verificationPath, { maxBytes: MAX_VERIFICATION_BYTES }))
  const { version, digest, verifiedAt } = asRecord(JSON.parse(recordBytes.toString()))
  if (version !== 1 || !matches(digest, HEX64_PATTERN) || !isFiniteNumber(verifiedAt)) {
    throw new Error('画布备份验证记录无效。')
  }
  const backup = strictReadWorkflowFile(backupPath, digest)
  const { workflow, draft } = backup.payload
  // The id has to equal the file name without its suffix, so a backup of another canvas cannot be
  // restored under this name.
  if (workflow.fileName !== fileName || workflow.id !== basename(fileName, WORKFLOW_FILE_SUFFIX)) {
    throw new Error('已验证备份与当前画布身份不匹配。')
  }
  const projectRoot = asText(draft.projectRoot)
  // A personal canvas moved from `/old/<id>` to `/new/<id>` still passes, because both folders end
  // in the same UUID; a project has to be at the recorded path.
  if (!isAbsolute(projectRoot) || !(samePath(projectRoot, root) || isPersonalFolder(projectRoot, root)))
    throw new Error('已验证备份与当前画布受管根身份不匹配。')
  return { ...backup, backupPath, verificationPath, verifiedAt }
}

export function inspectWorkflowPrimaryBytes(root: string, fileName: string): InspectedBytes {
  return inspectBytes(getWorkflowFilePath(root, fileName))
}

/**
 * Copies the damaged bytes without touching the canvas file. An empty `expectedDigest` leaves out
 * the comparison with what the caller saw earlier.
 */
export function preserveDamagedWorkflowPrimary(
  root: string,
  fileName: string,
  transactionId: string,
  expectedDigest = '',
): DamageEvidence {
  const damaged = inspectWorkflowPrimaryBytes(root, fileName)
  if (expectedDigest && damaged.digest !== expectedDigest) throw new Error('损坏主文件在恢复期间发生变化。')
  const evidencePath = evidencePathOf(root, fileName, transactionId)
  // A run repeated under the same id finds its own evidence here. It is accepted if the bytes are
  // equal and is not overwritten otherwise; a new copy is read back by the same comparison.
  const existed = pathEntryExists(evidencePath)
  if (!existed) createTextDurable(evidencePath, damaged.bytes)
  if (!inspectBytes(evidencePath).bytes.equals(damaged.bytes)) {
    throw new Error(existed ? '已有恢复证据与当前事务不匹配，拒绝覆盖。' : '画布恢复证据持久复核失败。')
  }
  return { ...damaged, evidencePath }
}

/** The canvas file's bytes or, when it is gone, those of this transaction's one claim. */
export function inspectWorkflowPrimaryRecoveryBytes(
  root: string,
  fileName: string,
  transactionId: string,
  expectedDigest = '',
): InspectedBytes & { readonly claimed: boolean } {
  try {
    return { ...inspectWorkflowPrimaryBytes(root, fileName), claimed: false }
  } catch (error) {
    // Only absence leads to the claim. A canvas file that exists but cannot be read has to fail,
    // or an older claim would be taken for it.
    if (errorCode(error) !== 'ENOENT') throw error
    const folder = recoveryFolder(root, transactionId)
    const entries = existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : []
    const [claim, another] = entries.filter((entry) => entry.isFile() && entry.name.startsWith(claimPrefix(fileName)))
    // With no claim, or with two, nothing tells which bytes belong to the canvas, so the original
    // error stands.
    if (!claim || another) throw error
    const claimed = inspectBytes(join(folder, claim.name))
    if (expectedDigest && claimed.digest !== expectedDigest) throw new Error('恢复提交证据摘要不匹配。')
    return { ...claimed, claimed: true }
  }
}

/**
 * Renames the damaged file into the transaction's folder, which frees its name without deleting
 * anything. The answered identity is the one found at the new path, and the later checks compare
 * with it.
 */
function moveAside({ evidence, filePath }: RecoveryStage): Claim {
  assertBytesAt(filePath, evidence.digest, evidence.identity, '损坏主文件在恢复提交前发生变化，已保留后到字节。')
  const claimPath = join(dirname(evidence.evidencePath), claimPrefix(basename(filePath)) + randomUUID())
  // Opened before the rename, so that the file arriving at the claim path can be matched with the
  // one that was checked here.
  const witness = openOrdinaryRenameWitness(filePath)
  try {
    if (!sameIdentity(witness.identity, evidence.identity)) throw new Error('恢复提交前主文件身份发生变化。')
    renameSync(filePath, claimPath)
    // The new name first: a loss of power must leave the file in one of the two folders.
    fsyncDirectory(dirname(claimPath))
    fsyncDirectory(dirname(filePath))
    return { claimPath, identity: witness.verifyAt(claimPath) }
  } finally {
    witness.close()
  }
}

function putBack(claimPath: string, filePath: string): void {
  // A rename would replace whatever has taken the canvas's name by now, so in that case the claim
  // stays where it is.
  if (pathEntryExists(filePath)) return
  renameSync(claimPath, filePath)
  fsyncDirectory(dirname(filePath))
}

export function restoreWorkflowFromVerifiedBackup(
  root: string,
  fileName: string,
  transactionId: string,
  damagedDigest = '',
  hooks: RecoveryHooks = {},
): RestoredCanvas {
  const found = inspectWorkflowPrimaryRecoveryBytes(root, fileName, transactionId, damagedDigest)
  // A claimed file has already left its place, so there is nothing to copy and only the evidence
  // path is worked out again.
  const evidence = found.claimed
    ? { ...found, evidencePath: evidencePathOf(root, fileName, transactionId) }
    : preserveDamagedWorkflowPrimary(root, fileName, transactionId, damagedDigest)
  // Read before the damaged file is moved: without a valid backup the canvas file stays where it
  // is.
  const backup = readVerifiedWorkflowBackup(root, fileName)
  const filePath = getWorkflowFilePath(root, fileName)
  hooks.beforeCommit?.({ evidence, filePath })
  const { claimPath, identity } = found.claimed
    ? { claimPath: found.filePath, identity: found.identity }
    : moveAside({ evidence, filePath })
  try {
    assertBytesAt(claimPath, evidence.digest, identity, '恢复提交认领的主文件身份不匹配。')
    hooks.afterClaim?.({ claimPath, evidence, filePath })
    // A program that still has the damaged file open can write to it after the rename. This second
    // look catches such bytes before the backup takes the name.
    assertBytesAt(claimPath, evidence.digest, identity, '损坏主文件在恢复提交期间仍被写入，后到字节已保留。')
    // A file that has appeared under the name is left alone. The strict read below then asks for
    // the backup's digest, so different content ends the restore instead of being overwritten.
    if (!pathEntryExists(filePath)) createTextDurable(filePath, backup.raw)
    const primary = strictReadWorkflowFile(filePath, backup.digest)
    hooks.afterPrimaryCreate?.({ claimPath, evidence, filePath })
    return { backup, claimPath, evidence, primary }
  } catch (error) {
    // A failure to put the file back is swallowed, so that the caller sees the error that stopped
    // the restore.
    ignoringFailure(() => putBack(claimPath, filePath))
    throw error
  }
}

/*
 * Plans a copy from the recovery's backup, then either creates it or finds the one made before.
 * createRecoveryCopy derives the ids and the folder from the recovery, so each call arrives at the
 * same plan, and the presence of that folder decides between createCopy and resumeCreatedCanvas. A
 * new copy is built in a staging folder, checked, moved into place and checked again. A found copy
 * must fit its create ledger or, once that is gone, equal the backup. Whatever does not fit
 * throws, so no second copy appears under the same recovery.
 */
import { join } from 'node:path'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { asText, isOneOf } from '#shared/kit/values.ts'
import { WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import { openOrdinaryRenameWitness } from '#main/platform/files/owned-files.ts'
import { assertOrdinaryAbsolutePath, sameIdentity, WITHOUT_CONTENT_SHAPE } from '#main/platform/files/owned-paths.ts'
import {
  assertFreeSpace,
  type CopiedClosureFile,
  copyClosureFiles,
  verifyClosureFiles,
} from '../../references/closure-files.ts'
import { type CarriedCanvas, collectCarriedFiles } from '../../references/carried-files.ts'
import { strictReadWorkflowFile } from '../../projects/canvases/canvas-file.ts'
import { canonicalObjectIdentity } from '#main/platform/files/file-gate.ts'
import { demand } from '../answers.ts'
import { isPresent } from '../journal/durable-json.ts'
import { readUniqueCanonicalLedger, rootPathHash } from '../journal/ledger.ts'
import {
  CREATE_KIND,
  type ManagedCanvasLedgerRecord,
  type RecoveryCopyRecord,
  targetCanvasId,
} from '../journal/record-shapes.ts'
import { UNCOMMITTED_PHASES } from '../journal/staging-recovery.ts'
import type { CommitEvidence } from '../journal/staging.ts'
import { awaitsPage } from '../lifecycle/acknowledgement.ts'
import { cutTitle, located, type LocatedCanvas } from '../lifecycle/canvas-record.ts'
import { recordFromRoot } from '../lifecycle/canvas-roots.ts'
import { createCanvas, type StagedCanvas } from '../lifecycle/create.ts'
import { registerTransaction, repairCreateLedger } from '../lifecycle/registration.ts'
import type { PersonalStore } from '../store.ts'
import { type CreateIdentity, recoveryCopyIdentity } from './copy-identity.ts'
import type { VerifiedRecovery } from './primary-record.ts'

// Turns the verified backup of a damaged canvas into a new canvas, with every file that it shows. The damaged one is
// only read.

const SPARE_BYTES = 16_777_216
/**
 * Only the original title is cut. The suffix that marks a recovery copy is added afterwards, so a
 * long title cannot push it out.
 */
const MAX_TITLE_STEM = 148

export interface RecoveryCopy extends LocatedCanvas {
  /** The copy's create transaction, while it is open. */
  readonly recoveryId?: string
  /**
   * The damaged canvas, which keeps its own id and folder.
   */
  readonly sourceCanvasId: string
  /**
   * The recovery that the copy was made from, not to be confused with recoveryId, which belongs to
   * the copy's own create.
   */
  readonly sourceRecoveryId: string
}

/**
 * Worked out afresh on each call, so it also serves as the measure for a copy that was made
 * earlier.
 */
interface CopyPlan {
  readonly identity: CreateIdentity
  readonly sourceRoot: string
  readonly copyRoot: string
  readonly title: string
  /**
   * Holds the draft with its paths set for the copy, and the files to bring along with their
   * hashes and sizes.
   */
  readonly closure: CarriedCanvas
}

const filesOf = ({ items }: CarriedCanvas): readonly CopiedClosureFile[] =>
  items.map(({ packagePath, sha256, byteLength }) => ({ relativePath: packagePath, sha256, byteLength }))

/**
 * Without a recoveryId, the copy's create has been finished and no ledger is left.
 */
type CopiedCanvas = { readonly canvas: ManagedCanvasRecord; readonly recoveryId?: string }

/**
 * For a copy without a ledger only its content can show what it is, so it must still equal what
 * the plan would create. Once somebody has edited it, it is refused.
 */
function assertIsBackup({ identity, copyRoot, title, closure }: CopyPlan): void {
  const fileName = identity.workflowId + WORKFLOW_FILE_SUFFIX
  // The file name is derived from the workflow id, so a different workflow file in the folder is
  // not even opened.
  const { workflow, draft } = strictReadWorkflowFile(join(copyRoot, fileName)).payload
  demand(
    workflow.id === identity.workflowId &&
      workflow.fileName === fileName &&
      workflow.title === title &&
      JSON.stringify(draft) === JSON.stringify({ ...closure.clone.draft, projectRoot: copyRoot }),
    '恢复副本无账本内容与原已验证备份不匹配。',
  )
  // The draft only names the files. This compares the files themselves, so a picture that was
  // exchanged is noticed although its path is the same.
  verifyClosureFiles(copyRoot, filesOf(closure))
}

/**
 * Brings a create that was cut short to the point where the page can take over. Ownership and a
 * failed validation are checked before the repair, which must not work on a foreign or rejected
 * record.
 */
function resumeCreate(store: PersonalStore, found: ManagedCanvasLedgerRecord, canvas: ManagedCanvasRecord): void {
  const isOwn = targetCanvasId(found) === canvas.canvasId && found.targetPathHash === rootPathHash(canvas.rootPath)
  demand(found.kind === CREATE_KIND && isOwn, '恢复副本事务身份与已提交画布不匹配。')
  demand(found.phase !== 'commit-validation-failed', '恢复副本提交校验失败，拒绝自动采纳。')
  // This create is already waiting for the page, so there is nothing to repair or register.
  if (awaitsPage(found)) return
  const { phase } = repairCreateLedger(store, found)
  // Registration needs a committed create. A repair that ends in any other phase stops here.
  demand(phase === 'committed-awaiting-main-registration', '恢复副本事务尚未形成可续接的已提交状态。')
  const registered = registerTransaction(store, found.transactionId, canvas.canvasId, canvas.primaryDigest)
  if (!registered.ok) throw new Error(registered.error || '恢复副本主进程登记失败。')
}

function resumeCreatedCanvas(store: PersonalStore, plan: CopyPlan, linked?: RecoveryCopyRecord): CopiedCanvas {
  const { transactionId, canvasId, workflowId } = plan.identity
  const canvas = recordFromRoot(store, plan.copyRoot)
  // With a link the very same folder is demanded, not just the same content: one that was copied
  // and renamed into its place fails. Without a link the ids below have to do.
  const isLinkedRoot = linked?.rootIdentityKey === canonicalObjectIdentity(plan.copyRoot).identityKey
  demand(!linked || isLinkedRoot, '恢复副本根身份与原建立事务不匹配。')
  demand(
    canvas.canvasId === canvasId && canvas.workflowFileName === workflowId + WORKFLOW_FILE_SUFFIX,
    '恢复副本已提交根与预分配身份不匹配。',
  )
  // As long as the ledger exists it decides, and its id is passed on so that the create can still
  // be acknowledged.
  const record = readUniqueCanonicalLedger(store.userDataPath, transactionId)
  if (record) resumeCreate(store, record, canvas)
  else assertIsBackup(plan)
  return record ? { canvas, recoveryId: transactionId } : { canvas }
}

/**
 * The files are checked twice, before and after the move, because they can change in between.
 */
function proveStaging({ closure }: CopyPlan, { stagingRoot, workflowFileName }: StagedCanvas): CommitEvidence {
  function verifyTree(root: string): void {
    verifyClosureFiles(root, filesOf(closure))
    strictReadWorkflowFile(join(root, workflowFileName))
  }
  verifyTree(stagingRoot)
  // Opened before the rename, so that verifyAt can tell whether the folder at the final place is
  // the one that was checked here.
  const witness = openOrdinaryRenameWitness(stagingRoot, { expectDirectory: true })
  return {
    verifyCommitted(finalRoot) {
      witness.verifyAt(finalRoot)
      verifyTree(finalRoot)
    },
    close: witness.close,
  }
}

/**
 * Runs only when the copy's folder is absent. The free space needed is the sum of all carried
 * files plus SPARE_BYTES, so even a copy without pictures asks for 16,777,216 bytes.
 */
function createCopy(store: PersonalStore, plan: CopyPlan): CopiedCanvas {
  const { identity, sourceRoot, title, closure } = plan
  const earlier = readUniqueCanonicalLedger(store.userDataPath, identity.transactionId)
  // A ledger past the uncommitted phases means that the copy was already in place, although its
  // folder is now missing. Creating it again would make a second canvas from one recovery.
  demand(!earlier || isOneOf(earlier.phase, UNCOMMITTED_PHASES), '恢复副本事务仍需完成启动修复，未重复建立第二份画布。')
  assertFreeSpace(
    sourceRoot,
    closure.items.reduce((sum, { byteLength }) => sum + byteLength, SPARE_BYTES),
  )
  // The identity is handed in, not drawn at random, so the new canvas lands in the folder where a
  // later call will look for it.
  const created = createCanvas(store, {
    title,
    draft: closure.clone.draft,
    managedIdentity: identity,
    prepareStaging: ({ stagingRoot }) =>
      void copyClosureFiles({ destinationRoot: stagingRoot, sourceRoot, items: closure.items }),
    validateStaging: (staged) => proveStaging(plan, staged),
  })
  if (!created.ok) throw new Error(created.error || '恢复副本未能建立为可打开的个人画布。')
  return created
}

/** With `linked`, the recovery has made its copy before: it is found again, never made twice. */
export function createRecoveryCopy(
  store: PersonalStore,
  { record, rootPath, marker, backup }: VerifiedRecovery,
  linked?: RecoveryCopyRecord,
): RecoveryCopy & { readonly transactionId: string } {
  // Called before and after the work, so that the two identities can be compared at the end.
  const proveSource = () => assertOrdinaryAbsolutePath(rootPath, { expectDirectory: true })
  const source = proveSource()
  // The recovery's id goes along with the derived ones, so the create knows where it came from.
  const identity = { ...recoveryCopyIdentity(record.transactionId), originRecoveryId: record.transactionId }
  const copyRoot = join(store.personalParentPath, identity.canvasId)
  const plan: CopyPlan = {
    identity,
    sourceRoot: source.canonicalPath,
    copyRoot,
    title: `${cutTitle(asText(backup.payload.workflow.title) || '画布', MAX_TITLE_STEM)}（恢复副本）`,
    closure: collectCarriedFiles({
      rawPayload: backup.payload,
      ownerRoot: source.canonicalPath,
      destinationRoot: copyRoot,
    }),
  }
  const exists = isPresent(plan.copyRoot)
  // A link without a folder means that the copy was made and then lost, which is refused. Without
  // either, nothing was linked yet and createCopy may go on.
  demand(exists || !linked, '已建立的恢复副本不再存在，拒绝从同一恢复事务重新创建。')
  const { canvas, recoveryId } = exists ? resumeCreatedCanvas(store, plan, linked) : createCopy(store, plan)
  // Comes after the copy is in place. If the original was replaced meanwhile the call fails, but
  // the copy's folder stays and a later call finds it.
  const isSourceUnchanged = sameIdentity(proveSource().identity, source.identity, WITHOUT_CONTENT_SHAPE)
  demand(isSourceUnchanged, '原画布根在建立恢复副本期间发生变化。')
  return {
    ...located(canvas),
    recoveryId,
    transactionId: identity.transactionId,
    sourceCanvasId: marker.canvasId,
    sourceRecoveryId: record.transactionId,
  }
}

/*
 * Builds a canvas completely in a staging folder beside its final place and then commits that
 * folder as the final root. The steps are generators, so that one sequence serves callers that
 * must finish at once and callers that can wait. A `Creation` passes through them and collects the
 * target identity and the ledger receipt, from which a failure works out what to remove. Ledger
 * and anchor record the progress. A successful create leaves its transaction open for registration
 * and acknowledgement.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { WORKFLOW_FILE_SUFFIX, type WorkflowDraft } from '#shared/bridge/workflow-payload.ts'
import { type ManagedCanvasMarker, managedMarkerPath } from '../../grants/identity/personal-marker.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import {
  ensureOrdinaryScopeRoot,
  ensureScopedDirectory,
  fsyncDirectory,
} from '#main/platform/files/scoped-directories.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { type Later, outcomeOf, runAtOnce, runWaiting, type Steps } from '../../projects/canvases/steps.ts'
import { strictReadWorkflowFile } from '../../projects/canvases/canvas-file.ts'
import { writeWorkflowPayloadDurable } from '../../projects/canvases/verified-write.ts'
import { getProjectMemoryLayout } from '../../projects/layout.ts'
import { type Answer, busy, demand, refusal } from '../answers.ts'
import { isPresent, writeJsonDurable } from '../journal/durable-json.ts'
import {
  captureOwnedCanonicalLedger,
  getRootAnchorDirectory,
  getRootAnchorPath,
  type LedgerReceipt,
  removeOwnedCanonicalLedger,
  rootPathHash,
  writeCentralLedger,
  writeRootAnchor,
} from '../journal/ledger.ts'
import { CREATE_KIND, type StagingIdentity, type TargetIdentity } from '../journal/record-shapes.ts'
import { persistCreateValidationFailure, recoverOwnedManagedStaging } from '../journal/staging-recovery.ts'
import {
  captureOwnedStagingDirectory,
  cleanupOwnedStagingDirectory,
  type CommitEvidence,
  type CommitFailure,
  commitOwnedStagingDirectory,
  newStagingName,
} from '../journal/staging.ts'
import { assertManagedCanvasCreateIdentity, type CreateIdentity } from '../recovery/copy-identity.ts'
import { type PersonalStore, withRootLease } from '../store.ts'
import {
  allocateCanvasTitle,
  defaultManagedCanvasDraft,
  located,
  type LocatedCanvas,
  managedCanvasTitle,
} from './canvas-record.ts'
import { compactManagedIndexFromMarkers, recordFromRoot, scanVisibleManagedCanvasRoots } from './canvas-roots.ts'

export interface StagedCanvas {
  readonly stagingRoot: string
  readonly finalRoot: string
  readonly workflowFileName: string
  readonly workflowId: string
}

export interface CreateRequest {
  readonly title?: string
  readonly draft?: WorkflowDraft
  readonly managedIdentity?: CreateIdentity
  /** May add files below the staging root and rewrite the canvas file. */
  readonly prepareStaging?: (staged: StagedCanvas) => Later<void>
  /** With it, a commit that was not proven is never promoted. */
  readonly validateStaging?: (
    staged: StagedCanvas & { readonly transactionId: string },
  ) => Later<CommitEvidence | undefined>
}

/** `recoveryId` is the transaction, which stays open until it is registered and a page has acknowledged it. */
export type CreateAnswer = Answer<'opened', LocatedCanvas & { readonly recoveryId: string }>

/**
 * Mutable on purpose: the `catch` in `createUnderLease` sees the state that the last finished step
 * left here.
 */
interface Creation extends StagedCanvas {
  readonly transactionId: string
  readonly canvasId: string
  readonly createdAt: number
  /** Grows with every step; a failure cleans up by what it holds. */
  target: TargetIdentity & { readonly stagingIdentity?: StagingIdentity }
  /**
   * Unset until the first ledger is written. This tells a failure that left no central record from
   * one that did.
   */
  receipt?: LedgerReceipt
}

const CREATE_FAILED = '画布没有建立，请检查“我的画布”保存位置后重试。'

function planCreation(store: PersonalStore, identity: CreateIdentity, needsValidation: boolean): Creation {
  const { transactionId, canvasId, workflowId, originRecoveryId } = identity
  const stagingName = newStagingName(canvasId, transactionId)
  // An origin recovery id demands validation even if the caller brought no validator. The other
  // case is `undefined` and not false, a value that JSON serialization leaves out.
  const commitValidationRequired = needsValidation || originRecoveryId ? true : undefined
  return {
    transactionId,
    canvasId,
    workflowId,
    workflowFileName: workflowId + WORKFLOW_FILE_SUFFIX,
    finalRoot: join(store.personalParentPath, canvasId),
    stagingRoot: join(store.personalParentPath, stagingName),
    createdAt: store.now(),
    target: { canvasId, stagingName, commitValidationRequired, originRecoveryId },
  }
}

/**
 * The caller passes the root that holds the anchor at that moment: the staging root before the
 * commit, the final root after it.
 */
function recordPhase(store: PersonalStore, creation: Creation, phase: string, anchorRoot: string): void {
  const { transactionId, createdAt, finalRoot, target } = creation
  writeCentralLedger(store.userDataPath, {
    transactionId,
    kind: CREATE_KIND,
    phase,
    targetIdentity: target,
    targetPathHash: rootPathHash(finalRoot),
    anchorPath: getRootAnchorPath(anchorRoot, transactionId),
    createdAt,
    updatedAt: store.now(),
  })
  // Captured again after each write, so that `giveUp` removes the ledger by a receipt of its
  // latest state.
  creation.receipt = captureOwnedCanonicalLedger(store.userDataPath, transactionId)
}

function anchorPhase(store: PersonalStore, { transactionId, target }: Creation, phase: string, root: string): void {
  writeRootAnchor(root, { ...target, transactionId, kind: CREATE_KIND, phase, updatedAt: store.now() })
}

/** Answers the digest of the canvas file as it finally stands. */
function* buildInStaging(store: PersonalStore, creation: Creation, request: CreateRequest): Steps<string> {
  const { stagingRoot, finalRoot, workflowFileName, workflowId, canvasId, createdAt } = creation
  // The empty fallback makes a missing or blank title come out empty, and only then is the list
  // scanned for a free number.
  const title = managedCanvasTitle(request.title, '') || allocateCanvasTitle(scanVisibleManagedCanvasRoots(store))
  const layout = getProjectMemoryLayout(stagingRoot)
  for (const folder of [layout.workflowBackupsPath, layout.artifactsPath, getRootAnchorDirectory(stagingRoot)]) {
    ensureScopedDirectory(stagingRoot, folder)
  }
  // The files name the final root although they still lie in staging, so they need no rewriting
  // after the move. `projectRoot` follows the spread to replace the one in a draft that was handed
  // in.
  writeWorkflowPayloadDurable(stagingRoot, workflowFileName, {
    version: 1,
    workflow: { id: workflowId, title, fileName: workflowFileName, updatedAt: createdAt },
    draft: { ...(request.draft ?? defaultManagedCanvasDraft(finalRoot)), projectRoot: finalRoot },
  })
  yield* outcomeOf(request.prepareStaging?.({ stagingRoot, finalRoot, workflowFileName, workflowId }))

  // Read back only after `prepareStaging`, which may have rewritten the file. The marker must hold
  // the digest of the final content, or later reads would find marker and canvas file in
  // disagreement.
  const { digest } = strictReadWorkflowFile(join(stagingRoot, workflowFileName))
  const identity = { version: 1, storageKind: 'personal', canvasId, workflowFileName, primaryDigest: digest } as const
  const marker: ManagedCanvasMarker = { ...identity, title, createdAt, updatedAt: createdAt }
  writeJsonDurable(managedMarkerPath(stagingRoot), marker)
  writeJsonDurable(layout.projectFilePath, { version: 1, projectPath: finalRoot, workflowFiles: [workflowFileName] })
  return digest
}

function* runCreation(store: PersonalStore, creation: Creation, request: CreateRequest): Steps<void> {
  const { stagingRoot, finalRoot } = creation
  // Without the `recursive` option an existing folder makes this throw, so a folder left by
  // something else is not taken over.
  mkdirSync(stagingRoot)
  // Captured before anything else can fail, because cleanup and commit identify the folder by it.
  const stagingIdentity = captureOwnedStagingDirectory(stagingRoot)
  creation.target = { ...creation.target, stagingIdentity }
  // Flushes the parent's directory entry before a ledger refers to the new folder.
  fsyncDirectory(store.personalParentPath)
  recordPhase(store, creation, 'staging-created', stagingRoot)

  // The spread is evaluated before the build runs, so a change that the build made to
  // `creation.target` would be lost. The digest is in place before "prepared" is recorded in
  // anchor and ledger.
  creation.target = { ...creation.target, primaryDigest: yield* buildInStaging(store, creation, request) }
  anchorPhase(store, creation, 'prepared', stagingRoot)
  recordPhase(store, creation, 'prepared', stagingRoot)

  // Validation looks at the staged files, before the move, and its evidence goes into the commit.
  const commitEvidence = yield* outcomeOf(request.validateStaging?.(creation))
  const commit = { stagingRoot, finalRoot, expectedIdentity: stagingIdentity, commitEvidence }
  // The identity that the commit returns replaces the one captured in staging. From here on the
  // records refer to the final root.
  creation.target = { ...creation.target, stagingIdentity: yield* commitOwnedStagingDirectory(commit) }
  const isProven = creation.target.commitValidationRequired
  if (isProven) anchorPhase(store, creation, 'commit-validated', finalRoot)
  recordPhase(store, creation, 'committed-awaiting-main-registration', finalRoot)
  // Sets the anchor back once the ledger records the commit. Acknowledgement accepts "prepared"
  // beside a registered ledger, but not "commit-validated".
  if (isProven) anchorPhase(store, creation, 'prepared', finalRoot)
}

/** True when nothing of the create is left. Whatever stays has a record, and recovery decides about it. */
function giveUp(store: PersonalStore, creation: Creation, failure: CommitFailure): boolean {
  const { canvasId, transactionId, stagingRoot, receipt } = creation
  const { primaryDigest = '' } = creation.target
  // An identity reported by the failed commit takes precedence over the recorded one, both for the
  // validation record and for the cleanup.
  const stagingIdentity = failure.rollbackIdentity ?? creation.target.stagingIdentity
  if (failure.commitValidationFailed && stagingIdentity) {
    persistCreateValidationFailure(store, { canvasId, transactionId, primaryDigest, stagingIdentity })
  }
  // With a receipt, a present final root may be the committed canvas, so nothing is deleted.
  // Without one, this create had not reached its commit, and the final root is no reason to stop
  // the cleanup.
  if (failure.stagingRecoveryUnverified || (receipt && isPresent(creation.finalRoot))) return false
  if (!cleanupOwnedStagingDirectory(stagingRoot, stagingIdentity, store.personalParentPath).cleaned) return false
  // The ledger goes last. If the folder cannot be cleaned up, the ledger must remain so that
  // recovery can find it.
  return !receipt || removeOwnedCanonicalLedger(store.userDataPath, receipt)
}

function* createUnderLease(store: PersonalStore, creation: Creation, request: CreateRequest): Steps<CreateAnswer> {
  const { canvasId, transactionId, finalRoot } = creation
  try {
    ensureOrdinaryScopeRoot(store.personalParentPath)
    demand(!isPresent(finalRoot), '画布身份已存在，拒绝覆盖。')
    // Ids that were handed in may have been tried before.
    if (request.managedIdentity) recoverOwnedManagedStaging(store, canvasId, transactionId)
    yield* runCreation(store, creation, request)
    // The canvas is already committed here. A failed index write must not turn the create into a
    // refusal.
    ignoringFailure(() => compactManagedIndexFromMarkers(store))
    // If this strict read fails, `giveUp` finds both receipt and final root, keeps them, and the
    // answer is "recovery-required" with the transaction id.
    return { ok: true, status: 'opened', ...located(recordFromRoot(store, finalRoot)), recoveryId: transactionId }
  } catch (error) {
    // Codes that begin with E, such as ENOSPC, come from the system and are replaced by the
    // general sentence. Other errors keep their own message.
    const sentence = errorCode(error)?.startsWith('E') ? CREATE_FAILED : errorMessage(error, CREATE_FAILED)
    return giveUp(store, creation, error as CommitFailure)
      ? refusal('blocked', sentence)
      : refusal('recovery-required', sentence, transactionId)
  }
}

function planFor(store: PersonalStore, request: CreateRequest): Creation {
  // Without ids from the caller, each one is drawn at random.
  const identity = assertManagedCanvasCreateIdentity(request.managedIdentity) ?? {
    transactionId: randomUUID(),
    canvasId: randomUUID(),
    workflowId: randomUUID(),
  }
  return planCreation(store, identity, request.validateStaging !== undefined)
}

const LEASE_LABEL = 'managed-canvas-transaction'

/** For requests whose steps all block. */
export function createCanvas(store: PersonalStore, request: CreateRequest = {}): CreateAnswer {
  // Planned before the lease, because the path to lease depends on the canvas id.
  const creation = planFor(store, request)
  return withRootLease(creation.finalRoot, LEASE_LABEL, busy(), () =>
    runAtOnce(createUnderLease(store, creation, request)),
  )
}

/** For a canvas whose files take their time. Recovery leaves it alone until it has ended. */
export async function createCanvasWaiting(store: PersonalStore, request: CreateRequest): Promise<CreateAnswer> {
  const creation = planFor(store, request)
  const lease = tryAcquireCanonicalObjects([creation.finalRoot], LEASE_LABEL)
  if (!lease) return busy()
  // Entered before the first step and removed in the `finally`, so the mark does not outlast a
  // failed create.
  store.running.add(creation.transactionId)
  try {
    // The `await` is needed: without it the `finally` would release the lease while the steps are
    // still running.
    return await runWaiting(createUnderLease(store, creation, request))
  } finally {
    store.running.delete(creation.transactionId)
    lease.release()
  }
}

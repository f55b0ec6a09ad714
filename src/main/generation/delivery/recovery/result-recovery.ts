/*
 * Takes the sealed entries of a root one after another, makes sure that each outcome is in the
 * canvas file, and only then finalizes its journal entry. What cannot be settled stays in the
 * journal and is counted as retained. Unsealed work is reconciled after the sealed entries. A
 * project root is handled under one hold of the gate, while a personal root takes it step by step,
 * because its save takes the gate itself.
 */
import { orNull } from '#shared/kit/records.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { getWorkflowFilePath, strictReadWorkflowFile } from '#main/storage/projects/canvases/canvas-file.ts'
import { runLockedProjectFileOperation } from '#main/platform/files/file-gate.ts'
import type { Later, SaveAnswer } from '../broker/types.ts'
import { type DeliveryDiagnostics, digestPrefixOf, recordGenerationEvents } from '../diagnostics.ts'
import type { PaidEntry } from '../../records/results/journal-types.ts'
import { createPatch } from '../results/commit-patch.ts'
import { requiresCanvasResultOwner } from '../../records/results/result-policy.ts'
import { outcomeApplied, validateLatest } from '../results/saved-canvas.ts'
import { finalizePendingJournalEntry, listSealedRecoveryEntries } from '../staging/pending-entries.ts'
import { removeLeftoverFiles } from './leftover-files.ts'
import { reconcileApprovedRoots } from './pending-reconciliation.ts'
import { normalizeSealedEntry, type RecoveryRoot } from './sealed-entry.ts'
import { addSummaries, type GenerationReconcileSummary, ONE_RETAINED, summaryOf } from './summary.ts'

// Settles what an earlier process left in a root's journal. It never deletes a sealed result's files, and never
// installs a result that only the canvas's own page may install.

export interface RecoveryNeeds {
  readonly assertVerifiedProjectRoot: (folderPath: unknown) => string
  /** The caller holds the gate. Anything but true is a failure. */
  readonly saveProjectCanvas: (rootPath: string, fileName: string, payload: WorkflowPayload) => Later<unknown>
  /** Takes the gate itself, without waiting. */
  readonly saveCanvasIfDigest: (canvasId: string, expectedDigest: string, payload: WorkflowPayload) => Later<SaveAnswer>
  /**
   * A true answer makes recovery leave a sealed entry alone and count it as retained.
   */
  readonly ownsEntriesOf: (commitLeaseId: string) => boolean
  readonly diagnostics: DeliveryDiagnostics
}

/**
 * 'FINALIZED' means that the outcome was already in the canvas file, 'RECOVERED' that this pass
 * saved it there, and 'RECOVERY_REQUIRED' that the entry stays.
 */
type RecoveryCode = 'FINALIZED' | 'RECOVERED' | 'RECOVERY_REQUIRED'

const RECOVERED_EVENT = {
  stage: 'recovered',
  status: 'succeeded',
  reasonCode: 'RECOVERY_COMPLETED',
  journalState: 'finalized',
} as const

export const readCanvasFile = (rootPath: string, fileName: string) =>
  strictReadWorkflowFile(getWorkflowFilePath(rootPath, fileName))

function recordCode({ diagnostics }: RecoveryNeeds, entry: PaidEntry, code: RecoveryCode): void {
  const digestPrefix = digestPrefixOf(entry.recoveryEnvelope.outcomeDigest)
  diagnostics.recordDiagnostic?.({ code, digestPrefix, stage: 'fresh-recovery' })
}

/** The caller holds the gate. */
export function finalizeRecovered(needs: RecoveryNeeds, rootPath: string, entry: PaidEntry, code: RecoveryCode): void {
  const { lease, outcomeDigest } = entry.recoveryEnvelope
  // The journal goes first: if this throws, neither the event nor the code is recorded. The event
  // is not awaited, so it cannot hold up the caller.
  finalizePendingJournalEntry({ projectFolderPath: rootPath }, entry.journalId)
  void recordGenerationEvents(needs.diagnostics, { ...lease, outcomeDigest }, [RECOVERED_EVENT])
  recordCode(needs, entry, code)
}

async function savePatched(
  needs: RecoveryNeeds,
  root: RecoveryRoot,
  fileName: string,
  digest: string,
  payload: WorkflowPayload,
) {
  // A personal save gets the expected digest along, since the gate is not held here. For a project
  // the caller's hold on the gate covers the fresh read, the comparison and the save together.
  if (root.personalRecord) {
    const { status, ok } = await needs.saveCanvasIfDigest(root.personalRecord.canvasId, digest, payload)
    return status === 'saved' && ok !== false
  }
  const isUnchanged = readCanvasFile(root.rootPath, fileName).digest === digest
  return isUnchanged && (await needs.saveProjectCanvas(root.rootPath, fileName, payload)) === true
}

/** Gets the outcome into the canvas file where that is safe, and says how it came to be there. */
async function bringHome(needs: RecoveryNeeds, root: RecoveryRoot, entry: PaidEntry): Promise<RecoveryCode> {
  // A seal that does not fit the root throws here, before the canvas is read.
  // `recoverSealedEntries` turns that into a retained entry.
  const { lease, normalizedOutcome: outcome, outcomeDigest } = normalizeSealedEntry(entry, root)
  const read = () => readCanvasFile(root.rootPath, entry.workflowFileName)
  const latest = read()
  // This must come before the digest check. If an earlier process saved the outcome but stopped
  // before finalizing, the file no longer has the lease's base digest, and the entry would
  // otherwise stay retained.
  if (outcomeApplied(latest, lease, outcome)) return 'FINALIZED'
  const target = validateLatest(latest, lease)
  // The patch is made only on the very file content that the lease was based on. With base digest
  // A and a file now at B, the entry stays for a later decision.
  if (requiresCanvasResultOwner(lease) || latest.digest !== lease.basePrimaryDigest || target.status) {
    return 'RECOVERY_REQUIRED'
  }
  const { nextPayload } = createPatch(target, lease, outcome, outcomeDigest)
  const isSaved = await savePatched(needs, root, entry.workflowFileName, latest.digest, nextPayload)
  // A reported save is not enough: the file is read again and must really hold the outcome before
  // the entry may be finalized.
  return isSaved && outcomeApplied(read(), lease, outcome) ? 'RECOVERED' : 'RECOVERY_REQUIRED'
}

async function recoverEntry(needs: RecoveryNeeds, root: RecoveryRoot, entry: PaidEntry): Promise<boolean> {
  if (needs.ownsEntriesOf(entry.commitLeaseId)) return false
  const code = await bringHome(needs, root, entry)
  if (code === 'RECOVERY_REQUIRED') return false
  const finalize = () => (finalizeRecovered(needs, root.rootPath, entry, code), true)
  // A project's gate is already held by `reconcileRoot`. For a personal root it is taken only now,
  // after the save has released it. If it is busy, the entry stays although the canvas has the
  // outcome, and a later pass can find it applied.
  return root.kind === 'project' ? finalize() : runLockedProjectFileOperation(root.rootPath, finalize, () => false)
}

async function recoverSealedEntries(needs: RecoveryNeeds, root: RecoveryRoot): Promise<GenerationReconcileSummary> {
  const entries = orNull(() => listSealedRecoveryEntries({ projectFolderPath: root.rootPath }))
  // A journal that cannot be listed counts as one retained result, so that the summary does not
  // look as if nothing were pending.
  if (!entries) return ONE_RETAINED
  const fates: ('finalized' | 'retained')[] = []
  // One at a time, since each save changes the file the next entry is held against. Of two
  // unapplied entries based on digest A, the first save moves the file to B and the second is
  // retained.
  for (const entry of entries) {
    // A failure costs only its own entry; the rest are still tried.
    const isFinalized = await recoverEntry(needs, root, entry).catch(() => false)
    if (!isFinalized) recordCode(needs, entry, 'RECOVERY_REQUIRED')
    fates.push(isFinalized ? 'finalized' : 'retained')
  }
  return summaryOf(fates)
}

function reconcileUnsealed({ ownsEntriesOf, diagnostics }: RecoveryNeeds, { rootPath, personalRecord }: RecoveryRoot) {
  function readCanvas(root: string, fileName: string) {
    // A personal root stands for one canvas, so a journal entry that names another file must not
    // lead to reading it.
    if (personalRecord && fileName !== personalRecord.workflowFileName)
      throw new Error('个人画布生成恢复文件身份已经变化。')
    return readCanvasFile(root, fileName)
  }
  // Clearing leftovers is optional work: its failure must not stop the reconciliation below.
  ignoringFailure(() => removeLeftoverFiles(rootPath))
  return reconcileApprovedRoots({ readCanvas, ownsEntriesOf, recordDiagnostic: diagnostics.recordDiagnostic }, [
    rootPath,
  ])
}

async function reconcileRoot(needs: RecoveryNeeds, { kind, rootPath, personalRecord }: RecoveryRoot) {
  const unlessBusy = (path: string, work: () => Later<GenerationReconcileSummary>) =>
    runLockedProjectFileOperation(path, work, () => ONE_RETAINED)
  if (kind === 'project') {
    // Work goes on with the path that the check returned. No personal record is carried over,
    // which sends `savePatched` down the project way.
    const root = { kind, rootPath: needs.assertVerifiedProjectRoot(rootPath) }
    return unlessBusy(root.rootPath, async () =>
      addSummaries(await recoverSealedEntries(needs, root), reconcileUnsealed(needs, root)),
    )
  }
  if (kind !== 'personal' || !personalRecord || !samePath(personalRecord.rootPath, rootPath)) return ONE_RETAINED
  const root = { kind, rootPath: personalRecord.rootPath, personalRecord }
  // The gate must not be held here, because `saveCanvasIfDigest` takes it without waiting and
  // would find it busy.
  const sealed = await recoverSealedEntries(needs, root)
  return addSummaries(sealed, await unlessBusy(root.rootPath, () => reconcileUnsealed(needs, root)))
}

/** Never fails and never waits for the gate, which the caller must not hold. */
export function reconcileGenerationRoot(needs: RecoveryNeeds, root: RecoveryRoot): Promise<GenerationReconcileSummary> {
  return reconcileRoot(needs, root).catch(() => ONE_RETAINED)
}

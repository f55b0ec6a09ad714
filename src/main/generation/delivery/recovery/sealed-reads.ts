/*
 * Gives access to the sealed result of a single generation attempt, either for a recover-only run
 * or for a harness request. Both ways settle the root first, pick the attempt's journal entries
 * and have the seal checked against that root. The run gets the envelope itself and must already
 * hold the gate. The harness functions wait for the gate themselves, and one of them finalizes the
 * entry once the canvas file holds the outcome.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { NodeExecutionSuccess } from '#shared/generation/requests/answers.ts'
import { matches } from '#shared/kit/records.ts'
import { asRecord, isOneOf, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import type { CanvasStorageContext, StorageKind } from '#main/storage/grants/types.ts'
import { assertOrdinaryAbsolutePath } from '#main/platform/files/owned-paths.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { runLockedProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { type GenerationPendingEntry, isPaidEntry, type PaidEntry } from '../../records/results/journal-types.ts'
import { readTexts } from '../../records/results/lease-checks.ts'
import { HARNESS_ATTEMPT_PATTERN, isMediaResult } from '../../records/results/result-policy.ts'
import { outcomeApplied } from '../results/saved-canvas.ts'
import { succeededResult } from '../../records/results/sealed-outcome.ts'
import type { SealedGenerationOutcome } from '../../records/results/types.ts'
import { readPendingEntries } from '../staging/pending-entries.ts'
import { finalizeRecovered, readCanvasFile, type RecoveryNeeds } from './result-recovery.ts'
import { normalizeSealedEntry, type RecoveryRoot } from './sealed-entry.ts'

// One attempt's sealed result, for whoever takes it up again. These fail rather than guess.

interface CanvasPlace {
  readonly rootPath: string
  readonly canvasId: string
  readonly workflowFileName: string
}

export interface HarnessOutcomeRequest extends CanvasPlace {
  readonly kind: StorageKind
  readonly nodeId: string
  readonly taskId: string
  readonly generationAttemptId: string
  readonly executionRequestId: string
}

/**
 * 'already-clean' means that no entry matches the attempt and task. 'retained' means that one may
 * be there but could not be taken up now.
 */
type NothingToTakeUp = { readonly status: 'already-clean' | 'retained' }

const STORAGE_KINDS = ['project', 'personal'] as const

function recoveryRoot(needs: RecoveryNeeds, kind: StorageKind, place: CanvasPlace): RecoveryRoot {
  if (kind === 'project') return { kind, rootPath: needs.assertVerifiedProjectRoot(place.rootPath) }
  const rootPath = assertOrdinaryAbsolutePath(place.rootPath, { expectDirectory: true }).canonicalPath
  // The place's own path is replaced by the canonical one, so the record and the root agree in
  // later comparisons.
  return { kind, rootPath, personalRecord: { ...place, rootPath } }
}

/**
 * Returns all matches, unpaid ones included. Callers take a second match as a reason to stop, not
 * as a choice.
 */
function entriesOfAttempt({ rootPath }: RecoveryRoot, place: CanvasPlace, nodeId: string, attemptId: string) {
  return readPendingEntries({ projectFolderPath: rootPath })
    .filter((entry) => entry.workflowFileName === place.workflowFileName && entry.workflowId === place.canvasId)
    .filter((entry) => entry.nodeId === nodeId && entry.generationAttemptId === attemptId)
}

/** A seal from before the folder was renamed names the old place for good: its result stays among the retained ones. */
function isInstallable(entry: GenerationPendingEntry, { rootPath }: RecoveryRoot): boolean {
  return (
    isPaidEntry(entry) &&
    entry.phase === 'sealed-recoverable' &&
    samePath(entry.recoveryEnvelope.lease.rootPath, rootPath)
  )
}

/** For a recover-only run, whose preparation holds the gate. Null when the attempt has no entry. */
export function readSealedMediaOutcome(
  needs: RecoveryNeeds,
  context: CanvasStorageContext,
  request: UnknownRecord,
): SealedGenerationOutcome | null {
  const binding = asRecord(request.generationCommitBinding)
  const identity = readTexts(asRecord(request.executionIdentity), ['generationAttemptId', 'expectedTaskId'])
  // An image counts only without a result policy and if the node itself is an image too. Other
  // bindings have to pass as media results.
  const isImage = binding.nodeType === 'image' && !binding.resultPolicy && asRecord(request.node).kind === 'image'
  if (!(isImage || isMediaResult(binding)) || request.recoverOnly !== true)
    throw codedError('MEDIA_RESULT_RECOVERY_POLICY')
  if (!isOneOf(context.storageKind, STORAGE_KINDS)) throw codedError('MEDIA_RESULT_RECOVERY_SCOPE')

  const root = recoveryRoot(needs, context.storageKind, context)
  const entries = entriesOfAttempt(root, context, trimmedText(binding.nodeId), identity.generationAttemptId)
  // What a copied folder brought along can be neither installed nor listed here, so its task is fetched again.
  const [entry, another] = entries.filter(
    (each) => !isPaidEntry(each) || each.recoveryEnvelope.lease.storageIdentity === context.storageIdentity,
  )
  if (!entry) return null
  // An entry without a node type counts as an image. A duplicate, another type or a seal that
  // cannot be installed stops the run, since null would wrongly say that nothing is there.
  if (another || (entry.nodeType ?? 'image') !== binding.nodeType || !isInstallable(entry, root)) {
    throw codedError('MEDIA_RESULT_RECOVERY_REQUIRED')
  }
  const sealed = normalizeSealedEntry(entry, root)
  const { inputSignature, workflowScopeKey, taskId } = sealed.lease
  // An empty expected task accepts whatever task was sealed. For a sealed 't1', both '' and 't1'
  // pass, while 't2' is refused.
  const isAskedFor =
    inputSignature === trimmedText(binding.inputSignature) &&
    workflowScopeKey === trimmedText(binding.workflowScopeKey) &&
    ['', taskId].includes(identity.expectedTaskId)
  if (!isAskedFor) throw codedError('MEDIA_RESULT_RECOVERY_IDENTITY')
  return sealed
}

function assertHarnessRequest(request: HarnessOutcomeRequest): void {
  const { nodeId, taskId, canvasId, workflowFileName, generationAttemptId } = request
  // Each text must have 1 to 256 characters; the `s` flag lets line breaks count among them. The
  // request ID must be the attempt ID with its prefix exchanged, so the two cannot come from
  // different attempts.
  const isSound =
    [nodeId, taskId, canvasId, workflowFileName].every((text) => matches(text, /^.{1,256}$/s)) &&
    matches(generationAttemptId, HARNESS_ATTEMPT_PATTERN) &&
    request.executionRequestId === generationAttemptId.replace('main-attempt-', 'main-generate-') &&
    isOneOf(request.kind, STORAGE_KINDS)
  if (!isSound) throw codedError('HARNESS_GENERATION_RECOVERY_IDENTITY')
}

async function withHarnessEntry<Answer>(
  needs: RecoveryNeeds,
  request: HarnessOutcomeRequest,
  work: (entry: PaidEntry, rootPath: string) => Answer,
): Promise<Answer | NothingToTakeUp> {
  assertHarnessRequest(request)
  // Also the answer if the gate is not obtained.
  const retained = (): NothingToTakeUp => ({ status: 'retained' })

  function underGate(): Answer | NothingToTakeUp {
    // Asked again: waiting must not preserve an approval that was withdrawn.
    const root = recoveryRoot(needs, request.kind, request)
    const entries = entriesOfAttempt(root, request, request.nodeId, request.generationAttemptId)
    // An entry of the same attempt under another task is not a match, so it too leads to
    // 'already-clean'.
    const [entry, another] = entries.filter(({ taskId }) => taskId === request.taskId)
    if (!entry) return { status: 'already-clean' }
    if (another || !isPaidEntry(entry)) return retained()
    // Called for its checks alone: a seal that does not fit throws, and the caller gets a
    // rejection instead of 'retained'.
    normalizeSealedEntry(entry, root)
    return work(entry, root.rootPath)
  }
  // This first look only tells which gate to take. The work itself uses the root resolved under
  // the gate.
  const { rootPath } = recoveryRoot(needs, request.kind, request)
  return runLockedProjectFileOperation(rootPath, underGate, retained, { wait: true })
}

/**
 * Leaves the journal entry as it is. Settling it is left to `finalizeHarnessSavedOutcome`, once
 * the outcome is in the canvas file.
 */
export function readHarnessSealedOutcome(needs: RecoveryNeeds, request: HarnessOutcomeRequest) {
  const { executionRequestId, generationAttemptId } = request
  return withHarnessEntry(needs, request, ({ recoveryEnvelope: { lease, normalizedOutcome } }) => {
    const result: NodeExecutionSuccess = succeededResult(lease, normalizedOutcome, {
      executionRequestId,
      generationAttemptId,
    })
    return { status: 'found', result } as const
  })
}

export function finalizeHarnessSavedOutcome(needs: RecoveryNeeds, request: HarnessOutcomeRequest) {
  return withHarnessEntry(needs, request, (entry, rootPath) => {
    const { lease, normalizedOutcome } = entry.recoveryEnvelope
    // The file is read under the same hold of the gate in which the entry is finalized. Before the
    // outcome is saved the answer is 'retained', and the entry stays.
    if (!outcomeApplied(readCanvasFile(rootPath, entry.workflowFileName), lease, normalizedOutcome)) {
      return { status: 'retained' } as const
    }
    // `withHarnessEntry` runs this under the gate, as `finalizeRecovered` requires.
    finalizeRecovered(needs, rootPath, entry, 'FINALIZED')
    return { status: 'finalized' } as const
  })
}
